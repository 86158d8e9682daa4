#include "crypto/CipherFactory.h"

#include <gtest/gtest.h>

#include "crypto/curve/CurveNames.h"
#include "crypto/QsError.h"

namespace {

using namespace CipherFactory;
using enum TQsErrorCode;

TQsErrorCode CodeOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const EQsError& error) {
        return error.ErrorCode;
    }
    return seSuccess;
}

}  // namespace

TEST(CipherFactory, CiphersFitTheirKeyAndIVSizes) {
    for (int i = 0; i <= static_cast<int>(TQsSymmetricAlgorithm::saTripleDES_cbc); ++i) {
        const auto algorithm = static_cast<TQsSymmetricAlgorithm>(i);
        EXPECT_EQ(SSHNameToCipher(CipherToSSHName(algorithm)), algorithm);
        auto cipher = CreateCipher(algorithm, Bytes(GetCipherKeySize(algorithm)), Bytes(GetCipherIVSize(algorithm)));
        EXPECT_EQ(cipher->Info().BlockSize, GetCipherBlockSize(algorithm));
        Bytes data(128);
        cipher->EncryptInPlace(data);
        EXPECT_NE(data, Bytes(128));
    }
    EXPECT_THROW(CreateCipher(TQsSymmetricAlgorithm::saAES128_gcm, Bytes(20), Bytes(12)), Exception);
}

TEST(CipherFactory, HashesAndMACsFitTheirSizes) {
    for (int i = 1; i <= static_cast<int>(TQsHashAlgorithm::haMD2); ++i) {
        const auto algorithm = static_cast<TQsHashAlgorithm>(i);
        EXPECT_EQ(CreateHash(algorithm)->HashSize(), GetHashSize(algorithm));
        EXPECT_EQ(OidToHashAlgorithm(HashAlgorithmToOid(algorithm)), algorithm);
        EXPECT_EQ(NameToHashAlgorithm(HashAlgorithmToName(algorithm)), algorithm);
    }
    for (int i = 0; i <= static_cast<int>(TQsHMACAlgorithm::hmacMD5); ++i) {
        const auto algorithm = static_cast<TQsHMACAlgorithm>(i);
        EXPECT_EQ(CreateHMAC(algorithm, {})->HashSize(), GetHMACSize(algorithm));
        EXPECT_EQ(SSHNameToHMAC(HMACToSSHName(algorithm)), algorithm);
    }
}

TEST(CipherFactory, NamesIgnoreCaseOnly) {
    EXPECT_EQ(SSHNameToCipher("AES256-CTR"), TQsSymmetricAlgorithm::saAES256_ctr);
    EXPECT_EQ(CodeOf([] { SSHNameToCipher("aes256-ctr "); }), seInvalidCipherAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToHMAC("hmac-sha3"); }), seInvalidHashAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToCompression(""); }), seInvalidCompressionAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToPublicKeyAlgorithm("rsa"); }), seInvalidPublicKeyAlgorithm);
    EXPECT_EQ(CodeOf([] { CreateHash(TQsHashAlgorithm::haNone); }), seInvalidHashAlgorithm);
}

TEST(CipherFactory, Curve25519HasTwoNames) {
    const auto algorithm = TQsKeyExchangeAlgorithm::keCurve25519Sha256;
    const std::string_view names = KeyExchangeToSSHName(algorithm);
    const std::size_t comma = names.find(',');
    EXPECT_EQ(SSHNameToKeyExchange(names.substr(0, comma)), algorithm);
    EXPECT_EQ(SSHNameToKeyExchange(names.substr(comma + 1)), algorithm);
    EXPECT_EQ(CodeOf([&] { SSHNameToKeyExchange(names); }), seInvalidKeyExchangeAlgorithm);
}

TEST(CipherFactory, KeysNameTheirHash) {
    using enum TQsAsymmetricAlgorithm;
    const std::tuple<TQsECName, const char*, TQsHashAlgorithm> curves[] = {
        {TQsECName::x25519, "ssh-ed25519", TQsHashAlgorithm::haNone},
        {TQsECName::secp160r1, "ecdsa-sha2-1.3.132.0.8", TQsHashAlgorithm::haSHA2_256},
        {TQsECName::secp256r1, "ecdsa-sha2-nistp256", TQsHashAlgorithm::haSHA2_256},
        {TQsECName::secp384r1, "ecdsa-sha2-nistp384", TQsHashAlgorithm::haSHA2_384},
        {TQsECName::secp521r1, "ecdsa-sha2-nistp521", TQsHashAlgorithm::haSHA2_512}};
    for (const auto& [curve, name, hash] : curves) {
        EXPECT_EQ(PublicKeyToSSHName(aaEC, curve), name);
        EXPECT_EQ(SSHNameToPublicKeyAlgorithm(name), aaEC);
        EXPECT_EQ(GetKeyHashAlgorithm(aaEC, curve), hash);
        EXPECT_EQ(ECNameByOID(ECNameToOID(curve)), curve);
        EXPECT_EQ(ECNameBySSHName(ECNameToSSHName(curve)), curve);
    }
    EXPECT_EQ(SSHSignatureNameToHash("rsa-sha2-512"), TQsHashAlgorithm::haSHA2_512);
    EXPECT_EQ(SSHSignatureNameToHash("anything"), TQsHashAlgorithm::haSHA1);
}

TEST(CipherFactory, ObjectIdentifiers) {
    using enum TQsSignatureAlgorithm;
    for (int i = 1; i <= static_cast<int>(saDSA_SHA224); ++i) {
        const auto algorithm = static_cast<TQsSignatureAlgorithm>(i);
        EXPECT_EQ(OidToSignatureAlgorithm(SignatureAlgorithmToOid(algorithm)), algorithm);
    }
    EXPECT_EQ(OidToSignatureAlgorithm("1.2.840.10045.4.3.2"), saEC_SHA256);
    EXPECT_EQ(CodeOf([] { SignatureAlgorithmToOid(saEC_SHA256); }), seUnknownSignatureAlgorithm);
    EXPECT_EQ(OidToSignatureAlgorithm(""), saUnknown);
    EXPECT_EQ(OidToHashAlgorithm(""), TQsHashAlgorithm::haNone);
    EXPECT_EQ(CodeOf([] { HashAlgorithmToOid(TQsHashAlgorithm::haNone); }), seUnknownHashAlgorithm);
    EXPECT_EQ(OidToCipher("1.2.840.113549.3.7"), TQsSymmetricAlgorithm::saTripleDES_cbc);
    EXPECT_EQ(CodeOf([] { OidToCipher(""); }), seCipherNotSupported);
    EXPECT_EQ(CodeOf([] { CipherToOid(TQsSymmetricAlgorithm::saAES128_ctr); }), seCipherNotSupported);
}
