/*
 * Runs RSA, DSA and finite-field Diffie-Hellman against an outside implementation reached through
 * Reference. Keys and peer answers come in through Reference::Ask, DerReader turns the key files
 * into number fields, and the results made here go back through Reference::Compare. Where an
 * operation is randomised, the bytes cannot be compared, so one side produces and the other
 * verifies or decrypts. The remaining checks build wrong blocks, keys and public values by hand
 * and expect false, a replacement value or a particular error code. The RSA tests share one set of
 * keys.
 */
#include "Reference.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/asymmetric/DiffieHellman.h"
#include "crypto/asymmetric/Dsa.h"
#include "crypto/asymmetric/Rsa.h"
#include "crypto/math/DHGroupPrimes.h"
#include "unit/crypto/CodeOf.h"

namespace {

using enum TQsErrorCode;
using enum TQsHashAlgorithm;

// A key that openssl made, with its file.
struct RsaKey {
    // Key is filled from File, so File has to be initialised first; the body relies on that. Enter
    // steps into the outer sequence, whose integers are then read strictly in file order, so the
    // list of field pointers must keep that order.
    explicit RsaKey(const char* command) : File(Reference::Ask("key", command)) {
        DerReader numbers = DerReader(File).Enter();
        // The first integer is the version of the structure, not part of the key. Without this
        // read each field would receive the number before its own.
        numbers.ReadInteger();
        for (TBigInteger* number :
             {&Key.Public.Modulus, &Key.Public.Exponent, &Key.Exponent, &Key.P, &Key.Q, &Key.DP, &Key.DQ, &Key.InverseOfQ})
            *number = numbers.ReadInteger();
    }

    Bytes File;
    TRsaPrivateKey Key;
};

// One of usual length, and one whose modulus and primes do not end with a whole byte or limb.
const std::array<RsaKey, 2>& RsaKeys() {
    // A function-local static, so the slow key generation happens once, on first use. 1033 bits
    // are 129 whole bytes and one bit: signatures take 130 bytes, while the encoded PSS block, one
    // bit shorter than the modulus, takes only 129.
    static const std::array keys{RsaKey("genrsa+2048"), RsaKey("genrsa+-3+1033")};
    return keys;
}

}  // namespace

TEST(Rsa, SignsAndVerifiesAsOpenSslDoes) {
    // What the reference answers when a verification succeeds; it is compared like other output.
    const Bytes yes(1, std::byte{1});
    for (const auto& [file, key] : RsaKeys()) {
        Reference reference;
        for (const auto& [hash, name] : {std::pair{haNone, ""},
                                         {haMD5, "md5"},
                                         {haSHA1, "sha1"},
                                         {haSHA2_224, "sha224"},
                                         {haSHA2_256, "sha256"},
                                         {haSHA2_384, "sha384"},
                                         {haSHA2_512, "sha512"}}) {
            // What TLS signed before version 1.2 has no name.
            const Bytes digest = RandomBytes(hash == haNone ? 36 : CipherFactory::GetHashSize(hash));
            // Without a hash the digest is signed bare, so the option is left out. Its 36 bytes
            // are the length of an MD5 and a SHA-1 digest together, 16 + 20.
            const std::string option = hash == haNone ? "" : std::string("+-pkeyopt+digest:") + name;
            // This padding has no random part, so both sides must produce identical signatures and
            // the bytes can be compared directly.
            const Bytes signature = RsaSign(key, hash, digest);
            reference.Compare(signature, "pkeyutl", ("-sign" + option).c_str(), file, digest);
            EXPECT_TRUE(RsaVerify(key.Public, hash, digest, signature));
            // PSS needs digest + salt + 2 bytes. With SHA-512 that is 64 + 65 + 2 = 131, more than
            // the 129 bytes the 1033-bit key offers; SHA-384 needs 48 + 49 + 2 = 99 and fits.
            if (hash == haNone || hash == haSHA2_512) continue;

            // The salt is one byte longer than the digest and the mask uses SHA-1 whatever the
            // message hash is, so code that mixes up these parameters fails here.
            const TQsPSSParams params{hash, haSHA1, digest.size() + 1};
            const std::string pss = option +
                                    "+-pkeyopt+rsa_padding_mode:pss+-pkeyopt+rsa_mgf1_md:sha1+-pkeyopt+rsa_pss_saltlen:" +
                                    std::to_string(params.SaltLength);
            reference.Compare(yes, "pkeyutl", ("-verify" + pss).c_str(), file, digest, RsaSignPss(key, params, digest));
            if (hash != haSHA2_256) continue;
            const Bytes theirs = Reference::Ask("pkeyutl", ("-sign" + pss).c_str(), file, digest);
            EXPECT_TRUE(RsaVerifyPss(key.Public, params, digest, theirs)) << name;
            // The signature is genuine, but the stated salt length is one byte too small. The
            // length has to match exactly instead of being read from the block.
            EXPECT_FALSE(RsaVerifyPss(key.Public, {hash, haSHA1, digest.size()}, digest, theirs)) << name;
            EXPECT_FALSE(RsaVerifyPss(key.Public, params, RandomBytes(digest.size()), theirs)) << name;
        }
    }
}

// Blocks that a search for the digest would take, signed with the right key.
TEST(Rsa, ComparesTheWholeBlock) {
    const auto& key = RsaKeys()[0].Key;
    const Bytes digest = RandomBytes(32);
    // Raising a signature to the public exponent uncovers the padded block: 0, 1, 202 bytes of
    // 0xFF at 2 to 203, 0 at 204, 19 bytes naming the hash from 205, and the digest from 224.
    const TBigInteger good =
        TBigInteger::ModPowPublic(TBigInteger(RsaSign(key, haSHA2_256, digest)), key.Public.Exponent, key.Public.Modulus);
    const Bytes block = [&] {
        const SecretBytes bytes = good.GetBytesPadded(256);
        return Bytes(bytes.begin(), bytes.end());
    }();
    // Signs any block with the private exponent, bypassing the padding code, so RsaVerify recovers
    // exactly these bytes. The block must be smaller than the modulus, which its leading zero byte
    // ensures.
    const auto verify = [&](const Bytes& changed) {
        const TBigInteger power = TBigInteger::ModPow(TBigInteger(changed), key.Exponent, key.Public.Modulus);
        return RsaVerify(key.Public, haSHA2_256, digest, power.GetBytesPadded(256));
    };
    EXPECT_TRUE(verify(block));
    // One place for each part: the type byte, first and middle filling, the separator at 204, the
    // start and middle of the hash name, and the last digest byte.
    for (const std::size_t place : {1, 2, 100, 204, 205, 220, 255}) {
        Bytes changed = block;
        changed[place] ^= std::byte{1};
        EXPECT_FALSE(verify(changed)) << place;
    }
    // Less filling in front and room for anything behind.
    Bytes moved = block;
    // Takes 40 filling bytes from the front and puts them behind the digest. The separator moves
    // from 204 to 164 and the digest now ends at 215, so a check that parses forwards and stops
    // after the digest would accept it.
    std::rotate(moved.begin() + 2, moved.begin() + 42, moved.end());
    EXPECT_FALSE(verify(moved));
    // Longer or greater than the key.
    const Bytes signature = RsaSign(key, haSHA2_256, digest);
    EXPECT_FALSE(RsaVerify(key.Public, haSHA2_256, digest, std::span(signature).first(255)));
    // A leading zero leaves the number unchanged, so only the length check can refuse these 257
    // bytes.
    Bytes longer = signature;
    longer.insert(longer.begin(), std::byte{0});
    EXPECT_FALSE(RsaVerify(key.Public, haSHA2_256, digest, longer));
    // Adding the modulus gives the same result after exponentiation, so this must fail on range
    // alone. The sum may need 2049 bits, which GetBytesPadded(256) would refuse, hence the
    // condition.
    const TBigInteger greater = TBigInteger(signature) + key.Public.Modulus;
    if (greater.BitCount() <= 2048) {
        EXPECT_FALSE(RsaVerify(key.Public, haSHA2_256, digest, greater.GetBytesPadded(256)));
    }
}

TEST(Rsa, EncryptsAndDecryptsAsOpenSslDoes) {
    for (const auto& [file, key] : RsaKeys()) {
        Reference reference;
        // The padding costs at least 11 bytes: 0, 2, eight filling bytes and a 0. That leaves 256
        // - 11 = 245 for the 2048-bit key and 130 - 11 = 119 for the 1033-bit one.
        const std::size_t most = (key.Public.Modulus.BitCount() + 7) / 8 - 11;
        for (const std::size_t size : {std::size_t{1}, std::size_t{48}, most}) {
            const Bytes message = RandomBytes(size);
            reference.Compare(message, "pkeyutl", "-decrypt", file, RsaEncrypt(key.Public, message));
        }
        EXPECT_EQ(CodeOf([&] { RsaEncrypt(key.Public, Bytes(most + 1)); }), seInvalidInputArgs);

        const Bytes message = RandomBytes(48), sealed = Reference::Ask("pkeyutl", "-encrypt", file, message);
        EXPECT_TRUE(std::ranges::equal(RsaDecrypt(key, sealed), message));
        EXPECT_TRUE(std::ranges::equal(RsaDecryptOr(key, sealed, RandomBytes(48)), message));
        const Bytes shorter = RandomBytes(47);  // another length than the one that was agreed
        // The padding is intact here, yet the replacement comes back because the 48-byte message
        // does not have its 47 bytes.
        EXPECT_TRUE(std::ranges::equal(RsaDecryptOr(key, sealed, shorter), shorter));
    }
}

TEST(Rsa, ReplacesWhateverIsWronglyPadded) {
    const auto& key = RsaKeys()[0].Key;
    const Bytes instead = RandomBytes(48);
    // Encrypts a handmade block: 0, 2, filling at 2 to 206, a 0 at 207 and 48 message bytes, with
    // one byte replaced. Returns whether RsaDecryptOr gave the replacement; the result must be
    // that or the true message, with no third outcome.
    const auto decrypt = [&](std::size_t place, std::byte value) {
        Bytes block(256, std::byte{7});
        block[0] = std::byte{0};
        block[1] = std::byte{2};
        block[207] = std::byte{0};
        block[place] = value;
        const auto sealed = TBigInteger::ModPowPublic(TBigInteger(block), key.Public.Exponent, key.Public.Modulus);
        const SecretBytes result = RsaDecryptOr(key, sealed.GetBytesPadded(256), instead);
        const bool isReplaced = std::ranges::equal(result, instead);
        EXPECT_TRUE(isReplaced || std::ranges::equal(result, std::span(block).last(48)));
        // RsaDecrypt reports corrupt data only for broken padding. A 0 at 10 or 206 is still valid
        // padding that merely ends early, with messages of 245 and 49 bytes, so just RsaDecryptOr,
        // which expects 48, replaces those.
        EXPECT_EQ(CodeOf([&] { RsaDecrypt(key, sealed.GetBytesPadded(256)); }) == seIPCorruptData,
                  isReplaced && (place < 10 || place == 207));
        return isReplaced;
    };
    EXPECT_FALSE(decrypt(2, std::byte{1}));
    // Only the first zero after the type byte separates; later ones belong to the message.
    EXPECT_FALSE(decrypt(255, std::byte{0}));
    EXPECT_TRUE(decrypt(0, std::byte{1}));
    EXPECT_TRUE(decrypt(1, std::byte{1}));
    EXPECT_TRUE(decrypt(2, std::byte{0}));
    // A zero at 9 leaves seven filling bytes, one fewer than the minimum of eight; at 10 there are
    // eight.
    EXPECT_TRUE(decrypt(9, std::byte{0}));
    EXPECT_TRUE(decrypt(10, std::byte{0}));
    EXPECT_TRUE(decrypt(206, std::byte{0}));
    EXPECT_TRUE(decrypt(207, std::byte{1}));
    // This number exceeds any 2048-bit modulus, and the next input has the wrong length. Both end
    // in the replacement, not in an exception.
    EXPECT_TRUE(std::ranges::equal(RsaDecryptOr(key, Bytes(256, std::byte{0xFF}), instead), instead));
    EXPECT_TRUE(std::ranges::equal(RsaDecryptOr(key, Bytes(10), instead), instead));
}

TEST(Rsa, RefusesKeysThatProtectNothing) {
    const TRsaPrivateKey& good = RsaKeys()[0].Key;
    EXPECT_TRUE(IsUsable(good.Public));
    const TBigInteger n = good.Public.Modulus;
    // Refused in turn: exponents 1, 0, an even one and one equal to the modulus, then an even, a
    // zero and a negative modulus, and sizes beyond 16384 bits. In the last pair both numbers are
    // odd and in order, but a 2048-bit exponent meets a 4096-bit modulus.
    for (const TRsaPublicKey& key : {TRsaPublicKey{n, 1},
                                     {n, 0},
                                     {n, 4},
                                     {n, n},
                                     {n + 1, 65537},
                                     {0, 3},
                                     {-n, 3},
                                     {n << 15000, 3},
                                     {(TBigInteger(1) << 16384) + 1, 3},
                                     {(TBigInteger(1) << 4095) + 1, n}}) {
        EXPECT_FALSE(IsUsable(key));
        // The signature has the length that fits the modulus, so the refusal does not come from a
        // length mismatch; a negative modulus gets an empty one.
        EXPECT_FALSE(RsaVerify(key, haSHA1, Bytes(20), Bytes((key.Modulus.IsNegative() ? 0 : key.Modulus.BitCount() + 7) / 8)));
        EXPECT_EQ(CodeOf([&] { RsaEncrypt(key, Bytes(1)); }), seBrokenKey);
    }
    // A fault in one half would give the primes away.
    TRsaPrivateKey faulty = good;
    // The result is then wrong modulo P but right modulo Q, and a greatest common divisor with the
    // modulus would yield Q. RsaSign has to notice this before it returns a signature.
    faulty.DP = faulty.DP + 2;
    EXPECT_EQ(CodeOf([&] { RsaSign(faulty, haSHA1, Bytes(20)); }), seBrokenKey);
}

TEST(Dsa, SignsAndVerifiesAsOpenSslDoes) {
    for (const char* command : {"dsaparam+-genkey+1024"}) {
        const Bytes file = Reference::Ask("key", command);
        TDsaPrivateKey key;
        DerReader numbers = DerReader(file).Enter();
        numbers.ReadInteger();
        // The file holds P, Q, G, Y and X in this order after the version, which the read above
        // skips.
        for (TBigInteger* number : {&key.Public.P, &key.Public.Q, &key.Public.G, &key.Public.Y, &key.X})
            *number = numbers.ReadInteger();

        Reference reference;
        // Q has 160 bits here, so the 20-byte digest just fits and the longer ones must be cut to
        // their leftmost 160 bits.
        for (const std::size_t size : {20, 32, 64}) {
            const Bytes digest = RandomBytes(size);
            const TEcdsaSignature ours = DsaSign(key, digest);
            reference.Compare(Bytes(1, std::byte{1}), "pkeyutl", "-verify", file, digest,
                              EncodeEcdsaSignature(ours, TQsSignatureForm::Der));
            if (size != 32) continue;
            const Bytes theirs = Reference::Ask("pkeyutl", "-sign", file, digest);
            const TEcdsaSignature numbers = DecodeEcdsaSignature(theirs, TQsSignatureForm::Der);
            EXPECT_TRUE(DsaVerify(key.Public, digest, numbers));
            EXPECT_FALSE(DsaVerify(key.Public, RandomBytes(size), numbers));
            // R + Q equals R modulo Q, so only the check that R lies below Q can refuse it. The
            // next case has S = 0, which has no inverse.
            EXPECT_FALSE(DsaVerify(key.Public, digest, {numbers.R + key.Public.Q, numbers.S}));
            EXPECT_FALSE(DsaVerify(key.Public, digest, {numbers.R, 0}));
        }
        // With Y = 1 anybody could sign.
        TDsaPublicKey weak = key.Public;
        weak.Y = 1;
        EXPECT_FALSE(DsaVerify(weak, Bytes(20), DsaSign(key, Bytes(20))));
        // None of these numbers has the order Q, and all powers of the last one are 0 modulo Q.
        TDsaPrivateKey strange = key;
        // P - 1 squares to 1 modulo P, so its order is 2. Signing must refuse such a generator
        // instead of returning numbers that do not verify.
        for (const TBigInteger& g : {key.Public.P - 1, key.Public.G + 1}) {
            strange.Public.G = g;
            EXPECT_EQ(CodeOf([&] { DsaSign(strange, Bytes(20)); }), seBrokenKey);
        }
        // P is a multiple of Q and so is G, hence each power of G modulo P is also a multiple of Q
        // and R comes out as 0. A signer that simply draws again on R = 0 would not finish.
        strange.Public.P = key.Public.Q * ((TBigInteger(1) << 864) + 1);
        strange.Public.G = key.Public.Q;
        strange.Public.Y = 2;
        EXPECT_EQ(CodeOf([&] { DsaSign(strange, Bytes(20)); }), seBrokenKey);
    }
}

TEST(DiffieHellman, BothSidesArriveAtTheSame) {
    // The last prime has only 160 bits, so the 320 secret bits asked for below exceed its length.
    for (const TBigInteger& prime :
         {ModpPrime(1024), FfdhePrime(2048), TBigInteger("FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF7FFFFFFF", 16)}) {
        const std::size_t size = (prime.BitCount() + 7) / 8;
        for (const std::size_t secretBits : {0, 320}) {
            if (secretBits == 0 && size == 256) continue;
            const DiffieHellman ours(prime, 2, secretBits);
            // The answer is the other side's public value followed by the shared secret, each
            // padded to the length of the prime.
            const Bytes theirs =
                Reference::Ask("exchange", prime.GetBytes(), Bytes(1, std::byte{2}), ours.PublicValue().GetBytes());
            ASSERT_EQ(theirs.size(), 2 * size);
            const auto secret = ours.ComputeSharedSecret(TBigInteger(std::span(theirs).first(size)));
            // Comparing with exactly size bytes also requires that leading zeros of the secret are
            // kept.
            EXPECT_TRUE(std::ranges::equal(secret, std::span(theirs).last(size)));
            // Accepted values lie from 2 to prime - 2. With 0, 1 or prime - 1 the secret could
            // only be 0, 1 or prime - 1, whatever the private number is.
            for (const TBigInteger& value : {TBigInteger(0), TBigInteger(1), prime - 1, prime, prime + 2, TBigInteger(-5)})
                EXPECT_EQ(CodeOf([&] { ours.ComputeSharedSecret(value); }), seInvalidInputArgs);
        }
    }
    const TBigInteger p = ModpPrime(1024);
    // Bad moduli are zero, even, negative or too long, the last with 17024 bits. Bad generators
    // are 0, 1 and p - 1; for the prime 3 the generator 2 is already p - 1.
    for (const auto& [prime, generator] : {std::pair{TBigInteger(0), TBigInteger(2)},
                                           {p - 1, 2},
                                           {-p, 2},
                                           {p, 1},
                                           {p, p - 1},
                                           {p, 0},
                                           {TBigInteger(3), 2},
                                           {(p << 16000) + 1, 2}})
        EXPECT_EQ(CodeOf([&, &prime = prime, &generator = generator] { DiffieHellman(prime, generator); }), seInvalidInputArgs);
}
