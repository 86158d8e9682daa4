/*
 * Tells the program about an opening, and marks fields by what the server and the updating table
 * allow.
 */
#include "records/RecordSet.h"

void TVkRecordSetSettings::TellOpened(const TMemData& set, bool succeeded) const {
    // Shows whether OnAfterFetch has closed the set or opened it anew, without keeping the old
    // records alive. A success is then no longer told, but a failure still is.
    const std::weak_ptr<RecordStorage> records = set.GetStorage();
    if (OnAfterFetch) OnAfterFetch();
    const bool isOver = succeeded && !(set.GetActive() && records.lock() == set.GetStorage());
    if (OnAfterOpen && !isOver) OnAfterOpen(succeeded);
}

void TVkRecordSet::SetFieldsReadOnly(const TUpdatingTable& table) {
    const auto& origins = DescribeFieldOrigins();
    for (const auto& field : Fields()) {
        if (!field->IsColumn()) continue;
        const auto& origin = origins[*field];
        const bool isWritten = table.Has(*field);
        field->ReadOnly = origin.IsComputed || (ReadOnlyFields && !isWritten);
        field->Required = origin.IsNotNull && !field->AutoIncrement && isWritten;
    }
}

bool TVkRecordSet::GetDecrypted(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    return field.Encryption && !cell.IsNull && cell.IsDecrypted;
}
