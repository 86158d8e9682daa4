#pragma once

#include <cstdint>
#include <limits>
#include <string_view>

#include "data/DataTypes.h"
#include "data/convert/DBTypeInfos.h"

// The server's built-in types that the driver knows by their fixed OIDs.
//
// One more becomes a Python value by its OID here, a row in TypeCodes.cpp with its storage type, and a case in
// pg/format/Decoders.cpp. For a Python class of its own it needs a storage type of its own, below and in FamilyOf, and a row in
// python/types/ValueTypes.cpp.
enum PgTypeOid : std::uint32_t {
    oidBool = 16,
    oidBytea = 17,
    oidChar = 18,  // the one-byte "char"
    oidName = 19,
    oidInt8 = 20,
    oidInt2 = 21,
    oidInt4 = 23,
    oidText = 25,
    oidOid = 26,
    oidJson = 114,
    oidXml = 142,
    oidPoint = 600,
    oidLSeg = 601,
    oidPath = 602,
    oidBox = 603,
    oidPolygon = 604,
    oidLine = 628,
    oidCidr = 650,
    oidFloat4 = 700,
    oidFloat8 = 701,
    oidUnknown = 705,
    oidCircle = 718,
    oidMoney = 790,
    oidBpChar = 1042,
    oidVarChar = 1043,
    oidDate = 1082,
    oidTime = 1083,
    oidTimeStamp = 1114,
    oidTimeStampArray = 1115,
    oidDateArray = 1182,
    oidTimeStampTZ = 1184,
    oidInterval = 1186,
    oidTimeTZ = 1266,
    oidBit = 1560,
    oidVarBit = 1562,
    oidNumeric = 1700,
    oidRefCursor = 1790,
    oidVoid = 2278,
    oidUuid = 2950,
    oidJsonb = 3802,
};

// The types as mapping rules and the `type_code` of a description name them.
enum PgDatabaseType : std::uint16_t {
    dbNone = 0,  // any other one
    dbBigInt = 501,
    dbBigSerial = 502,
    dbBoolean = 505,
    dbBytea = 506,
    dbCharacter = 507,
    dbCharacterVarying = 508,
    dbDate = 509,
    dbDoublePrecision = 510,
    dbInteger = 511,
    dbMoney = 512,
    dbNumeric = 513,
    dbReal = 514,
    dbSmallInt = 515,
    dbSerial = 516,
    dbText = 517,
    dbTime = 518,
    dbTimeTZ = 519,
    dbTimeStamp = 520,
    dbTimeStampTZ = 521,
    dbUuid = 523,
    dbBit = 551,
    dbVarBit = 552,
    dbBox = 553,
    dbCidr = 554,
    dbCircle = 555,
    dbInterval = 557,
    dbLine = 558,
    dbLSeg = 559,
    dbPath = 561,
    dbPoint = 562,
    dbPolygon = 563,
    dbJsonb = 568,
    dbVector = 569,
    dbHalfVec = 570,
    dbSparseVec = 571,
};

// An OID as catalog queries return it; 0 for any other text.
std::uint32_t ToOid(std::string_view text);

// The provider's storage types (switch over std::uint16_t, since TDataType does not list them), and what a cell holds for each.
// "Wire form" is the server's binary format, as a slice, whatever format the column came in.
//
//   dtPgDate                      Integer: the day number, day 1 is 0001-01-01; PgInfinity and PgMinusInfinity
//   dtPgTime                      Integer: microseconds of the day (PgDayTicks is 24:00); Length: the zone it is shown in,
//                                 in seconds east as int32, when the sub type is dtPgTimeTZ; OwnZone
//   dtPgTimeStamp                 Integer: microseconds since 2000-01-01 00:00 UTC, or the two infinities;
//                                 Length: the zone it is shown in, in seconds east as int32
//   dtPgPoint to dtPgCircle, dtPgLine, dtPgInterval                 a slice: the wire form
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
    Other,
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
PgFamily FamilyOf(TDataType type);
inline bool IsInline(PgFamily family) { return family >= PgFamily::Integer && family <= PgFamily::ServerMoment; }
inline bool IsNumber(PgFamily family) {
    return family == PgFamily::Integer || family == PgFamily::Float || family == PgFamily::Decimal || family == PgFamily::Numeric;
}
inline bool HasParts(PgFamily family) { return family >= PgFamily::Vector; }

inline constexpr std::int64_t PgInfinity = std::numeric_limits<std::int64_t>::max();
inline constexpr std::int64_t PgMinusInfinity = std::numeric_limits<std::int64_t>::min();
constexpr bool IsInfiniteTicks(std::int64_t ticks) { return ticks == PgInfinity || ticks == PgMinusInfinity; }
inline constexpr std::int64_t PgDayTicks = 86'400'000'000;  // microseconds of a day

// Any number of microseconds as whole days and a time of day.
struct DaysAndTicks {
    std::int32_t Days;
    std::int64_t Ticks;
};
constexpr DaysAndTicks SplitTicks(std::int64_t ticks) {
    const std::int64_t days = ticks / PgDayTicks - (ticks % PgDayTicks < 0);
    return {static_cast<std::int32_t>(days), ticks - days * PgDayTicks};
}

// The ticks since 2000 of a time stamp beyond the years 1 to 9999, as a dtSQLTimeStamp cell holds them: negative, where no packed
// fields are. Fetching one raises an error.
constexpr std::int64_t PackFarTicks(std::int64_t ticks) { return ticks < 0 ? ticks : -ticks; }
constexpr std::int64_t UnpackFarTicks(std::int64_t packed) {
    constexpr std::int64_t longerThanBC = 7600 * 365 * PgDayTicks;  // the calendar begins in 4714 BC
    return packed > -longerThanBC || packed == PgMinusInfinity ? packed : -packed;
}

// What the driver knows of a built-in type without asking the server. Any other type has the defaults.
struct PgBuiltInType {
    enum ValueKind : std::uint8_t { OtherKind, Text, Integer, Fraction, Moment };
    // Which values travel to the server in the binary format, bytes aside.
    enum BinaryUse : std::uint8_t { NeverBinary, BinaryObjects, BinaryUnlessText, AlwaysBinary };
    // Whether the server changes values when it casts them to another type: no, when they are stored in a column, or always.
    enum CastEffect : std::uint8_t { CastsKeep, CastsChangeStored, CastsChange };

    std::uint32_t Oid;
    std::uint32_t ArrayOid = 0;
    TDataType DataType = dtUnknown;  // the type's own code
    PgDatabaseType DatabaseType = dbNone;
    ValueKind Kind = OtherKind;
    BinaryUse Binary = NeverBinary;
    CastEffect Casts = CastsChangeStored;
};
const PgBuiltInType* FindBuiltInType(std::uint32_t oid);  // nullptr for any other OID
std::uint32_t FindElementType(std::uint32_t arrayOid);    // 0 for any other type than an array of a type with a row here

std::uint32_t FindItemType(std::uint32_t typeOid);        // the same also for the built-in ranges and sets of ranges

// The column types that mapping rules may name, with the names that descriptions show.
extern const TDBTypeInfos PgDBTypeInfos;

// The OID that a value of a storage type is declared as.
std::uint32_t GetTypeOid(TDataType type, std::uint16_t subType);
// Whether an output parameter of one storage type can take a field of the other.
bool IsCompatibleDataType(TDataType parameter, TDataType field);
