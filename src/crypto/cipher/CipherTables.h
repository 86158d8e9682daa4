#pragma once

#include <array>
#include <cstdint>

// Constants of the older ciphers.

// The fraction of pi in words of 32 bits: the initial state of Blowfish.
extern const std::array<std::uint32_t, 1042> PiFraction;

// The S-boxes of CAST-128.
extern const std::array<std::array<std::uint32_t, 256>, 8> CastBoxes;
