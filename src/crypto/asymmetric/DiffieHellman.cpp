/*
 * Computes g^secret modulo p when constructed, and peerValue^secret modulo p on request, both with
 * the same stored secret. Numbers enter Montgomery form through ToResidue and leave it through
 * FromResidue.
 */
#include "crypto/asymmetric/DiffieHellman.h"

#include "crypto/QsError.h"

namespace {

constexpr std::size_t MaxBits = 8192;  // no standard has a larger group, and a server could keep us busy with one

const TBigInteger& Check(const TBigInteger& value, const TBigInteger& p) {
    // The powers of 0, 1 and p - 1 take at most two values, so the shared secret could be guessed.
    // For p = 23, 2 to 21 pass.
    if (value <= 1 || value >= p - 1) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    return value;
}

const TBigInteger& CheckGroup(const TBigInteger& p, const TBigInteger& g) {
    if (!p.IsOdd() || p.IsNegative() || p.BitCount() > MaxBits) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    Check(g, p);
    return p;
}

// Below the prime, whatever is drawn.
LimbVector DrawSecret(std::size_t bits, std::size_t primeBits, IQsRandom& random) {
    const TBigInteger secret = TBigInteger::GenRandomBits(bits == 0 ? primeBits - 1 : std::min(bits, primeBits - 1), random);
    return LimbVector(secret.GetLimbs().begin(), secret.GetLimbs().end());
}

}  // namespace

// The members are initialised in the order of their declaration: CheckGroup must pass before
// DrawSecret subtracts from the bit count, and the public value needs both group and secret.
DiffieHellman::DiffieHellman(const TBigInteger& p, const TBigInteger& g, std::size_t secretBits, IQsRandom& random)
    : group_(MontgomeryContext::OfPublic(CheckGroup(p, g))),
      secret_(DrawSecret(secretBits, p.BitCount(), random)),
      publicValue_(group_.FromResidue(group_.Power(group_.ToResidue(g.GetLimbs()), secret_))) {}

SecretBytes DiffieHellman::ComputeSharedSecret(const TBigInteger& peerValue) const {
    Check(peerValue, TBigInteger(group_.Modulus()));
    SecretBytes shared((group_.BitCount() + 7) / 8);
    StoreLimbs(shared, group_.FromResidue(group_.Power(group_.ToResidue(peerValue.GetLimbs()), secret_)));
    return shared;
}
