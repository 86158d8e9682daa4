#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iosfwd>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

using Bytes = std::vector<std::byte>;

static_assert(std::endian::native == std::endian::little, "the wire and file formats are written for little-endian machines");

// The same memory seen differently; no copy.
inline std::span<const std::byte> AsBytes(std::string_view text) {
    return {reinterpret_cast<const std::byte*>(text.data()), text.size()};
}
inline std::string_view AsText(std::span<const std::byte> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
inline std::span<const std::uint8_t> AsNumbers(std::span<const std::byte> bytes) {
    return {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
}

inline Bytes ToBytes(std::span<const std::byte> bytes) { return {bytes.begin(), bytes.end()}; }

// Raises when the stream does not take them.
void WriteToStream(std::ostream& stream, std::string_view bytes);

// Integers, float and double at any address, in the order of the machine (little-endian).
template <class T>
requires std::is_arithmetic_v<T> T LoadLE(const void* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// The width is always written: StoreLE<std::int32_t>(p, n).
template <class T>
requires std::is_arithmetic_v<T>
void StoreLE(void* to, std::type_identity_t<T> value) { std::memcpy(to, &value, sizeof value); }

namespace detail {
template <std::size_t Size> struct UnsignedOfSize;
template <> struct UnsignedOfSize<1> { using Type = std::uint8_t; };
template <> struct UnsignedOfSize<2> { using Type = std::uint16_t; };
template <> struct UnsignedOfSize<4> { using Type = std::uint32_t; };
template <> struct UnsignedOfSize<8> { using Type = std::uint64_t; };

template <class T> T SwapBytes(T value) {
    using Word = typename UnsignedOfSize<sizeof(T)>::Type;
    auto word = std::bit_cast<Word>(value);
    if constexpr (sizeof(T) == 2) word = __builtin_bswap16(word);
    if constexpr (sizeof(T) == 4) word = __builtin_bswap32(word);
    if constexpr (sizeof(T) == 8) word = __builtin_bswap64(word);
    return std::bit_cast<T>(word);
}
}  // namespace detail

// LoadLE and StoreLE in network order (big-endian).
template <class T>
requires std::is_arithmetic_v<T> T LoadBE(const void* from) { return detail::SwapBytes(LoadLE<T>(from)); }
template <class T>
requires std::is_arithmetic_v<T>
void StoreBE(void* to, std::type_identity_t<T> value) { StoreLE<T>(to, detail::SwapBytes<T>(value)); }

// Bytes on their way out, or room to receive into. New room is not zeroed; Clear keeps it for the next message. One that was
// moved away is empty.
class ByteBuffer {
public:
    ByteBuffer() = default;
    ByteBuffer(ByteBuffer&& other) noexcept { Swap(other); }
    ByteBuffer& operator=(ByteBuffer&& other) noexcept {
        ByteBuffer taken(std::move(other));
        Swap(taken);
        return *this;
    }

    // Makes count more bytes, contents undefined. Earlier spans may move.
    std::span<std::byte> Extend(std::size_t count) {
        if (count > capacity_ - size_) Grow(count);
        std::span<std::byte> added(memory_.get() + size_, count);
        size_ += count;
        return added;
    }
    void Append(std::span<const std::byte> bytes) {
        if (!bytes.empty()) std::memcpy(Extend(bytes.size()).data(), bytes.data(), bytes.size());
    }
    void Append(std::string_view text) { Append(AsBytes(text)); }
    template <class T> void AppendBE(std::type_identity_t<T> value) { StoreBE<T>(Extend(sizeof(T)).data(), value); }
    template <class T> void AppendLE(std::type_identity_t<T> value) { StoreLE<T>(Extend(sizeof(T)).data(), value); }

    // Back to an earlier size, for instance when a writer fails.
    void Truncate(std::size_t size) { size_ = std::min(size, size_); }
    void Clear() { size_ = 0; }

    std::size_t Size() const { return size_; }
    bool IsEmpty() const { return size_ == 0; }
    // Also for patching a length word afterwards.
    std::span<std::byte> Data() { return {memory_.get(), size_}; }
    std::span<const std::byte> Data() const { return {memory_.get(), size_}; }

private:
    void Grow(std::size_t count);
    void Swap(ByteBuffer& other) {
        memory_.swap(other.memory_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
    }

    std::unique_ptr<std::byte[]> memory_;
    std::size_t size_ = 0;
    std::size_t capacity_ = 0;
};

// Overwrites memory that held a secret, in a way the compiler may not drop. A text is empty afterwards.
void Wipe(std::span<std::byte> memory);
void Wipe(std::string& text);

// std::allocator that wipes what it gives back.
template <class T> struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template <class U> WipingAllocator(const WipingAllocator<U>&) {}
    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, std::size_t count) {
        Wipe({reinterpret_cast<std::byte*>(memory), count * sizeof(T)});
        std::allocator<T>().deallocate(memory, count);
    }
    template <class U> bool operator==(const WipingAllocator<U>&) const { return true; }
};

// Keys and passwords: wiped on growth, on exceptions and at the end.
using SecretBytes = std::vector<std::byte, WipingAllocator<std::byte>>;

std::string BytesToHex(std::span<const std::byte> bytes, bool upper = false);
// Either case; stops at the first pair that is not hex. Returns the number of bytes written.
std::size_t DecodeHex(std::string_view hex, std::span<std::byte> to);
