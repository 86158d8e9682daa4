/*
 * Checks the lookups between SSH algorithm names and enum values. Ciphers and HMACs go from value
 * to name and back, the curve25519 exchange is looked up under both its names, and keys and
 * signature names are checked for the hash they lead to. Names that must be refused are judged by
 * the error code that CodeOf returns.
 */
#include "ssh/SshNames.h"

#include <gtest/gtest.h>

#include "crypto/QsError.h"
#include "crypto/curve/CurveNames.h"
#include "unit/crypto/CodeOf.h"

namespace {

using enum TQsErrorCode;

}  // namespace

TEST(SshNames, LeadBackToTheirAlgorithms) {
    // Relies on the values running from 0 without gaps; one added behind saTripleDES_cbc would go
    // untested.
    for (int i = 0; i <= static_cast<int>(TQsSymmetricAlgorithm::saTripleDES_cbc); ++i) {
        const auto algorithm = static_cast<TQsSymmetricAlgorithm>(i);
        EXPECT_EQ(SSHNameToCipher(CipherToSSHName(algorithm)), algorithm);
    }
    for (int i = 0; i <= static_cast<int>(TQsHMACAlgorithm::hmacMD5); ++i) {
        const auto algorithm = static_cast<TQsHMACAlgorithm>(i);
        EXPECT_EQ(SSHNameToHMAC(HMACToSSHName(algorithm)), algorithm);
    }
    EXPECT_EQ(SSHNameToCipher("AES256-CTR"), TQsSymmetricAlgorithm::saAES256_ctr);
    // Case does not matter, as the line above shows, but a trailing space makes the name unknown.
    EXPECT_EQ(CodeOf([] { SSHNameToCipher("aes256-ctr "); }), seInvalidCipherAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToHMAC("hmac-sha3"); }), seInvalidHashAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToCompression(""); }), seInvalidCompressionAlgorithm);
}

TEST(SshNames, Curve25519HasTwoNames) {
    const auto algorithm = TQsKeyExchangeAlgorithm::keCurve25519Sha256;
    const std::string_view names = KeyExchangeToSSHName(algorithm);
    const std::size_t comma = names.find(',');
    EXPECT_EQ(SSHNameToKeyExchange(names.substr(0, comma)), algorithm);
    EXPECT_EQ(SSHNameToKeyExchange(names.substr(comma + 1)), algorithm);
    // The whole list is no name, so it has to be split at the comma first.
    EXPECT_EQ(CodeOf([&] { SSHNameToKeyExchange(names); }), seInvalidKeyExchangeAlgorithm);
}

TEST(SshNames, KeysNameTheirHash) {
    using enum TQsAsymmetricAlgorithm;
    EXPECT_EQ(GetKeyHashAlgorithm(aaEC, TQsECName::x25519), TQsHashAlgorithm::haNone);
    EXPECT_EQ(GetKeyHashAlgorithm(aaEC, TQsECName::secp160r1), TQsHashAlgorithm::haSHA2_256);
    EXPECT_EQ(GetKeyHashAlgorithm(aaEC, TQsECName::secp256r1), TQsHashAlgorithm::haSHA2_256);
    EXPECT_EQ(GetKeyHashAlgorithm(aaEC, TQsECName::secp384r1), TQsHashAlgorithm::haSHA2_384);
    EXPECT_EQ(GetKeyHashAlgorithm(aaEC, TQsECName::secp521r1), TQsHashAlgorithm::haSHA2_512);
    EXPECT_EQ(SSHSignatureNameToHash("rsa-sha2-512"), TQsHashAlgorithm::haSHA2_512);
    // An unknown signature name yields SHA-1 here, not an error.
    EXPECT_EQ(SSHSignatureNameToHash("anything"), TQsHashAlgorithm::haSHA1);
}
