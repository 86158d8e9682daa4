/*
 * Turns a Variant into the bytes of a query parameter, in the server's binary or text format, or
 * into a constant for SQL text. WriteParam puts the length word before what WriteValue appends;
 * WriteValue hands binary values to WriteBinary and spells most others with ValueToText, whose
 * result ValueToLiteral also quotes. The binary flag is taken as given, so a caller asks
 * CanWriteBinary first. Both formats share the same conversions for whole numbers, Booleans, money
 * and moments, so one value is rounded or refused alike in either. Nothing is kept between calls;
 * the session's peculiarities come in with CodecSettings.
 */
#include "pg/format/Encoders.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <typeinfo>

#include "data/ObjectType.h"
#include "data/SharedObject.h"
#include "pg/format/TextReader.h"
#include "pg/format/ValueObject.h"
#include "pg/gis/GeometryValue.h"
#include "pg/values/Array.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/QuotedText.h"
#include "pg/values/Spelling.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// Says which types fit.
[[noreturn]] void RaiseCannotConvert(const char* rule) { throw EConvertError(std::string("Cannot convert type: ") + rule); }

// A TPgNumeric is an object and is not counted here, so callers that accept one test for it
// separately.
bool IsNumber(const Variant& value) { return value.IsWhole() || value.IsNumber() || value.Type() == VarType::Bcd; }

// An OID that is not built in gets a shared blank entry, so callers can read Kind and Binary
// without a null check. Where it matters whether the type is known at all, FindBuiltInType has to
// be asked directly.
const PgBuiltInType& TypeOf(std::uint32_t typeOid) {
    static constexpr PgBuiltInType userType{0};
    const auto* builtIn = FindBuiltInType(typeOid);
    return builtIn ? *builtIn : userType;
}

bool IsTextType(std::uint32_t typeOid) { return TypeOf(typeOid).Kind == PgBuiltInType::Text; }

// Numbers

// '30' is also an interval, but 30 is none.
bool TakesNumbers(std::uint32_t typeOid) {
    return TypeOf(typeOid).Kind != PgBuiltInType::Moment && typeOid != oidInterval && typeOid != oidBytea;
}

// A fraction raises instead of being rounded: 2.0 gives 2, 2.5 is refused, and so is NaN, which
// differs from itself. The result is 64 bits wide; callers with a smaller type narrow it
// themselves. Texts are not parsed here, they have to be dealt with before.
std::int64_t ToWholeNumber(const Variant& value) {
    if (value.IsWhole()) return value.ToInt64();
    if (const auto* numeric = value.Get<TPgNumeric>()) return numeric->GetAsInt64();
    if (!IsNumber(value)) RaiseCannotConvert("an integer takes a number or a text");
    const long double number = value.ToExtended();
    if (std::trunc(number) != number) RaiseInvalid(SpellNumber(value), "is an invalid integer");
    return RoundToInt64(number);
}

double ToFloat(const Variant& value) {
    if (const auto* numeric = value.Get<TPgNumeric>()) return numeric->GetAsFloat();
    if (!IsNumber(value)) RaiseCannotConvert("a float takes a number or a text");
    return value.ToDouble();
}

// Losing digits is accepted, losing the magnitude is not. 1e39 would turn into infinity and 1e-50
// into 0, so both fail, while a true infinity, a true 0 and NaN pass.
bool FitsSingle(double number) {
    const auto single = static_cast<float>(number);
    return std::isinf(single) == std::isinf(number) && (single == 0) == (number == 0);
}

float ToSingle(const Variant& value) {
    const double number = ToFloat(value);
    if (!FitsSingle(number)) RaiseOutOfRange();
    return static_cast<float>(number);
}

bool ToBoolean(const Variant& value) {
    if (!IsNumber(value)) RaiseCannotConvert("a boolean takes a bool, a number or a text");
    return value.ToBool();
}

// A TPgNumeric comes back as another reference to the same object, so the result must not be
// changed. Other numbers are converted by way of their decimal text.
Ref<TPgNumeric> ToNumeric(const Variant& value) {
    if (auto* numeric = value.Get<TPgNumeric>()) return Ref(numeric);
    if (!IsNumber(value)) RaiseCannotConvert("a numeric takes a number or a text");
    // A float is spelt in its own short form, so 0.1f becomes the numeric 0.1. Widened to a double
    // first, it would bring along the digits of 0.100000001490116.
    return New<TPgNumeric>(value.Get<float>() ? value.ToText() : SpellNumber(value));
}

// Whether the decimal text of a float has to say which way to round: 2.675 is meant, not the binary fraction next to it. Large
// floats have no room for half a cent, and their texts leave digits out.
bool IsNextToHalf(long double cents) {
    // Serves twice: from 2^52 on a double has no fraction left, and its reciprocal is the relative
    // tolerance, which is twice the largest rounding error of a double. For 2.675 at 100 cents the
    // product lies within about 2e-14 of 267.5, and the tolerance there is about 6e-14, so the
    // text decides.
    constexpr long double everyCent = 0x1p52L;
    const long double size = std::fabs(cents);
    return size < everyCent && std::fabs(size - std::trunc(size) - 0.5L) <= size / everyCent;
}

// Gives the amount in the smallest unit of the currency, with `unit` of them to the whole. Halves
// are rounded away from zero on each path that sees a fraction. Whole numbers, Currency and most
// doubles are calculated directly; a double next to a half and all remaining numbers go through
// the decimal digits of a numeric.
std::int64_t ToCents(const Variant& value, int unit) {
    if (value.IsWhole()) return RoundToInt64(static_cast<long double>(value.ToInt64()) * unit);
    if (const Currency* currency = value.Get<Currency>()) {
        // Currency counts ten-thousandths: 1.2345 has 12345 Units, and 12345 * 100 / 10000 =
        // 123.45 becomes 123 cents.
        return std::llround(static_cast<long double>(currency->Units) * unit / 10000);
    }
    if (const auto* number = value.Get<double>()) {
        const long double exact = static_cast<long double>(*number) * unit;
        if (!IsNextToHalf(exact)) return RoundToInt64(std::round(exact));
    }
    const auto numeric = ToNumeric(value);
    const long double whole = numeric->TruncateToInt64();
    // Digits holds groups of four decimal digits, and this is the index of the first group after
    // the point. With a Weight below -1 the sum is negative and wraps to a huge index, which fails
    // the size check below and gives 0, right for such tiny amounts.
    const auto next = static_cast<std::size_t>(numeric->Weight + 1);
    // Adding 5000 before the division rounds to the nearest cent. For 2.675 the group is 6750, so
    // (6750 * 100 + 5000) / 10000 = 68, and with 2 * 100 in front the result is 268. A rest of 100
    // simply carries over: 1.9999 gives 100 + 100. The rest is calculated without a sign, which is
    // applied afterwards.
    const int rest = next < numeric->Digits.size() ? (numeric->Digits[next] * unit + 5000) / 10000 : 0;
    return RoundToInt64(whole * unit + (numeric->Sign == TPgNumeric::Negative ? -rest : rest));
}

// Dates and times

// Old servers may count seconds as floats.
void WriteTicks(ByteBuffer& out, std::int64_t ticks, const CodecSettings& settings) {
    // Ticks are microseconds. Both forms take 8 bytes, but the float counts seconds, and the
    // marker values for infinity have to become real float infinities or they would be read as
    // ordinary far moments.
    if (settings.IntegerDateTimes) return out.AppendBE<std::int64_t>(ticks);
    const double infinity = ticks > 0 ? HUGE_VAL : -HUGE_VAL;
    out.AppendBE<double>(IsInfiniteTicks(ticks) ? infinity : static_cast<double>(ticks) / 1e6);
}

// Writes one of the five date and time types from what FindMoment makes of the value. A time of
// day needs no date and drops one that is there; the other types insist on a date. Infinity is
// settled before any arithmetic, since Days and Ticks mean nothing then.
void WriteMoment(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, const CodecSettings& settings) {
    const bool isTime = typeOid == oidTime || typeOid == oidTimeTZ;
    const auto moment = FindMoment(value, typeOid);
    if (!moment || !(moment->HasDate || isTime)) {
        RaiseCannotConvert(isTime ? "a time takes a time of day, a time stamp or a text"
                                  : "a date or time stamp takes a date, a date with a time of day, or a text");
    }
    if (isTime && moment->IsInfinite()) RaiseCannotConvert("a time of day is not infinite");
    if (typeOid == oidDate) {
        // A date has 32 bits and infinity markers of its own, so it cannot share those that
        // WriteTicks gets.
        const auto infinity = moment->IsPositive() ? PgDateInfinity : PgDateMinusInfinity;
        return out.AppendBE<std::int32_t>(moment->IsInfinite() ? infinity : moment->Days);
    }
    if (moment->IsInfinite()) return WriteTicks(out, moment->IsPositive() ? PgInfinity : PgMinusInfinity, settings);

    constexpr std::int32_t endDays = 106'751'992;  // 294277-01-01, where 64 bits end, and all that the server knows
    if (!isTime && moment->Days >= endDays) RaiseOutOfRange();
    const bool isZoned = typeOid == oidTimeTZ || typeOid == oidTimeStampTZ;
    const std::int64_t zone = isZoned ? moment->ZoneOrLocal() : 0;
    // A zoned time stamp is sent as UTC: 12:00 at +02:00 has zone 7200, and 43200 - 7200 seconds
    // leave 10:00. A time of day is not shifted, because its zone travels beside it.
    WriteTicks(out, isTime ? moment->Ticks : moment->Days * PgDayTicks + moment->Ticks - zone * 1'000'000, settings);
    // The wire counts the zone in seconds west of Greenwich, the opposite sign of ours: +02:00
    // goes out as -7200.
    if (typeOid == oidTimeTZ) out.AppendBE<std::int32_t>(static_cast<std::int32_t>(-zone));
}

// Only a TPgInterval is accepted; WriteBinary has already turned a text into one. The float form
// differs just in its first field, seconds as a double, followed by days and then months in the
// order that the server expects.
void WriteInterval(ByteBuffer& out, const Variant& value, const CodecSettings& settings) {
    const auto* interval = value.Get<TPgInterval>();
    if (!interval) RaiseCannotConvert("an interval takes a text");
    if (settings.IntegerDateTimes) return interval->WriteWire(out);
    out.AppendBE<double>(interval->Seconds);
    out.AppendBE<std::int32_t>(interval->Days);
    out.AppendBE<std::int32_t>(interval->Months);
}

// Texts and bytes

void WriteText(ByteBuffer& out, std::string_view text, const CodecSettings& settings) {
    // Without a ClientEncoding the UTF-8 text goes out unchanged.
    if (!settings.ClientEncoding) return out.Append(text);
    out.Append(settings.ClientEncoding->Encode(text));
}

void WriteUuid(ByteBuffer& out, const Variant& value) {
    if (const Bytes* bytes = value.Get<Bytes>()) {
        if (bytes->size() != 16) RaiseCannotConvert("a UUID takes a text or 16 bytes");
        return out.Append(*bytes);
    }
    const std::string text = value.ToText();
    std::string digits;
    // Dashes and braces are dropped wherever they stand, so the grouping is not checked. The 32
    // digits that must remain are counted before decoding, as the array has room for just 16
    // bytes.
    std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return c != '-' && c != '{' && c != '}'; });
    std::array<std::byte, 16> uuid;
    if (digits.size() != 32 || DecodeHex(digits, uuid) != uuid.size()) RaiseInvalid(text, "is an invalid UUID");
    out.Append(uuid);
}

// The wire form is the number of bits and then the bits, the first one highest in its byte and the
// last byte filled up with zeros. "101" gives the count 3 and the byte 0xA0. An empty text gives
// the count 0 and no bytes.
void WriteBits(ByteBuffer& out, const Variant& value) {
    const std::string text = value.ToText();
    if (text.find_first_not_of("01") != std::string::npos) RaiseInvalid(text, "is an invalid bit string");
    out.AppendBE<std::int32_t>(NarrowTo<std::int32_t>(text.size()));
    const auto bytes = out.Extend((text.size() + 7) / 8);
    // The loop only sets bits with |=, so the bytes have to start as zeros.
    std::ranges::fill(bytes, std::byte{0});
    for (std::size_t i = 0; i < text.size(); ++i) bytes[i / 8] |= std::byte(text[i] - '0') << (7 - i % 8);
}

// Whose texts become other values here.
bool IsReadHere(std::uint32_t typeOid) {
    const auto use = TypeOf(typeOid).Binary;
    return use == PgBuiltInType::BinaryUnlessText || use == PgBuiltInType::BinaryObjects;
}

void WriteBinary(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, const CodecSettings& settings) {
    // The text is parsed into a value of the type and written by a second call. That ends only
    // because ReadText yields something other than a text for these types.
    if (value.IsText() && IsReadHere(typeOid)) {
        return WriteBinary(out, ReadText(value.ToText(), TypeOf(typeOid).DataType, settings), typeOid, settings);
    }
    switch (typeOid) {
        case oidInt2:
            // Two checks work together: ToWholeNumber refuses fractions, NarrowTo refuses what
            // exceeds the type, such as 40000 for an int2.
            return out.AppendBE<std::int16_t>(NarrowTo<std::int16_t>(ToWholeNumber(value)));
        case oidInt4:
            return out.AppendBE<std::int32_t>(NarrowTo<std::int32_t>(ToWholeNumber(value)));
        case oidInt8:
            return out.AppendBE<std::int64_t>(ToWholeNumber(value));
        case oidOid:
            return out.AppendBE<std::uint32_t>(NarrowTo<std::uint32_t>(ToWholeNumber(value)));
        case oidFloat4:
            return out.AppendBE<float>(ToSingle(value));
        case oidFloat8:
            return out.AppendBE<double>(ToFloat(value));
        case oidBool:
            return out.AppendBE<std::uint8_t>(ToBoolean(value));
        case oidMoney: {
            const std::int64_t cents = ToCents(value, settings.Money.Unit);
            // Where money has 4 bytes, at most 2147483647 cents fit, which is 21474836.47 with a
            // unit of 100.
            if (!settings.WideMoney) return out.AppendBE<std::int32_t>(NarrowTo<std::int32_t>(cents));
            return out.AppendBE<std::int64_t>(cents);
        }
        case oidNumeric:
            return ToNumeric(value)->WriteWire(out);
        case oidDate:
        case oidTime:
        case oidTimeTZ:
        case oidTimeStamp:
        case oidTimeStampTZ:
            return WriteMoment(out, value, typeOid, settings);
        case oidInterval:
            return WriteInterval(out, value, settings);
        case oidUuid:
            return WriteUuid(out, value);
        case oidBit:
        case oidVarBit:
            return WriteBits(out, value);
        default:
            break;
    }
    if (const Bytes* bytes = value.Get<Bytes>()) return out.Append(*bytes);
    // A text for a bytea is taken as it stands. ValueToText would spell it for the text format,
    // and in binary the server would store that spelling, backslashes included.
    const bool isRawText = typeOid == oidBytea && value.IsText();
    const std::string text = isRawText ? value.ToText() : ValueToText(value, typeOid);
    if (typeOid == oidJsonb && !text.starts_with('\1')) out.AppendBE<std::uint8_t>(1);  // the version of the format
    WriteText(out, text, settings);
}

// The same as text and as the bytes of a bytea.
bool IsPlainText(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~' && c != '\\'; });
}

// Plain bytes are left readable for a bytea and others are spelt out by SpellBytes. Text types and
// types that are not built in get the bytes as they are; any other built-in type refuses them.
std::string BytesToText(std::span<const std::byte> bytes, std::uint32_t typeOid) {
    if (typeOid == oidBytea) return IsPlainText(AsText(bytes)) ? std::string(AsText(bytes)) : SpellBytes(bytes);
    if (FindBuiltInType(typeOid) && !IsTextType(typeOid)) RaiseCannotConvert("bytes are for bytea and text");
    return std::string(AsText(bytes));
}

// Of an array whose elements have a type of the user's own.
char FindSeparator(const TPgArray& array) {
    for (const auto& element : array.GetItems()) {
        if (element.Get<TPgGisGeometry>()) return ':';
        if (!element.IsText() || EqualsNoCase(element.ToText(), "NULL")) continue;
        try {
            if (TextToObject(Unquote(element.ToText()), dtPgGeometry)) return ':';
        } catch (const Exception&) {
            break;  // any other type
        }
    }
    return array.GetSeparator();
}

// Elements are written like values for columns of their type.
std::string ArrayToText(const TPgArray& array, std::uint32_t typeOid, const CodecSettings& settings) {
    const auto elementOid = FindElementType(typeOid);
    // An inner array keeps the OID of the outer one, because the server has one array type for all
    // dimensions. Text elements are passed to SpellValue without conversion, and so are elements
    // of an unknown type, except rows, whose members carry their own types.
    const auto spell = [&](const Variant& element) {
        if (const auto* inner = element.Get<TPgArray>()) return ArrayToText(*inner, typeOid, settings);
        const bool isKnown = elementOid != 0 || element.Get<TDBObject>();
        return element.IsText() || !isKnown ? SpellValue(element) : ValueToText(element, elementOid, settings);
    };
    // Box is the built-in type whose array elements are separated by ';', since a box's text
    // contains commas itself.
    if (elementOid != 0) return array.JoinTexts(spell, elementOid == oidBox ? ';' : ',');
    return array.JoinTexts(spell, IsTextType(typeOid) ? array.GetSeparator() : FindSeparator(array));
}

// An object stands for its own type alone, or gives a text. A number can be more.
bool StandsFor(const TVkSharedObject& object, std::uint32_t typeOid) {
    if (dynamic_cast<const TPgNumeric*>(&object) || IsTextType(typeOid) || typeOid == 0) return true;
    if (const auto* row = dynamic_cast<const TDBObject*>(&object)) {
        return row->GetObjectType().OID == 0 || row->GetObjectType().OID == typeOid;
    }
    if (const auto* type = FindBuiltInType(typeOid)) {
        // An empty object of the column's type is made just to compare classes. typeid demands the
        // very same class, so a derived one does not pass.
        const auto own = NewValueObject(type->DataType);
        return own && typeid(*own) == typeid(object);
    }
    // For a type of the user's own, only objects that surely belong to a built-in type are turned
    // down.
    return !dynamic_cast<const TPgInterval*>(&object) && !dynamic_cast<const TPgGeometric*>(&object);
}

}  // namespace

bool IsIntegerType(std::uint32_t typeOid) { return TypeOf(typeOid).Kind == PgBuiltInType::Integer; }

bool IsNumberType(std::uint32_t typeOid) { return IsIntegerType(typeOid) || TypeOf(typeOid).Kind == PgBuiltInType::Fraction; }

// Tells what is preferable, not what is possible: WriteBinary can also convert a double to
// numeric, but here only a ready TPgNumeric counts, so other numbers travel as text.
bool CanWriteBinary(std::uint32_t typeOid, const Variant& value) {
    // Bytes are right as they are for every type that the program knows better than the driver.
    if (value.Get<Bytes>()) return typeOid == oidBytea || typeOid == oidUuid || !FindBuiltInType(typeOid);
    switch (TypeOf(typeOid).Binary) {
        case PgBuiltInType::AlwaysBinary:
            return true;
        case PgBuiltInType::BinaryUnlessText:
            return !value.IsText();  // the server reads more texts than the driver
        case PgBuiltInType::BinaryObjects: {
            // This group is treated as numeric or else interval, so another type added to it needs
            // a branch of its own.
            const auto* interval = value.Get<TPgInterval>();
            // Servers that know no infinity would take its bytes for 178956970 years.
            return typeOid == oidNumeric ? value.Get<TPgNumeric>() != nullptr : interval && !interval->IsInfinite();
        }
        default:
            return false;
    }
}

bool WriteValue(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings) {
    if (value.IsNull()) return false;
    const auto* text = typeOid != oidBytea ? value.Get<std::string>() : nullptr;
    // The server's text types cannot hold a zero character. The check comes before the choice of
    // format, so it covers both, and before anything is appended.
    if (text && text->find('\0') != text->npos) RaiseCannotConvert("a text has no zero characters, but bytes may");
    if (binary) {
        WriteBinary(out, value, typeOid, settings);
    } else if (text) {
        WriteText(out, *text, settings);
    } else if (const Bytes* bytes = value.Get<Bytes>()) {
        // Bytes skip the conversion to the client encoding that WriteText does for strings.
        out.Append(BytesToText(*bytes, typeOid));
    } else {
        WriteText(out, ValueToText(value, typeOid, settings), settings);
    }
    return true;
}

void WriteParam(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings) {
    // Kept as an offset, not a pointer, because the buffer may move while it grows.
    const std::size_t start = out.Size();
    // Stands for NULL until a value has been written, and is then overwritten. The length leaves
    // out its own 4 bytes: an int4 gives 4, an empty text 0, which keeps it apart from NULL.
    out.AppendBE<std::int32_t>(-1);
    try {
        if (!WriteValue(out, value, typeOid, binary, settings)) return;
        StoreBE<std::int32_t>(out.Data().data() + start, NarrowTo<std::int32_t>(out.Size() - start - sizeof(std::int32_t)));
    } catch (...) {
        // Removes the length word together with anything written after it, so the parameters
        // already in the buffer stay usable.
        out.Truncate(start);
        throw;
    }
}

// The order of the checks matters. Texts pass first, numbers are refused for types that would
// misread them, then the column's type decides, and only after that the value's own type. The
// value must not be NULL, which callers handle before.
std::string ValueToText(const Variant& value, std::uint32_t typeOid, const CodecSettings& settings) {
    if (value.IsText()) {
        const auto text = value.ToText();
        return typeOid == oidBytea ? BytesToText(AsBytes(text), typeOid) : text;
    }
    if ((IsNumber(value) || value.Get<TPgNumeric>()) && !TakesNumbers(typeOid))
        RaiseCannotConvert("a number is no date, time, interval or bytes. Beside these, 5 * interval '1 day' is five days");
    if (typeOid == oidOid) return std::to_string(NarrowTo<std::uint32_t>(ToWholeNumber(value)));  // the server would wrap it
    if (IsIntegerType(typeOid)) return std::to_string(ToWholeNumber(value));
    if (typeOid == oidBool) return ToBoolean(value) ? "true" : "false";
    if (typeOid == oidMoney) return MoneyToText(ToCents(value, settings.Money.Unit), settings.Money.Unit, settings.Money.Point);
    // Integer and Boolean columns are done by now, so a number is needed only for the fractional
    // types; elsewhere the flag is a word.
    if (const bool* flag = value.Get<bool>()) return IsNumberType(typeOid) ? SpellNumber(value) : *flag ? "true" : "false";
    if (const Bytes* bytes = value.Get<Bytes>()) return BytesToText(*bytes, typeOid);
    // Moments return before StandsFor is asked, which would insist on the exact class of the
    // column's type.
    if (const auto moment = FindMoment(value, typeOid)) return SpellMoment(*moment, typeOid);
    const auto* object = value.Get<TVkSharedObject>();
    if (object && !StandsFor(*object, typeOid)) RaiseCannotConvert("the value is of another type");
    if (const auto* array = value.Get<TPgArray>()) return ArrayToText(*array, typeOid, settings);
    if (const auto* row = value.Get<TDBObject>()) {
        return row->JoinTexts([&](const Variant& member, std::uint32_t type) { return ValueToText(member, type, settings); });
    }
    const auto isDecimal = [=] { return typeOid == oidFloat4 || typeOid == oidNumeric || IsTextType(typeOid); };
    if (value.Get<float>() && isDecimal()) return value.ToText();  // which is that float, and short
    return SpellValue(value);
}

// Follows the way that ValueToText takes through arrays and rows, and has to be kept in step with
// it. Texts count as no money because they are passed on as written. An empty array has none
// either.
bool SpellsMoney(const Variant& value, std::uint32_t typeOid) {
    if (value.IsNull() || value.IsText()) return false;
    if (const auto* array = value.Get<TPgArray>()) {
        return std::ranges::any_of(array->GetItems(), [=, elementOid = FindElementType(typeOid)](const Variant& element) {
            return SpellsMoney(element, element.Get<TPgArray>() ? typeOid : elementOid);
        });
    }
    const auto* row = value.Get<TDBObject>();
    if (!row) return typeOid == oidMoney;
    bool isFound = false;
    // JoinTexts serves only to visit the members with their types; the joined text is thrown away.
    row->JoinTexts([&](const Variant& member, std::uint32_t type) {
        isFound |= SpellsMoney(member, type);
        return std::string();
    });
    return isFound;
}

std::string ValueToLiteral(const Variant& value, bool insideDollars, std::uint32_t typeOid, const CodecSettings& settings) {
    if (value.IsNull()) return "null";
    // Bytes and Booleans get their type here, so that ValueToText spells them accordingly and they
    // end up quoted. Other values keep 0, and only with 0 can a number stay without quotes.
    if (typeOid == 0) typeOid = value.Get<Bytes>() ? oidBytea : value.Get<bool>() ? oidBool : PgTypeOid{};
    // A text would be read as the session writes money, when it is some.
    const bool isNumber = typeOid == 0 && (IsNumber(value) || value.Get<TPgNumeric>());
    const std::string text = ValueToText(value, typeOid, settings);
    if (isNumber && text.find_first_of("NI") == std::string::npos && text != "-0") {  // which would be the integer 0
        return text.starts_with('-') ? "(" + text + ")" : text;  // after another "-" it would begin a comment
    }

    std::string literal = "'";
    // Inside dollar quotes a '$' is written as its octal code, 044, so that the text cannot form
    // the closing tag.
    for (const char& c : text) {
        literal += c == '\''                   ? "''"
                   : c == '\\'                 ? "\\\\"
                   : c == '\0'                 ? "\\000"
                   : c == '$' && insideDollars ? "\\044"
                                               : std::string_view(&c, 1);
    }
    // Each escape is longer than the character it replaces, so a literal that outgrew the opening
    // quote plus the text holds at least one: it's has 4 characters, its literal so far 6 instead
    // of 5. The E makes the server read backslashes as escapes whatever the session's setting.
    // This has to be measured before the closing quote is added.
    const bool isEscaped = literal.size() > 1 + text.size();
    return (isEscaped ? "E" : "") + literal + "'";
}
