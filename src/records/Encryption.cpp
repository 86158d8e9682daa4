/*
 * Encrypts and decrypts one value at a time with a symmetric cipher, and disguises passwords for
 * files. SetPassword or SetKey fills key_, from which PrepareCipher builds the cipher when there
 * is none and resets it before each value; without a key it raises. EncryptValue and DecryptValue
 * turn texts into and out of hexadecimal digits around the layout that EncryptData writes and
 * DecryptStored reads, so those two must change together. All calls share one cipher_ and its IV:
 * an encryptor cannot work on two values at once.
 */
#include "records/Encryption.h"

#include <algorithm>

#include "crypto/Random.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/cipher/Cast128.h"
#include "crypto/cipher/Des.h"
#include "crypto/cipher/RivestCiphers.h"
#include "crypto/hash/Hash.h"
#include "data/convert/ConvertCopy.h"
#include "runtime/Text.h"

using enum TVkDecryptedDataType;
using enum TVkEncDataHeader;
using enum TVkEncryptionAlgorithm;
using enum TVkHashAlgorithm;
using enum TVkInvalidHashAction;

// A stored value: the tag, the IV, then encrypted a check word, the length and the data with its padding, then the digest.

namespace {

constexpr std::string_view Tag = "\xc5\x44\xe5\x29\x2c\x9c\x42\xa5\xb9\x4f\xe2\x79\x12\x70\x29\x01";
constexpr std::size_t TagSize = Tag.size(), IVSize = 8, PrefixSize = TagSize + IVSize;
constexpr std::size_t HeadSize = 8;              // check word and length
constexpr std::uint32_t CheckWord = 0x56454e43;  // always the same; readers do not look at it

template <class Cipher> std::unique_ptr<TSymmetricAlgorithm> NewCipher() { return std::make_unique<Cipher>(); }
template <class Hash> Bytes GetHash(std::span<const std::byte> data) { return Hash().ComputeHash(data); }

// Both in the order of their enumeration.
struct Algorithm {
    std::unique_ptr<TSymmetricAlgorithm> (*NewCipher)();
    std::size_t KeySize;  // of a password
};
// The number of the enumerator is the index: eaAES192 is 3 and finds Rijndael with 24 bytes. The
// three AES entries differ in key size alone.
constexpr Algorithm algorithms[] = {{NewCipher<TCipher_3DES>, 24},     {NewCipher<TCipher_Blowfish>, 32},
                                    {NewCipher<TCipher_Rijndael>, 16}, {NewCipher<TCipher_Rijndael>, 24},
                                    {NewCipher<TCipher_Rijndael>, 32}, {NewCipher<TCipher_Cast128>, 16},
                                    {NewCipher<TCipher_RC4>, 32}};
constexpr Bytes (*hashes[])(std::span<const std::byte>) = {GetHash<THash_SHA1>, GetHash<THash_MD5>, GetHash<THash_SHA2_256>,
                                                           GetHash<THash_SHA2_512>};

bool IsBinary(TDataType type) { return type == dtBytes || type == dtVarBytes || type == dtHeapVarBytes || type == dtBlob; }

// Two digits make a byte, so an odd last digit gets no room. The result then shrinks to the count
// that DecodeHex returns.
Bytes BytesOfHex(std::string_view digits) {
    Bytes bytes(digits.size() / 2);
    bytes.resize(DecodeHex(digits, bytes));
    return bytes;
}

}  // namespace

void CheckCanEncrypt(TDataType type, std::string_view typeName) {
    if (IsTextType(type) || IsBinary(type)) return;
    const std::string name(typeName);
    throw Exception("Data type can't be encrypted: " + (name.empty() ? std::to_string(std::uint16_t{type}) : name));
}

// Keys

void TVkEncryptor::SetEncryptionAlgorithm(TVkEncryptionAlgorithm algorithm) {
    algorithm_ = algorithm;
    // key_ stays, so a password need not be set again: the next PrepareCipher cuts it to the size
    // for the new algorithm.
    cipher_.reset();
}

void TVkEncryptor::SetPassword(std::string_view password) {
    key_.clear();
    // An empty password leaves key_ empty: PrepareCipher below then raises, and the former key is
    // gone.
    if (!password.empty()) {
        // No cipher here takes a longer key than the two digests give.
        std::u16string wide = DecodeUtf8(password);
        const auto units = std::as_writable_bytes(std::span(wide));
        THash_SHA1 sha1;
        THash_MD5 md5;
        // 20 bytes of SHA-1 and 16 of MD5 make 36. Triple DES takes the first 24: all of SHA-1 and
        // 4 bytes of MD5.
        key_.resize(sha1.HashSize() + md5.HashSize());
        sha1.ComputeHash(units, std::span(key_).first(sha1.HashSize()));
        md5.ComputeHash(units, std::span(key_).last(md5.HashSize()));
        Wipe(units);
    }
    isPassword_ = true;
    cipher_.reset();
    PrepareCipher();
}

void TVkEncryptor::SetKey(std::span<const std::byte> key) {
    key_.assign(key.begin(), key.end());
    isPassword_ = false;
    cipher_.reset();
    // Building the cipher now makes an empty key raise here and not at the first value.
    PrepareCipher();
}

TSymmetricAlgorithm& TVkEncryptor::PrepareCipher() {
    if (!cipher_) {
        if (key_.empty()) throw Exception("Key is invalid. Set Key or Password first");
        const auto& algorithm = algorithms[static_cast<std::size_t>(algorithm_)];
        auto cipher = algorithm.NewCipher();
        cipher->SetKey(std::span(key_).first(isPassword_ ? algorithm.KeySize : key_.size()));
        // Kept only once SetKey has succeeded, so cipher_ never holds a cipher without its key.
        cipher_ = std::move(cipher);
    }
    cipher_->Reset();  // a stream cipher must not go on where the last value ended
    return *cipher_;
}

Bytes TVkEncryptor::GetDigest(std::span<const std::byte> data) const {
    return DataHeader == ehTagAndHash ? hashes[static_cast<std::size_t>(HashAlgorithm)](data) : Bytes();
}

// Encrypting

Bytes TVkEncryptor::EncryptData(std::span<const std::byte> data) {
    auto& cipher = PrepareCipher();
    if (DataHeader == ehNone) {
        Bytes result(data.begin(), data.end());
        // This form stores no IV, so both directions start from a cleared one.
        cipher.ClearIV();
        cipher.EncryptInPlace(result);
        return result;
    }

    const auto digest = GetDigest(data);
    const auto blockSize = cipher.Info().BlockSize;
    // Encrypted part and digest together fill whole blocks, with at least one byte of padding.
    // With blocks of 8, SHA-1 and 5 bytes of data: 8 * ((5 + 20 + 8) / 8 + 1) - 20 = 20, which is
    // 8 for the head, 5 of data and 7 of padding.
    const auto encryptedSize = blockSize * ((data.size() + digest.size() + HeadSize) / blockSize + 1) - digest.size();
    Bytes result(PrefixSize + encryptedSize);
    const std::span all(result);
    std::ranges::copy(AsBytes(Tag), result.begin());
    // Fills the IV and the padding in one go. It has to come before the head and the data, which
    // overwrite their share of it.
    DefaultRandom().Random(all.subspan(TagSize));
    StoreLE<std::uint32_t>(&result[PrefixSize], CheckWord);
    StoreLE<std::uint32_t>(&result[PrefixSize + 4], NarrowTo<std::uint32_t>(data.size()));
    std::ranges::copy(data, result.begin() + PrefixSize + HeadSize);
    cipher.SetIV(all.subspan(TagSize, IVSize));
    cipher.EncryptInPlace(all.subspan(PrefixSize));
    // The digest follows unencrypted. The insertion may move the buffer, so `all` must not be used
    // after it.
    result.insert(result.end(), digest.begin(), digest.end());
    return result;
}

Variant TVkEncryptor::EncryptValue(std::string_view value, TDataType type) {
    CheckCanEncrypt(type);
    auto data = EncryptData(AsBytes(value));
    // Each byte takes two digits: 5 letters that make 64 stored bytes need a column of 128
    // characters.
    if (IsTextType(type)) return BytesToHex(data, true);
    return data;
}

// Decrypting

TVkEncryptor::Decrypted TVkEncryptor::DecryptValue(std::string_view stored, TDataType type) {
    CheckCanEncrypt(type);
    Bytes data;
    if (IsTextType(type)) {
        data = BytesOfHex(IsWideText(type) ? EncodeUtf8(WideTextOf(stored)) : stored);
    } else {
        data = ToBytes(AsBytes(stored));
    }
    if (DataHeader == ehNone) {
        auto& cipher = PrepareCipher();
        cipher.ClearIV();
        cipher.DecryptInPlace(data);
        return {ddtDecrypted, std::string(AsText(data))};
    }
    // Without the tag it is a plain value and goes back as it came, not as the decoded bytes.
    if (!AsText(data).starts_with(Tag)) return {ddtNonEncrypted, std::string(stored)};
    return DecryptStored(std::move(data), type == dtBytes);
}

TVkEncryptor::Decrypted TVkEncryptor::DecryptStored(Bytes data, bool mayBePadded) {
    auto& cipher = PrepareCipher();
    const auto blockSize = cipher.Info().BlockSize;
    // Hashes nothing, just to learn the size: 20 with SHA-1, 0 with ehTag.
    const auto digestSize = GetDigest({}).size();
    const auto raiseSize = [] { throw Exception("Invalid encrypted data size"); };

    // A column of fixed length fills up with zeros.
    auto size = data.size();
    if (mayBePadded) {
        while (size > PrefixSize && data[size - 1] == std::byte{0}) --size;
        // The last digest byte may itself be zero, so the size goes up again to a whole block. If
        // 64 bytes end in one zero, 63 remain, and 24 + (39 + 7) / 8 * 8 gives 64 again.
        size = PrefixSize + (size - PrefixSize + blockSize - 1) / blockSize * blockSize;
    }
    // Rounding up can pass the end of the data, hence the first test. The second keeps the
    // subtractions here and below from wrapping.
    if (size > data.size() || size < PrefixSize + HeadSize + digestSize || (size - PrefixSize) % blockSize != 0) raiseSize();

    const auto all = std::span(data).first(size);
    const auto encrypted = all.subspan(PrefixSize, size - PrefixSize - digestSize);
    cipher.SetIV(all.subspan(TagSize, IVSize));
    cipher.DecryptInPlace(encrypted);
    const std::size_t length = LoadLE<std::uint32_t>(&encrypted[4]);
    // The length is only as good as the key: a wrong one gives a random number, which mostly fails
    // here. Of 20 encrypted bytes at most 12 can be data.
    if (length > encrypted.size() - HeadSize) throw EInvalidEncData("Encrypted data is corrupt");

    const auto value = encrypted.subspan(HeadSize, length);
    // The digest is that of the plain value, so it can be checked only after decrypting. With
    // ihIgnoreError the value is returned in spite of a mismatch.
    if (ConstantTimeCompare(GetDigest(value), all.last(digestSize)) != 0) {
        if (InvalidHashAction == ihFail) throw EInvalidHash("Encrypted data is corrupt - Invalid hash");
        if (InvalidHashAction == ihSkipData) return {ddtError, {}};
    }
    return {ddtDecrypted, std::string(AsText(value))};
}

// Passwords in files

std::string EncodePasswordText(std::string_view password) {
    std::u16string wide = DecodeUtf8(password);
    // Inverts each UTF-16 unit: "A" is 0x0041 and becomes 0xFFBE, in little-endian order the bytes
    // BE FF. Decoding inverts again.
    for (auto& unit : wide) unit = static_cast<char16_t>(~unit);
    return BytesToHex(std::as_bytes(std::span(wide)), true);
}

std::string DecodePasswordText(std::string_view text) {
    const auto bytes = BytesOfHex(text);
    std::u16string wide(bytes.size() / sizeof(char16_t), u'\0');
    for (std::size_t i = 0; i < wide.size(); ++i) wide[i] = static_cast<char16_t>(~LoadLE<std::uint16_t>(&bytes[i * 2]));
    return EncodeUtf8(wide);
}
