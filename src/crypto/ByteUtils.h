#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "runtime/Bytes.h"

// 0 exactly when both hold the same bytes. Takes equally long wherever they differ: for MACs, tags and digests.
// Different lengths are never equal.
int ConstantTimeCompare(std::span<const std::byte> a, std::span<const std::byte> b);

// All ones for 1, zero for 0, without a branch that tells which.
constexpr std::uint64_t MaskOf(std::uint64_t bit) {
    if (!std::is_constant_evaluated()) asm("" : "+r"(bit));  // keeps the compiler from making a branch of it after all
    return -bit;
}
// The same for what is so or not so; for numbers below 2^63.
inline std::uint64_t MaskIfLess(std::uint64_t a, std::uint64_t b) { return MaskOf((a - b) >> 63); }
inline std::uint64_t MaskIfEqual(std::uint64_t a, std::uint64_t b) { return MaskIfLess(a ^ b, 1); }

// to[i] ^= from[i], for as many bytes as `from` has.
inline void XorBytes(std::byte* to, std::span<const std::byte> from) {
    std::size_t i = 0;
    for (; i + 8 <= from.size(); i += 8)
        StoreLE<std::uint64_t>(to + i, LoadLE<std::uint64_t>(to + i) ^ LoadLE<std::uint64_t>(&from[i]));
    for (; i < from.size(); ++i) to[i] ^= from[i];
}

// Key material inside an object or a function: wiped with it, and so is the temporary value that it is made of.
template <class T> struct Secret : T {
    Secret() : T{} {}
    Secret(const T& value) : T(value) {}
    Secret(T&& value) : T(value) { Wipe(std::as_writable_bytes(std::span<T, 1>(&value, 1))); }
    Secret(const Secret&) = default;
    Secret& operator=(const Secret&) = default;
    Secret& operator=(const T& value) {
        T::operator=(value);
        return *this;
    }
    ~Secret() { Wipe(std::as_writable_bytes(std::span<T, 1>(static_cast<T*>(this), 1))); }
};

// Overwrites what earlier calls from the same place have left on the stack: the work of functions that are too busy to clean up
// after every step. Not to be inlined, nor the functions it cleans up after, or their frames would lie elsewhere.
template <std::size_t Size = 1024> [[gnu::noinline]] void WipeStack() {
    std::byte left[Size];
    Wipe(left);
}
