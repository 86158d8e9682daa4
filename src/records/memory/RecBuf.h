#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "data/RecordStorage.h"

// A record of its own, to be filled or changed and then stored. It keeps the records it was made for alive.
class RecBuf {
public:
    explicit RecBuf(std::shared_ptr<RecordStorage> records);           // all values null
    RecBuf(std::shared_ptr<RecordStorage> records, const Item& from);  // a copy
    RecBuf(RecBuf&& other) noexcept { *this = std::move(other); }
    RecBuf& operator=(RecBuf&& other) noexcept {
        std::swap(records_, other.records_);
        std::swap(memory_, other.memory_);
        std::swap(original_, other.original_);
        std::swap(life_, other.life_);
        return *this;
    }
    ~RecBuf();

    operator const Item&() const { return *GetItem(); }

    // The stored record that this one was taken from, or has become. As long as it is there, this one can only be a copy of it.
    // Once it has been deleted, whoever stores this one puts it back.
    void SetOriginal(const Item& item) { original_ = &item, life_ = item.Life; }
    const Item* GetOriginal() const { return PutsBack() ? nullptr : original_; }
    bool PutsBack() const { return original_ && (original_->Life != life_ || original_->Status == TItemStatus::isDeleted); }

    std::span<Cell> Cells() { return records_->CellsOf(*GetItem()); }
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
    const Item* original_ = nullptr;
    std::uint16_t life_ = 0;  // of the original
};
