#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "crypto/Algorithms.h"
#include "runtime/Bytes.h"

// What a key derived by Pkcs12Kdf is for, so that one password gives different ones.
enum class Pkcs12KeyPurpose : std::uint8_t { Encryption = 1, IV = 2, Mac = 3 };

// The derivation of PKCS #12 (RFC 7292, appendix B) for its MAC and its older ciphers. The password is UTF-8.
// None at all is not the same as an empty one.
SecretBytes Pkcs12Kdf(TQsHashAlgorithm hash, Pkcs12KeyPurpose purpose, std::optional<std::string_view> password,
                      std::span<const std::byte> salt, unsigned iterations, std::size_t size);
