/*
 * Keeps vectors of numbers, dense or sparse, and converts them to and from arrays, raw bytes and
 * text. Both kinds live in items_ as pairs of index and value in ascending order of index, which
 * the binary searches rely on; a dense vector has a pair for each element, numbered from 1, a
 * sparse one only for those it was given. Numbers from callers and texts pass through RoundTo on
 * their way in, so items_ holds what the element type can represent. The null state lies in the
 * base class, and the writing methods set it along with the elements.
 */
#include "data/Vector.h"

#include <fmt/printf.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// What a vector consists of, whether it stores all its elements or only some.
struct ElementForm {
    std::string_view Name;
    std::size_t Size;                // in bytes; 0 for a bit
    double Tolerance = 0;            // elements that are closer than this count as equal
    double Lowest = 0, Highest = 0;  // of whole numbers
};

// The rows stand in the order of the type constants, and sparse types share the rows of their
// dense counterparts: 44 and 51 both give row 1, Float32. The unused 49 between the two ranges
// gives -1 and is refused. A new type needs its row at the matching place.
const ElementForm& FormOf(TDataType type) {
    static constexpr ElementForm forms[] = {{"Float16", 2},           {"Float32", 4, 1.19e-7},
                                            {"Float64", 8, 2.22e-16}, {"Int8", 1, 0, -128, 127},
                                            {"UInt8", 1, 0, 0, 255},  {"Bit", 0, 0, 0, 1}};
    const int index = type - (type > dtVectorBit ? dtSparseVectorFloat16 : dtVectorFloat16);
    if (index < 0 || type > dtSparseVectorUInt8) throw Exception("Unsupported vector type");
    return forms[index];
}

// The value as an element can hold it.
double RoundTo(TDataType type, double value) {
    const auto& form = FormOf(type);
    // Only the whole-number forms have a highest value, so this tells them from the floats.
    if (form.Highest != 0) {
        // The range test is written as a negation so that NaN, for which both comparisons are
        // false, is refused as well.
        if (!(value >= form.Lowest && value <= form.Highest) || std::trunc(value) != value) RaiseOutOfRange();
        return value;
    }
    if (form.Size == 2) return RoundToHalf(static_cast<float>(value));
    return form.Size == 4 ? static_cast<float>(value) : value;
}

// Half-precision numbers as bit patterns. `value` is one already.
std::uint16_t HalfBitsOf(double value) {
    const unsigned sign = std::signbit(value) ? 0x8000 : 0;
    if (std::isnan(value)) return 0x7E00;
    if (std::isinf(value)) return static_cast<std::uint16_t>(sign | 0x7C00);
    if (value == 0) return static_cast<std::uint16_t>(sign);
    // Numbers below 2^-14 have no smaller exponent to use, so they stay at -14 and get a fraction
    // below 1024.
    const int exponent = std::max(std::ilogb(value), -14);
    const auto fraction = static_cast<unsigned>(std::ldexp(std::fabs(value), 10 - exponent));
    // The fraction still contains its leading 1 as 1024, which adds one to the exponent field;
    // hence 14 and not the bias of 15. For 1.5 the fraction is 1536, and 14 * 1024 + 1536 is
    // 0x3E00. Below 2^-14 that 1 is missing and the field stays 0.
    return static_cast<std::uint16_t>(sign | ((static_cast<unsigned>(exponent + 14) << 10) + fraction));
}
double HalfOf(std::uint16_t bits) {
    const int exponent = bits >> 10 & 31, fraction = bits & 1023;
    // The reverse of HalfBitsOf: 0x3E00 has exponent 15 and fraction 512, so 1536 * 2^-10 gives
    // 1.5. Exponent 0 has no leading 1 and uses the scale of exponent 1, so the smallest step is
    // 2^-24.
    const double value = exponent < 31   ? std::ldexp(exponent == 0 ? fraction : 1024 + fraction, std::max(exponent, 1) - 25)
                         : fraction == 0 ? std::numeric_limits<double>::infinity()
                                         : std::numeric_limits<double>::quiet_NaN();
    return bits & 0x8000 ? -value : value;
}

void StoreElement(std::byte* to, const ElementForm& form, double value) {
    switch (form.Size) {
        case 2:
            return StoreLE<std::uint16_t>(to, HalfBitsOf(value));
        case 4:
            return StoreLE<float>(to, static_cast<float>(value));
        case 8:
            return StoreLE<double>(to, value);
        // Going through int gives negative numbers their two's complement byte, so -1 is stored as
        // 0xFF.
        default:
            *to = static_cast<std::byte>(static_cast<int>(value));
    }
}
double LoadElement(const std::byte* from, const ElementForm& form) {
    switch (form.Size) {
        case 2:
            return HalfOf(LoadLE<std::uint16_t>(from));
        case 4:
            return LoadLE<float>(from);
        case 8:
            return LoadLE<double>(from);
        default:
            // Both one-byte forms end up here, and the lowest value tells them apart: 0xFF is -1
            // for Int8 and 255 for UInt8.
            return form.Lowest < 0 ? LoadLE<std::int8_t>(from) : LoadLE<std::uint8_t>(from);
    }
}

[[noreturn]] void RaiseInvalidText() { throw EConvertError("Invalid vector string"); }

// What stands between the first opening bracket and the closing one behind it.
std::string_view BetweenBrackets(std::string_view text, char open, char close) {
    const std::size_t start = text.find(open);
    // The closing bracket is searched from the opening one on, so text in front of the brackets
    // and behind them is ignored.
    const std::size_t end = start == std::string_view::npos ? start : text.find(close, start);
    if (end == std::string_view::npos) RaiseInvalidText();
    return text.substr(start + 1, end - start - 1);
}

std::vector<std::string_view> SplitItems(std::string_view text) {
    // Blank text has no items, so that [] is read as an empty vector and not as one with an
    // unreadable element.
    if (text.find_first_not_of(' ') == std::string_view::npos) return {};
    auto items = SplitText(text, ",");
    for (auto& item : items) item = Trim(item);
    return items;
}

}  // namespace

double RoundToHalf(float single) {
    const double value = single;  // so that adding a half below is exact
    constexpr int smallestExponent = -14, fractionBits = 10;
    constexpr double largest = 65504;
    // Infinities and NaN pass unchanged, and adding 0.0 turns a negative zero into a plain one.
    if (!std::isfinite(value) || value == 0) return value + 0.0;
    const int exponent = std::max(std::ilogb(value), smallestExponent) - fractionBits;
    // The number is scaled until its last half-precision bit is worth 1, then rounded, with ties
    // going away from zero. 2049 has the exponent 1, so 1024.5 + 0.5 gives 1025, and the result is
    // 2050.
    const double magnitude = std::ldexp(std::floor(std::ldexp(std::fabs(value), -exponent) + 0.5), exponent);
    if (magnitude == 0) return 0;
    // The range is checked after rounding: 65519 still goes down to 65504, but 65520 goes up to
    // 65536 and becomes an infinity.
    return std::copysign(magnitude > largest ? std::numeric_limits<double>::infinity() : magnitude, value);
}

TVkVector::TVkVector(TDataType elementType, int dimension) : elementType_(elementType) {
    FormOf(elementType);  // raises for any other type
    // While this constructor runs, the limit comes from TVkVector::GetMaxDimension, even if a
    // derived class overrides it. With the dimension 0 the vector stays null.
    if (dimension != 0) TVkVector::SetDimension(dimension);
}

// The argument is ignored, and the dimension survives. Other methods call the base version by name
// when they change the null state, because this override would throw their elements away.
void TVkVector::SetIsNull(bool) {
    items_.clear();
    TVkSharedObject::SetIsNull(true);
}

void TVkVector::CheckDimension(int dimension) const {
    if (dimension >= 0 && dimension <= GetMaxDimension()) return;
    throw Exception(fmt::sprintf("Invalid vector dimensions. The value must be in range 0 - %d.", GetMaxDimension()));
}

void TVkVector::SetDimension(int dimension) {
    CheckDimension(dimension);
    dimension_ = dimension;
    SetCount(IsSparse() ? 0 : static_cast<std::size_t>(dimension));
    // An empty dense vector is null, but a sparse one without elements is a value whose elements
    // are all 0.
    TVkSharedObject::SetIsNull(dimension == 0 && !IsSparse());
}

void TVkVector::SetCount(std::size_t count) {
    if (elementType_ == dtVectorBit && count % 8 != 0) throw Exception("Dimension mismatch. The value must be a multiple of 8.");
    const std::size_t before = items_.size();
    items_.resize(count);
    // Added elements continue the numbering at their position plus one; those that were there keep
    // their values.
    for (std::size_t i = before; i < count; ++i) items_[i] = {static_cast<std::uint32_t>(i + 1), 0};
}

// Elements

void TVkVector::CheckIndex(int index) const {
    // Without a fixed dimension, the class limit bounds the index instead.
    const int last = dimension_ > 0 ? dimension_ : GetMaxDimension();
    if (index >= 1 && index <= last) return;
    throw Exception(fmt::sprintf("Index out of range. The value must be in range %d - %d.", 1, last));
}

double TVkVector::GetElement(int index) const {
    CheckIndex(index);
    const auto wanted = static_cast<std::uint32_t>(index);
    const auto item = std::ranges::lower_bound(items_, wanted, {}, &Item::Index);
    // An element that is not stored reads as 0, also in a null vector.
    return item != items_.end() && item->Index == wanted ? item->Value : 0;
}

void TVkVector::SetElement(int index, double value) {
    CheckIndex(index);
    // Rounding can raise, so it comes before the first change, and a refused number leaves the
    // vector as it was.
    const Item item{static_cast<std::uint32_t>(index), RoundTo(elementType_, value)};
    // A dense vector must have no gaps, so it is filled with zeros up to the index. After
    // SetIsNull the elements are gone but the dimension is not, and the first element set brings
    // all of them back. Bits still need a count that is a multiple of 8.
    if (!IsSparse() && item.Index > items_.size()) SetCount(std::max<std::size_t>(item.Index, dimension_));
    TVkSharedObject::SetIsNull(false);
    const auto place = std::ranges::lower_bound(items_, item.Index, {}, &Item::Index);
    if (place != items_.end() && place->Index == item.Index) {
        *place = item;
    } else {
        // Only sparse vectors get here, since a dense one has its element by now. Inserting at the
        // found place keeps the order.
        items_.insert(place, item);
    }
}

void TVkVector::SetIndexedValues(std::span<const Item> items) {
    if (!IsSparse()) {
        throw Exception("Cannot access a consistent vector as a sparse array. Use appropriate AsArray instead.");
    }
    items_.clear();
    TVkSharedObject::SetIsNull(false);
    for (const auto& item : items) {
        const int index = NarrowTo<int>(item.Index);
        // The dimension is widened before the index is checked, so a larger index extends the
        // vector: with dimension 5, the index 8 makes it 8.
        dimension_ = std::max(dimension_, index);
        CheckIndex(index);
        items_.push_back({item.Index, RoundTo(elementType_, item.Value)});
    }
    // The items may come in any order and repeat an index; the searches need them sorted and
    // unique.
    SortItems();
}

void TVkVector::Assign(const TVkVector& source) {
    // Sparse and dense vectors of the same number format are different types here, so neither can
    // be assigned to the other.
    if (source.elementType_ != elementType_) throw Exception("Invalid assign type");
    items_ = source.items_;
    dimension_ = source.dimension_;
    TVkSharedObject::SetIsNull(source.GetIsNull());
}

// In memory

Bytes TVkVector::GetBuffer() const {
    const auto& form = FormOf(elementType_);
    const auto size = form.Size;
    // The division by 8 leaves no rest, as bits are only accepted in multiples of 8. For a sparse
    // vector the buffer has the values without their indexes.
    Bytes bytes(size != 0 ? items_.size() * size : items_.size() / 8);
    for (std::size_t i = 0; i < items_.size(); ++i) {
        if (size != 0) StoreElement(&bytes[i * size], form, items_[i].Value);
        // Elements 1 and 3 of the first eight set the bits 0 and 2, which makes the byte 5.
        if (size == 0 && items_[i].Value != 0) bytes[i / 8] |= std::byte{1} << (i % 8);
    }
    return bytes;
}

void TVkVector::SetBuffer(std::span<const std::byte> bytes) {
    const auto& form = FormOf(elementType_);
    const auto size = form.Size, count = size != 0 ? bytes.size() / size : bytes.size() * 8;
    // The bytes carry no indexes, so for a sparse vector their number must match the elements it
    // already has, which keep their places.
    if ((size != 0 && bytes.size() % size != 0) || (IsSparse() && count != items_.size()))
        throw Exception("Invalid bytes number");
    if (!IsSparse()) SetCount(count);
    for (std::size_t i = 0; i < count; ++i) {
        items_[i].Value = size != 0 ? LoadElement(&bytes[i * size], form) : std::to_integer<int>(bytes[i / 8] >> (i % 8)) & 1;
    }
    TVkSharedObject::SetIsNull(count == 0 && !IsSparse());
}

void TVkVector::CheckHolds(TDataType smallest, TDataType largest) const {
    // Sparse types are shifted onto their dense counterparts, 51 to 44 for example, so one range
    // of constants covers both. The range works because the float types are numbered by ascending
    // size.
    const int type = IsSparse() ? elementType_ - dtSparseVectorFloat16 + dtVectorFloat16 : elementType_;
    if (type >= smallest && type <= largest) return;
    throw Exception(fmt::sprintf("Cannot access a %s vector as desired type", FormOf(elementType_).Name));
}

template <class T> std::vector<T> TVkVector::GetArray(TDataType smallest, TDataType largest) const {
    CheckHolds(smallest, largest);
    std::vector<T> values(IsSparse() ? static_cast<std::size_t>(dimension_) : items_.size());
    for (const auto& item : items_) {
        // A sparse vector without a fixed dimension starts with an empty array, which grows as far
        // as the last stored index. Gaps remain 0.
        if (item.Index > values.size()) values.resize(item.Index);
        values[item.Index - 1] = static_cast<T>(item.Value);
    }
    return values;
}

template <class Values> void TVkVector::SetArray(const Values& values, TDataType smallest, TDataType largest) {
    if (IsSparse()) throw Exception("Cannot access a sparse vector as a consistent array. Use AsSparseArray instead.");
    CheckHolds(smallest, largest);
    // This creates the elements with their indexes and sets the null state, so the loop only has
    // to fill in values. An empty array makes the vector null.
    SetDimension(NarrowTo<int>(values.size()));
    for (std::size_t i = 0; i < values.size(); ++i) items_[i].Value = RoundTo(elementType_, values[i]);
}

std::vector<std::uint16_t> TVkVector::GetAsHalfArray() const {
    const auto values = GetArray<double>(dtVectorFloat16, dtVectorFloat16);
    std::vector<std::uint16_t> halfs(values.size());
    std::ranges::transform(values, halfs.begin(), HalfBitsOf);
    return halfs;
}
std::vector<float> TVkVector::GetAsFloatArray() const { return GetArray<float>(dtVectorFloat16, dtVectorFloat32); }
std::vector<double> TVkVector::GetAsDoubleArray() const {
    if (IsSparse()) throw Exception("Cannot access a sparse vector as a consistent array. Use AsSparseArray instead.");
    return GetArray<double>(dtVectorFloat16, dtVectorFloat64);
}
std::vector<std::int8_t> TVkVector::GetAsShortIntArray() const { return GetArray<std::int8_t>(dtVectorInt8, dtVectorInt8); }
std::vector<std::uint8_t> TVkVector::GetAsByteArray() const { return GetArray<std::uint8_t>(dtVectorUInt8, dtVectorUInt8); }
std::vector<bool> TVkVector::GetAsBitArray() const { return GetArray<bool>(dtVectorBit, dtVectorBit); }

void TVkVector::SetAsHalfArray(std::span<const std::uint16_t> halfs) {
    std::vector<double> values(halfs.size());
    std::ranges::transform(halfs, values.begin(), HalfOf);
    SetArray(values, dtVectorFloat16, dtVectorFloat16);
}
void TVkVector::SetAsFloatArray(std::span<const float> values) { SetArray(values, dtVectorFloat16, dtVectorFloat32); }
void TVkVector::SetAsDoubleArray(std::span<const double> values) { SetArray(values, dtVectorFloat16, dtVectorFloat64); }
void TVkVector::SetAsShortIntArray(std::span<const std::int8_t> values) { SetArray(values, dtVectorInt8, dtVectorInt8); }
void TVkVector::SetAsByteArray(std::span<const std::uint8_t> values) { SetArray(values, dtVectorUInt8, dtVectorUInt8); }
void TVkVector::SetAsBitArray(const std::vector<bool>& values) { SetArray(values, dtVectorBit, dtVectorBit); }

int Compare(const TVkVector& a, const TVkVector& b) {
    if (a.GetElementType() != b.GetElementType()) throw Exception("Invalid compare type");
    const auto &left = a.GetIndexedValues(), &right = b.GetIndexedValues();
    if (left.size() != right.size()) return left.size() < right.size() ? -1 : 1;
    if (a.GetElementType() == dtVectorBit) {
        // Whole bytes are compared, and the first element is the lowest bit. If only element 2 is
        // set the byte is 2, which is greater than the 1 for element 1 alone.
        const auto order = a.GetBuffer() <=> b.GetBuffer();
        return (order > 0) - (order < 0);
    }
    const double tolerance = FormOf(a.GetElementType()).Tolerance;
    for (std::size_t i = 0; i < left.size(); ++i) {
        const double difference = left[i].Value - right[i].Value;
        // The tolerance is an absolute distance, not relative to the size of the numbers. It is 0
        // for Float16 and the whole numbers, where any difference decides.
        if (std::fabs(difference) > tolerance) return difference < 0 ? -1 : 1;
    }
    return 0;
}

// Texts

std::string TVkVector::ToText(int scale) const {
    const auto elementToText = [&](double value) {
        if (scale != AllDecimals) return fmt::sprintf("%.*f", scale, value);
        // Only Float64 needs a double here; a float holds the numbers of all other element types
        // exactly.
        return FormOf(elementType_).Size == 8 ? FloatToText(value, 0) : FloatToText(static_cast<float>(value), 0);
    };
    std::string text(1, IsSparse() ? '{' : '[');
    for (const Item& item : items_) {
        if (text.size() > 1) text += ',';
        if (IsSparse()) text += std::to_string(item.Index) + ':';
        text += elementToText(item.Value);
    }
    if (!IsSparse()) return text += ']';
    // A vector that grew with its elements has no dimension of its own, so the last index, which
    // is the largest, is written: {1:2,7:3}/7. Reading that text back fixes the dimension at 7.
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
    // The dimension must be known before the loop, where CheckIndex measures sparse indexes
    // against it: {6:1}/5 is refused.
    dimension_ = IsSparse() ? ParseInt32(Trim(text.substr(slash + 1))) : NarrowTo<int>(items.size());
    items_.clear();
    items_.reserve(items.size());
    if (elementType_ == dtVectorBit) SetCount(items.size()), items_.clear();  // raises for the wrong number
    TVkSharedObject::SetIsNull(items.empty() && !IsSparse());                 // the elements of a sparse vector may all be zero
    int index = 0;
    for (auto value : items) {
        // FetchToken takes the index and the colon off the front of a sparse item and leaves the
        // number in value. Dense elements are simply counted.
        IsSparse() ? CheckIndex(index = ParseInt32(FetchToken(value, ":"))) : void(++index);
        items_.push_back({static_cast<std::uint32_t>(index), RoundTo(elementType_, ParseDouble(value))});
    }
    if (IsSparse()) SortItems();
}

// Of several items with one index the last counts.
void TVkVector::SortItems() {
    std::ranges::stable_sort(items_, {}, &Item::Index);
    // The stable sort keeps equal indexes in the order given, and going backwards unique keeps the
    // last of each. The survivors gather at the back, so the front is erased. From 3:1, 1:5, 3:2
    // the sort makes 1:5, 3:1, 3:2, and 1:5, 3:2 remain.
    const auto end = std::unique(items_.rbegin(), items_.rend(), [](const Item& a, const Item& b) { return a.Index == b.Index; });
    items_.erase(items_.begin(), end.base());
}
