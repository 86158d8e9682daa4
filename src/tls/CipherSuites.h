#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "crypto/Algorithms.h"
#include "crypto/cipher/SymmetricAlgorithm.h"
#include "tls/SSLTypes.h"

// The cipher suites, signature schemes and groups of key exchanges. Members have their codes on the wire as values.
// The driver offers the suites that tunnel/SSLIOHandler.cpp lists: a new one belongs there as well.

enum class TQsSSLCipherAlgorithm : std::uint16_t {
    caNone = 0x0000,
    caAnon_RC4_128_MD5 = 0x0018,
    caAnon_3DES_168_CBC_SHA = 0x001B,
    caAnon_AES_128_CBC_SHA = 0x0034,
    caAnon_AES_256_CBC_SHA = 0x003A,
    caAnon_AES_128_CBC_SHA256 = 0x006C,
    caAnon_AES_256_CBC_SHA256 = 0x006D,
    caRSA_RC4_128_MD5 = 0x0004,
    caRSA_RC4_128_SHA = 0x0005,
    caRSA_DES_56_CBC_SHA = 0x0009,
    caRSA_3DES_168_CBC_SHA = 0x000A,
    caRSA_AES_128_CBC_SHA = 0x002F,
    caRSA_AES_256_CBC_SHA = 0x0035,
    caRSA_AES_128_CBC_SHA256 = 0x003C,
    caRSA_AES_256_CBC_SHA256 = 0x003D,
    caRSA_AES_128_GCM_SHA256 = 0x009C,
    caRSA_AES_256_GCM_SHA384 = 0x009D,
    caDHE_RSA_DES_56_CBC_SHA = 0x0015,
    caDHE_RSA_3DES_168_CBC_SHA = 0x0016,
    caDHE_RSA_AES_128_CBC_SHA = 0x0033,
    caDHE_RSA_AES_256_CBC_SHA = 0x0039,
    caDHE_RSA_AES_128_CBC_SHA256 = 0x0067,
    caDHE_RSA_AES_256_CBC_SHA256 = 0x006B,
    caDHE_RSA_AES_128_GCM_SHA256 = 0x009E,
    caDHE_RSA_AES_256_GCM_SHA384 = 0x009F,
    caDHE_RSA_CHACHA20_POLY1305_SHA256 = 0xCCAA,
    caECDHE_RSA_RC4_128_SHA = 0xC011,
    caECDHE_RSA_3DES_168_CBC_SHA = 0xC012,
    caECDHE_RSA_AES_128_CBC_SHA = 0xC013,
    caECDHE_RSA_AES_256_CBC_SHA = 0xC014,
    caECDHE_RSA_AES_128_CBC_SHA256 = 0xC027,
    caECDHE_RSA_AES_256_CBC_SHA384 = 0xC028,
    caECDHE_RSA_AES_128_GCM_SHA256 = 0xC02F,
    caECDHE_RSA_AES_256_GCM_SHA384 = 0xC030,
    caECDHE_RSA_CHACHA20_POLY1305_SHA256 = 0xCCA8,
    caECDHE_ECDSA_RC4_128_SHA = 0xC007,
    caECDHE_ECDSA_3DES_168_CBC_SHA = 0xC008,
    caECDHE_ECDSA_AES_128_CBC_SHA = 0xC009,
    caECDHE_ECDSA_AES_256_CBC_SHA = 0xC00A,
    caECDHE_ECDSA_AES_128_CBC_SHA256 = 0xC023,
    caECDHE_ECDSA_AES_256_CBC_SHA384 = 0xC024,
    caECDHE_ECDSA_AES_128_GCM_SHA256 = 0xC02B,
    caECDHE_ECDSA_AES_256_GCM_SHA384 = 0xC02C,
    caECDHE_ECDSA_CHACHA20_POLY1305_SHA256 = 0xCCA9,
    caAES_128_GCM_SHA256 = 0x1301,
    caAES_256_GCM_SHA384 = 0x1302,
    caCHACHA20_POLY1305_SHA256 = 0x1303
};

// How the two sides come to their secret. The signature of an ephemeral one is made by the key of the certificate.
enum class TQsSuiteKeyExchange : std::uint8_t { Anonymous, RSA, DHE_RSA, ECDHE_RSA, ECDHE_ECDSA, Tls13 };

struct TCipherSuiteInfo {
    enum class CipherKind : std::uint8_t { RC4, DES, TripleDES, AES, ChaCha20Poly1305 };

    TQsSSLCipherAlgorithm Suite;
    std::string_view Name;
    TQsSuiteKeyExchange KeyExchange;
    CipherKind Cipher;
    TCipherMode Mode;  // cmECB is a stream cipher
    std::size_t KeySize;
    std::size_t IVSize;  // cmGCM: the part of the nonce that both sides know
    TQsHashAlgorithm Hash;
    TQsSSLProtocol MinVersion, MaxVersion;

    bool IsAllowedIn(TQsSSLProtocol version) const { return version >= MinVersion && version <= MaxVersion; }
    bool IsAllowedInAny(TQsSSLProtocols versions) const;
    bool UsesCurves() const { return KeyExchange >= TQsSuiteKeyExchange::ECDHE_RSA; }
    // Of the transcript and of all keys, from TLS 1.2 on.
    TQsHashAlgorithm PrfHash() const { return Hash == TQsHashAlgorithm::haSHA2_384 ? Hash : TQsHashAlgorithm::haSHA2_256; }
    std::unique_ptr<TSymmetricAlgorithm> CreateCipher(std::span<const std::byte> key) const;
};

enum class TQsSSLSignatureScheme : std::uint16_t {
    ssRSA_PKCS1_SHA256 = 0x0401,
    ssRSA_PKCS1_SHA384 = 0x0501,
    ssRSA_PKCS1_SHA512 = 0x0601,
    ssECDSA_SECP256r1_SHA256 = 0x0403,
    ssECDSA_SECP384r1_SHA384 = 0x0503,
    ssECDSA_SECP521r1_SHA512 = 0x0603,
    ssRSA_PSS_RSAE_SHA256 = 0x0804,
    ssRSA_PSS_RSAE_SHA384 = 0x0805,
    ssRSA_PSS_RSAE_SHA512 = 0x0806,
    ssRSA_PSS_PSS_SHA256 = 0x0809,
    ssRSA_PSS_PSS_SHA384 = 0x080A,
    ssRSA_PSS_PSS_SHA512 = 0x080B,
    ssEd25519 = 0x0807,
    ssRSA_PKCS1_SHA1 = 0x0201,
    ssECDSA_SHA1 = 0x0203
};

// Curves, then the finite fields.
enum class TQsKExNamedGroupType : std::uint16_t {
    kex_x25519 = 29,
    kex_secp160r1 = 16,
    kex_secp160r2 = 17,
    kex_secp160k1 = 15,
    kex_secp192r1 = 19,
    kex_secp192k1 = 18,
    kex_secp224r1 = 21,
    kex_secp224k1 = 20,
    kex_secp256r1 = 23,
    kex_secp256k1 = 22,
    kex_secp384r1 = 24,
    kex_secp521r1 = 25,
    kex_sect163r1 = 2,
    kex_sect163r2 = 3,
    kex_sect163k1 = 1,
    kex_sect193r1 = 4,
    kex_sect193r2 = 5,
    kex_sect233r1 = 7,
    kex_sect233k1 = 6,
    kex_sect239k1 = 8,
    kex_sect283r1 = 10,
    kex_sect283k1 = 9,
    kex_sect409r1 = 12,
    kex_sect409k1 = 11,
    kex_sect571r1 = 14,
    kex_sect571k1 = 13,
    kex_ffDHE2048 = 256,
    kex_ffDHE3072 = 257,
    kex_ffDHE4096 = 258,
    kex_ffDHE6144 = 259,
    kex_ffDHE8192 = 260
};

namespace TCipherSuites {

// nullptr for caNone and codes that nobody here knows.
const TCipherSuiteInfo* Find(TQsSSLCipherAlgorithm suite);
// "ECDHE_RSA_AES_128_GCM_SHA256", also as "TLS_ECDHE_RSA_WITH_...", with hyphens and in small letters. Unknown:
// seInvalidCipherAlgorithm.
TQsSSLCipherAlgorithm CipherSuiteByName(std::string_view name);
// Finite fields and unknown groups: seInvalidEllipticCurveName.
TQsECName NamedCurveByCode(TQsKExNamedGroupType group);
bool IsKnownCurve(TQsKExNamedGroupType group);
// The bits of a finite field; 0 for other groups.
std::size_t FiniteFieldBits(TQsKExNamedGroupType group);

}  // namespace TCipherSuites
