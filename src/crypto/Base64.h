#pragma once

#include <span>
#include <string>
#include <string_view>

#include "runtime/Bytes.h"

// Base64 of RFC 4648, standard alphabet.
namespace TBase64 {

// With padding, without line breaks.
std::string Encode(std::span<const std::byte> data);

// Never fails: characters outside the alphabet are skipped, the first "=" ends the text, padding may be missing.
Bytes Decode(std::string_view text);

}  // namespace TBase64
