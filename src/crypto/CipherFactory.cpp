#include "crypto/CipherFactory.h"

#include "crypto/cipher/Aes.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/cipher/Cast128.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/curve/CurveNames.h"
#include "crypto/cipher/Des.h"
#include "crypto/hash/Hash.h"
#include "crypto/cipher/RivestCiphers.h"
#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

using enum TQsSymmetricAlgorithm;
using enum TQsHashAlgorithm;
using enum TQsHMACAlgorithm;
using enum TQsKeyExchangeAlgorithm;
using enum TQsAsymmetricAlgorithm;
using enum TQsSignatureAlgorithm;
using enum TQsErrorCode;
using enum TCipherMode;

template <class Cipher> std::unique_ptr<TSymmetricAlgorithm> Make() { return std::make_unique<Cipher>(); }
template <class Hash> std::unique_ptr<THashAlgorithm> MakeHash() { return std::make_unique<Hash>(); }

// The tables are searched from the front: of several rows for one algorithm, the first has the name that is written.

struct CipherRow {
    TQsSymmetricAlgorithm Algorithm;
    std::string_view SSHName;
    std::unique_ptr<TSymmetricAlgorithm> (*Create)();
    TCipherMode Mode;
    std::size_t KeySize, BlockSize, IVSize;
    std::string_view Oid;
};
constexpr CipherRow Ciphers[] = {
    {saAES256_ctr, "aes256-ctr", Make<TCipher_Rijndael>, cmCTR, 32, 16, 16, ""},
    {saAES192_ctr, "aes192-ctr", Make<TCipher_Rijndael>, cmCTR, 24, 16, 16, ""},
    {saAES128_ctr, "aes128-ctr", Make<TCipher_Rijndael>, cmCTR, 16, 16, 16, ""},
    {saAES256_gcm, "aes256-gcm@openssh.com", Make<TCipher_Rijndael>, cmGCM, 32, 16, 12, ""},
    {saAES128_gcm, "aes128-gcm@openssh.com", Make<TCipher_Rijndael>, cmGCM, 16, 16, 12, ""},
    {saAES256_cbc, "aes256-cbc", Make<TCipher_Rijndael>, cmCBC, 32, 16, 16, "2.16.840.1.101.3.4.1.42"},
    {saAES192_cbc, "aes192-cbc", Make<TCipher_Rijndael>, cmCBC, 24, 16, 16, "2.16.840.1.101.3.4.1.22"},
    {saAES128_cbc, "aes128-cbc", Make<TCipher_Rijndael>, cmCBC, 16, 16, 16, "2.16.840.1.101.3.4.1.2"},
    {saChacha20Poly1305, "chacha20-poly1305@openssh.com", Make<TCipher_Chacha20Poly1305>, cmCTR, 32, 64, 12, ""},
    {saBlowfish_ctr, "blowfish-ctr", Make<TCipher_Blowfish>, cmCTR, 32, 8, 8, ""},
    {saBlowfish_cbc, "blowfish-cbc", Make<TCipher_Blowfish>, cmCBC, 16, 8, 8, ""},
    {saCast128_cbc, "cast128-cbc", Make<TCipher_Cast128>, cmCBC, 16, 8, 8, ""},
    {saTripleDES_ctr, "3des-ctr", Make<TCipher_3DES>, cmCTR, 24, 8, 8, ""},
    {saTripleDES_cbc, "3des-cbc", Make<TCipher_3DES>, cmCBC, 24, 8, 8, "1.2.840.113549.3.7"},
};

struct HashRow {
    TQsHashAlgorithm Algorithm;
    std::string_view Name;
    std::unique_ptr<THashAlgorithm> (*Create)();
    std::size_t Size;
    std::string_view Oid;
};
constexpr HashRow Hashes[] = {
    {haNone, "NONE", nullptr, 0, ""},
    {haSHA1, "SHA1", MakeHash<THash_SHA1>, 20, "1.3.14.3.2.26"},
    {haSHA2_256, "SHA256", MakeHash<THash_SHA2_256>, 32, "2.16.840.1.101.3.4.2.1"},
    {haSHA2_512, "SHA512", MakeHash<THash_SHA2_512>, 64, "2.16.840.1.101.3.4.2.3"},
    {haSHA2_224, "SHA224", MakeHash<THash_SHA2_224>, 28, "2.16.840.1.101.3.4.2.4"},
    {haSHA2_384, "SHA384", MakeHash<THash_SHA2_384>, 48, "2.16.840.1.101.3.4.2.2"},
    {haMD5, "MD5", MakeHash<THash_MD5>, 16, "1.2.840.113549.2.5"},
    {haMD4, "MD4", MakeHash<THash_MD4>, 16, "1.2.840.113549.2.4"},
    {haMD2, "MD2", MakeHash<THash_MD2>, 16, "1.2.840.113549.2.2"},
};

struct HMACRow {
    TQsHMACAlgorithm Algorithm;
    std::string_view SSHName;
    TQsHashAlgorithm Hash;
};
constexpr HMACRow HMACs[] = {
    {hmacSHA2_256, "hmac-sha2-256", haSHA2_256},
    {hmacSHA2_512, "hmac-sha2-512", haSHA2_512},
    {hmacSHA2_224, "hmac-sha2-224", haSHA2_224},
    {hmacSHA2_384, "hmac-sha2-384", haSHA2_384},
    {hmacSHA2_256_etm, "hmac-sha2-256-etm@openssh.com", haSHA2_256},
    {hmacSHA2_512_etm, "hmac-sha2-512-etm@openssh.com", haSHA2_512},
    {hmacSHA2_224_etm, "hmac-sha2-224-etm@openssh.com", haSHA2_224},
    {hmacSHA2_384_etm, "hmac-sha2-384-etm@openssh.com", haSHA2_384},
    {hmacSHA1, "hmac-sha1", haSHA1},
    {hmacSHA1_etm, "hmac-sha1-etm@openssh.com", haSHA1},
    {hmacMD5, "hmac-md5", haMD5},
};

struct CompressionRow {
    TQsCompressionAlgorithm Algorithm;
    std::string_view SSHName;
};
constexpr CompressionRow Compressions[] = {
    {TQsCompressionAlgorithm::csaNone, "none"},
    {TQsCompressionAlgorithm::csaZLib, "zlib"},
    {TQsCompressionAlgorithm::csaZLibOpenSSH, "zlib@openssh.com"},
};

struct KeyExchangeRow {
    TQsKeyExchangeAlgorithm Algorithm;
    std::string_view SSHName;
};
constexpr KeyExchangeRow KeyExchanges[] = {
    {keCurve25519Sha256, "curve25519-sha256,curve25519-sha256@libssh.org"},
    {keCurve25519Sha256, "curve25519-sha256"},
    {keCurve25519Sha256, "curve25519-sha256@libssh.org"},
    {keECDHSha2Nistp521, "ecdh-sha2-nistp521"},
    {keECDHSha2Nistp384, "ecdh-sha2-nistp384"},
    {keECDHSha2Nistp256, "ecdh-sha2-nistp256"},
    {keDHExchSha256, "diffie-hellman-group-exchange-sha256"},
    {keDHGroup16Sha512, "diffie-hellman-group16-sha512"},
    {keDHGroup18Sha512, "diffie-hellman-group18-sha512"},
    {keDHGroup14Sha256, "diffie-hellman-group14-sha256"},
    {keDHGroup14Sha1, "diffie-hellman-group14-sha1"},
    {keDHGroup1Sha1, "diffie-hellman-group1-sha1"},
    {keDHExchSha1, "diffie-hellman-group-exchange-sha1"},
};

struct PublicKeyRow {
    TQsAsymmetricAlgorithm Algorithm;
    std::string_view Name, SSHName, HostKeyNames;
};
constexpr PublicKeyRow PublicKeys[] = {
    {aaDSA, "DSA", "ssh-dss", "ssh-dss"},
    {aaRSA, "RSA", "ssh-rsa", "rsa-sha2-256,rsa-sha2-512,ssh-rsa"},
    {aaEC, "EC", "ecdsa", "ecdsa-sha2-nistp521,ecdsa-sha2-nistp384,ecdsa-sha2-nistp256,ssh-ed25519"},
};

struct SignatureRow {
    TQsSignatureAlgorithm Algorithm;
    std::string_view Oid;
    TQsHashAlgorithm Hash;
};
constexpr SignatureRow Signatures[] = {
    {saUnknown, "", haNone},
    {saRSA_Encryption, "1.2.840.113549.1.1.1", haNone},
    {saRSA_PSS_Encryption, "1.2.840.113549.1.1.10", haNone},
    {saSHA1_RSA_Encryption, "1.2.840.113549.1.1.5", haSHA1},
    {saSHA256_RSA_Encryption, "1.2.840.113549.1.1.11", haSHA2_256},
    {saSHA224_RSA_Encryption, "1.2.840.113549.1.1.14", haSHA2_224},
    {saSHA512_RSA_Encryption, "1.2.840.113549.1.1.13", haSHA2_512},
    {saSHA384_RSA_Encryption, "1.2.840.113549.1.1.12", haSHA2_384},
    {saMD5_RSA_Encryption, "1.2.840.113549.1.1.4", haMD5},
    {saMD4_RSA_Encryption, "1.2.840.113549.1.1.3", haMD4},
    {saMD2_RSA_Encryption, "1.2.840.113549.1.1.2", haMD2},
    {saDSA_Encryption, "1.2.840.10040.4.1", haNone},
    {saDSA_SHA1, "1.2.840.10040.4.3", haSHA1},
    {saDSA_SHA256, "2.16.840.1.101.3.4.3.2", haSHA2_256},
    {saDSA_SHA224, "2.16.840.1.101.3.4.3.1", haSHA2_224},
    {saEC_SHA1, "1.2.840.10045.4.1", haNone},
    {saEC_SHA224, "1.2.840.10045.4.3.1", haNone},
    {saEC_SHA256, "1.2.840.10045.4.3.2", haNone},
    {saEC_SHA384, "1.2.840.10045.4.3.3", haNone},
    {saEC_SHA512, "1.2.840.10045.4.3.4", haNone},
};

template <class Row, std::size_t Count, class Algorithm>
const Row& Get(const Row (&rows)[Count], Algorithm algorithm, TQsErrorCode unknown) {
    for (const Row& row : rows)
        if (row.Algorithm == algorithm) return row;
    throw EQsError(unknown);
}

template <class Row, std::size_t Count>
auto ByName(const Row (&rows)[Count], std::string_view Row::*column, std::string_view name, TQsErrorCode unknown) {
    for (const Row& row : rows)
        if (EqualsNoCase(row.*column, name)) return row.Algorithm;
    throw EQsError(unknown);
}

template <class Row, std::size_t Count> auto ByOid(const Row (&rows)[Count], std::string_view oid, TQsErrorCode unknown) {
    for (const Row& row : rows)
        if (row.Oid == oid) return row.Algorithm;
    throw EQsError(unknown);
}

const CipherRow& GetCipher(TQsSymmetricAlgorithm algorithm) { return Get(Ciphers, algorithm, seInvalidCipherAlgorithm); }

bool IsEdwards(TQsECName curve) { return curve == TQsECName::x25519; }

}  // namespace

std::unique_ptr<TSymmetricAlgorithm> CipherFactory::CreateCipher(TQsSymmetricAlgorithm algorithm, std::span<const std::byte> key,
                                                                 std::span<const std::byte> iv) {
    const CipherRow& row = GetCipher(algorithm);
    auto cipher = row.Create();
    cipher->SetMode(row.Mode);
    cipher->SetKey(key);
    if (!iv.empty()) cipher->SetIV(iv);
    return cipher;
}

std::unique_ptr<TSymmetricAlgorithm> CipherFactory::CreateCipherEx(TQsSymmetricAlgorithmEx algorithm, TCipherMode mode) {
    auto cipher = [&]() -> std::unique_ptr<TSymmetricAlgorithm> {
        switch (algorithm) {
            case TQsSymmetricAlgorithmEx::sa_DES:
                return Make<TCipher_1DES>();
            case TQsSymmetricAlgorithmEx::sa_TripleDES:
                return Make<TCipher_3DES>();
            case TQsSymmetricAlgorithmEx::sa_Blowfish:
                return Make<TCipher_Blowfish>();
            case TQsSymmetricAlgorithmEx::sa_AES128:
            case TQsSymmetricAlgorithmEx::sa_AES192:
            case TQsSymmetricAlgorithmEx::sa_AES256:
                return Make<TCipher_Rijndael>();
            case TQsSymmetricAlgorithmEx::sa_Cast128:
                return Make<TCipher_Cast128>();
            case TQsSymmetricAlgorithmEx::sa_RC2:
                return Make<TCipher_RC2>();
            case TQsSymmetricAlgorithmEx::sa_RC4:
                return Make<TCipher_RC4>();
        }
        throw EQsError(seInvalidCipherAlgorithm);
    }();
    cipher->SetMode(mode);
    return cipher;
}

std::unique_ptr<THashAlgorithm> CipherFactory::CreateHash(TQsHashAlgorithm algorithm) {
    const HashRow& row = Get(Hashes, algorithm, seInvalidHashAlgorithm);
    if (row.Create == nullptr) throw EQsError(seInvalidHashAlgorithm);
    return row.Create();
}

std::unique_ptr<THMAC> CipherFactory::CreateHMAC(TQsHMACAlgorithm algorithm, std::span<const std::byte> key) {
    return std::make_unique<THMAC>(*CreateHash(Get(HMACs, algorithm, seInvalidHashAlgorithm).Hash), key);
}

std::size_t CipherFactory::GetHashSize(TQsHashAlgorithm algorithm) { return Get(Hashes, algorithm, seInvalidHashAlgorithm).Size; }

std::size_t CipherFactory::GetHMACSize(TQsHMACAlgorithm algorithm) {
    return GetHashSize(Get(HMACs, algorithm, seInvalidHashAlgorithm).Hash);
}

std::size_t CipherFactory::GetCipherKeySize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).KeySize; }
std::size_t CipherFactory::GetCipherBlockSize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).BlockSize; }
std::size_t CipherFactory::GetCipherIVSize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).IVSize; }

std::string_view CipherFactory::CipherToSSHName(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).SSHName; }
TQsSymmetricAlgorithm CipherFactory::SSHNameToCipher(std::string_view name) {
    return ByName(Ciphers, &CipherRow::SSHName, name, seInvalidCipherAlgorithm);
}

std::string_view CipherFactory::HMACToSSHName(TQsHMACAlgorithm algorithm) {
    return Get(HMACs, algorithm, seInvalidHashAlgorithm).SSHName;
}
TQsHMACAlgorithm CipherFactory::SSHNameToHMAC(std::string_view name) {
    return ByName(HMACs, &HMACRow::SSHName, name, seInvalidHashAlgorithm);
}

std::string_view CipherFactory::CompressionToSSHName(TQsCompressionAlgorithm algorithm) {
    return Get(Compressions, algorithm, seInvalidCompressionAlgorithm).SSHName;
}
TQsCompressionAlgorithm CipherFactory::SSHNameToCompression(std::string_view name) {
    return ByName(Compressions, &CompressionRow::SSHName, name, seInvalidCompressionAlgorithm);
}

std::string_view CipherFactory::KeyExchangeToSSHName(TQsKeyExchangeAlgorithm algorithm) {
    return Get(KeyExchanges, algorithm, seInvalidKeyExchangeAlgorithm).SSHName;
}
TQsKeyExchangeAlgorithm CipherFactory::SSHNameToKeyExchange(std::string_view name) {
    if (name.find(',') != name.npos) throw EQsError(seInvalidKeyExchangeAlgorithm);
    return ByName(KeyExchanges, &KeyExchangeRow::SSHName, name, seInvalidKeyExchangeAlgorithm);
}

std::string_view CipherFactory::PublicKeyAlgorithmToSSHName(TQsAsymmetricAlgorithm algorithm) {
    return Get(PublicKeys, algorithm, seInvalidPublicKeyAlgorithm).SSHName;
}

std::string CipherFactory::PublicKeyToSSHName(TQsAsymmetricAlgorithm algorithm, TQsECName curve) {
    if (algorithm != aaEC) return std::string(PublicKeyAlgorithmToSSHName(algorithm));
    const std::string name(ECNameToSSHName(curve));
    return IsEdwards(curve) ? name : "ecdsa-sha2-" + name;
}

TQsAsymmetricAlgorithm CipherFactory::SSHNameToPublicKeyAlgorithm(std::string_view name) {
    if (EqualsNoCase(name, "ssh-dss")) return aaDSA;
    for (std::string_view rsa : {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"})
        if (EqualsNoCase(name, rsa)) return aaRSA;
    if (EqualsNoCase(name, "ssh-ed25519") || EqualsNoCase(name.substr(0, 5), "ecdsa")) return aaEC;
    throw EQsError(seInvalidPublicKeyAlgorithm);
}

std::string_view CipherFactory::HostKeyAlgorithmNames(TQsAsymmetricAlgorithm algorithm) {
    return Get(PublicKeys, algorithm, seInvalidPublicKeyAlgorithm).HostKeyNames;
}

TQsHashAlgorithm CipherFactory::SSHSignatureNameToHash(std::string_view name) {
    static constexpr std::pair<std::string_view, TQsHashAlgorithm> Names[] = {
        {"rsa-sha2-256", haSHA2_256}, {"ecdsa-sha2-nistp256", haSHA2_256}, {"ecdsa-sha2-nistp384", haSHA2_384},
        {"rsa-sha2-512", haSHA2_512}, {"ecdsa-sha2-nistp521", haSHA2_512}, {"ssh-ed25519", haNone},
    };
    for (const auto& [known, hash] : Names)
        if (EqualsNoCase(name, known)) return hash;
    return haSHA1;
}

TQsHashAlgorithm CipherFactory::GetKeyHashAlgorithm(TQsAsymmetricAlgorithm algorithm, TQsECName curve) {
    if (algorithm == aaDSA || algorithm == aaRSA) return haSHA1;
    if (algorithm != aaEC) throw EQsError(seInvalidPublicKeyAlgorithm);
    if (IsEdwards(curve)) return haNone;
    const std::size_t bits = 8 * ECNameToByteSize(curve);
    return bits <= 256 ? haSHA2_256 : bits <= 384 ? haSHA2_384 : haSHA2_512;
}

std::string_view CipherFactory::PublicKeyAlgorithmToName(TQsAsymmetricAlgorithm algorithm) {
    return Get(PublicKeys, algorithm, seInvalidPublicKeyAlgorithm).Name;
}
TQsAsymmetricAlgorithm CipherFactory::NameToPublicKeyAlgorithm(std::string_view name) {
    return ByName(PublicKeys, &PublicKeyRow::Name, name, seInvalidPublicKeyAlgorithm);
}

std::string_view CipherFactory::HashAlgorithmToName(TQsHashAlgorithm algorithm) {
    return Get(Hashes, algorithm, seInvalidHashAlgorithm).Name;
}
TQsHashAlgorithm CipherFactory::NameToHashAlgorithm(std::string_view name) {
    return ByName(Hashes, &HashRow::Name, name, seInvalidHashAlgorithm);
}

TQsHashAlgorithm CipherFactory::OidToHashAlgorithm(std::string_view oid) { return ByOid(Hashes, oid, seUnknownHashAlgorithm); }
std::string_view CipherFactory::HashAlgorithmToOid(TQsHashAlgorithm algorithm) {
    const std::string_view oid = Get(Hashes, algorithm, seUnknownHashAlgorithm).Oid;
    if (oid.empty()) throw EQsError(seUnknownHashAlgorithm);
    return oid;
}

TQsSignatureAlgorithm CipherFactory::OidToSignatureAlgorithm(std::string_view oid) {
    return ByOid(Signatures, oid, seUnknownSignatureAlgorithm);
}
std::string_view CipherFactory::SignatureAlgorithmToOid(TQsSignatureAlgorithm algorithm) {
    if (algorithm == saUnknown || algorithm > saDSA_SHA224) throw EQsError(seUnknownSignatureAlgorithm);
    return Get(Signatures, algorithm, seUnknownSignatureAlgorithm).Oid;
}
TQsHashAlgorithm CipherFactory::SignatureAlgorithmToHash(TQsSignatureAlgorithm algorithm) {
    return Get(Signatures, algorithm, seUnknownSignatureAlgorithm).Hash;
}

TQsSymmetricAlgorithm CipherFactory::OidToCipher(std::string_view oid) {
    if (oid.empty()) throw EQsError(seCipherNotSupported);
    return ByOid(Ciphers, oid, seCipherNotSupported);
}
std::string_view CipherFactory::CipherToOid(TQsSymmetricAlgorithm algorithm) {
    const std::string_view oid = Get(Ciphers, algorithm, seCipherNotSupported).Oid;
    if (oid.empty()) throw EQsError(seCipherNotSupported);
    return oid;
}
