#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "runtime/Bytes.h"

// How memory is read: Argon2d by what it holds, Argon2i in an order that tells nothing, Argon2id first so and then so.
enum class Argon2Type : std::uint8_t { Argon2d = 0, Argon2i = 1, Argon2id = 2 };

struct Argon2Parameters {
    Argon2Type Type = Argon2Type::Argon2id;
    std::uint32_t Passes = 3;
    std::uint32_t Memory = 65536;  // in KB, at least 8 for each lane and at most 2^21
    std::uint32_t Lanes = 1;
};

// Argon2 (RFC 9106, version 0x13), which makes guessing passwords expensive in memory too: the key of `size` bytes that
// belongs to a password. Parameters out of range raise seInvalidInputArgs.
SecretBytes Argon2(const Argon2Parameters& parameters, std::span<const std::byte> password, std::span<const std::byte> salt,
                   std::size_t size, std::span<const std::byte> secret = {}, std::span<const std::byte> associatedData = {});
