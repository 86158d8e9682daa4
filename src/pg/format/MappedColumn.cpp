#include "pg/format/MappedColumn.h"

#include <limits>

#include "data/convert/ConvertCopy.h"
#include "pg/format/Converters.h"
#include "pg/format/FieldMapping.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

namespace {

// The code that stands for the column's cells among the converters.
TDataType SourceTypeOf(const TPgSQLFieldDesc& field) {
    switch (std::uint16_t{field.DataType}) {
        case dtInt32:
            return field.SubDataType == dtPgOid ? dtUInt32 : dtInt32;
        case dtPgLargeObject:
            return dtUInt32;
        case dtPgTime:
            return field.SubDataType == dtPgTimeTZ ? dtPgTimeTZ : dtPgTime;
        case dtPgTimeStamp:
            return field.SubDataType == dtPgTimeStampTZ ? dtPgTimeStampTZ : dtPgTimeStamp;
        case dtSQLTimeStamp:
            return dtPgTimeStamp;
        default:
            break;
    }
    const auto family = FamilyOf(field.DataType);
    if (family == PgFamily::WideText) return dtWideMemo;
    return family == PgFamily::Text || HasParts(family) ? dtMemo : field.DataType;
}

// Whether the column is already of the wanted kind: a cast changes nothing.
bool IsOfType(const TPgSQLFieldDesc& field, TDataType wanted) {
    const auto type = field.DataType;
    switch (std::uint16_t{wanted}) {
        case dtInt64:
            return FamilyOf(type) == PgFamily::Integer;
        case dtFloat:
            return FamilyOf(type) == PgFamily::Float;
        case dtDate:
            return type == dtPgDate;
        case dtPythonTime:
            return type == dtPgTime;
        case dtSQLTimeStamp:
            return type == dtSQLTimeStamp || type == dtPgTimeStamp;
        default:
            return type == wanted;
    }
}

bool IsText(TDataType type) { return type == dtString || type == dtMemo; }
bool IsTextOrBytes(TDataType type) { return IsText(type) || type == dtBytes || type == dtBlob; }

// What Read makes cells of.
bool IsCellType(TDataType type) {
    const bool isScalar = type == dtInt64 || type == dtFloat || type == dtBoolean || type == dtSQLTimeStamp;
    return isScalar || IsTextOrBytes(type) || type == dtPgDate || type == dtPgTime;
}

// What the description says when the rule gives no length.
int MappedLength(const TPgSQLFieldDesc& field, TDataType wanted) {
    constexpr int usualLength = 32;
    const auto* pair = GetPgConverters().GetOnDemandConverter(field.DataType, wanted);
    if (pair && pair->LengthConverter) return pair->LengthConverter(field.Length);
    return IsTextOrBytes(wanted) ? usualLength : field.Length;
}

// A time stamp as the server counts it.
Cell TimeStampCell(std::int64_t packed) {
    Cell cell;
    if (packed < 0) {
        cell.SetInteger(UnpackFarTicks(packed));
        return cell;
    }
    const auto value = FieldsOf(UnpackTimeStamp(packed));
    cell.SetInteger(EncodePgDate(value) * PgDayTicks + EncodePgTime(value));
    return cell;
}

}  // namespace

MappedColumn::MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection)
    : dataType_(field.DataType), subDataType_(field.SubDataType), length_(field.Length), scale_(field.Scale) {
    const auto* rule = FindMapRule(field, own, connection);
    if (!rule) return;
    const auto wanted = rule->FieldType;
    maxLength_ = IsTextOrBytes(wanted) ? rule->FieldLength : -1;
    if (IsOfType(field, wanted) && maxLength_ < 0) return;

    name_ = field.Name;
    format_ = rule->Format;
    ignoreErrors_ = rule->IgnoreErrors;
    sourceType_ = SourceTypeOf(field);
    isPacked_ = field.DataType == dtSQLTimeStamp;
    memory_ = std::make_unique<Arena>();
    length_ = maxLength_ >= 0 ? maxLength_ : MappedLength(field, wanted);
    FindConverter(wanted);
}

void MappedColumn::FindConverter(TDataType wanted) {
    subDataType_ = dataType_ = wanted;
    if (IsTextOrBytes(wanted)) {
        // Texts and bytes are each other's as they stand, and the text of a GUID is a text.
        if (sourceType_ == dtMemo || sourceType_ == dtBlob || (sourceType_ == dtGuid && IsText(wanted))) {
            read_ = maxLength_ >= 0 ? &MappedColumn::ReadCut : &MappedColumn::ReadAsItIs;
            return;
        }
        wanted = IsText(wanted) || sourceType_ == dtWideMemo ? dtHeapString : dtHeapVarBytes;
    }
    read_ = &MappedColumn::ReadConverted;
    if (wanted == dtDate) subDataType_ = dataType_ = dtPgDate;
    if (wanted == dtPythonTime) subDataType_ = dataType_ = dtPgTime;
    const auto* pair = GetPgConverters().GetOnDemandConverter(sourceType_, wanted);
    if (pair && IsCellType(dataType_)) converter_ = pair->Converter;
}

void MappedColumn::ReadAsItIs(const Cell& cell) { value_ = cell; }

void MappedColumn::ReadCut(const Cell& cell) {
    const auto text = cell.Text();
    value_.SetSlice(IsText(dataType_) ? CutToCharacters(text, maxLength_) : text.substr(0, static_cast<std::size_t>(maxLength_)));
}

TConvertStatus MappedColumn::Convert(const Cell& cell, TConverterMethod converter, void* dest, bool ignoreErrors) {
    TValueConvertInfo info;
    info.Memory = memory_.get();
    info.Dest = dest;
    info.DestLen = std::numeric_limits<int>::max();
    info.IgnoreConvertErrors = ignoreErrors;
    info.Format = format_;

    Cell timeStamp;
    const auto slice = cell.Kind == CellKind::Slice ? cell.Text() : std::string_view();
    if (sourceType_ >= dtPgVoid) {
        if (isPacked_) timeStamp = TimeStampCell(cell.Integer);
        info.Source = isPacked_ ? &timeStamp : &cell;
    } else if (sourceType_ == dtGuid) {
        info.Source = slice.data();
        info.SourceLen = static_cast<int>(slice.size());
    } else {
        info.Source = cell.Kind == CellKind::Slice ? static_cast<const void*>(&slice) : &cell.Integer;
    }
    return converter(info);
}

void MappedColumn::ReadConverted(const Cell& cell) {
    memory_->Clear();
    if (!converter_) Fail(cell, csInvalidDataMapping);
    if (sourceType_ == dtBlob && cell.Length == 0) Fail(cell, csInvalidBlobValue);

    union {
        std::int64_t Integer;
        double Number;
        std::int16_t Flag;
        std::int32_t Day;
        TSQLTimeStamp Stamp;
        std::string_view Slice;
    } result{};
    const auto status = Convert(cell, converter_, &result, ignoreErrors_);
    const bool dropsFraction = status == csFractionTruncated && dataType_ == dtInt64;
    const bool dropsPart = status == csDataTruncated && (dataType_ == dtPgDate || dataType_ == dtPgTime);
    if (status != csSuccess && !(ignoreErrors_ && (dropsFraction || dropsPart))) Fail(cell, status);

    switch (std::uint16_t{dataType_}) {
        case dtInt64:
            return value_.SetInteger(result.Integer);
        case dtFloat:
            return value_.SetNumber(result.Number);
        case dtBoolean:
            return value_.SetInteger(result.Flag != 0);
        case dtPgDate:
            return value_.SetInteger(result.Day);
        case dtPgTime:
            return value_.SetInteger(EncodePgTime(FieldsOf(result.Stamp)));
        case dtSQLTimeStamp:
            return value_.SetInteger(PackTimeStamp(result.Stamp));
        default:
            value_.SetSlice(result.Slice);
            if (maxLength_ < 0) return;
            ReadCut(value_);
            // Half a number or date would be another one.
            if (value_.Length < result.Slice.size() && sourceType_ != dtWideMemo) Fail(cell, csValueOverflow);
    }
}

std::string MappedColumn::ValueText(const Cell& cell) {
    if (sourceType_ == dtBlob) return "\\x" + BytesToHex(AsBytes(cell.Text()));
    if (sourceType_ == dtMemo || sourceType_ == dtGuid) return std::string(cell.Text());
    const auto* pair = GetPgConverters().GetOnDemandConverter(sourceType_, dtHeapString);
    std::string_view text;
    if (pair) Convert(cell, pair->Converter, &text, true);
    return std::string(text);
}

void MappedColumn::Fail(const Cell& cell, TConvertStatus status) { RaiseMappingError(name_, status, ValueText(cell)); }
