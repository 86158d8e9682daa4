#include "data/Vector.h"

#include <fmt/printf.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

double CheckWhole(double value, double lowest, double highest) {
    if (!(value >= lowest && value <= highest) || std::trunc(value) != value) RaiseOutOfRange();
    return value;
}

// The value as an element can hold it.
double RoundTo(TDataType type, double value) {
    switch (std::uint16_t{type}) {
        case dtVectorFloat16:
        case dtSparseVectorFloat16:
            return RoundToHalf(static_cast<float>(value));
        case dtVectorFloat32:
        case dtSparseVectorFloat32:
            return static_cast<float>(value);
        case dtVectorFloat64:
        case dtSparseVectorFloat64:
            return value;
        case dtVectorInt8:
        case dtSparseVectorInt8:
            return CheckWhole(value, -128, 127);
        case dtVectorUInt8:
        case dtSparseVectorUInt8:
            return CheckWhole(value, 0, 255);
        case dtVectorBit:
            return CheckWhole(value, 0, 1);
        default:
            throw Exception("Unsupported vector type");
    }
}

// Singles and doubles that are closer than this count as equal.
double GetTolerance(TDataType type) {
    if (type == dtVectorFloat32 || type == dtSparseVectorFloat32) return 1.19e-7;
    return type == dtVectorFloat64 || type == dtSparseVectorFloat64 ? 2.22e-16 : 0;
}

[[noreturn]] void RaiseInvalidText() { throw EConvertError("Invalid vector string"); }

// What stands between the first opening bracket and the closing one behind it.
std::string_view BetweenBrackets(std::string_view text, char open, char close) {
    const std::size_t start = text.find(open);
    const std::size_t end = start == std::string_view::npos ? start : text.find(close, start);
    if (end == std::string_view::npos) RaiseInvalidText();
    return text.substr(start + 1, end - start - 1);
}

std::vector<std::string_view> SplitItems(std::string_view text) {
    if (text.find_first_not_of(' ') == std::string_view::npos) return {};
    std::vector<std::string_view> items;
    for (std::size_t comma = 0; comma != std::string_view::npos;) {
        comma = text.find(',');
        items.push_back(Trim(FetchToken(text, ",")));
    }
    return items;
}

}  // namespace

double RoundToHalf(float single) {
    const double value = single;  // so that adding a half below is exact
    constexpr int smallestExponent = -14, fractionBits = 10;
    constexpr double largest = 65504;
    if (!std::isfinite(value) || value == 0) return value + 0.0;
    const int exponent = std::max(std::ilogb(value), smallestExponent) - fractionBits;
    const double magnitude = std::ldexp(std::floor(std::ldexp(std::fabs(value), -exponent) + 0.5), exponent);
    if (magnitude == 0) return 0;
    return std::copysign(magnitude > largest ? std::numeric_limits<double>::infinity() : magnitude, value);
}

TVkVector::TVkVector(TDataType elementType) : elementType_(elementType) {
    RoundTo(elementType, 0);  // raises for any other type
}

void TVkVector::CheckDimension(int dimension) const {
    if (dimension >= 0 && dimension <= GetMaxDimension()) return;
    throw Exception(fmt::sprintf("Invalid vector dimensions. The value must be in range 0 - %d.", GetMaxDimension()));
}

void TVkVector::SetDimension(int dimension) {
    CheckDimension(dimension);
    dimension_ = dimension;
    SetCount(IsSparse() ? 0 : static_cast<std::size_t>(dimension));
    SetIsNull(dimension == 0 && !IsSparse());
}

void TVkVector::SetCount(std::size_t count) {
    const std::size_t before = items_.size();
    items_.resize(count);
    for (std::size_t i = before; i < count; ++i) items_[i] = {static_cast<std::uint32_t>(i + 1), 0};
}

// Elements

void TVkVector::CheckIndex(int index) const {
    const int last = dimension_ > 0 ? dimension_ : GetMaxDimension();
    if (index >= 1 && index <= last) return;
    throw Exception(fmt::sprintf("Index out of range. The value must be in range %d - %d.", 1, last));
}

double TVkVector::GetElement(int index) const {
    CheckIndex(index);
    const auto wanted = static_cast<std::uint32_t>(index);
    const auto item = std::ranges::lower_bound(items_, wanted, {}, &Item::Index);
    return item != items_.end() && item->Index == wanted ? item->Value : 0;
}

void TVkVector::SetElement(int index, double value) {
    CheckIndex(index);
    const Item item{static_cast<std::uint32_t>(index), RoundTo(elementType_, value)};
    if (!IsSparse() && item.Index > items_.size()) SetCount(item.Index);
    SetIsNull(false);
    const auto place = std::ranges::lower_bound(items_, item.Index, {}, &Item::Index);
    if (place != items_.end() && place->Index == item.Index) {
        *place = item;
    } else {
        items_.insert(place, item);
    }
}

int Compare(const TVkVector& a, const TVkVector& b) {
    if (a.GetElementType() != b.GetElementType()) throw Exception("Invalid compare type");
    const auto &left = a.GetIndexedValues(), &right = b.GetIndexedValues();
    if (left.size() != right.size()) return left.size() < right.size() ? -1 : 1;
    const double tolerance = GetTolerance(a.GetElementType());
    for (std::size_t i = 0; i < left.size(); ++i) {
        const double difference = left[i].Value - right[i].Value;
        if (std::fabs(difference) > tolerance) return difference < 0 ? -1 : 1;
    }
    return 0;
}

// Texts

std::string TVkVector::ToText(int scale) const {
    const auto elementToText = [&](double value) {
        if (scale != AllDecimals) return fmt::sprintf("%.*f", scale, value);
        const bool isDouble = elementType_ == dtVectorFloat64 || elementType_ == dtSparseVectorFloat64;
        return isDouble ? FloatToText(value, 0) : FloatToText(static_cast<float>(value), 0);
    };
    std::string text(1, IsSparse() ? '{' : '[');
    for (const Item& item : items_) {
        if (text.size() > 1) text += ',';
        if (IsSparse()) text += std::to_string(item.Index) + ':';
        text += elementToText(item.Value);
    }
    if (!IsSparse()) return text += ']';
    const bool hasGrown = dimension_ == 0 && !items_.empty();
    return text += "}/" + std::to_string(hasGrown ? items_.back().Index : static_cast<std::uint32_t>(dimension_));
}

void TVkVector::SetAsString(std::string_view text) {
    ReadText(text);
    CheckDimension(dimension_);
}

void TVkVector::ReadText(std::string_view text) {
    const std::size_t slash = text.find('/');
    if (IsSparse() && slash == std::string_view::npos) RaiseInvalidText();
    const auto items = IsSparse() ? SplitItems(BetweenBrackets(text, '{', '}')) : SplitItems(BetweenBrackets(text, '[', ']'));
    dimension_ = IsSparse() ? ParseInt32(Trim(text.substr(slash + 1))) : NarrowTo<int>(items.size());
    items_.clear();
    items_.reserve(items.size());
    SetIsNull(items.empty() && !IsSparse());  // the elements of a sparse vector may all be zero
    for (std::uint32_t i = 0; i < items.size(); ++i) {
        std::string_view value = items[i];
        std::uint32_t index = IsSparse() ? i : i + 1;
        if (IsSparse() && value.find(':') != std::string_view::npos) {
            index = static_cast<std::uint32_t>(ParseInt32(FetchToken(value, ":")));
        }
        items_.push_back({index, RoundTo(elementType_, ParseDouble(value))});
    }
    if (IsSparse()) SortItems();
}

// Of several items with one index the last counts.
void TVkVector::SortItems() {
    std::ranges::stable_sort(items_, {}, &Item::Index);
    const auto end = std::unique(items_.rbegin(), items_.rend(), [](const Item& a, const Item& b) { return a.Index == b.Index; });
    items_.erase(items_.begin(), end.base());
}
