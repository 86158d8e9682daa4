#include "data/Arena.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>
#include <utility>

// Stands in front of its memory: while a program's values are made, nothing else should come to lie between them in the heap.
struct Arena::Chunk {
    Chunk* Next;
    std::size_t Size;  // with this
};

namespace {

constexpr std::size_t FirstChunkSize = 4096;
constexpr std::size_t FullChunkSize = 2 << 20;  // from here on the memory goes back to the system when it is free

thread_local Arena::Chunk** spare = nullptr;  // those of the thread's ReusedMemory

void* AllocateChunk(std::size_t size) {
    if (size == FullChunkSize && spare && *spare) return std::exchange(*spare, (*spare)->Next);
    // The faults of its pages, one by one, would take longer than writing and reading it once.
    constexpr int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE;
    void* memory = size < FullChunkSize ? std::malloc(size) : mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, -1, 0);
    if (!memory || memory == MAP_FAILED) throw std::bad_alloc();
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
    chunks_ = new (AllocateChunk(size)) Chunk{chunks_, size};
    next_ = reinterpret_cast<char*>(chunks_ + 1);
    end_ = reinterpret_cast<char*>(chunks_) + size;
}

void Arena::Clear() {
    while (chunks_) FreeChunk(std::exchange(chunks_, chunks_->Next));
    next_ = end_ = nullptr;
}
