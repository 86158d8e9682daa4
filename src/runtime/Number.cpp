/*
 * Converts numbers between text, binary types, the fixed-point Currency and packed TBcd decimals.
 * The TryParse functions return nothing for text they cannot read, and the Parse functions build
 * on them and throw instead. Integers and floats pass through NumberText and TakeMinus, so blanks,
 * length and sign are treated alike. FloatToText takes its digits from std::to_chars and leaves
 * their layout to WriteDigits. The TBcd functions read stored digits through Decimal, by their
 * weight, so values with different numbers of places line up.
 */
#include "runtime/Number.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <limits>

#include "runtime/Text.h"

namespace {

constexpr std::size_t MaxNumberLength = 255;

// The one place that decides what surrounds a number: blanks go, an over-long text is left without any characters.
std::string_view NumberText(std::string_view text) {
    text = Trim(text);
    return text.size() <= MaxNumberLength ? text : std::string_view();
}

// A NUL ends a number like the end of its text.
bool IsEnd(const char* at, const char* end) { return at == end || *at == '\0'; }

// Takes a sign from the front; true when it was "-".
bool TakeMinus(std::string_view& text) {
    if (text.empty() || (text[0] != '+' && text[0] != '-')) return false;
    const bool isMinus = text[0] == '-';
    text.remove_prefix(1);
    return isMinus;
}

// Takes a radix prefix from the front: &17 is 15 and %101 is 5. A leading zero alone is no prefix,
// so 017 stays decimal.
int TakeRadix(std::string_view& text) {
    if (text.empty() || (text[0] >= '1' && text[0] <= '9')) return 10;
    constexpr std::pair<std::string_view, int> Prefixes[] = {{"$", 16},  {"x", 16}, {"X", 16}, {"0x", 16},
                                                             {"0X", 16}, {"&", 8},  {"%", 2}};
    for (const auto& [prefix, radix] : Prefixes) {
        if (!text.starts_with(prefix)) continue;
        text.remove_prefix(prefix.size());
        return radix;
    }
    return 10;
}

struct Integer {
    bool IsNegative;
    int Radix;
    std::uint64_t Magnitude;
};

std::optional<Integer> ReadInteger(std::string_view text) {
    text = NumberText(text);
    // Braces evaluate from left to right, so the sign is gone before the prefix is looked for:
    // -$10 is -16.
    Integer number{TakeMinus(text), TakeRadix(text), 0};
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number.Magnitude, number.Radix);
    // from_chars reads no sign into an unsigned value, so a second one fails here, as do a bare
    // prefix and a number of more than 64 bits.
    if (error != std::errc() || !IsEnd(stop, end)) return std::nullopt;
    return number;
}

// What a number beyond the range of T becomes. The text is a valid float; only its size is in question.
template <std::floating_point T> T OutOfRangeValue(std::string_view text) {
    const std::size_t mantissaEnd = std::min(text.find_first_of("eE"), text.size());
    const std::string_view mantissa = text.substr(0, mantissaEnd);
    const std::size_t firstDigit = mantissa.find_first_not_of("0.");
    if (firstDigit == std::string_view::npos) return 0;

    long exponent = 0;
    if (mantissaEnd < text.size()) {
        std::string_view digits = text.substr(mantissaEnd + 1);
        const bool isNegative = TakeMinus(digits);
        // An exponent that does not fit is replaced by a huge one, halved so that adding the
        // point's position cannot overflow.
        if (std::from_chars(digits.data(), digits.data() + digits.size(), exponent).ec != std::errc()) exponent = LONG_MAX / 2;
        if (isNegative) exponent = -exponent;
    }
    const std::size_t point = std::min(mantissa.find('.'), mantissa.size());
    // Moves the exponent to the first digit that is not zero: 123e400 gives 400 + 3 - 0 = 403.
    // Only its sign matters, since the number is known to be either too large or too small.
    exponent += static_cast<long>(point) - static_cast<long>(firstDigit);
    return exponent > 0 ? std::numeric_limits<T>::infinity() : 0;
}

// Writes the number d.ddd * 10^exponent, given by its digits, and returns the end.
char* WriteDigits(char* to, const char* first, const char* last, int exponent) {
    if (exponent < -5 || exponent > 14) {
        *to++ = *first++;
        if (first < last) *to++ = '.';
        to = std::copy(first, last, to);
        *to++ = 'E';
        return std::to_chars(to, to + 8, exponent).ptr;
    }
    if (exponent < 0) {
        *to++ = '0';
        *to++ = '.';
        // Digits 15 with exponent -3 get two zeros behind the point: 0.0015.
        return std::copy(first, last, std::fill_n(to, -exponent - 1, '0'));
    }
    const auto count = last - first;
    const auto whole = exponent + 1;
    // When all digits stand before the point, zeros fill up the rest: 15 with exponent 3 becomes
    // 1500. Otherwise they are split, as 1234 with exponent 1 into 12.34.
    if (count <= whole) return std::fill_n(std::copy(first, last, to), whole - count, '0');
    to = std::copy_n(first, whole, to);
    *to++ = '.';
    return std::copy(first + whole, last, to);
}

}  // namespace

std::optional<std::int64_t> TryParseInt64(std::string_view text) {
    const std::optional<Integer> number = ReadInteger(text);
    if (!number) return std::nullopt;
    // A negative number may be one larger, as the lowest value is -9223372036854775808.
    const std::uint64_t limit = static_cast<std::uint64_t>(INT64_MAX) + number->IsNegative;
    // In other radixes the digits give the bits, so $FFFFFFFFFFFFFFFF is -1.
    if (number->Radix == 10 && number->Magnitude > limit) return std::nullopt;
    // Negated as unsigned, where the lowest value does not overflow.
    return static_cast<std::int64_t>(number->IsNegative ? 0 - number->Magnitude : number->Magnitude);
}

std::optional<std::uint64_t> TryParseUInt64(std::string_view text) {
    const std::optional<Integer> number = ReadInteger(text);
    if (!number || number->IsNegative) return std::nullopt;
    return number->Magnitude;
}

template <std::floating_point T> std::optional<T> TryParseFloat(std::string_view text) {
    text = NumberText(text);
    const bool isNegative = TakeMinus(text);
    // from_chars would also take a second sign, "inf" and "nan".
    if (text.empty() || (!IsDigit(text[0]) && text[0] != '.')) return std::nullopt;

    T value = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, value);
    if (error == std::errc::invalid_argument || !IsEnd(stop, end)) return std::nullopt;
    // from_chars leaves value alone here and does not tell too large from too small, so the text
    // itself decides.
    if (error == std::errc::result_out_of_range) value = OutOfRangeValue<T>(text.substr(0, stop - text.data()));
    return isNegative ? -value : value;
}
template std::optional<float> TryParseFloat<float>(std::string_view);
template std::optional<double> TryParseFloat<double>(std::string_view);
template std::optional<long double> TryParseFloat<long double>(std::string_view);

std::optional<bool> TryParseBool(std::string_view text) {
    text = Trim(text);
    if (EqualsNoCase(text, "True")) return true;
    if (EqualsNoCase(text, "False")) return false;
    const std::optional<double> number = TryParseDouble(text);
    if (!number) return std::nullopt;
    return *number != 0;
}

void RaiseInvalid(std::string_view text, std::string_view problem) {
    throw EConvertError(std::string("\"").append(text).append("\" ").append(problem));
}

std::int32_t ParseInt32(std::string_view text) { return NarrowTo<std::int32_t>(ParseInt64(text)); }

std::int64_t ParseInt64(std::string_view text) {
    if (const auto value = TryParseInt64(text)) return *value;
    RaiseInvalid(text, "is an invalid integer");
}

double ParseDouble(std::string_view text) {
    if (const auto value = TryParseDouble(text)) return *value;
    RaiseInvalid(text, "is an invalid float");
}

bool ParseBool(std::string_view text) {
    if (const auto value = TryParseBool(text)) return *value;
    RaiseInvalid(text, "is not a valid boolean.");
}

template <std::floating_point T> std::string FloatToText(T value, int digits) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";

    using Limits = std::numeric_limits<T>;
    char text[48];  // d.ddde-xxxx with at most max_digits10 digits
    const T size = std::fabs(value);
    auto written = std::to_chars(text, std::end(text), size, std::chars_format::scientific);
    char* exponentAt = std::find(text, written.ptr, 'e');
    // The fewest digits that read back equal are also the rounded ones, as long as T can hold every number of that length.
    const bool isRounded = exponentAt - text <= digits + 1 && digits <= Limits::digits10 && size >= Limits::min();
    if (digits > 0 && !isRounded) {
        const int precision = std::min(digits, Limits::max_digits10) - 1;
        written = std::to_chars(text, std::end(text), size, std::chars_format::scientific, precision);
        exponentAt = std::find(text, written.ptr, 'e');
    }
    int exponent = 0;
    // from_chars takes a minus but no plus, so a plus is stepped over.
    std::from_chars(exponentAt + (exponentAt[1] == '+' ? 2 : 1), written.ptr, exponent);

    // The digits without the point and without zeros at the end.
    char* first = text;
    // Copies the first digit over the point, so that the digits lie side by side: 1.5 becomes 115,
    // read from its second character.
    if (text[1] == '.') *++first = text[0];
    char* last = exponentAt;
    while (last - first > 1 && last[-1] == '0') --last;

    char result[48] = "-";
    // The first digit overwrites the minus unless the sign bit is set; negative zero therefore
    // gives -0.
    char* const unsignedPart = result + std::signbit(value);
    return std::string(result, WriteDigits(unsignedPart, first, last, exponent));
}
template std::string FloatToText<float>(float, int);
template std::string FloatToText<double>(double, int);
template std::string FloatToText<long double>(long double, int);

void RaiseOutOfRange() { throw ERangeError("Value is out of range"); }

std::int64_t RoundToInt64(long double value) {
    const long double rounded = std::rint(value);
    // The test is negated so that NaN raises too. 2^63 itself is excluded, for the largest value
    // is one less.
    if (!(rounded >= -0x1p63L && rounded < 0x1p63L)) RaiseOutOfRange();
    return static_cast<std::int64_t>(rounded);
}

// Units are ten-thousandths: 1.23456 becomes 12345.6 and then 12346 units.
Currency ToCurrency(long double value) { return {RoundToInt64(value * 10000)}; }

std::string CurrencyToText(Currency value) {
    const bool isNegative = value.Units < 0;
    const std::uint64_t units = isNegative ? 0 - static_cast<std::uint64_t>(value.Units) : value.Units;
    std::string text = std::to_string(units / 10000);
    if (isNegative) text.insert(0, 1, '-');
    if (const std::uint64_t fraction = units % 10000; fraction != 0) {
        // Adding 10000 keeps the zeros in front: a fraction of 500 gives 10500, without its first
        // character 0500, and in the end .05.
        text.append(1, '.').append(std::to_string(10000 + fraction), 1);
        text.erase(text.find_last_not_of('0') + 1);
    }
    return text;
}

namespace {

constexpr int MaxDigits = 64;
constexpr int MaxPlaces = 63;  // what six bits hold

// A packed decimal whose digits are found by their weight: 0 are the ones, -1 the tenths.
class Decimal {
public:
    explicit Decimal(const TBcd& value)
        : value_(value),
          precision_(std::min<int>(value.Precision, MaxDigits)),
          places_(std::min(value.SignSpecialPlaces & MaxPlaces, precision_)) {}

    // The weights of all digits lie in Lowest() <= weight < End().
    int Lowest() const { return -places_; }
    int End() const { return precision_ - places_; }

    int Digit(int weight) const {
        // Digits that are not stored read as zero, which lets CompareBcd run over two values of
        // unlike size.
        if (weight < Lowest() || weight >= End()) return 0;
        // The highest digit comes first, two to a byte, upper half first. For 123.45, End() is 3,
        // so weight 0 has index 2: the upper half of byte 1, a 3.
        const int index = End() - 1 - weight;
        return index % 2 == 0 ? value_.Fraction[index / 2] >> 4 : value_.Fraction[index / 2] & 15;
    }

    // The same without zeros at either end; zero has Lowest() == End().
    std::pair<int, int> Significant() const {
        int lowest = Lowest(), end = End();
        while (lowest < end && Digit(lowest) == 0) ++lowest;
        while (end > lowest && Digit(end - 1) == 0) --end;
        return {lowest, end};
    }

    bool IsNegative() const { return (value_.SignSpecialPlaces & 0x80) != 0; }

private:
    const TBcd& value_;
    int precision_;
    int places_;
};

// Ors the digit in, so its place must still be zero.
void SetDigit(TBcd& value, int index, int digit) { value.Fraction[index / 2] |= index % 2 == 0 ? digit << 4 : digit; }

}  // namespace

bool TryTextToBcd(std::string_view text, TBcd& out) {
    text = Trim(text).substr(0, MaxNumberLength);
    text = text.substr(0, text.find('\0'));
    const bool isNegative = TakeMinus(text);

    // The written digits from the first that is not zero, and how many of them stand behind the point.
    std::string digits;
    int places = 0;
    bool hasDigits = false, hasPoint = false;
    for (; !text.empty() && (IsDigit(text[0]) || (text[0] == '.' && !hasPoint)); text.remove_prefix(1)) {
        if (text[0] == '.') {
            hasPoint = true;
            continue;
        }
        hasDigits = true;
        places += hasPoint;
        // Leading zeros are dropped but still counted in places: 0.05 leaves the digit 5 and
        // places 2.
        if (text[0] != '0' || !digits.empty()) digits += text[0];
    }
    if (!hasDigits) return false;
    if (!text.empty()) {
        if (text[0] != 'e' && text[0] != 'E') return false;
        text.remove_prefix(1);
        const bool isNegativeExponent = TakeMinus(text);
        const auto exponent = TryParseDecimal<std::uint16_t>(text);
        if (!exponent) return false;
        // The exponent moves the point: 1.5e3 has digits 15 and places 1 - 3 = -2, so two zeros
        // are appended below and give 1500.
        places += isNegativeExponent ? *exponent : -*exponent;
    }

    // Zero stays zero under any exponent, so its places are only brought into range.
    if (digits.empty()) places = std::clamp(places, 0, MaxPlaces);
    // More than 64 zeros behind a digit cannot fit, so appending them is not even tried.
    if (places < -MaxDigits) return false;
    if (places < 0) digits.append(-places, '0');
    places = std::max(places, 0);
    // Zeros at the end may go to make room, other digits may not.
    while (places > 0 && (places > MaxPlaces || digits.size() > MaxDigits) && digits.ends_with('0')) {
        digits.pop_back();
        --places;
    }
    if (places > MaxPlaces || digits.size() > MaxDigits) return false;

    const int count = static_cast<int>(digits.size());
    // At least places, so that the zeros behind the point have room: 0.05 has one digit but
    // precision 2, and the 5 goes to index 1.
    const int precision = std::max({count, places, 1});
    out = TBcd{static_cast<std::uint8_t>(precision), static_cast<std::uint8_t>((isNegative ? 0x80 : 0) | places), {}};
    for (int i = 0; i < count; ++i) SetDigit(out, precision - count + i, digits[i] - '0');
    return true;
}

std::string BcdToText(const TBcd& value) {
    const Decimal decimal(value);
    const auto [lowest, end] = decimal.Significant();
    if (lowest == end) return "0";
    std::string text;
    if (decimal.IsNegative()) text += '-';
    // The range takes in weight 0 even where no significant digit is there, so 0.05 gets its 0
    // before the point and 100 its zeros at the end.
    for (int weight = std::max(end, 1) - 1; weight >= std::min(lowest, 0); --weight) {
        if (weight == -1) text += '.';
        text += static_cast<char>('0' + decimal.Digit(weight));
    }
    return text;
}

int CompareBcd(const TBcd& a, const TBcd& b) {
    const Decimal decimalA(a), decimalB(b);
    // A digit takes the sign of its number, so -5 is below 3 at their first digit, and zeros of
    // either sign are equal.
    const auto signedDigit = [](const Decimal& decimal, int weight) {
        return decimal.IsNegative() ? -decimal.Digit(weight) : decimal.Digit(weight);
    };
    // The highest digit that differs decides; with unlike signs it is the highest that is not zero.
    for (int weight = std::max(decimalA.End(), decimalB.End()) - 1; weight >= std::min(decimalA.Lowest(), decimalB.Lowest());
         --weight) {
        const int difference = signedDigit(decimalA, weight) - signedDigit(decimalB, weight);
        if (difference != 0) return difference < 0 ? -1 : 1;
    }
    return 0;
}

int BcdSignificantDigits(const TBcd& value) {
    const auto [lowest, end] = Decimal(value).Significant();
    return end - lowest;
}

int BcdFractionDigits(const TBcd& value) {
    const auto [lowest, end] = Decimal(value).Significant();
    // Negative weights are behind the point: 1.50 has its lowest significant digit at -1, so the
    // result is 1. For 1200 that weight is 2 and the result 0.
    return lowest == end ? 0 : std::max(-lowest, 0);
}

bool BcdIsInteger(const TBcd& value) { return BcdFractionDigits(value) == 0; }

// Fits a value into precision digits, places of them behind the point, and cuts without rounding:
// 123.45 with 4 and 1 gives 123.4 and false. A precision above 64 also returns false, but leaves
// out untouched.
bool NormalizeBcd(const TBcd& in, TBcd& out, int precision, int places) {
    if (precision > MaxDigits) return false;
    places = std::clamp(places, 0, MaxPlaces);
    const Decimal decimal(in);
    // Room for the zeros behind the point too, when fewer digits than places are kept.
    const int newPrecision = std::max(precision, places);
    TBcd result{static_cast<std::uint8_t>(newPrecision), static_cast<std::uint8_t>((in.SignSpecialPlaces & 0x80) | places), {}};
    bool isExact = true;
    for (int weight = decimal.Lowest(); weight < decimal.End(); ++weight) {
        const int digit = decimal.Digit(weight);
        if (digit == 0) continue;
        if (weight >= -places && weight < precision - places) {
            SetDigit(result, newPrecision - places - 1 - weight, digit);
        } else {
            isExact = false;
        }
    }
    // Written last, as decimal reads from in until here, and in may be the same object as out.
    out = result;
    return isExact;
}
