/*
 * Signs and verifies with DSA, using one Montgomery context modulo P for powers and one modulo Q
 * for exponents and signature numbers. Both ways begin with IsUsable, but a bad key makes DsaSign
 * throw and DsaVerify return false.
 */
#include "crypto/asymmetric/Dsa.h"

#include "crypto/QsError.h"
#include "crypto/math/Montgomery.h"

namespace {

bool IsUsable(const TDsaPublicKey& key) {
    constexpr std::size_t MaxBits = 16384;
    const auto isResidue = [&](const TBigInteger& number) { return number > 1 && number < key.P; };
    // Montgomery arithmetic needs odd moduli, and the limit on P bounds the work that a key can
    // demand.
    return key.P.IsOdd() && key.Q.IsOdd() && key.Q > 1 && key.Q < key.P && key.P.BitCount() <= MaxBits && isResidue(key.G) &&
           isResidue(key.Y);
}

}  // namespace

TEcdsaSignature DsaSign(const TDsaPrivateKey& key, std::span<const std::byte> digest, IQsRandom& random) {
    if (!IsUsable(key.Public) || key.X.IsNonPositive() || key.X >= key.Public.Q) throw EQsError(TQsErrorCode::seBrokenKey);
    const auto field = MontgomeryContext::OfPublic(key.Public.P), order = MontgomeryContext::OfPublic(key.Public.Q);
    const Limb one = 1;
    const LimbVector g = field.ToResidue(key.Public.G.GetLimbs());
    // Another number would make signatures that nobody accepts, or none at all.
    if (field.PowerPublic(g, order.Modulus()) != field.ToResidue({&one, 1})) throw EQsError(TQsErrorCode::seBrokenKey);
    const LimbVector x = order.ToResidue(key.X.GetLimbs());
    const LimbVector hash = order.ToResidue(NumberOfHash(digest, order.BitCount()).GetLimbs());
    for (;;) {
        // Fresh for each signature: two different digests signed with the same nonce would reveal
        // X.
        const LimbVector nonce = order.DrawNumber(random);
        const LimbVector r = order.ToResidue(field.FromResidue(field.Power(g, nonce)));
        // s = (hash + x * r) / nonce modulo Q. With P = 23, Q = 11, G = 2, x = 7, hash = 5 and
        // nonce = 3, r is 8 and s is 6 * 4 modulo 11 = 2.
        const LimbVector s = order.Multiply(order.Inverse(order.ToResidue(nonce)), order.Add(hash, order.Multiply(x, r)));
        // DsaVerify refuses a zero in either place, and a zero s has no inverse.
        if (IsZero(r) || IsZero(s)) continue;
        return {TBigInteger(order.FromResidue(r)), TBigInteger(order.FromResidue(s))};
    }
}

bool DsaVerify(const TDsaPublicKey& key, std::span<const std::byte> digest, const TEcdsaSignature& signature) {
    const auto& [r, s] = signature;
    // Without the upper limit, s + Q would pass as a second signature for the same digest.
    if (!IsUsable(key) || r.IsNonPositive() || s.IsNonPositive() || r >= key.Q || s >= key.Q) return false;
    const auto field = MontgomeryContext::OfPublic(key.P), order = MontgomeryContext::OfPublic(key.Q);
    const LimbVector w = order.Inverse(order.ToResidue(s.GetLimbs()));
    const auto power = [&](const TBigInteger& base, const TBigInteger& number) {
        const LimbVector exponent = order.FromResidue(order.Multiply(order.ToResidue(number.GetLimbs()), w));
        return field.PowerPublic(field.ToResidue(base.GetLimbs()), exponent);
    };
    // In the example of DsaSign, Y is 13 and w is 6, which gives the exponents 8 and 4; 3 * 18
    // modulo 23 is 8, equal to r.
    const LimbVector product = field.Multiply(power(key.G, NumberOfHash(digest, order.BitCount())), power(key.Y, r));
    return TBigInteger::Modulo(TBigInteger(field.FromResidue(product)), key.Q) == r;
}
