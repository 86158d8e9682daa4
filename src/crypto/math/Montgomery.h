#pragma once

#include <span>

#include "crypto/Random.h"
#include "crypto/math/BigInteger.h"

// Arithmetic modulo an odd number without divisions. Time and memory access depend on sizes alone, so it is fit for
// secrets; PowerPublic is the exception. Residues are rows of Size() limbs in Montgomery's form. Threads may share it.
class MontgomeryContext {
public:
    explicit MontgomeryContext(const TBigInteger& modulus) : MontgomeryContext(modulus, false) {}
    // Sooner ready, but only for a modulus that everybody may know.
    static MontgomeryContext OfPublic(const TBigInteger& modulus) { return MontgomeryContext(modulus, true); }

    std::size_t Size() const { return modulus_.size(); }
    std::span<const Limb> Modulus() const { return modulus_; }
    std::size_t BitCount() const { return bits_; }

    // For plain numbers of Size() limbs: whether one lies from 1 to Modulus() - 1, and one of these, all equally likely.
    bool IsInRange(std::span<const Limb> number) const;
    LimbVector DrawNumber(IQsRandom& random) const;

    // Of any number, as long as it may be.
    LimbVector ToResidue(std::span<const Limb> number) const;
    LimbVector FromResidue(std::span<const Limb> residue) const;

    LimbVector Add(std::span<const Limb> a, std::span<const Limb> b) const;
    LimbVector Subtract(std::span<const Limb> a, std::span<const Limb> b) const;
    LimbVector Multiply(std::span<const Limb> a, std::span<const Limb> b) const;
    LimbVector Power(std::span<const Limb> base, std::span<const Limb> exponent) const;
    // Gives the exponent away.
    LimbVector PowerPublic(std::span<const Limb> base, std::span<const Limb> exponent) const;
    // Only for a prime modulus; 0 gives 0.
    LimbVector Inverse(std::span<const Limb> a) const;

private:
    MontgomeryContext(const TBigInteger& modulus, bool isPublic);

    void Multiply(Limb* result, const Limb* a, const Limb* b, Limb* scratch) const {
        MultiplyMontgomery(result, a, b, modulus_.data(), inverse_, modulus_.size(), scratch);
    }

    // `scratch` has 2 * Size() limbs.
    void Square(Limb* number, Limb* scratch) const {
        SquareMontgomery(number, number, modulus_.data(), inverse_, modulus_.size(), scratch);
    }

    LimbVector modulus_;
    std::size_t bits_;
    Limb inverse_;
    LimbVector square_;  // of the radix
};
