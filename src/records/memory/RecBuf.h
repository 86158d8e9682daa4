#pragma once

#include <cstddef>
#include <memory>
#include <utility>

#include "data/RecordStorage.h"

// A record of its own, to be filled or changed and then stored. It keeps the records it was made for alive.
class RecBuf {
public:
    explicit RecBuf(std::shared_ptr<RecordStorage> records);           // all values null
    RecBuf(std::shared_ptr<RecordStorage> records, const Item& from);  // a copy
    RecBuf(RecBuf&& other) noexcept : records_(std::move(other.records_)), memory_(std::move(other.memory_)) {}
    RecBuf& operator=(RecBuf&& other) noexcept {
        std::swap(records_, other.records_);
        std::swap(memory_, other.memory_);
        return *this;
    }
    ~RecBuf();

    operator const Item&() const { return *GetItem(); }
    Cell* Cells() { return GetItem()->Cells(); }
    RecordStorage& Records() const { return *records_; }

    // For a value on its way into the record. Afterwards KeepTexts gives the texts there memory that the records share.
    Arena Memory;
    void KeepTexts();
    // All texts are in Memory then, for code that overwrites cells.
    void LoosenTexts();

private:
    Item* GetItem() const { return reinterpret_cast<Item*>(memory_.get()); }

    std::shared_ptr<RecordStorage> records_;
    std::unique_ptr<std::byte[]> memory_;
};
