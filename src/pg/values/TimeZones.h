#pragma once

#include <optional>
#include <string_view>

// The offset behind a time zone's name or abbreviation, in seconds east of UTC; letter case does not count.
// For texts that people write: a name has one offset, whatever the date. For texts of the server there is FindOffset.
std::optional<int> FindTimeZone(std::string_view name);

// The same name as the time zone database spells it; a name that is not known stays as it is.
std::string_view SpellTimeZone(std::string_view name);

// What the server takes an abbreviation for that the session's own zone does not have. It differs from the above: IST is the time
// of Israel.
std::optional<int> FindAbbreviation(std::string_view name);

// The region whose time an abbreviation is, on every date: CLT is that of Chile. Empty for those that are always the same.
std::string_view FindAbbreviationRegion(std::string_view name);
