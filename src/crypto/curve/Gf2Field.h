#pragma once

#include <array>
#include <vector>

#include "crypto/math/BigInteger.h"

// The polynomials with binary coefficients modulo one of three or five terms: bit i is the coefficient of x^i.
// Time and memory access do not depend on the elements. Adding and subtracting both are XOR.
class Gf2Field {
public:
    static constexpr std::size_t MaxLimbs = 9;
    using Element = std::array<Limb, MaxLimbs>;

    // Other polynomials and longer ones: seInvalidInputArgs.
    explicit Gf2Field(const TBigInteger& polynomial);

    std::size_t Degree() const { return degree_; }

    Element Modulo(const TBigInteger& polynomial) const;  // of any length
    Element Add(const Element& a, const Element& b) const;
    Element Multiply(const Element& a, const Element& b) const;
    Element Square(const Element& a) const;
    // 0 gives 0.
    Element Inverse(const Element& a) const;

private:
    using Product = std::array<Limb, 2 * MaxLimbs>;

    Element Reduce(Product& product) const;
    void ReduceLimbs(Product& product) const;
    void ReduceBits(Product& product) const;

    std::size_t degree_;
    std::size_t limbs_;
    std::vector<std::size_t> lowerTerms_;  // exponents of all terms but the first
};
