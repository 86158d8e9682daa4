#include "pg/format/OwnTypes.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Ref.h"

namespace {

struct Kinship {
    std::uint32_t Own;
    std::uint32_t Inferred;
};

// A value of the first type is the same as the second one, or is refused by it.
constexpr Kinship Kin[] = {
    {oidInt4, oidInt8},
    {oidFloat8, oidNumeric},
    {oidNumeric, oidFloat4},
    {oidNumeric, oidFloat8},
    {oidNumeric, oidMoney},
    {oidBytea, oidUuid},
    {oidDate, oidTimeStamp},
    {oidDate, oidTimeStampTZ},
    {oidTime, oidTimeTZ},
    {oidTimeStamp, oidTimeStampTZ},
    {oidTimeStampTZ, oidTimeStamp},
    {oidTimeTZ, oidTime},
    {oidTime, oidInterval},
};

std::uint32_t TypeOfMoment(const Moment& moment) {
    if (!moment.HasDate) return moment.Zone ? oidTimeTZ : oidTime;
    if (!moment.HasTime) return oidDate;
    return moment.Zone ? oidTimeStampTZ : oidTimeStamp;
}

// Whether a value of this type is the same value as the inferred one.
bool IsSame(std::uint32_t own, std::uint32_t inferred, const Variant& value) {
    if (inferred == oidOid && value.IsWhole()) return std::in_range<std::uint32_t>(value.ToInt64());
    if (own == oidFloat8 && std::isinf(value.ToDouble())) return inferred == oidFloat4;  // not every server has it as a numeric
    if (own == oidFloat8 && inferred == oidFloat4) return !(std::fabs(value.ToDouble()) > std::numeric_limits<float>::max());
    const auto isKin = [&](const Kinship& kin) { return kin.Own == own && kin.Inferred == inferred; };
    return own == inferred || std::ranges::any_of(Kin, isKin);
}

}  // namespace

std::uint32_t GetConstantType(const Variant& value) {
    if (value.IsNull() || value.IsText()) return 0;
    if (value.Get<bool>()) return oidBool;
    if (value.Get<Bytes>()) return oidBytea;
    if (value.Get<double>() || value.Get<float>()) return oidFloat8;
    if (value.Get<std::uint64_t>()) return oidNumeric;
    if (value.IsWhole()) return std::in_range<std::int32_t>(value.ToInt64()) ? oidInt4 : oidInt8;
    if (value.Type() == VarType::Currency || value.Type() == VarType::Bcd) return oidNumeric;
    if (const auto moment = FindMoment(value, 0)) return TypeOfMoment(*moment);
    const auto* object = value.Get<Ref<TSharedObject>>();
    if (!object) return 0;
    return dynamic_cast<const TPgNumeric*>(object->Get()) ? std::uint32_t{oidNumeric} : FindObjectType(**object);
}

std::uint32_t GetOwnType(std::uint32_t inferredType, const Variant& value) {
    const auto own = GetConstantType(value);
    if (own == 0 || own == inferredType) return 0;
    if (inferredType == 0) return IsAlwaysItself(own) ? own : 0;
    // What only the program knows may take bytes as they are.
    if (own == oidBytea && inferredType != oidUnknown && !FindBuiltInType(inferredType)) return 0;
    if (IsSame(own, inferredType, value)) return 0;
    if (inferredType == oidDate && own == oidTimeStampTZ) return oidTimeStamp;  // its clock decides
    const auto item = FindItemType(inferredType);
    return item != 0 && IsSame(own, item, value) ? item : own;
}
