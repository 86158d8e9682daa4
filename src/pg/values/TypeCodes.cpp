/*
 * Translates between the server's type OIDs, the driver's storage types and the type codes that
 * programs see, by means of constant tables. What arrives is looked up by OID in BuiltInTypes, or
 * by array OID to get at the element type. What is sent goes the other way through GetTypeOid,
 * which looks at the subtype first, then at DeclaredTypes, then at BuiltInTypes, and falls back to
 * varchar. Nothing here changes at run time, and an unknown OID gives a null pointer or 0 instead
 * of an exception.
 */
#include "pg/values/TypeCodes.h"

#include <algorithm>
#include <iterator>

#include "runtime/Number.h"

namespace {

using enum PgBuiltInType::ValueKind;
using enum PgBuiltInType::BinaryUse;

// Sorted by OID.
constexpr PgBuiltInType BuiltInTypes[] = {
    {oidBool, 1000, dtBoolean, dbBoolean, OtherKind, BinaryUnlessText},
    {oidBytea, 1001, dtBlob, dbBytea, OtherKind, AlwaysBinary},
    {oidChar, 1002, dtPgChar, dbNone, Text},
    {oidName, 1003, dtPgName, dbCharacterVarying, Text},
    {oidInt8, 1016, dtInt64, dbBigInt, Integer, BinaryUnlessText},
    {oidInt2, 1005, dtInt16, dbSmallInt, Integer, BinaryUnlessText},
    {oidInt4, 1007, dtInt32, dbInteger, Integer, BinaryUnlessText},
    {oidText, 1009, dtMemo, dbText, Text, AlwaysBinary},
    {oidOid, 1028, dtPgOid, dbInteger, Integer, BinaryUnlessText},
    {oidJson, 199, dtUnknown, dbNone, Text, NeverBinary},
    {oidXml, 143, dtUnknown, dbNone, Text},
    {oidPoint, 1017, dtPgPoint, dbPoint},
    {oidLSeg, 1018, dtPgLSeg, dbLSeg},
    {oidPath, 1019, dtPgPath, dbPath},
    {oidBox, 1020, dtPgBox, dbBox},
    {oidPolygon, 1027, dtPgPolygon, dbPolygon},
    {oidLine, 629, dtPgLine, dbLine},
    {oidCidr, 651, dtUnknown, dbCidr},
    {oidFloat4, 1021, dtPgSingle, dbReal, Fraction, BinaryUnlessText},
    {oidFloat8, 1022, dtFloat, dbDoublePrecision, Fraction, BinaryUnlessText},
    {oidUnknown, 0, dtUnknown, dbNone, Text},
    {oidCircle, 719, dtPgCircle, dbCircle},
    {oidMoney, 791, dtCurrency, dbMoney, OtherKind, BinaryUnlessText},
    {oidBpChar, 1014, dtFixedChar, dbCharacter, Text, NeverBinary},
    {oidVarChar, 1015, dtString, dbCharacterVarying, Text, AlwaysBinary},
    {oidDate, 1182, dtPgDate, dbDate, Moment, BinaryUnlessText},
    {oidTime, 1183, dtPgTime, dbTime, Moment, BinaryUnlessText},
    {oidTimeStamp, 1115, dtPgTimeStamp, dbTimeStamp, Moment, BinaryUnlessText},
    {oidTimeStampTZ, 1185, dtPgTimeStampTZ, dbTimeStampTZ, Moment, BinaryUnlessText},
    {oidInterval, 1187, dtPgInterval, dbInterval, OtherKind, BinaryObjects},
    {oidTimeTZ, 1270, dtPgTimeTZ, dbTimeTZ, Moment, BinaryUnlessText},
    {oidBit, 1561, dtPgBit, dbBit},
    {oidVarBit, 1563, dtPgVarBit, dbVarBit},
    {oidNumeric, 1231, dtPgNumeric, dbNumeric, Fraction, BinaryObjects},
    {oidRefCursor, 2201, dtCursor, dbNone},
    {oidVoid, 0, dtPgVoid, dbNone},
    {oidUuid, 2951, dtGuid, dbUuid, OtherKind, NeverBinary},
    {oidJsonb, 3807, dtPgJsonb, dbJsonb, Text},
};
// FindBuiltInType searches by halves, so with a row out of order it could miss types that are
// there. This stops the build instead.
static_assert(std::ranges::is_sorted(BuiltInTypes, {}, &PgBuiltInType::Oid));

constexpr bool WithLength = true;
constexpr bool WithScale = true;

// The serial and vector types stand here though no row above leads to them, so that mapping rules
// can name them.
constexpr TDBTypeInfo DatabaseTypes[] = {
    {dbCharacter, "Character", WithLength},
    {dbCharacterVarying, "Character Varying", WithLength},
    {dbSmallInt, "Smallint"},
    {dbInteger, "Integer"},
    {dbBigInt, "BigInt"},
    {dbSerial, "Serial"},
    {dbBigSerial, "BigSerial"},
    {dbDoublePrecision, "Double Precision"},
    {dbReal, "Real"},
    {dbMoney, "Money"},
    {dbNumeric, "Numeric", WithLength, WithScale},
    {dbDate, "Date"},
    {dbTime, "Time"},
    {dbTimeTZ, "Time With Time Zone"},
    {dbTimeStamp, "TimeStamp"},
    {dbTimeStampTZ, "TimeStamp With Time Zone"},
    {dbBytea, "Bytea"},
    {dbText, "Text"},
    {dbUuid, "UUID"},
    {dbBoolean, "Boolean"},
    {dbBit, "Bit"},
    {dbVarBit, "Bit Varying"},
    {dbCidr, "CIDR"},
    {dbInterval, "Interval"},
    {dbJsonb, "JSONB"},
    {dbPoint, "point"},
    {dbLine, "line"},
    {dbLSeg, "lseg"},
    {dbBox, "box"},
    {dbCircle, "circle"},
    {dbPath, "path"},
    {dbPolygon, "polygon"},
    {dbVector, "vector"},
    {dbHalfVec, "halfvec"},
    {dbSparseVec, "sparsevec"},
};

// The storage types that have no row of their own above, and long texts. All other texts are varchar.
struct DeclaredType {
    TDataType DataType;
    std::uint32_t Oid;
};
// GetTypeOid searches this table before BuiltInTypes, so a row here wins. The server has no
// unsigned integers, so each goes to a type that holds its whole range: dtUInt32 reaches
// 4294967295, too much for int4, and dtUInt64 goes beyond int8, which leaves numeric.
constexpr DeclaredType DeclaredTypes[] = {
    {dtUnknown, oidUnknown},
    {dtInt8, oidInt2},
    {dtUInt8, oidInt2},
    {dtUInt16, oidInt4},
    {dtUInt32, oidInt8},
    {dtUInt64, oidNumeric},
    {dtSingle, oidFloat4},
    {dtExtended, oidFloat8},
    {dtBCD, oidNumeric},
    {dtFMTBCD, oidNumeric},
    {dtPgNumericUnconstrained, oidNumeric},
    {dtDate, oidDate},
    {dtTime, oidTime},
    {dtPythonTime, oidTime},
    {dtPythonTimeStampTime, oidTime},
    {dtDateTime, oidTimeStamp},
    {dtSQLTimeStamp, oidTimeStamp},
    {dtSQLTimeStampOffset, oidTimeStampTZ},
    {dtBytes, oidBytea},
    {dtVarBytes, oidBytea},
    {dtBytesRef, oidBytea},
    {dtHeapVarBytes, oidBytea},
    {dtMemo, oidText},
    {dtWideMemo, oidText},
    {dtCursor, oidRefCursor},
    {dtPgLargeObject, oidOid},
};

}  // namespace

std::uint32_t ToOid(std::string_view text) { return TryParseDecimal<std::uint32_t>(text).value_or(0); }

const PgBuiltInType* FindBuiltInType(std::uint32_t oid) {
    // This is the first row whose OID is not smaller, which need not be a match: 24 leads to the
    // row of 25 and gives nullptr. Behind the last row there is nothing to read, so the test for
    // the end has to come first.
    const PgBuiltInType* found = std::ranges::lower_bound(BuiltInTypes, oid, {}, &PgBuiltInType::Oid);
    return found != std::end(BuiltInTypes) && found->Oid == oid ? found : nullptr;
}

std::uint32_t FindElementType(std::uint32_t arrayOid) {
    // Array OIDs are not in order, so this goes row by row: 1007 gives 23, the OID of int4.
    const auto* found = std::ranges::find(BuiltInTypes, arrayOid, &PgBuiltInType::ArrayOid);
    // Rows without an array type hold 0. If 0 were not refused, it would find the first of them
    // and return oidUnknown.
    return arrayOid == 0 || found == std::end(BuiltInTypes) ? 0 : found->Oid;
}

// Initialized at compile time, so it is ready before any constructor of a global object runs.
constinit const TDBTypeInfos PgDBTypeInfos{DatabaseTypes};

std::uint32_t GetTypeOid(TDataType type, std::uint16_t subType) {
    if (type == dtInt32 && subType == dtPgOid) return oidOid;
    const auto family = FamilyOf(type);
    // For these the subtype can tell of a zone that the type does not, so it is asked before the
    // tables, where dtDateTime is a plain timestamp.
    if (family == PgFamily::Moment || family == PgFamily::ServerMoment) {
        if (subType == dtPgTimeTZ) return oidTimeTZ;
        if (subType == dtPgTimeStampTZ) return oidTimeStampTZ;
    }
    const auto* declared = std::ranges::find(DeclaredTypes, type, &DeclaredType::DataType);
    if (declared != std::end(DeclaredTypes)) return declared->Oid;
    const auto* own = std::ranges::find(BuiltInTypes, type, &PgBuiltInType::DataType);
    // A text type goes as varchar even when it has a row of its own. The last test also keeps the
    // end of the table from being read in the next line.
    const bool isText = family == PgFamily::Other || IsText(family) || own == std::end(BuiltInTypes);
    return isText ? std::uint32_t{oidVarChar} : own->Oid;
}

bool IsCompatibleDataType(TDataType parameter, TDataType field) {
    const bool isMemo = parameter == dtMemo || parameter == dtWideMemo, isShortText = field == dtString || field == dtWideString;
    // Goes by the numbers of the storage types: all from dtBlob to dtWideMemo count as long data
    // here. Short texts are admitted for a memo only.
    if (parameter == dtBlob || isMemo) return (field >= dtBlob && field <= dtWideMemo) || (isMemo && isShortText);
    const auto family = FamilyOf(parameter);
    // Types with a form of their own take only a field of exactly the same type, the others take
    // any. Two of these tests compare numbers, so the place of a new family or storage type
    // decides on which side it falls.
    const bool hasOwnForm = family == PgFamily::ServerMoment || family >= PgFamily::Numeric || parameter >= dtPythonTime;
    return parameter == field || !hasOwnForm || parameter == dtPgTimeTZ;  // no field is stored as that
}
