#pragma once

#include "crypto/Random.h"
#include "crypto/math/Montgomery.h"

// One side of a Diffie-Hellman exchange: a fresh secret in the group of a prime P with the generator G.
class DiffieHellman {
public:
    // Raises seInvalidInputArgs unless P is odd and 1 < G < P - 1. Whether P is long enough is for the caller to say. The secret
    // has `secretBits` random bits; 0 stands for the length of P.
    DiffieHellman(const TBigInteger& p, const TBigInteger& g, std::size_t secretBits = 0, IQsRandom& random = DefaultRandom());

    const TBigInteger& PublicValue() const { return publicValue_; }
    // What both sides arrive at, as long as P and with zeros in front. Raises seInvalidInputArgs unless 1 < peerValue < P - 1.
    SecretBytes ComputeSharedSecret(const TBigInteger& peerValue) const;

private:
    MontgomeryContext group_;
    LimbVector secret_;
    TBigInteger publicValue_;
};
