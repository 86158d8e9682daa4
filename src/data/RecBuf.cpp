/*
 * Holds a copy of one record outside the storage's list, laid out as an Item with its cells behind
 * it, and releases its shared values at the end.
 */
#include "data/RecBuf.h"

#include <new>

RecBuf::RecBuf(std::shared_ptr<RecordStorage> records) : records_(std::move(records)) {
    const auto count = static_cast<std::size_t>(records_->Fields.Count());
    memory_ = std::make_unique<std::byte[]>(sizeof(Item) + count * sizeof(Cell));
    new (memory_.get()) Item{};
    for (std::size_t i = 0; i < count; ++i) Cells()[i].SetNull();
}

// If the body throws, the destructor still runs, as the first constructor has finished.
RecBuf::RecBuf(std::shared_ptr<RecordStorage> records, const Item& from) : RecBuf(std::move(records)) {
    if (records_->Partial) records_->Partial->ReadRecord(from);
    records_->CopyRecord(from, *GetItem());
}

RecBuf::~RecBuf() {
    if (memory_) records_->ReleaseObjects(*GetItem());
}
