/*
 * Ends a message and keeps its digest in the object; both forms of ComputeHash copy that out, then
 * start afresh.
 */
#include "crypto/hash/HashAlgorithm.h"

std::span<const std::byte> THashAlgorithm::TransformFinalBlock(std::span<const std::byte> data) {
    HashCore(data);
    HashFinal(hash_.data());
    // Kept apart, since a later SetHashSize must not change how much Hash() shows.
    hashSize_ = HashSize();
    WipeStack();
    return Hash();
}

Bytes THashAlgorithm::ComputeHash(std::span<const std::byte> data) {
    Bytes digest = ToBytes(TransformFinalBlock(data));
    Initialize();
    return digest;
}

void THashAlgorithm::ComputeHash(std::span<const std::byte> data, std::span<std::byte> digest) {
    std::ranges::copy(TransformFinalBlock(data), digest.begin());
    Initialize();
}
