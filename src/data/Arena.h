#pragma once

#include <cstddef>
#include <string_view>

// Memory that lives as long as the store: texts and rows. Only the owner of the connection's mutex allocates.
class Arena {
public:
    Arena() = default;
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;
    ~Arena();

    // Aligned to 8 bytes when size is a multiple of 8.
    char* Allocate(std::size_t size) {
        size = (size + 7) & ~std::size_t{7};
        if (size > static_cast<std::size_t>(end_ - next_)) Grow(size);
        char* memory = next_;
        next_ += size;
        return memory;
    }
    std::string_view Copy(std::string_view text);
    bool Contains(const char* memory) const;
    // Says how much is about to come, so that a small result gets one block of just that size.
    void Reserve(std::size_t size);
    void Clear();

    struct Chunk;

private:
    void Grow(std::size_t size);
    void AddChunk(std::size_t size);

    Chunk* chunks_ = nullptr;  // the newest one, which knows the others
    char* next_ = nullptr;
    char* end_ = nullptr;
};

// As long as such an object lives, results that its thread frees leave their memory to those that it reads. What is left at the
// end goes back to the system.
class ReusedMemory {
public:
    ReusedMemory();
    ~ReusedMemory();
    ReusedMemory(const ReusedMemory&) = delete;
    ReusedMemory& operator=(const ReusedMemory&) = delete;

private:
    Arena::Chunk* chunks_ = nullptr;
    Arena::Chunk** const outer_;
};
