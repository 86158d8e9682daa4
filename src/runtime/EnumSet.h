#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>

// A set of members of an enumeration, of at most 64, in one word. Members keep the order of the enumeration.
template <class E> class EnumSet {
public:
    constexpr EnumSet() = default;
    constexpr EnumSet(std::initializer_list<E> members) {
        for (E member : members) Insert(member);
    }

    constexpr bool Contains(E member) const { return (bits_ & Bit(member)) != 0; }
    constexpr void Insert(E member) { bits_ |= Bit(member); }
    constexpr void Remove(E member) { bits_ &= ~Bit(member); }
    constexpr bool IsEmpty() const { return bits_ == 0; }
    // The set must not be empty.
    constexpr E Min() const { return static_cast<E>(std::countr_zero(bits_)); }
    constexpr E Max() const { return static_cast<E>(63 - std::countl_zero(bits_)); }
    constexpr EnumSet& operator|=(EnumSet other) {
        bits_ |= other.bits_;
        return *this;
    }
    constexpr bool operator==(const EnumSet&) const = default;

private:
    static constexpr std::uint64_t Bit(E member) { return std::uint64_t{1} << static_cast<unsigned>(member); }

    std::uint64_t bits_ = 0;
};
