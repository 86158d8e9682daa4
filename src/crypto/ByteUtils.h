#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "runtime/Bytes.h"

// 0 exactly when both hold the same bytes. Takes equally long wherever they differ: for MACs, tags and digests.
// Different lengths are never equal.
int ConstantTimeCompare(std::span<const std::byte> a, std::span<const std::byte> b);

// to[i] ^= from[i], for as many bytes as `from` has.
inline void XorBytes(std::byte* to, std::span<const std::byte> from) {
    std::size_t i = 0;
    for (; i + 8 <= from.size(); i += 8)
        StoreLE<std::uint64_t>(to + i, LoadLE<std::uint64_t>(to + i) ^ LoadLE<std::uint64_t>(&from[i]));
    for (; i < from.size(); ++i) to[i] ^= from[i];
}
