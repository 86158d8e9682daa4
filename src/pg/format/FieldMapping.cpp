/*
 * Turns the cells of a field into the type that a mapping rule asks for, and values of that type
 * back into what the field takes. Both directions share one conversion step: a Variant is laid out
 * in raw storage as converters expect it, the converter registered for the pair of types runs, and
 * its output is loaded into a Variant again. The constructor first reduces both types to a few
 * common forms, so that fewer pairs are needed. Reading applies the rule's length last. A
 * conversion failure that the rule does not excuse becomes an EDataMappingError naming the field.
 */
#include "pg/format/FieldMapping.h"

#include <fmt/printf.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "data/Data.h"
#include "data/SqlTimeStamp.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertGuid.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/ConvertNumber.h"
#include "pg/format/Converters.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection) {
    // Only the Enabled flag of the own rules is looked at; it switches off the connection's rules
    // for this field as well.
    if (!own.Enabled || own.Count() + connection.Count() == 0) return nullptr;
    const auto modifier = DecodeTypeModifier(field.TypeOID, field.TypeModifier);
    // Both lists are searched by name before either is searched by type, so a connection rule for
    // the name beats an own rule for the type.
    for (const auto* rules : {&own, &connection}) {
        if (const auto* rule = rules->GetRuleByFieldName(field.Name, field.DatabaseType, modifier.Length, modifier.Scale)) {
            return rule;
        }
    }
    for (const auto* rules : {&own, &connection}) {
        if (const auto* rule = rules->GetRuleByDBType(field.DatabaseType, modifier.Length, modifier.Scale)) return rule;
    }
    return nullptr;
}

void RaiseMappingError(const std::string& fieldName, TConvertStatus status, std::string_view value) {
    constexpr std::size_t maxShown = 200;
    std::string shown(CutText(value, maxShown));
    if (value.size() > maxShown) shown += "...";
    // The status message is the printf pattern and the value only its argument, so a percent sign
    // in the value is not taken for a placeholder.
    throw EDataMappingError("Field: " + fieldName + "\r\n" + fmt::sprintf(GetConvertStatusMessage(status), shown));
}

namespace {

bool IsText(TDataType type) { return (type >= dtString && type <= dtFixedWideChar) || IsMemoType(type); }

// Texts and bytes have one form each here, and so have dates and times, which then keep their microseconds.
TDataType FormOf(TDataType type) {
    if (IsText(type) || type == dtCursor || HasParts(FamilyOf(type))) return dtMemo;
    if (IsBytesType(type)) return dtBlob;
    if (type == dtDate || type == dtTime || type == dtDateTime) return dtSQLTimeStamp;
    return type == dtPgLargeObject ? dtUInt32 : type;
}

TSQLTimeStamp StampOf(const Variant& value) {
    if (const auto* stamp = value.Get<TSQLTimeStamp>()) return *stamp;
    if (const auto* stamp = value.Get<TSQLTimeStampOffset>()) return *stamp;
    return ToSQLTimeStamp(DecodeDateTime(value.ToDateTime()));
}

// A value as converters read and write it.
struct Slot {
    // Converters write typed values straight into these bytes, so room and alignment must suffice
    // for the largest of them; Set checks the size when compiling.
    alignas(16) std::byte Room[64] = {};
    std::string Text;  // what a text or bytes in Room point at
};

template <class T> void Set(Slot& stored, const T& value) {
    static_assert(sizeof(T) <= sizeof stored.Room);
    std::memcpy(stored.Room, static_cast<const void*>(&value), sizeof value);
}

template <class T> T Get(const Slot& stored) {
    T value;
    std::memcpy(static_cast<void*>(&value), stored.Room, sizeof value);
    return value;
}

template <TDataType Type> Variant Load(const Slot& stored) {
    const auto value = LoadStored<Type>(stored.Room);
    if constexpr (IsMomentType(Type) && Type <= dtDateTime) {
        return EncodeDateTime(MomentOfValue<Type>(value).Fields);
    } else if constexpr (Type == dtExtended) {
        return static_cast<double>(value);
    } else if constexpr (Type == dtBoolean) {
        return value != 0;
    } else {
        return value;
    }
}

template <int... Types> Variant LoadOneOf(const Slot& stored, TDataType type, std::integer_sequence<int, Types...>) {
    // The fold compares the type with each code of the range and runs Load for the one that
    // matches. A type outside the range leaves the Variant as it was constructed.
    Variant value;
    ((type == Types + dtInt8 ? void(value = Load<TDataType{Types + dtInt8}>(stored)) : void()), ...);
    return value;
}

Variant ToVariant(const Slot& stored, TDataType type) {
    const auto slice = [&] { return Get<std::string_view>(stored); };
    if (IsText(type) || type == dtGuid) return slice();
    if (IsBytesType(type)) return ToBytes(AsBytes(slice()));
    // dtPythonTime lies outside the range handled below; its value is stored as a whole time
    // stamp.
    if (type == dtPythonTime) return Load<dtSQLTimeStamp>(stored);
    return LoadOneOf(stored, type, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
}

TConvertStatus Put(Slot& slot, const Variant& value, TDataType type) {
    if (IsText(type) || type == dtGuid || IsBytesType(type)) {
        const auto* bytes = value.Get<Bytes>();
        slot.Text = bytes ? std::string(AsText(*bytes)) : value.ToText();
        // Room holds only a view into slot.Text, so the Slot must not be copied, nor its Text
        // changed, before the converter has run.
        Set(slot, std::string_view(slot.Text));
        return csSuccess;
    }
    if (type == dtSQLTimeStamp) {
        Set(slot, StampOf(value));
        return csSuccess;
    }
    // Everything else is stored by the converter from dtVariant, which writes into Room directly
    // and reports a value that does not fit through its status.
    const auto* loader = GetPgConverters().GetOnDemandConverter(dtVariant, type);
    if (!loader) return csInvalidDataMapping;
    TValueConvertInfo info;
    info.Source = &value;
    info.Dest = slot.Room;
    return loader->Converter(info);
}

// FormOf has made a time stamp of both types, so without a pattern in the rule only this one tells
// which half the field really has.
std::string_view UsualFormat(TDataType type) { return type == dtDate ? "ddddd" : type == dtTime ? "tt" : ""; }

TSQLTimeStamp EncodeStamp(const TCustomPgTimeStamp& moment) {
    auto fields = moment.GetFields();
    // A time alone has no day, but a stamp needs one; it gets the day that stands for none.
    if (dynamic_cast<const TPgTime*>(&moment)) {
        const auto day = DateOfDay(DayOf1899);
        fields.Year = day.Year;
        fields.Month = day.Month;
        fields.Day = day.Day;
    }
    return ToSQLTimeStamp(fields);
}

// The digits of a second that a time has.
int FractionDigits(std::uint32_t microseconds) {
    // Strips trailing zeros from six digits: 120000 loses four of them and gives 2, 500000 gives
    // 1, and 123456 keeps all 6.
    int digits = microseconds == 0 ? 0 : 6;
    for (; digits > 0 && microseconds % 10 == 0; microseconds /= 10) --digits;
    return digits;
}

}  // namespace

FieldMapping::FieldMapping(const TFieldDesc& field, const TVkMapRule& rule)
    : field_(field), rule_(rule), source_(FormOf(field.DataType)) {
    // Converters only need to produce one kind of text and one of bytes; CutToLength deals with
    // wide characters and the length afterwards.
    wanted_ = IsText(rule.FieldType) ? dtHeapString : IsBytesType(rule.FieldType) ? dtHeapVarBytes : rule.FieldType;
}

void FieldMapping::Fail(TConvertStatus status, const Variant& value) const {
    std::string text;
    // Making the text can itself throw, and that must not replace the mapping error that is being
    // raised.
    try {
        const auto* bytes = value.Get<Bytes>();
        text = bytes ? "\\x" + BytesToHex(*bytes) : value.ToText();
    } catch (const Exception&) {
        text = "a value without a text";
    }
    RaiseMappingError(field_.Name, status, text);
}

// From one type to another, both in the forms that FormOf names.
Variant FieldMapping::Convert(const Variant& value, TDataType from, TDataType to, int scale) const {
    if (from == to) return value;
    const auto* pair = GetPgConverters().GetOnDemandConverter(from, to);
    if (!pair) Fail(csInvalidDataMapping, value);

    Slot source, result;
    if (const auto status = Put(source, value, from); status != csSuccess) Fail(status, value);
    // The converter gets this arena for its output, so ToVariant has to read the result before the
    // function returns.
    Arena memory;
    TValueConvertInfo info;
    info.Memory = &memory;
    // A GUID is passed as its characters, while other texts are passed as the string_view that
    // lies in Room.
    info.Source = from == dtGuid ? static_cast<const void*>(source.Text.data()) : source.Room;
    info.SourceLen = static_cast<int>(source.Text.size());
    if (from == dtSQLTimeStamp) {
        // Without a pattern or a scale in the rule, the text gets as many digits as the value has:
        // half a second gives 1, a whole second none.
        const auto digits = rule_.Format.empty() ? FractionDigits(Get<TSQLTimeStamp>(source).Fractions) : 0;
        info.SourceScale = rule_.FieldScale >= 0 ? rule_.FieldScale : digits;
    }
    if (to == dtGuid) result.Text.resize(GuidTextSize);
    info.Dest = to == dtGuid ? static_cast<void*>(result.Text.data()) : result.Room;
    SetRoom(info, to, scale);
    info.Format = rule_.Format.empty() ? UsualFormat(field_.DataType) : rule_.Format;
    info.IgnoreConvertErrors = rule_.IgnoreErrors;
    const auto status = pair->Converter(info);
    // A loss that the rule wants still leaves a usable result, so only the other statuses raise an
    // error.
    if (status != csSuccess && !IsLossWanted(status, to)) Fail(status, value);
    return to == dtGuid ? Variant(std::move(result.Text)) : ToVariant(result, to);
}

// Only decimals have a limit of their own: nothing else is cut here.
void FieldMapping::SetRoom(TValueConvertInfo& info, TDataType to, int scale) const {
    constexpr int anyPrecision = 64;
    const bool isDecimal = to == dtBCD || to == dtFMTBCD;
    info.DestLen = isDecimal ? 0 : to == dtGuid ? GuidTextSize : std::numeric_limits<int>::max();
    if (!isDecimal || scale < 0) return;
    // With a scale of 2, a rule of length 10 gives 10 and 2; a rule without a length gives 64 and
    // 2.
    info.DestLen = rule_.FieldLength > 0 ? rule_.FieldLength : anyPrecision;
    info.DestScale = scale;
}

// What a rule that ignores errors asks for: fewer places, no time of day or no date. Nothing else is cut.
bool FieldMapping::IsLossWanted(TConvertStatus status, TDataType to) const {
    if (!rule_.IgnoreErrors) return false;
    if (status == csDataTruncated) return to == dtDate || to == dtTime;
    if (status == csInvalidValueScale) return rule_.FieldScale >= 0;
    return status == csFractionTruncated && (IsIntegerType(to) || rule_.FieldScale >= 0);
}

Variant FieldMapping::CutToLength(Variant value) const {
    const bool isWide = rule_.FieldType == dtFixedWideChar || (IsTextType(rule_.FieldType) && IsWideText(rule_.FieldType));
    const auto length = rule_.FieldLength;
    if (wanted_ == dtHeapString) {
        const auto text = value.ToText();
        // The length counts characters of the UTF-8 text, not bytes, and a negative one sets no
        // limit.
        const auto cut = length >= 0 ? CutToCharacters(text, length) : text;
        const bool isOwnText = source_ == dtMemo;  // half a number would be another one
        // A number 12345 cut to three characters would read as 123, so this raises even when the
        // rule ignores errors; only fields that are text themselves may be cut.
        if (cut.size() < text.size() && !(rule_.IgnoreErrors && isOwnText)) Fail(csStringTruncated, value);
        return isWide ? Variant(DecodeUtf8(cut)) : Variant(cut);
    }
    // Values that are not bytes, such as numbers, pass through here unchanged; the rule's length
    // does not matter to them.
    const auto* bytes = value.Get<Bytes>();
    if (!bytes || length < 0 || std::ssize(*bytes) <= length) return value;
    if (!rule_.IgnoreErrors || source_ != dtBlob) Fail(csBinaryTruncated, value);
    return Bytes(bytes->begin(), bytes->begin() + length);
}

Variant FieldMapping::Read(const Cell& cell) const {
    const auto family = FamilyOf(field_.DataType);
    const bool isDate = field_.DataType == dtDate || field_.DataType == dtPgDate;
    const bool isTime = field_.DataType == dtTime || field_.DataType == dtPgTime;
    Variant value;
    auto source = source_;
    if (family == PgFamily::ServerMoment || source >= dtPgVoid) {
        const auto object = CellToObject(cell, field_.DataType, field_.SubDataType);
        const auto moment = object.As<TCustomPgTimeStamp>();
        const bool isText = wanted_ == dtHeapString && rule_.Format.empty();
        // Infinity has no fields to put into a stamp, so it goes on as the server's text, as does
        // any moment wanted as text without a pattern.
        if (moment && !moment->IsInfinite() && !isText) {
            value = EncodeStamp(*moment);
            source = dtSQLTimeStamp;
        } else {
            value = object->GetServerText();
            source = dtMemo;
        }
    } else if (field_.DataType == dtSQLTimeStamp && cell.Integer < 0) {
        Fail(csValueOutOfRange, "a time stamp beyond the years 1 to 9999");
    } else if (field_.DataType == dtTime) {
        TPgTime time;
        // The cell holds a fraction of a day, so 0.5 becomes half of PgDayTicks; rounding keeps a
        // time from ending one tick short.
        time.Ticks = std::llround(cell.Number * static_cast<double>(PgDayTicks));
        value = EncodeStamp(time);
    } else if (field_.DataType == dtPgLargeObject) {
        value = static_cast<std::uint32_t>(cell.Integer);
    } else if (source == dtMemo && !IsText(field_.DataType)) {
        value = cell.Text();
    } else {
        value = TData::GetDataAsVariant(cell, field_.DataType);
    }
    // EncodeStamp and midnight fill in the half that such a field lacks, so the conversion would
    // succeed with a made-up value if it were not refused here.
    if ((isDate && wanted_ == dtTime) || (isTime && wanted_ == dtDate)) Fail(csInvalidDataMapping, value);
    return CutToLength(Convert(value, source, wanted_, rule_.FieldScale));
}

Variant FieldMapping::Write(const Variant& value) const {
    const auto family = FamilyOf(field_.DataType);
    const bool isMoment = family == PgFamily::Moment || family == PgFamily::ServerMoment;
    // Texts without a pattern are best read by those who read them everywhere else.
    if (source_ == wanted_ || (source_ >= dtPgVoid && !isMoment) || (isMoment && value.IsText() && rule_.Format.empty())) {
        return value;
    }
    const bool isDate = field_.DataType == dtDate || field_.DataType == dtPgDate;
    const bool isTime = field_.DataType == dtTime || field_.DataType == dtPgTime;
    // A text for a time is converted as a time of day, not as a stamp, so it needs no date.
    if (isTime && value.IsText()) return Convert(value, dtHeapString, dtPythonTime, -1);
    const auto to = isDate              ? dtDate
                    : isMoment          ? dtSQLTimeStamp
                    : source_ == dtMemo ? dtHeapString
                    : source_ == dtBlob ? dtHeapVarBytes
                                        : source_;
    // A field scale of 0 counts as no limit, and the decimals are then left as they are.
    return Convert(value, wanted_, to, field_.Scale > 0 ? field_.Scale : -1);
}
