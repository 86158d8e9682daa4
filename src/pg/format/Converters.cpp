#include "pg/format/Converters.h"

#include <utility>

#include "data/RecordStorage.h"
#include "data/convert/ConvertNumber.h"
#include "data/convert/DataConverters.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Sync.h"

using enum TConvertStatus;

namespace {

TPgNumeric NumericOf(const TValueConvertInfo& info) {
    TPgNumeric value;
    value.ReadWire(static_cast<const Cell*>(info.Source)->Text());
    return value;
}

template <TDataType To> TConvertStatus FromNumeric(TValueConvertInfo& info) {
    const auto value = NumericOf(info);
    try {
        if constexpr (To == dtInt64) {
            const bool isWhole = std::ssize(value.Digits) <= value.Weight + 1;
            return StoreInteger<To>(info, value.TruncateToInt64(), isWhole ? csSuccess : csFractionTruncated);
        } else if constexpr (To == dtBoolean) {
            return Store<To>(info, value.IsFinite() && value.Digits.empty() ? 0 : -1);
        } else if constexpr (IsFloatType(To)) {
            return StoreNumber<To>(info, value.GetAsFloat());
        } else {
            return StoreNumber<To>(info, value.GetAsBCD());
        }
    } catch (const EConvertError&) {
        return csValueOutOfRange;
    }
}

template <int... Types> void AddNumeric(TConverterManager& manager, std::integer_sequence<int, Types...>) {
    const auto add = [&]<TDataType To> {
        if constexpr (!IsMomentType(To)) manager.AddOnDemandConverter({dtPgNumeric, To, FromNumeric<To>});
    };
    (add.template operator()<TDataType{Types + dtInt8}>(), ...);
}

TConverterManager MakeConverters() {
    TConverterManager manager;
    for (const auto& converter : GetDataConverters()) manager.AddOnDemandConverter(converter);
    AddNumeric(manager, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
    return manager;
}

}  // namespace

const TConverterManager& GetPgConverters() {
    static std::atomic<const TConverterManager*> converters;
    return MakeOnce(converters, [] { return std::make_unique<const TConverterManager>(MakeConverters()); });
}
