#pragma once

#include <optional>
#include <string_view>

// The offset behind a time zone's name or abbreviation, in seconds east of UTC; letter case does not count.
// For the date styles of the server that write names. There is one offset a name, whatever the date.
std::optional<int> FindTimeZone(std::string_view name);
