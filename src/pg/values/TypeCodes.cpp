#include "pg/values/TypeCodes.h"

#include <algorithm>
#include <iterator>

#include "runtime/Number.h"

namespace {

// Sorted by OID.
constexpr PgBuiltInType BuiltInTypes[] = {
    {oidBool, dtBoolean, 505},
    {oidBytea, dtBlob, 506},
    {oidChar, dtPgChar, 0},
    {oidName, dtPgName, 508},
    {oidInt8, dtInt64, 501},
    {oidInt2, dtInt16, 515},
    {oidInt4, dtInt32, 511},
    {oidText, dtMemo, 517},
    {oidOid, dtPgOid, 511},
    {oidPoint, dtPgPoint, 562},
    {oidLSeg, dtPgLSeg, 559},
    {oidPath, dtPgPath, 561},
    {oidBox, dtPgBox, 553},
    {oidPolygon, dtPgPolygon, 563},
    {oidLine, dtPgLine, 558},
    {oidCidr, dtUnknown, 554},
    {oidFloat4, dtPgSingle, 514},
    {oidFloat8, dtFloat, 510},
    {oidCircle, dtPgCircle, 555},
    {oidMoney, dtCurrency, 512},
    {oidBpChar, dtFixedChar, 507},
    {oidVarChar, dtString, 508},
    {oidDate, dtPgDate, 509},
    {oidTime, dtPgTime, 518},
    {oidTimeStamp, dtPgTimeStamp, 520},
    {oidTimeStampTZ, dtPgTimeStampTZ, 521},
    {oidInterval, dtPgInterval, 557},
    {oidTimeTZ, dtPgTimeTZ, 519},
    {oidBit, dtPgBit, 551},
    {oidVarBit, dtPgVarBit, 552},
    {oidNumeric, dtPgNumeric, 513},
    {oidRefCursor, dtCursor, 0},
    {oidVoid, dtPgVoid, 0},
    {oidUuid, dtGuid, 523},
    {oidJsonb, dtPgJsonb, 568},
};
static_assert(std::ranges::is_sorted(BuiltInTypes, {}, &PgBuiltInType::Oid));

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

int GetDatabaseType(std::uint32_t oid) {
    const PgBuiltInType* type = FindBuiltInType(oid);
    return type ? type->DatabaseType : 0;
}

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
