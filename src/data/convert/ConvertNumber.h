#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "data/DataTypes.h"
#include "data/convert/ConvertInfo.h"
#include "runtime/DateTime.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

// The numbers of DataConverters.cpp: how each storage type lies in memory, and how any number becomes one of them.
//
// A number that does not fit is reported, and stored only with errors ignored: then the nearest limit takes its place, or 0 when
// it is beyond 64 bits. Of several things that are lost the first is reported, of a text the worst.

constexpr bool IsIntegerType(TDataType type) { return type >= dtInt8 && type <= dtUInt64; }
constexpr bool IsFloatType(TDataType type) { return type >= dtSingle && type <= dtCurrency; }
constexpr bool IsMomentType(TDataType type) { return type >= dtDate && type <= dtSQLTimeStampOffset; }

// For a value that is none of the type.
constexpr TConvertStatus InvalidStatusOf(TDataType type) {
    if (type == dtBoolean) return csInvalidBooleanValue;
    if (type == dtGuid) return csInvalidGUIDValue;
    if (IsMomentType(type)) return csInvalidDateTimeValue;
    if (IsIntegerType(type)) return csInvalidIntegerValue;
    return type >= dtSingle && type <= dtFMTBCD ? csInvalidNumericValue : csInvalidDataMapping;
}

// What the values of dtInt8 to dtBoolean are in memory, type by type.
using StoredTypes = std::tuple<std::int8_t, std::int16_t, std::int32_t, std::int64_t, std::uint8_t, std::uint16_t, std::uint32_t,
                               std::uint64_t, float, double, long double, double, Currency, TBcd, std::int32_t, std::int32_t,
                               double, TSQLTimeStamp, TSQLTimeStampOffset, std::int16_t>;
template <TDataType Type> using Stored = std::tuple_element_t<Type - dtInt8, StoredTypes>;
// On x86 a long double is filled up behind its 10 bytes.
constexpr std::size_t ExtendedSize = std::numeric_limits<long double>::digits == 64 ? 10 : sizeof(long double);
template <TDataType Type> constexpr std::size_t StoredSize = Type == dtExtended ? ExtendedSize : sizeof(Stored<Type>);

template <TDataType Type> Stored<Type> LoadStored(const void* from) {
    Stored<Type> value{};
    std::memcpy(static_cast<void*>(&value), from, StoredSize<Type>);
    return value;
}
template <TDataType Type> TConvertStatus Store(TValueConvertInfo& info, const Stored<Type>& value) {
    std::memcpy(info.Dest, &value, StoredSize<Type>);
    return csSuccess;
}
template <TDataType Type> std::string_view ImageOf(const Stored<Type>& value) {
    return {reinterpret_cast<const char*>(&value), StoredSize<Type>};
}

// A refused value: stored in a changed form with errors ignored, else not at all.
template <TDataType Type> TConvertStatus Refuse(TValueConvertInfo& info, TConvertStatus status, const Stored<Type>& instead) {
    if (info.IgnoreConvertErrors) Store<Type>(info, instead);
    return status;
}

inline std::string NumberText(bool value) { return value ? "True" : "False"; }
template <std::integral T> std::string NumberText(T value) { return std::to_string(value); }
template <std::floating_point T> std::string NumberText(T value) { return FloatToText(value, 0); }
inline std::string NumberText(Currency value) { return CurrencyToText(value); }
inline std::string NumberText(const TBcd& value) { return BcdToText(value); }

template <class T> long double ToExtended(const T& value) {
    if constexpr (std::is_same_v<T, Currency>) {
        return static_cast<double>(value.Units) / 10000;
    } else if constexpr (std::is_same_v<T, TBcd>) {
        return TryParseFloat<long double>(BcdToText(value)).value_or(0);
    } else {
        return value;
    }
}

// Integers

// `status` is what was already lost on the way to the whole number.
template <TDataType Type, std::integral T>
TConvertStatus StoreInteger(TValueConvertInfo& info, T value, TConvertStatus status = csSuccess) {
    using Limits = std::numeric_limits<Stored<Type>>;
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    if (!std::in_range<Stored<Type>>(value)) {
        const auto first = status == csSuccess ? csValueOutOfRange : status;
        return Refuse<Type>(info, first, value < T{} ? Limits::min() : Limits::max());
    }
    Store<Type>(info, static_cast<Stored<Type>>(value));
    return status;
}

template <TDataType Type, std::floating_point T> TConvertStatus StoreInteger(TValueConvertInfo& info, T value) {
    constexpr bool isUnsigned64 = Type == dtUInt64;
    if (std::isnan(value)) return Refuse<Type>(info, csFractionTruncated, 0);
    using Whole = std::conditional_t<isUnsigned64, std::uint64_t, std::int64_t>;
    const long double number = value, low = isUnsigned64 ? 0 : -0x1p63L, end = isUnsigned64 ? 0x1p64L : 0x1p63L;
    if (!(number >= low && number < end)) return Refuse<Type>(info, csValueOutOfRange, 0);
    const bool isWhole = std::trunc(number) == number;
    return StoreInteger<Type>(info, static_cast<Whole>(number), isWhole ? csSuccess : csFractionTruncated);
}

template <TDataType Type> TConvertStatus StoreInteger(TValueConvertInfo& info, Currency value) {
    const bool isWhole = value.Units % 10000 == 0;
    return StoreInteger<Type>(info, value.Units / 10000, isWhole ? csSuccess : csFractionTruncated);
}

template <TDataType Type> TConvertStatus StoreInteger(TValueConvertInfo& info, std::string_view text) {
    if constexpr (Type == dtUInt64) {
        if (const auto value = TryParseUInt64(text)) return StoreInteger<Type>(info, *value);
    } else {
        if (const auto value = TryParseInt64(text)) return StoreInteger<Type>(info, *value);
    }
    const auto value = TryParseFloat<long double>(text);
    if (!value) return Refuse<Type>(info, csInvalidIntegerValue, 0);
    const auto status = StoreInteger<Type>(info, *value);
    const bool isCut = status == csFractionTruncated && info.IgnoreConvertErrors;
    return isCut ? std::max(status, StoreInteger<Type>(info, std::trunc(*value))) : status;
}

// Raises EConvertError for one of more than 64 bits.
template <TDataType Type> TConvertStatus StoreInteger(TValueConvertInfo& info, const TBcd& value) {
    TBcd whole;
    const bool isWhole = NormalizeBcd(value, whole, 64, 0);
    const auto text = BcdToText(whole);
    const auto status = isWhole ? csSuccess : csFractionTruncated;
    if (const auto number = TryParseUInt64(text)) return StoreInteger<Type>(info, *number, status);
    return StoreInteger<Type>(info, ParseInt64(text), status);
}

// Floats

constexpr long double MaxSingle = 3.4e38L;

template <TDataType Type, class T> TConvertStatus StoreFloat(TValueConvertInfo& info, const T& value) {
    using To = Stored<Type>;
    if constexpr (Type == dtSingle && std::floating_point<T>) {
        if (std::fabs(static_cast<long double>(value)) > MaxSingle) {
            return Refuse<Type>(info, csValueOutOfRange, static_cast<To>(value < 0 ? -MaxSingle : MaxSingle));
        }
    }
    return Store<Type>(info, static_cast<To>(ToExtended(value)));
}

template <TDataType Type> TConvertStatus StoreFloat(TValueConvertInfo& info, std::string_view text) {
    const auto value = TryParseFloat<std::conditional_t<Type == dtSingle, long double, Stored<Type>>>(text);
    if (!value) return Refuse<Type>(info, csInvalidNumericValue, 0);
    if (Type != dtSingle && std::isinf(*value)) {
        const auto limit = std::numeric_limits<Stored<Type>>::max();
        return Refuse<Type>(info, csValueOutOfRange, *value < 0 ? -limit : limit);
    }
    return StoreFloat<Type>(info, *value);
}

// Decimals. DestLen is the precision, DestScale the digits after the point; with neither there is no limit.

TConvertStatus StoreBcd(TValueConvertInfo& info, Currency value, TConvertStatus status = csSuccess);
TConvertStatus StoreBcd(TValueConvertInfo& info, const TBcd& value);
// `tolerance` is the part of a ten-thousandth that may be lost silently.
TConvertStatus StoreBcd(TValueConvertInfo& info, long double value, long double tolerance = 0);
TConvertStatus StoreFmtBcd(TValueConvertInfo& info, TBcd value);
TConvertStatus StoreFmtBcd(TValueConvertInfo& info, std::string_view text, TConvertStatus failure);

// Any number or number text, for the types that are not numbers in the strict sense too.
template <TDataType Type, class T> TConvertStatus StoreNumber(TValueConvertInfo& info, const T& value) {
    constexpr bool isText = std::is_same_v<T, std::string_view>;
    if constexpr (std::is_same_v<T, bool>) {
        return StoreNumber<Type>(info, int{value});
    } else if constexpr (IsIntegerType(Type)) {
        return StoreInteger<Type>(info, value);
    } else if constexpr (IsFloatType(Type)) {
        return StoreFloat<Type>(info, value);
    } else if constexpr (Type == dtBoolean && isText) {
        const auto flag = TryParseBool(value);
        return flag ? Store<Type>(info, *flag ? -1 : 0) : Refuse<Type>(info, csInvalidBooleanValue, 0);
    } else if constexpr (Type == dtBoolean) {
        if constexpr (std::is_same_v<T, Currency> || std::is_same_v<T, TBcd>) {
            // Of a decimal only the whole part counts.
            auto whole = std::int64_t{};
            TValueConvertInfo toWhole{.Dest = &whole, .IgnoreConvertErrors = true};
            const auto status = StoreInteger<dtInt64>(toWhole, value);
            const std::int16_t flag = whole != 0 ? -1 : 0;
            if (status == csFractionTruncated) return Refuse<Type>(info, status, flag);
            return Store<Type>(info, flag);
        } else {
            return Store<Type>(info, value != 0 ? -1 : 0);
        }
    } else if constexpr (Type == dtFMTBCD) {
        if constexpr (std::is_same_v<T, TBcd>) {
            return StoreFmtBcd(info, value);
        } else if constexpr (isText) {
            return StoreFmtBcd(info, value, csInvalidNumericValue);
        } else if constexpr (std::floating_point<T>) {
            return StoreFmtBcd(info, FloatToText(value), csValueOutOfRange);  // without its binary noise
        } else {
            return StoreFmtBcd(info, NumberText(value), csValueOutOfRange);
        }
    } else if constexpr (isText) {
        TBcd number;
        return TryTextToBcd(value, number) ? StoreBcd(info, number) : Refuse<dtBCD>(info, csInvalidNumericValue, Currency{});
    } else if constexpr (std::is_arithmetic_v<T>) {
        return StoreBcd(info, static_cast<long double>(value));
    } else {
        return StoreBcd(info, value);
    }
}
