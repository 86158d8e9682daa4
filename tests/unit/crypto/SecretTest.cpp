/*
 * Checks that cryptographic operations leave neither their key nor, where it is secret, their
 * result behind on the stack. StackAfter runs one operation on a thread whose stack is a buffer of
 * the test and returns that buffer, which Contains then searches for pieces of the secret. The
 * cases share the buffer named result, which takes their output outside the searched stack. Copies
 * on the heap or in registers are not looked for.
 */
#include <pthread.h>

#include <functional>

#include "Reference.h"
#include "crypto/ByteUtils.h"
#include "crypto/asymmetric/DiffieHellman.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/hash/Argon2.h"
#include "crypto/hash/BcryptPbkdf.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Pbkdf2.h"

namespace {

// What a thread that did nothing but this leaves on its stack.
Bytes StackAfter(const std::function<void()>& action) {
    Bytes memory(1 << 20);
    // The distance to the next page boundary: an address 16 bytes into a page gives 4080, an
    // aligned one 0. Giving up 4096 bytes of the size keeps the shifted stack inside the buffer.
    const std::size_t start = (4096 - reinterpret_cast<std::uintptr_t>(memory.data()) % 4096) % 4096;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, memory.data() + start, memory.size() - 4096);
    pthread_t thread;
    const auto run = [](void* argument) -> void* {
        (*static_cast<const std::function<void()>*>(argument))();
        return nullptr;
    };
    EXPECT_EQ(pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&action)), 0);
    // The thread must have ended before the buffer is returned, because it is the thread's stack
    // and because the thread holds a pointer to the caller's action.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
    return memory;
}

// Whether eight bytes of the secret are there, as they stand or with the bytes of their words in the other order.
bool Contains(const Bytes& memory, std::span<const std::byte> secret) {
    // Hashes that read big-endian words store them reversed on a little-endian machine, so 01 02
    // 03 04 may lie there as 04 03 02 01. A word of one byte leaves the secret as it stands.
    for (const std::size_t word : {1, 4, 8}) {
        // Cut to a multiple of eight, so that reversing whole words never runs past the end.
        Bytes turned(secret.begin(), secret.end() - static_cast<std::ptrdiff_t>(secret.size() % 8));
        for (std::size_t i = 0; i < turned.size(); i += word) std::reverse(turned.begin() + i, turned.begin() + i + word);
        // Pieces of eight bytes are taken at each fourth offset: a key of 32 bytes gives seven,
        // from 0 to 24. A match of eight bytes is hardly chance, and part of a key is found, too.
        for (std::size_t i = 0; i + 8 <= turned.size(); i += 4) {
            const auto piece = std::span(turned).subspan(i, 8);
            if (std::ranges::search(memory, piece).begin() != memory.end()) return true;
        }
    }
    return false;
}

}  // namespace

TEST(Secret, NothingOfItStaysOnTheStack) {
#if defined(__SANITIZE_ADDRESS__)
    GTEST_SKIP() << "the sanitizer keeps stacks of its own";
#endif
    const Bytes key = RandomBytes(32), peer = TQsECCryptographyX25519().GenerateKeyPair().PublicPoint;
    const auto* curve = &GetECCryptography(TQsECName::secp256r1);
    const TQsECKeyPair pair = curve->GenerateKeyPair(), other = curve->GenerateKeyPair();
    const Bytes ecKey(pair.PrivateValue.begin(), pair.PrivateValue.end());
    Bytes result(64);
    // Copies at most 64 bytes of an operation's return value, as there is no more room in result.
    const auto keep = [&](const auto& bytes) {
        std::ranges::copy(std::span(bytes).first(std::min<std::size_t>(64, bytes.size())), result.begin());
    };
    const auto hash = [&](THashAlgorithm&& algorithm) { algorithm.ComputeHash(key, result); };
    // Encrypts the 64 zero bytes that each case finds in result.
    const auto encrypt = [&](TSymmetricAlgorithm&& cipher) {
        cipher.SetMode(TCipherMode::cmGCM);
        cipher.SetKey(key);
        cipher.SetIV(Bytes(12));
        cipher.EncryptInPlace(result);
    };
    // The tuples refer to key or ecKey and the actions capture local variables by reference, so
    // the cases must not outlive this function. The second member is the secret to look for.
    const std::tuple<const char*, const Bytes&, std::function<void()>> cases[] = {
        {"MD5", key, [&] { hash(THash_MD5()); }},
        {"SHA-1", key, [&] { hash(THash_SHA1()); }},
        {"SHA-256", key, [&] { hash(THash_SHA2_256()); }},
        {"SHA-512", key, [&] { hash(THash_SHA2_512()); }},
        {"BLAKE2b", key, [&] { hash(THash_Blake2b()); }},
        {"HMAC", key, [&] { THMAC(THash_SHA2_256(), key).ComputeHash(key, result); }},
        {"PBKDF2", key, [&] { keep(Pbkdf2(TQsHashAlgorithm::haSHA2_256, key, peer, 3, 32)); }},
        {"PBKDF2 with SHA-512", key, [&] { keep(Pbkdf2(TQsHashAlgorithm::haSHA2_512, key, peer, 3, 64)); }},
        {"bcrypt", key, [&] { keep(BcryptPbkdf(key, peer, 1, 32)); }},
        {"Argon2", key,
         [&] {
             keep(Argon2({Argon2Type::Argon2id, 1, 64, 1}, key, peer, 32));
         }},
        {"ChaCha20", key, [&] { encrypt(TCipher_Chacha20Poly1305()); }},
        {"AES", key, [&] { encrypt(TCipher_Rijndael()); }},
        {"AES by tables", key, [&] { encrypt(TCipher_Rijndael(false)); }},
        {"X25519", key, [&] { keep(TQsECCryptographyX25519().ComputeSharedSecret(key, peer)); }},
        {"Ed25519", key, [&] { keep(TQsECCryptographyEd25519().Sign(peer, key, TQsSignatureForm::Der)); }},
        {"ECDH", ecKey, [&] { keep(curve->ComputeSharedSecret(ecKey, other.PublicPoint)); }},
        {"ECDSA", ecKey, [&] { keep(curve->Sign(peer, ecKey, TQsSignatureForm::Der)); }},
    };
    for (const auto& [name, secret, action] : cases) {
        // Clears the output of the case before, which also gives the ciphers the same input each
        // time.
        result.assign(64, std::byte{0});
        const Bytes stack = StackAfter(action);
        EXPECT_FALSE(Contains(stack, secret)) << name << " leaves its key";
        const std::string_view title = name;
        // Signatures and ciphertexts are meant to be public, so they may remain. For the others,
        // only 16 bytes are searched, the length of an MD5 digest: the zeros behind a short result
        // would be found on almost any stack.
        if (title == "ECDSA" || title == "Ed25519" || title == "AES" || title == "AES by tables" || title == "ChaCha20") continue;
        EXPECT_FALSE(Contains(stack, std::span(result).first(16))) << name << " leaves its result";
    }
}
