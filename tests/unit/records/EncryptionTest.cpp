#include "records/Encryption.h"

#include "unit/crypto/Reference.h"

using enum TVkEncDataHeader;
using enum TVkEncryptionAlgorithm;
using enum TVkHashAlgorithm;
using enum TVkInvalidHashAction;
using enum TVkDecryptedDataType;

namespace {

constexpr std::size_t TagSize = 16, IVSize = 8, PrefixSize = 24, HeadSize = 8;

struct Cipher {
    TVkEncryptionAlgorithm Algorithm;
    const char* Name;
    std::size_t KeySize;
    std::size_t BlockSize;
};
constexpr Cipher Ciphers[] = {{eaTripleDES, "DES-EDE3-CBC", 24, 8}, {eaBlowfish, "BF-CBC", 32, 8},
                              {eaAES128, "AES-128-CBC", 16, 16},    {eaAES192, "AES-192-CBC", 24, 16},
                              {eaAES256, "AES-256-CBC", 32, 16},    {eaCast128, "CAST5-CBC", 16, 8}};

struct Hash {
    TVkHashAlgorithm Algorithm;
    const char* Name;
    std::size_t Size;
};
constexpr Hash Hashes[] = {{haSHA1, "sha1", 20}, {haMD5, "md5", 16}, {haSHA2_256, "sha256", 32}, {haSHA2_512, "sha512", 64}};

std::span<const std::byte> Part(std::span<const std::byte> data, std::size_t start, std::size_t size) {
    return data.subspan(start, size);
}

// The stored form against OpenSSL and hashlib: all but the padding, which is random.
TEST(EncryptionTest, WritesTheStoredForm) {
    const auto wide = AsBytes(std::string_view("p\0\xE9\0\xAC\x20", 6));  // "pé€"
    Bytes material = Reference::Ask("hash", "sha1", wide);
    const auto rest = Reference::Ask("hash", "md5", wide);
    material.insert(material.end(), rest.begin(), rest.end());

    Reference reference;
    TVkEncryptor encryptor;
    encryptor.SetPassword("pé€");
    for (const auto& cipher : Ciphers) {
        encryptor.SetEncryptionAlgorithm(cipher.Algorithm);
        const auto key = Part(material, 0, cipher.KeySize);
        for (const auto& hash : Hashes) {
            encryptor.HashAlgorithm = hash.Algorithm;
            for (const std::size_t length : {0, 1, 5, 8, 16, 40, 1000}) {
                const auto data = RandomBytes(length);
                encryptor.DataHeader = ehTagAndHash;
                const auto stored = encryptor.EncryptData(data);
                const auto B = cipher.BlockSize, H = hash.Size;
                ASSERT_EQ(stored.size(), 24 + B * ((length + H + 8) / B + 1));
                EXPECT_EQ(BytesToHex(Part(stored, 0, TagSize)), "c544e5292c9c42a5b94fe27912702901");
                if (length > 0) reference.Compare(Part(stored, stored.size() - H, H), "hash", hash.Name, data);

                Bytes head(HeadSize);
                StoreLE<std::uint32_t>(&head[0], 0x56454e43);
                StoreLE<std::uint32_t>(&head[4], static_cast<std::uint32_t>(length));
                head.insert(head.end(), data.begin(), data.end());
                head.resize(head.size() / B * B);
                Bytes iv(B);
                std::ranges::copy(Part(stored, TagSize, IVSize), iv.begin());
                if (!head.empty()) reference.Compare(Part(stored, PrefixSize, head.size()), "cipher", cipher.Name, key, iv, head);
            }
        }
        encryptor.DataHeader = ehNone;
        const auto data = RandomBytes(10 * cipher.BlockSize);
        reference.Compare(encryptor.EncryptData(data), "cipher", cipher.Name, key, Bytes(cipher.BlockSize), data);
    }
}

TEST(EncryptionTest, ReadsWhatItHasWritten) {
    TVkEncryptor encryptor;
    encryptor.SetPassword("secret");
    for (const auto algorithm : {eaTripleDES, eaBlowfish, eaAES128, eaAES192, eaAES256, eaCast128, eaRC4}) {
        encryptor.SetEncryptionAlgorithm(algorithm);
        for (const auto header : {ehTagAndHash, ehTag, ehNone}) {
            encryptor.DataHeader = header;
            for (const std::size_t length : {0, 1, 7, 8, 31, 32, 33, 5000}) {
                const std::string value(AsText(RandomBytes(length)));
                for (const auto type : {dtMemo, dtString, dtBlob, dtBytes}) {
                    const auto stored = encryptor.EncryptValue(value, type);
                    const auto* bytes = stored.Get<Bytes>();
                    const std::string text = bytes ? std::string(AsText(*bytes)) : stored.ToText();
                    const auto decrypted = encryptor.DecryptValue(text, type);
                    EXPECT_EQ(decrypted.Type, ddtDecrypted);
                    EXPECT_EQ(decrypted.Value, value) << int(algorithm) << ' ' << int(header) << ' ' << length;
                }
            }
        }
    }

    // Wide texts are digits of UTF-16 bytes. Either case of digits counts, and so does padding of a column.
    encryptor.DataHeader = ehTagAndHash;
    const std::string wide("a\0\xE9\0", 4);
    std::string digits = encryptor.EncryptValue(wide, dtWideMemo).ToText(), wideDigits;
    for (const char c : digits) wideDigits += {static_cast<char>(std::tolower(c)), '\0'};
    EXPECT_EQ(encryptor.DecryptValue(wideDigits, dtWideMemo).Value, wide);
    auto padded = *encryptor.EncryptValue("value", dtBytes).Get<Bytes>();
    padded.resize(padded.size() + 100);
    EXPECT_EQ(encryptor.DecryptValue(AsText(padded), dtBytes).Value, "value");
}

TEST(EncryptionTest, TellsPlainAndDamagedValues) {
    TVkEncryptor encryptor;
    EXPECT_THROW(encryptor.EncryptData({}), Exception);
    encryptor.SetKey(RandomBytes(16));
    const auto stored = *encryptor.EncryptValue("a value", dtBlob).Get<Bytes>();
    const auto read = [&](Bytes bytes) { return encryptor.DecryptValue(AsText(bytes), dtBlob); };
    const auto failure = [&](const Bytes& bytes) {
        try {
            read(bytes);
            return std::string();
        } catch (const Exception& error) {
            return std::string(error.what());
        }
    };

    for (const std::string plain : {"", "plain", "c544e5292c9c42a5b94fe2791270290", "not digits at all, and rather long"}) {
        EXPECT_EQ(encryptor.DecryptValue(plain, dtMemo).Type, ddtNonEncrypted);
        EXPECT_EQ(encryptor.DecryptValue(plain, dtMemo).Value, plain);
    }

    // Whatever is cut off or changed, there is an error and no wrong value.
    for (std::size_t size = TagSize; size < stored.size(); ++size) {
        EXPECT_EQ(failure({stored.begin(), stored.begin() + static_cast<long>(size)}).empty(), false) << size;
    }
    for (std::size_t i = PrefixSize + 4; i < stored.size(); ++i) {
        auto damaged = stored;
        damaged[i] ^= std::byte{1};
        const auto text = failure(damaged);
        const bool isPadding = text.empty() && read(damaged).Value == "a value";
        EXPECT_TRUE(isPadding || text.starts_with("Encrypted data is corrupt")) << i << text;
    }

    auto damaged = stored;
    damaged.back() ^= std::byte{1};
    EXPECT_EQ(failure(damaged), "Encrypted data is corrupt - Invalid hash");
    encryptor.InvalidHashAction = ihSkipData;
    EXPECT_EQ(read(damaged).Type, ddtError);
    encryptor.InvalidHashAction = ihIgnoreError;
    EXPECT_EQ(read(damaged).Value, "a value");

    EXPECT_THROW(encryptor.EncryptValue("1", dtInt32), Exception);
    EXPECT_THROW(encryptor.SetPassword(""), Exception);
    EXPECT_THROW(encryptor.EncryptData({}), Exception);
    EXPECT_EQ(DecodePasswordText(EncodePasswordText("pä\"ss€😀")), "pä\"ss€😀");
}

}  // namespace
