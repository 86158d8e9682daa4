#pragma once

#include <string>
#include <string_view>

#include "data/convert/ConvertInfo.h"

// GUIDs. The stored form is the text in braces, in the letters that it came with.

inline constexpr int GuidTextSize = 38;

// Takes a text with or without braces, or 16 bytes; anything else gives csInvalidGUIDValue.
TConvertStatus StoreGuid(TValueConvertInfo& info, std::string_view text);
TConvertStatus StoreGuidBytes(TValueConvertInfo& info, std::string_view bytes);

// The 16 bytes, in the order of the digits.
std::string GuidBytesOf(std::string_view text);
