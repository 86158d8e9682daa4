#include "crypto/ByteUtils.h"

int ConstantTimeCompare(std::span<const std::byte> a, std::span<const std::byte> b) {
    if (a.size() != b.size()) return 1;
    // Volatile, so that no compiler turns the loop into one that leaves at the first difference.
    volatile unsigned char difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i) difference = difference | std::to_integer<unsigned char>(a[i] ^ b[i]);
    return difference;
}
