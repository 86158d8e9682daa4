#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/RecordStorage.h"
#include "records/Encryption.h"

// The fields of a record set that the server holds encrypted.
//
//     records.FieldEncryption = std::make_shared<TFieldEncryption>(encryptor, std::vector<std::string>{"secret", "\"My Note\""});
class TFieldEncryption {
public:
    // Names of fields or columns, written as in SQL: without quotes letter case does not matter. The encryptor must outlive this
    // object.
    TFieldEncryption(TVkEncryptor& encryptor, std::vector<std::string> fieldNames)
        : encryptor_(encryptor), names_(std::move(fieldNames)) {}

    bool IsListed(std::string_view name) const;

    // Decrypts the records from `first` on, which have just arrived, in all fields with an Encryption. Plain values stay as they
    // are; a value that cannot be trusted becomes null when the encryptor skips such data.
    void Decrypt(RecordStorage& records, std::size_t first) const;

    // What the server is to store.
    Variant Encrypt(const TFieldDesc& field, const Item& record) const;

private:
    TVkEncryptor& encryptor_;
    std::vector<std::string> names_;
};
