#include "data/RecordStorage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>

namespace {

constexpr std::size_t FirstChunkSize = 4096;
constexpr std::size_t FullChunkSize = 1 << 20;

// Full chunks of results that are gone. The next large result saves itself their page faults.
class SpareChunks {
public:
    char* Take() {
        std::lock_guard lock(mutex_);
        return count_ == 0 ? nullptr : chunks_[--count_];
    }
    bool Keep(char* memory) {
        std::lock_guard lock(mutex_);
        if (count_ == std::size(chunks_)) return false;
        chunks_[count_++] = memory;
        return true;
    }

private:
    std::mutex mutex_;
    char* chunks_[16];
    std::size_t count_ = 0;
};

// Never destroyed: results may outlive every static object.
SpareChunks& Spare() {
    static auto& chunks = *new SpareChunks;
    return chunks;
}

char* AllocateChunk(std::size_t size) {
    if (size == FullChunkSize) {
        if (char* spare = Spare().Take()) return spare;
    }
    auto* memory = static_cast<char*>(std::malloc(size));
    if (!memory) throw std::bad_alloc();
    return memory;
}

void FreeChunk(char* memory, std::size_t size) {
    if (size != FullChunkSize || !Spare().Keep(memory)) std::free(memory);
}

}  // namespace

Arena::~Arena() { Clear(); }

std::string_view Arena::Copy(std::string_view text) {
    if (text.empty()) return {};
    char* memory = Allocate(text.size());
    std::memcpy(memory, text.data(), text.size());
    return {memory, text.size()};
}

void Arena::Reserve(std::size_t size) {
    if (size > static_cast<std::size_t>(end_ - next_)) AddChunk(size);
}

// Chunks grow with the result, so that neither a small one wastes memory nor a large one takes many steps.
void Arena::Grow(std::size_t size) {
    const auto grown = chunks_.empty() ? FirstChunkSize : std::min(chunks_.back().Size * 4, FullChunkSize);
    AddChunk(std::max(size, grown));
}

void Arena::AddChunk(std::size_t size) {
    chunks_.reserve(chunks_.size() + 1);
    next_ = AllocateChunk(size);
    end_ = next_ + size;
    chunks_.push_back({next_, size});
}

void Arena::Clear() {
    for (const auto& chunk : chunks_) FreeChunk(chunk.Memory, chunk.Size);
    chunks_.clear();
    next_ = end_ = nullptr;
}

RecordStorage::~RecordStorage() {
    if (ObjectCells == 0) return;
    for (const auto* items : {&Items, &AllItems}) {
        for (auto* item : *items) ReleaseObjects(*item);
    }
}

Item* RecordStorage::NewItem() {
    const auto count = static_cast<std::size_t>(Fields.Count());
    auto* item = new (Memory.Allocate(sizeof(Item) + count * sizeof(Cell))) Item{};
    item->UpdateResult = TUpdateRecAction::urNone;
    for (auto* cell = item->Cells(); cell != item->Cells() + count; ++cell) cell->SetNull();
    return item;
}

void RecordStorage::SetObject(Cell& cell, Ref<TSharedObject> object) {
    if (!cell.IsNull && cell.Kind == CellKind::Object) {
        Ref<TSharedObject>::Adopt(cell.Object);
        --ObjectCells;
    }
    cell.SetNull();
    if (!object) return;
    cell = Cell{{.Object = object.Detach()}, 0, CellKind::Object, false};
    ++ObjectCells;
}

void RecordStorage::CopyRecord(const Item& from, Item& to) {
    for (int i = 0; i < Fields.Count(); ++i) {
        const Cell& cell = from.Cells()[i];
        const bool holdsObject = !cell.IsNull && cell.Kind == CellKind::Object;
        SetObject(to.Cells()[i], holdsObject ? Ref<TSharedObject>(cell.Object) : nullptr);
        if (!holdsObject) to.Cells()[i] = cell;
    }
}

void RecordStorage::ReleaseObjects(Item& item) {
    for (auto* record = &item; record && ObjectCells != 0; record = record->Rollback) {
        for (auto* cell = record->Cells(); cell != record->Cells() + Fields.Count(); ++cell) {
            if (!cell->IsNull && cell->Kind == CellKind::Object) SetObject(*cell, nullptr);
        }
    }
}

void Renew(std::shared_ptr<RecordStorage>& storage) {
    const bool isFresh = storage->Fields.Count() == 0 && storage->Items.empty() && storage.use_count() == 1;
    if (!isFresh) storage = std::make_shared<RecordStorage>();
}
