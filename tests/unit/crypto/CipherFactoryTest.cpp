/*
 * Goes through the algorithm and curve enumerations by number and checks that what the factory
 * creates agrees with the sizes it reports, and that curve names convert back to the same curve.
 */
#include "crypto/CipherFactory.h"

#include <gtest/gtest.h>

#include "crypto/QsError.h"
#include "crypto/curve/CurveNames.h"

using namespace CipherFactory;

TEST(CipherFactory, CiphersFitTheirKeyAndIVSizes) {
    // Counting relies on values without gaps up to the named last one; an algorithm added behind
    // it is not reached until this limit moves.
    for (int i = 0; i <= static_cast<int>(TQsSymmetricAlgorithm::saTripleDES_cbc); ++i) {
        const auto algorithm = static_cast<TQsSymmetricAlgorithm>(i);
        auto cipher = CreateCipher(algorithm, Bytes(GetCipherKeySize(algorithm)), Bytes(GetCipherIVSize(algorithm)));
        EXPECT_EQ(cipher->Info().BlockSize, GetCipherBlockSize(algorithm));
        // 128 bytes are whole blocks for both 8-byte and 16-byte ciphers.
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
    }
    for (int i = 0; i <= static_cast<int>(TQsHMACAlgorithm::hmacMD5); ++i) {
        const auto algorithm = static_cast<TQsHMACAlgorithm>(i);
        EXPECT_EQ(CreateHMAC(algorithm, {})->HashSize(), GetHMACSize(algorithm));
    }
    EXPECT_THROW(CreateHash(TQsHashAlgorithm::haNone), EQsError);
}

TEST(CurveNames, LeadBackToTheirCurves) {
    // The way back must find the same curve, so two curves sharing an identifier or SSH name would
    // fail here.
    for (auto curve = TQsECName::x25519; curve <= TQsECName::sect571k1; curve = TQsECName(int(curve) + 1)) {
        EXPECT_EQ(ECNameByOID(ECNameToOID(curve)), curve);
        EXPECT_EQ(ECNameBySSHName(ECNameToSSHName(curve)), curve);
    }
}
