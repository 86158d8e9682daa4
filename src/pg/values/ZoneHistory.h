#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// In most date styles the server writes "CST" behind a time, which is one thing in China and another in America, and in Dublin
// the IST of 1916 is not that of today. What a name means follows from the time zone of the session and the time itself.
//
// Returns seconds east of UTC. The time is local, in seconds since 1970. Nothing when the time zone database of this machine does
// not tell, and for a time that came twice under one name.
std::optional<int> FindOffset(const std::string& timeZone, std::string_view abbreviation, std::int64_t localTime);

// What the clocks of a region such as Europe/Berlin are ahead of UTC at a local time; nothing for any other name. A time that
// came twice is the second one.
std::optional<int> FindRegionOffset(const std::string& region, std::int64_t localTime);
