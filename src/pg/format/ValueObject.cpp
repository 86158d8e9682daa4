/*
 * Converts between the compact cells of a record set, the value objects of the server's types and
 * variants. From a cell, CellToObject picks a path by type family: numeric and money, dates and
 * times, wire bytes, or text; CellToVariant falls back to PlainCellToVariant where no object
 * results. Dates and times pass through one moment object, which CellToMoment builds and
 * MomentToCell stores again, so the two must agree on units and zone signs. In the other
 * direction, ValueToCell encodes a value as for the server and runs the column's decoder on the
 * result.
 */
#include "pg/format/ValueObject.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <iterator>
#include <string>
#include <typeinfo>

#include "data/CellValue.h"
#include "pg/format/Encoders.h"
#include "pg/gis/GeometryValue.h"
#include "pg/values/Array.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Vector.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

// The plain and the zoned type share one class, so this flag is the only thing that distinguishes
// their empty values.
template <class Value> Ref<TVkSharedObject> NewZoned() {
    auto value = New<Value>();
    value->HasTimeZone = true;
    return value;
}

}  // namespace

Ref<TVkSharedObject> NewValueObject(TDataType type) {
    switch (std::uint16_t{type}) {
        case dtPgNumeric:
            return New<TPgNumeric>();
        case dtPgDate:
            return New<TPgDate>();
        case dtPgTime:
            return New<TPgTime>();
        case dtPgTimeTZ:
            return NewZoned<TPgTime>();
        case dtPgTimeStamp:
            return New<TPgTimeStamp>();
        case dtPgTimeStampTZ:
            return NewZoned<TPgTimeStamp>();
        case dtPgInterval:
            return New<TPgInterval>();
        case dtPgPoint:
            return New<TPgPoint>();
        case dtPgLSeg:
            return New<TPgLSeg>();
        case dtPgBox:
            return New<TPgBox>();
        case dtPgPath:
            return New<TPgPath>();
        case dtPgPolygon:
            return New<TPgPolygon>();
        case dtPgCircle:
            return New<TPgCircle>();
        case dtPgLine:
            return New<TPgLine>();
        case dtVector:
            return New<TPgVector>();
        case dtHalfVector:
            return New<TPgHalfVector>();
        case dtSparseVector:
            return New<TPgSparseVector>();
        case dtPgArray:
            return New<TPgArray>();
        case dtPgGeometry:
            return New<TPgGisGeometry>();
        default:
            return nullptr;
    }
}

// The limits are for what a program builds. The server stores larger vectors than it can index, and arrays of any size.
std::uint32_t FindObjectType(const TSharedObject& object) {
    // Compares exact classes, so an object of a derived class is not found. The sample is
    // dereferenced without a test: a type may stand in this list only if NewValueObject has a
    // class for it.
    for (const TDataType type :
         {dtPgPoint, dtPgLSeg, dtPgBox, dtPgPath, dtPgLine, dtPgPolygon, dtPgCircle, dtPgDate, dtPgTime, dtPgInterval}) {
        if (const auto sample = NewValueObject(type); typeid(*sample) == typeid(object)) return GetTypeOid(type, 0);
    }
    return 0;
}

// Vectors and arrays are read by their own ReadText, the other classes by SetAsString. For a type
// without a class all three branches are passed over and nullptr goes back, which CellToObject
// hands on.
Ref<TVkSharedObject> TextToObject(std::string_view text, TDataType type) {
    auto value = NewValueObject(type);
    if (auto* vector = dynamic_cast<TPgBaseVector*>(value.Get())) {
        vector->ReadText(text);
    } else if (auto* array = dynamic_cast<TPgArray*>(value.Get())) {
        array->ReadText(text);
    } else if (value) {
        value->SetAsString(text);
    }
    return value;
}

// From cells

namespace {

constexpr auto DayTicks = static_cast<double>(PgDayTicks);

// A slice holds the number in wire form. Any other cell is taken for money: Integer counts the
// smallest units and Length says how many of them make one, so 250 with 100 becomes "2.50".
Ref<TVkSharedObject> NewNumeric(const Cell& cell) {
    auto value = New<TPgNumeric>();
    if (cell.Kind == CellKind::Slice) {
        value->ReadWire(cell.Text());
    } else {
        value->SetAsString(MoneyToText(cell.Integer, static_cast<std::int32_t>(cell.Length)));
    }
    return value;
}

// The cell counts days on a scale where 2000 begins at DayOf2000, while the object counts from
// 2000 itself. Infinity has the same marker in a cell as for time stamps and must be swapped for
// that of dates before the subtraction, which would turn it into an ordinary number.
Ref<TCustomPgTimeStamp> NewDate(const Cell& cell) {
    auto value = New<TPgDate>();
    const auto infinity = cell.Integer > 0 ? PgDateInfinity : PgDateMinusInfinity;
    value->SetTo(IsInfiniteTicks(cell.Integer) ? infinity : static_cast<std::int32_t>(cell.Integer) - DayOf2000, 0);
    return value;
}

Ref<TCustomPgTimeStamp> NewTime(const Cell& cell, bool hasTimeZone) {
    auto value = New<TPgTime>();
    value->SetTo(0, cell.Integer);
    value->HasTimeZone = hasTimeZone;
    value->TimeZoneOffset = static_cast<std::int32_t>(cell.Length);
    // 0 means that the cell has no zone of its own. Other values are shifted by UtcZone, so that
    // UtcZone + 60 gives 3600 here.
    if (cell.OwnZone != 0) value->SetOwnZone((cell.OwnZone - Cell::UtcZone) * 60);
    return value;
}

// The cell holds the moment in UTC and, in Length, the offset in seconds; the object holds local
// time. With an offset of 7200, 7'200'000'000 ticks are added before the split into days and
// ticks. Infinite values skip this, as the shift would destroy their marker.
Ref<TCustomPgTimeStamp> NewTimeStamp(const Cell& cell, bool hasTimeZone) {
    auto value = New<TPgTimeStamp>();
    value->HasTimeZone = hasTimeZone;
    value->TimeZoneOffset = static_cast<std::int32_t>(cell.Length);
    const auto [days, ticks] = IsInfiniteTicks(cell.Integer)
                                   ? DaysAndTicks{0, cell.Integer}
                                   : SplitTicks(cell.Integer + value->TimeZoneOffset * std::int64_t{1'000'000});
    value->SetTo(days, ticks);
    return value;
}

}  // namespace

// The order of the tests matters: numeric comes first because its cells may also be money, which
// has no wire bytes. Null and a missing class both give nullptr, so a caller who must tell them
// apart has to look at IsNull first.
Ref<TVkSharedObject> CellToObject(const Cell& cell, TDataType type, std::uint16_t subType) {
    if (cell.IsNull) return nullptr;
    if (type == dtPgNumeric) return NewNumeric(cell);
    if (FamilyOf(type) == PgFamily::ServerMoment) return CellToMoment(cell, type, subType);
    if (!HasWireForm(FamilyOf(type))) return TextToObject(cell.Text(), type);
    const auto value = NewValueObject(type).As<TPgWireValue>();
    VK_ASSERT(value, "The storage type has no class", "ValueObject");
    value->ReadWire(cell.Text());
    return value;
}

// Other types than the server's are put into the form of its own.
Ref<TCustomPgTimeStamp> CellToMoment(const Cell& cell, TDataType type, std::uint16_t subType) {
    if (cell.IsNull) return nullptr;
    // A copy, because the cases below rewrite the value into the server's form while the caller's
    // cell stays as it is.
    Cell own = cell;
    // Only the cases for dtDate and dtDateTime use this, whose cells hold a floating-point number.
    const auto infinity = cell.Number > 0 ? PgInfinity : PgMinusInfinity;
    switch (std::uint16_t{type}) {
        case dtDate:
            // The number counts days from the day DayOf1899, so adding that constant gives the
            // count that a dtPgDate cell has, and the next case can take over.
            own.SetInteger(std::isinf(cell.Number) ? infinity : static_cast<std::int64_t>(cell.Number) + DayOf1899);
            [[fallthrough]];
        case dtPgDate:
            return NewDate(own);
        case dtTime:
            // The number is a fraction of a day: 0.5 is half of PgDayTicks. It is rounded, since
            // most fractions have no exact binary form and cutting them off could lose a tick.
            own.SetInteger(std::llround(cell.Number * DayTicks));
            return NewTime(own, false);
        case dtPgTime:
            return NewTime(cell, subType == dtPgTimeTZ);
        case dtDateTime: {
            const auto [days, ticks] = std::isinf(cell.Number) ? DaysAndTicks{0, infinity} : EncodePgTimeStamp({cell.Number});
            own.SetInteger(days * PgDayTicks + ticks);
            return NewTimeStamp(own, false);
        }
        case dtPgTimeStamp:
            return NewTimeStamp(cell, subType == dtPgTimeStampTZ);
        case dtSQLTimeStamp:
        case dtSQLTimeStampOffset: {
            // A negative integer is not a packed set of fields but the form for moments that are
            // infinite or outside the years 1 to 9999.
            if (cell.Integer < 0) {
                own.SetInteger(UnpackFarTicks(cell.Integer));
                return NewTimeStamp(own, false);
            }
            const auto fields = FieldsOf(UnpackTimeStamp(cell.Integer));
            // Assigned directly rather than by SetInteger, so that Length keeps the offset that
            // NewTime reads for a time with a zone.
            own.Integer = EncodePgTime(fields);
            if (subType == dtPgTime || subType == dtPgTimeTZ) {
                // Midnight at the start of the second day means 24:00, which would otherwise come
                // back as 0:00.
                if (fields.Day == 2) own.Integer = PgDayTicks;  // times are on the first day of 2000
                return NewTime(own, subType == dtPgTimeTZ);
            }
            const bool hasZone = type == dtSQLTimeStampOffset;
            const auto zone = hasZone ? static_cast<std::int32_t>(cell.Length) * 60 : 0;
            // The packed fields are local time and their offset is in minutes. NewTimeStamp adds
            // the offset, so it is taken off here: 12:00 with 120 minutes becomes 10:00 and 7200
            // seconds, and then 12:00 again.
            own.SetInteger(own.Integer + EncodePgDate(fields) * PgDayTicks - zone * std::int64_t{1'000'000},
                           static_cast<std::uint32_t>(zone));
            return NewTimeStamp(own, hasZone);
        }
        default:
            return nullptr;
    }
}

void MomentToCell(const TCustomPgTimeStamp& moment, TDataType type, Cell& cell) {
    // Dates keep their infinity in Days and time stamps in Ticks, so the sign has to be looked for
    // in both.
    const bool isInfinite = moment.IsInfinite(), isLast = isInfinite && (moment.Days > 0 || moment.Ticks > 0);
    const auto zone = moment.HasTimeZone ? moment.TimeZoneOffset : 0;
    const double day = isInfinite ? (isLast ? HUGE_VAL : -HUGE_VAL) : moment.Days + (DayOf2000 - DayOf1899);
    const double time = isInfinite ? 0 : static_cast<double>(moment.Ticks) / DayTicks;
    switch (std::uint16_t{type}) {
        case dtPgDate:
        case dtPgTimeStamp:
            if (isInfinite) return cell.SetInteger(isLast ? PgInfinity : PgMinusInfinity);
            if (type == dtPgDate) return cell.SetInteger(std::int64_t{moment.Days} + DayOf2000);
            // Multiplying the days of such a date into ticks would reach the marker for infinity
            // or overflow. The dtPgDate case has returned by now and keeps the wider range.
            if (moment.Days >= PgInfinity / PgDayTicks) RaiseOutOfRange();  // dates go further
            // The reverse of NewTimeStamp: local time minus the offset is stored, with the offset
            // in seconds beside it.
            return cell.SetInteger(moment.Days * PgDayTicks + moment.Ticks - zone * std::int64_t{1'000'000},
                                   static_cast<std::uint32_t>(zone));
        case dtPgTime:
            return cell.SetInteger(moment.Ticks, static_cast<std::uint32_t>(zone));
        case dtDate:
            return cell.SetNumber(day);
        case dtTime:
            return cell.SetNumber(time);
        case dtDateTime:
            // Before day 0 the fraction counts away from zero: 6:00 on day -1 is -1.25, not -0.75.
            return cell.SetNumber(day < 0 ? day - time : day + time);
        default:
            // The fields stay in local time. The offset goes beside them in minutes for
            // dtSQLTimeStampOffset and otherwise in seconds, just as CellToMoment expects them.
            cell.SetInteger(PackTimeStamp(ToSQLTimeStamp(moment.GetFields())),
                            static_cast<std::uint32_t>(type == dtSQLTimeStampOffset ? zone / 60 : zone));
    }
}

bool ShowsNumeric(const TFieldDesc& field) {
    const bool isNumeric = field.SubDataType == dtPgNumeric || field.SubDataType == dtPgNumericUnconstrained;
    return isNumeric && IsNumber(FamilyOf(field.DataType));  // otherwise it is read as text
}

// Beyond the limit, the amount's digits are compared with those of the float's shortest text. With
// 100 units to one, 9007199254740993 should read 90071992547409.93, but the nearest float prints
// another last digit, so the answer is false.
bool IsFloatEnough(const Cell& money) {
    constexpr std::int64_t everyCent = std::int64_t{1} << 52;  // up to there, each has a number of its own
    if (money.Integer > -everyCent && money.Integer < everyCent) return true;
    std::array<char, 32> text;
    const auto end = std::to_chars(text.begin(), text.end(), MoneyToFloat(money), std::chars_format::scientific).ptr;
    const auto digitsOf = [](std::string_view number) {
        std::string digits;
        // The exponent is cut off first, or its digits would be counted too. Sign, point and
        // trailing zeros drop out on both sides, since only the significant digits matter.
        std::ranges::copy_if(number.substr(0, number.find('e')), std::back_inserter(digits), IsDigit);
        return digits.substr(0, digits.find_last_not_of('0') + 1);
    };
    return digitsOf({text.data(), end}) == digitsOf(std::to_string(money.Integer));
}

std::string MoneyToText(std::int64_t cents, std::int32_t unit, char point) {
    // Negating as an unsigned number also works for the smallest 64-bit integer, whose positive
    // counterpart does not fit the signed type.
    const auto size = cents < 0 ? 0 - static_cast<std::uint64_t>(cents) : static_cast<std::uint64_t>(cents);
    const auto one = static_cast<std::uint64_t>(unit);
    auto text = (cents < 0 ? "-" : "") + std::to_string(size / one);
    // Adding the unit keeps leading zeros: for 5 of 100 the sum is 105, and without its first
    // digit it gives "05". This needs a unit that is a power of ten; 0 would already have failed
    // in the division.
    if (one > 1) text += point + std::to_string(one + size % one).substr(1);
    return text;
}

void ValueToCell(const Variant& value, TDataType type, std::uint32_t typeOid, Cell& cell, const DecodeContext& context) {
    // The binary form is used only if the value can be written in it, with uuid admitted
    // separately, and a decoder exists that reads it back.
    const bool isBinary = (CanWriteBinary(typeOid, value) || typeOid == oidUuid) && FindDecoder(type, typeOid, true);
    ByteBuffer bytes;
    WriteValue(bytes, value, typeOid, isBinary, context.Settings);
    // The buffer ends with this function, while a cell may refer to the bytes it was decoded from,
    // so the decoder gets a copy in the context's memory.
    FindDecoder(type, typeOid, isBinary)(context.Memory.Copy(AsText(bytes.Data())), cell, context);
}

namespace {

// A number that the type has no room for comes as the next kind that holds all of it, and at last as its text. But a float shows
// the digits that it has.
Variant ShowNumber(const Cell& cell, TDataType type) {
    // Weight is the place of the first group, 0 being the one just before the point. Weight < 77
    // thus means at most 308 digits, below the largest double, and Weight < 3 at most 12, below
    // the largest currency. Only longer numbers need the comparison, which ignores the sign.
    constexpr int floatGroups = 77, currencyGroups = 3;  // of four digits before the point, which always fit
    const auto number = CellToObject(cell, dtPgNumeric, dtPgNumeric).As<TPgNumeric>();
    const auto isWithin = [&](int groups, const char* most) {
        if (number->Weight < groups) return true;
        auto size = *number;
        size.Sign = TPgNumeric::Positive;
        return Compare(size, TPgNumeric(most)) <= 0;
    };
    // NaN and the infinities come as floats whatever the type, before any test of their size.
    if (!number->IsFinite()) return number->GetAsFloat();
    if (type != dtBCD && type != dtFMTBCD && isWithin(floatGroups, "1.7976931348623157e308")) return number->GetAsFloat();
    // Weight + 1 groups stand before the point, so one more may follow: 12.3456 has Weight 0 and
    // two groups.
    const bool isCurrency = std::ssize(number->Digits) <= number->Weight + 2;  // at most four digits behind the point
    if (type == dtBCD && isCurrency && isWithin(currencyGroups, "922337203685477.5807")) {
        // One more in Weight multiplies by 10'000, the scale of a currency, so 12.3456 becomes the
        // integer 123456 and truncation loses nothing.
        ++number->Weight;
        return Currency{number->TruncateToInt64()};
    }
    if (const auto decimal = number->FindExactBCD()) return *decimal;
    return number->GetServerText();
}

}  // namespace

Variant PlainCellToVariant(const Cell& cell, const TFieldDesc& field) {
    const bool isOid = field.DataType == dtPgLargeObject || (field.DataType == dtInt32 && field.SubDataType == dtPgOid);
    // OIDs are unsigned: 3'000'000'000 would be negative as a 32-bit signed integer.
    if (isOid) return static_cast<std::uint32_t>(cell.Integer);
    if (field.DataType == dtSQLTimeStamp && cell.Integer < 0) {
        throw EConvertError("The time stamp in " + field.Name + " is infinite or beyond the years 1 to 9999");
    }
    if (ShowsNumeric(field)) return ShowNumber(cell, field.DataType);
    // When the float would show another amount, dtFMTBCD makes ShowNumber skip floats and try the
    // exact decimal.
    if (IsMoney(cell, field.DataType)) return IsFloatEnough(cell) ? Variant(MoneyToFloat(cell)) : ShowNumber(cell, dtFMTBCD);
    return GetDataAsVariant(cell, field.DataType);
}

Variant CellToVariant(const Cell& cell, const TFieldDesc& field) {
    // Null must be handled first, because below a nullptr from CellToObject means that the type
    // has no class.
    if (cell.IsNull) return Variant::NullValue();
    if (const auto object = CellToObject(cell, field.DataType, field.SubDataType)) return object;
    if (field.DataType == dtCursor || field.DataType == dtObject) return cell.Text();
    return PlainCellToVariant(cell, field);
}
