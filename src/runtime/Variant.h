#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "runtime/Bytes.h"
#include "runtime/DateTime.h"
#include "runtime/Number.h"
#include "runtime/Ref.h"

// The kinds of a Variant. CompareVariants orders values of unlike kinds by these numbers.
enum class VarType : std::uint16_t {
    Empty = 0,
    Null = 1,
    Int16 = 2,
    Int32 = 3,
    Single = 4,
    Double = 5,
    Currency = 6,
    DateTime = 7,
    WideText = 8,
    Bool = 11,
    Int8 = 16,
    UInt8 = 17,
    UInt16 = 18,
    UInt32 = 19,
    Int64 = 20,
    UInt64 = 21,
    Text = 256,
    Bcd = 271,
    SQLTimeStamp = 272,
    SQLTimeStampOffset = 273,
    Bytes = 0x2011,
    Array = 0x600C,
    Object = 0x400D
};

// One of the types of a std::variant.
template <class T, class Variants>
concept AlternativeOf = std::constructible_from<Variants, std::in_place_type_t<T>, T>;

// One value of any kind: a property, a parameter, a field. Empty (never set) and Null are kept apart, but both read as null. So
// does an object that holds no value. Conversions are checked: a number that does not fit raises ERangeError, a kind that makes
// no sense EVariantError.
class Variant {
public:
    struct NullValue {};
    using Array = std::shared_ptr<std::vector<Variant>>;  // shared on copy: the values of a parameter for many rows
    using Held = std::variant<std::monostate, NullValue, bool, std::int8_t, std::int16_t, std::int32_t, std::int64_t,
                              std::uint8_t, std::uint16_t, std::uint32_t, std::uint64_t, float, double, ::Currency, ::DateTime,
                              std::string, std::u16string, ::Bytes, std::shared_ptr<const TBcd>, TSQLTimeStamp,
                              TSQLTimeStampOffset, Array, Ref<TSharedObject>>;

    Variant() = default;
    // Exactly one of the types above, so that the kind never changes silently...
    template <AlternativeOf<Held> T> Variant(T value) : held_(std::in_place_type<T>, std::move(value)) {}
    // ...or another form of one of them.
    Variant(std::same_as<std::string_view> auto text) : Variant(std::string(text)) {}
    Variant(std::same_as<const char*> auto text) : Variant(std::string(text)) {}
    Variant(std::same_as<TBcd> auto value) : Variant(std::make_shared<const TBcd>(value)) {}
    template <std::derived_from<TSharedObject> T> Variant(Ref<T> object) : held_(Ref<TSharedObject>(std::move(object))) {}

    VarType Type() const;
    bool IsNull() const {
        const auto* object = Get<Ref<TSharedObject>>();
        return held_.index() < 2 || (object && (!*object || (*object)->GetIsNull()));
    }
    bool IsText() const { return Get<std::string>() || Get<std::u16string>(); }
    bool IsWhole() const;   // a bool or an integer of any size
    bool IsNumber() const;  // the kinds that compare by value: integers but UInt64, floats, Currency
    // The held value, or nullptr for another kind.
    template <class T> const T* Get() const { return std::get_if<T>(&held_); }
    // The held object, or nullptr when it is of another class.
    template <std::derived_from<TSharedObject> T> T* Get() const {
        const auto* object = Get<Ref<TSharedObject>>();
        return object ? dynamic_cast<T*>(object->Get()) : nullptr;
    }

    bool ToBool() const;
    std::int64_t ToInt64() const;
    std::uint64_t ToUInt64() const;
    std::int32_t ToInt32() const;
    double ToDouble() const;
    long double ToExtended() const;  // exact for every 64-bit integer
    ::DateTime ToDateTime() const;
    std::string ToText() const;

private:
    friend std::partial_ordering Compare(const Variant& a, const Variant& b);

    Held held_;
};

bool operator==(const Variant& a, const Variant& b);  // Null equals Null and nothing else
// Numbers by value, equal kinds in their own order; else unordered.
std::partial_ordering Compare(const Variant& a, const Variant& b);
