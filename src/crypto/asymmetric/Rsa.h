#pragma once

#include "crypto/Algorithms.h"
#include "crypto/Random.h"
#include "crypto/math/BigInteger.h"

struct TRsaPublicKey {
    TBigInteger Modulus, Exponent;
    bool operator==(const TRsaPublicKey&) const = default;
};

// Whether a key can be used at all. Exponent 1, an even modulus and sizes that only keep us busy do not count;
// whether a key is long enough is for the caller to say.
bool IsUsable(const TRsaPublicKey& key);

struct TRsaPrivateKey {
    TRsaPublicKey Public;
    TBigInteger Exponent;
    TBigInteger P, Q;        // the two primes
    TBigInteger DP, DQ;      // the exponent modulo P - 1 and Q - 1
    TBigInteger InverseOfQ;  // modulo P
};

// The settings of RSASSA-PSS; as they are here where nothing else is said.
struct TQsPSSParams {
    TQsHashAlgorithm HashAlgorithm = TQsHashAlgorithm::haSHA1;
    TQsHashAlgorithm MaskGenHashAlgorithm = TQsHashAlgorithm::haSHA1;
    std::size_t SaltLength = 20;
    bool operator==(const TQsPSSParams&) const = default;
};

// Signatures over a digest. PKCS #1 v1.5 names the hash in the block; haNone puts the digest there alone, as TLS before 1.2
// does with its 36 bytes. Private keys work in constant time and check their result before it leaves. A key that cannot be used
// raises seBrokenKey; it verifies nothing.
Bytes RsaSign(const TRsaPrivateKey& key, TQsHashAlgorithm hash, std::span<const std::byte> digest);
Bytes RsaSignPss(const TRsaPrivateKey& key, const TQsPSSParams& params, std::span<const std::byte> digest,
                 IQsRandom& random = DefaultRandom());
bool RsaVerify(const TRsaPublicKey& key, TQsHashAlgorithm hash, std::span<const std::byte> digest,
               std::span<const std::byte> signature);
bool RsaVerifyPss(const TRsaPublicKey& key, const TQsPSSParams& params, std::span<const std::byte> digest,
                  std::span<const std::byte> signature);

// Encryption of PKCS #1 v1.5.
Bytes RsaEncrypt(const TRsaPublicKey& key, std::span<const std::byte> data, IQsRandom& random = DefaultRandom());
SecretBytes RsaDecrypt(const TRsaPrivateKey& key, std::span<const std::byte> data);  // wrong padding: seIPCorruptData
// The same for a message of known length. Whatever else comes out is replaced by `instead`, without anybody noticing.
SecretBytes RsaDecryptOr(const TRsaPrivateKey& key, std::span<const std::byte> data, std::span<const std::byte> instead);
