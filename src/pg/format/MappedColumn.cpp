#include "pg/format/MappedColumn.h"

#include <fmt/printf.h>

#include <cstring>
#include <limits>
#include <span>
#include <utility>

#include "data/Data.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertGuid.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/ConvertNumber.h"
#include "pg/format/Converters.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection) {
    if (!own.Enabled || own.Count() + connection.Count() == 0) return nullptr;
    const auto modifier = DecodeTypeModifier(field.TypeOID, field.TypeModifier);
    const TVkMapRule* found = nullptr;
    for (const auto* rules : {&own, &connection}) {
        if (!found) found = rules->GetRuleByFieldName(field.Name, field.DatabaseType, modifier.Length, modifier.Scale);
    }
    for (const auto* rules : {&own, &connection}) {
        if (!found) found = rules->GetRuleByDBType(field.DatabaseType, modifier.Length, modifier.Scale);
    }
    return found && found->FieldType != dtVariant ? found : nullptr;
}

namespace {

bool IsText(TDataType type) { return (type >= dtString && type <= dtFixedWideChar) || IsMemoType(type); }
bool IsSlice(TDataType type) { return IsText(type) || IsBytesType(type); }
bool IsTimeOfDay(TDataType type) { return type == dtTime || type == dtPythonTime; }

// Whether the column is already of the wanted kind: a cast changes nothing.
bool IsOfKind(TDataType type, TDataType wanted) {
    switch (std::uint16_t{wanted}) {
        case dtInt64:
            return FamilyOf(type) == PgFamily::Integer;
        case dtFloat:
            return FamilyOf(type) == PgFamily::Float;
        case dtDate:
            return type == dtPgDate || type == dtDate;
        case dtTime:
        case dtPythonTime:
            return type == dtPgTime || type == dtTime;
        case dtSQLTimeStamp:
            return type == dtSQLTimeStamp || type == dtPgTimeStamp;
        default:
            return type == wanted;
    }
}

// What the description says when the rule gives no length.
int MappedLength(const TPgSQLFieldDesc& field, TDataType wanted) {
    constexpr int usualLength = 32;
    const auto* pair = GetPgConverters().GetOnDemandConverter(field.DataType, wanted);
    if (pair && pair->LengthConverter) return pair->LengthConverter(field.Length);
    return IsSlice(wanted) ? usualLength : field.Length;
}

std::string ShowValue(const Variant& value) {
    if (const auto* bytes = value.Get<Bytes>()) return "\\x" + BytesToHex(*bytes);
    try {
        return value.ToText();
    } catch (const Exception&) {
        return "a value without a text";
    }
}

// What a converter has stored, as a cell.
template <TDataType Type> void SetCell(Cell& cell, const void* stored, Arena& memory) {
    if constexpr (!IsMomentType(Type)) {
        const auto value = LoadStored<Type>(stored);
        if constexpr (Type == dtExtended || Type == dtFMTBCD) {
            cell.SetSlice(memory.Copy(ImageOf<Type>(value)));
        } else if constexpr (Type == dtBCD) {
            cell.SetInteger(value.Units);
        } else if constexpr (IsFloatType(Type)) {
            cell.SetNumber(value);
        } else {
            cell.SetInteger(Type == dtBoolean ? value != 0 : static_cast<std::int64_t>(value));
        }
    }
}

template <int... Types>
void SetCell(Cell& cell, TDataType type, const void* stored, Arena& memory, std::integer_sequence<int, Types...>) {
    ((type == Types + dtInt8 ? SetCell<TDataType{Types + dtInt8}>(cell, stored, memory) : void()), ...);
}

}  // namespace

MappedColumn::MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection)
    : field_(&field), dataType_(field.DataType), subDataType_(field.SubDataType), length_(field.Length), scale_(field.Scale) {
    const auto* rule = FindMapRule(field, own, connection);
    if (!rule) return;
    rule_ = *rule;
    memory_ = std::make_unique<Arena>();
    const auto wanted = rule->FieldType;
    const bool hasLength = IsSlice(wanted) && rule->FieldLength >= 0;
    isOfWantedKind_ = IsOfKind(field.DataType, wanted) && !hasLength;
    if (isOfWantedKind_ && FamilyOf(field.DataType) <= PgFamily::Float) dataType_ = wanted;
    if (isOfWantedKind_) return;
    length_ = hasLength ? rule->FieldLength : MappedLength(field, wanted);
    dataType_ = wanted == dtDate ? dtPgDate : IsTimeOfDay(wanted) ? dtPgTime : IsMomentType(wanted) ? dtSQLTimeStamp : wanted;
    subDataType_ = dataType_;
}

void MappedColumn::Fail(TConvertStatus status, std::string_view value) const {
    constexpr std::size_t maxShown = 200;
    std::string shown(CutText(value, maxShown));
    if (value.size() > maxShown) shown += "...";
    throw EDataMappingError("Field: " + field_->Name + "\r\n" + fmt::sprintf(GetConvertStatusMessage(status), shown));
}

void MappedColumn::Fail(TConvertStatus status, const Cell& cell) {
    const bool isBytes = FamilyOf(field_->DataType) == PgFamily::Bytes;
    Fail(status, isBytes ? "\\x" + BytesToHex(AsBytes(cell.Text())) : std::string(TextOf(cell)));
}

// The value of a column in a form that converters read.
MappedColumn::Source MappedColumn::SourceOf(const Cell& cell) {
    const auto type = field_->DataType;
    switch (const auto family = FamilyOf(type)) {
        case PgFamily::Integer:
            return {type == dtPgLargeObject || field_->SubDataType == dtPgOid ? dtUInt32 : type, cell};
        case PgFamily::Float:
            if (const auto money = ExactMoney(cell, type)) {
                ByteBuffer wire;
                money->WriteWire(wire);
                Source source{dtPgNumeric, cell};
                source.Value.SetSlice(memory_->Copy(AsText(wire.Data())));
                return source;
            }
            return {type == dtCurrency ? dtCurrency : dtFloat, cell};
        case PgFamily::Boolean:
        case PgFamily::Decimal:
        case PgFamily::Guid:
        case PgFamily::Numeric:
            return {type, cell};
        case PgFamily::Bytes:
            return {dtBlob, cell};
        default: {
            if (family != PgFamily::Text && family != PgFamily::WideText && !HasParts(family)) return {dtUnknown, cell};
            Source source{dtMemo, cell};
            source.Value.SetSlice(TextOf(cell));
            return source;
        }
    }
}

// What a converter makes of the value becomes value_.
TConvertStatus MappedColumn::Convert(const Source& source, TDataType to) {
    const auto* pair = GetPgConverters().GetOnDemandConverter(source.Type, to);
    if (!pair) return csInvalidDataMapping;
    const auto& cell = source.Value;
    const auto slice = cell.Kind == CellKind::Slice ? cell.Text() : std::string_view();
    // The slice of these types is the stored value itself; for other slices converters want a pointer to the string_view.
    const bool isImage = source.Type == dtFMTBCD || source.Type == dtGuid || source.Type == dtVariant;
    alignas(16) std::byte result[64] = {};
    constexpr int anyPrecision = 64;
    const bool hasScale = (to == dtBCD || to == dtFMTBCD) && rule_.FieldScale >= 0;

    TValueConvertInfo info;
    info.Memory = memory_.get();
    info.Source = source.Type == dtPgNumeric     ? static_cast<const void*>(&cell)
                  : isImage                      ? slice.data()
                  : cell.Kind == CellKind::Slice ? static_cast<const void*>(&slice)
                                                 : &cell.Integer;
    info.SourceLen = static_cast<int>(slice.size());
    info.Dest = result;
    info.DestLen = to == dtGuid || IsSlice(to) ? std::numeric_limits<int>::max()
                   : !hasScale                 ? 0
                   : rule_.FieldLength > 0     ? rule_.FieldLength
                                               : anyPrecision;
    info.DestScale = hasScale ? rule_.FieldScale : 0;
    info.IgnoreConvertErrors = rule_.IgnoreErrors;
    const auto status = pair->Converter(info);
    const bool isLossWanted = (status == csFractionTruncated && (IsIntegerType(to) || rule_.FieldScale >= 0)) ||
                              (status == csInvalidValueScale && rule_.FieldScale >= 0);
    if (status != csSuccess && !(rule_.IgnoreErrors && isLossWanted)) return status;

    if (to == dtGuid) {
        value_.SetSlice(memory_->Copy({reinterpret_cast<const char*>(result), GuidTextSize}));
    } else if (IsSlice(to)) {
        std::string_view text;
        std::memcpy(static_cast<void*>(&text), result, sizeof text);
        value_.SetSlice(text);
    } else {
        SetCell(value_, to, result, *memory_, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
    }
    return csSuccess;
}

// Reading

const Cell& MappedColumn::Read(const Cell& cell) {
    if (isOfWantedKind_) return cell;
    memory_->Clear();
    const auto wanted = rule_.FieldType;
    if (IsSlice(wanted)) {
        ReadSlice(cell);
    } else if (IsMomentType(wanted) || wanted == dtPythonTime) {
        ReadMoment(cell);
    } else {
        const auto source = SourceOf(cell);
        if (source.Type == dtBlob && cell.Length == 0) Fail(csInvalidBlobValue, cell);  // it would pass for a zero
        if (const auto status = Convert(source, wanted); status != csSuccess) Fail(status, cell);
    }
    return value_;
}

Variant MappedColumn::ReadVariant(const Cell& cell) {
    const auto& value = Read(cell);
    const auto moment = CellToMoment(value, dataType_, subDataType_);
    if (!moment) return TData::GetDataAsVariant(value, dataType_);
    const auto fields = GetFields(*moment, cell);
    if (rule_.FieldType <= dtDateTime) return EncodeDateTime(fields);
    const auto stamp = ToSQLTimeStamp(fields);
    return rule_.FieldType == dtSQLTimeStampOffset ? Variant(WithLocalOffset(stamp)) : stamp;
}

// The whole value as text. Bytes count as one already.
std::string_view MappedColumn::TextOf(const Cell& cell) {
    const auto type = field_->DataType;
    const auto family = FamilyOf(type);
    if (family == PgFamily::WideText) return memory_->Copy(EncodeUtf8(WideTextOf(cell.Text())));
    if (const auto moment = CellToMoment(cell, type, field_->SubDataType)) {
        if (rule_.Format.empty()) return memory_->Copy(moment->GetServerText());
        return memory_->Copy(FormatTimeStamp(moment->Days, moment->Ticks, std::nullopt, rule_.Format));
    }
    if (const auto money = ExactMoney(cell, type)) return memory_->Copy(money->GetServerText());
    if (cell.Kind == CellKind::Inline || family == PgFamily::Decimal) {
        Convert(SourceOf(cell), dtHeapString);
        return value_.Text();
    }
    const auto object = HasParts(family) ? nullptr : CellToObject(cell, type, field_->SubDataType);
    return object ? memory_->Copy(object->GetServerText()) : cell.Text();
}

void MappedColumn::ReadSlice(const Cell& cell) {
    const auto wanted = rule_.FieldType;
    const auto source = SourceOf(cell);
    const bool isSliceAlready = source.Type == dtMemo || source.Type == dtBlob || (source.Type == dtGuid && IsText(wanted));
    auto slice = isSliceAlready ? source.Value.Text() : std::string_view();
    if (!isSliceAlready && IsBytesType(wanted)) {
        if (const auto status = Convert(source, dtHeapVarBytes); status != csSuccess) Fail(status, cell);
        slice = value_.Text();
    } else if (!isSliceAlready) {
        slice = TextOf(cell);
    }

    if (const auto length = rule_.FieldLength; length >= 0) {
        const auto cut = IsText(wanted) ? CutToCharacters(slice, length) : slice.substr(0, static_cast<std::size_t>(length));
        const bool isCut = cut.size() < slice.size();
        if (isCut && !isSliceAlready) Fail(csValueOverflow, cell);  // half a number or date would be another one
        if (isCut && !rule_.IgnoreErrors) Fail(IsText(wanted) ? csStringTruncated : csBinaryTruncated, cell);
        slice = cut;
    }
    if (IsWideText(wanted) || wanted == dtFixedWideChar) {
        const auto wide = DecodeUtf8(slice);
        slice = memory_->Copy(AsText(std::as_bytes(std::span(wide))));
    }
    value_.SetSlice(slice);
}

// The fields of a moment that has them in every form. A time alone is one on 1899-12-30.
DateTimeFields MappedColumn::GetFields(const TCustomPgTimeStamp& moment, const Cell& cell) {
    if (moment.IsInfinite()) Fail(csValueOutOfRange, cell);
    const bool isTime = dynamic_cast<const TPgTime*>(&moment) != nullptr;
    const auto fields = DecodePgTimeStamp(isTime ? DayOf1899 - DayOf2000 : moment.Days, moment.Ticks);
    if (fields.Year < 1 || fields.Year > 9999 || fields.Hour > 23) Fail(csValueOutOfRange, cell);
    return fields;
}

void MappedColumn::ReadMoment(const Cell& cell) {
    const auto wanted = rule_.FieldType;
    const bool wantsTime = IsTimeOfDay(wanted);
    DateTimeFields fields;
    bool hasDate = true;
    if (const auto moment = CellToMoment(cell, field_->DataType, field_->SubDataType)) {
        const bool isDate = dynamic_cast<const TPgDate*>(moment.Get()) != nullptr;
        hasDate = dynamic_cast<const TPgTime*>(moment.Get()) == nullptr;
        // What the value does not say is not made up. Only a day count has a form for a time alone.
        if (wantsTime ? isDate : !hasDate && wanted != dtDateTime) Fail(csInvalidDataMapping, cell);
        fields = GetFields(*moment, cell);
    } else {
        const auto source = SourceOf(cell);
        if (source.Type != dtMemo) Fail(csInvalidDataMapping, cell);
        TValueConvertInfo info;
        info.Format = rule_.Format;
        const auto parsed = ParseMoment(info, source.Value.Text(), wantsTime);
        if (parsed.Status != csSuccess) Fail(parsed.Status, cell);
        fields = parsed.Fields;
        hasDate = !wantsTime;
    }
    const auto ticks = EncodePgTime(fields);
    const bool isCut = wantsTime ? hasDate : wanted == dtDate && ticks != 0;
    if (isCut && !rule_.IgnoreErrors) Fail(csDataTruncated, cell);
    value_.SetInteger(wantsTime          ? ticks
                      : wanted == dtDate ? DayNumber(fields.Year, fields.Month, fields.Day)
                                         : PackTimeStamp(ToSQLTimeStamp(fields)));
}

// Writing

Variant MappedColumn::Write(const Variant& given) {
    memory_->Clear();
    const auto own = field_->DataType;
    if (const auto family = FamilyOf(own); family == PgFamily::Moment || family == PgFamily::ServerMoment) {
        // Without a pattern the field reads the text as it does without a rule.
        if (!given.IsText() || rule_.Format.empty()) return given;
        const auto text = given.ToText();
        const bool isTime = field_->SubDataType == dtPgTime || field_->SubDataType == dtPgTimeTZ;
        const auto parsed = ParseMoment({.Format = rule_.Format}, text, isTime);
        if (parsed.Status != csSuccess) Fail(parsed.Status, text);
        return ToSQLTimeStamp(parsed.Fields);
    }
    // First it has to be what the rule says, and then what the field can hold.
    auto value = given;
    for (const auto type : {rule_.FieldType, own}) {
        const bool isNumber = type >= dtInt8 && type <= dtBoolean && !IsMomentType(type);
        if (!isNumber && type != dtGuid) continue;
        const bool isText = value.IsText() || value.Type() == VarType::Bcd;  // where every digit counts
        const auto text = isText ? value.ToText() : "";
        Source source{isText ? dtHeapString : dtVariant, {}};
        source.Value.SetSlice(isText ? text : std::string_view(reinterpret_cast<const char*>(&value), sizeof value));
        if (const auto status = Convert(source, type); status != csSuccess) Fail(status, isText ? text : ShowValue(value));
        value = TData::GetDataAsVariant(value_, type);
    }
    return value;
}
