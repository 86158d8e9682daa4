#include "records/Encryption.h"

#include <algorithm>
#include <array>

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

constexpr std::size_t TagSize = 16, IVSize = 8, PrefixSize = TagSize + IVSize;
constexpr std::size_t HeadSize = 8;  // check word and length
constexpr std::array<std::uint8_t, TagSize> EncryptedDataTag{0xc5, 0x44, 0xe5, 0x29, 0x2c, 0x9c, 0x42, 0xa5,
                                                             0xb9, 0x4f, 0xe2, 0x79, 0x12, 0x70, 0x29, 0x01};
constexpr std::uint32_t CheckWord = 0x56454e43;  // always the same; readers do not look at it

std::unique_ptr<TSymmetricAlgorithm> NewCipher(TVkEncryptionAlgorithm algorithm) {
    switch (algorithm) {
        case eaTripleDES:
            return std::make_unique<TCipher_3DES>();
        case eaBlowfish:
            return std::make_unique<TCipher_Blowfish>();
        case eaCast128:
            return std::make_unique<TCipher_Cast128>();
        case eaRC4:
            return std::make_unique<TCipher_RC4>();
        default:
            return std::make_unique<TCipher_Rijndael>();
    }
}

std::string_view WideBytes(const std::u16string& text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

bool IsBinary(TDataType type) { return type == dtBytes || type == dtVarBytes || type == dtHeapVarBytes || type == dtBlob; }

bool HasTag(std::span<const std::byte> data) {
    return data.size() >= TagSize && std::ranges::equal(AsNumbers(data.first(TagSize)), EncryptedDataTag);
}

// The digits of a wide text are ASCII too.
std::string NarrowDigits(std::string_view wide) {
    std::string digits;
    for (std::size_t i = 0; i < wide.size(); i += sizeof(char16_t)) digits += wide[i];
    return digits;
}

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
    cipher_.reset();
}

void TVkEncryptor::SetPassword(std::string_view password) {
    key_.clear();
    keyMaterial_.clear();
    cipher_.reset();
    if (!password.empty()) {
        // No cipher here takes a longer key than the two digests give.
        std::u16string wide = DecodeUtf8(password);
        keyMaterial_.resize(THash_SHA1().HashSize() + THash_MD5().HashSize());
        const std::span<std::byte> material(keyMaterial_);
        THash_SHA1().ComputeHash(AsBytes(WideBytes(wide)), material.first(THash_SHA1().HashSize()));
        THash_MD5().ComputeHash(AsBytes(WideBytes(wide)), material.subspan(THash_SHA1().HashSize()));
        Wipe(std::as_writable_bytes(std::span(wide)));
    }
    PrepareCipher();
}

void TVkEncryptor::SetKey(std::span<const std::byte> key) {
    key_.assign(key.begin(), key.end());
    keyMaterial_.clear();
    cipher_.reset();
    PrepareCipher();
}

std::size_t TVkEncryptor::GetKeySize() const {
    constexpr std::size_t maxSize = 32;
    if (algorithm_ == eaAES128) return 16;
    if (algorithm_ == eaAES192) return 24;
    return std::min(cipher_->Info().MaxKey, maxSize);
}

TSymmetricAlgorithm& TVkEncryptor::PrepareCipher() {
    // A stream cipher must not go on where the last value ended.
    if (cipher_ && !cipher_->Info().IsStream) return *cipher_;
    if (key_.empty() && keyMaterial_.empty()) throw Exception("Key is invalid. Set Key or Password first");
    auto cipher = NewCipher(algorithm_);
    cipher_.swap(cipher);
    try {
        cipher_->SetKey(key_.empty() ? std::span<const std::byte>(keyMaterial_).first(GetKeySize()) : key_);
    } catch (...) {
        cipher_.reset();
        throw;
    }
    return *cipher_;
}

Bytes TVkEncryptor::GetDigest(std::span<const std::byte> data) const {
    if (DataHeader != ehTagAndHash) return {};
    switch (HashAlgorithm) {
        case haMD5:
            return THash_MD5().ComputeHash(data);
        case haSHA2_256:
            return THash_SHA2_256().ComputeHash(data);
        case haSHA2_512:
            return THash_SHA2_512().ComputeHash(data);
        default:
            return THash_SHA1().ComputeHash(data);
    }
}

// Encrypting

Bytes TVkEncryptor::EncryptData(std::span<const std::byte> data) {
    auto& cipher = PrepareCipher();
    if (DataHeader == ehNone) {
        Bytes result(data.begin(), data.end());
        cipher.ClearIV();
        cipher.EncryptInPlace(result);
        return result;
    }

    const auto digest = GetDigest(data);
    const auto blockSize = cipher.Info().BlockSize;
    const auto encryptedSize = blockSize * ((data.size() + digest.size() + HeadSize) / blockSize + 1) - digest.size();
    Bytes result(PrefixSize + encryptedSize);
    const std::span all(result);
    std::ranges::copy(std::as_bytes(std::span(EncryptedDataTag)), result.begin());
    DefaultRandom().Random(all.subspan(TagSize));
    StoreLE<std::uint32_t>(&result[PrefixSize], CheckWord);
    StoreLE<std::uint32_t>(&result[PrefixSize + 4], NarrowTo<std::uint32_t>(data.size()));
    std::ranges::copy(data, result.begin() + PrefixSize + HeadSize);
    cipher.SetIV(all.subspan(TagSize, IVSize));
    cipher.EncryptInPlace(all.subspan(PrefixSize));
    result.insert(result.end(), digest.begin(), digest.end());
    return result;
}

Variant TVkEncryptor::EncryptValue(std::string_view value, TDataType type) {
    CheckCanEncrypt(type);
    auto data = EncryptData(AsBytes(value));
    if (IsTextType(type)) return BytesToHex(data, true);
    return data;
}

// Decrypting

TVkEncryptor::Decrypted TVkEncryptor::DecryptValue(std::string_view stored, TDataType type) {
    CheckCanEncrypt(type);
    Bytes data;
    if (IsTextType(type)) {
        data = BytesOfHex(IsWideText(type) ? NarrowDigits(stored) : stored);
    } else {
        data = ToBytes(AsBytes(stored));
    }
    if (DataHeader == ehNone) {
        auto& cipher = PrepareCipher();
        cipher.ClearIV();
        cipher.DecryptInPlace(data);
        return {ddtDecrypted, std::string(AsText(data))};
    }
    if (!HasTag(data)) return {ddtNonEncrypted, std::string(stored)};
    return DecryptStored(std::move(data), type == dtBytes);
}

TVkEncryptor::Decrypted TVkEncryptor::DecryptStored(Bytes data, bool mayBePadded) {
    auto& cipher = PrepareCipher();
    const auto blockSize = cipher.Info().BlockSize;
    const auto digestSize = GetDigest({}).size();
    const auto raiseSize = [] { throw Exception("Invalid encrypted data size"); };

    // A column of fixed length fills up with zeros.
    auto size = data.size();
    if (mayBePadded) {
        while (size > PrefixSize && data[size - 1] == std::byte{0}) --size;
        size = PrefixSize + (size - PrefixSize + blockSize - 1) / blockSize * blockSize;
    }
    if (size > data.size() || size < PrefixSize + HeadSize + digestSize || (size - PrefixSize) % blockSize != 0) raiseSize();

    const auto all = std::span(data).first(size);
    const auto encrypted = all.subspan(PrefixSize, size - PrefixSize - digestSize);
    cipher.SetIV(all.subspan(TagSize, IVSize));
    cipher.DecryptInPlace(encrypted);
    const std::size_t length = LoadLE<std::uint32_t>(&encrypted[4]);
    if (length > encrypted.size() - HeadSize) throw EInvalidEncData("Encrypted data is corrupt");

    const auto value = encrypted.subspan(HeadSize, length);
    if (ConstantTimeCompare(GetDigest(value), all.last(digestSize)) != 0) {
        if (InvalidHashAction == ihFail) throw EInvalidHash("Encrypted data is corrupt - Invalid hash");
        if (InvalidHashAction == ihSkipData) return {ddtError, {}};
    }
    return {ddtDecrypted, std::string(AsText(value))};
}

// Passwords in files

std::string EncodePasswordText(std::string_view password) {
    std::u16string wide = DecodeUtf8(password);
    for (auto& unit : wide) unit = static_cast<char16_t>(~unit);
    return BytesToHex(AsBytes(WideBytes(wide)), true);
}

std::string DecodePasswordText(std::string_view text) {
    const auto bytes = BytesOfHex(text);
    std::u16string wide(bytes.size() / sizeof(char16_t), u'\0');
    for (std::size_t i = 0; i < wide.size(); ++i) wide[i] = static_cast<char16_t>(~LoadLE<std::uint16_t>(&bytes[i * 2]));
    return EncodeUtf8(wide);
}
