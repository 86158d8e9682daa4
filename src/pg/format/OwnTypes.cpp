#include "pg/format/OwnTypes.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Ref.h"
#include "runtime/Text.h"

namespace {

// A value of the first type is meant as the second one, or is refused by it.
using Kinship = std::pair<std::uint32_t, std::uint32_t>;
constexpr Kinship Kin[] = {{oidFloat8, oidNumeric}, {oidBytea, oidUuid}};
// Beside a column some are rounded, or have our local time as their zone.
constexpr Kinship KinOfColumns[] = {
    {oidInt4, oidInt8},     {oidFloat8, oidFloat4},         {oidNumeric, oidFloat4},        {oidNumeric, oidFloat8},
    {oidNumeric, oidMoney}, {oidDate, oidTimeStamp},        {oidDate, oidTimeStampTZ},      {oidTime, oidTimeTZ},
    {oidTimeTZ, oidTime},   {oidTimeStamp, oidTimeStampTZ}, {oidTimeStampTZ, oidTimeStamp}, {oidTime, oidInterval},
};

std::uint32_t TypeOfMoment(const Moment& moment) {
    if (!moment.HasDate) return moment.Zone ? oidTimeTZ : oidTime;
    if (!moment.HasTime) return oidDate;
    return moment.Zone ? oidTimeStampTZ : oidTimeStamp;
}

// Whether a value of this kind is the same value as the inferred type.
bool IsSame(std::uint32_t kind, std::uint32_t inferred, bool isCompared) {
    const Kinship kinship(kind, inferred);
    return TypeOfKind(kind) == inferred || std::ranges::count(Kin, kinship) > 0 ||
           (isCompared && std::ranges::count(KinOfColumns, kinship) > 0);
}

}  // namespace

std::uint32_t GetKind(const Variant& value) {
    if (value.IsNull() || value.IsText()) return 0;
    if (value.Get<bool>()) return oidBool;
    if (value.Get<Bytes>()) return oidBytea;
    if (value.Get<double>() || value.Get<float>()) {
        return std::fabs(value.ToDouble()) > std::numeric_limits<float>::max() ? LargeFloat : std::uint32_t{oidFloat8};
    }
    if (value.Get<std::uint64_t>()) return oidNumeric;
    if (value.IsWhole()) return std::in_range<std::int32_t>(value.ToInt64()) ? oidInt4 : oidInt8;
    if (value.Type() == VarType::Currency || value.Type() == VarType::Bcd) return oidNumeric;
    if (const auto moment = FindMoment(value, 0)) return TypeOfMoment(*moment);
    if (value.Get<TPgNumeric>()) return oidNumeric;
    const auto* object = value.Get<TSharedObject>();
    return object ? FindObjectType(*object) : 0;
}

std::uint32_t GetKindOfText(std::string_view text) {
    if (TryParseDecimal<std::int64_t>(text)) return OfText | oidInt8;
    std::string form(text);
    std::ranges::replace_if(form, IsDigit, '0');
    return form == "0000-00-00" ? OfText | oidDate : 0;
}

std::uint32_t GetOwnType(std::uint32_t inferredType, std::uint32_t kind, bool isCompared) {
    if (kind == 0 || IsSame(kind, inferredType, isCompared)) return 0;
    // What only the program knows may take bytes as they are.
    if (kind == oidBytea && !FindBuiltInType(inferredType)) return 0;
    if (inferredType == oidDate && kind == oidTimeStampTZ) return oidTimeStamp;  // its clock decides
    const auto item = FindItemType(inferredType);
    return item != 0 && IsSame(kind, item, true) ? item : TypeOfKind(kind);
}
