/*
 * Reads and writes the text forms of vectors, [1,2,3] for dense ones and {1:0.5,3:2}/3 for sparse
 * ones, where the dimension follows the slash. SetAsString has ReadText fill the elements and the
 * dimension, then checks the range. Each element passes through RoundElement on its way in, which
 * for half vectors cuts it to 16-bit precision.
 */
#include "pg/values/Vector.h"

#include <fmt/printf.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseInvalidText() { throw EConvertError("Invalid vector string"); }

// What stands between the first opening bracket and the closing one behind it.
std::string_view BetweenBrackets(std::string_view text, char open, char close) {
    // Text outside the brackets is ignored, so x[1,2]y gives 1,2. A missing opening bracket leaves
    // the end at npos as well, so one test covers both.
    const std::size_t start = text.find(open);
    const std::size_t end = start == std::string_view::npos ? start : text.find(close, start);
    if (end == std::string_view::npos) RaiseInvalidText();
    return text.substr(start + 1, end - start - 1);
}

std::vector<std::string_view> SplitItems(std::string_view text) {
    // Without this, empty brackets would give one empty item instead of none.
    if (text.find_first_not_of(' ') == std::string_view::npos) return {};
    std::vector<std::string_view> items;
    for (std::size_t comma = 0; comma != std::string_view::npos;) {
        // Looked up before FetchToken cuts the item off, so that the loop still takes the item
        // behind the last comma.
        comma = text.find(',');
        items.push_back(Trim(FetchToken(text, ",")));
    }
    return items;
}

}  // namespace

// Rounds to the nearest number with 11 significant bits, by scaling until the last bit kept is
// worth 1. For 0.1 the exponent is -14: 1638.4 becomes 1638, which is 0.0999755859375. A tie goes
// away from zero, so 2049 becomes 2050.
double RoundToHalf(double value) {
    constexpr int smallestExponent = -14, fractionBits = 10;
    constexpr double largest = 65504;
    // Infinities and NaN have no exponent to work with and stay as they are. Adding 0.0 turns -0
    // into 0.
    if (!std::isfinite(value) || value == 0) return value + 0.0;
    // Below 2^-14 the step no longer shrinks but stays at 2^-24, so smaller values keep fewer
    // bits.
    const int exponent = std::max(std::ilogb(value), smallestExponent) - fractionBits;
    const double magnitude = std::ldexp(std::floor(std::ldexp(std::fabs(value), -exponent) + 0.5), exponent);
    if (magnitude == 0) return 0;
    // Compared after rounding: 65519 still comes down to 65504, while 65520 goes up to 65536 and
    // becomes infinite.
    return std::copysign(magnitude > largest ? std::numeric_limits<double>::infinity() : magnitude, value);
}

double TPgHalfVector::RoundElement(double value) const { return RoundToHalf(static_cast<float>(value)); }

void TPgBaseVector::SetAsString(std::string_view text) {
    ReadText(text);
    // The dimension is known only once the text has been read. 0 is allowed.
    if (dimension_ < 0 || dimension_ > GetMaxDimension()) {
        throw Exception(fmt::sprintf("Invalid vector dimensions. The value must be in range 0 - %d.", GetMaxDimension()));
    }
}

std::string TPgBaseVector::GetAsString() const {
    std::string text = "[";
    for (const Item& item : items_) {
        if (text.size() > 1) text += ',';
        text += fmt::sprintf("%.*f", GetScale(), item.Value);
    }
    return text += ']';
}

void TPgBaseVector::ReadText(std::string_view text) {
    const auto items = SplitItems(BetweenBrackets(text, '[', ']'));
    dimension_ = NarrowTo<int>(items.size());
    items_.clear();
    // Empty brackets mean null here, whereas a sparse {}/3 is a vector of three zeros.
    SetIsNull(items.empty());
    items_.reserve(items.size());
    for (const std::string_view item : items) {
        items_.push_back({static_cast<std::uint32_t>(items_.size() + 1), RoundElement(ParseDouble(item))});
    }
}

std::string TPgSparseVector::GetAsString() const {
    std::string text = "{";
    for (const Item& item : GetIndexedValues()) {
        if (text.size() > 1) text += ',';
        text += fmt::sprintf("%u:%.*f", item.Index, GetScale(), item.Value);
    }
    return text += "}/" + std::to_string(GetDimension());
}

void TPgSparseVector::ReadText(std::string_view text) {
    const std::size_t slash = text.find('/');
    if (slash == std::string_view::npos) RaiseInvalidText();
    const auto items = SplitItems(BetweenBrackets(text, '{', '}'));
    dimension_ = ParseInt32(Trim(text.substr(slash + 1)));
    items_.clear();
    SetIsNull(false);  // all elements may be zero
    for (std::size_t i = 0; i < items.size(); ++i) {
        std::string_view value = items[i];
        const bool hasIndex = value.find(':') != std::string_view::npos;
        const auto index =
            hasIndex ? static_cast<std::uint32_t>(ParseInt32(FetchToken(value, ":"))) : static_cast<std::uint32_t>(i);
        // Keeps the items sorted by index whatever their order in the text. Of two with the same
        // index the later one wins: {3:1,1:2,3:4}/5 leaves 1:2 and 3:4.
        const auto place = std::ranges::lower_bound(items_, index, {}, &Item::Index);
        const Item item{index, RoundElement(ParseDouble(value))};
        if (place != items_.end() && place->Index == index) {
            *place = item;
        } else {
            items_.insert(place, item);
        }
    }
}
