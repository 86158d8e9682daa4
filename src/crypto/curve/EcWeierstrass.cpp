/*
 * Carries out ECDSA, key exchange and the checks on keys for both families of curves, leaving the
 * arithmetic on points to the derived class. Points travel as encoded bytes, empty at infinity,
 * and scalars as limbs of the order's length. Calculations modulo the order happen on residues, so
 * numbers go through ToResidue before and FromResidue after.
 */
#include "crypto/curve/EcWeierstrass.h"

#include "crypto/QsError.h"
#include "crypto/curve/EcdsaSignature.h"

namespace {

constexpr std::byte UncompressedPoint{4};

}  // namespace

// EncodePoint uses byteSize_, which therefore has to be initialised before basePoint_.
TQsECCryptographyBI::TQsECCryptographyBI(const TQsECParameters& parameters, std::size_t byteSize)
    : byteSize_(byteSize),
      order_(TBigInteger(parameters.N, 16)),
      basePoint_(EncodePoint(TBigInteger(parameters.GX, 16).GetLimbs(), TBigInteger(parameters.GY, 16).GetLimbs())) {}

SecretBytes TQsECCryptographyBI::EncodePoint(std::span<const Limb> x, std::span<const Limb> y) const {
    SecretBytes point(1 + 2 * byteSize_);
    point[0] = UncompressedPoint;
    StoreLimbs(std::span(point).subspan(1, byteSize_), x);
    StoreLimbs(std::span(point).subspan(1 + byteSize_), y);
    return point;
}

void TQsECCryptographyBI::CheckPoint(std::span<const std::byte> point) const {
    // The length is tested first, as the tests behind it read the first byte and the coordinates.
    if (point.size() != 1 + 2 * byteSize_ || point[0] != UncompressedPoint || !IsInGroup(point))
        throw EQsError(TQsErrorCode::seWrongECPointFormat);
}

SecretBytes TQsECCryptographyBI::DrawPrivateValue(IQsRandom& random) const {
    // The order can be longer than a coordinate: that of secp160r1 has 161 bits and needs 21
    // bytes, its coordinates 20.
    SecretBytes value(std::max(byteSize_, (order_.BitCount() + 7) / 8));
    StoreLimbs(value, order_.DrawNumber(random));
    return value;
}

LimbVector TQsECCryptographyBI::ReadPrivateValue(std::span<const std::byte> privateValue) const {
    // Leading zeros are accepted. A value of 40 bytes on a curve with a 32-byte order fills 5
    // limbs, and the fifth must be zero before it is cut off.
    LimbVector scalar(std::max(order_.Size(), (privateValue.size() + 7) / 8));
    LoadLimbs(scalar, privateValue);
    if (!IsZero(std::span(scalar).subspan(order_.Size()))) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    scalar.resize(order_.Size());
    if (!order_.IsInRange(scalar)) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    return scalar;
}

SecretBytes TQsECCryptographyBI::MultiplyPoint(std::span<const std::byte> point, std::span<const Limb> scalar) const {
    CheckPoint(point);
    SecretBytes result = Multiply(point, scalar);
    if (result.empty()) throw EQsError(TQsErrorCode::sePointInfinitive);
    return result;
}

Bytes TQsECCryptographyBI::ComputePublicPoint(std::span<const std::byte> privateValue) const {
    return ToBytes(MultiplyBase(ReadPrivateValue(privateValue)));
}

SecretBytes TQsECCryptographyBI::ComputeSharedSecret(std::span<const std::byte> privateValue,
                                                     std::span<const std::byte> peerPoint) const {
    const SecretBytes point = MultiplyPoint(peerPoint, ReadPrivateValue(privateValue));
    const auto x = X(point);
    return SecretBytes(x.begin(), x.end());
}

Bytes TQsECCryptographyBI::Sign(std::span<const std::byte> hash, std::span<const std::byte> privateValue,
                                TQsSignatureForm form) const {
    const LimbVector key = order_.ToResidue(ReadPrivateValue(privateValue)),
                     e = order_.ToResidue(NumberOfHash(hash, order_.BitCount()).GetLimbs());
    for (;;) {
        // Each pass draws a new nonce. It must stay secret and never serve twice, since two
        // signatures with the same nonce reveal the key.
        const LimbVector nonce = order_.DrawNumber(DefaultRandom());
        const SecretBytes point = MultiplyBase(nonce);
        LimbVector x((byteSize_ + 7) / 8);
        LoadLimbs(x, X(point));
        const LimbVector r = order_.ToResidue(x);
        const LimbVector s = order_.Multiply(order_.Inverse(order_.ToResidue(nonce)), order_.Add(e, order_.Multiply(key, r)));
        if (IsZero(r) || IsZero(s)) continue;
        return EncodeEcdsaSignature({TBigInteger(order_.FromResidue(r)), TBigInteger(order_.FromResidue(s))}, form);
    }
}

bool TQsECCryptographyBI::Verify(std::span<const std::byte> hash, std::span<const std::byte> signature,
                                 std::span<const std::byte> publicPoint, TQsSignatureForm form) const {
    CheckPoint(publicPoint);
    const auto [r, s] = DecodeEcdsaSignature(signature, form);
    const TBigInteger order(order_.Modulus());
    // Both numbers must lie between 1 and order - 1, which has to be settled before s is inverted.
    if (r.IsNonPositive() || s.IsNonPositive() || r >= order || s >= order) return false;

    // With order 11, hash 5, key 2, nonce 3 and r = 4, signing gives s = 4 * (5 + 2 * 4) = 8. Here
    // w = 7, u = 2 and v = 6, and u + 2v = 14 = 3 leads back to the nonce's point.
    const LimbVector w = order_.Inverse(order_.ToResidue(s.GetLimbs()));
    const LimbVector u =
        order_.FromResidue(order_.Multiply(order_.ToResidue(NumberOfHash(hash, order_.BitCount()).GetLimbs()), w));
    const LimbVector v = order_.FromResidue(order_.Multiply(order_.ToResidue(r.GetLimbs()), w));
    const Bytes point = MultiplyAndAdd(u, v, publicPoint);
    // Infinity has no x to compare. The x is reduced because it may exceed the order, just as r
    // was reduced when signing.
    return !point.empty() && TBigInteger::Modulo(TBigInteger(X(point)), order) == r;
}
