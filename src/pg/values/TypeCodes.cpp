#include "pg/values/TypeCodes.h"

#include <algorithm>
#include <iterator>

#include "runtime/Number.h"

namespace {

using enum PgBuiltInType::ValueKind;
using enum PgBuiltInType::BinaryUse;
using enum PgBuiltInType::CastEffect;

// Sorted by OID.
constexpr PgBuiltInType BuiltInTypes[] = {
    {oidBool, dtBoolean, dbBoolean, OtherKind, BinaryUnlessText, CastsKeep},
    {oidBytea, dtBlob, dbBytea, OtherKind, AlwaysBinary, CastsChange},
    {oidChar, dtPgChar, dbNone, Text},
    {oidName, dtPgName, dbCharacterVarying, Text},
    {oidInt8, dtInt64, dbBigInt, Integer, BinaryUnlessText, CastsKeep},
    {oidInt2, dtInt16, dbSmallInt, Integer, BinaryUnlessText, CastsKeep},
    {oidInt4, dtInt32, dbInteger, Integer, BinaryUnlessText, CastsKeep},
    {oidText, dtMemo, dbText, Text, AlwaysBinary, CastsKeep},
    {oidOid, dtPgOid, dbInteger, Integer, BinaryUnlessText},
    {oidJson, dtUnknown, dbNone, Text, NeverBinary, CastsKeep},
    {oidXml, dtUnknown, dbNone, Text},
    {oidPoint, dtPgPoint, dbPoint},
    {oidLSeg, dtPgLSeg, dbLSeg},
    {oidPath, dtPgPath, dbPath},
    {oidBox, dtPgBox, dbBox},
    {oidPolygon, dtPgPolygon, dbPolygon},
    {oidLine, dtPgLine, dbLine},
    {oidCidr, dtUnknown, dbCidr},
    {oidFloat4, dtPgSingle, dbReal, Fraction, BinaryUnlessText, CastsChange},
    {oidFloat8, dtFloat, dbDoublePrecision, Fraction, BinaryUnlessText},
    {oidUnknown, dtUnknown, dbNone, Text},
    {oidCircle, dtPgCircle, dbCircle},
    {oidMoney, dtCurrency, dbMoney, OtherKind, BinaryUnlessText, CastsChange},
    {oidBpChar, dtFixedChar, dbCharacter, Text, NeverBinary, CastsChange},
    {oidVarChar, dtString, dbCharacterVarying, Text, AlwaysBinary, CastsKeep},
    {oidDate, dtPgDate, dbDate, Moment, BinaryUnlessText, CastsChange},
    {oidTime, dtPgTime, dbTime, Moment, BinaryUnlessText, CastsChange},
    {oidTimeStamp, dtPgTimeStamp, dbTimeStamp, Moment, BinaryUnlessText, CastsChange},
    {oidTimeStampTZ, dtPgTimeStampTZ, dbTimeStampTZ, Moment, BinaryUnlessText, CastsChange},
    {oidInterval, dtPgInterval, dbInterval, OtherKind, BinaryObjects},
    {oidTimeTZ, dtPgTimeTZ, dbTimeTZ, Moment, BinaryUnlessText, CastsChange},
    {oidBit, dtPgBit, dbBit},
    {oidVarBit, dtPgVarBit, dbVarBit},
    {oidNumeric, dtPgNumeric, dbNumeric, Fraction, BinaryObjects},
    {oidRefCursor, dtCursor, dbNone},
    {oidVoid, dtPgVoid, dbNone},
    {oidUuid, dtGuid, dbUuid, OtherKind, NeverBinary, CastsKeep},
    {oidJsonb, dtPgJsonb, dbJsonb, Text},
};
static_assert(std::ranges::is_sorted(BuiltInTypes, {}, &PgBuiltInType::Oid));

constexpr bool WithLength = true;
constexpr bool WithScale = true;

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

struct DeclaredType {
    TDataType DataType;
    std::uint32_t Oid;
};
constexpr DeclaredType DeclaredTypes[] = {
    {dtUnknown, oidUnknown},
    {dtInt8, oidInt2},
    {dtInt16, oidInt2},
    {dtUInt8, oidInt2},
    {dtInt32, oidInt4},
    {dtUInt16, oidInt4},
    {dtInt64, oidInt8},
    {dtUInt32, oidInt8},
    {dtFloat, oidFloat8},
    {dtCurrency, oidMoney},
    {dtBCD, oidNumeric},
    {dtFMTBCD, oidNumeric},
    {dtPgNumeric, oidNumeric},
    {dtPgNumericUnconstrained, oidNumeric},
    {dtDate, oidDate},
    {dtPgDate, oidDate},
    {dtTime, oidTime},
    {dtPgTime, oidTime},
    {dtPythonTime, oidTime},
    {dtPythonTimeStampTime, oidTime},
    {dtPgTimeTZ, oidTimeTZ},
    {dtDateTime, oidTimeStamp},
    {dtPgTimeStamp, oidTimeStamp},
    {dtPgTimeStampTZ, oidTimeStampTZ},
    {dtBoolean, oidBool},
    {dtBlob, oidBytea},
    {dtMemo, oidText},
    {dtWideMemo, oidText},
    {dtGuid, oidUuid},
    {dtCursor, oidRefCursor},
    {dtPgLargeObject, oidOid},
    {dtPgInterval, oidInterval},
    {dtPgPoint, oidPoint},
    {dtPgLSeg, oidLSeg},
    {dtPgBox, oidBox},
    {dtPgPath, oidPath},
    {dtPgPolygon, oidPolygon},
    {dtPgCircle, oidCircle},
    {dtPgLine, oidLine},
};

}  // namespace

std::uint32_t ToOid(std::string_view text) { return TryParseDecimal<std::uint32_t>(text).value_or(0); }

const PgBuiltInType* FindBuiltInType(std::uint32_t oid) {
    const PgBuiltInType* found = std::ranges::lower_bound(BuiltInTypes, oid, {}, &PgBuiltInType::Oid);
    return found != std::end(BuiltInTypes) && found->Oid == oid ? found : nullptr;
}

constinit const TDBTypeInfos PgDBTypeInfos{DatabaseTypes};

std::uint32_t GetTypeOid(TDataType type, std::uint16_t subType) {
    if (type == dtInt32 && subType == dtPgOid) return oidOid;
    if (subType == dtPgTimeTZ && GetTypeOid(type, 0) == oidTime) return oidTimeTZ;
    if (subType == dtPgTimeStampTZ && GetTypeOid(type, 0) == oidTimeStamp) return oidTimeStampTZ;
    const DeclaredType* declared = std::ranges::find(DeclaredTypes, type, &DeclaredType::DataType);
    return declared != std::end(DeclaredTypes) ? declared->Oid : std::uint32_t{oidVarChar};
}

PgFamily FamilyOf(TDataType type) {
    using enum PgFamily;
    switch (std::uint16_t{type}) {
        case dtInt8:
        case dtInt16:
        case dtInt32:
        case dtInt64:
        case dtUInt8:
        case dtUInt16:
        case dtUInt32:
        case dtUInt64:
        case dtPgOid:
        case dtPgLargeObject:
            return Integer;
        case dtSingle:
        case dtFloat:
        case dtCurrency:
        case dtPgSingle:
            return Float;
        case dtBoolean:
            return Boolean;
        case dtDate:
        case dtTime:
        case dtDateTime:
        case dtSQLTimeStamp:
            return Moment;
        case dtPgDate:
        case dtPgTime:
        case dtPgTimeTZ:
        case dtPgTimeStamp:
        case dtPgTimeStampTZ:
            return ServerMoment;
        case dtString:
        case dtHeapString:
        case dtFixedChar:
        case dtMemo:
        case dtCursor:
            return Text;
        case dtWideString:
        case dtHeapWideString:
        case dtFixedWideChar:
        case dtWideMemo:
            return WideText;
        case dtGuid:
            return Guid;
        case dtBytes:
        case dtVarBytes:
        case dtHeapVarBytes:
        case dtBlob:
            return Bytes;
        case dtBCD:
        case dtFMTBCD:
            return Decimal;
        case dtPgNumeric:
        case dtPgNumericUnconstrained:
            return Numeric;
        case dtPgInterval:
            return Interval;
        case dtPgPoint:
        case dtPgLSeg:
        case dtPgBox:
        case dtPgPath:
        case dtPgPolygon:
        case dtPgCircle:
        case dtPgLine:
            return Shape;
        case dtHalfVector:
        case dtVector:
        case dtSparseVector:
            return Vector;
        case dtPgArray:
            return Array;
        case dtObject:
            return Row;
        case dtPgGeometry:
            return Geometry;
        default:
            return Other;
    }
}

bool IsCompatibleDataType(TDataType parameter, TDataType field) {
    const bool isMemo = parameter == dtMemo || parameter == dtWideMemo, isShortText = field == dtString || field == dtWideString;
    if (parameter == dtBlob || isMemo) return (field >= dtBlob && field <= dtWideMemo) || (isMemo && isShortText);
    const auto family = FamilyOf(parameter);
    const bool hasOwnForm = family == PgFamily::ServerMoment || family >= PgFamily::Numeric || parameter >= dtPythonTime;
    return parameter == field || !hasOwnForm;
}
