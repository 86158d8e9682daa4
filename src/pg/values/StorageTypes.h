#pragma once

#include <array>
#include <cstdint>

#include "data/DataTypes.h"
#include "pg/values/Ticks.h"

// The provider's storage types (switch over std::uint16_t, since TDataType does not list them), and what a cell holds for each.
// "Wire form" is the server's binary format, as a slice, whatever format the column came in.
//
//   dtPgDate                      Integer: the day number, day 1 is 0001-01-01; PgInfinity and PgMinusInfinity
//   dtPgTime                      Integer: microseconds of the day (PgDayTicks is 24:00); Length: the zone it is shown in,
//                                 in seconds east as int32, when the sub type is dtPgTimeTZ; OwnZone
//   dtPgTimeStamp                 Integer: microseconds since 2000-01-01 00:00 UTC, or the two infinities;
//                                 Length: the zone it is shown in, in seconds east as int32
//   those of the families Interval and Shape, see below            a slice: the wire form
//   dtPgLargeObject               Integer: the OID, 0 to 4294967295
//   vectors, dtPgArray, dtObject, dtCursor                          a slice: the server's text
//   dtPgGeometry                  a slice: SRID=4326;POINT(1 2)
//
// The common codes, where RecordStorage.h leaves something open:
//
//   dtGuid                        a slice: the text with its braces, when the connection wants them
//   dtSQLTimeStamp                PackTimeStamp, or PackFarTicks beyond the years 1 to 9999. One of a timetz column has the day
//                                 2000-01-01, or the next one for 24:00, and in Length and OwnZone its zones, as above
//   dtSingle, and dtFloat of a float4 column                        Number: the double that prints like the server's float4
//   dtInt32 of an oid column      Integer: 0 to 4294967295
//   dtBlob                        a slice: the bytes
//   dtDate, dtDateTime            an infinite one is an infinite Number
//
// Columns of type numeric and money hold what the server has sent, exactly. The type of their field only says how it is shown:
//
//   numeric    a slice: the wire form
//   money      Integer: the amount in cents, or whatever the smallest unit is; Length: how many of them make one, never 0
inline constexpr TDataType dtHalfVector{43};
inline constexpr TDataType dtVector{44};
inline constexpr TDataType dtSparseVector{51};
inline constexpr TDataType dtPgVoid{100};
inline constexpr TDataType dtPgName{101};
inline constexpr TDataType dtPgChar{102};
inline constexpr TDataType dtPgNumeric{105};
inline constexpr TDataType dtPgSingle{106};
inline constexpr TDataType dtPgOid{107};
inline constexpr TDataType dtPgLargeObject{108};
inline constexpr TDataType dtPgDate{109};
inline constexpr TDataType dtPgTime{110};
inline constexpr TDataType dtPgTimeStamp{111};
inline constexpr TDataType dtPgInterval{112};
inline constexpr TDataType dtPgTimeStampTZ{113};
inline constexpr TDataType dtPgTimeTZ{114};
inline constexpr TDataType dtPgPoint{115};
inline constexpr TDataType dtPgLSeg{116};
inline constexpr TDataType dtPgBox{117};
inline constexpr TDataType dtPgPath{118};
inline constexpr TDataType dtPgPolygon{119};
inline constexpr TDataType dtPgCircle{120};
inline constexpr TDataType dtPgBit{121};
inline constexpr TDataType dtPgVarBit{122};
inline constexpr TDataType dtPgNumericUnconstrained{123};
inline constexpr TDataType dtPgJsonb{124};
inline constexpr TDataType dtPgLine{125};
inline constexpr TDataType dtPgArray{126};
inline constexpr TDataType dtPgGeometry{200};

// The kind of value that a storage type holds, by the form of its cells.
enum class PgFamily : std::uint8_t {
    Other,  // columns of such a type are stored as texts, unless a mapping rule asks for it
    // Inline: a number in the cell itself.
    Integer,
    Float,
    Boolean,
    Moment,        // dtDate, dtTime, dtDateTime and dtSQLTimeStamp
    ServerMoment,  // dtPgDate, dtPgTime, dtPgTimeStamp
    // Slices.
    Text,
    WideText,
    Guid,
    Bytes,
    Decimal,
    // Wire forms with a class of their own.
    Numeric,
    Interval,
    Shape,
    // The server's text of something with parts.
    Vector,
    Array,
    Row,
    Geometry,
};

// The families by storage type.
inline constexpr auto PgFamilies = [] {
    using enum PgFamily;
    std::array<PgFamily, 256> families{};
    const auto set = [&](PgFamily family, auto... types) { ((families[types] = family), ...); };
    set(Integer, dtInt8, dtInt16, dtInt32, dtInt64, dtUInt8, dtUInt16, dtUInt32, dtUInt64, dtPgOid, dtPgLargeObject);
    set(Float, dtSingle, dtFloat, dtCurrency, dtPgSingle);
    set(Boolean, dtBoolean);
    set(Moment, dtDate, dtTime, dtDateTime, dtSQLTimeStamp);
    set(ServerMoment, dtPgDate, dtPgTime, dtPgTimeTZ, dtPgTimeStamp, dtPgTimeStampTZ);
    set(Text, dtString, dtHeapString, dtFixedChar, dtMemo, dtCursor);
    set(WideText, dtWideString, dtHeapWideString, dtFixedWideChar, dtWideMemo);
    set(Guid, dtGuid);
    set(Bytes, dtBytes, dtVarBytes, dtHeapVarBytes, dtBlob);
    set(Decimal, dtBCD, dtFMTBCD);
    set(Numeric, dtPgNumeric, dtPgNumericUnconstrained);
    set(Interval, dtPgInterval);
    set(Shape, dtPgPoint, dtPgLSeg, dtPgBox, dtPgPath, dtPgPolygon, dtPgCircle, dtPgLine);
    set(Vector, dtHalfVector, dtVector, dtSparseVector);
    set(Array, dtPgArray);
    set(Row, dtObject);
    set(Geometry, dtPgGeometry);
    return families;
}();
constexpr PgFamily FamilyOf(TDataType type) { return type < PgFamilies.size() ? PgFamilies[type] : PgFamily::Other; }
constexpr bool IsInline(PgFamily family) { return family >= PgFamily::Integer && family <= PgFamily::ServerMoment; }
constexpr bool IsNumber(PgFamily family) {
    return family == PgFamily::Integer || family == PgFamily::Float || family == PgFamily::Decimal || family == PgFamily::Numeric;
}
constexpr bool IsText(PgFamily family) { return family == PgFamily::Text || family == PgFamily::WideText; }
constexpr bool HasWireForm(PgFamily family) { return family >= PgFamily::Numeric && family <= PgFamily::Shape; }
constexpr bool HasParts(PgFamily family) { return family >= PgFamily::Vector; }

// For a static_assert, so that a storage type does not compile as long as something is missing: whether `holds` says yes to all.
template <class F> consteval bool HoldForAll(F holds) {
    for (std::uint16_t type = 0; type < PgFamilies.size(); ++type) {
        if (!holds(TDataType{type})) return false;
    }
    return true;
}
