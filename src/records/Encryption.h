#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "crypto/cipher/SymmetricAlgorithm.h"
#include "data/DataTypes.h"
#include "runtime/Bytes.h"
#include "runtime/Variant.h"

enum class TVkEncDataHeader : std::uint8_t { ehTagAndHash, ehTag, ehNone };
enum class TVkEncryptionAlgorithm : std::uint8_t { eaTripleDES, eaBlowfish, eaAES128, eaAES192, eaAES256, eaCast128, eaRC4 };
enum class TVkHashAlgorithm : std::uint8_t { haSHA1, haMD5, haSHA2_256, haSHA2_512 };
enum class TVkInvalidHashAction : std::uint8_t { ihFail, ihSkipData, ihIgnoreError };
enum class TVkDecryptedDataType : std::uint8_t { ddtDecrypted, ddtNonEncrypted, ddtError };

class EInvalidEncData : public Exception {
public:
    using Exception::Exception;
};
class EInvalidHash : public Exception {
public:
    using Exception::Exception;
};

// Encrypts single values, so that a server stores what it cannot read.
//
// A stored value begins with a tag that tells it from a plain one: a column may hold both. Behind it come an IV and the
// encrypted length, value and padding, and a digest of the value. With ehNone there is nothing but the encrypted value:
// shorter, not checked, and equal for equal values.
class TVkEncryptor {
public:
    TVkEncDataHeader DataHeader = TVkEncDataHeader::ehTagAndHash;
    TVkHashAlgorithm HashAlgorithm = TVkHashAlgorithm::haSHA1;
    TVkInvalidHashAction InvalidHashAction = TVkInvalidHashAction::ihFail;

    TVkEncryptionAlgorithm GetEncryptionAlgorithm() const { return algorithm_; }
    void SetEncryptionAlgorithm(TVkEncryptionAlgorithm algorithm);
    // The key comes from a password, or is given as it is. Each takes the place of the other.
    void SetPassword(std::string_view password);
    void SetKey(std::span<const std::byte> key);

    Bytes EncryptData(std::span<const std::byte> data);

    // What the server stores for the value of a field of that type: texts become hexadecimal digits.
    Variant EncryptValue(std::string_view value, TDataType type);

    // With ddtNonEncrypted the value is the stored one; with ddtError, which ihSkipData asks for, there is none.
    struct Decrypted {
        TVkDecryptedDataType Type;
        std::string Value;
    };
    Decrypted DecryptValue(std::string_view stored, TDataType type);

private:
    TSymmetricAlgorithm& PrepareCipher();
    Bytes GetDigest(std::span<const std::byte> data) const;  // empty without a hash
    Decrypted DecryptStored(Bytes data, bool mayBePadded);

    TVkEncryptionAlgorithm algorithm_ = TVkEncryptionAlgorithm::eaBlowfish;
    std::unique_ptr<TSymmetricAlgorithm> cipher_;  // with its key; made for the next value
    SecretBytes key_;
    bool isPassword_ = false;  // then a cipher takes the beginning of key_
};

// Texts and bytes can be encrypted. Other types raise "Data type can't be encrypted: %s", with their name or else their code.
void CheckCanEncrypt(TDataType type, std::string_view typeName = {});

// For passwords in files, where they are merely not to be read at a glance.
std::string EncodePasswordText(std::string_view password);
std::string DecodePasswordText(std::string_view text);
