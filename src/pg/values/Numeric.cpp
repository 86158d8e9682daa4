/*
 * Converts NUMERIC values between decimal text, the binary format, floats, integers and BCD, and
 * rounds and compares them. Text is the hub: floats, integers and BCD pass through GetAsString or
 * SetAsString, while ReadWire and WriteWire copy the groups directly. SetAsString and RoundTo end
 * in Normalize, but ReadWire keeps the layout it is given, so the other methods have to cope with
 * zero groups at either end. Comparisons work on trimmed views that copy no digits.
 */
#include "pg/values/Numeric.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <span>

#include "pg/values/TextScan.h"
#include "runtime/Error.h"

namespace {

constexpr int GroupSize = 4;               // decimal digits
constexpr std::int32_t MaxWeight = 32767;  // 131072 digits before the point
constexpr std::int32_t MaxScale = 16383;

[[noreturn]] void RaiseInvalidText(std::string_view text) {
    throw EConvertError("Invalid NUMERIC string: '" + std::string(text) + "'");
}
[[noreturn]] void RaiseInvalidValue() { throw EConvertError("Invalid numeric value"); }
[[noreturn]] void RaiseCannotConvert() { throw EConvertError("Cannot convert type"); }

std::int64_t ToInt64(std::string_view text) {
    const auto value = TryParseDecimal<std::int64_t>(text);
    if (!value) RaiseCannotConvert();
    return *value;
}

}  // namespace

// Leaves the null flag alone; that is up to the caller. With Positive, as Clear calls it, the
// result is a zero of scale 0.
void TPgNumeric::SetSpecial(SignCode sign) {
    Digits.clear();
    Weight = Scale = 0;
    Sign = sign;
}

// For finite values only: NaN and the infinities have no digits either, and the last step would
// turn them into zero. Zero groups in front go only until Weight is 0, so 0.05 stays {0, 500} with
// Weight 0, while {0, 12} with Weight 1 becomes {12} with Weight 0.
void TPgNumeric::Normalize() {
    const auto isZero = [](std::uint16_t group) { return group == 0; };
    const auto integerEnd = Digits.begin() + std::clamp<std::ptrdiff_t>(Weight, 0, std::ssize(Digits));
    const auto first = std::find_if_not(Digits.begin(), integerEnd, isZero);
    // Comes before the erase, which invalidates first.
    Weight -= static_cast<std::int32_t>(first - Digits.begin());
    Digits.erase(Digits.begin(), first);
    while (!Digits.empty() && Digits.back() == 0) Digits.pop_back();
    // So -0.4 rounded to scale 0 ends as 0 and not as -0.
    if (Digits.empty()) Weight = Sign = 0;
}

// Bounds the loop in GetAsString, and lets Weight and Scale fit the 16-bit fields of WriteWire.
void TPgNumeric::CheckRange() const {
    if (Weight > MaxWeight || Weight < -MaxWeight || Scale < 0 || Scale > MaxScale) RaiseInvalidValue();
}

// Pads the digits with zeros until the point falls between two groups, then cuts them into fours.
// "12345.6" has firstDigit 4 and weight 1, gets three zeros in front and three behind, and becomes
// 0001, 2345, 6000.
void TPgNumeric::SetAsString(std::string_view text) {
    SetIsNull(false);
    if (text == "NaN") return SetSpecial(NaN);
    if (text == "Infinity") return SetSpecial(PositiveInfinity);
    if (text == "-Infinity") return SetSpecial(NegativeInfinity);

    std::string_view rest = text;
    SkipAny(rest, " ");
    Sign = TakeMinus(rest) ? Negative : Positive;
    const auto whole = TakeWhile(rest, IsDigit), fraction = TakeMark(rest, '.') ? TakeWhile(rest, IsDigit) : "";
    // One side of the point may be empty, as in ".5" or "5.", but not both.
    if (whole.empty() && fraction.empty()) RaiseInvalidText(text);
    std::int64_t exponent = 0;
    if (TakeMark(rest, 'e') || TakeMark(rest, 'E')) {
        const auto start = rest;
        TakeMinus(rest);
        TakeWhile(rest, IsDigit);
        if (rest.size() == start.size()) RaiseInvalidText(text);
        exponent = ParseInt32(start.substr(0, start.size() - rest.size()));
    }
    if (rest.find_first_not_of(' ') != std::string_view::npos) RaiseInvalidText(text);

    const std::int64_t firstDigit = std::ssize(whole) - 1 + exponent;  // its power of ten
    // Rounds down, where a plain division would round towards zero: firstDigit -1 to -4 give
    // weight -1, and -5 gives -2.
    const std::int64_t weight = firstDigit >= 0 ? firstDigit / GroupSize : -((-firstDigit - 1) / GroupSize) - 1;
    // The exponent moves the point: "1.50e1" has scale 1, and "5e3" has 0 rather than -3.
    const std::int64_t scale = std::max<std::int64_t>(std::ssize(fraction) - exponent, 0);

    // These are 0 to 3 zeros, because weight is firstDigit / GroupSize rounded down.
    std::string digits(static_cast<std::size_t>((weight + 1) * GroupSize - (firstDigit + 1)), '0');
    digits.append(whole).append(fraction);
    digits.append((GroupSize - digits.size() % GroupSize) % GroupSize, '0');
    Digits.resize(digits.size() / GroupSize);
    for (std::size_t i = 0; i < Digits.size(); ++i) {
        std::from_chars(digits.data() + i * GroupSize, digits.data() + (i + 1) * GroupSize, Digits[i]);
    }
    // Zeros in front may reach far beyond what the value needs.
    Weight = static_cast<std::int32_t>(std::clamp<std::int64_t>(weight, INT32_MIN, INT32_MAX));
    Scale = static_cast<std::int32_t>(std::min<std::int64_t>(scale, INT32_MAX));
    Normalize();
    // Checked after Normalize, so that zeros in front do not count. A Weight too far below 0 needs
    // no check of its own: it takes an exponent that also lifts Scale above MaxScale.
    if (Weight > MaxWeight || Scale > MaxScale) RaiseInvalidText(text);
}

std::string TPgNumeric::GetAsString() const {
    if (Sign == NaN) return "NaN";
    if (Sign == PositiveInfinity) return "Infinity";
    if (Sign == NegativeInfinity) return "-Infinity";
    // A null value has no digits either, so the flag tells it from zero.
    if (Digits.empty()) return GetIsNull() ? "" : "0";
    CheckRange();

    std::string text;
    const auto count = static_cast<std::int32_t>(Digits.size());
    // With a negative Weight, i starts below 0 to write the zero groups after the point. Whole
    // numbers may have lost zero groups at the end, so the loop runs on to Weight: {1} with Weight
    // 1 gives 00010000.
    for (std::int32_t i = std::min(Weight + 1, 0); i < count || i <= Weight; ++i) {
        if (i == Weight + 1) text += '.';
        // Adding 10000 and skipping the first character keeps the zeros in front: 42 becomes
        // 10042, then "0042".
        text.append(std::to_string(10000 + (i >= 0 && i < count ? Digits[i] : 0)), 1);
    }
    // Only here has a point been written. Without this check the zeros of a whole number such as
    // 100 would go, too.
    if (count > Weight + 1) {
        text.erase(text.find_last_not_of('0') + 1);
        if (text.back() == '.') text.pop_back();
    }
    text.erase(0, text.find_first_not_of('0'));
    if (text.empty() || text.front() == '.') text.insert(0, 1, '0');
    if (Sign == Negative) text.insert(0, 1, '-');
    return text;
}

// Only adds zeros and cuts nothing: 1.5 with scale 3 gives "1.500", and a zero with scale 2 gives
// "0.00".
std::string TPgNumeric::GetServerText() const {
    auto text = GetAsString();
    if (!IsFinite() || GetIsNull() || Scale <= 0) return text;
    const auto point = std::min(text.find('.'), text.size());
    if (point == text.size()) text += '.';
    text.resize(std::max(text.size(), point + 1 + static_cast<std::size_t>(Scale)), '0');
    return text;
}

double TPgNumeric::GetAsFloat() const {
    const std::string text = GetAsString();
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc::result_out_of_range) {
        // The text has no exponent, so a value too close to zero shows nothing but zeros before
        // its point, and both searches meet at the point. Otherwise the value is too large.
        if (text.find_first_not_of("-0") != text.find('.')) throw ERangeError("Value is out of range");
        return 0;  // closer to zero than any float
    }
    return value;
}

void TPgNumeric::SetAsFloat(double value) {
    const bool isWhole = std::trunc(value) == value;
    SetAsString(isWhole ? FloatToText<long double>(value, 18) : FloatToText(value, 15));
    // Fills up with zero groups until the first one stands right before the point: {1000} with
    // Weight -2 becomes {0, 0, 1000} with Weight 0, which is the same value.
    if (Weight < 0) {
        Digits.insert(Digits.begin(), static_cast<std::size_t>(-Weight), 0);
        Weight = 0;
    }
}

std::int64_t TPgNumeric::TruncateToInt64() const {
    const std::string text = GetAsString();
    return GetIsNull() ? 0 : ToInt64(std::string_view(text).substr(0, text.find('.')));
}

std::int64_t TPgNumeric::GetAsInt64() const { return GetIsNull() ? 0 : ToInt64(GetAsString()); }

void TPgNumeric::SetAsInt64(std::int64_t value) { SetAsString(std::to_string(value)); }

// Null gives 0. Digits before the point take precedence: with 60 of them, 4 places of the fraction
// remain. A number below 1 counts its "0" as one digit and keeps up to 63 places.
TBcd TPgNumeric::GetAsBCD() const {
    constexpr std::size_t maxDigits = 64, maxPlaces = 63;
    if (!IsFinite()) RaiseCannotConvert();
    std::string text = Digits.empty() ? "0" : GetAsString();
    if (const std::size_t point = text.find('.'); point != std::string::npos) {
        const std::size_t whole = std::min(point - (Sign == Negative), maxDigits);
        text.resize(std::min(text.size(), point + 1 + std::min(maxDigits - whole, maxPlaces)));
    }
    TBcd bcd;
    if (!TryTextToBcd(text, bcd)) RaiseCannotConvert();
    return bcd;
}

std::optional<TBcd> TPgNumeric::FindExactBCD() const {
    constexpr std::size_t longest = 255;  // the characters that are looked at
    const auto text = GetAsString();
    TBcd bcd;
    if (text.size() > longest || !TryTextToBcd(text, bcd)) return std::nullopt;
    return bcd;
}

void TPgNumeric::SetAsBCD(const TBcd& value) {
    SetAsString(BcdToText(value));
    // The places of the BCD replace the scale that SetAsString has derived from the text.
    Scale = value.SignSpecialPlaces & 63;
}

// Adds half a unit of the last digit that stays, carries it upwards, then clears what lies below
// that unit. For 123.456 and scale 2, kept is 6, last is 1 and unit is 100: the group 4560 becomes
// 4610, then 4600, which gives 123.46.
void TPgNumeric::RoundTo(std::int32_t scale) {
    if (!IsFinite() || GetIsNull()) return;
    const std::int64_t kept = (std::int64_t{Weight} + 1) * GroupSize + scale;  // digits, from the first group on
    const auto last = static_cast<std::size_t>(std::max<std::int64_t>(kept, 0) / GroupSize);
    // The value is less than a tenth of the last unit kept, so it rounds to zero.
    if (kept < 0) {
        Digits.clear();
    } else if (last < Digits.size()) {
        int unit = 10000;  // of the last digit that stays
        // When kept is a multiple of four, unit stays 10000. The group at last is then the first
        // one to be dropped: it decides the carry and is cleared afterwards.
        for (auto count = kept % GroupSize; count > 0; --count) unit /= 10;
        Digits.resize(last + 1);
        int carry = unit / 2;
        for (auto i = Digits.size(); i-- > 0; carry /= 10000) {
            carry += Digits[i];
            Digits[i] = static_cast<std::uint16_t>(carry % 10000);
        }
        Digits[last] -= Digits[last] % unit;
        // The carry has run out of the first group, as when 9999.5 becomes 10000.
        if (carry > 0) {
            Digits.insert(Digits.begin(), 1);
            ++Weight;
        }
    }
    Scale = std::max(scale, 0);
    Normalize();
}

void TPgNumeric::ReadWire(std::string_view bytes) {
    const auto word = [bytes](std::size_t index) { return LoadBE<std::uint16_t>(bytes.data() + index * 2); };
    // The length is tested first, because word(0) reads from the bytes. The count must match the
    // size exactly.
    if (bytes.size() < 8 || bytes.size() != 8 + std::size_t{word(0)} * 2) RaiseInvalidValue();
    Digits.resize(word(0));
    for (std::size_t i = 0; i < Digits.size(); ++i) Digits[i] = word(4 + i);
    // The cast brings back the sign, as values below 1 may have a negative weight.
    Weight = static_cast<std::int16_t>(word(1));
    Sign = word(2);
    Scale = IsFinite() ? word(3) : 0;  // the server gives infinity one, too
    SetIsNull(false);
}

void TPgNumeric::WriteWire(ByteBuffer& out) const {
    CheckRange();
    const bool isValid = std::all_of(Digits.begin(), Digits.end(), [](std::uint16_t group) { return group < 10000; });
    if (!isValid || Digits.size() > std::numeric_limits<std::uint16_t>::max()) RaiseInvalidValue();

    // The server drops all digits beyond the scale.
    std::int32_t scale = Scale;
    if (const auto last = std::find_if(Digits.rbegin(), Digits.rend(), [](auto group) { return group != 0; });
        last != Digits.rend()) {
        // The places that the last nonzero group needs: for {123, 4560} with Weight 0 this is 4,
        // less one for the zero at its end. The loop ends because the group is not zero.
        std::int32_t places = static_cast<std::int32_t>(Digits.rend() - last - 1 - Weight) * GroupSize;
        for (std::uint16_t group = *last; group % 10 == 0; group /= 10) --places;
        scale = std::max(scale, places);
    }
    if (scale > MaxScale) RaiseInvalidValue();

    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(Digits.size()));
    out.AppendBE<std::int16_t>(static_cast<std::int16_t>(Weight));
    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(Sign));
    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(scale));
    for (std::uint16_t group : Digits) out.AppendBE<std::uint16_t>(group);
}

namespace {

// Groups of the binary format.
struct WireGroup {
    // Two single bytes need no alignment, so a view can lie directly on received bytes.
    std::uint8_t High, Low;
    operator int() const { return High << 8 | Low; }
};

// A value where it lies, without the zeros at both ends.
template <class Group> struct NumericView {
    NumericView(std::int64_t weight, std::int32_t sign, std::span<const Group> digits)
        : Weight(weight), Sign(sign), Digits(digits) {
        // Each zero group dropped in front lowers Weight, so equal values end up with equal Weight
        // and Digits whatever their layout.
        for (; !Digits.empty() && Digits.front() == 0; --Weight) Digits = Digits.subspan(1);
        while (!Digits.empty() && Digits.back() == 0) Digits = Digits.first(Digits.size() - 1);
    }

    std::int64_t Weight;
    std::int32_t Sign;
    std::span<const Group> Digits;
};

NumericView<WireGroup> ViewWire(std::string_view bytes) {
    // Fewer than 8 bytes count as no groups, which makes the size check below fail before anything
    // else is read.
    const std::size_t count = bytes.size() < 8 ? 0 : LoadBE<std::uint16_t>(bytes.data());
    if (bytes.size() != 8 + count * 2) RaiseInvalidValue();
    return {LoadBE<std::int16_t>(bytes.data() + 2),
            LoadBE<std::uint16_t>(bytes.data() + 4),
            {reinterpret_cast<const WireGroup*>(bytes.data() + 8), count}};
}

// NaN comes last, as in columns.
template <class Group> std::strong_ordering CompareViews(const NumericView<Group>& a, const NumericView<Group>& b) {
    // Ranks order the values of different kinds. Only two finite values of the same sign, with
    // rank 1 or -1, need their digits compared.
    const auto rankOf = [](const NumericView<Group>& value) {
        if (value.Sign == TPgNumeric::NaN) return 3;
        if (value.Sign == TPgNumeric::PositiveInfinity) return 2;
        if (value.Sign == TPgNumeric::NegativeInfinity) return -2;
        return value.Digits.empty() ? 0 : value.Sign == TPgNumeric::Negative ? -1 : 1;
    };
    const int rank = rankOf(a), other = rankOf(b);
    if (rank != other || std::abs(rank) != 1) return rank <=> other;
    // Of two negative values the one with more behind its sign is smaller, so they change places.
    const auto &left = rank < 0 ? b : a, &right = rank < 0 ? a : b;
    if (left.Weight != right.Weight) return left.Weight <=> right.Weight;
    // Trimmed views have no zeros at the end, so when one is the start of the other, the longer
    // one is greater: {1, 5000} is above {1}.
    return std::lexicographical_compare_three_way(left.Digits.begin(), left.Digits.end(), right.Digits.begin(),
                                                  right.Digits.end(), [](int x, int y) { return x <=> y; });
}

// The view points into the value's Digits, so the value must outlive it and stay unchanged.
NumericView<std::uint16_t> View(const TPgNumeric& value) { return {value.Weight, value.Sign, value.Digits}; }

}  // namespace

std::partial_ordering Compare(const TPgNumeric& a, const TPgNumeric& b) {
    if (a.Sign == TPgNumeric::NaN || b.Sign == TPgNumeric::NaN) return std::partial_ordering::unordered;
    return CompareViews(View(a), View(b));
}

int CompareNumericWire(std::string_view a, std::string_view b) {
    const auto order = CompareViews(ViewWire(a), ViewWire(b));
    return (order > 0) - (order < 0);
}

// Unlike Compare, this ranks NaN equal to itself and above everything else. A text that is no
// number gives nothing instead of an error.
std::optional<std::partial_ordering> TPgNumeric::CompareWith(std::string_view text) const {
    try {
        return CompareViews(View(*this), View(TPgNumeric(text)));
    } catch (const EConvertError&) {
        return std::nullopt;
    }
}
