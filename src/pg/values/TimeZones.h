#pragma once

#include <optional>
#include <string_view>

// The offset behind a time zone's name or abbreviation, in seconds east of UTC; letter case does not count.
// For texts that people write: a name has one offset, whatever the date. For texts of the server there is FindOffset.
std::optional<int> FindTimeZone(std::string_view name);

// What the server takes an abbreviation for. It differs from the above: IST is the time of Israel.
std::optional<int> FindAbbreviation(std::string_view name);
