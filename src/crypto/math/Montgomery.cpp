/*
 * Calculates modulo an odd m in Montgomery's form, where x is kept as x * R modulo m with R =
 * 2^(64 * Size()), so that products need no division. The constructor prepares inverse_ and
 * square_, which is R * R modulo m. ToResidue brings a number into the form and FromResidue takes
 * it out; the operations between them expect residues of Size() limbs and return such, while
 * exponents are plain numbers.
 */
#include "crypto/math/Montgomery.h"

#include "crypto/QsError.h"

namespace {

// Power relies on this value in its four squarings, its mask of 15 and its 16 steps per limb; they
// can only change together.
constexpr std::size_t WindowSize = 16;  // powers kept for four bits of the exponent at a time

// table[index], found by looking at every entry.
void Select(Limb* result, const LimbVector& table, std::size_t index, std::size_t size) {
    std::fill_n(result, size, 0);
    for (std::size_t entry = 0; entry < WindowSize; ++entry) {
        const Limb mask = MaskIfEqual(entry, index);
        for (std::size_t i = 0; i < size; ++i) result[i] |= table[entry * size + i] & mask;
    }
}

}  // namespace

MontgomeryContext::MontgomeryContext(const TBigInteger& modulus, bool isPublic)
    : modulus_(modulus.GetLimbs().begin(), modulus.GetLimbs().end()), bits_(modulus.BitCount()) {
    if (!modulus.IsOdd() || modulus <= 1) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    inverse_ = NegativeInverse(modulus_[0]);
    square_.resize(Size());
    if (isPublic) {
        // The same value as from SquareOfRadix, but by ordinary division, which does not hide the
        // modulus. The remainder may have fewer limbs than square_, whose upper ones then stay
        // zero.
        std::ranges::copy(TBigInteger::Modulo(TBigInteger(1) << 128 * Size(), modulus).GetLimbs(), square_.begin());
        return;
    }
    LimbVector scratch(Size() + 1);
    SquareOfRadix(square_.data(), modulus_.data(), inverse_, Size(), scratch.data());
}

bool MontgomeryContext::IsInRange(std::span<const Limb> number) const {
    LimbVector difference(Size());
    const Limb isBelow = SubtractLimbs(difference.data(), number.data(), modulus_.data(), Size());
    // True from 1 to m - 1. Both conditions are always worked out, and `number` must have Size()
    // limbs.
    return (isBelow & (IsZero(number) ^ 1)) != 0;
}

// Draws until a number fits. Bending one into the range would make some more likely than others, and signatures
// would then give the key away.
LimbVector MontgomeryContext::DrawNumber(IQsRandom& random) const {
    LimbVector number(Size());
    do {
        random.Random(std::as_writable_bytes(std::span(number)));
        // For a modulus of 521 bits in nine limbs this keeps 9 bits of the top one. Without it
        // hardly any draw would fit.
        number.back() &= ~Limb{0} >> (64 * Size() - bits_);
    } while (!IsInRange(number));
    return number;
}

LimbVector MontgomeryContext::ToResidue(std::span<const Limb> number) const {
    LimbVector result(Size()), part(Size()), scratch(Size() + 1);
    // Piece by piece from the top: multiplying by the square moves what is there up by one piece.
    const std::size_t pieces = (number.size() + Size() - 1) / Size();
    for (std::size_t piece = pieces; piece-- > 0;) {
        const auto limbs = number.subspan(piece * Size());
        std::ranges::fill(part, 0);
        std::copy_n(limbs.begin(), std::min(limbs.size(), Size()), part.begin());
        // For two pieces, h * R + l, the first round leaves h * R. The second makes h * R * R of
        // it and adds l * R, which is the whole number times R. The top piece has nothing to move
        // up yet.
        if (piece + 1 < pieces) Multiply(result.data(), result.data(), square_.data(), scratch.data());
        // A piece may exceed m, so it goes first: the product is below m as long as the second
        // factor is.
        Multiply(part.data(), part.data(), square_.data(), scratch.data());
        AddModulo(result.data(), result.data(), part.data(), modulus_.data(), Size(), scratch.data());
    }
    return result;
}

LimbVector MontgomeryContext::FromResidue(std::span<const Limb> residue) const {
    // A plain 1, not the residue of 1: the product x * R * 1 / R is x itself.
    LimbVector one(Size());
    one[0] = 1;
    return Multiply(residue, one);
}

LimbVector MontgomeryContext::Add(std::span<const Limb> a, std::span<const Limb> b) const {
    LimbVector result(Size()), scratch(Size());
    AddModulo(result.data(), a.data(), b.data(), modulus_.data(), Size(), scratch.data());
    return result;
}

LimbVector MontgomeryContext::Subtract(std::span<const Limb> a, std::span<const Limb> b) const {
    LimbVector result(Size());
    SubtractModulo(result.data(), a.data(), b.data(), modulus_.data(), Size());
    return result;
}

LimbVector MontgomeryContext::Multiply(std::span<const Limb> a, std::span<const Limb> b) const {
    LimbVector result(Size()), scratch(Size() + 1);
    Multiply(result.data(), a.data(), b.data(), scratch.data());
    return result;
}

LimbVector MontgomeryContext::Power(std::span<const Limb> base, std::span<const Limb> exponent) const {
    LimbVector table(WindowSize * Size()), scratch(2 * Size()), factor(Size());
    const Limb one = 1;
    LimbVector result = ToResidue({&one, 1});
    std::ranges::copy(result, table.begin());
    for (std::size_t i = 1; i < WindowSize; ++i)
        Multiply(&table[i * Size()], &table[(i - 1) * Size()], base.data(), scratch.data());

    // For the exponent 0x2B the last two rounds make base^2, then base^32 by squaring and base^43
    // with table[11]. Zero nibbles in front are worked through as well, multiplying by 1, so the
    // work depends on the exponent's limb count alone.
    for (std::size_t nibble = 16 * exponent.size(); nibble-- > 0;) {
        for (int i = 0; i < 4; ++i) Square(result.data(), scratch.data());
        Select(factor.data(), table, exponent[nibble / 16] >> nibble % 16 * 4 & 15, Size());
        Multiply(result.data(), result.data(), factor.data(), scratch.data());
    }
    return result;
}

LimbVector MontgomeryContext::PowerPublic(std::span<const Limb> base, std::span<const Limb> exponent) const {
    const TBigInteger bits(exponent);
    const Limb one = 1;
    if (bits.IsZero()) return ToResidue({&one, 1});
    LimbVector result(base.begin(), base.end()), scratch(2 * Size());
    // The top bit is already in `result`, which starts as the base. 65537 thus takes 16 squarings
    // and one multiplication.
    for (std::size_t bit = bits.BitCount() - 1; bit-- > 0;) {
        Square(result.data(), scratch.data());
        if (bits.TestBit(bit)) Multiply(result.data(), result.data(), base.data(), scratch.data());
    }
    return result;
}

// Right only for a prime m, by Fermat's theorem: modulo 7, the inverse of 3 is 3^5 = 243, or 5,
// and 3 * 5 = 15 leaves 1. Zero has no inverse and gives zero, without an error.
LimbVector MontgomeryContext::Inverse(std::span<const Limb> a) const {
    // a^(m - 2)
    LimbVector exponent = modulus_, two(Size());
    two[0] = 2;
    SubtractLimbs(exponent.data(), exponent.data(), two.data(), Size());
    return Power(a, exponent);
}
