/*
 * Shows a column as another type, for a mapping rule or for a cast, and turns shown values back
 * into values for the column. Applying a rule copies the field's description into a new mapping
 * and then rewrites the field to describe what is shown. Reading chooses a path by the shown type:
 * slices, moments, objects made from text, or a plain converter call; writing chooses by the
 * column's type. The paths share value_ and the arena memory_, which the next read or write
 * reuses, so results must be used or copied before that. Failures carry a convert status and raise
 * an error unless the rule excuses them.
 */
#include "pg/format/MappedColumn.h"

#include <fmt/printf.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <span>
#include <utility>

#include "data/CellValue.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertGuid.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/ConvertNumber.h"
#include "pg/format/Converters.h"
#include "pg/format/Encoders.h"
#include "pg/format/TextReader.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

const TPgSQLFieldDesc& TPgSQLFieldDesc::Stored() const { return Mapping ? Mapping->Stored() : *this; }
TDataType TPgSQLFieldDesc::ExactType() const {
    const auto& column = Stored();
    const bool isExact = ShowsNumeric(column) || column.DataType == dtCurrency;
    return isExact && IsNumber(FamilyOf(DataType)) ? dtPgNumeric : DataType;
}
// Read does not test for null, so a null cell has to be passed on here.
const Cell& TPgSQLFieldDesc::Show(const Cell& cell) const { return cell.IsNull || !Mapping ? cell : Mapping->Read(cell); }

const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection) {
    if (!own.Enabled || own.Count() + connection.Count() == 0) return nullptr;
    const auto modifier = DecodeTypeModifier(field.TypeOID, field.TypeModifier);
    // The first hit stays, in this order: own rule by name, connection rule by name, own rule by
    // type, connection rule by type.
    const TVkMapRule* found = nullptr;
    for (const auto* rules : {&own, &connection}) {
        if (!found) found = rules->GetRuleByFieldName(field.Name, field.DatabaseType, modifier.Length, modifier.Scale);
    }
    for (const auto* rules : {&own, &connection}) {
        if (!found) found = rules->GetRuleByDBType(field.DatabaseType, modifier.Length, modifier.Scale);
    }
    // A rule for dtVariant counts as none, yet it still hides the rules behind it, because the
    // search has ended by then.
    return found && found->FieldType != dtVariant ? found : nullptr;
}

namespace {

bool IsText(TDataType type) { return (type >= dtString && type <= dtFixedWideChar) || IsMemoType(type); }
bool IsWide(TDataType type) { return IsWideText(type) || type == dtFixedWideChar; }
bool IsSlice(TDataType type) { return IsText(type) || IsBytesType(type); }
bool IsMoment(TDataType type) { return IsMomentType(type) || FamilyOf(type) == PgFamily::ServerMoment; }
bool IsDate(TDataType type) { return type == dtDate || type == dtPgDate; }
bool IsTimeOfDay(TDataType type) { return type == dtTime || type == dtPgTime; }

// The subtype is asked, since DataType tells how the column is shown and not what the server keeps
// in it.
bool HoldsBits(const TPgSQLFieldDesc& side) { return side.SubDataType == dtPgBit || side.SubDataType == dtPgVarBit; }
bool HoldsTime(const TPgSQLFieldDesc& side) { return side.SubDataType == dtPgTime || side.SubDataType == dtPgTimeTZ; }

// What Python values are built from.
TDataType TypeForCast(TDataType wanted) {
    if (wanted == dtDate) return dtPgDate;
    if (wanted == dtTime || wanted == dtPythonTime) return dtPgTime;
    return IsMomentType(wanted) ? dtSQLTimeStamp : wanted;
}

// Whether a cast changes nothing, because the column is of that kind already.
bool IsOfKind(TDataType type, TDataType wanted) {
    // Integers of different widths fill a cell in the same way, so a cast of a narrower one to
    // dtInt64 can hand out the cell as it is. Types without a case must match exactly.
    switch (std::uint16_t{wanted}) {
        case dtInt64:
            return FamilyOf(type) == PgFamily::Integer;
        case dtFloat:
            return FamilyOf(type) == PgFamily::Float;
        case dtPgDate:
            return IsDate(type);
        case dtPgTime:
            return IsTimeOfDay(type);
        case dtSQLTimeStamp:
            return type == dtSQLTimeStamp || type == dtPgTimeStamp;
        default:
            return type == wanted;
    }
}

// The same for a rule. The server's own times are one type here, with or without a zone.
TDataType TypeForRule(const TPgSQLFieldDesc& field, TDataType wanted) {
    const auto own = field.DataType;
    // Keeping the own type lets Apply see that the rule changes nothing, and it then adds no
    // mapping unless a length or scale differs.
    if (own == dtHeapString && wanted == dtString) return own;
    if (own == dtHeapWideString && wanted == dtWideString) return own;
    if (wanted == dtPgTimeTZ) return dtPgTime;
    if (wanted == dtPgTimeStampTZ) return dtPgTimeStamp;
    return wanted == dtBytesRef ? dtHeapVarBytes : wanted;
}

// Whether a rule can ask for it. The others are types of parameters, or the server's names for the common ones.
bool IsShownType(TDataType type) {
    // Apply ignores a rule for any other type, and such a column gets no mapping.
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
            // A stamp made from a time column stays marked as a time, so that its day is not taken
            // for a real one.
            if (HoldsTime(field)) return field.SubDataType;
            return IsZoned(field) ? dtPgTimeStampTZ : dtPgTimeStamp;
        case dtPgTime:
        case dtPgTimeStamp:
            // TypeForRule has dropped the zone from the wanted type. For a text column with a rule
            // for dtPgTimeTZ the subtype brings it back, while columns of dates, times and
            // intervals go by their own zone.
            if (!IsMoment(field.DataType) && field.SubDataType != dtPgInterval) return ruleType;
            return IsZoned(field) ? field.SubDataType : std::uint16_t{wanted};
        default:
            return wanted;
    }
}

// What the description says when the rule gives no length or scale. The length of a number or date is not that of its text.
int MappedLength(const TPgSQLFieldDesc& field, TDataType wanted) {
    constexpr int usualLength = 32;
    const auto* pair = GetPgConverters().GetOnDemandConverter(field.DataType, wanted);
    // The converter pair can work out a length only for the common types; the server's own types
    // lie from dtPgVoid on and use the fallback below.
    if (pair && pair->LengthConverter && field.DataType < dtPgVoid) return pair->LengthConverter(field.Length);
    return IsSlice(wanted) ? usualLength : field.Length;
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

Ref<TCustomPgTimeStamp> NewMoment(std::int32_t days, std::int64_t ticks) {
    auto moment = New<TPgTimeStamp>();
    moment->SetTo(days, ticks);
    return moment;
}
Ref<TCustomPgTimeStamp> NewMoment(const DateTimeFields& fields) { return NewMoment(EncodePgDate(fields), EncodePgTime(fields)); }

// The class TPgTime is what marks a value as having no date; ReadMoment, TextOf and WriteMoment
// test for it with dynamic_cast.
Ref<TCustomPgTimeStamp> NewTime(std::int64_t ticks) {
    auto time = New<TPgTime>();
    time->SetTo(0, ticks);
    return time;
}

// A date and time, or a time alone, with a zone behind it, as they are written into columns of text.
Ref<TCustomPgTimeStamp> ZonedMomentOf(std::string_view text, TDataType type) {
    if (text.find(':') == text.npos) return nullptr;  // such as "now"
    try {
        const auto [days, ticks, zone] = ReadTimeLiteral(text, type, {});
        // Without a zone the text is not what this function looks for, and nullptr lets the caller
        // try another reading or report the failure.
        if (!zone) return nullptr;
        auto moment = NewValueObject(type).As<TCustomPgTimeStamp>();
        moment->TimeZoneOffset = *zone;
        moment->SetTo(days, ticks);
        return moment;
    } catch (const Exception&) {
        return nullptr;
    }
}

// Moments count their days from 2000, while DayOf1899 and DayOf2000 share another origin; the
// difference moves between the two.
constexpr std::int32_t Day1899 = DayOf1899 - DayOf2000;

// What converters store and read, as a cell.
template <TDataType Type> void LoadCell(Cell& cell, const void* stored, Arena& memory) {
    // The output of a converter is raw bytes, so it is loaded as a typed value first; each type
    // then goes into the part of the cell where readers of that type look.
    const auto value = LoadStored<Type>(stored);
    if constexpr (Type == dtTime) {
        // Division gives the fraction of a day, 0.5 at noon and 1 at the end of the day.
        cell.SetNumber(value / (PgDayTicks / 1e3));  // 24:00, too
    } else if constexpr (Type == dtSQLTimeStampOffset) {
        cell.SetInteger(PackTimeStamp(value), static_cast<std::uint32_t>(ZoneMinutes(value)));
    } else if constexpr (IsMomentType(Type)) {
        MomentToCell(*NewMoment(MomentOfValue<Type>(value).Fields), Type, cell);
    } else if constexpr (Type == dtExtended || Type == dtFMTBCD) {
        // The value is a local variable, so its bytes have to move to the arena before the cell
        // may point at them.
        cell.SetSlice(memory.Copy(ImageOf<Type>(value)));
    } else if constexpr (Type == dtBCD) {
        cell.SetInteger(value.Units);
    } else if constexpr (Type == dtSingle) {
        // Widening 0.1F gives about 0.100000001490116; going through its short text gives the
        // double 0.1 instead.
        cell.SetNumber(TryParseDouble(NumberText(value)).value_or(value));  // the one that prints like it
    } else if constexpr (IsFloatType(Type)) {
        cell.SetNumber(value);
    } else {
        cell.SetInteger(Type == dtBoolean ? value != 0 : static_cast<std::int64_t>(value));
    }
}

// The common type whose image stands for a date or time.
TDataType TypeOfImage(TDataType type) {
    // The server's own moments have no stored form among the converters, so they borrow that of
    // the common type nearest to them.
    if (FamilyOf(type) != PgFamily::ServerMoment) return type;
    return type == dtPgDate ? dtDate : type == dtPgTime ? dtTime : dtSQLTimeStamp;
}

// Calls action<Type> for a number, Boolean or common moment.
template <class Action, int... Types> void ForType(TDataType type, Action action, std::integer_sequence<int, Types...>) {
    ((type == Types + dtInt8 ? action.template operator()<TDataType{Types + dtInt8}>() : void()), ...);
}
template <class Action> void ForType(TDataType type, Action action) {
    // The range runs from dtInt8 to dtBoolean, both included. For a type outside it the action is
    // not called, and callers keep what they had before.
    ForType(type, action, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
}

// The bytes that converters read as the moment.
std::string_view MakeImage(const TCustomPgTimeStamp& moment, TDataType type, Arena& memory) {
    // Stays empty when the type is no moment of the range.
    std::string_view image;
    ForType(TypeOfImage(type), [&]<TDataType Type> {
        if constexpr (IsMomentType(Type)) {
            auto value = StoredValue<Type>();
            // With errors ignored the status is not looked at, so callers check the range first
            // where it matters, as ReadSlice does through NearMomentOf.
            TValueConvertInfo info{.Dest = &value, .IgnoreConvertErrors = true};
            StoreMoment<Type>(info, {moment.GetFields()});
            // The stamp takes its zone in minutes, the moment keeps seconds: 7200 becomes 120.
            if constexpr (Type == dtSQLTimeStampOffset) value = WithZone(value, moment.TimeZoneOffset / 60);
            image = memory.Copy(ImageOf<Type>(value));
        }
    });
    return image;
}

}  // namespace

MappedColumn::MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection)
    : MappedColumn({std::shared_ptr<void>(), &field}, FindMapRule(field, own, connection), true) {}

MappedColumn::MappedColumn(std::shared_ptr<const TPgSQLFieldDesc> column, const TVkMapRule* rule, bool isCast)
    : column_(std::move(column)), isCast_(isCast), length_(column_->Length), scale_(column_->Scale) {
    const auto own = column_->DataType;
    shown_.DataType = own;
    shown_.SubDataType = column_->SubDataType;
    // Without a rule the shown type stays the column's own and no arena is made.
    if (!rule) return;
    rule_ = *rule;
    memory_ = std::make_unique<Arena>();
    const auto wanted = isCast ? TypeForCast(rule->FieldType) : TypeForRule(*column_, rule->FieldType);
    const bool hasLength = IsSlice(wanted) && rule->FieldLength >= 0;
    // With a length the values may have to be cut, so even a column of the right type must then be
    // read through the mapping.
    isOfWantedKind_ = isCast && IsOfKind(own, wanted) && !hasLength;
    // Integers and floats go on to the next line and take the wanted type, so a small integer is
    // announced as dtInt64 although its cell stays the same. Other families keep their own type.
    if (isOfWantedKind_ && FamilyOf(own) > PgFamily::Float) return;
    shown_.DataType = wanted;
    if (isOfWantedKind_) return;
    shown_.SubDataType = isCast ? std::uint16_t{wanted} : SubTypeFor(*column_, wanted, rule->FieldType);
    // A cast heeds the rule's length for texts and bytes only, a mapping rule for every type.
    length_ = rule->FieldLength >= 0 && (hasLength || !isCast) ? rule->FieldLength : MappedLength(*column_, wanted);
    if (!isCast) scale_ = rule->FieldScale >= 0 ? rule->FieldScale : MappedScale(*column_, wanted);
}

void MappedColumn::Apply(const TVkMapRule& rule, TPgSQLFieldDesc& field, std::int32_t shownZoneOffset) {
    // The modifier holds what the column was declared with: numeric(10,2) gives a length of 10 and
    // a scale of 2.
    const auto modifier = DecodeTypeModifier(field.TypeOID, field.TypeModifier);
    // A rule gets all digits, whatever the options make of a number. Only as bytes a number is what it is to the options.
    if (ShowsNumeric(field) && field.DataType != dtPgNumeric && !IsBytesType(rule.FieldType)) {
        field.DataType = dtPgNumeric;
        field.Length = modifier.Length;
        field.Scale = modifier.Scale;
        field.Size = GetFieldDataSize(field.DataType, field.Length);
    }
    // A length or scale equal to the declared one asks for nothing new, and -1 stands for none
    // given.
    const bool hasLength = rule.FieldLength != -1 && rule.FieldLength != modifier.Length;
    const bool hasScale = rule.FieldScale != -1 && rule.FieldScale != modifier.Scale;
    const auto wanted = TypeForRule(field, rule.FieldType);
    // For a numeric that the options show as a float, a rule for dtPgNumeric can end here: the
    // change above has already done what it asks for, and no mapping is needed.
    if (!IsShownType(wanted) || (wanted == field.DataType && !hasLength && !hasScale)) return;

    // The copy has to be taken before the field is overwritten below, because the mapping reads
    // the cells by the column's description and not by the shown one.
    std::shared_ptr<MappedColumn> mapping(new MappedColumn(std::make_shared<const TPgSQLFieldDesc>(field), &rule, false));
    mapping->shownZoneOffset_ = shownZoneOffset;
    auto& shown = mapping->shown_;
    shown.Name = field.Name;
    shown.FieldNo = field.FieldNo;
    // For a moment the subtype gives the OID, as only it knows about the zone. Geometry keeps the
    // TypeOID that shown_ starts with.
    if (FamilyOf(shown.DataType) != PgFamily::Geometry)
        shown.TypeOID = GetTypeOid(IsMoment(shown.DataType) ? TDataType{shown.SubDataType} : shown.DataType, shown.SubDataType);
    field.DataType = shown.DataType;
    field.SubDataType = shown.SubDataType;
    field.Length = mapping->length_;
    field.Scale = mapping->scale_;
    // The size follows from type and length, so it comes after both.
    field.Size = GetFieldDataSize(field.DataType, field.Length);
    field.Mapping = std::move(mapping);
}

// Errors

void MappedColumn::Fail(TConvertStatus status, std::string_view value) const {
    constexpr std::size_t maxShown = 200;
    std::string shown(CutText(value, maxShown));
    if (value.size() > maxShown) shown += "...";
    throw EDataMappingError("Field: " + column_->Name + "\r\n" + fmt::sprintf(GetConvertStatusMessage(status), shown));
}

// The side says how the cell is to be read: the column for values being read, shown_ for values
// being written.
void MappedColumn::Fail(TConvertStatus status, const Cell& cell, const TPgSQLFieldDesc& side) {
    const bool isBytes = FamilyOf(side.DataType) == PgFamily::Bytes;
    Fail(status, isBytes ? "\\x" + BytesToHex(AsBytes(cell.Text())) : std::string(TextOf(cell, side)));
}

namespace {

TConvertStatus InvalidStatusFor(TDataType type) {
    return type == dtPgNumeric ? csInvalidNumericValue : type == dtPgInterval ? csInvalidIntervalValue : InvalidStatusOf(type);
}

}  // namespace

void MappedColumn::Refuse(const Variant& given) const { Fail(InvalidStatusFor(shown_.DataType), ShowValue(given)); }

// Converting

namespace {

// What converters take the values of a column for.
TDataType TypeForConverters(const TPgSQLFieldDesc& side) {
    const auto type = side.DataType;
    switch (const auto family = FamilyOf(type)) {
        case PgFamily::Integer:
            // These identifiers are unsigned, and a signed type of 32 bits would make those above
            // 2147483647 negative.
            return type == dtPgLargeObject || side.SubDataType == dtPgOid ? dtUInt32 : type;
        case PgFamily::Float:
            return type == dtCurrency || type == dtSingle ? type : dtFloat;
        case PgFamily::Boolean:
        case PgFamily::Decimal:
        case PgFamily::Guid:
        case PgFamily::Numeric:
            return type;
        case PgFamily::Bytes:
            return dtBlob;
        default:
            // dtUnknown means that no converter reads the column directly; moments and the
            // server's other types then go through TextOf or MomentOf.
            if (type == dtExtended) return type;
            return family == PgFamily::Text || family == PgFamily::WideText || HasParts(family) ? dtMemo : dtUnknown;
    }
}

}  // namespace

// The value of a column in a form that converters read.
MappedColumn::Source MappedColumn::SourceOf(const Cell& cell, const TPgSQLFieldDesc& side) {
    Source source{TypeForConverters(side), cell};
    // TextOf turns wide text into UTF-8 here, so that converters meet one kind of text only.
    if (source.Type == dtMemo) source.Value.SetSlice(TextOf(cell, side));
    // Money goes to decimals as a numeric, and so does an amount for which a float is not exact
    // enough; only the rest becomes a float.
    if (IsMoney(cell, side.DataType)) {
        if (FamilyOf(shown_.DataType) == PgFamily::Decimal || !IsFloatEnough(cell)) return {dtPgNumeric, cell};
        source.Value.SetNumber(MoneyToFloat(cell));
    } else if (source.Type == dtFloat && shown_.DataType == dtFMTBCD) {
        // Going through the text makes a float 0.1 the decimal 0.1, not the longer binary fraction
        // behind it. If the digits do not fit a decimal exactly, the plain float is used.
        const auto decimal = New<TPgNumeric>(FloatToText(cell.Number, 0));  // with all digits
        if (!decimal->FindExactBCD()) return source;
        ValueToCell(decimal, dtPgNumeric, oidNumeric, source.Value, {{}, *memory_});
        source.Type = dtPgNumeric;
    } else if (source.Type != dtPgNumeric && ShowsNumeric(side)) {
        // The cell holds a numeric, whatever type the options show it as. Convert leaves its
        // result in value_, which has to be copied into the source before the next conversion
        // overwrites it.
        if (const auto status = Convert({dtPgNumeric, cell}, source.Type); status != csSuccess) Fail(status, cell, side);
        source.Value = value_;
    }
    return source;
}

namespace {

// isBack: the converter for the way from a shown type to that of the column.
TConverterMethod FindConverter(TDataType from, TDataType to, bool isBack) {
    const auto& converters = GetPgConverters();
    // On the way back the pair is looked up as it was registered for reading, from the column's
    // type to the shown one, and its BackConverter is used. Only if there is no such pair is the
    // direct one tried.
    const auto* back = isBack ? converters.GetOnDemandConverter(to, from) : nullptr;
    if (back) return back->BackConverter;
    const auto* pair = converters.GetOnDemandConverter(from, to);
    return pair ? pair->Converter : nullptr;
}

// The numbers for which converters know no words.
std::optional<double> SpecialNumberOf(std::string_view text) {
    if (text == "NaN") return std::nan("");
    if (text == "Infinity") return HUGE_VAL;
    if (text == "-Infinity") return -HUGE_VAL;
    return std::nullopt;
}

}  // namespace

// What a converter makes of the value becomes value_.
TConvertStatus MappedColumn::Convert(const Source& source, TDataType to, bool isBack) {
    // Texts and bytes of any length have but one type on the way back, and for GUIDs.
    const bool hasOneType = isBack || to == dtGuid;
    const TDataType from = !hasOneType             ? source.Type
                           : source.Type == dtMemo ? dtHeapString
                           : source.Type == dtBlob ? dtHeapVarBytes
                                                   : source.Type;
    // A GUID can yield bytes only under this type, so the target is changed before the lookup.
    if (from == dtGuid && to == dtBlob) to = dtHeapVarBytes;
    const auto converter = FindConverter(from, to, isBack);
    const auto& cell = source.Value;
    // Without a converter, equal types mean that the cell already has the wanted form.
    if (!converter && from == to) {
        value_ = cell;
        return csSuccess;
    }
    // This returns before Accepts is asked, so a cast refuses NaN for an integer even when its
    // rule ignores errors.
    if (isCast_ && from == dtFloat && std::isnan(cell.Number) && IsIntegerType(to)) return csValueOutOfRange;  // it is not a part
    // The source type is tested and not from, which on the way back is already dtHeapString for a
    // text.
    if (!isCast_ && (to == dtFloat || to == dtSingle) && source.Type == dtMemo) {
        if (const auto number = SpecialNumberOf(cell.Text())) {
            value_.SetNumber(*number);
            return csSuccess;
        }
    }
    const auto slice = cell.Kind == CellKind::Slice ? cell.Text() : std::string_view();
    // The cell keeps a single as a double, but its converter reads a float, so it needs a variable
    // of that type to point at.
    const auto single = from == dtSingle ? static_cast<float>(cell.Number) : 0.0F;
    const auto numeric = from == dtPgNumeric ? CellToObject(cell, from, from) : nullptr;
    // The slice of these types is the stored value itself; for other slices converters want a pointer to the string_view.
    const bool isImage = from == dtFMTBCD || from == dtGuid || from == dtExtended;
    // The zeros matter when errors are ignored: a converter that fails without writing leaves a
    // number as 0.
    alignas(16) std::byte result[64] = {};
    constexpr int anyPrecision = 64;
    // The rule's length and scale describe the shown value, so they do not limit what goes back
    // into the column.
    const bool hasScale = (to == dtBCD || to == dtFMTBCD) && rule_.FieldScale >= 0 && !isBack;

    TValueConvertInfo info;
    info.Memory = memory_.get();
    // What the pointer leads to depends on the type: a numeric object, a float, the bytes of an
    // image, a string_view, or the inline part of the cell. They are all locals or belong to the
    // source, and must last until the converter has returned.
    info.Source = from == dtPgNumeric            ? static_cast<const void*>(&numeric)
                  : from == dtSingle             ? static_cast<const void*>(&single)
                  : isImage                      ? slice.data()
                  : cell.Kind == CellKind::Slice ? static_cast<const void*>(&slice)
                                                 : &cell.Integer;
    info.SourceLen = static_cast<int>(slice.size());
    info.Dest = result;
    // Texts and bytes are not limited here; ReadSlice cuts them later. A decimal with a scale of 2
    // and a length of 10 gets 10, and one without a length gets 64.
    info.DestLen = to == dtGuid || IsSlice(to) ? std::numeric_limits<int>::max()
                   : !hasScale                 ? 0
                   : rule_.FieldLength > 0     ? rule_.FieldLength
                                               : anyPrecision;
    info.DestScale = hasScale ? rule_.FieldScale : 0;
    info.IgnoreConvertErrors = rule_.IgnoreErrors;
    // Stands when no converter exists, so a missing pair is reported like any other failure.
    auto status = csInvalidDataMapping;
    try {
        if (converter) status = converter(info);
    } catch (const EConvertError&) {
        status = csValueOutOfRange;  // a decimal of more than 64 bits for an integer
    }
    if (!Accepts(status, to)) return status;
    if (to == dtGuid) {
        value_.SetSlice(memory_->Copy(converter ? std::string_view(reinterpret_cast<const char*>(result), GuidTextSize) : ""));
    } else if (IsSlice(to)) {
        std::string_view text;
        // For a slice the converter has written a string_view into the buffer. Only the view is
        // copied; its characters stay where the converter left them, so they last no longer than
        // the arena or the source.
        std::memcpy(static_cast<void*>(&text), result, sizeof text);
        value_.SetSlice(text);
    } else {
        ForType(to, [&]<TDataType Type> { LoadCell<Type>(value_, result, *memory_); });
    }
    return csSuccess;
}

// Casts only lose what they say: the fraction, or digits behind the scale.
bool MappedColumn::Accepts(TConvertStatus status, TDataType to) const {
    // A rule that ignores everything takes any status, even that of a missing converter; the value
    // is then what the zeroed buffer gives.
    if (status == csSuccess || IgnoresAll()) return true;
    const bool hasScale = rule_.FieldScale >= 0;
    const bool isLossWanted =
        (status == csFractionTruncated && (IsIntegerType(to) || hasScale)) || (status == csInvalidValueScale && hasScale);
    return rule_.IgnoreErrors && isLossWanted;
}

// The date or time that a value is, or that its text says. Values with a time zone are shown in one, also where the type has no
// room for it.
Ref<TCustomPgTimeStamp> MappedColumn::MomentOf(const Cell& cell, const TPgSQLFieldDesc& side, bool timeOnly) {
    if (auto moment = CellToMoment(cell, side.DataType, side.SubDataType)) {
        // The offset is added for rules only. A cast gets the moment just as the cell gives it.
        if (!isCast_ && IsZoned(side) && !moment->HasTimeZone) {
            moment->HasTimeZone = true;
            moment->TimeZoneOffset = shownZoneOffset_;
        }
        return moment;
    }
    auto status = csInvalidDataMapping;
    const bool isInterval = side.DataType == dtPgInterval && !isCast_;  // of a day at most, it is a time of day
    if (TypeForConverters(side) == dtMemo || isInterval) {
        // What the text does not say is not made up: a time is no date, and a date no time.
        const auto text = TextOf(cell, side);
        const auto parsed = ParseMoment({.Format = rule_.Format}, text);
        // The half that is asked for must be in the text: "10:30" is refused where a date is
        // needed, and a date alone where a time is.
        if (parsed.Status == csSuccess && (timeOnly ? parsed.HasTime : parsed.HasDate)) {
            // A text with both parts keeps its date even when only a time is wanted, so that
            // ReadMoment can notice the loss.
            return parsed.HasDate ? NewMoment(parsed.Fields) : NewTime(EncodePgTime(parsed.Fields));
        }
        status = csInvalidDateTimeValue;
        // The literal reader is tried only where a zone is shown and no pattern dictates the form.
        // The full time stamp comes first, since a time alone would lack a date.
        if (IsZoned(shown_) && rule_.Format.empty()) {
            if (auto zoned = ZonedMomentOf(text, dtPgTimeStampTZ)) return zoned;
            if (auto zoned = timeOnly ? ZonedMomentOf(text, dtPgTimeTZ) : nullptr) return zoned;
        }
    }
    if (!IgnoresAll()) Fail(status, cell, side);
    // With all errors ignored, the value is midnight, on the day that stands for none if a date is
    // needed.
    return timeOnly ? NewTime(0) : NewMoment(Day1899, 0);
}

// The whole value as text. Bytes count as one already.
std::string_view MappedColumn::TextOf(const Cell& cell, const TPgSQLFieldDesc& side) {
    const auto type = side.DataType;
    const auto family = FamilyOf(type);
    if (family == PgFamily::WideText) return memory_->Copy(EncodeUtf8(WideTextOf(cell.Text())));
    if (IsMoment(type)) {
        const auto moment = MomentOf(cell, side, false);
        if (rule_.Format.empty()) {
            auto text = moment->GetServerText();
            // A dtDateTime at midnight is written as a date alone: "2024-05-01 00:00:00" becomes
            // "2024-05-01".
            constexpr std::string_view midnight = " 00:00:00";
            if (type == dtDateTime && text.ends_with(midnight)) text.resize(text.size() - midnight.size());
            return memory_->Copy(text);
        }
        const auto format = rule_.FieldLength < 0 ? rule_.Format : TrimDateTimeFormat(rule_.Format, rule_.FieldLength);
        // The pattern may ask for date parts, which a time alone does not have; they show the day
        // that stands for none.
        const auto days = dynamic_cast<const TPgTime*>(moment.Get()) ? Day1899 : moment->Days;
        return memory_->Copy(FormatTimeStamp(days, moment->Ticks, std::nullopt, format));
    }
    // Numbers that a float might round are written from the numeric, so no digits are lost,
    // whatever type they are shown as.
    const bool isExact = ShowsNumeric(side) || (IsMoney(cell, type) && !IsFloatEnough(cell));
    if (isExact) return memory_->Copy(CellToObject(cell, dtPgNumeric, dtPgNumeric)->GetServerText());
    if (cell.Kind == CellKind::Inline || family == PgFamily::Decimal || type == dtExtended) {
        // The result lands in value_, so a caller must take what it still needs from there before
        // asking for a text.
        Convert(SourceOf(cell, side), dtHeapString);
        return value_.Text();
    }
    // Types with parts are already kept as text. The others get their text from an object, or from
    // the cell itself where there is no object for them.
    const auto object = HasParts(family) ? nullptr : CellToObject(cell, type, side.SubDataType);
    return object ? memory_->Copy(object->GetServerText()) : cell.Text();
}

// Reading

const Cell& MappedColumn::Read(const Cell& cell) {
    if (isOfWantedKind_) {
        // The caller's own cell is returned here, not a copy. Money is the exception, as its cell
        // does not hold a float.
        if (!IsMoney(cell, column_->DataType)) return cell;
        value_.SetNumber(MoneyToFloat(cell));
        return value_;
    }
    // Slices from the previous call end here. The cell passed in must therefore not point into
    // this arena, which rules out one that this mapping has returned.
    memory_->Clear();
    const auto wanted = shown_.DataType;
    // For a rule, bytes shown as a common date or time are its stored image, so they go to a
    // converter below and are not parsed as a text.
    const bool isImage = FamilyOf(column_->DataType) == PgFamily::Bytes && IsMomentType(wanted) && !isCast_;
    if (IsSlice(wanted)) {
        ReadSlice(cell);
    } else if (IsMoment(wanted) && !isImage) {
        ReadMoment(cell);
    } else if (FamilyOf(wanted) >= PgFamily::Numeric) {
        ReadObject(cell);
    } else {
        const bool isSingle = column_->DataType == dtFloat && column_->SubDataType == dtPgSingle;
        if (isSingle && wanted == dtSingle) return value_ = cell;  // infinity, too
        const auto source = SourceOf(cell, *column_);
        const bool isNothing = source.Type == dtBlob && cell.Length == 0;
        // Ignored errors do not help here: empty bytes raise in every cast that gets this far.
        if (isCast_ && isNothing) Fail(csInvalidBlobValue, cell, *column_);  // it would pass for a zero
        if (const auto status = Convert(source, wanted); status != csSuccess) Fail(status, cell, *column_);
    }
    return value_;
}

void MappedColumn::ReadSlice(const Cell& cell) {
    const auto wanted = shown_.DataType;
    const bool wantsText = IsText(wanted);
    const TDataType own = TypeForConverters(*column_);
    // Such a column, an interval for instance, has no form for converters, so even a rule for
    // bytes gets its text.
    const bool hasOnlyText = own == dtUnknown && !IsMoment(column_->DataType);
    // Remembers whether the column's value is text or bytes by nature, since that decides below
    // whether part of it still makes sense.
    const bool isSliceAlready = own == dtMemo || own == dtBlob || hasOnlyText || (own == dtGuid && wantsText);
    std::string_view slice;
    if (wantsText || isSliceAlready) {
        slice = TextOf(cell, *column_);
    } else if (IsMoment(column_->DataType) && !isCast_) {
        // A rule for bytes gets the stored form of a date or time, which has no room for infinity
        // or years beyond 9999; hence the near moment.
        slice = MakeImage(*NearMomentOf(cell, false), column_->DataType, *memory_);
    } else {
        if (const auto status = Convert(SourceOf(cell, *column_), dtHeapVarBytes); status != csSuccess) {
            Fail(status, cell, *column_);
        }
        slice = value_.Text();
    }

    if (const auto length = rule_.FieldLength; length >= 0) {
        const auto room = static_cast<std::size_t>(length);
        // Texts are cut by characters and bytes by their number; cutting comes before widening,
        // because it works on UTF-8.
        const auto cut = wantsText ? CutToCharacters(slice, room) : slice.substr(0, room);
        const bool isCut = cut.size() < slice.size();
        // Half a number or date would be another one.
        if (isCut && !isSliceAlready && !IgnoresAll()) Fail(csValueOverflow, cell, *column_);
        if (isCut && !rule_.IgnoreErrors) Fail(wantsText ? csStringTruncated : csBinaryTruncated, cell, *column_);
        slice = cut;
    }
    if (IsWide(wanted)) {
        const auto wide = DecodeUtf8(slice);
        // Bytes that are not valid UTF-8 do not survive the way to wide text and back, and
        // comparing the two finds them.
        if (own == dtBlob && !rule_.IgnoreErrors && EncodeUtf8(wide) != slice) Fail(csInvalidDataMapping, cell, *column_);
        // The wide text is a local variable, so its bytes are copied to the arena before value_
        // refers to them.
        slice = memory_->Copy(AsText(std::as_bytes(std::span(wide))));
    }
    value_.SetSlice(slice);
}

// Only the server's own types hold what is infinite or far away, and 24:00.
Ref<TCustomPgTimeStamp> MappedColumn::NearMomentOf(const Cell& cell, bool timeOnly) {
    auto moment = MomentOf(cell, *column_, timeOnly);
    // Moves the count from 2000 to one where day 1 is 0001-01-01, to compare it with the range of
    // years 1 to 9999.
    const auto day = std::int64_t{moment->Days} + DayOf2000;
    constexpr std::int32_t lastDay = 3652059;  // 9999-12-31
    const bool isNear = day >= 1 && day <= lastDay && moment->Ticks < PgDayTicks;
    // A rule for one of the server's time types may keep 24:00, where the ticks equal PgDayTicks.
    // Infinity is still refused by the next test.
    const bool isFine = isNear || (timeOnly && !isCast_ && FamilyOf(shown_.DataType) == PgFamily::ServerMoment);
    if (!moment->IsInfinite() && isFine) return moment;
    if (!IgnoresAll()) Fail(csValueOutOfRange, cell, *column_);
    return timeOnly ? NewTime(0) : NewMoment(Day1899, 0);
}

void MappedColumn::ReadMoment(const Cell& cell) {
    const auto wanted = shown_.DataType;
    const bool wantsTime = IsTimeOfDay(wanted);
    // The server's dates and time stamps can hold infinity and distant years, so a rule for them
    // needs no range check.
    const bool isFarFine = FamilyOf(wanted) == PgFamily::ServerMoment && !wantsTime && !isCast_;
    auto moment = isFarFine ? MomentOf(cell, *column_, wantsTime) : NearMomentOf(cell, wantsTime);
    const bool isDate = dynamic_cast<const TPgDate*>(moment.Get()) != nullptr;
    const bool isTime = dynamic_cast<const TPgTime*>(moment.Get()) != nullptr;
    // What the value does not say is not made up. Only some fields can show a time alone.
    const bool takesTime =
        wantsTime || wanted == dtDateTime || (wanted == dtSQLTimeStamp && !isCast_) || wanted == dtSQLTimeStampOffset;
    // A date cannot give a time, nor a time a date; the zeros that fill the missing half would
    // look like real values.
    if ((wantsTime ? isDate : isTime && !takesTime) && !IgnoresAll()) Fail(csInvalidDataMapping, cell, *column_);
    // Taking the time out of 2024-05-01 10:30 loses the date, and taking the date loses the time.
    // On the day that stands for none, a rule sees no loss, but a cast does.
    const bool isCut = wantsTime ? !isTime && (isCast_ || moment->Days != Day1899)
                                 : IsDate(wanted) && moment->Ticks != 0 && !moment->IsInfinite();
    if (isCut && !rule_.IgnoreErrors) Fail(csDataTruncated, cell, *column_);

    if (isTime && wanted == dtDateTime) moment = NewMoment(Day1899, moment->Ticks);
    const bool wantsZone = IsZoned(shown_) || wanted == dtSQLTimeStampOffset;
    // The offset is set while HasTimeZone still tells what the value came with; the next line
    // overwrites that flag.
    if (wantsZone && !moment->HasTimeZone) moment->TimeZoneOffset = shownZoneOffset_;
    moment->HasTimeZone = wantsZone;
    MomentToCell(*moment, wanted, value_);
}

// What a text says; with errors ignored, a zero, or null where there is none.
Ref<TVkSharedObject> MappedColumn::ObjectOf(std::string_view text, TDataType type) const {
    try {
        // A blank text is treated like one that cannot be read and is not given to the parser.
        if (!Trim(text).empty()) return TextToObject(text, type);
    } catch (const Exception&) {
        // It is no value of the type.
    }
    if (!IgnoresAll()) Fail(InvalidStatusFor(type), text);
    auto zero = NewValueObject(type);
    // Types with parts have no natural zero, so they become null, which ReadObject shows as an
    // empty slice.
    zero->SetIsNull(HasParts(FamilyOf(type)));
    return zero;
}

// Numbers and the like come as their text, also as one that somebody else has written. Some texts would pass for values of
// another type: 5 is no interval, and a box no path.
void MappedColumn::ReadObject(const Cell& cell) {
    const auto wanted = shown_.DataType, own = TDataType{column_->SubDataType};
    const bool isOtherShape = FamilyOf(own) == PgFamily::Shape && FamilyOf(wanted) == PgFamily::Shape && own != wanted;
    const bool isNumber = IsNumberType(column_->TypeOID) || own == dtCurrency || HoldsBits(*column_);
    const bool isDate = IsMoment(column_->DataType) && !HoldsTime(*column_);  // infinity, too
    // These pairs are refused even when errors are ignored, since no reading of the value would be
    // right.
    if (isOtherShape || ((isNumber || isDate) && wanted == dtPgInterval)) Fail(csInvalidDataMapping, cell, *column_);
    const auto text = TextOf(cell, *column_);
    // "abc" with two zero bytes behind it gives 3. If there are only zero bytes, npos + 1 wraps to
    // 0 and the text is empty, which ObjectOf takes for no value.
    const auto end = text.find_last_not_of('\0') + 1;  // bytes of a fixed size are filled up with zeros
    const auto object = ObjectOf(text.substr(0, end), wanted);
    if (object->GetIsNull()) return value_.SetSlice({});
    ValueToCell(Ref<TSharedObject>(object), wanted, shown_.TypeOID, value_, {{}, *memory_});
}

// Writing

Variant MappedColumn::Write(const Cell& shown) {
    // The shown cell must not point into this arena either, so a cell that Read has returned has
    // to be copied before it is written.
    memory_->Clear();
    const auto wanted = shown_.DataType, to = TypeForConverters(*column_);
    const auto family = FamilyOf(column_->DataType);
    if (wanted == dtGuid && !IgnoresAll()) {  // such a field takes any text
        // Only the status counts here; the converted value is dropped, and the column gets the
        // value by one of the ways below.
        if (const auto status = Convert({dtMemo, shown}, dtGuid); status != csSuccess) Fail(status, shown, shown_);
    }
    if (IsMoment(column_->DataType)) return WriteMoment(shown);
    // These fields take any number, and those any text.
    const bool isExact = to == dtCurrency && FamilyOf(wanted) == PgFamily::Decimal;
    // A dtSingle is left out, so for a numeric column it goes through its text, which avoids the
    // stray digits of a widened float.
    const bool isNumber = (wanted <= dtFMTBCD || wanted == dtBoolean) && wanted >= dtInt8 && wanted != dtSingle;
    if ((family == PgFamily::Numeric || isExact) && isNumber) return GetDataAsVariant(shown, wanted);
    if (family == PgFamily::Text || family == PgFamily::WideText) return WriteText(shown);
    const bool isTextInBytes = family == PgFamily::Bytes && (IsText(wanted) || FamilyOf(wanted) >= PgFamily::Numeric);
    // Columns with parts keep text anyway, and bytes that are shown as a text or an object take
    // that text as their content.
    if (HasParts(family) || isTextInBytes) return TextOf(shown, shown_);
    if (family >= PgFamily::Numeric) return ObjectOf(TextOf(shown, shown_), column_->DataType);
    if (family == PgFamily::Bytes && IsBytesType(wanted)) return GetDataAsVariant(shown, wanted);
    if (family == PgFamily::Bytes && IsMomentType(wanted)) {
        // The reverse of reading bytes as a date or time: the stored form goes back into the
        // column.
        return ToBytes(AsBytes(MakeImage(*MomentOf(shown, shown_, false), wanted, *memory_)));
    }

    if (const auto status = Convert(SourceOf(shown, shown_), to, true); status != csSuccess) Fail(status, shown, shown_);
    if (to == dtCurrency && (IsText(wanted) || wanted == dtPgNumeric)) {
        // The conversion above has checked that the value fits the column; the text is then read
        // again as a numeric, because its result may have been rounded.
        return ObjectOf(TextOf(shown, shown_), dtPgNumeric);  // with all digits
    }
    return GetDataAsVariant(value_, to);
}

Variant MappedColumn::WriteText(const Cell& shown) {
    auto text = TextOf(shown, shown_);
    // A bit column takes digits, not the words that a Boolean has as text.
    if (HoldsBits(*column_) && shown_.DataType == dtBoolean) text = shown.Integer != 0 ? "1" : "0";
    const auto length = static_cast<std::size_t>(DecodeTypeModifier(column_->TypeOID, column_->TypeModifier).Length);
    // The declared length of a number counts digits and not characters, so it is no limit for the
    // text; 0 means that none was declared.
    const auto fits = [&] { return length == 0 || IsNumberType(column_->TypeOID) || CountCharacters(text) <= length; };
    // A GUID in braces has 38 characters; without them it has 36 and fits a column of that length.
    if (shown_.DataType == dtGuid && text.starts_with('{') && !fits()) text = text.substr(1, text.size() - 2);  // without braces
    if (fits()) return text;
    if (!IgnoresAll()) Fail(IsText(shown_.DataType) ? csStringTruncated : csValueOverflow, text);
    return CutToCharacters(text, length);
}

Variant MappedColumn::WriteMoment(const Cell& shown) {
    const auto wanted = shown_.DataType, own = column_->DataType;
    const bool isTime = HoldsTime(*column_);
    // Without a pattern the field reads a text as it does without a rule.
    if (IsText(wanted) && rule_.Format.empty()) {
        const auto text = TextOf(shown, shown_);
        try {
            // The result is not used. Reading only finds out whether the server's text makes
            // sense, so that an unreadable one can become a zero; without ignored errors the text
            // is passed on untested.
            if (IgnoresAll()) ReadText(text, TDataType{column_->SubDataType}, {});
        } catch (const Exception&) {
            return Ref<TSharedObject>(isTime ? NewTime(0) : NewMoment(Day1899, 0));
        }
        return text;
    }
    Ref<TCustomPgTimeStamp> moment;
    if (IsBytesType(wanted)) {
        const auto type = TypeOfImage(own);
        // The bytes are the stored image of a common moment, so they are converted to that type
        // first and then read as a cell.
        if (const auto status = Convert(SourceOf(shown, shown_), type, true); status != csSuccess) Fail(status, shown, shown_);
        moment = CellToMoment(value_, type, type);
    } else {
        moment = MomentOf(shown, shown_, isTime);
    }
    // A time column accepts a moment on day 0 or on the day that stands for none: 10:30 on either
    // is a time alone, on another day the date would be lost.
    const bool isCut = isTime ? moment->Days != 0 && moment->Days != Day1899  // the days of a time alone
                              : IsDate(own) && moment->Ticks != 0 && !moment->IsInfinite();
    if (isCut && !rule_.IgnoreErrors) Fail(csDataTruncated, shown, shown_);
    // Comes after the check above, which needs the moment as it was given. A column with a date
    // cannot take a TPgTime, so it gets the day that stands for none.
    if (!isTime && dynamic_cast<const TPgTime*>(moment.Get())) moment = NewMoment(Day1899, moment->Ticks);
    // ReadMoment shows values without a zone at the same offset, so one that is read and written
    // back keeps its meaning.
    if (IsZoned(*column_) && !moment->HasTimeZone) {
        moment->HasTimeZone = true;
        moment->TimeZoneOffset = shownZoneOffset_;
    }
    return Ref<TSharedObject>(moment);
}
