/*
 * Holds one record outside the stored ones, in a single block: an Item with its cells behind it.
 * Texts on their way in lie in Memory. KeepTexts hands them to the records, and LoosenTexts brings
 * shared ones back.
 */
#include "records/memory/RecBuf.h"

#include <algorithm>
#include <new>

#include "records/memory/SharedRecords.h"

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records) : records_(std::move(records)) {
    memory_ = std::make_unique<std::byte[]>(sizeof(Item) + static_cast<std::size_t>(records_->Fields.Count()) * sizeof(Cell));
    new (memory_.get()) Item{};
    for (auto& cell : Cells()) cell.SetNull();
}

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records, const Item& from) : RecBuf(std::move(records)) {
    if (auto* partial = SharedOf(*records_).Partial) partial->ReadRecord(from);
    Take(from);
}

RecBuf::~RecBuf() {
    // The move constructor leaves its source with neither memory_ nor records_.
    if (memory_) records_->ReleaseValues(*GetItem());
}

void RecBuf::Take(const Item& from) {
    records_->CopyRecord(from, *GetItem());
    GetItem()->Place = from.Place;
    for (auto& cell : Cells()) cell.IsNew = false;
}

const Item* RecBuf::GetOriginal() const {
    if (Original.IsThere()) return Original.Record;
    const auto& allLives = SharedOf(*records_).Lives;
    // Original itself is gone here, so the first of the lives listed under it that is still there
    // counts instead.
    const auto lives = allLives.find(Original);
    if (lives == allLives.end()) return nullptr;
    const auto there = std::ranges::find_if(*lives->second, &RecordLife::IsThere);
    return there == lives->second->end() ? nullptr : there->Record;
}

void RecBuf::KeepTexts() {
    for (auto& cell : Cells()) {
        if (Memory.Contains(cell.Bytes)) records_->KeepText(cell);
    }
    // Only after the loop, since cells point into Memory until KeepText has dealt with them.
    Memory.Clear();
}

void RecBuf::LoosenTexts() {
    for (auto& cell : Cells()) {
        if (!cell.IsShared || cell.Kind != CellKind::Slice) continue;
        Cell loose = cell;
        // The copy comes before Release, after which the shared text may be gone.
        loose.Bytes = Memory.Copy(cell.Text()).data();
        loose.IsShared = false;
        records_->Release(cell);
        cell = loose;
    }
}
