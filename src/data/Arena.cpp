#include "data/Arena.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <new>

#include "runtime/Sync.h"

// glibc gives the end of the heap back to the system when it is larger than twice the largest mapped block that was ever freed.
// So each result of some megabytes would pay for its pages again, three times what reading it takes.
std::size_t PrepareHeap() {
    constexpr std::size_t size = 16 << 20, page = 4096;
#ifdef __GLIBC__
    static std::atomic<bool> isPrepared;
    if (!isPrepared.exchange(true)) {
        void* volatile mapped = std::malloc(size);  // volatile: a compiler may leave out a block that nobody uses
        std::free(mapped);
    }
    void* const volatile block = std::malloc(size);  // now at the end of the heap, where it stays when it is free
    if (!block) return size;
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + page - 1) / page * page;
    madvise(reinterpret_cast<void*>(start), size - page, MADV_HUGEPAGE);
    std::free(block);
#endif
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

// Full chunks of results that are gone, for the next ones.
class SpareChunks {
public:
    char* Take() {
        std::lock_guard lock(ProcessMutex<SpareChunks>());
        if (chunks_.empty()) return nullptr;
        char* memory = chunks_.back();
        chunks_.pop_back();
        return memory;
    }
    void Keep(char* memory) noexcept {
        std::lock_guard lock(ProcessMutex<SpareChunks>());
        if (reusers_ > 0 || chunks_.size() < KeptCount) {
            try {
                return chunks_.push_back(memory);
            } catch (const std::bad_alloc&) {
            }
        }
        munmap(memory, FullChunkSize);
    }

    void AddReusers(int count) {
        std::lock_guard lock(ProcessMutex<SpareChunks>());
        if ((reusers_ += count) > 0 || chunks_.size() <= KeptCount) return;
        for (; chunks_.size() > KeptCount; chunks_.pop_back()) munmap(chunks_.back(), FullChunkSize);
    }

private:
    static constexpr std::size_t KeptCount = 8;

    std::vector<char*> chunks_;
    int reusers_ = 0;
};

// Never destroyed: results may outlive every static object.
SpareChunks& Spare() {
    static std::atomic<SpareChunks*> chunks;
    return MakeOnce(chunks, [] { return std::make_unique<SpareChunks>(); });
}

char* AllocateChunk(std::size_t size) {
    if (size == FullChunkSize) {
        char* spare = Spare().Take();
        return spare ? spare : MapChunk();
    }
    auto* memory = static_cast<char*>(std::malloc(size));
    if (!memory) throw std::bad_alloc();
    return memory;
}

void FreeChunk(char* memory, std::size_t size) {
    if (size != FullChunkSize) {
        std::free(memory);
    } else {
        Spare().Keep(memory);
    }
}

}  // namespace

ReusedMemory::ReusedMemory() { Spare().AddReusers(1); }
ReusedMemory::~ReusedMemory() { Spare().AddReusers(-1); }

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
