/*
 * Adjusts the fields that are not written to the updating table, and tells whether an encrypted
 * field holds a plain value.
 */
#include "access/RecordSet.h"

#include <algorithm>

void TVkRecordSet::SetFieldsReadOnly(const TFieldList& written) const {
    for (const auto& field : Fields()) {
        const bool isWritten = std::ranges::find(written, field.get()) != written.end();
        if (isWritten || field->Kind != TFieldDescKind::fdkData) continue;
        field->ReadOnly = ReadOnlyFields;
        // Once such a field can be edited, no value is demanded for it.
        if (!ReadOnlyFields) field->Required = false;
    }
}

bool TVkRecordSet::GetDecrypted(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    return field.Encryption && !cell.IsNull && (cell.IsDecrypted || cell.IsChanged);
}
