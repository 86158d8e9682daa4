/*
 * Applies an encryptor to the cells of a record set: fetched cells are decrypted in place, and
 * single cells are encrypted for the server. Both directions go by the stored type of the field,
 * which decides between hexadecimal digits and bytes.
 */
#include "records/FieldEncryption.h"

#include <algorithm>

#include "runtime/Text.h"

bool TFieldEncryption::IsListed(std::string_view name) const {
    return std::ranges::any_of(names_, [name](std::string_view listed) {
        listed = Trim(listed);
        // A quoted entry has to match exactly: "\"My Note\"" does not list my note.
        return listed.starts_with('"') ? listed == Enclose(name, '"') : LowerText(listed) == LowerText(name);
    });
}

void TFieldEncryption::Decrypt(RecordStorage& records, std::size_t first) const {
    for (const auto& field : records.Fields) {
        if (!field->Encryption) continue;
        for (std::size_t i = first; i < records.Items.size(); ++i) {
            auto& cell = records.Items[i]->Cells()[field->FieldNo - 1];
            if (cell.IsNull || cell.Length == 0) continue;
            const auto decrypted = encryptor_.DecryptValue(cell.Text(), field->Stored().DataType);
            if (decrypted.Type == TVkDecryptedDataType::ddtDecrypted) {
                // The decrypted text ends with this pass of the loop, so the cell needs a copy in
                // the memory of the records.
                cell.SetSlice(records.Memory.Copy(decrypted.Value));
                cell.IsDecrypted = true;
            }
            if (decrypted.Type == TVkDecryptedDataType::ddtError) cell.SetNull();
        }
    }
}

Variant TFieldEncryption::Encrypt(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    // Null stays null, so the server can still see which values are missing.
    if (cell.IsNull) return Variant::NullValue();
    return encryptor_.EncryptValue(cell.Text(), field.Stored().DataType);
}
