#pragma once

#include <optional>

#include "crypto/asymmetric/DiffieHellman.h"
#include "crypto/curve/EcCryptography.h"
#include "tls/CipherSuites.h"

// One side of an ephemeral key exchange: a fresh secret on a named curve or in a finite field.
class TKeyExchange {
public:
    explicit TKeyExchange(TQsKExNamedGroupType group);
    TKeyExchange(const TBigInteger& prime, const TBigInteger& generator);

    const Bytes& PublicValue() const { return publicValue_; }  // as it is sent
    // What both sides arrive at, as long as the group is wide. A value that no honest peer sends raises an alert.
    SecretBytes Agree(std::span<const std::byte> peerValue) const;

private:
    const TQsCustomECCryptography* curve_ = nullptr;  // nullptr for a finite field
    std::optional<DiffieHellman> field_;
    bool isNamedField_ = false;  // its values are as long as its prime, and stand in an extension
    SecretBytes privateValue_;
    Bytes publicValue_;
};

// Before TLS 1.3 the secret of a finite field loses the zeros in front.
void StripZeros(SecretBytes& secret);
