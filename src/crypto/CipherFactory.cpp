/*
 * Creates ciphers, hashes and HMACs for the identifiers of algorithms, and translates these to and
 * from SSH names, hash names and OIDs. Three constant tables hold the facts, and creation, sizes
 * and names are all looked up there, so they cannot disagree. An HMAC row only points to its hash,
 * whose row supplies constructor and size. The cipher families without a mode are not in the
 * tables and go through a switch. An algorithm or name that is not found raises EQsError.
 */
#include "crypto/CipherFactory.h"

#include "crypto/AlgorithmTable.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/cipher/Cast128.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/cipher/Des.h"
#include "crypto/cipher/RivestCiphers.h"
#include "crypto/hash/Hash.h"

namespace {

using enum TQsSymmetricAlgorithm;
using enum TQsHashAlgorithm;
using enum TQsHMACAlgorithm;
using enum TQsErrorCode;
using enum TCipherMode;

// Gives the constructors of all ciphers one function type, so that a constant table can hold
// pointers to them.
template <class Cipher> std::unique_ptr<TSymmetricAlgorithm> Make() { return std::make_unique<Cipher>(); }
std::unique_ptr<TSymmetricAlgorithm> MakeChaCha20ForSsh() {
    auto cipher = std::make_unique<TCipher_Chacha20Poly1305>();
    // In this form the tag covers the ciphertext alone. It has to be set before a message begins,
    // since the absorbing of associated data depends on it.
    cipher->PlainPoly1305 = true;
    return cipher;
}
template <class Hash> std::unique_ptr<THashAlgorithm> MakeHash() { return std::make_unique<Hash>(); }

// One cipher as SSH names it; sizes are in bytes. Several rows share a class and differ in Mode
// and KeySize, as aes256-ctr and aes128-cbc do.
struct CipherRow {
    TQsSymmetricAlgorithm Algorithm;
    std::unique_ptr<TSymmetricAlgorithm> (*Create)();
    TCipherMode Mode;
    std::size_t KeySize, BlockSize, IVSize;
    std::string_view SSHName;
};
// Key sizes belong to the SSH name and not to the class: blowfish-ctr has 32 bytes, blowfish-cbc
// 16.
constexpr CipherRow Ciphers[] = {
    {saAES256_ctr, Make<TCipher_Rijndael>, cmCTR, 32, 16, 16, "aes256-ctr"},
    {saAES192_ctr, Make<TCipher_Rijndael>, cmCTR, 24, 16, 16, "aes192-ctr"},
    {saAES128_ctr, Make<TCipher_Rijndael>, cmCTR, 16, 16, 16, "aes128-ctr"},
    {saAES256_gcm, Make<TCipher_Rijndael>, cmGCM, 32, 16, 12, "aes256-gcm@openssh.com"},
    {saAES128_gcm, Make<TCipher_Rijndael>, cmGCM, 16, 16, 12, "aes128-gcm@openssh.com"},
    {saAES256_cbc, Make<TCipher_Rijndael>, cmCBC, 32, 16, 16, "aes256-cbc"},
    {saAES192_cbc, Make<TCipher_Rijndael>, cmCBC, 24, 16, 16, "aes192-cbc"},
    {saAES128_cbc, Make<TCipher_Rijndael>, cmCBC, 16, 16, 16, "aes128-cbc"},
    {saChacha20Poly1305, MakeChaCha20ForSsh, cmCTR, 32, 64, 12, "chacha20-poly1305@openssh.com"},
    {saBlowfish_ctr, Make<TCipher_Blowfish>, cmCTR, 32, 8, 8, "blowfish-ctr"},
    {saBlowfish_cbc, Make<TCipher_Blowfish>, cmCBC, 16, 8, 8, "blowfish-cbc"},
    {saCast128_cbc, Make<TCipher_Cast128>, cmCBC, 16, 8, 8, "cast128-cbc"},
    {saTripleDES_ctr, Make<TCipher_3DES>, cmCTR, 24, 8, 8, "3des-ctr"},
    {saTripleDES_cbc, Make<TCipher_3DES>, cmCBC, 24, 8, 8, "3des-cbc"},
};

// Size is the length of the digest in bytes. Create is null and Oid empty where there is no such
// thing, and code using them has to check.
struct HashRow {
    TQsHashAlgorithm Algorithm;
    std::unique_ptr<THashAlgorithm> (*Create)();
    std::size_t Size;
    std::string_view Name, Oid;
};
constexpr HashRow Hashes[] = {
    {haNone, nullptr, 0, "NONE", ""},
    {haSHA1, MakeHash<THash_SHA1>, 20, "SHA1", "1.3.14.3.2.26"},
    {haSHA2_256, MakeHash<THash_SHA2_256>, 32, "SHA256", "2.16.840.1.101.3.4.2.1"},
    {haSHA2_512, MakeHash<THash_SHA2_512>, 64, "SHA512", "2.16.840.1.101.3.4.2.3"},
    {haSHA2_224, MakeHash<THash_SHA2_224>, 28, "SHA224", "2.16.840.1.101.3.4.2.4"},
    {haSHA2_384, MakeHash<THash_SHA2_384>, 48, "SHA384", "2.16.840.1.101.3.4.2.2"},
    {haMD5, MakeHash<THash_MD5>, 16, "MD5", "1.2.840.113549.2.5"},
    {haMD4, MakeHash<THash_MD4>, 16, "MD4", "1.2.840.113549.2.4"},
    {haMD2, MakeHash<THash_MD2>, 16, "MD2", "1.2.840.113549.2.2"},
};

// The _etm algorithms have the same hash as their plain forms. When the MAC is computed, before or
// after encryption, is up to the caller.
struct HMACRow {
    TQsHMACAlgorithm Algorithm;
    TQsHashAlgorithm Hash;
    std::string_view SSHName;
};
constexpr HMACRow HMACs[] = {
    {hmacSHA2_256, haSHA2_256, "hmac-sha2-256"},
    {hmacSHA2_512, haSHA2_512, "hmac-sha2-512"},
    {hmacSHA2_224, haSHA2_224, "hmac-sha2-224"},
    {hmacSHA2_384, haSHA2_384, "hmac-sha2-384"},
    {hmacSHA2_256_etm, haSHA2_256, "hmac-sha2-256-etm@openssh.com"},
    {hmacSHA2_512_etm, haSHA2_512, "hmac-sha2-512-etm@openssh.com"},
    {hmacSHA2_224_etm, haSHA2_224, "hmac-sha2-224-etm@openssh.com"},
    {hmacSHA2_384_etm, haSHA2_384, "hmac-sha2-384-etm@openssh.com"},
    {hmacSHA1, haSHA1, "hmac-sha1"},
    {hmacSHA1_etm, haSHA1, "hmac-sha1-etm@openssh.com"},
    {hmacMD5, haMD5, "hmac-md5"},
};

const CipherRow& GetCipher(TQsSymmetricAlgorithm algorithm) { return GetRow(Ciphers, algorithm, seInvalidCipherAlgorithm); }

}  // namespace

// The cipher comes back with mode and key set. The object is not told the algorithm, so with AES
// it is the length of the key that makes it AES-128 or AES-256.
std::unique_ptr<TSymmetricAlgorithm> CipherFactory::CreateCipher(TQsSymmetricAlgorithm algorithm, std::span<const std::byte> key,
                                                                 std::span<const std::byte> iv) {
    const CipherRow& row = GetCipher(algorithm);
    auto cipher = row.Create();
    cipher->SetMode(row.Mode);
    cipher->SetKey(key);
    // Without an IV here, the caller has to set one before using a mode that needs it.
    if (!iv.empty()) cipher->SetIV(iv);
    return cipher;
}

// The caller still has to set key and IV. The three AES members give the same object; the key set
// later decides between them.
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
        // Reached only by a value outside the enumeration. The switch has no default, so compilers
        // can warn when a new member is not handled.
        throw EQsError(seInvalidCipherAlgorithm);
    }();
    cipher->SetMode(mode);
    return cipher;
}

std::unique_ptr<THashAlgorithm> CipherFactory::CreateHash(TQsHashAlgorithm algorithm) {
    const HashRow& row = GetRow(Hashes, algorithm, seInvalidHashAlgorithm);
    // haNone is found in the table but has nothing to create; calling its null pointer would
    // crash.
    if (row.Create == nullptr) throw EQsError(seInvalidHashAlgorithm);
    return row.Create();
}

std::unique_ptr<THMAC> CipherFactory::CreateHMAC(TQsHMACAlgorithm algorithm, std::span<const std::byte> key) {
    // The hash is a temporary that is destroyed at the end of this statement, so THMAC must not
    // keep a reference to it.
    return std::make_unique<THMAC>(*CreateHash(GetRow(HMACs, algorithm, seInvalidHashAlgorithm).Hash), key);
}

// Unlike CreateHash this accepts haNone, with size 0.
std::size_t CipherFactory::GetHashSize(TQsHashAlgorithm algorithm) {
    return GetRow(Hashes, algorithm, seInvalidHashAlgorithm).Size;
}

// The MAC is as long as the digest: hmacSHA1_etm leads to haSHA1 and so to 20.
std::size_t CipherFactory::GetHMACSize(TQsHMACAlgorithm algorithm) {
    return GetHashSize(GetRow(HMACs, algorithm, seInvalidHashAlgorithm).Hash);
}

std::size_t CipherFactory::GetCipherKeySize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).KeySize; }
// For ChaCha20 this is 64, the length of a key stream block.
std::size_t CipherFactory::GetCipherBlockSize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).BlockSize; }
std::size_t CipherFactory::GetCipherIVSize(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).IVSize; }

TQsHashAlgorithm OidToHashAlgorithm(std::string_view oid) {
    return FindByText(Hashes, &HashRow::Oid, oid, seUnknownHashAlgorithm);
}
std::string_view HashAlgorithmToOid(TQsHashAlgorithm algorithm) {
    const std::string_view oid = GetRow(Hashes, algorithm, seUnknownHashAlgorithm).Oid;
    // haNone has a row but no OID, and an empty one must not get into encoded data.
    if (oid.empty()) throw EQsError(seUnknownHashAlgorithm);
    return oid;
}
std::string_view HashAlgorithmToName(TQsHashAlgorithm algorithm) {
    return GetRow(Hashes, algorithm, seInvalidHashAlgorithm).Name;
}
// Case does not matter, but the rest must match: "sha256" is found, "SHA-256" raises.
TQsHashAlgorithm NameToHashAlgorithm(std::string_view name) {
    return FindByText(Hashes, &HashRow::Name, name, seInvalidHashAlgorithm);
}

std::string_view CipherToSSHName(TQsSymmetricAlgorithm algorithm) { return GetCipher(algorithm).SSHName; }
// Raises for a name that is not in the table, so code going through a list of offered names must
// expect the exception.
TQsSymmetricAlgorithm SSHNameToCipher(std::string_view name) {
    return FindByText(Ciphers, &CipherRow::SSHName, name, seInvalidCipherAlgorithm);
}
std::string_view HMACToSSHName(TQsHMACAlgorithm algorithm) { return GetRow(HMACs, algorithm, seInvalidHashAlgorithm).SSHName; }
TQsHMACAlgorithm SSHNameToHMAC(std::string_view name) {
    return FindByText(HMACs, &HMACRow::SSHName, name, seInvalidHashAlgorithm);
}
