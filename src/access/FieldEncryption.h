#pragma once

#include <string>
#include <vector>

#include "access/Encryption.h"
#include "data/RecordStorage.h"

// The fields of a record set that the server holds encrypted.
//
//     records.FieldEncryption = std::make_shared<TFieldEncryption>(encryptor, std::vector<std::string>{"secret", "note"});
class TFieldEncryption {
public:
    // Names as the record set or the server has them. The encryptor must outlive this object.
    TFieldEncryption(TVkEncryptor& encryptor, std::vector<std::string> fieldNames)
        : encryptor_(encryptor), names_(std::move(fieldNames)) {}

    // Raises "Data type can't be encrypted: %s" for a field that is listed but is neither a text nor bytes.
    bool IsEncrypted(const TFieldDesc& field) const;

    // Decrypts the records from `first` on, which have just arrived. Plain values stay as they are; a value that cannot be
    // trusted becomes null when the encryptor skips such data.
    void Decrypt(RecordStorage& records, std::size_t first) const;

    // What the server is to store.
    Variant Encrypt(const TFieldDesc& field, const Item& record) const;

private:
    TVkEncryptor& encryptor_;
    std::vector<std::string> names_;
};
