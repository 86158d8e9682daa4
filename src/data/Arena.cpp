#include "data/Arena.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>
#include <utility>

// To the heap this is a block like any other, written and freed. A setting such as MADV_HUGEPAGE would stay with its memory, and
// what the program gives back to the system would fill again by itself. The first block is not from the heap: only once glibc has
// seen one of this size freed does it take them from there, and leave some memory at its end for the next result.
std::size_t PrepareHeap() {
    constexpr std::size_t size = 2 << 20;
    constexpr int collapse = 25;  // MADV_COLLAPSE, which not all headers know
    void* const block = std::malloc(4 * size);
    if (!block) return size;
    auto* const start = reinterpret_cast<char*>((reinterpret_cast<std::uintptr_t>(block) + size - 1) / size * size);
    unsigned char isThere = 0;
    mincore(start, 1, &isThere);
    if (!isThere) {
        *static_cast<volatile char*>(start) = 0;  // the system wants to find something there
        madvise(start, size, collapse);
    }
    std::free(block);
    return size;
}

// Stands in front of its memory: while a program's values are made, nothing else should come to lie between them in the heap.
struct Arena::Chunk {
    Chunk* Next;
    std::size_t Size;  // with this
};

namespace {

constexpr std::size_t FirstChunkSize = 4096;
constexpr std::size_t FullChunkSize = 2 << 20;  // the size of a huge page, and its alignment

// A large result is written once and read once. The faults of its small pages would take longer than both.
char* MapChunk(std::size_t size) {
    void* mapped = mmap(nullptr, size + FullChunkSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    auto* start = static_cast<char*>(mapped);
    const auto before = -reinterpret_cast<std::uintptr_t>(start) % FullChunkSize;
    if (before != 0) munmap(start, before);
    munmap(start + before + size, FullChunkSize - before);
    start += before;
    madvise(start, size, MADV_HUGEPAGE);
#ifdef MADV_POPULATE_WRITE
    madvise(start, size, MADV_POPULATE_WRITE);  // where there are no huge pages, all small ones at once
#endif
    return start;
}

thread_local Arena::Chunk** spare = nullptr;  // those of the thread's ReusedMemory

void* AllocateChunk(std::size_t size) {
    if (size == FullChunkSize && spare && *spare) return std::exchange(*spare, (*spare)->Next);
    if (size >= FullChunkSize) return MapChunk(size);
    void* memory = std::malloc(size);
    if (!memory) throw std::bad_alloc();
    return memory;
}

void FreeChunk(Arena::Chunk* chunk) {
    if (chunk->Size < FullChunkSize) {
        std::free(chunk);
    } else if (chunk->Size == FullChunkSize && spare) {
        chunk->Next = std::exchange(*spare, chunk);
    } else {
        munmap(chunk, chunk->Size);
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
    for (const Chunk* chunk = chunks_; chunk; chunk = chunk->Next) {
        const auto* start = reinterpret_cast<const char*>(chunk);
        if (!std::less<>()(memory, start) && std::less<>()(memory, start + chunk->Size)) return true;
    }
    return false;
}

void Arena::Reserve(std::size_t size) {
    if (size > static_cast<std::size_t>(end_ - next_)) AddChunk(size + sizeof(Chunk));
}

// Chunks grow with the result, so that neither a small one wastes memory nor a large one takes many steps.
void Arena::Grow(std::size_t size) {
    const auto grown = chunks_ ? std::min(chunks_->Size * 4, FullChunkSize) : FirstChunkSize;
    AddChunk(std::max(size + sizeof(Chunk), grown));
}

void Arena::AddChunk(std::size_t size) {
    constexpr std::size_t page = 64 << 10;  // no system has larger ones
    if (size > FullChunkSize) size = (size + page - 1) / page * page;
    chunks_ = new (AllocateChunk(size)) Chunk{chunks_, size};
    next_ = reinterpret_cast<char*>(chunks_ + 1);
    end_ = reinterpret_cast<char*>(chunks_) + size;
}

void Arena::Clear() {
    while (chunks_) FreeChunk(std::exchange(chunks_, chunks_->Next));
    next_ = end_ = nullptr;
}
