/*
 * Chooses the rule by which a column is mapped to another type, and converts cells to such types
 * or to text. TypeForConverters reduces a column's type to the one by which converters are looked
 * up. ConvertCell lays the value out in memory as the converter wants it, runs it, and reads what
 * it stored back into a cell, through LoadCell unless the result is a slice. TextOfCell has
 * shorter ways for most families and uses ConvertCell for plain numbers. New texts are put into
 * the caller's Arena, so results must not outlive it.
 */
#include "pg/format/CellConversion.h"

#include <fmt/printf.h>

#include <cstring>
#include <limits>

#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertGuid.h"
#include "data/convert/ConvertMoment.h"
#include "pg/format/Converters.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

using enum TConvertStatus;

// A rule for the field's name in either set beats one for its database type, and within each round
// the own rules beat those of the connection. Disabling the own rules switches off the
// connection's as well. A match that maps to dtVariant ends the search and means no mapping.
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

// The length of a number or date is not that of its text.
int MappedLength(const TPgSQLFieldDesc& field, TDataType wanted) {
    constexpr int usualLength = 32;
    const auto* pair = GetPgConverters().GetOnDemandConverter(field.DataType, wanted);
    // Types from dtPgVoid on skip the pair's LengthConverter: slice targets then get the usual 32,
    // others the column's length unchanged.
    if (pair && pair->LengthConverter && field.DataType < dtPgVoid) return pair->LengthConverter(field.Length);
    return IsSliceType(wanted) ? usualLength : field.Length;
}

void RaiseMappingError(const TPgSQLFieldDesc& field, TConvertStatus status, std::string_view value) {
    constexpr std::size_t maxShown = 200;
    std::string shown(CutText(value, maxShown));
    if (value.size() > maxShown) shown += "...";
    // The field name stays outside the format string, since a % in it would be read as a
    // placeholder.
    throw EDataMappingError("Field: " + field.Name + "\r\n" + fmt::sprintf(GetConvertStatusMessage(status), shown));
}

// Dates and times

Ref<TCustomPgTimeStamp> NewMoment(std::int32_t days, std::int64_t ticks) {
    auto moment = New<TPgTimeStamp>();
    moment->SetTo(days, ticks);
    return moment;
}
Ref<TCustomPgTimeStamp> NewMoment(const DateTimeFields& fields) { return NewMoment(EncodePgDate(fields), EncodePgTime(fields)); }

Ref<TCustomPgTimeStamp> NewTime(std::int64_t ticks) {
    auto time = New<TPgTime>();
    time->SetTo(0, ticks);
    return time;
}

// Texts

std::string TextOfMoment(const TCustomPgTimeStamp& moment, TDataType type) {
    constexpr std::string_view midnight = " 00:00:00";
    auto text = moment.GetServerText();
    // Only dtDateTime loses a midnight: "2024-05-01 00:00:00" becomes "2024-05-01", while other
    // types keep the time.
    if (type == dtDateTime && text.ends_with(midnight)) text.resize(text.size() - midnight.size());
    return text;
}

// The result is either a copy in `memory` or the cell's own text, so both must live as long as it
// is used.
std::string_view TextOfCell(const Cell& cell, const TPgSQLFieldDesc& field, Arena& memory) {
    const auto type = field.DataType;
    const auto family = FamilyOf(type);
    if (family == PgFamily::WideText) return memory.Copy(EncodeUtf8(WideTextOf(cell.Text())));
    if (const auto moment = CellToMoment(cell, type, field.SubDataType)) return memory.Copy(TextOfMoment(*moment, type));
    // Must come before the branch for inline cells, which would turn money into a float even where
    // that cannot hold all its digits.
    const bool isExact = ShowsNumeric(field) || (IsMoney(cell, type) && !IsFloatEnough(cell));
    if (isExact) return memory.Copy(CellToObject(cell, dtPgNumeric, dtPgNumeric)->GetServerText());
    if (cell.Kind == CellKind::Inline || family == PgFamily::Decimal || type == dtExtended) {
        Cell number = cell, text{};
        if (IsMoney(cell, type)) number.SetNumber(MoneyToFloat(cell));
        // The status can be ignored: with Anything a failed conversion counts as success too.
        ConvertCell(number, TypeForConverters(field), {dtHeapString, CellConversion::Anything}, text, memory);
        return text.Text();
    }
    const auto object = HasParts(family) ? nullptr : CellToObject(cell, type, field.SubDataType);
    return object ? memory.Copy(object->GetServerText()) : cell.Text();
}

// Converting

TDataType TypeForConverters(const TPgSQLFieldDesc& field) {
    const auto type = field.DataType;
    switch (const auto family = FamilyOf(type)) {
        case PgFamily::Integer:
            // OIDs go up to 4294967295, which a signed 32-bit integer cannot hold.
            return type == dtPgLargeObject || field.SubDataType == dtPgOid ? dtUInt32 : type;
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
            if (type == dtExtended) return type;
            return IsText(family) || HasParts(family) ? dtMemo : dtUnknown;
    }
}

namespace {

// isBack: the converter for the way from a shown type to that of the column.
TConverterMethod FindConverter(TDataType from, TDataType to, bool isBack) {
    // On the way back the pair is registered in the opposite direction. If it exists, its
    // BackConverter is the answer even when null; the forward pair is tried only when there is
    // none.
    const auto& converters = GetPgConverters();
    const auto* back = isBack ? converters.GetOnDemandConverter(to, from) : nullptr;
    if (back) return back->BackConverter;
    const auto* pair = converters.GetOnDemandConverter(from, to);
    return pair ? pair->Converter : nullptr;
}

// What converters store, as a cell.
template <TDataType Type> void LoadCell(Cell& cell, const void* stored, Arena& memory) {
    const auto value = LoadStored<Type>(stored);
    if constexpr (Type == dtTime) {
        // The value counts thousands of ticks and becomes a fraction of a day: noon gives 0.5 and
        // 24:00 gives 1.0 instead of wrapping to 0.
        cell.SetNumber(value / (PgDayTicks / 1e3));  // 24:00, too
    } else if constexpr (Type == dtSQLTimeStampOffset) {
        cell.SetInteger(PackTimeStamp(value), static_cast<std::uint32_t>(ZoneMinutes(value)));
    } else if constexpr (IsMomentType(Type)) {
        MomentToCell(*NewMoment(MomentOfValue<Type>(value).Fields), Type, cell);
    } else if constexpr (Type == dtExtended || Type == dtFMTBCD) {
        // Copied because `value` ends with this call, while the slice lives on.
        cell.SetSlice(memory.Copy(ImageOf<Type>(value)));
    } else if constexpr (Type == dtBCD) {
        cell.SetInteger(value.Units);
    } else if constexpr (Type == dtSingle) {
        // The float nearest 0.1 would widen to 0.10000000149011612; by way of its text it becomes
        // the double 0.1.
        cell.SetNumber(TryParseDouble(NumberText(value)).value_or(value));  // the one that prints like it
    } else if constexpr (IsFloatType(Type)) {
        cell.SetNumber(value);
    } else {
        cell.SetInteger(Type == dtBoolean ? value != 0 : static_cast<std::int64_t>(value));
    }
}
// Turns a type known only at run time into a template argument: the fold compares it with each
// enumerator in the sequence and runs the one that is equal. For a type outside the sequence
// nothing runs and the cell stays as it was.
template <int... Types>
void LoadCell(TDataType type, Cell& cell, const void* stored, Arena& memory, std::integer_sequence<int, Types...>) {
    ((type == Types + dtInt8 ? LoadCell<TDataType{Types + dtInt8}>(cell, stored, memory) : void()), ...);
}

}  // namespace

// When the status is not csSuccess, `result` has not been touched.
TConvertStatus ConvertCell(const Cell& cell, TDataType type, const CellConversion& conversion, Cell& result, Arena& memory) {
    auto to = conversion.To;
    // Texts and bytes of any length have but one type on the way back, and for GUIDs.
    const bool hasOneType = conversion.IsBack || to == dtGuid;
    // These replacements come before the comparison of `from` and `to`, so a dtMemo on its way
    // back to dtHeapString counts as the same type and needs no converter.
    const TDataType from = !hasOneType ? type : type == dtMemo ? dtHeapString : type == dtBlob ? dtHeapVarBytes : type;
    if (from == dtGuid && to == dtBlob) to = dtHeapVarBytes;
    const auto converter = FindConverter(from, to, conversion.IsBack);
    if (!converter && from == to) {
        result = cell;
        return csSuccess;
    }
    // This and the next two locals are what info.Source may point to, so they must live until the
    // converter has run. A dtSingle needs its own float, as the cell holds a double.
    const auto slice = cell.Kind == CellKind::Slice ? cell.Text() : std::string_view();
    const auto single = from == dtSingle ? static_cast<float>(cell.Number) : 0.0F;
    const auto numeric = from == dtPgNumeric ? CellToObject(cell, from, from) : nullptr;
    // The slice of these types is the stored value itself; for other slices converters want a pointer to the string_view.
    const bool isImage = from == dtFMTBCD || from == dtGuid || from == dtExtended;
    // Zeroed because with Anything it is read even after a failure: if the converter wrote
    // nothing, the result is 0 or an empty slice.
    alignas(16) std::byte stored[64] = {};
    constexpr int anyPrecision = 64;
    const bool hasScale = (to == dtBCD || to == dtFMTBCD) && conversion.Scale >= 0 && !conversion.IsBack;

    TValueConvertInfo info;
    info.Memory = &memory;
    info.Source = from == dtPgNumeric            ? static_cast<const void*>(&numeric)
                  : from == dtSingle             ? static_cast<const void*>(&single)
                  : isImage                      ? slice.data()
                  : cell.Kind == CellKind::Slice ? static_cast<const void*>(&slice)
                                                 : &cell.Integer;
    info.SourceLen = static_cast<int>(slice.size());
    info.Dest = stored;
    // Slices may have any length. For a decimal with a scale this is the precision: Length 0 with
    // Scale 2 gives 64 and 2, Length 10 gives 10 and 2.
    info.DestLen = to == dtGuid || IsSliceType(to) ? std::numeric_limits<int>::max()
                   : !hasScale                     ? 0
                   : conversion.Length > 0         ? conversion.Length
                                                   : anyPrecision;
    info.DestScale = hasScale ? conversion.Scale : 0;
    info.IgnoreConvertErrors = conversion.Loss != CellConversion::Nothing;
    // Stays so when there is no converter for two different types.
    auto status = csInvalidDataMapping;
    try {
        if (converter) status = converter(info);
    } catch (const EConvertError&) {
        status = csValueOutOfRange;  // a decimal of more than 64 bits for an integer
    }
    // With Fraction, 3.7 may lose its .7 on the way to an integer, but a value out of range is
    // still refused.
    const bool isWanted = status == csFractionTruncated && IsIntegerType(to) && conversion.Loss == CellConversion::Fraction;
    if (status != csSuccess && !isWanted && conversion.Loss != CellConversion::Anything) return status;
    if (to == dtGuid) {
        result.SetSlice(memory.Copy(converter ? std::string_view(reinterpret_cast<const char*>(stored), GuidTextSize) : ""));
    } else if (IsSliceType(to)) {
        std::string_view text;
        // Converters to slice types store a string_view, not characters. Only the view is taken
        // over, so its characters must not lie in `stored`, which ends here.
        std::memcpy(static_cast<void*>(&text), stored, sizeof text);
        result.SetSlice(text);
    } else {
        // The sequence runs from dtInt8 to dtBoolean, both included, so a type that converters
        // store by value must lie between these enumerators to reach the result.
        LoadCell(to, result, stored, memory, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
    }
    return csSuccess;
}
