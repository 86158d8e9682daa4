#pragma once

#include <optional>
#include <string_view>

#include "runtime/DateTime.h"

// Reads what FormatDateTime has written by the pattern: "yyyymmdd", "d mmmm yyyy hh:nn am/pm". Nothing for any other text.
std::optional<ParsedDateTime> ReadByPattern(std::string_view text, std::string_view pattern, const FormatSettings& settings);
