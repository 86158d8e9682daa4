/*
 * Tests the digests, HMAC, PBKDF2, Base64, the constant-time comparison and the random source.
 * Most tests feed pseudo-random bytes both to the code under test and, through Reference, to a
 * separate Python process, and expect equal results; where that does not serve, fixed digests or a
 * property of the results take its place. Algorithms() hands out one object for each digest, and
 * the tests use that object for many messages in a row, so state left over from one message would
 * spoil the next. RandomBytes continues one sequence for the whole program, so a test's data
 * depends on the calls made before it.
 */
#include "crypto/hash/Hash.h"

#include "Reference.h"
#include "crypto/Base64.h"
#include "crypto/ByteUtils.h"
#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/Random.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Pbkdf2.h"

namespace {

struct Algorithm {
    const char* Name;
    std::unique_ptr<THashAlgorithm> Hash;
};

// The names go to reference.py as they stand, so both sides must know the same ones. Each call
// builds new objects, which keeps the state of one test out of another. They are pushed one by one
// because an initializer list would have to copy the unique_ptr.
std::vector<Algorithm> Algorithms() {
    std::vector<Algorithm> all;
    all.push_back({"md5", std::make_unique<THash_MD5>()});
    all.push_back({"sha1", std::make_unique<THash_SHA1>()});
    all.push_back({"sha224", std::make_unique<THash_SHA2_224>()});
    all.push_back({"sha256", std::make_unique<THash_SHA2_256>()});
    all.push_back({"sha384", std::make_unique<THash_SHA2_384>()});
    all.push_back({"sha512", std::make_unique<THash_SHA2_512>()});
    all.push_back({"sha512_256", std::make_unique<THash_SHA2_512_256>()});
    all.push_back({"blake2b", std::make_unique<THash_Blake2b>()});
    all.push_back({"md5sha1", std::make_unique<TMD5SHA1CryptoServiceProvider>()});
    all.push_back({"md4", std::make_unique<THash_MD4>()});
    return all;
}

}  // namespace

TEST(Hash, AgreesWithTheReferenceInPiecesOfAnySize) {
    Reference reference;
    for (const auto& [name, hash] : Algorithms()) {
        // Up to 300 bytes covers each possible fill of the last block for 64-byte and 128-byte
        // blocks, with two whole blocks of 128 before it.
        for (std::size_t size = 0; size <= 300; ++size) {
            const Bytes message = RandomBytes(size);
            std::span<const std::byte> rest = message;
            while (rest.size() > 150) {
                // The first byte of what remains picks a piece of 1 to 140 bytes: a byte of 144
                // gives 1 + 144 % 140 = 5. As more than 150 bytes are left here, at least 11
                // remain for the final call; messages of up to 150 bytes go to it whole.
                const std::size_t piece = 1 + std::to_integer<std::size_t>(rest[0]) % 140;
                hash->TransformBlock(rest.first(piece));
                rest = rest.subspan(piece);
            }
            reference.Compare(hash->TransformFinalBlock(rest), "hash", name, message);
            // The object is used again for the next size, so it has to go back to its starting
            // state after the final block.
            hash->Initialize();
        }
        const Bytes longMessage = RandomBytes(10000);
        reference.Compare(hash->ComputeHash(longMessage), "hash", name, longMessage);
        // Hashing nothing directly after the long message shows whether ComputeHash leaves the
        // object ready for a new one.
        reference.Compare(hash->ComputeHash({}), "hash", name, Bytes());
    }
}

// No library of today has MD2.
TEST(Hash, MD2GivesItsPublishedDigests) {
    // The last message has 80 bytes, which are five full blocks of 16, so its padding needs a
    // block of its own.
    const std::pair<const char*, const char*> cases[] = {
        {"", "8350e5a3e24c153df2275c9f80692773"},
        {"abc", "da853b0d3f88d99b30283a69e6ded6bb"},
        {"abcdefghijklmnopqrstuvwxyz", "4e8ddff3650292ab5a4108c3aa47940b"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890", "d5976f79d83d3a0dc9806c3c66f3efd8"}};
    THash_MD2 hash;
    for (const auto& [message, digest] : cases) EXPECT_EQ(BytesToHex(hash.ComputeHash(AsBytes(message))), digest);
}

TEST(Hash, Blake2bTakesDigestSizeAndKey) {
    Reference reference;
    THash_Blake2b hash;
    // 128 and 256 are exact multiples of the block, where the last full block must be held back
    // because BLAKE2b marks the final one. A key fills a block in front of the message, so a key
    // with an empty message still hashes one block.
    for (std::size_t size : {1, 20, 32, 64}) {
        for (std::size_t keySize : {0, 1, 64}) {
            for (std::size_t messageSize : {0, 1, 127, 128, 129, 256, 300}) {
                const Bytes key = RandomBytes(keySize), message = RandomBytes(messageSize);
                // The same object takes a new size and key each time. An empty key has to remove
                // the 64-byte key of the round before, otherwise the unkeyed results would differ.
                hash.SetHashSize(size);
                hash.SetKey(key);
                reference.Compare(hash.ComputeHash(message), "blake2b", size, key, message);
            }
        }
    }
    // BLAKE2b takes at most 64 bytes of key, so 65 is the first length to be refused.
    EXPECT_THROW(hash.SetKey(Bytes(65)), EQsError);
}

template <class Traits> void ComparePlainWithInstructions() {
    const Bytes blocks = RandomBytes(64 * 20);
    // Both states start from the same initial value: plain is copied before either function runs.
    // Twenty blocks in one call also test how the state passes from block to block.
    auto state = Traits::Initial, plain = state;
    Traits::Compress(state, blocks.data(), 20);
    Traits::CompressPlain(plain, blocks.data(), 20);
    EXPECT_EQ(state, plain);
}

TEST(Hash, PlainCodeGivesTheSameAsTheInstructions) {
    ComparePlainWithInstructions<Sha1Traits>();
    ComparePlainWithInstructions<Sha256Traits>();
}

// The handshakes of TLS ask for the digest so far and go on.
TEST(Hash, ACopyGoesOnAlone) {
    for (const auto& [name, hash] : Algorithms()) {
        // ComputeHash runs first to give the expected digest, then the same object starts over
        // with the first part.
        const Bytes whole = hash->ComputeHash(AsBytes("first second"));
        hash->TransformBlock(AsBytes("first "));
        auto copy = hash->Clone();
        // Feeding other text to the original after cloning would change the copy's digest if the
        // two shared any state.
        hash->TransformBlock(AsBytes("something else"));
        EXPECT_TRUE(std::ranges::equal(copy->TransformFinalBlock(AsBytes("second")), whole)) << name;
    }
}

TEST(Hmac, AgreesWithTheReferenceForKeysAndMessagesOfAnySize) {
    Reference reference;
    for (const auto& [name, hash] : Algorithms()) {
        // These two are left out of the comparison. Name is a plain char pointer, so the
        // string_view makes this compare the text and not the addresses.
        if (name == std::string_view("md4") || name == std::string_view("md5sha1")) continue;
        // The lengths lie around the block sizes 64 and 128, because HMAC hashes a key longer than
        // a block and pads a shorter one. A key of 65 bytes is hashed for SHA-256 but padded for
        // SHA-512.
        for (std::size_t keySize : {0, 1, 16, 63, 64, 65, 127, 128, 129, 200}) {
            const Bytes key = RandomBytes(keySize);
            THMAC mac(*hash, key);
            // One THMAC serves four messages, so each ComputeHash must begin again from the keyed
            // state.
            for (std::size_t size : {0, 55, 64, 300}) {
                const Bytes message = RandomBytes(size);
                reference.Compare(mac.ComputeHash(message), "hmac", name, key, message);
            }
        }
    }
}

TEST(Pbkdf2, AgreesWithTheReference) {
    using enum TQsHashAlgorithm;
    Reference reference;
    for (const auto& [name, hash] : {std::pair{"md5", haMD5},
                                     {"sha1", haSHA1},
                                     {"sha224", haSHA2_224},
                                     {"sha256", haSHA2_256},
                                     {"sha384", haSHA2_384},
                                     {"sha512", haSHA2_512}}) {
        // The size is both the password's length and that of the derived key, and the salt gets
        // half: 0, 16 or 75 bytes. A key of 150 bytes from SHA-512 takes two whole digests of 64
        // and 22 bytes of a third, and its password is longer than a block.
        for (std::size_t size : {1, 32, 150}) {
            const Bytes password = RandomBytes(size), salt = RandomBytes(size / 2);
            for (unsigned iterations : {1, 2, 1000})
                reference.Compare(Pbkdf2(hash, password, salt, iterations, size), "pbkdf2", name, password, salt, iterations,
                                  size);
        }
    }
    // No iterations, or no hash algorithm, must raise an error instead of giving a key.
    EXPECT_THROW(Pbkdf2(haSHA2_256, {}, {}, 0, 32), EQsError);
    EXPECT_THROW(Pbkdf2(haNone, {}, {}, 1, 32), EQsError);
}

TEST(Base64, AgreesWithTheReferenceAndComesBack) {
    Reference reference;
    for (std::size_t size = 0; size < 100; ++size) {
        const Bytes data = RandomBytes(size);
        const std::string text = TBase64::Encode(data);
        // The encoded text itself is compared, as bytes. The sizes meet each remainder of division
        // by three, so no padding, one and two padding characters all occur.
        reference.Compare(AsBytes(text), "base64", data);
        EXPECT_EQ(TBase64::Decode(text), data);
    }
}

TEST(Base64, ReadsWhatOthersWrite) {
    // Characters outside the alphabet are skipped, among them line ends, spaces and the '-' and
    // '_' of the URL form. Missing padding is accepted, and decoding stops at the first '='. In
    // "Zm9vY" the fifth character brings only six bits, too few for a byte, so it is dropped.
    const std::pair<const char*, const char*> cases[] = {
        {"Zm9v\r\nYm Fy", "foobar"}, {"Zm9vYg", "foob"}, {"Zm9vYmE", "fooba"}, {"Zg==Zg==", "f"},
        {"Z\xC3\xA4m9v-_!", "foo"},  {"Zm9vY", "foo"},   {"=Zm9v", ""},        {"", ""}};
    for (const auto& [text, data] : cases) EXPECT_EQ(AsText(TBase64::Decode(text)), data) << text;
}

TEST(ConstantTimeCompare, FindsEveryDifference) {
    const Bytes bytes = RandomBytes(40);
    EXPECT_EQ(ConstantTimeCompare(bytes, Bytes(bytes)), 0);
    EXPECT_EQ(ConstantTimeCompare({}, {}), 0);
    // Inputs of different lengths count as different even when the shorter is the beginning of the
    // longer.
    EXPECT_NE(ConstantTimeCompare(bytes, std::span(bytes).first(39)), 0);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        Bytes other = bytes;
        // Only the top bit of one byte changes, at each position in turn, so a comparison that
        // skipped a byte or lost its high bit would fail.
        other[i] ^= std::byte{0x80};
        EXPECT_NE(ConstantTimeCompare(bytes, other), 0) << i;
    }
}

TEST(Random, FillsExactlyTheBuffer) {
    for (std::size_t size : {0, 1, 9, 1000}) {
        // Each byte must change at least once in so many draws.
        Bytes changed(size + 1);
        // The draws are joined by OR: a byte that is filled stays zero through 20 draws with a
        // chance of 2^-160. The extra byte behind the buffer must remain zero, and the count of
        // one shows that no other byte did.
        for (int draw = 0; draw < 20; ++draw) {
            Bytes buffer(size + 1);
            DefaultRandom().Random(std::span(buffer).first(size));
            for (std::size_t i = 0; i <= size; ++i) changed[i] |= buffer[i];
        }
        EXPECT_EQ(changed[size], std::byte{0});
        EXPECT_EQ(std::count(changed.begin(), changed.end(), std::byte{0}), 1);
    }
}
