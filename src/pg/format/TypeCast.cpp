/*
 * Reads the cells of one column as the type that a mapping rule asks for. The constructor finds
 * the rule and settles type, length and whether anything has to be converted; Read then hands back
 * the cell itself or fills value_ by way of ReadSlice, ReadMoment or Convert. Whatever does not
 * fit ends in Fail, which raises with the column's own value. The arena holds the memory of the
 * current value, and its presence also marks that there is a rule.
 */
#include "pg/format/TypeCast.h"

#include <cmath>

#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertMoment.h"
#include "pg/format/CellConversion.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

namespace {

// What Python values are built from.
TDataType TypeForCast(TDataType wanted) {
    // The moment types shrink to three here, so IsOfKind and ReadMoment need to know just
    // dtPgDate, dtPgTime and dtSQLTimeStamp.
    if (wanted == dtDate) return dtPgDate;
    if (wanted == dtTime || wanted == dtPythonTime) return dtPgTime;
    return IsMomentType(wanted) ? dtSQLTimeStamp : wanted;
}

bool IsOfKind(TDataType type, TDataType wanted) {
    switch (std::uint16_t{wanted}) {
        case dtInt64:
            return FamilyOf(type) == PgFamily::Integer;
        case dtFloat:
            return FamilyOf(type) == PgFamily::Float;
        case dtPgDate:
            return type == dtDate || type == dtPgDate;
        case dtPgTime:
            return type == dtTime || type == dtPgTime;
        case dtSQLTimeStamp:
            return type == dtSQLTimeStamp || type == dtPgTimeStamp;
        default:
            return type == wanted;
    }
}

}  // namespace

TypeCast::TypeCast(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection)
    : column_(&field), type_(field.DataType), subType_(field.SubDataType), length_(field.Length) {
    const auto* rule = FindMapRule(field, own, connection);
    if (!rule) return;
    memory_ = std::make_unique<Arena>();
    const auto wanted = TypeForCast(rule->FieldType);
    if (IsSliceType(wanted)) cutLength_ = rule->FieldLength;
    // A length in the rule rules out the short way even for an equal type, because each value may
    // have to be cut.
    isOfThatKind_ = IsOfKind(type_, wanted) && cutLength_ < 0;
    // Depends on the order of PgFamily. Families behind Float keep the column's own form; up to
    // Float the wanted type is taken over below, while subtype and length stay those of the
    // column.
    if (isOfThatKind_ && FamilyOf(type_) > PgFamily::Float) return;
    type_ = wanted;
    if (isOfThatKind_) return;
    subType_ = wanted;
    length_ = cutLength_ >= 0 ? cutLength_ : MappedLength(field, wanted);
}

void TypeCast::Fail(TConvertStatus status, const Cell& cell) const {
    const bool isBytes = FamilyOf(column_->DataType) == PgFamily::Bytes;
    // Bytes are shown in hex, as \x41, since they need not be readable text.
    RaiseMappingError(*column_, status,
                      isBytes ? "\\x" + BytesToHex(AsBytes(cell.Text())) : std::string(TextOfCell(cell, *column_, *memory_)));
}

const Cell& TypeCast::Read(const Cell& cell) {
    // Here the result may be the caller's own cell, so that has to outlive the use of the result.
    // Without a rule there is no arena, so the object must be tested before Read is called.
    if (isOfThatKind_) {
        if (!IsMoney(cell, column_->DataType)) return cell;
        value_.SetNumber(MoneyToFloat(cell));
        return value_;
    }
    // Frees the memory of the previous value, which is why a result ends with the next call.
    memory_->Clear();
    if (IsSliceType(type_)) {
        ReadSlice(cell);
    } else if (IsMoment(type_)) {
        ReadMoment(cell);
    } else {
        const bool isNothing = FamilyOf(column_->DataType) == PgFamily::Bytes && cell.Length == 0;
        if (isNothing) Fail(csInvalidBlobValue, cell);  // it would pass for a zero
        Convert(cell, type_);
    }
    return value_;
}

void TypeCast::Convert(const Cell& cell, TDataType to) {
    auto from = TypeForConverters(*column_);
    Cell source = cell;
    if (from == dtMemo) source.SetSlice(TextOfCell(cell, *column_, *memory_));
    // Money goes by way of a double where that is exact enough, and otherwise as a numeric.
    if (IsMoney(cell, column_->DataType) && IsFloatEnough(cell)) {
        source.SetNumber(MoneyToFloat(cell));
    } else if (IsMoney(cell, column_->DataType) || ShowsNumeric(*column_)) {
        from = dtPgNumeric;
    }
    // NaN has no whole number, so it is turned away before the converter sees it.
    if (from == dtFloat && std::isnan(source.Number) && IsIntegerType(to)) Fail(csValueOutOfRange, cell);
    const auto status = ConvertCell(source, from, {to, CellConversion::Fraction}, value_, *memory_);
    if (status != csSuccess) Fail(status, cell);
}

void TypeCast::ReadSlice(const Cell& cell) {
    const auto own = TypeForConverters(*column_);
    const bool wantsText = !IsBytesType(type_);
    const bool hasOnlyText = own == dtUnknown && !IsMoment(column_->DataType);
    const bool isSliceAlready = own == dtMemo || own == dtBlob || hasOnlyText || (own == dtGuid && wantsText);
    if (wantsText || isSliceAlready) {
        value_.SetSlice(TextOfCell(cell, *column_, *memory_));
    } else {
        Convert(cell, dtHeapVarBytes);
    }
    if (cutLength_ < 0) return;
    const auto whole = value_.Text();
    const auto room = static_cast<std::size_t>(cutLength_);
    // With a length of 3 the text 12345 becomes 123, while the number 12345 raises. Text is cut by
    // characters and bytes by bytes.
    const auto cut = wantsText ? CutToCharacters(whole, room) : whole.substr(0, room);
    if (cut.size() < whole.size() && !isSliceAlready) Fail(csValueOverflow, cell);  // half a number or date would be another one
    value_.SetSlice(cut);
}

// The date or time that a value is, or that its text says.
Ref<TCustomPgTimeStamp> TypeCast::MomentOf(const Cell& cell) const {
    if (auto moment = CellToMoment(cell, column_->DataType, column_->SubDataType)) return moment;
    if (TypeForConverters(*column_) != dtMemo) Fail(csInvalidDataMapping, cell);
    // What the text does not say is not made up: a time is no date, and a date no time.
    const auto parsed = ParseMoment({}, TextOfCell(cell, *column_, *memory_));
    const bool isWanted = type_ == dtPgTime ? parsed.HasTime : parsed.HasDate;
    if (parsed.Status != csSuccess || !isWanted) Fail(csInvalidDateTimeValue, cell);
    // A text with date and time keeps both here, although one half may be dropped later:
    // 2024-01-02 12:30 read as a time ends as 12:30.
    return parsed.HasDate ? NewMoment(parsed.Fields) : NewTime(EncodePgTime(parsed.Fields));
}

void TypeCast::ReadMoment(const Cell& cell) {
    const auto moment = MomentOf(cell);
    // Counts days so that 1 is 0001-01-01, the first day Python knows. The sum is made in 64 bits,
    // as the days of an infinite date lie at the edge of their range.
    const auto day = std::int64_t{moment->Days} + DayOf2000;
    constexpr std::int32_t lastDay = 3652059;  // 9999-12-31
    // The limit on ticks also turns away 24:00:00, which the server allows as a time but Python
    // does not.
    const bool isNear = day >= 1 && day <= lastDay && moment->Ticks < PgDayTicks && !moment->IsInfinite();
    if (!isNear) Fail(csValueOutOfRange, cell);
    const bool isDate = dynamic_cast<const TPgDate*>(moment.Get()) != nullptr;
    const bool isTime = dynamic_cast<const TPgTime*>(moment.Get()) != nullptr;
    // A time stamp is neither of the two classes and passes for every wanted type; a date read as
    // a time, or a time read as anything else, raises.
    if (type_ == dtPgTime ? isDate : isTime) Fail(csInvalidDataMapping, cell);
    moment->HasTimeZone = false;
    MomentToCell(*moment, type_, value_);
}
