/*
 * Knows the cipher suites and named groups of TLS, and answers questions about them from constant
 * tables. A suite is found by its code or its name, and its entry then tells which protocol
 * versions may use it and creates its cipher from a key. The curves are a second table, in which
 * the position of a group gives its TQsECName. The last function chooses the protocol version,
 * from those enabled and the one requested. Nothing here changes after compilation, so lookups
 * need no lock.
 */
#include "tls/CipherSuites.h"

#include <algorithm>
#include <array>

#include "crypto/cipher/Aes.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/cipher/Des.h"
#include "crypto/cipher/RivestCiphers.h"
#include "runtime/Text.h"

namespace {

using enum TQsSSLCipherAlgorithm;
using enum TQsSuiteKeyExchange;
using enum TCipherSuiteInfo::CipherKind;
using enum TCipherMode;
using enum TQsHashAlgorithm;
using enum TQsSSLProtocol;

// Makes the first two fields of an entry from one word: SUITE(RSA_AES_128_CBC_SHA) gives
// caRSA_AES_128_CBC_SHA and "RSA_AES_128_CBC_SHA". Entries whose name differs from their constant
// are written out. CipherSuiteByName compares with this name, so changing it changes what users
// can write. The last two fields are the oldest and the newest version that may use the suite;
// those with GCM or Poly1305 begin at TLS 1.2, and those of TLS 1.3 belong to that version alone.
#define SUITE(name) ca##name, #name
// clang-format off
constexpr TCipherSuiteInfo suites[] = {
    {caAnon_RC4_128_MD5, "ANON_RC4_128_MD5", Anonymous, RC4, cmECB, 16, 0, haMD5, spSsl3, spTls1},
    {caAnon_3DES_168_CBC_SHA, "ANON_3DES_168_CBC_SHA", Anonymous, TripleDES, cmCBC, 24, 8, haSHA1, spSsl3, spTls12},
    {caAnon_AES_128_CBC_SHA, "ANON_AES_128_CBC_SHA", Anonymous, AES, cmCBC, 16, 16, haSHA1, spSsl3, spTls12},
    {caAnon_AES_256_CBC_SHA, "ANON_AES_256_CBC_SHA", Anonymous, AES, cmCBC, 32, 16, haSHA1, spSsl3, spTls12},
    {caAnon_AES_128_CBC_SHA256, "ANON_AES_128_CBC_SHA256", Anonymous, AES, cmCBC, 16, 16, haSHA2_256, spSsl3, spTls12},
    {caAnon_AES_256_CBC_SHA256, "ANON_AES_256_CBC_SHA256", Anonymous, AES, cmCBC, 32, 16, haSHA2_256, spSsl3, spTls12},
    {SUITE(RSA_RC4_128_MD5), RSA, RC4, cmECB, 16, 0, haMD5, spSsl3, spTls1},
    {SUITE(RSA_RC4_128_SHA), RSA, RC4, cmECB, 16, 0, haSHA1, spSsl3, spTls1},
    {SUITE(RSA_DES_56_CBC_SHA), RSA, DES, cmCBC, 8, 8, haSHA1, spSsl3, spTls11},
    {SUITE(RSA_3DES_168_CBC_SHA), RSA, TripleDES, cmCBC, 24, 8, haSHA1, spSsl3, spTls12},
    {SUITE(RSA_AES_128_CBC_SHA), RSA, AES, cmCBC, 16, 16, haSHA1, spSsl3, spTls12},
    {SUITE(RSA_AES_256_CBC_SHA), RSA, AES, cmCBC, 32, 16, haSHA1, spSsl3, spTls12},
    {SUITE(RSA_AES_128_CBC_SHA256), RSA, AES, cmCBC, 16, 16, haSHA2_256, spSsl3, spTls12},
    {SUITE(RSA_AES_256_CBC_SHA256), RSA, AES, cmCBC, 32, 16, haSHA2_256, spSsl3, spTls12},
    {SUITE(RSA_AES_128_GCM_SHA256), RSA, AES, cmGCM, 16, 4, haSHA2_256, spTls12, spTls12},
    {SUITE(RSA_AES_256_GCM_SHA384), RSA, AES, cmGCM, 32, 4, haSHA2_384, spTls12, spTls12},
    {SUITE(DHE_RSA_DES_56_CBC_SHA), DHE_RSA, DES, cmCBC, 8, 8, haSHA1, spSsl3, spTls11},
    {SUITE(DHE_RSA_3DES_168_CBC_SHA), DHE_RSA, TripleDES, cmCBC, 24, 8, haSHA1, spSsl3, spTls12},
    {SUITE(DHE_RSA_AES_128_CBC_SHA), DHE_RSA, AES, cmCBC, 16, 16, haSHA1, spSsl3, spTls12},
    {SUITE(DHE_RSA_AES_256_CBC_SHA), DHE_RSA, AES, cmCBC, 32, 16, haSHA1, spSsl3, spTls12},
    {SUITE(DHE_RSA_AES_128_CBC_SHA256), DHE_RSA, AES, cmCBC, 16, 16, haSHA2_256, spSsl3, spTls12},
    {SUITE(DHE_RSA_AES_256_CBC_SHA256), DHE_RSA, AES, cmCBC, 32, 16, haSHA2_256, spSsl3, spTls12},
    {SUITE(DHE_RSA_AES_128_GCM_SHA256), DHE_RSA, AES, cmGCM, 16, 4, haSHA2_256, spTls12, spTls12},
    {SUITE(DHE_RSA_AES_256_GCM_SHA384), DHE_RSA, AES, cmGCM, 32, 4, haSHA2_384, spTls12, spTls12},
    {SUITE(DHE_RSA_CHACHA20_POLY1305_SHA256), DHE_RSA, ChaCha20Poly1305, cmGCM, 32, 12, haSHA2_256, spTls12, spTls12},
    {caECDHE_RSA_RC4_128_SHA, "ECDHE_RSA_RC4_128_CBC_SHA", ECDHE_RSA, RC4, cmECB, 16, 0, haSHA1, spSsl3, spTls1},
    {SUITE(ECDHE_RSA_3DES_168_CBC_SHA), ECDHE_RSA, TripleDES, cmCBC, 24, 8, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_RSA_AES_128_CBC_SHA), ECDHE_RSA, AES, cmCBC, 16, 16, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_RSA_AES_256_CBC_SHA), ECDHE_RSA, AES, cmCBC, 32, 16, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_RSA_AES_128_CBC_SHA256), ECDHE_RSA, AES, cmCBC, 16, 16, haSHA2_256, spTls1, spTls12},
    {SUITE(ECDHE_RSA_AES_256_CBC_SHA384), ECDHE_RSA, AES, cmCBC, 32, 16, haSHA2_384, spTls1, spTls12},
    {SUITE(ECDHE_RSA_AES_128_GCM_SHA256), ECDHE_RSA, AES, cmGCM, 16, 4, haSHA2_256, spTls12, spTls12},
    {SUITE(ECDHE_RSA_AES_256_GCM_SHA384), ECDHE_RSA, AES, cmGCM, 32, 4, haSHA2_384, spTls12, spTls12},
    {SUITE(ECDHE_RSA_CHACHA20_POLY1305_SHA256), ECDHE_RSA, ChaCha20Poly1305, cmGCM, 32, 12, haSHA2_256, spTls12, spTls12},
    {SUITE(ECDHE_ECDSA_RC4_128_SHA), ECDHE_ECDSA, RC4, cmECB, 16, 0, haSHA1, spSsl3, spTls1},
    {SUITE(ECDHE_ECDSA_3DES_168_CBC_SHA), ECDHE_ECDSA, TripleDES, cmCBC, 24, 8, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_ECDSA_AES_128_CBC_SHA), ECDHE_ECDSA, AES, cmCBC, 16, 16, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_ECDSA_AES_256_CBC_SHA), ECDHE_ECDSA, AES, cmCBC, 32, 16, haSHA1, spSsl3, spTls12},
    {SUITE(ECDHE_ECDSA_AES_128_CBC_SHA256), ECDHE_ECDSA, AES, cmCBC, 16, 16, haSHA2_256, spTls1, spTls12},
    {SUITE(ECDHE_ECDSA_AES_256_CBC_SHA384), ECDHE_ECDSA, AES, cmCBC, 32, 16, haSHA2_384, spTls1, spTls12},
    {SUITE(ECDHE_ECDSA_AES_128_GCM_SHA256), ECDHE_ECDSA, AES, cmGCM, 16, 4, haSHA2_256, spTls12, spTls12},
    {SUITE(ECDHE_ECDSA_AES_256_GCM_SHA384), ECDHE_ECDSA, AES, cmGCM, 32, 4, haSHA2_384, spTls12, spTls12},
    {SUITE(ECDHE_ECDSA_CHACHA20_POLY1305_SHA256), ECDHE_ECDSA, ChaCha20Poly1305, cmGCM, 32, 12, haSHA2_256, spTls12, spTls12},
    {SUITE(AES_128_GCM_SHA256), Tls13, AES, cmGCM, 16, 12, haSHA2_256, spTls13, spTls13},
    {SUITE(AES_256_GCM_SHA384), Tls13, AES, cmGCM, 32, 12, haSHA2_384, spTls13, spTls13},
    {SUITE(CHACHA20_POLY1305_SHA256), Tls13, ChaCha20Poly1305, cmGCM, 32, 12, haSHA2_256, spTls13, spTls13},
};
// clang-format on
#undef SUITE

// In the order of TQsECName.
constexpr std::array curves = {
    TQsKExNamedGroupType::kex_x25519,    TQsKExNamedGroupType::kex_secp160r1, TQsKExNamedGroupType::kex_secp160r2,
    TQsKExNamedGroupType::kex_secp160k1, TQsKExNamedGroupType::kex_secp192r1, TQsKExNamedGroupType::kex_secp192k1,
    TQsKExNamedGroupType::kex_secp224r1, TQsKExNamedGroupType::kex_secp224k1, TQsKExNamedGroupType::kex_secp256r1,
    TQsKExNamedGroupType::kex_secp256k1, TQsKExNamedGroupType::kex_secp384r1, TQsKExNamedGroupType::kex_secp521r1,
    TQsKExNamedGroupType::kex_sect163r1, TQsKExNamedGroupType::kex_sect163r2, TQsKExNamedGroupType::kex_sect163k1,
    TQsKExNamedGroupType::kex_sect193r1, TQsKExNamedGroupType::kex_sect193r2, TQsKExNamedGroupType::kex_sect233r1,
    TQsKExNamedGroupType::kex_sect233k1, TQsKExNamedGroupType::kex_sect239k1, TQsKExNamedGroupType::kex_sect283r1,
    TQsKExNamedGroupType::kex_sect283k1, TQsKExNamedGroupType::kex_sect409r1, TQsKExNamedGroupType::kex_sect409k1,
    TQsKExNamedGroupType::kex_sect571r1, TQsKExNamedGroupType::kex_sect571k1};

// Creates a cipher of the given class and hands it over as its base, ready with mode and key. The
// length of the key is not compared with the suite's entry here, so the caller has to bring one
// that fits.
template <class Cipher> std::unique_ptr<TSymmetricAlgorithm> Make(TCipherMode mode, std::span<const std::byte> key) {
    auto cipher = std::make_unique<Cipher>();
    cipher->SetMode(mode);
    cipher->SetKey(key);
    return cipher;
}

}  // namespace

// Steps from the oldest version of the suite to the newest and stops at the first that is in the
// set. This relies on the versions being numbered without gaps. A suite from spSsl3 to spTls12 is
// refused if only spTls13 is enabled, and an empty set allows none.
bool TCipherSuiteInfo::IsAllowedInAny(TQsSSLProtocols versions) const {
    for (auto version = MinVersion; version <= MaxVersion; version = static_cast<TQsSSLProtocol>(static_cast<int>(version) + 1))
        if (versions.Contains(version)) return true;
    return false;
}

// Each call gives a new object that belongs to the caller, so two directions with their own keys
// do not share a state. The mode comes from the table; a new kind of cipher needs a case here as
// well as its entries there.
std::unique_ptr<TSymmetricAlgorithm> TCipherSuiteInfo::CreateCipher(std::span<const std::byte> key) const {
    switch (Cipher) {
        case RC4:
            return Make<TCipher_RC4>(Mode, key);
        case DES:
            return Make<TCipher_1DES>(Mode, key);
        case TripleDES:
            return Make<TCipher_3DES>(Mode, key);
        case AES:
            return Make<TCipher_Rijndael>(Mode, key);
        case ChaCha20Poly1305:
            return Make<TCipher_Chacha20Poly1305>(Mode, key);
    }
    // Reached only by a kind that has no case above.
    throw EQsError(TQsErrorCode::seInvalidCipherAlgorithm);
}

// The pointer leads into the constant table: it stays valid as long as the program runs, and
// nobody may delete it. A code that is not in the table gives null, unlike CipherSuiteByName,
// which raises.
const TCipherSuiteInfo* TCipherSuites::Find(TQsSSLCipherAlgorithm suite) {
    const auto found = std::ranges::find(suites, suite, &TCipherSuiteInfo::Suite);
    return found == std::end(suites) ? nullptr : found;
}

// Accepts the standard names as well as those of the table, in upper or lower case and with
// hyphens or underscores. "tls-ecdhe-rsa-with-aes-128-gcm-sha256" loses "WITH_" and "TLS_" and
// becomes "ECDHE_RSA_AES_128_GCM_SHA256". The rest must match exactly: "AES128" is not "AES_128",
// and "3DES_EDE" is not "3DES_168".
TQsSSLCipherAlgorithm TCipherSuites::CipherSuiteByName(std::string_view name) {
    std::string wanted = UpperAscii(name);
    // Must come before the search for "WITH_", which would not find "WITH-".
    std::ranges::replace(wanted, '-', '_');
    if (const auto with = wanted.find("WITH_"); with != std::string::npos) wanted.erase(with, 5);
    if (wanted.starts_with("TLS_")) wanted.erase(0, 4);
    const auto found = std::ranges::find_if(suites, [&](const auto& suite) { return EqualsNoCase(suite.Name, wanted); });
    if (found == std::end(suites)) throw EQsError(TQsErrorCode::seInvalidCipherAlgorithm);
    return found->Suite;
}

// True for just those groups that NamedCurveByCode can translate, so asking this first avoids its
// exception. Finite field groups are not among them.
bool TCipherSuites::IsKnownCurve(TQsKExNamedGroupType group) { return std::ranges::find(curves, group) != curves.end(); }

// Turns the position in the table into the name: kex_x25519 stands at 0 and kex_secp256r1 at 8, so
// they become the values 0 and 8 of TQsECName. A curve inserted in only one of the two lists would
// shift all that follow it.
TQsECName TCipherSuites::NamedCurveByCode(TQsKExNamedGroupType group) {
    const auto found = std::ranges::find(curves, group);
    if (found == curves.end()) throw EQsError(TQsErrorCode::seInvalidEllipticCurveName);
    return static_cast<TQsECName>(found - curves.begin());
}

// The size of the prime of a finite field group, or 0 when the group is not one of these five.
// Their codes must follow each other in the order of the sizes: two after kex_ffDHE2048 gives
// 4096.
std::size_t TCipherSuites::FiniteFieldBits(TQsKExNamedGroupType group) {
    constexpr std::size_t bits[] = {2048, 3072, 4096, 6144, 8192};
    // Unsigned on purpose of the test below: a code smaller than kex_ffDHE2048 wraps round to a
    // huge index, so one comparison rejects codes on both sides.
    const auto index = static_cast<std::size_t>(group) - static_cast<std::size_t>(TQsKExNamedGroupType::kex_ffDHE2048);
    return index < std::size(bits) ? bits[index] : 0;
}

TQsSSLProtocol TQsSSLVersionHelper::GetCompatibleVersion(TQsSSLProtocols protocols, TQsSSLProtocol requested) {
    // Counts in a signed int, so that the loop can end below 0.
    for (int version = static_cast<int>(requested); version >= 0; --version)
        if (protocols.Contains(static_cast<TQsSSLProtocol>(version))) return static_cast<TQsSSLProtocol>(version);
    throw EQsError(TQsErrorCode::seNotAgreeOnProtocol);
}
