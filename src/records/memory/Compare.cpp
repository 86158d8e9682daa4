#include "records/memory/Compare.h"

#include <algorithm>
#include <cmath>

#include "runtime/Text.h"

using enum TCompareOption;

namespace {

int Sign(int result) { return (result > 0) - (result < 0); }

int CompareWhole(std::string_view a, std::string_view b, TCompareOptions options) {
    if (options.Contains(coOrdinalCompare)) return Sign(a.compare(b));
    return CompareText(a, b, options.Contains(coCaseInsensitive));
}

}  // namespace

int CompareStrings(std::string_view key, std::string_view value, TCompareOptions options) {
    if (options.Contains(coPartialCompare)) {
        if (key.empty()) return 1;
        const bool found = options.Contains(coCaseInsensitive) ? UpperText(value).find(UpperText(key)) != std::string::npos
                                                               : value.find(key) != std::string_view::npos;
        return found ? 0 : 1;
    }
    if (!options.Contains(coPartialKey) || key.empty()) return CompareWhole(key, value, options);
    const std::size_t count = CountCharacters(key);
    return CountCharacters(value) < count ? 1 : CompareWhole(key, CutToCharacters(value, count), options);
}

int CompareBinary(std::string_view key, std::string_view value, TCompareOptions options) {
    if (options.Contains(coPartialCompare)) return value.find(key) != std::string_view::npos ? 0 : 1;
    if (!options.Contains(coPartialKey)) return Sign(key.compare(value));
    return value.size() < key.size() ? 1 : Sign(key.compare(value.substr(0, key.size())));
}

namespace {

// Also before day 0 the fraction counts forward.
double TimeOf(DateTime value) {
    const double day = std::trunc(value.Days);
    return std::isinf(day) ? day : day + std::fabs(value.Days - day);
}

}  // namespace

int CompareDateTimes(DateTime a, DateTime b) {
    constexpr double tolerance = 1.15e-08;
    return std::fabs(TimeOf(a) - TimeOf(b)) <= tolerance ? 0 : OrderDateTimes(a, b);
}

int OrderDateTimes(DateTime a, DateTime b) {
    const double left = TimeOf(a), right = TimeOf(b);
    return (left > right) - (left < right);
}

int CompareVariants(const Variant& a, const Variant& b, TCompareOptions options) {
    const auto* aBytes = a.Get<Bytes>();
    const auto* bBytes = b.Get<Bytes>();
    if (aBytes && bBytes) {
        if (aBytes->size() != bBytes->size()) return aBytes->size() < bBytes->size() ? -1 : 1;
        return CompareBinary(AsText(*aBytes), AsText(*bBytes), options);
    }
    const bool hasText = (a.IsText() || b.IsText()) && !a.IsNull() && !b.IsNull() && !aBytes && !bBytes;
    if (hasText) return CompareStrings(a.ToText(), b.ToText(), options);
    const std::partial_ordering order = Compare(a, b);
    if (order != std::partial_ordering::unordered) return (order > 0) - (order < 0);
    return Sign(static_cast<int>(a.Type()) - static_cast<int>(b.Type()));
}

bool VarEqual(const Variant& a, const Variant& b) {
    if (a.IsText() && b.IsText()) return a.ToText() == b.ToText();
    const auto isEmptyText = [](const Variant& value) { return value.IsText() && value.ToText().empty(); };
    if (isEmptyText(a) || isEmptyText(b)) return false;
    return a == b;
}
