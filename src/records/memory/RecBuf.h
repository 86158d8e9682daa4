#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "data/RecordStorage.h"

// A stored record, which may be gone by now.
struct RecordLife {
    RecordLife(const Item* record = nullptr) : Record(record), Life(record ? record->Life : std::uint16_t{0}) {}

    const Item* Record;
    std::uint16_t Life;

    bool IsOver() const { return !Record || Record->Life != Life; }
    bool IsThere() const { return !IsOver() && Record->Status != TItemStatus::isDeleted; }
    auto operator<=>(const RecordLife&) const = default;
};

// A record of its own, to be filled or changed and then stored. It keeps the records it was made for alive.
class RecBuf {
public:
    explicit RecBuf(std::shared_ptr<RecordStorage> records);           // all values null
    RecBuf(std::shared_ptr<RecordStorage> records, const Item& from);  // a copy
    RecBuf(RecBuf&& other) noexcept { *this = std::move(other); }
    RecBuf& operator=(RecBuf&& other) noexcept {
        std::swap(records_, other.records_);
        std::swap(memory_, other.memory_);
        std::swap(Original, other.Original);
        return *this;
    }
    ~RecBuf();

    operator const Item&() const { return *GetItem(); }
    void Take(const Item& from);  // what is there of a record that may come in parts

    // The stored record that this one was taken from, or has become. As long as that is there, or was put back, this one can only
    // be a copy of it. Else whoever stores this one puts it back.
    RecordLife Original;
    const Item* GetOriginal() const;
    bool PutsBack() const { return Original.Record && !GetOriginal(); }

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
};
