#include "crypto/hash/HashAlgorithm.h"

std::span<const std::byte> THashAlgorithm::TransformFinalBlock(std::span<const std::byte> data) {
    HashCore(data);
    HashFinal(hash_.data());
    hashSize_ = HashSize();
    WipeStack();
    return Hash();
}

Bytes THashAlgorithm::ComputeHash(std::span<const std::byte> data) {
    auto digest = TransformFinalBlock(data);
    Bytes result(digest.begin(), digest.end());
    Initialize();
    return result;
}

void THashAlgorithm::ComputeHash(std::span<const std::byte> data, std::span<std::byte> digest) {
    std::ranges::copy(TransformFinalBlock(data), digest.begin());
    Initialize();
}
