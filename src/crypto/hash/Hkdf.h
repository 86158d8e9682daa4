#pragma once

#include <cstddef>
#include <span>

#include "crypto/Algorithms.h"
#include "runtime/Bytes.h"

// HKDF (RFC 5869), the key derivation of TLS 1.3: whatever secret there is becomes one key of the hash's length, and from that
// come as many others as are needed, each for its own `info`. An empty salt is one of zeros.
SecretBytes HkdfExtract(TQsHashAlgorithm hash, std::span<const std::byte> salt, std::span<const std::byte> secret);
// Up to 255 times the length of the hash; more raises seInvalidInputArgs.
SecretBytes HkdfExpand(TQsHashAlgorithm hash, std::span<const std::byte> key, std::span<const std::byte> info, std::size_t size);
