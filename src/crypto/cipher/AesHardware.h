#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The round keys of AES in the byte order of its standard; those for decryption belong to the equivalent inverse cipher.
struct AesKeys {
    using RoundKeys = std::array<std::uint32_t, 60>;
    alignas(16) RoundKeys Encrypt;
    alignas(16) RoundKeys Decrypt;
    int Rounds;
};

// Powers of the hash key of GCM, the highest first.
using GHashPowers = std::array<std::array<std::uint64_t, 2>, 16>;

// Whether the processor has instructions for AES and GCM. Without them AES is slow, and its time tells something about the key to
// others on the same machine: then ChaCha20 is the better choice.
bool HasAesInstructions();

// AES and GHASH by these instructions. Only to be called where there are some.
// `count` is in blocks of 16 bytes; `data` is changed in place.
namespace AesHardware {

void EncryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count);
void DecryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count);
void EncryptChained(const AesKeys& keys, std::byte* previous, std::byte* data, std::size_t count);
// Counts in the last four bytes of `counter`, which itself stays unchanged.
void XorKeyStream(const AesKeys& keys, const std::byte* counter, std::byte* data, std::size_t count);

void InitGHash(const std::byte* hashKey, GHashPowers& powers);
void GHash(const GHashPowers& powers, std::byte* sum, const std::byte* data, std::size_t count);

}  // namespace AesHardware
