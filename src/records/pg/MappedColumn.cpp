#include "records/pg/MappedColumn.h"

#include <cmath>
#include <span>

#include "data/CellValue.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/ConvertNumber.h"
#include "pg/format/CellConversion.h"
#include "pg/format/Converters.h"
#include "pg/format/Encoders.h"
#include "pg/format/TextReader.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

namespace {

bool IsText(TDataType type) { return IsSliceType(type) && !IsBytesType(type); }
bool IsDate(TDataType type) { return type == dtDate || type == dtPgDate; }
bool IsTimeOfDay(TDataType type) { return type == dtTime || type == dtPgTime; }

bool HoldsBits(const TPgSQLFieldDesc& side) { return side.SubDataType == dtPgBit || side.SubDataType == dtPgVarBit; }
bool HoldsTime(const TPgSQLFieldDesc& side) { return side.SubDataType == dtPgTime || side.SubDataType == dtPgTimeTZ; }

// The type of the shown cells. The server's own times are one type here, with or without a zone.
TDataType TypeForRule(const TPgSQLFieldDesc& field, TDataType wanted) {
    const auto own = field.DataType;
    if (own == dtHeapString && wanted == dtString) return own;
    if (own == dtHeapWideString && wanted == dtWideString) return own;
    if (wanted == dtPgTimeTZ) return dtPgTime;
    if (wanted == dtPgTimeStampTZ) return dtPgTimeStamp;
    return wanted == dtBytesRef ? dtHeapVarBytes : wanted;
}

// Whether a rule can ask for it. The others are types of parameters, or the server's names for the common ones.
bool IsShownType(TDataType type) {
    return (type > dtUnknown && type < dtVariant) || type == dtGuid || NewValueObject(type) != nullptr;
}

// The server's type that the shown values are like. Those of a dtSQLTimeStamp can be times alone, and have the zone of the
// column. Of a text, the rule says whether it has one.
std::uint16_t SubTypeFor(const TPgSQLFieldDesc& field, TDataType wanted, TDataType ruleType) {
    switch (std::uint16_t{wanted}) {
        case dtDate:
            return dtPgDate;
        case dtTime:
            return dtPgTime;
        case dtDateTime:
            return dtPgTimeStamp;
        case dtSQLTimeStampOffset:
            return dtPgTimeStampTZ;
        case dtSQLTimeStamp:
            if (HoldsTime(field)) return field.SubDataType;
            return IsZoned(field) ? dtPgTimeStampTZ : dtPgTimeStamp;
        case dtPgTime:
        case dtPgTimeStamp:
            if (!IsMoment(field.DataType) && field.SubDataType != dtPgInterval) return ruleType;
            return IsZoned(field) ? field.SubDataType : std::uint16_t{wanted};
        default:
            return wanted;
    }
}

int MappedScale(const TPgSQLFieldDesc& field, TDataType wanted) {
    const auto* pair = GetPgConverters().GetOnDemandConverter(field.DataType, wanted);
    return pair && pair->ScaleConverter ? pair->ScaleConverter(field.Scale) : field.Scale;
}

std::string ShowValue(const Variant& value) {
    if (const auto* bytes = value.Get<Bytes>()) return "\\x" + BytesToHex(*bytes);
    try {
        return value.ToText();
    } catch (const Exception&) {
        return "a value without a text";
    }
}

// Dates and times

// A date and time, or a time alone, with a zone behind it, as they are written into columns of text.
Ref<TCustomPgTimeStamp> ZonedMomentOf(std::string_view text, TDataType type) {
    if (text.find(':') == text.npos) return nullptr;  // such as "now"
    try {
        const auto [days, ticks, zone] = ReadTimeLiteral(text, type, {});
        if (!zone) return nullptr;
        auto moment = NewValueObject(type).As<TCustomPgTimeStamp>();
        moment->TimeZoneOffset = *zone;
        moment->SetTo(days, ticks);
        return moment;
    } catch (const Exception&) {
        return nullptr;
    }
}

constexpr std::int32_t Day1899 = DayOf1899 - DayOf2000;

// The common type whose image stands for a date or time.
TDataType TypeOfImage(TDataType type) {
    if (FamilyOf(type) != PgFamily::ServerMoment) return type;
    return type == dtPgDate ? dtDate : type == dtPgTime ? dtTime : dtSQLTimeStamp;
}

// The bytes that converters read as the moment.
template <TDataType Type> std::string_view MakeImage(const TCustomPgTimeStamp& moment, Arena& memory) {
    Stored<Type> value{};
    TValueConvertInfo info{.Dest = &value, .IgnoreConvertErrors = true};
    StoreMoment<Type>(info, {moment.GetFields()});
    if constexpr (Type == dtSQLTimeStampOffset) value = WithZone(value, moment.TimeZoneOffset / 60);
    return memory.Copy(ImageOf<Type>(value));
}
std::string_view MakeImage(const TCustomPgTimeStamp& moment, TDataType type, Arena& memory) {
    switch (TypeOfImage(type)) {
        case dtDate:
            return MakeImage<dtDate>(moment, memory);
        case dtTime:
            return MakeImage<dtTime>(moment, memory);
        case dtDateTime:
            return MakeImage<dtDateTime>(moment, memory);
        case dtSQLTimeStampOffset:
            return MakeImage<dtSQLTimeStampOffset>(moment, memory);
        default:
            return MakeImage<dtSQLTimeStamp>(moment, memory);
    }
}

TConvertStatus InvalidStatusFor(TDataType type) {
    return type == dtPgNumeric ? csInvalidNumericValue : type == dtPgInterval ? csInvalidIntervalValue : InvalidStatusOf(type);
}

// The numbers for which converters know no words.
std::optional<double> SpecialNumberOf(std::string_view text) {
    if (text == "NaN") return std::nan("");
    if (text == "Infinity") return HUGE_VAL;
    if (text == "-Infinity") return -HUGE_VAL;
    return std::nullopt;
}

}  // namespace

// The stored column, and shown_ as far as converting needs it.
MappedColumn::MappedColumn(const TPgSQLFieldDesc& column, const TVkMapRule& rule, std::int32_t shownZoneOffset)
    : column_(column), rule_(rule), shownZoneOffset_(shownZoneOffset) {
    const auto type = TypeForRule(column, rule.FieldType);
    shown_.Name = column.Name;
    shown_.FieldNo = column.FieldNo;
    shown_.DataType = type;
    shown_.SubDataType = SubTypeFor(column, type, rule.FieldType);
    if (FamilyOf(type) != PgFamily::Geometry)
        shown_.TypeOID = GetTypeOid(IsMoment(type) ? TDataType{shown_.SubDataType} : type, shown_.SubDataType);
}

void MappedColumn::Apply(const TVkMapRule& rule, TPgSQLFieldDesc& field, std::int32_t shownZoneOffset) {
    const auto modifier = DecodeTypeModifier(field.TypeOID, field.TypeModifier);
    // A rule gets all digits, whatever the options make of a number. Only as bytes a number is what it is to the options.
    if (ShowsNumeric(field) && field.DataType != dtPgNumeric && !IsBytesType(rule.FieldType)) {
        field.DataType = dtPgNumeric;
        field.Length = modifier.Length;
        field.Scale = modifier.Scale;
        field.Size = GetFieldDataSize(field.DataType, field.Length);
    }
    const bool hasLength = rule.FieldLength != -1 && rule.FieldLength != modifier.Length;
    const bool hasScale = rule.FieldScale != -1 && rule.FieldScale != modifier.Scale;
    const auto wanted = TypeForRule(field, rule.FieldType);
    if (!IsShownType(wanted) || (wanted == field.DataType && !hasLength && !hasScale)) return;

    const auto mapping = std::make_shared<MappedColumn>(field, rule, shownZoneOffset);
    field.Length = rule.FieldLength >= 0 ? rule.FieldLength : MappedLength(mapping->column_, wanted);
    field.Scale = rule.FieldScale >= 0 ? rule.FieldScale : MappedScale(mapping->column_, wanted);
    field.DataType = wanted;
    field.SubDataType = mapping->shown_.SubDataType;
    field.Size = GetFieldDataSize(field.DataType, field.Length);
    field.Mapping = mapping;
}

// Errors

void MappedColumn::Fail(TConvertStatus status, const Cell& cell, const TPgSQLFieldDesc& side) {
    const bool isBytes = FamilyOf(side.DataType) == PgFamily::Bytes;
    RaiseMappingError(column_, status, isBytes ? "\\x" + BytesToHex(AsBytes(cell.Text())) : std::string(TextOf(cell, side)));
}

void MappedColumn::Refuse(const Variant& given) const {
    RaiseMappingError(column_, InvalidStatusFor(shown_.DataType), ShowValue(given));
}

// Converting

// The value of a column in a form that converters read.
MappedColumn::Source MappedColumn::SourceOf(const Cell& cell, const TPgSQLFieldDesc& side) {
    Source source{TypeForConverters(side), cell};
    if (source.Type == dtMemo) source.Value.SetSlice(TextOf(cell, side));
    if (IsMoney(cell, side.DataType)) {
        if (FamilyOf(shown_.DataType) == PgFamily::Decimal || !IsFloatEnough(cell)) return {dtPgNumeric, cell};
        source.Value.SetNumber(MoneyToFloat(cell));
    } else if (source.Type == dtFloat && shown_.DataType == dtFMTBCD) {
        const auto decimal = New<TPgNumeric>(FloatToText(cell.Number, 0));  // with all digits
        if (!decimal->FindExactBCD()) return source;
        ValueToCell(decimal, dtPgNumeric, oidNumeric, source.Value, {{}, memory_});
        source.Type = dtPgNumeric;
    } else if (source.Type != dtPgNumeric && ShowsNumeric(side)) {
        Convert({dtPgNumeric, cell}, cell, side, source.Type);
        source.Value = value_;
    }
    return source;
}

// What a converter makes of the value becomes value_.
void MappedColumn::Convert(const Source& source, const Cell& cell, const TPgSQLFieldDesc& side, TDataType to, bool isBack) {
    if ((to == dtFloat || to == dtSingle) && source.Type == dtMemo) {
        if (const auto number = SpecialNumberOf(source.Value.Text())) return value_.SetNumber(*number);
    }
    const CellConversion conversion{to, rule_.IgnoreErrors ? CellConversion::Anything : CellConversion::Nothing,
                                    rule_.FieldLength, rule_.FieldScale, isBack};
    const auto status = ConvertCell(source.Value, source.Type, conversion, value_, memory_);
    if (status != csSuccess) Fail(status, cell, side);
}

// The date or time that a value is, or that its text says. Values with a time zone are shown in one, also where the type has no
// room for it.
Ref<TCustomPgTimeStamp> MappedColumn::MomentOf(const Cell& cell, const TPgSQLFieldDesc& side, bool timeOnly) {
    if (auto moment = CellToMoment(cell, side.DataType, side.SubDataType)) {
        if (IsZoned(side) && !moment->HasTimeZone) {
            moment->HasTimeZone = true;
            moment->TimeZoneOffset = shownZoneOffset_;
        }
        return moment;
    }
    auto status = csInvalidDataMapping;
    const bool isInterval = side.DataType == dtPgInterval;  // of a day at most, it is a time of day
    if (TypeForConverters(side) == dtMemo || isInterval) {
        // What the text does not say is not made up: a time is no date, and a date no time.
        const auto text = TextOf(cell, side);
        const auto parsed = ParseMoment({.Format = rule_.Format}, text);
        if (parsed.Status == csSuccess && (timeOnly ? parsed.HasTime : parsed.HasDate)) {
            return parsed.HasDate ? NewMoment(parsed.Fields) : NewTime(EncodePgTime(parsed.Fields));
        }
        status = csInvalidDateTimeValue;
        if (IsZoned(shown_) && rule_.Format.empty()) {
            if (auto zoned = ZonedMomentOf(text, dtPgTimeStampTZ)) return zoned;
            if (auto zoned = timeOnly ? ZonedMomentOf(text, dtPgTimeTZ) : nullptr) return zoned;
        }
    }
    if (!rule_.IgnoreErrors) Fail(status, cell, side);
    return timeOnly ? NewTime(0) : NewMoment(Day1899, 0);
}

// Dates and times follow the pattern of the rule.
std::string_view MappedColumn::TextOf(const Cell& cell, const TPgSQLFieldDesc& side) {
    if (!IsMoment(side.DataType)) return TextOfCell(cell, side, memory_);
    const auto moment = MomentOf(cell, side, false);
    if (rule_.Format.empty()) return memory_.Copy(TextOfMoment(*moment, side.DataType));
    const auto format = rule_.FieldLength < 0 ? rule_.Format : TrimDateTimeFormat(rule_.Format, rule_.FieldLength);
    const auto days = dynamic_cast<const TPgTime*>(moment.Get()) ? Day1899 : moment->Days;
    return memory_.Copy(FormatTimeStamp(days, moment->Ticks, std::nullopt, format));
}

// Reading

const Cell& MappedColumn::Read(const Cell& cell) {
    memory_.Clear();
    const auto wanted = shown_.DataType;
    const bool isImage = FamilyOf(column_.DataType) == PgFamily::Bytes && IsMomentType(wanted);
    if (IsSliceType(wanted)) {
        ReadSlice(cell);
    } else if (IsMoment(wanted) && !isImage) {
        ReadMoment(cell);
    } else if (FamilyOf(wanted) >= PgFamily::Numeric) {
        ReadObject(cell);
    } else {
        const bool isSingle = column_.DataType == dtFloat && column_.SubDataType == dtPgSingle;
        if (isSingle && wanted == dtSingle) return value_ = cell;  // infinity, too
        Convert(cell, column_, wanted);
    }
    return value_;
}

void MappedColumn::ReadSlice(const Cell& cell) {
    const auto wanted = shown_.DataType;
    const bool wantsText = IsText(wanted);
    const TDataType own = TypeForConverters(column_);
    const bool hasOnlyText = own == dtUnknown && !IsMoment(column_.DataType);
    const bool isSliceAlready = own == dtMemo || own == dtBlob || hasOnlyText || (own == dtGuid && wantsText);
    std::string_view slice;
    if (wantsText || isSliceAlready) {
        slice = TextOf(cell, column_);
    } else if (IsMoment(column_.DataType)) {
        slice = MakeImage(*NearMomentOf(cell, false), column_.DataType, memory_);
    } else {
        Convert(cell, column_, dtHeapVarBytes);
        slice = value_.Text();
    }

    if (const auto length = rule_.FieldLength; length >= 0) {
        const auto room = static_cast<std::size_t>(length);
        const auto cut = wantsText ? CutToCharacters(slice, room) : slice.substr(0, room);
        const bool isCut = cut.size() < slice.size();
        // Half a number or date would be another one.
        if (isCut && !isSliceAlready && !rule_.IgnoreErrors) Fail(csValueOverflow, cell, column_);
        if (isCut && !rule_.IgnoreErrors) Fail(wantsText ? csStringTruncated : csBinaryTruncated, cell, column_);
        slice = cut;
    }
    if (FamilyOf(wanted) == PgFamily::WideText) {
        const auto wide = DecodeUtf8(slice);
        if (own == dtBlob && !rule_.IgnoreErrors && EncodeUtf8(wide) != slice) Fail(csInvalidDataMapping, cell, column_);
        slice = memory_.Copy(AsText(std::as_bytes(std::span(wide))));
    }
    value_.SetSlice(slice);
}

// Only the server's own types hold what is infinite or far away, and 24:00.
Ref<TCustomPgTimeStamp> MappedColumn::NearMomentOf(const Cell& cell, bool timeOnly) {
    auto moment = MomentOf(cell, column_, timeOnly);
    const auto day = std::int64_t{moment->Days} + DayOf2000;
    constexpr std::int32_t lastDay = 3652059;  // 9999-12-31
    const bool isNear = day >= 1 && day <= lastDay && moment->Ticks < PgDayTicks;
    const bool isFine = isNear || (timeOnly && FamilyOf(shown_.DataType) == PgFamily::ServerMoment);
    if (!moment->IsInfinite() && isFine) return moment;
    if (!rule_.IgnoreErrors) Fail(csValueOutOfRange, cell, column_);
    return timeOnly ? NewTime(0) : NewMoment(Day1899, 0);
}

void MappedColumn::ReadMoment(const Cell& cell) {
    const auto wanted = shown_.DataType;
    const bool wantsTime = IsTimeOfDay(wanted);
    const bool isFarFine = FamilyOf(wanted) == PgFamily::ServerMoment && !wantsTime;
    auto moment = isFarFine ? MomentOf(cell, column_, wantsTime) : NearMomentOf(cell, wantsTime);
    const bool isDate = dynamic_cast<const TPgDate*>(moment.Get()) != nullptr;
    const bool isTime = dynamic_cast<const TPgTime*>(moment.Get()) != nullptr;
    // What the value does not say is not made up. Only some fields can show a time alone.
    const bool takesTime = wantsTime || wanted == dtDateTime || wanted == dtSQLTimeStamp || wanted == dtSQLTimeStampOffset;
    if ((wantsTime ? isDate : isTime && !takesTime) && !rule_.IgnoreErrors) Fail(csInvalidDataMapping, cell, column_);
    const bool isCut =
        wantsTime ? !isTime && moment->Days != Day1899 : IsDate(wanted) && moment->Ticks != 0 && !moment->IsInfinite();
    if (isCut && !rule_.IgnoreErrors) Fail(csDataTruncated, cell, column_);

    if (isTime && wanted == dtDateTime) moment = NewMoment(Day1899, moment->Ticks);
    const bool wantsZone = IsZoned(shown_) || wanted == dtSQLTimeStampOffset;
    if (wantsZone && !moment->HasTimeZone) moment->TimeZoneOffset = shownZoneOffset_;
    moment->HasTimeZone = wantsZone;
    MomentToCell(*moment, wanted, value_);
}

// What a text says; with errors ignored, a zero, or null where there is none.
Ref<TVkSharedObject> MappedColumn::ObjectOf(std::string_view text, TDataType type) const {
    try {
        if (!Trim(text).empty()) return TextToObject(text, type);
    } catch (const Exception&) {
        // It is no value of the type.
    }
    if (!rule_.IgnoreErrors) RaiseMappingError(column_, InvalidStatusFor(type), text);
    auto zero = NewValueObject(type);
    zero->SetIsNull(HasParts(FamilyOf(type)));
    return zero;
}

// Numbers and the like come as their text, also as one that somebody else has written. Some texts would pass for values of
// another type: 5 is no interval, and a box no path.
void MappedColumn::ReadObject(const Cell& cell) {
    const auto wanted = shown_.DataType, own = TDataType{column_.SubDataType};
    const bool isOtherShape = FamilyOf(own) == PgFamily::Shape && FamilyOf(wanted) == PgFamily::Shape && own != wanted;
    const bool isNumber = IsNumberType(column_.TypeOID) || own == dtCurrency || HoldsBits(column_);
    const bool isDate = IsMoment(column_.DataType) && !HoldsTime(column_);  // infinity, too
    if (isOtherShape || ((isNumber || isDate) && wanted == dtPgInterval)) Fail(csInvalidDataMapping, cell, column_);
    const auto text = TextOf(cell, column_);
    const auto end = text.find_last_not_of('\0') + 1;  // bytes of a fixed size are filled up with zeros
    const auto object = ObjectOf(text.substr(0, end), wanted);
    if (object->GetIsNull()) return value_.SetSlice({});
    ValueToCell(Ref<TSharedObject>(object), wanted, shown_.TypeOID, value_, {{}, memory_});
}

// Writing

Variant MappedColumn::Write(const Cell& shown) {
    memory_.Clear();
    const auto wanted = shown_.DataType, to = TypeForConverters(column_);
    const auto family = FamilyOf(column_.DataType);
    if (wanted == dtGuid && !rule_.IgnoreErrors) Convert({dtMemo, shown}, shown, shown_, dtGuid);  // such a field takes any text
    if (IsMoment(column_.DataType)) return WriteMoment(shown);
    // These fields take any number, and those any text.
    const bool isExact = to == dtCurrency && FamilyOf(wanted) == PgFamily::Decimal;
    const bool isNumber = (wanted <= dtFMTBCD || wanted == dtBoolean) && wanted >= dtInt8 && wanted != dtSingle;
    if ((family == PgFamily::Numeric || isExact) && isNumber) return GetDataAsVariant(shown, wanted);
    if (IsText(family)) return WriteText(shown);
    const bool isTextInBytes = family == PgFamily::Bytes && (IsText(wanted) || FamilyOf(wanted) >= PgFamily::Numeric);
    if (HasParts(family) || isTextInBytes) return TextOf(shown, shown_);
    if (family >= PgFamily::Numeric) return ObjectOf(TextOf(shown, shown_), column_.DataType);
    if (family == PgFamily::Bytes && IsBytesType(wanted)) return GetDataAsVariant(shown, wanted);
    if (family == PgFamily::Bytes && IsMomentType(wanted)) {
        return ToBytes(AsBytes(MakeImage(*MomentOf(shown, shown_, false), wanted, memory_)));
    }

    Convert(shown, shown_, to, true);
    if (to == dtCurrency && (IsText(wanted) || wanted == dtPgNumeric)) {
        return ObjectOf(TextOf(shown, shown_), dtPgNumeric);  // with all digits
    }
    return GetDataAsVariant(value_, to);
}

Variant MappedColumn::WriteText(const Cell& shown) {
    auto text = TextOf(shown, shown_);
    if (HoldsBits(column_) && shown_.DataType == dtBoolean) text = shown.Integer != 0 ? "1" : "0";
    const auto length = static_cast<std::size_t>(DecodeTypeModifier(column_.TypeOID, column_.TypeModifier).Length);
    const auto fits = [&] { return length == 0 || IsNumberType(column_.TypeOID) || CountCharacters(text) <= length; };
    if (shown_.DataType == dtGuid && text.starts_with('{') && !fits()) text = text.substr(1, text.size() - 2);  // without braces
    if (fits()) return text;
    if (!rule_.IgnoreErrors) RaiseMappingError(column_, IsText(shown_.DataType) ? csStringTruncated : csValueOverflow, text);
    return CutToCharacters(text, length);
}

Variant MappedColumn::WriteMoment(const Cell& shown) {
    const auto wanted = shown_.DataType, own = column_.DataType;
    const bool isTime = HoldsTime(column_);
    // Without a pattern the field reads a text as it does without a rule.
    if (IsText(wanted) && rule_.Format.empty()) {
        const auto text = TextOf(shown, shown_);
        try {
            if (rule_.IgnoreErrors) ReadText(text, TDataType{column_.SubDataType}, {});
        } catch (const Exception&) {
            return Ref<TSharedObject>(isTime ? NewTime(0) : NewMoment(Day1899, 0));
        }
        return text;
    }
    Ref<TCustomPgTimeStamp> moment;
    if (IsBytesType(wanted)) {
        const auto type = TypeOfImage(own);
        Convert(shown, shown_, type, true);
        moment = CellToMoment(value_, type, type);
    } else {
        moment = MomentOf(shown, shown_, isTime);
    }
    const bool isCut = isTime ? moment->Days != 0 && moment->Days != Day1899  // the days of a time alone
                              : IsDate(own) && moment->Ticks != 0 && !moment->IsInfinite();
    if (isCut && !rule_.IgnoreErrors) Fail(csDataTruncated, shown, shown_);
    if (!isTime && dynamic_cast<const TPgTime*>(moment.Get())) moment = NewMoment(Day1899, moment->Ticks);
    if (IsZoned(column_) && !moment->HasTimeZone) {
        moment->HasTimeZone = true;
        moment->TimeZoneOffset = shownZoneOffset_;
    }
    return Ref<TSharedObject>(moment);
}
