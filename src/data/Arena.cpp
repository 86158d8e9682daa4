#include "data/Arena.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>
#include <utility>

// An ordinary block of memory, but for the size of its pages. glibc takes it from the end of the heap once it has seen one of
// that size freed: so the first call only prepares the next ones.
std::size_t PrepareHeap() {
    constexpr std::size_t size = 16 << 20, page = 4096;
    void* const volatile block = std::malloc(size);  // volatile: a compiler may leave out a block that nobody uses
    if (!block) return size;
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + page - 1) / page * page;
    madvise(reinterpret_cast<void*>(start), size - page, MADV_HUGEPAGE);
    std::free(block);
    return size / 2;
}

namespace {

constexpr std::size_t FirstChunkSize = 4096;
constexpr std::size_t FullChunkSize = 2 << 20;  // the size of a huge page, and its alignment

// A large result is written once and read once. The faults of its small pages would take longer than both.
char* MapChunk() {
    constexpr auto size = FullChunkSize;
    void* mapped = mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    auto* start = static_cast<char*>(mapped);
    const auto before = -reinterpret_cast<std::uintptr_t>(start) % size;
    if (before != 0) munmap(start, before);
    munmap(start + before + size, size - before);
    start += before;
    madvise(start, size, MADV_HUGEPAGE);
#ifdef MADV_POPULATE_WRITE
    madvise(start, size, MADV_POPULATE_WRITE);  // where there are no huge pages, all small ones at once
#endif
    return start;
}

thread_local ReusedMemory::Chunk** spare = nullptr;  // those of the thread's ReusedMemory

char* AllocateChunk(std::size_t size) {
    if (size == FullChunkSize) {
        if (!spare || !*spare) return MapChunk();
        return reinterpret_cast<char*>(std::exchange(*spare, (*spare)->Next));
    }
    auto* memory = static_cast<char*>(std::malloc(size));
    if (!memory) throw std::bad_alloc();
    return memory;
}

void FreeChunk(char* memory, std::size_t size) {
    if (size != FullChunkSize) {
        std::free(memory);
    } else if (spare) {
        *spare = new (memory) ReusedMemory::Chunk{*spare};
    } else {
        munmap(memory, FullChunkSize);
    }
}

}  // namespace

ReusedMemory::ReusedMemory() : outer_(std::exchange(spare, &chunks_)) {}
ReusedMemory::~ReusedMemory() {
    spare = outer_;
    while (chunks_) munmap(std::exchange(chunks_, chunks_->Next), FullChunkSize);
}

Arena::~Arena() { Clear(); }

std::string_view Arena::Copy(std::string_view text) {
    if (text.empty()) return {};
    char* memory = Allocate(text.size());
    std::memcpy(memory, text.data(), text.size());
    return {memory, text.size()};
}

bool Arena::Contains(const char* memory) const {
    return std::ranges::any_of(chunks_, [memory](const Chunk& chunk) {
        return !std::less<>()(memory, chunk.Memory) && std::less<>()(memory, chunk.Memory + chunk.Size);
    });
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
