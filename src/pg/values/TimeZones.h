#pragma once

#include <optional>
#include <string_view>

// The offset behind a time zone's name or abbreviation, in seconds east of UTC; letter case does not count.
// For what people write: there is one offset a name, whatever the date. What the server writes FindOffset reads.
std::optional<int> FindTimeZone(std::string_view name);
