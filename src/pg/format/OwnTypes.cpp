#include "pg/format/OwnTypes.h"

#include <algorithm>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Ref.h"

namespace {

// A column of the second type holds any value of the first one.
constexpr std::pair<std::uint32_t, std::uint32_t> Held[] = {
    {oidTime, oidTimeTZ},      {oidTimeTZ, oidTime},           {oidDate, oidTimeStamp},
    {oidDate, oidTimeStampTZ}, {oidTimeStamp, oidTimeStampTZ}, {oidTimeStampTZ, oidTimeStamp},
};

// What '5' and 'true' may be read as, but 5 and true never are.
constexpr std::uint32_t NoNumbers[] = {oidDate, oidTime, oidTimeTZ, oidTimeStamp, oidTimeStampTZ, oidInterval, oidBytea};

bool IsFraction(std::uint32_t type) { return IsNumberType(type) && !IsIntegerType(type); }

std::uint32_t TypeOfMoment(const Moment& moment) {
    if (!moment.HasDate) return moment.Zone ? oidTimeTZ : oidTime;
    if (!moment.HasTime) return oidDate;
    return moment.Zone ? oidTimeStampTZ : oidTimeStamp;
}

}  // namespace

std::uint32_t GetKind(const Variant& value) {
    if (value.IsNull() || value.IsText()) return 0;
    if (value.Get<bool>()) return oidBool;
    if (value.Get<Bytes>()) return oidBytea;
    if (value.Get<double>() || value.Get<float>()) return oidFloat8;
    if (value.Get<std::uint64_t>()) return oidNumeric;
    if (value.IsWhole()) return std::in_range<std::int32_t>(value.ToInt64()) ? oidInt4 : oidInt8;
    if (value.Type() == VarType::Currency || value.Type() == VarType::Bcd) return oidNumeric;
    if (const auto moment = FindMoment(value, 0)) return TypeOfMoment(*moment);
    if (value.Get<TPgNumeric>()) return oidNumeric;
    const auto* object = value.Get<TSharedObject>();
    return object ? FindObjectType(*object) : 0;
}

std::uint32_t GetOwnType(std::uint32_t kind, std::uint32_t type, MarkerPlace place) {
    if (!MayStandFor(kind, type)) return kind;
    if (kind == type || place == MarkerPlace::Stored || kind == oidBool) return 0;
    if (IsIntegerType(kind)) return place == MarkerPlace::Compared && IsNumberType(type) ? kind : 0;
    const auto* builtIn = FindBuiltInType(type);
    if (place == MarkerPlace::Compared && builtIn && builtIn->Kind == PgBuiltInType::Text) return 0;
    // A sum of floats has all digits, also with a real: that counts only beside the column.
    if (IsFraction(kind)) return IsFraction(type) && (type != oidFloat4 || place == MarkerPlace::Compared) ? 0 : kind;
    return std::ranges::count(Held, std::pair(kind, type)) > 0 ? 0 : kind;
}

bool MayStandFor(std::uint32_t kind, std::uint32_t type) {
    return !(IsNumberType(kind) || kind == oidBool) || std::ranges::find(NoNumbers, type) == std::end(NoNumbers);
}
