#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "data/DataTypes.h"
#include "pg/values/CodecSettings.h"

// The text forms of dates and times. Days count from 2000-01-01, ticks are microseconds of the day.

struct ParsedTimeStamp {
    std::int32_t Days = 0;
    std::int64_t Ticks = 0;          // PgInfinity and PgMinusInfinity for "infinity"
    std::optional<int> ZoneSeconds;  // as written, east of UTC; the value is not shifted by it
};

// Reads what the server writes in a date style. With dsUnknown the text comes from a person: the format settings apply, AM and
// PM may follow, and "infinity" is a time stamp only.
// Raises EConvertError "Month is out of range" etc., or the error below.
ParsedTimeStamp ParseTimeStamp(std::string_view text, const CodecSettings& settings = {.DateStyle = TDateStyle::dsUnknown});
std::int32_t ParseDate(std::string_view text, const CodecSettings& settings = {.DateStyle = TDateStyle::dsUnknown});
ParsedTimeStamp ParseTime(std::string_view text, const CodecSettings& settings = {.DateStyle = TDateStyle::dsUnknown});

// "Invalid DATE string", "Invalid TIME string" or "Invalid TIMESTAMP string"
[[noreturn]] void RaiseInvalidTime(TDataType type);

// PgInfinity, PgMinusInfinity, or 0 for any other text.
std::int64_t ReadInfinity(std::string_view text);

// By a pattern of FormatDateTime, with the zone and " BC" behind it. Infinite values are "infinity" and "-infinity".
std::string FormatTimeStamp(std::int32_t days, std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern);
inline std::string FormatDate(std::int32_t days, std::string_view pattern) {
    return FormatTimeStamp(days, 0, std::nullopt, pattern);
}
inline std::string FormatTime(std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern) {
    return FormatTimeStamp(0, ticks, zoneSeconds, pattern);
}
