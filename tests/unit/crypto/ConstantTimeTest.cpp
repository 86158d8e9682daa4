/*
 * Runs signing, key agreement, decryption, key derivation and encryption with secret inputs hidden
 * from memcheck, so that a branch or address made from them becomes an error. The test has two
 * roles. Outside Valgrind it starts its own executable again under valgrind and judges the exit
 * status; inside, it calls the four Use functions and checks no results, since the reports of
 * valgrind are what counts. Public inputs stay visible. Without the memcheck header, or with
 * AddressSanitizer, the file compiles to nothing.
 */
#include "Reference.h"
#include "crypto/Der.h"
#include "crypto/asymmetric/DiffieHellman.h"
#include "crypto/asymmetric/Dsa.h"
#include "crypto/asymmetric/Rsa.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/hash/CbcRecordMac.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hkdf.h"
#include "crypto/hash/Pbkdf2.h"
#include "crypto/math/DHGroupPrimes.h"

#if __has_include(<valgrind/memcheck.h>) && !defined(__SANITIZE_ADDRESS__)
#include <valgrind/memcheck.h>

// Valgrind reports every branch and every address that depends on memory without a value. Here all secrets are declared to
// have none, so that it reports what would tell them by the time it takes. ConstantTime.supp lists what may depend on them.

namespace {

using enum TQsHashAlgorithm;

template <class Memory> Memory& Hide(Memory& memory) {
    // Marks the elements and not the container around them, so the length may still steer loops.
    // Returning the argument lets a buffer be hidden right inside a call.
    const auto bytes = std::as_bytes(std::span(memory));
    VALGRIND_MAKE_MEM_UNDEFINED(bytes.data(), bytes.size());
    return memory;
}

// All of a number but its length, and that it is odd.
void HideInside(const TBigInteger& number) {
    // Limbs start with the lowest, so skipping byte 0 keeps the parity known, and leaving out the
    // last limb keeps the length known. Of 64 bytes in 8-byte limbs, bytes 1 to 55 are hidden. The
    // number needs at least two limbs, or the size would wrap around.
    const auto bytes = std::as_bytes(number.GetLimbs());
    VALGRIND_MAKE_MEM_UNDEFINED(bytes.data() + 1, bytes.size() - 1 - sizeof(Limb));
}

// Secrets drawn inside a tested function cannot be hidden by its caller, so this source hands them
// out hidden already.
class HiddenRandom final : public IQsRandom {
public:
    void Random(std::span<std::byte> buffer) override {
        DefaultRandom().Random(buffer);
        Hide(buffer);
    }
};

void UseCurves() {
    const Bytes digest = RandomBytes(32);
    for (const TQsECName name : {TQsECName::secp256r1, TQsECName::secp521r1, TQsECName::sect163k1, TQsECName::x25519}) {
        const auto& curve = GetECCryptography(name);
        TQsECKeyPair key = curve.GenerateKeyPair();
        const TQsECKeyPair peer = curve.GenerateKeyPair();
        // Hidden after the key pair is made, so the generation itself is not watched here.
        Hide(key.PrivateValue);
        curve.ComputePublicPoint(key.PrivateValue);
        curve.ComputeSharedSecret(key.PrivateValue, peer.PublicPoint);
        // x25519 only agrees on keys; its Sign throws.
        if (name != TQsECName::x25519) curve.Sign(digest, key.PrivateValue, TQsSignatureForm::Der);
    }
    Bytes seed = RandomBytes(32);
    TQsECCryptographyEd25519().Sign(digest, Hide(seed), TQsSignatureForm::Der);
}

void UseRsa() {
    const Bytes file = Reference::Ask("key", "genrsa+1024");
    TRsaPrivateKey key;
    DerReader numbers = DerReader(file).Enter();
    // Skips the version, which comes before the eight numbers in a PKCS #1 private key. The list
    // below must keep their order.
    numbers.ReadInteger();
    for (TBigInteger* number :
         {&key.Public.Modulus, &key.Public.Exponent, &key.Exponent, &key.P, &key.Q, &key.DP, &key.DQ, &key.InverseOfQ})
        *number = numbers.ReadInteger();
    // Hidden after the parsing, which has to branch on what it reads. Modulus and public exponent
    // are public and stay visible.
    for (const TBigInteger* number : {&key.Exponent, &key.P, &key.Q, &key.DP, &key.DQ, &key.InverseOfQ}) HideInside(*number);
    RsaSign(key, haSHA2_256, RandomBytes(32));
    const Bytes message = RandomBytes(48);
    RsaDecryptOr(key, RsaEncrypt(key.Public, message), message);
}

void UseGroups() {
    HiddenRandom random;
    DiffieHellman(ModpPrime(1024), 2, 320, random).ComputeSharedSecret(12345);
    const TBigInteger prime = ModpPrime(1024);
    // For this prime p, (p - 1) / 2 is prime too and can serve as the order of the subgroup. What
    // is hidden here is what DsaSign draws from the random source.
    TDsaPrivateKey key{{prime, prime >> 1, 2, 3}, 0x1234567};
    DsaSign(key, RandomBytes(20), random);
}

void UseHashesAndCiphers() {
    Bytes key = RandomBytes(32);
    Hide(key);
    for (const TQsHashAlgorithm hash : {haMD5, haSHA1, haSHA2_256, haSHA2_384}) {
        HkdfExpand(hash, HkdfExtract(hash, key, key), key, 100);
        Pbkdf2(hash, key, RandomBytes(16), 2, 32);
        Bytes record = RandomBytes(400);
        CheckCbcRecord(hash, key, RandomBytes(11), Hide(record));
    }
    const auto encrypt = [&](TSymmetricAlgorithm&& cipher) {
        // 1000 bytes are 62 blocks of 16 and a rest of 8, so the handling of an incomplete block
        // is watched as well.
        Bytes data = RandomBytes(1000);
        cipher.SetMode(TCipherMode::cmGCM);
        cipher.SetKey(key);
        cipher.SetIV(RandomBytes(12));
        cipher.EncryptInPlace(Hide(data));
    };
    encrypt(TCipher_Chacha20Poly1305());
    if (HasAesInstructions()) encrypt(TCipher_Rijndael());
}

}  // namespace

TEST(ConstantTime, NoBranchAndNoAddressDependsOnASecret) {
    if (RUNNING_ON_VALGRIND) {
        UseCurves();
        UseRsa();
        UseGroups();
        UseHashesAndCiphers();
        return;
    }
    // With --error-exitcode valgrind returns 9 after a report and otherwise the status of the
    // program, so 0 means that neither found anything. The link is resolved here because
    // /proc/self would mean another process in the child. The filter keeps the other tests out of
    // the slow run.
    const std::string command = "valgrind -q --error-exitcode=9 --suppressions='" TESTS_FOLDER
                                "/unit/crypto/ConstantTime.supp' '" +
                                std::filesystem::read_symlink("/proc/self/exe").string() + "' --gtest_filter=ConstantTime.* 2>&1";
    std::string output;
    FILE* process = popen(command.c_str(), "r");
    // Reads to the end before pclose, so that the child is never stopped by a full or closed pipe.
    // The int tells EOF from the byte 0xFF.
    for (int character; (character = std::fgetc(process)) != EOF;) output += static_cast<char>(character);
    const int status = pclose(process);
    // Comes before the check of the status, because the shell also returns an error when it finds
    // no valgrind.
    if (output.find("valgrind: not found") != output.npos) GTEST_SKIP() << "valgrind is not installed";
    EXPECT_EQ(status, 0) << output.substr(0, 20000);
}
#endif
