#pragma once

#include <algorithm>

#include "runtime/Bytes.h"

// Bytes that have arrived before somebody takes them. They lie in one piece, so that a reader can look for the end of a line or
// frame first. Whoever takes the last one frees the memory.
class ByteQueue {
public:
    bool IsEmpty() const { return Data().empty(); }
    std::span<const std::byte> Data() const { return bytes_.Data().subspan(start_); }

    void Drop(std::size_t count) {
        start_ += count;
        if (IsEmpty()) *this = {};
    }
    // Up to that many bytes, those that are there.
    std::size_t Take(std::span<std::byte> to) {
        const std::size_t count = std::min(to.size(), Data().size());
        std::copy_n(Data().begin(), count, to.begin());
        Drop(count);
        return count;
    }
    // Calls `read` with memory of that size, and returns what it returns: how much it has filled. It may raise.
    template <class F> std::size_t Receive(std::size_t room, F read) {
        if (const auto rest = Data(); start_ >= rest.size()) {  // to move them costs less than it did to take the others
            std::ranges::copy(rest, bytes_.Data().begin());
            bytes_.Truncate(rest.size());
            start_ = 0;
        }
        const std::size_t size = bytes_.Size();
        const std::span<std::byte> memory = bytes_.Extend(room);
        bytes_.Truncate(size);  // which keeps the memory
        const std::size_t count = read(memory);
        bytes_.Extend(count);
        return count;
    }

private:
    ByteBuffer bytes_;
    std::size_t start_ = 0;  // what comes before has been taken
};
