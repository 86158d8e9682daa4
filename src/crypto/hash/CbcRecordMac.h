#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "crypto/Algorithms.h"

// Judges a decrypted CBC record of TLS 1.0 to 1.2: content, MAC, padding and the byte that says how long the padding is.
// `header` is what the MAC covers in front of the content's length: sequence number, type and version, 11 bytes.
//
// Returns the size of the content, or nothing when MAC or padding are wrong. The time tells neither which of them it was nor
// how long the padding claimed to be: an attacker who could measure that would read the text byte by byte.
// For MD5, SHA-1, SHA-256 and SHA-384; others raise seInvalidHashAlgorithm.
std::optional<std::size_t> CheckCbcRecord(TQsHashAlgorithm hash, std::span<const std::byte> macKey,
                                          std::span<const std::byte> header, std::span<const std::byte> record);
