#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "crypto/Random.h"
#include "crypto/math/Limbs.h"
#include "runtime/Bytes.h"

using LimbVector = std::vector<Limb, WipingAllocator<Limb>>;

// A whole number of any size. It wipes its memory, so it may hold keys; but only ModPow takes care that its time tells
// nothing about the values.
class TBigInteger {
public:
    TBigInteger() = default;  // 0, as is one that was moved away
    TBigInteger(const TBigInteger&) = default;
    TBigInteger(TBigInteger&& other) noexcept
        : magnitude_(std::move(other.magnitude_)), negative_(std::exchange(other.negative_, false)) {}
    TBigInteger& operator=(const TBigInteger&) = default;
    TBigInteger& operator=(TBigInteger&& other) noexcept {
        magnitude_ = std::move(other.magnitude_);
        negative_ = std::exchange(other.negative_, false);
        return *this;
    }
    TBigInteger(std::int64_t value);  // implicit: numbers mix with literals
    // The unsigned number in big-endian bytes; none are 0.
    explicit TBigInteger(std::span<const std::byte> bytes);
    // Digits of a radix from 2 to 36 in either case, with "-" in front of a negative number. Blanks around them are ignored.
    TBigInteger(std::string_view text, int radix);
    // The lowest limb first.
    explicit TBigInteger(std::span<const Limb> limbs) : magnitude_(limbs.begin(), limbs.end()) { Normalize(); }

    std::string ToString(int radix = 10) const;
    // The number without its sign, the lowest limb first and no zero at the top.
    std::span<const Limb> GetLimbs() const { return magnitude_; }
    // Big-endian, as few bytes as possible, but at least one. Not for negative numbers.
    SecretBytes GetBytes() const;
    // The same with zeros in front; a number that needs more than `size` bytes is refused.
    SecretBytes GetBytesPadded(std::size_t size) const;

    SecretBytes GetBytesLE() const;  // as GetBytes, the lowest byte first
    // The lowest bits; of a negative number those of its two's complement.
    std::uint64_t ToInt64() const { return IsZero() ? 0 : negative_ ? -magnitude_[0] : magnitude_[0]; }
    std::uint32_t ToInt32() const { return static_cast<std::uint32_t>(ToInt64()); }

    bool IsNegative() const { return negative_; }
    bool IsZero() const { return magnitude_.empty(); }
    bool IsNonPositive() const { return negative_ || IsZero(); }
    bool IsOdd() const { return !IsZero() && (magnitude_[0] & 1) != 0; }
    // Of a number that is not negative; 0 has none.
    std::size_t BitCount() const;
    bool TestBit(std::size_t bit) const;
    void SetBit(std::size_t bit);

    std::strong_ordering operator<=>(const TBigInteger& other) const;
    bool operator==(const TBigInteger& other) const = default;

    TBigInteger operator-() const;
    friend TBigInteger operator+(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator-(const TBigInteger& a, const TBigInteger& b) { return a + -b; }
    friend TBigInteger operator*(const TBigInteger& a, const TBigInteger& b);
    // Rounds towards zero.
    friend TBigInteger operator/(const TBigInteger& a, const TBigInteger& b);
    // Of the number without its sign, which stays.
    friend TBigInteger operator<<(const TBigInteger& a, std::size_t bits);
    friend TBigInteger operator>>(const TBigInteger& a, std::size_t bits);

    // As if negative numbers had endless ones in front of their two's complement.
    friend TBigInteger operator&(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator|(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator^(const TBigInteger& a, const TBigInteger& b);

    static TBigInteger Abs(const TBigInteger& a) { return a.negative_ ? -a : a; }
    // The residue from 0 to |m| - 1, also of a negative number. That is not what % does, so there is no %.
    static TBigInteger Modulo(const TBigInteger& a, const TBigInteger& m);
    static TBigInteger ModMultiply(const TBigInteger& a, const TBigInteger& b, const TBigInteger& m) { return Modulo(a * b, m); }
    static TBigInteger Gcd(const TBigInteger& a, const TBigInteger& b);
    static TBigInteger ModInverse(const TBigInteger& a, const TBigInteger& m);
    // base ^ exponent modulo |m|. For an odd m neither time nor memory access depends on the values, only on their sizes.
    static TBigInteger ModPow(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m);
    // The same, much faster for the short exponents of public keys, but it gives the exponent away.
    static TBigInteger ModPowPublic(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m);

    // A random number of exactly so many bits. The two top bits are set when the size is a multiple of 32, so that
    // the product of two such primes has full length too.
    static TBigInteger GenRandomBits(std::size_t bits, IQsRandom& random = DefaultRandom());
    static TBigInteger GenPseudoPrime(std::size_t bits, int confidence = DefaultConfidence, IQsRandom& random = DefaultRandom());
    // Each round finds a composite number, however it was chosen, with a probability of at least 3/4. One is always done.
    bool IsProbablePrime(int confidence = DefaultConfidence) const;

private:
    static constexpr int DefaultConfidence = 64;

    void Normalize();
    LimbVector Complement(std::size_t size) const;
    template <class Operation> static TBigInteger Combine(const TBigInteger& a, const TBigInteger& b, Operation combine);
    static TBigInteger Divide(const TBigInteger& a, const TBigInteger& b, TBigInteger& remainder);
    static TBigInteger Power(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m, bool isPublic);
    bool PassesMillerRabin(int rounds) const;

    LimbVector magnitude_;  // the lowest limb first, none at the top is zero
    bool negative_ = false;
};
