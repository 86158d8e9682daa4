#include "records/memory/RecBuf.h"

#include <new>

#include "records/memory/SharedRecords.h"

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records) : records_(std::move(records)) {
    memory_ = std::make_unique<std::byte[]>(sizeof(Item) + static_cast<std::size_t>(records_->Fields.Count()) * sizeof(Cell));
    new (memory_.get()) Item{};
    for (auto& cell : Cells()) cell.SetNull();
}

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records, const Item& from) : RecBuf(std::move(records)) {
    if (auto* partial = SharedOf(*records_).Partial) partial->ReadRecord(from);
    records_->CopyRecord(from, *GetItem());
    GetItem()->Place = from.Place;
}

RecBuf::~RecBuf() {
    if (memory_) records_->ReleaseValues(*GetItem());
}

const Item* RecBuf::GetOriginal() const {
    const auto& nextLives = SharedOf(*records_).NextLives;
    auto life = Original;
    while (!life.IsThere()) {
        const auto next = nextLives.find(life);
        if (next == nextLives.end() || next->second == Original) return nullptr;
        life = next->second;
    }
    return life.Record;
}

void RecBuf::KeepTexts() {
    for (auto& cell : Cells()) {
        if (Memory.Contains(cell.Bytes)) records_->KeepText(cell);
    }
    Memory.Clear();
}

void RecBuf::LoosenTexts() {
    for (auto& cell : Cells()) {
        if (!cell.IsShared || cell.Kind != CellKind::Slice) continue;
        Cell loose = cell;
        loose.Bytes = Memory.Copy(cell.Text()).data();
        loose.IsShared = false;
        records_->Release(cell);
        cell = loose;
    }
}
