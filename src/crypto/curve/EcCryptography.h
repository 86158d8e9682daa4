#pragma once

#include <cstddef>
#include <span>

#include "crypto/Algorithms.h"
#include "crypto/Random.h"
#include "runtime/Bytes.h"

struct TQsECKeyPair {
    SecretBytes PrivateValue;
    Bytes PublicPoint;
};

// How the two numbers of an ECDSA signature are written: as ASN.1 in certificates and TLS, one behind the other in SSH.
enum class TQsSignatureForm { Der, Ssh };

// An elliptic curve as keys, certificates, SSH and TLS use it. Everything that goes in and out is bytes:
//   public points     04 X Y with coordinates of ByteSize() bytes; 32 bytes for X25519 and Ed25519
//   private values    a big-endian number; 32 bytes for X25519 and Ed25519
// Points from outside are checked wherever they are used. An object never changes, so threads may share it.
class TQsCustomECCryptography {
public:
    virtual ~TQsCustomECCryptography() = default;

    virtual std::size_t ByteSize() const = 0;
    virtual std::size_t GetBitSize() const = 0;

    TQsECKeyPair GenerateKeyPair(IQsRandom& random = DefaultRandom()) const;
    // The public point of a private value. A value that is out of range: seInvalidInputArgs.
    virtual Bytes ComputePublicPoint(std::span<const std::byte> privateValue) const = 0;
    // Raises seWrongECPointFormat unless the bytes are a point that a key may have.
    virtual void CheckPoint(std::span<const std::byte> point) const = 0;

    // What both sides of a key exchange arrive at: ByteSize() bytes.
    virtual SecretBytes ComputeSharedSecret(std::span<const std::byte> privateValue,
                                            std::span<const std::byte> peerPoint) const = 0;

    // ECDSA takes the hash of the message. Ed25519 takes the message itself and has a form of its own.
    virtual Bytes Sign(std::span<const std::byte> hash, std::span<const std::byte> privateValue, TQsSignatureForm form) const = 0;
    // A signature that cannot even be read raises seWrongDataFormat or seUnexpectedEOP.
    virtual bool Verify(std::span<const std::byte> hash, std::span<const std::byte> signature,
                        std::span<const std::byte> publicPoint, TQsSignatureForm form) const = 0;

protected:
    virtual SecretBytes DrawPrivateValue(IQsRandom& random) const = 0;
};

// Curves are made on first use and stay, with what they have prepared. x25519 gives the curve of key exchanges; for signatures
// there is TQsECCryptographyEd25519.
const TQsCustomECCryptography& GetECCryptography(TQsECName name);
