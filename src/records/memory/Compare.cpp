/*
 * Compares texts, bytes, times and variants, with 0 for a match. CompareVariants chooses by the
 * kinds of its two values and hands texts and bytes on to their own functions, so the options have
 * no effect on other kinds. VarEqual takes no options and goes its own way.
 */
#include "records/memory/Compare.h"

#include <cmath>

#include "runtime/Text.h"

using enum TCompareOption;

namespace {

int CompareWhole(std::string_view a, std::string_view b, TCompareOptions options) {
    if (options.Contains(coOrdinalCompare)) return Order(a.compare(b), 0);
    return CompareText(a, b, options.Contains(coCaseInsensitive));
}

}  // namespace

int CompareStrings(std::string_view key, std::string_view value, TCompareOptions options) {
    if (options.Contains(coPartialCompare)) {
        // Without this an empty key would match, as find reports it at position 0; CompareBinary
        // does let it match.
        if (key.empty()) return 1;
        const bool found = options.Contains(coCaseInsensitive) ? UpperText(value).find(UpperText(key)) != std::string::npos
                                                               : value.find(key) != std::string_view::npos;
        return found ? 0 : 1;
    }
    if (!options.Contains(coPartialKey) || key.empty()) return CompareWhole(key, value, options);
    const std::size_t count = CountCharacters(key);
    // A value shorter than the key gives 1 whatever its order: "ab" against "b" is 1, though "ab"
    // sorts first.
    return CountCharacters(value) < count ? 1 : CompareWhole(key, CutToCharacters(value, count), options);
}

int CompareBinary(std::string_view key, std::string_view value, TCompareOptions options) {
    if (options.Contains(coPartialCompare)) return value.find(key) != std::string_view::npos ? 0 : 1;
    if (!options.Contains(coPartialKey)) return Order(key.compare(value), 0);
    return value.size() < key.size() ? 1 : Order(key.compare(value.substr(0, key.size())), 0);
}

double TimeOf(DateTime value) {
    const double day = std::trunc(value.Days);
    // -1.25 is day -1 plus 0.25, so -0.75. An infinite day returns early, since infinity minus
    // itself is not a number.
    return std::isinf(day) ? day : day + std::fabs(value.Days - day);
}

int CompareDateTimes(DateTime a, DateTime b) {
    constexpr double tolerance = 1.15e-08;
    const double left = TimeOf(a), right = TimeOf(b);
    return std::fabs(left - right) <= tolerance ? 0 : Order(left, right);
}

int CompareVariants(const Variant& a, const Variant& b, TCompareOptions options) {
    const auto* aBytes = a.Get<Bytes>();
    const auto* bBytes = b.Get<Bytes>();
    if (aBytes && bBytes) {
        // Lengths differ before options count, so a partial key matches only bytes of its own
        // length.
        if (const int order = Order(aBytes->size(), bBytes->size())) return order;
        return CompareBinary(AsText(*aBytes), AsText(*bBytes), options);
    }
    const bool hasText = (a.IsText() || b.IsText()) && !a.IsNull() && !b.IsNull() && !aBytes && !bBytes;
    if (hasText) return CompareStrings(a.ToText(), b.ToText(), options);
    const std::partial_ordering order = Compare(a, b);
    return order == std::partial_ordering::unordered ? Order(a.Type(), b.Type()) : (order > 0) - (order < 0);
}

bool VarEqual(const Variant& a, const Variant& b) {
    if (a.IsText() && b.IsText()) return a.ToText() == b.ToText();
    const auto isEmptyText = [](const Variant& value) { return value.IsText() && value.ToText().empty(); };
    // Two texts were settled above, so the empty text here meets another kind, null included.
    if (isEmptyText(a) || isEmptyText(b)) return false;
    return a == b;
}
