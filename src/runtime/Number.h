#pragma once

#include <array>
#include <charconv>
#include <compare>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "runtime/Error.h"

// Texts typed by people or sent as values. Blanks around are ignored, 256 characters or more are no number, a NUL ends it.
// "." is the decimal separator everywhere, whatever the locale.

// Integers: sign, then decimal, or "$ x X 0x 0X" hex, "&" octal, "%" binary; a prefixed number may be any 64-bit pattern.
std::optional<std::int64_t> TryParseInt64(std::string_view text);    // "$FFFFFFFFFFFFFFFF" is -1
std::optional<std::uint64_t> TryParseUInt64(std::string_view text);  // no "-"
// Floats: sign, digits with at most one ".", exponent. No thousands, no hex, no words: inf and nan are refused.
// Beyond the range of T an infinity; too small 0. T is float, double or long double.
template <std::floating_point T> std::optional<T> TryParseFloat(std::string_view text);
inline std::optional<double> TryParseDouble(std::string_view text) { return TryParseFloat<double>(text); }
// "True", "False" in any case, or a number: 0 is false. Not "yes", not "t".
std::optional<bool> TryParseBool(std::string_view text);

// These raise EConvertError for other texts: "abc" is an invalid integer / an invalid float / not a valid boolean.
std::int32_t ParseInt32(std::string_view text);
std::int64_t ParseInt64(std::string_view text);
double ParseDouble(std::string_view text);
bool ParseBool(std::string_view text);
[[noreturn]] void RaiseInvalid(std::string_view text, std::string_view problem);  // the same for other readers

// Numbers inside protocols (Content-Length, command tags, versions): the whole text, decimal digits, "-" only for signed T.
template <std::integral T> std::optional<T> TryParseDecimal(std::string_view text) {
    T value{};
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc() || stop != end) return std::nullopt;
    return value;
}

// The one text form of floats: plain from 0.00001 up to 15 digits before the point, else 1E15, 1.5E-6; no trailing zeros.
// digits 0: the fewest that read back equal, for everything sent to the server.
// NaN, Infinity and -Infinity are spelt as the server does.
template <std::floating_point T> std::string FloatToText(T value, int digits = std::is_same_v<T, float> ? 0 : 15);

// ERangeError instead of cut bits.
[[noreturn]] void RaiseOutOfRange();
template <std::integral To, std::integral From> To NarrowTo(From value) {
    if (!std::in_range<To>(value)) RaiseOutOfRange();
    return static_cast<To>(value);
}
// Halves to even; ERangeError beyond 64 bits and for NaN.
std::int64_t RoundToInt64(long double value);

// Money in units of 1/10000; also the form of dtBCD.
struct Currency {
    std::int64_t Units = 0;
    auto operator<=>(const Currency&) const = default;
};
Currency ToCurrency(long double value);      // halves to even; ERangeError
std::string CurrencyToText(Currency value);  // 1.2345, -0.5, 2

// The 34-byte packed decimal of dtFMTBCD: up to 64 digits, first digit in the high nibble.
// Its bytes may come from outside: a precision above 64 counts as 64, places above the precision as the precision.
struct TBcd {
    std::uint8_t Precision = 8;          // this default value is the zero decimal
    std::uint8_t SignSpecialPlaces = 2;  // bit 7 negative, bit 6 special, bits 0-5 digits after the point
    std::array<std::uint8_t, 32> Fraction{};
};
static_assert(sizeof(TBcd) == 34);
// Reads the first 255 characters; an exponent is allowed. Keeps the places as written: 1.230 has 3.
bool TryTextToBcd(std::string_view text, TBcd& out);
std::string BcdToText(const TBcd& value);      // no leading or trailing zeros; 0 is "0"
int CompareBcd(const TBcd& a, const TBcd& b);  // by value: 1.20 equals 1.2
int BcdSignificantDigits(const TBcd& value);   // first to last non-zero digit: 1000 has 1, 0 has 0
int BcdFractionDigits(const TBcd& value);      // up to the last non-zero one
bool BcdIsInteger(const TBcd& value);
// Cuts, never rounds; false when a cut digit was not zero.
bool NormalizeBcd(const TBcd& in, TBcd& out, int precision, int places);
