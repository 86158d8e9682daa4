/*
 * Turns the cells of listed fields into plain values right after their rows arrive, and makes the
 * encrypted value for the server from a single cell without changing that cell.
 */
#include "access/FieldEncryption.h"

#include <algorithm>

bool TFieldEncryption::IsEncrypted(const TFieldDesc& field) const {
    const auto isListed = [this](const std::string& name) { return std::ranges::find(names_, name) != names_.end(); };
    if (!isListed(field.Name) && !isListed(field.ActualName)) return false;
    // Checked only for listed fields, so other types may stand beside them in the same rows.
    CheckCanEncrypt(field.Stored().DataType);
    return true;
}

void TFieldEncryption::Decrypt(RecordStorage& records, std::size_t first) const {
    for (const auto& field : records.Fields) {
        if (!IsEncrypted(*field)) continue;
        for (std::size_t i = first; i < records.Items.size(); ++i) {
            auto& cell = records.Items[i]->Cells()[field->FieldNo - 1];
            if (cell.IsNull || cell.Length == 0) continue;
            const auto decrypted = encryptor_.DecryptValue(cell.Text(), field->Stored().DataType);
            // The cell holds a slice and `decrypted` ends with this pass, so the text is first
            // copied to the memory of the records.
            if (decrypted.Type == TVkDecryptedDataType::ddtDecrypted) cell.SetSlice(records.Memory.Copy(decrypted.Value));
            if (decrypted.Type == TVkDecryptedDataType::ddtError) cell.SetNull();
        }
    }
}

Variant TFieldEncryption::Encrypt(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    return encryptor_.EncryptValue(cell.Text(), field.Stored().DataType);
}
