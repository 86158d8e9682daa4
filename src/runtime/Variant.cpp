/*
 * Tells the kind of a Variant, converts its held value and compares two of them, mostly by
 * visiting held_ with a branch per type. Floating-point conversions go through ToFloat, and the
 * integer, bool and date conversions fall back on it for kinds without a rule of their own. Wide
 * text becomes UTF-8 before it is parsed. Compare uses these conversions where two kinds may meet,
 * and calls itself for the items of arrays.
 */
#include "runtime/Variant.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <concepts>
#include <optional>

#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

// Entry i is the kind of the i-th type in Variant::Held, so both lists must keep the same order.
// The assertion below checks only their lengths: two swapped entries would compile and give wrong
// kinds.
constexpr std::array TypeOfIndex = {VarType::Empty,  VarType::Null,         VarType::Bool,
                                    VarType::Int8,   VarType::Int16,        VarType::Int32,
                                    VarType::Int64,  VarType::UInt8,        VarType::UInt16,
                                    VarType::UInt32, VarType::UInt64,       VarType::Single,
                                    VarType::Double, VarType::Currency,     VarType::DateTime,
                                    VarType::Text,   VarType::WideText,     VarType::Bytes,
                                    VarType::Bcd,    VarType::SQLTimeStamp, VarType::SQLTimeStampOffset,
                                    VarType::Array,  VarType::Object};
static_assert(TypeOfIndex.size() == std::variant_size_v<Variant::Held>);

using BcdPointer = std::shared_ptr<const TBcd>;

template <class T>
concept Stamp = std::derived_from<T, TSQLTimeStamp>;

[[noreturn]] void RaiseInvalidCast() { throw EVariantError("Invalid variant type cast"); }

// The upper half of the unsigned range is rounded where 64 signed bits can hold it.
std::uint64_t RoundToUInt64(long double value) {
    // 2^63 is taken off before rounding and put back as an integer, because a signed result ends
    // at 2^63 - 1. So 2^63 + 5 is rounded as 5 and gets its top bit afterwards.
    if (value >= 0x1p63L) return static_cast<std::uint64_t>(RoundToInt64(value - 0x1p63L)) + (std::uint64_t{1} << 63);
    return NarrowTo<std::uint64_t>(RoundToInt64(value));
}

// Midnight is left out, unless it is one of a zone.
std::string MomentToText(const DateTimeFields& fields, std::optional<int> zoneSeconds = {}) {
    // Month 0 marks a time without a date, which is always spelled. A zone offset of 0 also keeps
    // midnight, since the optional is tested and not its number.
    const bool hasDate = fields.Month != 0, isMidnight = MSecsOfDay(fields) == 0 && fields.Microsecond == 0;
    return SpellDateTime(fields, hasDate, !hasDate || !isMidnight || zoneSeconds, zoneSeconds);
}

// The value as a number of type T: each T rounds once, from the exact value.
template <std::floating_point T> T ToFloat(const Variant::Held& held) {
    return std::visit(
        [](const auto& value) -> T {
            using Kind = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<Kind, std::monostate>) {
                // Empty counts as 0, while Null has no branch and ends in the error below, as do
                // bytes, arrays and objects.
                return 0;
            } else if constexpr (std::is_arithmetic_v<Kind>) {
                return static_cast<T>(value);
            } else if constexpr (std::is_same_v<Kind, Currency>) {
                // Units are ten-thousandths: 12345 is 1.2345. Converting after the division would
                // lose the fraction.
                return static_cast<T>(value.Units) / 10000;
            } else if constexpr (std::is_same_v<Kind, DateTime>) {
                return value.Days;
            } else if constexpr (Stamp<Kind>) {
                return EncodeDateTime(FullFieldsOf(value)).Days;  // a zone is not looked at
            } else if constexpr (std::is_same_v<Kind, BcdPointer>) {
                return TryParseFloat<T>(BcdToText(*value)).value();
            } else if constexpr (std::is_same_v<Kind, std::string>) {
                const auto number = TryParseFloat<T>(value);
                return number ? *number : ParseDouble(value);  // which names the text in its error
            } else if constexpr (std::is_same_v<Kind, std::u16string>) {
                return ToFloat<T>(EncodeUtf8(value));
            } else {
                RaiseInvalidCast();
            }
        },
        held);
}

}  // namespace

VarType Variant::Type() const { return TypeOfIndex[held_.index()]; }

bool Variant::IsWhole() const {
    return std::visit([](const auto& value) { return std::integral<std::decay_t<decltype(value)>>; }, held_);
}

bool Variant::IsNumber() const {
    const VarType type = Type();
    // Bool and UInt64 are whole but left out, so a UInt64 of 5 and an Int32 of 5 are unordered in
    // Compare.
    return (IsWhole() && type != VarType::Bool && type != VarType::UInt64) || type == VarType::Single ||
           type == VarType::Double || type == VarType::Currency;
}

double Variant::ToDouble() const { return ToFloat<double>(held_); }

long double Variant::ToExtended() const { return ToFloat<long double>(held_); }

// Integers and text do not pass through floating point; other kinds are rounded from ToExtended.
// Empty thus gives 0, and Null raises EVariantError.
std::int64_t Variant::ToInt64() const {
    return std::visit(
        [this](const auto& value) -> std::int64_t {
            using Kind = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<Kind, bool>) {
                return value;
            } else if constexpr (std::integral<Kind>) {
                return NarrowTo<std::int64_t>(value);
            } else if constexpr (std::is_same_v<Kind, std::string>) {
                return ParseInt64(value);
            } else if constexpr (std::is_same_v<Kind, std::u16string>) {
                return ParseInt64(EncodeUtf8(value));
            } else {
                return RoundToInt64(ToExtended());
            }
        },
        held_);
}

std::uint64_t Variant::ToUInt64() const {
    if (const auto* value = Get<std::uint64_t>()) return *value;
    if (IsText()) {
        const std::string text = ToText();
        // The unsigned parser goes first, as 18446744073709551615 is beyond 64 signed bits. Text
        // it refuses gets the signed parser, and NarrowTo then checks the range.
        const auto number = TryParseUInt64(text);
        return number ? *number : NarrowTo<std::uint64_t>(ParseInt64(text));
    }
    return RoundToUInt64(ToExtended());
}

std::int32_t Variant::ToInt32() const { return NarrowTo<std::int32_t>(ToInt64()); }

bool Variant::ToBool() const {
    if (IsText()) return ParseBool(ToText());
    // Without this line a date would be true or false by its day count. For the kinds that go on,
    // nothing is rounded: 0.4 is true.
    if (Get<::DateTime>() || Get<TSQLTimeStamp>() || Get<TSQLTimeStampOffset>()) RaiseInvalidCast();
    return ToExtended() != 0;
}

DateTime Variant::ToDateTime() const {
    if (Get<bool>()) RaiseInvalidCast();
    // A number is taken as a count of days, and Empty as 0 days.
    if (!IsText()) return {ToDouble()};
    const std::string text = ToText();
    const auto parsed = TryParseDateTime(text);
    if (!parsed) RaiseInvalid(text, "is not a valid date and time");
    return EncodeDateTime(parsed->Fields);
}

std::string Variant::ToText() const {
    return std::visit(
        [](const auto& value) -> std::string {
            using Kind = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<Kind, std::monostate> || std::is_same_v<Kind, NullValue>) {
                return {};
            } else if constexpr (std::is_same_v<Kind, bool>) {
                return value ? "True" : "False";
            } else if constexpr (std::integral<Kind>) {
                return std::to_string(value);
            } else if constexpr (std::floating_point<Kind>) {
                return FloatToText(value, 0);
            } else if constexpr (std::is_same_v<Kind, ::Currency>) {
                return CurrencyToText(value);
            } else if constexpr (std::is_same_v<Kind, ::DateTime>) {
                // An infinite day count has no calendar fields, so it is spelled before any
                // decoding.
                if (std::isinf(value.Days)) return value.Days > 0 ? "infinity" : "-infinity";
                return MomentToText(DecodeDateTimeExactly(value));
            } else if constexpr (std::is_same_v<Kind, TSQLTimeStampOffset>) {
                return MomentToText(FieldsOf(value), ZoneMinutes(value) * 60);
            } else if constexpr (std::is_same_v<Kind, TSQLTimeStamp>) {
                return MomentToText(FieldsOf(value));
            } else if constexpr (std::is_same_v<Kind, BcdPointer>) {
                return BcdToText(*value);
            } else if constexpr (std::is_same_v<Kind, std::string>) {
                return value;
            } else if constexpr (std::is_same_v<Kind, std::u16string>) {
                return EncodeUtf8(value);
            } else if constexpr (std::is_same_v<Kind, Ref<TSharedObject>>) {
                const auto text = value ? value->FindText() : std::nullopt;
                if (!text) RaiseInvalidCast();
                return *text;
            } else {
                RaiseInvalidCast();
            }
        },
        held_);
}

namespace {

std::partial_ordering CompareNumbers(const Variant& a, const Variant& b) {
    // Money meets a float as a float, so that 0.1 equals 0.1. Everything else is exact.
    const bool money = a.Get<Currency>() || b.Get<Currency>();
    const bool floats = a.Get<double>() || b.Get<double>();
    // Money of 1000 units divided as long double can lie closer to 0.1 than the double 0.1 does,
    // and the two would differ. As doubles they agree.
    if (money && floats) return a.ToDouble() <=> b.ToDouble();
    return a.ToExtended() <=> b.ToExtended();
}

std::partial_ordering CompareArrays(const Variant::Array& a, const Variant::Array& b) {
    // This compares pointers: one shared vector, or two null ones, is equivalent without a look at
    // the items, even if one is NaN.
    if (a == b) return std::partial_ordering::equivalent;
    if (!a || !b) return std::partial_ordering::unordered;
    // The first pair that is not equivalent decides, even when it is unordered. {1, 2} comes
    // before {1, 3}, and {1} before both.
    return std::lexicographical_compare_three_way(a->begin(), a->end(), b->begin(), b->end(), Compare);
}

}  // namespace

std::partial_ordering Compare(const Variant& a, const Variant& b) {
    if (a.IsNumber() && b.IsNumber()) return CompareNumbers(a, b);
    // Two wide texts go through UTF-8 as well, to get the same order as mixed pairs: UTF-16 units
    // would put a surrogate pair before U+FF00, though its code point is higher.
    if (a.IsText() && b.IsText() && (a.Get<std::u16string>() || b.Get<std::u16string>())) return a.ToText() <=> b.ToText();
    if (a.Type() != b.Type()) return std::partial_ordering::unordered;
    return std::visit(
        [&b](const auto& left) -> std::partial_ordering {
            using Kind = std::decay_t<decltype(left)>;
            // The kinds are equal here and each stands for one held type, so Get finds a value.
            const Kind& right = *b.Get<Kind>();
            if constexpr (std::is_same_v<Kind, std::monostate> || std::is_same_v<Kind, Variant::NullValue>) {
                return std::partial_ordering::equivalent;
            } else if constexpr (std::is_same_v<Kind, BcdPointer>) {
                return CompareBcd(*left, *right) <=> 0;
            } else if constexpr (std::is_same_v<Kind, TSQLTimeStampOffset>) {
                // The moment counts and not its spelling: 12:00 at +02:00 is equivalent to 10:00
                // at +00:00.
                return ToUtc(left) <=> ToUtc(right);
            } else if constexpr (std::is_same_v<Kind, Variant::Array>) {
                return CompareArrays(left, right);
            } else if constexpr (std::is_same_v<Kind, Ref<TSharedObject>>) {
                return left == right ? std::partial_ordering::equivalent : std::partial_ordering::unordered;
            } else {
                return left <=> right;
            }
        },
        a.held_);
}

// Unordered counts as unequal, so a NaN is not equal to itself, nor Empty to Null.
bool operator==(const Variant& a, const Variant& b) { return Compare(a, b) == 0; }
