#pragma once

#include <array>

#include "crypto/math/Limbs.h"

// The numbers modulo a prime of N limbs, whose top limb is not zero. Elements are in Montgomery's form.
// Time and memory access do not depend on them. A constexpr field has its constants worked out by the compiler.
template <std::size_t N> class PrimeField {
public:
    using Element = std::array<Limb, N>;

    constexpr explicit PrimeField(const Element& prime) : prime_(prime), inverse_(NegativeInverse(prime[0])) {
        std::array<Limb, N + 1> scratch{};
        SquareOfRadix(square_.data(), prime_.data(), inverse_, N, scratch.data());
    }

    // Numbers that do not lie below the prime are reduced.
    constexpr Element FromNumber(const Element& number) const { return Multiply(number, square_); }
    constexpr Element FromNumber(Limb number) const { return FromNumber(Element{number}); }
    constexpr Element ToNumber(const Element& a) const { return Multiply(a, Element{1}); }
    constexpr const Element& Prime() const { return prime_; }

    [[gnu::always_inline]] constexpr Element Add(const Element& a, const Element& b) const {
        Element result, scratch;
        AddModulo(result.data(), a.data(), b.data(), prime_.data(), N, scratch.data());
        return result;
    }
    [[gnu::always_inline]] constexpr Element Subtract(const Element& a, const Element& b) const {
        Element result;
        SubtractModulo(result.data(), a.data(), b.data(), prime_.data(), N);
        return result;
    }
    constexpr Element Multiply(const Element& a, const Element& b) const {
        Element result;
        std::array<Limb, N + 1> scratch;
        MultiplyMontgomery(result.data(), a.data(), b.data(), prime_.data(), inverse_, N, scratch.data());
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
        SubtractLimbs(exponent.data(), prime_.data(), Two.data(), N);
        return Power(a, exponent);
    }

private:
    Element prime_;
    Limb inverse_;
    Element square_{};  // of the radix
};
