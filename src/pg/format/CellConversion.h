#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "data/RecordStorage.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/ConvertNumber.h"
#include "data/convert/MapRules.h"
#include "pg/format/FieldDesc.h"
#include "pg/values/TimeStamp.h"

// What type casts (TypeCast.h) and the mapping rules of record sets (records/pg/MappedColumn.h) have in common: both make the
// cell of a column into one of another type.

// The rule for a column; nullptr when there is none. A rule for the name wins over one for the type, and `own` rules win over
// the connection's. A rule to dtVariant leaves the value as it is, and counts as none.
const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

constexpr bool IsSliceType(TDataType type) {  // texts and bytes
    return (type >= dtString && type <= dtFixedWideChar) || (type >= dtBytes && type <= dtWideMemo);
}
constexpr bool IsMoment(TDataType type) { return IsMomentType(type) || FamilyOf(type) == PgFamily::ServerMoment; }

// What the description of the column says when the rule gives no length.
int MappedLength(const TPgSQLFieldDesc& field, TDataType wanted);

// What converters take the values of a field for: texts, and what only has a text, are a dtMemo, and all bytes a dtBlob.
// dtUnknown for dates, times and the server's own values, which become texts first.
TDataType TypeForConverters(const TPgSQLFieldDesc& field);

// The whole value as the server writes it. Bytes count as a text already.
std::string_view TextOfCell(const Cell& cell, const TPgSQLFieldDesc& field, Arena& memory);
std::string TextOfMoment(const TCustomPgTimeStamp& moment, TDataType type);

struct CellConversion {
    enum LossAllowed : std::uint8_t { Nothing, Fraction, Anything };

    TDataType To;
    LossAllowed Loss;             // Fraction: that of a number that becomes a whole one
    int Length = -1, Scale = -1;  // of a decimal
    bool IsBack = false;          // from the type that a rule shows to that of the column
};

// Converts a value of the type that TypeForConverters gives. Without success, `to` stays as it was.
TConvertStatus ConvertCell(const Cell& cell, TDataType type, const CellConversion& conversion, Cell& to, Arena& memory);

// A date and time, or a time alone, as an object.
Ref<TCustomPgTimeStamp> NewMoment(std::int32_t days, std::int64_t ticks);
Ref<TCustomPgTimeStamp> NewMoment(const DateTimeFields& fields);
Ref<TCustomPgTimeStamp> NewTime(std::int64_t ticks);

// "Field: ...", and in the next line what is wrong with the value.
[[noreturn]] void RaiseMappingError(const TPgSQLFieldDesc& field, TConvertStatus status, std::string_view value);
