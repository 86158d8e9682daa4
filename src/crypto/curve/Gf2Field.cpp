/*
 * Calculates with binary polynomials modulo a fixed one, packed 64 coefficients to a limb.
 * Multiply and Square build a product of double length, which Reduce folds back below the degree;
 * Modulo feeds longer input through the same Reduce, limb by limb. Inverse is a chain of Square
 * and Multiply. The constructor fixes the degree, the limb count and the lower terms, which steer
 * all loops, so the work depends on the field and not on the elements.
 */
#include "crypto/curve/Gf2Field.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "crypto/QsError.h"

namespace {

// The product of two limbs without carries. Only every fifth bit takes part in each multiplication, so that the sums
// in between have room, and what they carry is cut off.
WideLimb MultiplyWithoutCarry(Limb a, Limb b) {
    constexpr WideLimb EveryFifth = WideLimb{0x2108421084210842} << 64 | 0x1084210842108421;
    WideLimb product = 0;
#pragma GCC unroll 5
    for (int i = 0; i < 5; ++i) {
#pragma GCC unroll 5
        for (int j = 0; j < 5; ++j) {
            // A limb has at most 13 bits at a distance of five, so at most 13 ones meet in a
            // column. That sum fits into four bits and does not reach the next column, and its
            // lowest bit is the XOR that is wanted.
            const WideLimb part = WideLimb{a & static_cast<Limb>(EveryFifth << i)} * (b & static_cast<Limb>(EveryFifth << j));
            product ^= part & EveryFifth << (i + j) % 5;
        }
    }
    return product;
}

// Puts a zero behind each bit.
Limb Spread(Limb half) {
    // Needs the upper 32 bits to be zero. Each step halves the groups and doubles their number:
    // 1011 ends as 1000101.
    half = (half | half << 16) & 0x0000FFFF0000FFFF;
    half = (half | half << 8) & 0x00FF00FF00FF00FF;
    half = (half | half << 4) & 0x0F0F0F0F0F0F0F0F;
    half = (half | half << 2) & 0x3333333333333333;
    return (half | half << 1) & 0x5555555555555555;
}

}  // namespace

Gf2Field::Gf2Field(const TBigInteger& polynomial)
    : degree_(std::max<std::size_t>(polynomial.BitCount(), 1) - 1), limbs_(degree_ / 64 + 1) {
    // Going downwards puts the highest exponent first, and Reduce relies on that. A zero
    // polynomial gets degree 0 and no lower terms, so the check below rejects it.
    for (std::size_t bit = degree_; bit-- > 0;)
        if (polynomial.TestBit(bit)) lowerTerms_.push_back(bit);
    const bool hasRightTerms = lowerTerms_.size() == 2 || lowerTerms_.size() == 4;
    if (!hasRightTerms || limbs_ > MaxLimbs) throw EQsError(TQsErrorCode::seInvalidInputArgs);
}

Gf2Field::Element Gf2Field::Modulo(const TBigInteger& polynomial) const {
    Element rest{};
    const auto limbs = polynomial.GetLimbs();
    for (std::size_t i = limbs.size(); i-- > 0;) {
        // Horner's scheme with x^64: the rest so far moves up by one limb and the next lower limb
        // takes the free place. Reducing each time keeps the rest within limbs_.
        Product next{limbs[i]};
        std::copy_n(rest.begin(), limbs_, next.begin() + 1);
        rest = Reduce(next);
    }
    return rest;
}

Gf2Field::Element Gf2Field::Add(const Element& a, const Element& b) const {
    Element sum;
    for (std::size_t i = 0; i < MaxLimbs; ++i) sum[i] = a[i] ^ b[i];
    return sum;
}

Gf2Field::Element Gf2Field::Multiply(const Element& a, const Element& b) const {
    Product product{};
    for (std::size_t i = 0; i < limbs_; ++i) {
        for (std::size_t j = 0; j < limbs_; ++j) {
            const WideLimb part = MultiplyWithoutCarry(a[i], b[j]);
            product[i + j] ^= static_cast<Limb>(part);
            product[i + j + 1] ^= static_cast<Limb>(part >> 64);
        }
    }
    return Reduce(product);
}

Gf2Field::Element Gf2Field::Square(const Element& a) const {
    Product product{};
    for (std::size_t i = 0; i < limbs_; ++i) {
        // In a square the mixed terms occur twice and cancel, so bit k just moves to bit 2k and
        // limb i fills limbs 2i and 2i + 1.
        product[2 * i] = Spread(a[i] & 0xFFFFFFFF);
        product[2 * i + 1] = Spread(a[i] >> 32);
    }
    return Reduce(product);
}

// x^degree equals the sum of the lower terms, so whatever stands above it comes back once for each of them.
Gf2Field::Element Gf2Field::Reduce(Product& product) const {
    // With a gap of at least 64 between the two highest exponents, a limb that is folded down
    // lands wholly below itself, so whole limbs can be moved at once.
    if (degree_ - lowerTerms_[0] < 64) {
        ReduceBits(product);
    } else {
        ReduceLimbs(product);
    }
    Element result{};
    std::copy_n(product.begin(), limbs_, result.begin());
    return result;
}

// No curve needs this: what comes back may still stand in the same limb.
void Gf2Field::ReduceBits(Product& product) const {
    // Downwards, because a bit may come back at or above the degree and is then met again. For x^4
    // + x + 1, bit 6 returns at bits 3 and 2.
    for (std::size_t bit = 128 * limbs_; bit-- > degree_;) {
        const Limb isSet = product[bit / 64] >> bit % 64 & 1;
        product[bit / 64] ^= isSet << bit % 64;
        for (const std::size_t term : lowerTerms_) {
            const std::size_t lower = bit - degree_ + term;
            product[lower / 64] ^= isSet << lower % 64;
        }
    }
}

void Gf2Field::ReduceLimbs(Product& product) const {
    const auto addAt = [&](std::size_t bit, Limb limb) {
        const WideLimb shifted = WideLimb{limb} << bit % 64;
        product[bit / 64] ^= static_cast<Limb>(shifted);
        product[bit / 64 + 1] ^= static_cast<Limb>(shifted >> 64);
    };
    for (std::size_t i = 2 * limbs_ - 1; i >= limbs_; --i) {
        const Limb limb = std::exchange(product[i], 0);
        // Bit 0 of limb i stands for x^(64i), which returns at 64i - degree + term. With degree
        // 163 and the term x^7, limb 3 comes back from bit 192 - 163 + 7 = 36 on.
        for (const std::size_t term : lowerTerms_) addAt(64 * i - degree_ + term, limb);
    }
    Limb& top = product[limbs_ - 1];
    // The top limb kept can still hold bits from the degree upwards. They are cleared before they
    // are added lower down, and thanks to the gap they stay below the degree, so one round is
    // enough.
    const Limb above = top >> degree_ % 64;
    top ^= above << degree_ % 64;
    for (const std::size_t term : lowerTerms_) addAt(term, above);
}

// a^(2^degree - 2). `power` is a^(2^count - 1), and its count grows along the bits of degree - 1.
Gf2Field::Element Gf2Field::Inverse(const Element& a) const {
    Element power = a;
    std::size_t count = 1;
    // The highest bit of degree - 1 is covered by the initial count of 1. For degree 163 the count
    // runs 1, 2, 5, 10, 20, 40, 81, 162. Squaring `count` times and multiplying doubles the count;
    // one more squaring and a factor `a` add 1.
    for (int bit = std::bit_width(degree_ - 1) - 2; bit >= 0; --bit) {
        Element shifted = power;
        for (std::size_t i = 0; i < count; ++i) shifted = Square(shifted);
        power = Multiply(shifted, power);
        count *= 2;
        if (((degree_ - 1) >> bit & 1) != 0) {
            power = Multiply(Square(power), a);
            ++count;
        }
    }
    // Doubles the exponent 2^(degree - 1) - 1, which gives 2^degree - 2.
    return Square(power);
}
