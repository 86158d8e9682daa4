#pragma once

#include <array>

#include "crypto/math/Limbs.h"

// The numbers modulo 2^255 - 19, in five parts of 51 bits. The bits above them leave room for carries, so that sums and
// differences need not care about any. Time and memory access do not depend on the elements.
//
// A product has parts of hardly more than 51 bits. Factors may have parts below 2^54: the difference of two products with
// up to two more products added. What is subtracted is a product or the sum of two.
class Field25519 {
public:
    using Element = std::array<Limb, 5>;
    using Number = std::array<Limb, 4>;

    static constexpr Number Prime{~Limb{0} - 18, ~Limb{0}, ~Limb{0}, ~Limb{0} >> 1};

    // Of a number below 2^255.
    static constexpr Element FromNumber(const Number& n) {
        return {n[0] & Mask, (n[0] >> 51 | n[1] << 13) & Mask, (n[1] >> 38 | n[2] << 26) & Mask, (n[2] >> 25 | n[3] << 39) & Mask,
                n[3] >> 12};
    }
    // Below the prime.
    static constexpr Number ToNumber(const Element& a) {
        Element n = a;
        for (int round = 0; round < 2; ++round) n[0] += 19 * Carry(n);
        // 19 more reach 2^255 when this is the prime or above.
        Limb isAbove = 19;
        for (const Limb part : n) isAbove = (part + isAbove) >> 51;
        n[0] += 19 * isAbove;
        Carry(n);
        return {n[0] | n[1] << 51, n[1] >> 13 | n[2] << 38, n[2] >> 26 | n[3] << 25, n[3] >> 39 | n[4] << 12};
    }
    static constexpr bool AreEqual(const Element& a, const Element& b) { return ToNumber(a) == ToNumber(b); }

    static constexpr Element Add(const Element& a, const Element& b) {
        return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3], a[4] + b[4]};
    }
    static constexpr Element Subtract(const Element& a, const Element& b) {
        // Four times the prime, so that no part becomes negative.
        constexpr Limb Lowest = 4 * (Mask - 18), Other = 4 * Mask;
        return {a[0] + Lowest - b[0], a[1] + Other - b[1], a[2] + Other - b[2], a[3] + Other - b[3], a[4] + Other - b[4]};
    }
    static constexpr Element Multiply(const Element& a, const Element& b) {
        // What lies at 2^255 and above comes back 19 times.
        const Element c{0, 19 * b[1], 19 * b[2], 19 * b[3], 19 * b[4]};
        return Reduce(Wide(a[0], b[0]) + Wide(a[1], c[4]) + Wide(a[2], c[3]) + Wide(a[3], c[2]) + Wide(a[4], c[1]),
                      Wide(a[0], b[1]) + Wide(a[1], b[0]) + Wide(a[2], c[4]) + Wide(a[3], c[3]) + Wide(a[4], c[2]),
                      Wide(a[0], b[2]) + Wide(a[1], b[1]) + Wide(a[2], b[0]) + Wide(a[3], c[4]) + Wide(a[4], c[3]),
                      Wide(a[0], b[3]) + Wide(a[1], b[2]) + Wide(a[2], b[1]) + Wide(a[3], b[0]) + Wide(a[4], c[4]),
                      Wide(a[0], b[4]) + Wide(a[1], b[3]) + Wide(a[2], b[2]) + Wide(a[3], b[1]) + Wide(a[4], b[0]));
    }
    static constexpr Element Square(const Element& a) {
        const Limb twice0 = 2 * a[0], twice1 = 2 * a[1], c3 = 19 * a[3], c4 = 19 * a[4];
        return Reduce(
            Wide(a[0], a[0]) + Wide(twice1, c4) + Wide(2 * a[2], c3), Wide(twice0, a[1]) + Wide(2 * a[2], c4) + Wide(a[3], c3),
            Wide(twice0, a[2]) + Wide(a[1], a[1]) + Wide(2 * a[3], c4), Wide(twice0, a[3]) + Wide(twice1, a[2]) + Wide(a[4], c4),
            Wide(twice0, a[4]) + Wide(twice1, a[3]) + Wide(a[2], a[2]));
    }
    static constexpr Element Square(Element a, int times) {
        for (; times > 0; --times) a = Square(a);
        return a;
    }

    // a^(p - 2); 0 gives 0.
    static constexpr Element Inverse(const Element& a) {
        const Element cube = Join(a, 1, a), eleventh = Join(a, 3, cube);
        return Join(PowerOf250Ones(a), 5, eleventh);
    }
    // a^((p - 5) / 8), the first step to a square root.
    static constexpr Element RootPower(const Element& a) { return Join(PowerOf250Ones(a), 2, a); }

private:
    static constexpr Limb Mask = (Limb{1} << 51) - 1;

    static constexpr WideLimb Wide(Limb a, Limb b) { return WideLimb{a} * b; }

    // Cuts all parts to 51 bits. Returns what goes beyond the top one.
    static constexpr Limb Carry(Element& a) {
        Limb carry = 0;
        for (Limb& part : a) {
            part += carry;
            carry = part >> 51;
            part &= Mask;
        }
        return carry;
    }
    static constexpr Element Reduce(WideLimb a, WideLimb b, WideLimb c, WideLimb d, WideLimb e) {
        b += static_cast<Limb>(a >> 51);
        c += static_cast<Limb>(b >> 51);
        d += static_cast<Limb>(c >> 51);
        e += static_cast<Limb>(d >> 51);
        const Limb lowest = (static_cast<Limb>(a) & Mask) + 19 * static_cast<Limb>(e >> 51);
        return {lowest & Mask, (static_cast<Limb>(b) & Mask) + (lowest >> 51), static_cast<Limb>(c) & Mask,
                static_cast<Limb>(d) & Mask, static_cast<Limb>(e) & Mask};
    }

    // a^(2^squares) * b: the exponent of b behind that of a.
    static constexpr Element Join(const Element& a, int squares, const Element& b) { return Multiply(Square(a, squares), b); }
    // a^(2^250 - 1), with which both exponents begin.
    static constexpr Element PowerOf250Ones(const Element& a) {
        const Element ones2 = Join(a, 1, a), ones5 = Join(Join(ones2, 2, ones2), 1, a), ones10 = Join(ones5, 5, ones5);
        const Element ones20 = Join(ones10, 10, ones10), ones50 = Join(Join(ones20, 20, ones20), 10, ones10);
        const Element ones100 = Join(ones50, 50, ones50);
        return Join(Join(ones100, 100, ones100), 50, ones50);
    }
};
