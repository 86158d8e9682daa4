#pragma once

#include "crypto/Random.h"
#include "crypto/curve/EcdsaSignature.h"
#include "crypto/math/BigInteger.h"

struct TDsaPublicKey {
    TBigInteger P, Q, G, Y;
    bool operator==(const TDsaPublicKey&) const = default;
};

struct TDsaPrivateKey {
    TDsaPublicKey Public;
    TBigInteger X;
};

// The two numbers of a signature, as in ECDSA. Of a digest longer than Q only its first bits count.
TEcdsaSignature DsaSign(const TDsaPrivateKey& key, std::span<const std::byte> digest, IQsRandom& random = DefaultRandom());
bool DsaVerify(const TDsaPublicKey& key, std::span<const std::byte> digest, const TEcdsaSignature& signature);
