#pragma once

#include <array>

#include "crypto/math/Limbs.h"

// A prime of N limbs, whose top limb is not zero, and what its arithmetic needs.
template <std::size_t N> struct PrimeOfSize {
    using Element = std::array<Limb, N>;

    constexpr explicit PrimeOfSize(const Element& prime) : Prime(prime), Inverse(NegativeInverse(prime[0])) {
        std::array<Limb, N + 1> scratch{};
        SquareOfRadix(Square.data(), Prime.data(), Inverse, N, scratch.data());
    }

    Element Prime;
    Limb Inverse;
    Element Square{};  // of the radix
};

// The same for one that the compiler knows, which is faster.
template <std::array Value> struct KnownPrime {
    using Element = std::remove_const_t<decltype(Value)>;
    static constexpr Element Prime = Value;
    static constexpr Limb Inverse = NegativeInverse(Value[0]);
    static constexpr Element Square = PrimeOfSize<Value.size()>(Value).Square;
};

// The numbers modulo a prime. Elements are in Montgomery's form. Time and memory access do not depend on them.
template <std::size_t N, class Modulus = PrimeOfSize<N>> class PrimeField {
public:
    using Element = std::array<Limb, N>;

    constexpr PrimeField() = default;
    constexpr explicit PrimeField(const Element& prime) : modulus_(prime) {}

    // Numbers that do not lie below the prime are reduced.
    constexpr Element FromNumber(const Element& number) const { return Multiply(number, modulus_.Square); }
    constexpr Element FromNumber(Limb number) const { return FromNumber(Element{number}); }
    constexpr Element ToNumber(const Element& a) const { return Multiply(a, Element{1}); }
    constexpr const Element& Prime() const { return modulus_.Prime; }

    [[gnu::always_inline]] constexpr Element Add(const Element& a, const Element& b) const {
        Element result, scratch;
        AddModulo(result.data(), a.data(), b.data(), modulus_.Prime.data(), N, scratch.data());
        return result;
    }
    [[gnu::always_inline]] constexpr Element Subtract(const Element& a, const Element& b) const {
        Element result;
        SubtractModulo(result.data(), a.data(), b.data(), modulus_.Prime.data(), N);
        return result;
    }
    constexpr Element Multiply(const Element& a, const Element& b) const {
        Element result;
        std::array<Limb, N + 1> scratch;
        MultiplyMontgomery(result.data(), a.data(), b.data(), modulus_.Prime.data(), modulus_.Inverse, N, scratch.data());
        return result;
    }
    constexpr Element Square(const Element& a) const { return Multiply(a, a); }
    constexpr Element Square(Element a, int times) const {
        for (; times > 0; --times) a = Square(a);
        return a;
    }

    // The exponent is a constant of the algorithm, not a secret.
    constexpr Element Power(const Element& a, const Element& exponent) const {
        std::array<Element, 16> powers{FromNumber(1)};
        for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = Multiply(powers[i - 1], a);
        Element result = powers[0];
        for (std::size_t nibble = 16 * N; nibble-- > 0;) {
            result = Square(result, 4);
            if (const Limb digit = exponent[nibble / 16] >> nibble % 16 * 4 & 15; digit != 0)
                result = Multiply(result, powers[digit]);
        }
        return result;
    }
    // 0 gives 0.
    constexpr Element Inverse(const Element& a) const {
        constexpr Element Two{2};
        Element exponent;
        SubtractLimbs(exponent.data(), modulus_.Prime.data(), Two.data(), N);
        return Power(a, exponent);
    }

private:
    [[no_unique_address]] Modulus modulus_;
};
