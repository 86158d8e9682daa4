#include "pg/format/OwnTypes.h"

#include <cmath>
#include <limits>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Ref.h"

namespace {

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
    const auto type = object ? FindObjectType(*object) : 0;
    return type != 0 ? type : oidUnknown;  // such as an array, whose elements are written for the column
}

std::uint32_t GetKind(const Variant& value, MarkerPlace place) {
    const auto kind = GetKind(value);
    if (place == MarkerPlace::Stored && IsIntegerType(kind)) return oidInt8;  // the column says which integers it takes
    if (place != MarkerPlace::Compared || kind != oidFloat8) return kind;
    // No real is 1e39, and a numeric can be compared with any number.
    const double number = value.ToDouble();
    return std::isfinite(number) && std::fabs(number) > std::numeric_limits<float>::max() ? std::uint32_t{oidNumeric} : kind;
}

std::uint32_t GetOwnType(std::uint32_t kind, std::uint32_t inferred, std::uint32_t type, MarkerPlace place) {
    if (kind == oidUnknown) return 0;
    if (place == MarkerPlace::Elsewhere) return type == oidNumeric || type == oidFloat8 ? 0 : kind;
    // What has another type by the next run must not mean something else there: '20240203' is also a date, and money has few
    // digits.
    const auto* builtIn = FindBuiltInType(inferred);
    if (builtIn && builtIn->Kind == PgBuiltInType::Text) return inferred;
    if (type == oidMoney && IsNumberType(kind)) return place == MarkerPlace::Stored ? oidNumeric : oidMoney;
    if (place == MarkerPlace::Stored) return 0;
    if (type == oidDate && kind == oidTimeStampTZ) return oidTimeStamp;  // its own clock tells the day
    if (type == oidDate) return kind == oidDate ? 0 : kind;
    return IsNumberType(kind) && IsNumberType(type) && (kind != oidFloat8 || IsIntegerType(type)) ? kind : 0;
}
