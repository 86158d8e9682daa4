#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/EnumSet.h"
#include "runtime/Variant.h"

// How a key is compared with the values of a field.
enum class TCompareOption : std::uint8_t {
    coCaseInsensitive,
    coPartialKey,       // with the start of the value only
    coPartialCompare,   // equal when it occurs anywhere in the value
    coOrdinalCompare,   // by the bytes instead of the user's language
    coInvertNullOrder,  // null comes last; only for CompareRecordFields
};
using TCompareOptions = EnumSet<TCompareOption>;

// The days up to that time. Before day 0 the fractions of a DateTime count forward, too.
double TimeOf(DateTime value);

// All these functions return -1, 0 or 1.
template <class T> int Order(const T& a, const T& b) { return (a > b) - (a < b); }

// With the two partial options, 1 also means that the key is not there.
int CompareStrings(std::string_view key, std::string_view value, TCompareOptions options);
int CompareBinary(std::string_view key, std::string_view value, TCompareOptions options);

// To the millisecond, which day counts do not hit exactly.
int CompareDateTimes(DateTime a, DateTime b);

// Numbers by value, texts under the options, bytes by their length first. Other kinds that differ come in the order of VarType.
int CompareVariants(const Variant& a, const Variant& b, TCompareOptions options);

// Equality as the properties and fields of a program see it: a text equals the same text of either width, null only null, and the
// empty text only the empty text.
bool VarEqual(const Variant& a, const Variant& b);
