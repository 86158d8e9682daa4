#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "pg/values/CodecSettings.h"

// The text forms of dates and times. Days count from 2000-01-01, ticks are microseconds of the day.

struct ParsedTimeStamp {
    std::int32_t Days = 0;
    std::int64_t Ticks = 0;          // PgInfinity and PgMinusInfinity for "infinity"
    std::optional<int> ZoneSeconds;  // as written, east of UTC; the value is not shifted by it
};

// Reads what the server writes in a date style. With dsUnknown the text comes from a person: the format settings apply, AM and
// PM may follow, and "infinity" is a time stamp only.
// Raises EConvertError "Invalid DATE string", "Invalid TIME string", "Invalid TIMESTAMP string" or "Month is out of range" etc.
ParsedTimeStamp ParseTimeStamp(std::string_view text, TDateStyle style, TDateOrder order,
                               const std::string& timeZone = {});  // of the session, where the text has a zone by name
std::int32_t ParseDate(std::string_view text, TDateStyle style, TDateOrder order);     // PgDateInfinity, PgDateMinusInfinity
ParsedTimeStamp ParseTime(std::string_view text, TDateStyle style, TDateOrder order);  // Days is 0

// 1 for infinity, -1 for -infinity, 0 for any other text.
int ReadInfinity(std::string_view text);

// By a pattern of FormatDateTime, with the zone and " BC" behind it. Infinite values are "infinity" and "-infinity".
std::string FormatTimeStamp(std::int32_t days, std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern);
std::string FormatDate(std::int32_t days, std::string_view pattern);
std::string FormatTime(std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern);
