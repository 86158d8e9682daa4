#include "data/Arena.h"

#include <sys/mman.h>
#ifdef __GLIBC__
#include <malloc.h>
#endif

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <new>

#include "runtime/Sync.h"

void ReturnFreedMemory() {
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}

namespace {

constexpr std::size_t FirstChunkSize = 4096;
constexpr std::size_t FullChunkSize = 2 << 20;

// A large result is written once and read once. To ask for its pages one by one would take longer than both.
char* MapChunk() {
    // Once a block of this size was freed, glibc keeps twice as much of its heap. The texts of the next result need no new pages.
    ::operator delete(::operator new(31 << 20, std::nothrow));
    void* memory = mmap(nullptr, FullChunkSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    return static_cast<char*>(memory);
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
        ReturnFreedMemory();  // the program has mostly freed its copy of a large result, too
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
