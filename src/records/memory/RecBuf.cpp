#include "records/memory/RecBuf.h"

#include <new>

#include "records/memory/SharedRecords.h"

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records) : records_(std::move(records)) {
    const auto count = static_cast<std::size_t>(records_->Fields.Count());
    memory_ = std::make_unique<std::byte[]>(sizeof(Item) + count * sizeof(Cell));
    new (memory_.get()) Item{};
    for (std::size_t i = 0; i < count; ++i) Cells()[i].SetNull();
}

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records, const Item& from) : RecBuf(std::move(records)) {
    if (auto* partial = SharedOf(*records_).Partial) partial->ReadRecord(from);
    records_->CopyRecord(from, *GetItem());
    GetItem()->Place = from.Place;
}

RecBuf::~RecBuf() {
    if (memory_) records_->ReleaseValues(*GetItem());
}

void RecBuf::KeepTexts() {
    for (int i = 0; i < records_->Fields.Count(); ++i) {
        auto& cell = Cells()[i];
        if (cell.Kind == CellKind::Slice && !cell.IsShared && Memory.Contains(cell.Bytes)) records_->KeepText(cell);
    }
    Memory.Clear();
}

void RecBuf::LoosenTexts() {
    for (int i = 0; i < records_->Fields.Count(); ++i) {
        auto& cell = Cells()[i];
        if (!cell.IsShared || cell.Kind != CellKind::Slice) continue;
        Cell loose = cell;
        loose.Bytes = Memory.Copy(cell.Text()).data();
        loose.IsShared = false;
        records_->Release(cell);
        cell = loose;
    }
}
