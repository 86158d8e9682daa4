/*
 * Manages the records of one result in arena memory, and the values that several cells own
 * together. CopyValue, SetObject and KeepText add shares and Release gives them up; sharedCells_
 * counts the cells that hold one, so rows need no walk when there are none. Freed records wait in
 * a list for NewItem.
 */
#include "data/RecordStorage.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

// A text with several owners: the count of them stands in front of it.

namespace {

using OwnerCount = std::atomic<std::uint32_t>;
constexpr std::size_t CountSize = 8;
static_assert(sizeof(OwnerCount) <= CountSize);

OwnerCount& CountOf(const char* text) { return *reinterpret_cast<OwnerCount*>(const_cast<char*>(text) - CountSize); }

const char* NewText(std::string_view text) {
    auto* memory = static_cast<char*>(std::malloc(CountSize + text.size()));
    if (!memory) throw std::bad_alloc();
    new (memory) OwnerCount(1);
    std::memcpy(memory + CountSize, text.data(), text.size());
    return memory + CountSize;
}

void AddOwner(const Cell& cell) {
    if (cell.Kind == CellKind::Object) {
        Ref<TSharedObject>(cell.Object).Detach();
    } else {
        CountOf(cell.Bytes).fetch_add(1, std::memory_order_relaxed);
    }
}

void DropOwner(const Cell& cell) {
    if (cell.Kind == CellKind::Object) {
        Ref<TSharedObject>::Adopt(cell.Object);
    } else if (auto& count = CountOf(cell.Bytes); count.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        std::free(&count);
    }
}

}  // namespace

RecordStorage::~RecordStorage() {
    Attached.reset();  // with the changes that it keeps
    if (sharedCells_ == 0) return;
    for (auto* item : Items) ReleaseValues(*item);
}

Item* RecordStorage::NewItem() {
    Item* item = free_;
    if (item) {
        free_ = item->NextFree;
        *item = Item{.Life = item->Life};
    } else {
        item = new (Memory.Allocate(sizeof(Item) + static_cast<std::size_t>(Fields.Count()) * sizeof(Cell))) Item{};
    }
    // A reused record still has its unshared values, as ReleaseValues clears only shared cells.
    for (auto& cell : CellsOf(*item)) cell.SetNull();
    return item;
}

void RecordStorage::FreeItem(Item& item) {
    ReleaseValues(item);
    ++item.Life;
    item.NextFree = std::exchange(free_, &item);
}

// Values

void RecordStorage::Release(Cell& cell) {
    if (cell.IsShared) {
        DropOwner(cell);
        --sharedCells_;
    }
    cell.SetNull();
}

void RecordStorage::SetObject(Cell& cell, Ref<TSharedObject> object) {
    // The argument holds a share of its own, so an object that the cell already has survives this.
    Release(cell);
    if (!object) return;
    cell = Cell{{.Object = object.Detach()}, 0, CellKind::Object, false, true};
    ++sharedCells_;
}

void RecordStorage::KeepText(Cell& cell) {
    if (cell.Kind != CellKind::Slice || cell.IsShared || cell.Length == 0) return;
    cell.Bytes = NewText(cell.Text());
    cell.IsShared = true;
    ++sharedCells_;
}

void RecordStorage::CopyValue(const Cell& from, Cell& to) {
    const Cell value = from;
    if (value.IsShared) {
        // The share is added before Release, as both may be one cell: its count goes from 1 to 2
        // and back, while the other order would free the text.
        AddOwner(value);
        ++sharedCells_;
    }
    Release(to);
    to = value;
}

void RecordStorage::CopyRecord(const Item& from, Item& to) {
    if (&from == &to) return;
    for (int i = 0; i < Fields.Count(); ++i) CopyValue(from.Cells()[i], to.Cells()[i]);
}

void RecordStorage::ReleaseValues(Item& item) {
    if (sharedCells_ == 0) return;
    for (auto& cell : CellsOf(item)) {
        if (cell.IsShared) Release(cell);
    }
}

void RecordStorage::Clear() {
    for (auto* item : Items) ReleaseValues(*item);
    Items.clear();
    // Freed records lie in the arena too, so none may be handed out once it is cleared.
    free_ = nullptr;
    Memory.Clear();
}

void Renew(std::shared_ptr<RecordStorage>& storage) {
    // Even an empty storage is replaced when others hold it, or they would see the next result.
    const bool isFresh = storage->Fields.Count() == 0 && storage->Items.empty() && storage.use_count() == 1;
    if (!isFresh) storage = std::make_shared<RecordStorage>();
}
