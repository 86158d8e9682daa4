#pragma once

#include <cstdint>

// The algorithms and modes that cryptography, certificates, TLS and SSH name in common.

// Ciphers of SSH: algorithm, key size and chaining mode.
enum class TQsSymmetricAlgorithm : std::uint8_t {
    saAES256_ctr,
    saAES192_ctr,
    saAES128_ctr,
    saAES256_gcm,
    saAES128_gcm,
    saAES256_cbc,
    saAES192_cbc,
    saAES128_cbc,
    saChacha20Poly1305,
    saBlowfish_ctr,
    saBlowfish_cbc,
    saCast128_cbc,
    saTripleDES_ctr,
    saTripleDES_cbc
};

// Cipher families without a chaining mode.
enum class TQsSymmetricAlgorithmEx : std::uint8_t {
    sa_DES,
    sa_TripleDES,
    sa_Blowfish,
    sa_AES128,
    sa_AES192,
    sa_AES256,
    sa_Cast128,
    sa_RC2,
    sa_RC4
};

// Hash functions.
enum class TQsHashAlgorithm : std::uint8_t {
    haNone,
    haSHA1,
    haSHA2_256,
    haSHA2_512,
    haSHA2_224,
    haSHA2_384,
    haMD5,
    haMD4,
    haMD2
};

// MACs of SSH. The _etm members are computed over the encrypted packet.
enum class TQsHMACAlgorithm : std::uint8_t {
    hmacSHA2_256,
    hmacSHA2_512,
    hmacSHA2_224,
    hmacSHA2_384,
    hmacSHA2_256_etm,
    hmacSHA2_512_etm,
    hmacSHA2_224_etm,
    hmacSHA2_384_etm,
    hmacSHA1,
    hmacSHA1_etm,
    hmacMD5
};

// Key exchanges of SSH.
enum class TQsKeyExchangeAlgorithm : std::uint8_t {
    keCurve25519Sha256,
    keECDHSha2Nistp521,
    keECDHSha2Nistp384,
    keECDHSha2Nistp256,
    keDHExchSha256,
    keDHGroup16Sha512,
    keDHGroup18Sha512,
    keDHGroup14Sha256,
    keDHGroup14Sha1,
    keDHGroup1Sha1,
    keDHExchSha1
};

// Kinds of public keys.
enum class TQsAsymmetricAlgorithm : std::uint8_t { aaDSA, aaRSA, aaEC };

// How RSA fills a block around a hash or a message. pmPKCS1 signs and pmPKCS2 encrypts in the form of PKCS #1 v1.5.
enum class TQsPaddingMode : std::uint8_t { pmPKCS1, pmPKCS2, pmOAEP, pmPSS, pmNone };

// Signatures of certificates: kind of key and hash.
enum class TQsSignatureAlgorithm : std::uint8_t {
    saUnknown,
    saRSA_Encryption,
    saRSA_PSS_Encryption,
    saSHA1_RSA_Encryption,
    saSHA256_RSA_Encryption,
    saSHA224_RSA_Encryption,
    saSHA512_RSA_Encryption,
    saSHA384_RSA_Encryption,
    saMD5_RSA_Encryption,
    saMD4_RSA_Encryption,
    saMD2_RSA_Encryption,
    saDSA_Encryption,
    saDSA_SHA1,
    saDSA_SHA256,
    saDSA_SHA224,
    saEC_SHA1,
    saEC_SHA224,
    saEC_SHA256,
    saEC_SHA384,
    saEC_SHA512
};

// Named curves, in the order of the curve table.
enum class TQsECName : std::uint8_t {
    x25519,
    secp160r1,
    secp160r2,
    secp160k1,
    secp192r1,
    secp192k1,
    secp224r1,
    secp224k1,
    secp256r1,
    secp256k1,
    secp384r1,
    secp521r1,
    sect163r1,
    sect163r2,
    sect163k1,
    sect193r1,
    sect193r2,
    sect233r1,
    sect233k1,
    sect239k1,
    sect283r1,
    sect283k1,
    sect409r1,
    sect409k1,
    sect571r1,
    sect571k1
};

// Compression of SSH: none, from the start, after authentication.
enum class TQsCompressionAlgorithm : std::uint8_t { csaNone, csaZLib, csaZLibOpenSSH };

// Whether compression is off, offered or demanded.
enum class TQsCompression : std::uint8_t { csNone, csAllowed, csRequired };

// What a user of SSH may do.
enum class TQsSSHChannelPermission : std::uint8_t { cpAllowLocalForwarding, cpAllowRemoteForwarding, cpAllowShell, cpAllowSFTP };

// No TLS, from the start, or after a command that must or may succeed.
enum class TQsTLSMode : std::uint8_t { tmDisableTLS, tmImplicitTLS, tmRequireExplicitTLS, tmAllowExplicitTLS };
