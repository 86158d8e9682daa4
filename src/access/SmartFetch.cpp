/*
 * Opens a query with only the key and prefetched columns of its rows, and reads the other columns
 * in groups when a record needs them. InternalOpen first runs a select without rows for the field
 * descriptions, then finds the key, then lets ReadKeys fill storage_. Later ReadField goes through
 * CheckRecordFetched to GetGroup and ReadGroup, which hands each row to TakeRow. A record has the
 * same position in items_ and isFetched_, and indexes_ leads from its address to that position.
 * The statements share records_, so each result must be taken over before the next one runs.
 */
#include "access/SmartFetch.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

// Compares addresses, not names: both sides must be descriptors from the same storage.
bool Contains(const TFieldList& fields, const TFieldDesc& field) { return std::ranges::find(fields, &field) != fields.end(); }

// The text of a value moves to the memory of its new record.
Cell CopyCell(const Cell& from, Arena& memory) {
    Cell cell = from;
    if (!cell.IsNull && cell.Kind == CellKind::Slice) cell.SetSlice(memory.Copy(cell.Text()));
    return cell;
}

}  // namespace

TSmartFetch::TSmartFetch(std::unique_ptr<TVkRecordSet> query, const TSQLInfo& info)
    : records_(std::move(query)), info_(info), query_(records_->GetCommand(), info) {
    // ReadKeys and ReadGroup go through the items straight after Execute, so all rows must have
    // arrived by then.
    records_->FetchAll = true;
}

void TSmartFetch::Run(const TGeneratedSql& sql) const {
    sql.SetTo(records_->GetCommand());
    records_->Execute();
}

// Opening

void TSmartFetch::InternalOpen() {
    InternalClose();  // what a failed attempt has left
    Run(query_.SelectNothing());
    storage_ = records_->GetStorage();  // which has the fields, and will have the records
    for (const auto& field : Fields()) {
        if (!field->ParentField) all_.push_back(field.get());
    }
    keyFields_ = FindUpdatingTable(*records_, query_.GetText(), info_, {{}, KeyFields, {}}).QueryKeyFields;
    // Key values go back to the server as conditions and are compared with the rows it returns. A
    // value that is not exact could miss its own record.
    const bool areExact = std::ranges::all_of(keyFields_, [this](const auto* field) { return records_->HasExactValue(*field); });
    if (keyFields_.empty() || !areExact) throw ESmartFetchError("Key fields not found");

    // The key comes first and nothing is listed twice: key "id" with prefetched "name; id" gives
    // id, name.
    firstFields_ = keyFields_;
    for (const auto* field : ParseFieldNames(Fields(), PrefetchedFields, info_)) {
        if (!Contains(firstFields_, *field)) firstFields_.push_back(field);
    }
    ReadKeys();
}

void TSmartFetch::ReadKeys() {
    Run(query_.Select(Fields(), firstFields_));
    // Members follow their field, here and there.
    std::vector<int> places;
    std::size_t next = 0;
    for (const auto& field : records_->Fields()) {
        // Maps each column of the short row to its cell in the full record. First fields with
        // FieldNo 1 and 4 give places 0 and 3; if the second has two members, 4 and 5 follow.
        places.push_back(field->ParentField ? places.back() + 1 : firstFields_[next++]->FieldNo - 1);
    }
    for (const auto* row : records_->GetStorage()->Items) {
        auto* item = storage_->AppendItem();
        for (std::size_t i = 0; i < places.size(); ++i) item->Cells()[places[i]] = CopyCell(row->Cells()[i], storage_->Memory);
        indexes_[item] = items_.size();
        items_.push_back(item);
    }
    isFetched_.assign(items_.size(), false);
    records_->Close();
    storage_->Partial = this;
}

void TSmartFetch::InitData() {
    storage_->Partial = nullptr;
    TMemData::InitData();
}

void TSmartFetch::InternalClose() {
    for (auto* fields : {&all_, &keyFields_, &firstFields_}) fields->clear();
    items_.clear();
    indexes_.clear();
    isFetched_.clear();
    live_.clear();
    gone_.clear();
    records_->Close();
}

bool TSmartFetch::IsFirst(const TFieldDesc& field) const {
    // A member is read along with its outermost column, so that column decides.
    const auto* column = &field;
    while (column->ParentField) column = column->ParentField;
    return Contains(firstFields_, *column);
}

// Sorting

int TSmartFetch::InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                           TCompareOptions options) const {
    return records_->InternalCompareFieldValue(a, aType, b, bType, options);
}

void TSmartFetch::InitSortColumn(TSortColumn& column) const {
    // Sorting compares records whose other columns may not have been read yet.
    if (!IsFirst(*column.FieldDesc)) {
        throw ESmartFetchError("To sort by " + column.FieldDesc->Name + " it must be one of the PrefetchedFields");
    }
}

// Reading the rest of a record

void TSmartFetch::ReadField(const TFieldDesc& field, const Item& record, bool isToStay) {
    if (IsFirst(field)) return;
    isToStay ? ReadRecord(record) : CheckRecordFetched(record);
}

Variant TSmartFetch::ReadValue(const TFieldDesc& field, const Item& record) const {
    GetCell(field, record);
    return records_->GetFieldAsVariant(field, record);
}

Variant TSmartFetch::ReadFilterValue(const TFieldDesc& field, const Item& record) const {
    GetCell(field, record);
    return records_->GetFilterValue(field, record);
}

void TSmartFetch::StoreValue(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const {
    records_->PutFieldAsVariant(field, record, value, noRounding);
}

Ref<TBlob> TSmartFetch::ReadBlob(const TFieldDesc& field, const Item& record) const {
    GetCell(field, record);
    return records_->GetBlob(field, record);
}

void TSmartFetch::StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    records_->SetBlob(field, record, blob);
}

void TSmartFetch::CheckRecordFetched(const Item& record) const {
    const auto found = indexes_.find(&record);
    const bool isComplete = found == indexes_.end() || isFetched_[found->second];  // a copy has what it was given
    if (isComplete) return;
    ReadGroup(GetGroup(found->second));
    // The server returned no row for it. ReadGroup has already put it in gone_, and BeforeMove
    // removes it later.
    if (!isFetched_[found->second]) throw ESmartFetchError("Record is not found");
}

// New records may be made of a copy. They outlast the group, so the texts get memory of their own.
void TSmartFetch::ReadRecord(const Item& record) {
    CheckRecordFetched(record);
    const auto found = indexes_.find(&record);
    if (found == indexes_.end()) return;
    auto* cells = items_[found->second]->Cells();
    for (const auto& field : Fields()) {
        auto& cell = cells[field->FieldNo - 1];
        if (!IsFirst(*field) && !cell.IsNull && cell.Kind == CellKind::Slice && !cell.IsShared)
            storage_->SetText(cell, cell.Text());
    }
}

// The record, those behind it, and where the end is near some in front of it.
std::vector<std::size_t> TSmartFetch::GetGroup(std::size_t index) const {
    std::vector<std::size_t> group;
    // At least 1, so that the wanted record is in the group whatever FetchRows says and the WHERE
    // clause is not empty.
    const auto size = static_cast<std::size_t>(std::max(FetchRows, 1));
    const auto take = [&](std::size_t i) {
        if (items_[i]) group.push_back(i);
    };
    // With 30 unread records, FetchRows 25 and index 20, this takes 20 to 29 and the next loop 19
    // down to 5. A record already read ends either run.
    for (auto i = index; i < items_.size() && group.size() < size && !isFetched_[i]; ++i) take(i);
    for (auto i = index; i > 0 && group.size() < size && !isFetched_[i - 1]; --i) take(i - 1);
    return group;
}

void TSmartFetch::ReadGroup(const std::vector<std::size_t>& group) const {
    auto sql = query_.Select(Fields(), all_);
    std::string conditions;
    for (const auto index : group) {
        conditions.append(conditions.empty() ? "(" : " OR (");
        // The brackets hold the conditions of one record together when its key has several fields.
        conditions += GetConditions(sql, *records_, keyFields_, *items_[index], &TSubquery::GetColumnName) + ")";
    }
    sql.Text += "\nWHERE " + conditions;
    Run(sql);
    // Comes after Run, so a failed statement leaves the old values in place, and before TakeRow,
    // which adds the new records to live_.
    if (LiveBlock) Release();
    const auto values = records_->GetStorage();
    // Keeps the memory of the new values alive after records_ is closed, for the cells that share
    // it.
    storage_->Sources.push_back(values);
    for (const auto* row : values->Items) TakeRow(*row, group);
    records_->Close();
    std::ranges::copy_if(group, std::back_inserter(gone_), [this](std::size_t index) { return !isFetched_[index]; });
}

// Copies of records share the values read last, and changed records need theirs. While there are any, all these values stay.
void TSmartFetch::Release() const {
    const auto isChanged = [this](std::size_t index) { return items_[index]->Status != TItemStatus::isUnmodified; };
    if (HasCopies() || std::ranges::any_of(live_, isChanged)) return;
    for (const auto index : std::exchange(live_, {})) {
        isFetched_[index] = false;
        for (const auto& field : Fields()) {
            if (!IsFirst(*field)) storage_->Release(items_[index]->Cells()[field->FieldNo - 1]);
        }
    }
    // Only now, when no released cell refers to these values any longer.
    storage_->Sources.clear();
}

void TSmartFetch::TakeRow(const Item& row, const std::vector<std::size_t>& group) const {
    const auto isRow = [&](std::size_t index) {
        const auto hasValue = [&](const auto* field) {
            return records_->CompareRecordFields(*items_[index], row, *field, {TCompareOption::coOrdinalCompare}) == 0;
        };
        // Rows may come in any order, so they are matched by key. If one record of the group has
        // key 7, the first row with 7 takes it and a second one finds none, which raises the error
        // below.
        return !isFetched_[index] && std::ranges::all_of(keyFields_, hasValue);
    };
    const auto found = std::ranges::find_if(group, isRow);
    if (found == group.end()) throw ESmartFetchError("Several records have the same key fields");
    auto* cells = items_[*found]->Cells();
    for (const auto& field : Fields()) {
        if (!IsFirst(*field)) storage_->CopyValue(row.Cells()[field->FieldNo - 1], cells[field->FieldNo - 1]);
    }
    isFetched_[*found] = true;
    live_.push_back(*found);
}

// Removes records that the server has deleted. The current one stays until another is current: moves and changes start from it.
void TSmartFetch::BeforeMove() {
    std::vector<std::size_t> kept;
    for (const auto index : std::exchange(gone_, {})) {
        if (items_[index] == GetCurrentItem()) {
            // An index is listed again each time its record fails to be read; assigning instead of
            // appending keeps it once.
            kept = {index};
        } else if (items_[index]) {
            RemoveRecord(*items_[index]);
        }
    }
    gone_ = std::move(kept);
}

void TSmartFetch::RecordRemoved(const Item& record) {
    const auto found = indexes_.find(&record);
    if (found == indexes_.end()) return;
    // The place is emptied, not erased, so that the positions held in indexes_, isFetched_, live_
    // and gone_ stay right.
    items_[found->second] = nullptr;
    // Release follows the pointer of every entry in live_, so a removed record must not stay
    // there.
    std::erase(live_, found->second);
    indexes_.erase(found);
}
