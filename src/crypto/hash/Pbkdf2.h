#pragma once

#include <cstddef>
#include <span>

#include "crypto/Algorithms.h"
#include "runtime/Bytes.h"

// PBKDF2 (RFC 8018) with HMAC over the given hash: the key of `size` bytes that belongs to a password.
// With haSHA2_256 and 32 bytes it is also the salted password of SCRAM-SHA-256. A server may ask for hours of iterations: a
// TimeLimit and the signals of the thread end them, as they do any wait.
SecretBytes Pbkdf2(TQsHashAlgorithm hash, std::span<const std::byte> password, std::span<const std::byte> salt,
                   unsigned iterations, std::size_t size);
