#pragma once

#include <cstddef>
#include <span>

#include "runtime/Bytes.h"

// The derivation of OpenSSH for the private keys it writes: PBKDF2 with bcrypt inside, and the bytes of all parts interleaved.
// No rounds, no password, no salt, or a key of none or more than 1024 bytes: seUnsupportedBCryptParameters.
SecretBytes BcryptPbkdf(std::span<const std::byte> password, std::span<const std::byte> salt, unsigned rounds, std::size_t size);
