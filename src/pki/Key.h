#pragma once

#include <memory>
#include <variant>

#include "crypto/Algorithms.h"
#include "crypto/asymmetric/Dsa.h"
#include "crypto/asymmetric/Rsa.h"
#include "crypto/curve/EcCryptography.h"
#include "runtime/Bytes.h"

// A key on a named curve. x25519 stands for Ed25519 here: keys that are kept sign.
struct TEcKey {
    TQsECName Curve = TQsECName::secp256r1;
    Bytes PublicPoint;
    SecretBytes PrivateValue;  // empty in a public key
};

// What a signature is made with, besides the key. Ed25519 has no choices; Hash is haNone for it.
struct TQsSignatureScheme {
    TQsHashAlgorithm Hash = TQsHashAlgorithm::haSHA2_256;
    TQsPaddingMode Padding = TQsPaddingMode::pmPKCS1;  // or pmPSS; of RSA keys only
    TQsPSSParams PSSParams;                            // for pmPSS
    TQsSignatureForm Form = TQsSignatureForm::Der;     // or that of SSH

    // RSASSA-PSS as TLS uses it: one hash for everything, a salt as long as the hash.
    static TQsSignatureScheme PSS(TQsHashAlgorithm hash);
};

// An asymmetric key, public or private. It never changes: copies share the numbers, in any thread.
class TQsKey {
public:
    using Data = std::variant<TRsaPublicKey, TRsaPrivateKey, TDsaPublicKey, TDsaPrivateKey, TEcKey>;

    TQsKey() = default;  // no key; everything below raises seKeyNotReady
    // Halves that do not belong together or numbers that no key has: seBrokenKey. An EC point that is not on its curve:
    // seWrongECPointFormat; it may be left out when the private value is there.
    TQsKey(Data data);
    static TQsKey GenerateEC(TQsECName curve, IQsRandom& random = DefaultRandom());

    bool IsReady() const { return data_ != nullptr; }
    TQsAsymmetricAlgorithm GetAlgorithm() const;
    std::size_t GetBitCount() const;  // of the modulus, of P, of a coordinate
    bool GetIsPrivate() const;
    TQsKey GetPublic() const;                      // without its private half
    bool EqualsPublic(const TQsKey& other) const;  // the public halves are the same

    const TEcKey* GetEC() const;  // nullptr for other algorithms
    const TRsaPublicKey* GetRsaPublic() const;
    const TDsaPublicKey* GetDsaPublic() const;

    // Of a message; with haNone the message is taken for the digest. Without the private half: seCannotSignData.
    Bytes Sign(std::span<const std::byte> message, const TQsSignatureScheme& scheme) const;
    // A signature that cannot even be read is as wrong as any other.
    bool VerifySign(std::span<const std::byte> message, std::span<const std::byte> signature,
                    const TQsSignatureScheme& scheme) const;
    // The same of a digest that was made before. Not for Ed25519.
    Bytes SignHash(std::span<const std::byte> digest, const TQsSignatureScheme& scheme) const;
    bool VerifyHashSign(std::span<const std::byte> digest, std::span<const std::byte> signature,
                        const TQsSignatureScheme& scheme) const;

    // RSA only, PKCS #1 v1.5.
    Bytes Encrypt(std::span<const std::byte> data) const;
    SecretBytes Decrypt(std::span<const std::byte> data) const;
    SecretBytes DecryptOr(std::span<const std::byte> data, std::span<const std::byte> instead) const;  // see RsaDecryptOr

private:
    const Data& GetData() const;
    bool IsEd25519() const;
    void CheckEncrypts() const;
    const TRsaPrivateKey& GetDecryptionKey() const;

    std::shared_ptr<const Data> data_;
};
