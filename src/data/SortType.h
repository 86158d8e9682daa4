#pragma once

#include <cstdint>

// How texts are put in order.
enum class TSortType : std::uint8_t { stCaseSensitive, stCaseInsensitive, stBinary };
