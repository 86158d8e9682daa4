/*
 * Compares the symmetric ciphers with an outside reference, then with themselves and with a direct
 * calculation. Encrypt and CompareCipher cover the plain modes, always setting mode, key and IV in
 * that order, since the IV does not survive a change of mode or key. The authenticated modes add
 * associated data before and a tag after encryption, and want the expected tag before decryption.
 * Other tests pin down when a nonce may be used, how counters advance, what Reset restores and
 * which error text a wrong call gives.
 */
#include "Reference.h"
#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/cipher/Cast128.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/cipher/Des.h"
#include "crypto/cipher/RivestCiphers.h"
#include "crypto/math/BigInteger.h"
#include "unit/runtime/ErrorOf.h"

namespace {

using enum TCipherMode;

// A message through a fresh cipher.
template <class Cipher>
Bytes Encrypt(TCipherMode mode, std::span<const std::byte> key, std::span<const std::byte> iv, Bytes data) {
    // The order matters: a later SetMode or SetKey would discard the IV. Data arrives by value, so
    // the caller's copy stays unchanged for comparison.
    Cipher cipher;
    cipher.SetMode(mode);
    cipher.SetKey(key);
    cipher.SetIV(iv);
    cipher.EncryptInPlace(data);
    return data;
}

// Every mode that the reference has, and back again.
template <class Cipher> void CompareCipher(Reference& reference, std::initializer_list<std::size_t> keySizes,
                                           std::function<std::string(std::size_t, const char*)> name, bool hasCtr = false) {
    const std::size_t block = Cipher::Class.BlockSize;
    for (std::size_t keySize : keySizes) {
        const Bytes key = RandomBytes(keySize), iv = RandomBytes(block);
        for (const auto& [mode, modeName] : {std::pair{cmECB, "ECB"}, {cmCBC, "CBC"}, {cmCTR, "CTR"}}) {
            if (mode == cmCTR && !hasCtr) continue;
            // Covers no data at all, single blocks, both sides of eight blocks and a longer run.
            for (std::size_t blocks : {0, 1, 2, 7, 8, 9, 40}) {
                // CTR needs no whole blocks, so its last one is three bytes short: two AES blocks
                // give 2 * 16 - 3 = 29 bytes. The check for zero keeps the unsigned subtraction
                // from wrapping around.
                const Bytes data = RandomBytes(mode == cmCTR && blocks > 0 ? blocks * block - 3 : blocks * block);
                Bytes result = Encrypt<Cipher>(mode, key, iv, data);
                reference.Compare(result, "cipher", name(keySize, modeName).c_str(), key, iv, data);

                // A new object, so nothing left over from encryption can help decryption along.
                Cipher back;
                back.SetMode(mode);
                back.SetKey(key);
                back.SetIV(iv);
                back.DecryptInPlace(result);
                EXPECT_EQ(result, data) << Cipher::Class.Name << modeName;
            }
        }
    }
}

}  // namespace

TEST(Cipher, AgreesWithTheReference) {
    Reference reference;
    // For ciphers whose reference name does not contain the key size. The inner lambda keeps its
    // own copy of the prefix because it outlives the call.
    const auto named = [](std::string prefix) { return [prefix](std::size_t, const char* mode) { return prefix + "-" + mode; }; };
    CompareCipher<TCipher_Rijndael>(
        reference, {16, 24, 32},
        [](std::size_t size, const char* mode) { return "AES-" + std::to_string(8 * size) + "-" + mode; }, true);
    CompareCipher<TCipher_1DES>(reference, {8}, named("DES"));
    CompareCipher<TCipher_3DES>(reference, {16, 24}, [](std::size_t size, const char* mode) {
        return std::string(size == 16 ? "DES-EDE-" : "DES-EDE3-") + mode;
    });
    CompareCipher<TCipher_Blowfish>(reference, {4, 16, 56}, named("BF"));
    // CAST5 runs 12 rounds with keys up to 10 bytes and 16 rounds above that, so 10 and 11 stand
    // on either side of the change.
    CompareCipher<TCipher_Cast128>(reference, {5, 10, 11, 16}, named("CAST5"));
    CompareCipher<TCipher_RC2>(reference, {1, 5, 16, 127}, named("RC2"));
    // A stream cipher without IV. 256 bytes is the longest key, one for each entry of the RC4
    // state.
    for (std::size_t keySize : {5, 16, 256}) {
        const Bytes key = RandomBytes(keySize), data = RandomBytes(1000);
        reference.Compare(Encrypt<TCipher_RC4>(cmECB, key, {}, data), "cipher", "RC4", key, Bytes(), data);
    }
}

TEST(Cipher, AuthenticatedModesAgreeWithTheReference) {
    Reference reference;
    const auto compare = [&]<class Cipher>(Cipher cipher, std::size_t keySize, std::size_t ivSize, const char* name) {
        cipher->SetMode(cmGCM);
        // Lengths around one block, around 128 and 256 bytes, and none at all, where the tag
        // depends on the associated data only.
        for (std::size_t size : {0, 1, 15, 16, 17, 64, 127, 129, 256, 300, 5000}) {
            const Bytes key = RandomBytes(keySize), iv = RandomBytes(ivSize), aad = RandomBytes(size % 40),
                        data = RandomBytes(size);
            cipher->SetKey(key);
            cipher->SetIV(iv);
            cipher->SetAAD(aad);
            Bytes sealed = data;
            cipher->EncryptInPlace(sealed);
            const auto tag = cipher->GetTag();

            Bytes opened = sealed;
            // Encryption used up the nonce, so it is set again. The associated data is not, which
            // shows that it outlasts SetIV.
            cipher->SetIV(iv);
            cipher->SetExpectedTag(tag);
            cipher->DecryptInPlace(opened);
            EXPECT_EQ(opened, data);

            // The reference returns the ciphertext with the tag behind it, so a single comparison
            // covers both.
            sealed.insert(sealed.end(), tag.begin(), tag.end());
            reference.Compare(sealed, "aead", name, key, iv, aad, data);
        }
    };
    // Runs the AES instructions and the tables in turn; on a processor without the instructions
    // both rounds use the tables.
    for (bool hardware : {HasAesInstructions(), false}) {
        compare(std::make_unique<TCipher_Rijndael>(hardware), 16, 12, "AES-128-GCM");
        compare(std::make_unique<TCipher_Rijndael>(hardware), 32, 12, "AES-256-GCM");
        // GCM takes a 12-byte IV directly as the front of its first counter block. Other lengths,
        // here 16 and 7, are hashed into that block, which is a separate path.
        compare(std::make_unique<TCipher_Rijndael>(hardware), 32, 16, "AES-256-GCM");
        compare(std::make_unique<TCipher_Rijndael>(hardware), 32, 7, "AES-256-GCM");
    }
    compare(std::make_unique<TCipher_Chacha20Poly1305>(), 32, 12, "ChaCha20-Poly1305");
}

TEST(Cipher, TablesAndInstructionsGiveEqualBytes) {
    if (!HasAesInstructions()) GTEST_SKIP() << "this processor has no AES instructions";
    for (TCipherMode mode : {cmECB, cmCBC, cmCTR, cmGCM}) {
        const Bytes key = RandomBytes(32);
        TCipher_Rijndael fast(true), plain(false);
        for (auto* cipher : {&fast, &plain}) {
            cipher->SetMode(mode);
            cipher->SetKey(key);
            cipher->SetAAD(AsBytes("some more data"));
        }
        for (std::size_t size = 0; size <= 300; ++size) {
            if (mode == cmECB && size % 16 != 0) continue;
            // For CTR the bytes from position size % 16 onwards become 0xFF: at size 32 all
            // sixteen, so the second block needs a carry through the whole counter, and at size 31
            // only the last.
            Bytes iv = RandomBytes(mode == cmGCM ? 12 : 16);
            // Counters that overflow on the way.
            if (mode == cmCTR) std::fill(iv.begin() + size % 16, iv.end(), std::byte{0xFF});
            const Bytes data = RandomBytes(size);
            Bytes one = data, other = data;
            for (auto [cipher, text] : {std::pair{&fast, &one}, {&plain, &other}}) {
                cipher->SetIV(iv);
                cipher->EncryptInPlace(*text);
            }
            ASSERT_EQ(one, other) << size;
            for (auto [cipher, text] : {std::pair{&fast, &one}, {&plain, &other}}) {
                // Each object must accept the tag that the other one calculated, so a difference
                // between the tags shows up as a failed decryption. The expected tag is set before
                // SetIV and has to outlast it.
                if (mode == cmGCM) cipher->SetExpectedTag((cipher == &fast ? plain : fast).GetTag());
                cipher->SetIV(iv);
                cipher->DecryptInPlace(*text);
                ASSERT_EQ(*text, data) << size;
            }
        }
    }
}

TEST(Cipher, AMessageMayComeInPieces) {
    for (TCipherMode mode : {cmCBC, cmCTR}) {
        // Forty Blowfish blocks and five bytes, so the end falls inside a block.
        const Bytes key = RandomBytes(16), iv = RandomBytes(8), data = RandomBytes(8 * 40 + 5);
        const Bytes whole = Encrypt<TCipher_Blowfish>(mode, key, iv, data);
        TCipher_Blowfish cipher;
        cipher.SetMode(mode);
        for (bool encrypt : {true, false}) {
            cipher.SetKey(key);
            cipher.SetIV(iv);
            Bytes pieces = encrypt ? data : whole;
            // Pieces grow by one block each: 8, 16, 24 and so on up to 64 bytes, and then the
            // remaining 37. All but the last are whole blocks, and chaining or counter state must
            // carry over from call to call. The start advances by the old size before the size
            // grows.
            for (std::size_t start = 0, size = 8; start < pieces.size(); start += size, size += 8) {
                const auto piece = std::span(pieces).subspan(start, std::min(size, pieces.size() - start));
                encrypt ? cipher.EncryptInPlace(piece) : cipher.DecryptInPlace(piece);
            }
            EXPECT_EQ(pieces, encrypt ? whole : data);
        }
    }
}

TEST(Cipher, AForgedMessageIsRefusedAndStaysEncrypted) {
    const auto check = [](TSymmetricAlgorithm& cipher) {
        const Bytes key = RandomBytes(32), iv = RandomBytes(12), data = RandomBytes(50);
        cipher.SetMode(cmGCM);
        cipher.SetKey(key);
        cipher.SetIV(iv);
        cipher.SetAAD(AsBytes("header"));
        Bytes sealed = data;
        cipher.EncryptInPlace(sealed);
        const auto tag = cipher.GetTag();

        // One SetIV serves all the attempts below, since decryption, unlike encryption, does not
        // use up the nonce.
        cipher.SetIV(iv);
        // Tries to decrypt a copy and returns the error text. The buffer must be unchanged exactly
        // when there was an error, so plaintext that failed the check does not leak out.
        const auto open = [&](Bytes text, std::span<const std::byte> expected) {
            const Bytes before = text;
            cipher.SetExpectedTag(expected);
            const std::string error = ErrorOf([&] { cipher.DecryptInPlace(text); });
            EXPECT_EQ(text == before, error != "no error");
            return error;
        };
        EXPECT_EQ(open(sealed, tag), "no error");
        EXPECT_EQ(open(sealed, {}), "Encrypted data is corrupt");
        // These 12 bytes are a correct beginning of the tag; a shortened tag is refused all the
        // same.
        EXPECT_EQ(open(sealed, std::span(tag).first(12)), "Encrypted data is corrupt");
        auto wrong = tag;
        wrong[15] ^= std::byte{1};
        EXPECT_EQ(open(sealed, wrong), "Encrypted data is corrupt");
        Bytes changed = sealed;
        changed[49] ^= std::byte{1};
        EXPECT_EQ(open(changed, tag), "Encrypted data is corrupt");
        // Ciphertext and tag are genuine now, and only one letter of the associated data differs.
        cipher.SetAAD(AsBytes("Header"));
        EXPECT_EQ(open(sealed, tag), "Encrypted data is corrupt");
    };
    TCipher_Rijndael aes;
    TCipher_Chacha20Poly1305 chaCha;
    check(aes);
    check(chaCha);
}

// Against the definition, with bytes of all ones and zeros: random ones hardly ever reach the last carries.
TEST(Poly1305, CarriesWhereItMust) {
    const TBigInteger prime = (TBigInteger(1) << 130) - 5;
    // Poly1305 reads its numbers with the lowest byte first, TBigInteger with the highest first,
    // hence the reversal.
    const auto number = [](Bytes littleEndian) {
        std::ranges::reverse(littleEndian);
        return TBigInteger(littleEndian);
    };
    for (int message = 0; message < 3000; ++message) {
        // 32 bytes of key and three whole message blocks.
        Bytes bytes = RandomBytes(32 + 3 * 16);
        // Turns 112 of the 256 possible values into 0 and 128 into 0xFF; the remaining 16 stay as
        // drawn.
        for (std::byte& byte : bytes)
            byte = byte < std::byte{0x70} ? std::byte{0} : byte < std::byte{0xF0} ? std::byte{0xFF} : byte;
        // Together with the next line this makes the factor exactly 1 in half of the messages. The
        // sum is then just the blocks added up, which runs of ones bring close to the limits where
        // reduction is needed.
        if (message % 2 == 0) std::fill_n(bytes.begin(), 16, std::byte{0});
        // Has to come after the clearing. With a factor of 0 the tag would not depend on the
        // message at all.
        bytes[0] |= std::byte{1};
        const std::span<const std::byte> key = std::span(bytes).first(32), data = std::span(bytes).subspan(32);

        Poly1305 poly;
        poly.Start(key.first<32>());
        poly.Absorb(data, Poly1305::LastBlock::Close);
        Bytes tag(16);
        poly.Finish(tag.data());

        Bytes factor(key.begin(), key.begin() + 16);
        // The first key half is clamped as Poly1305 prescribes: the top four bits of these bytes
        // and the low two bits of those in the next line are cleared.
        for (const int i : {3, 7, 11, 15}) factor[i] &= std::byte{0x0F};
        for (const int i : {4, 8, 12}) factor[i] &= std::byte{0xFC};
        TBigInteger sum = 0;
        for (std::size_t at = 0; at < data.size(); at += 16) {
            // Each block gets 2^128 added, the one bit that stands behind its 16 bytes, so blocks
            // of zeros count too.
            const TBigInteger block = number({data.begin() + at, data.begin() + at + 16}) + (TBigInteger(1) << 128);
            sum = TBigInteger::Modulo((sum + block) * number(factor), prime);
        }
        // The second key half is added modulo 2^128, not modulo the prime, so a carry out of the
        // top is dropped.
        sum = TBigInteger::Modulo(sum + number({key.begin() + 16, key.end()}), TBigInteger(1) << 128);
        ASSERT_EQ(number(tag), sum) << BytesToHex(bytes);
    }
}

TEST(Cipher, NoNonceServesTwoMessages) {
    const auto check = [](TSymmetricAlgorithm& cipher) {
        Bytes data(20);
        const auto run = [&] { return ErrorOf([&] { cipher.EncryptInPlace(data); }); };
        const std::string refused = "Invalid Initialization Vector", done = "no error";
        cipher.SetKey(RandomBytes(32));
        // This IV belongs to the mode before GCM and must not carry over into it.
        cipher.SetIV(RandomBytes(12));
        cipher.SetMode(cmGCM);
        EXPECT_EQ(run(), refused);  // of another mode
        cipher.SetKey(RandomBytes(32));
        EXPECT_EQ(run(), refused);
        EXPECT_EQ(ErrorOf([&] { cipher.DecryptInPlace(data); }), refused);
        cipher.SetIV(RandomBytes(12));
        EXPECT_EQ(run(), done);
        // The first encryption used up the nonce. IncrementInvocationCounter moves on to a new
        // one, so no further SetIV is needed.
        EXPECT_EQ(run(), refused);
        cipher.IncrementInvocationCounter();
        EXPECT_EQ(run(), done);
        cipher.SetIV(RandomBytes(12));
        // A new key also discards the IV, which makes key first, IV second the only order that
        // works.
        cipher.SetKey(RandomBytes(32));
        EXPECT_EQ(run(), refused);
    };
    TCipher_Rijndael aes;
    TCipher_Chacha20Poly1305 chaCha;
    check(aes);
    check(chaCha);
}

// SSH counts the nonce up after each packet.
TEST(Cipher, InvocationCounterGivesTheNextNonce) {
    const Bytes key = RandomBytes(32), data = RandomBytes(30);
    TCipher_Rijndael cipher;
    cipher.SetMode(cmGCM);
    cipher.SetKey(key);
    // Four fixed bytes, then an 8-byte counter of 0x00000000FFFFFFFF. Counting up carries into its
    // upper half, giving 0x0000000100000000, while the fixed bytes stay as they are.
    cipher.SetIV(FromHex("0102030400000000ffffffff"));
    Bytes first = data, second = data;
    cipher.EncryptInPlace(first);
    cipher.IncrementInvocationCounter();
    cipher.EncryptInPlace(second);
    EXPECT_EQ(second, Encrypt<TCipher_Rijndael>(cmGCM, key, FromHex("010203040000000100000000"), data));
}

TEST(Cipher, ChaCha20AsInSsh) {
    Reference reference;
    for (std::size_t size : {4, 13, 16, 64, 255, 256, 257, 1000}) {
        const Bytes key = RandomBytes(32), nonce = RandomBytes(12), data = RandomBytes(size);
        const auto cipher = CipherFactory::CreateCipher(TQsSymmetricAlgorithm::saChacha20Poly1305, key, nonce);
        // Skips the first key stream block, which supplies the Poly1305 key; the packet is
        // encrypted from the second block on.
        cipher->IncrementCounter();
        Bytes packet = data;
        cipher->EncryptInPlace(packet);
        // The tag is calculated over the encrypted packet, so it has to come after encryption.
        const auto tag = cipher->ComputeTag(packet);

        Bytes opened = packet;
        // Needs neither nonce nor counter set again, so the encryption before it must have left
        // the starting position in place.
        cipher->DecryptInPlace(opened);
        EXPECT_EQ(opened, data);

        packet.insert(packet.end(), tag.begin(), tag.end());
        reference.Compare(packet, "sshchacha", key, nonce, data);
    }
}

// The whole of bcrypt stands on the two key expansions.
TEST(Cipher, BlowfishExpandsKeysAsBcryptDoes) {
    // Must be the same salt that the reference receives as text at the end of this test.
    const Bytes salt = FromHex("10410410410410410410410410410410");
    const auto bcrypt = [&](std::string_view password, int cost) {
        // Reads one byte past the view, which holds only because the passwords are zero-terminated
        // literals. An arbitrary string_view would not guarantee that byte.
        const auto key = AsBytes(std::string_view(password.data(), password.size() + 1));  // with its zero byte
        TCipher_BlowfishLE cipher;
        cipher.SetMode(cmECB);
        cipher.ExpandKeySalted(key, salt);
        // The cost is a power of two: 4 means 16 rounds. Each expands the password first and the
        // salt second, and swapping them would change the result.
        for (int i = 0; i < 1 << cost; ++i) {
            cipher.ExpandKey(key);
            cipher.ExpandKey(salt);
        }
        // The text is big-endian, the halves of this cipher are not.
        Bytes text(24);
        std::ranges::copy(AsBytes("OrpheanBeholderScryDoubt"), text.begin());
        // Reverses each group of four bytes. It runs before and after encryption, so text and
        // result keep the byte order that bcrypt expects.
        const auto swapWords = [&] {
            for (std::size_t i = 0; i < text.size(); i += 4) std::reverse(text.begin() + i, text.begin() + i + 4);
        };
        swapWords();
        // In ECB the three 8-byte blocks do not affect each other, so they can go through all 64
        // rounds together.
        for (int i = 0; i < 64; ++i) cipher.EncryptInPlace(text);
        swapWords();
        // bcrypt keeps only 23 of the 24 bytes.
        text.pop_back();
        return text;
    };
    Reference reference;
    for (const char* password : {"U*U", "a longer pass phrase"})
        reference.Compare(bcrypt(password, 4), "bcrypt", AsBytes(password), AsBytes("$2b$04$CCCCCCCCCCCCCCCCCCCCC."));
}

TEST(Cipher, SaysWhatIsWrong) {
    TCipher_Rijndael aes;
    Bytes block(16);
    EXPECT_EQ(ErrorOf([&] { aes.EncryptInPlace(block); }), "TCipher_Rijndael is not initialized. Set Key first");
    // 17 lies between the limits that the message names but is still refused, since AES takes only
    // 16, 24 or 32 bytes.
    EXPECT_EQ(ErrorOf([&] { aes.SetKey(Bytes(17)); }),
              "Length from Encryption key is invalid.\r\nKeysize for TCipher_Rijndael must be 16-32 bytes");
    aes.SetKey(Bytes(16));
    EXPECT_EQ(ErrorOf([&] { aes.SetIV({}); }), "Invalid Initialization Vector");
    EXPECT_EQ(ErrorOf([&] { aes.SetIV(Bytes(17)); }), "Invalid Initialization Vector");
    EXPECT_EQ(ErrorOf([&] { aes.GetTag(); }), "GCM mode must be used");
    EXPECT_EQ(ErrorOf([&] { aes.SetKey(Bytes(8)); }).substr(0, 20), "Length from Encrypti");
    // The rejected 8-byte key also removed the valid one set before, so the cipher does not
    // quietly go on with an old key.
    EXPECT_EQ(ErrorOf([&] { aes.DecryptInPlace(block); }), "TCipher_Rijndael is not initialized. Set Key first");

    TCipher_1DES des;
    EXPECT_EQ(ErrorOf([&] { des.SetMode(cmGCM); }), "GCM supports only symmetric block ciphers whose block size is 128 bits");
    EXPECT_EQ(ErrorOf([&] { des.SetKey(Bytes(7)); }),
              "Length from Encryption key is invalid.\r\nKeysize for TCipher_1DES must be 8-8 bytes");
    TCipher_RC4 rc4;
    rc4.SetKey(Bytes(16));
    // RC4 has no IV, so an empty one is accepted here, whereas AES refused it above.
    EXPECT_EQ(ErrorOf([&] { rc4.SetIV({}); }), "no error");
    TCipher_Chacha20Poly1305 chaCha;
    chaCha.SetKey(Bytes(32));
    EXPECT_EQ(ErrorOf([&] { chaCha.SetIV(Bytes(11)); }), "Invalid Initialization Vector");
    TCipher_BlowfishLE blowfish;
    EXPECT_EQ(ErrorOf([&] { blowfish.ExpandKeySalted(Bytes(4), Bytes(6)); }), "Invalid Initialization Vector");
}

// A stream that is encrypted anew from its start gives the same bytes, where there is a start to go back to.
TEST(Cipher, BeginsAgain) {
    const auto encryptTwice = [](TSymmetricAlgorithm& cipher, TCipherMode mode) {
        cipher.SetMode(mode);
        cipher.GenerateKey();
        cipher.GenerateIV();
        // Both buffers start as zeros, so equal results mean that Reset brought back the starting
        // state. 48 bytes are three AES blocks, which suits CBC.
        Bytes first(48), second(48);
        cipher.EncryptInPlace(first);
        cipher.Reset();
        cipher.EncryptInPlace(second);
        return first == second;
    };
    TCipher_Rijndael aes;
    TCipher_RC4 rc4;
    EXPECT_TRUE(encryptTwice(aes, cmCBC));
    EXPECT_FALSE(encryptTwice(aes, cmCTR));  // a counter never goes back
    EXPECT_TRUE(encryptTwice(rc4, cmECB));
}

TEST(Cipher, GivesAndCountsOnItsOwn) {
    TCipher_Rijndael cipher;
    // Without an earlier key the longest AES size is drawn; after SetKey the length of that key is
    // kept.
    EXPECT_EQ(cipher.GenerateKey().size(), 32u);
    cipher.SetKey(Bytes(16));
    // GenerateKey also installs the key it returns, which is why the reader below arrives at the
    // same tag with it.
    const SecretBytes key = cipher.GenerateKey();
    EXPECT_EQ(key.size(), 16u);

    const Bytes nonce = RandomBytes(12), aad = RandomBytes(5), data = RandomBytes(40);
    cipher.SetMode(cmGCM);
    cipher.SetIV(nonce);
    cipher.SetAAD(aad);
    Bytes encrypted = data;
    cipher.EncryptInPlace(encrypted);
    const auto tag = cipher.GetTag();
    TCipher_Rijndael reader;
    reader.SetMode(cmGCM);
    reader.SetKey(key);
    reader.SetIV(nonce);
    reader.SetAAD(aad);
    // ComputeTag works on the ciphertext and needs no decryption; associated data and nonce must
    // be set before it.
    EXPECT_EQ(reader.ComputeTag(encrypted), tag);

    // All ones, so the counter wraps to zero for the second block. Encrypting zeros yields the
    // bare key stream.
    Bytes iv(16, std::byte{0xFF}), zeros(32);
    cipher.SetMode(cmCTR);
    cipher.SetIV(iv);
    cipher.EncryptInPlace(zeros);
    cipher.SetIV(iv);
    // Starting one block later must give the second block of that stream, across the same wrap.
    cipher.IncrementCounter();
    Bytes second(16);
    cipher.EncryptInPlace(second);
    EXPECT_TRUE(std::ranges::equal(second, std::span(zeros).last(16)));
}
