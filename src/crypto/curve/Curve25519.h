#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "crypto/curve/EcCryptography.h"

// Key exchange (RFC 7748) and signatures (RFC 8032) over Curve25519. Keys and points are their 32 bytes.
using T32Bytes = std::array<std::byte, 32>;
using T32BytesView = std::span<const std::byte, 32>;

// The u-coordinate of scalar * point. All zeros for the few points that give every key the same result.
T32Bytes X25519Multiply(T32BytesView scalar, T32BytesView point);

// A private key is the seed that everything else follows from.
T32Bytes Ed25519PublicKey(T32BytesView seed);
std::array<std::byte, 64> Ed25519Sign(std::span<const std::byte> message, T32BytesView seed);
bool Ed25519Verify(std::span<const std::byte> message, std::span<const std::byte> signature, T32BytesView publicKey);

// X25519 and Ed25519 as curves like all others. A key belongs to one of the two: a key for exchanges does not sign.
class TQsECCryptography25519 : public TQsCustomECCryptography {
public:
    std::size_t ByteSize() const final { return 32; }
    std::size_t GetBitSize() const final { return 256; }
    void CheckPoint(std::span<const std::byte> point) const final;

protected:
    SecretBytes DrawPrivateValue(IQsRandom& random) const final;
};

class TQsECCryptographyX25519 final : public TQsECCryptography25519 {
public:
    Bytes ComputePublicPoint(std::span<const std::byte> privateValue) const override;
    // A secret of zeros, which anybody could know, raises sePointInfinitive.
    SecretBytes ComputeSharedSecret(std::span<const std::byte> privateValue, std::span<const std::byte> peerPoint) const override;
    Bytes Sign(std::span<const std::byte>, std::span<const std::byte>, TQsSignatureForm) const override;
    bool Verify(std::span<const std::byte>, std::span<const std::byte>, std::span<const std::byte>,
                TQsSignatureForm) const override;
};

class TQsECCryptographyEd25519 final : public TQsECCryptography25519 {
public:
    Bytes ComputePublicPoint(std::span<const std::byte> privateValue) const override;
    SecretBytes ComputeSharedSecret(std::span<const std::byte>, std::span<const std::byte>) const override;
    Bytes Sign(std::span<const std::byte> message, std::span<const std::byte> privateValue, TQsSignatureForm) const override;
    bool Verify(std::span<const std::byte> message, std::span<const std::byte> signature, std::span<const std::byte> publicPoint,
                TQsSignatureForm) const override;
};
