/*
 * Takes signature, hash, cipher and key algorithms to their OIDs or names and back, and pins down
 * what happens to input without a match. The directions fail differently for signatures and
 * hashes: an OID that leads nowhere gives saUnknown or haNone, while an algorithm without an OID
 * raises an error, whose code CodeOf hands back for comparison. Ciphers raise an error both ways.
 */
#include "pki/AlgorithmOids.h"

#include <gtest/gtest.h>

#include "crypto/QsError.h"
#include "crypto/curve/CurveNames.h"
#include "unit/crypto/CodeOf.h"

namespace {

using enum TQsErrorCode;

}  // namespace

TEST(AlgorithmOids, LeadBackToTheirAlgorithms) {
    using enum TQsSignatureAlgorithm;
    // Casting a counter works only while the enumerators up to saDSA_SHA224 have no gaps. Values
    // placed after it are not covered here.
    for (int i = 1; i <= static_cast<int>(saDSA_SHA224); ++i) {
        const auto algorithm = static_cast<TQsSignatureAlgorithm>(i);
        EXPECT_EQ(OidToSignatureAlgorithm(SignatureAlgorithmToOid(algorithm)), algorithm);
    }
    for (int i = 1; i <= static_cast<int>(TQsHashAlgorithm::haMD2); ++i) {
        const auto algorithm = static_cast<TQsHashAlgorithm>(i);
        EXPECT_EQ(OidToHashAlgorithm(HashAlgorithmToOid(algorithm)), algorithm);
        EXPECT_EQ(NameToHashAlgorithm(HashAlgorithmToName(algorithm)), algorithm);
    }
    EXPECT_EQ(OidToSignatureAlgorithm("1.2.840.10045.4.3.2"), saEC_SHA256);
    // This OID is a one-way street: it leads to saEC_SHA256, which has no OID in return. That
    // value must therefore lie outside the range of the loop above.
    EXPECT_EQ(CodeOf([] { SignatureAlgorithmToOid(saEC_SHA256); }), seUnknownSignatureAlgorithm);
    EXPECT_EQ(OidToSignatureAlgorithm(""), saUnknown);
    EXPECT_EQ(OidToHashAlgorithm(""), TQsHashAlgorithm::haNone);
    EXPECT_EQ(CodeOf([] { HashAlgorithmToOid(TQsHashAlgorithm::haNone); }), seUnknownHashAlgorithm);
    EXPECT_EQ(OidToCipher("1.2.840.113549.3.7"), TQsSymmetricAlgorithm::saTripleDES_cbc);
    EXPECT_EQ(CodeOf([] { OidToCipher(""); }), seCipherNotSupported);
    EXPECT_EQ(CodeOf([] { CipherToOid(TQsSymmetricAlgorithm::saAES128_ctr); }), seCipherNotSupported);
}

TEST(AlgorithmOids, KeysHaveNamesInSsh) {
    using enum TQsAsymmetricAlgorithm;
    // A curve without a nistp name is written as its OID after the prefix, as with secp160r1. The
    // way back yields aaEC alone, so the curve is lost.
    const std::pair<TQsECName, const char*> curves[] = {{TQsECName::x25519, "ssh-ed25519"},
                                                        {TQsECName::secp160r1, "ecdsa-sha2-1.3.132.0.8"},
                                                        {TQsECName::secp521r1, "ecdsa-sha2-nistp521"}};
    for (const auto& [curve, name] : curves) {
        EXPECT_EQ(PublicKeyToSSHName(aaEC, curve), name);
        EXPECT_EQ(SSHNameToPublicKeyAlgorithm(name), aaEC);
    }
    EXPECT_EQ(PublicKeyToSSHName(aaRSA, {}), "ssh-rsa");
    EXPECT_EQ(SSHNameToPublicKeyAlgorithm("rsa-sha2-512"), aaRSA);
    EXPECT_EQ(CodeOf([] { SSHNameToPublicKeyAlgorithm("rsa"); }), seInvalidPublicKeyAlgorithm);
}
