#pragma once

#include <memory>

#include "crypto/curve/EcCryptography.h"
#include "crypto/curve/EcParameters.h"
#include "crypto/math/Montgomery.h"

// ECDSA and key exchange for every curve with a base point of prime order. The curve itself adds and multiplies points.
class TQsECCryptographyBI : public TQsCustomECCryptography {
public:
    std::size_t ByteSize() const final { return byteSize_; }

    Bytes ComputePublicPoint(std::span<const std::byte> privateValue) const final;
    void CheckPoint(std::span<const std::byte> point) const final;
    SecretBytes ComputeSharedSecret(std::span<const std::byte> privateValue, std::span<const std::byte> peerPoint) const final;
    Bytes Sign(std::span<const std::byte> hash, std::span<const std::byte> privateValue, TQsSignatureForm form) const final;
    bool Verify(std::span<const std::byte> hash, std::span<const std::byte> signature, std::span<const std::byte> publicPoint,
                TQsSignatureForm form) const final;

    std::span<const std::byte> BasePoint() const { return basePoint_; }
    std::span<const Limb> Order() const { return order_.Modulus(); }
    // scalar * point, for a scalar of as many limbs as the order. The point at infinity raises sePointInfinitive.
    SecretBytes MultiplyPoint(std::span<const std::byte> point, std::span<const Limb> scalar) const;
    // u * base point + v * point, for public numbers only. Empty at infinity.
    virtual Bytes MultiplyAndAdd(std::span<const Limb> u, std::span<const Limb> v, std::span<const std::byte> point) const = 0;

protected:
    TQsECCryptographyBI(const TQsECParameters& parameters, std::size_t byteSize);

    // Whether the coordinates are those of a multiple of the base point.
    virtual bool IsInGroup(std::span<const std::byte> point) const = 0;
    // Without branches and indexes that depend on the scalar. Empty at infinity.
    virtual SecretBytes Multiply(std::span<const std::byte> point, std::span<const Limb> scalar) const = 0;
    // The same for the base point, which curves may prepare for.
    virtual SecretBytes MultiplyBase(std::span<const Limb> scalar) const { return Multiply(basePoint_, scalar); }

    // The coordinates of a point, and back.
    std::span<const std::byte> X(std::span<const std::byte> point) const { return point.subspan(1, byteSize_); }
    std::span<const std::byte> Y(std::span<const std::byte> point) const { return point.subspan(1 + byteSize_, byteSize_); }
    SecretBytes EncodePoint(std::span<const Limb> x, std::span<const Limb> y) const;

    SecretBytes DrawPrivateValue(IQsRandom& random) const final;

private:
    LimbVector ReadPrivateValue(std::span<const std::byte> privateValue) const;

    std::size_t byteSize_;
    MontgomeryContext order_;
    SecretBytes basePoint_;
};

std::unique_ptr<const TQsECCryptographyBI> MakePrimeCurve(TQsECName name);
std::unique_ptr<const TQsECCryptographyBI> MakeBinaryCurve(TQsECName name);
