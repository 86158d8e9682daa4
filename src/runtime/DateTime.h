#pragma once

#include <compare>
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

// Broken-down time: what the parser gives and the formatter takes. Year 0 is 1 BC.
struct DateTimeFields {
    int Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0, Microsecond = 0;
    bool operator==(const DateTimeFields&) const = default;
};

// Days on ONE scale: day 1 is 0001-01-01, as in dtDate and in Python's toordinal(). Gregorian in both directions, for any year
// that the server has.
std::int32_t DayNumber(int year, int month, int day);                                      // the fields must be a real date
DateTimeFields DateOfDay(std::int32_t dayNumber);                                          // time fields 0
int DaysInMonth(int year, int month);                                                      // 0 when month is not 1 to 12
inline int DayOfWeek(std::int32_t dayNumber) { return ((dayNumber % 7) + 7) % 7; }         // 0 is Sunday
inline constexpr std::int32_t DayOf1899 = 693594, DayOf1970 = 719163, DayOf2000 = 730120;  // 1899-12-30, 1970-01-01, 2000-01-01

// The day count of C++ callers: days since 1899-12-30. Before it the fraction still counts forward: -1.25 is 1899-12-29 06:00.
struct DateTime {
    double Days = 0;
    auto operator<=>(const DateTime&) const = default;
};
// Milliseconds of the day, and the day number.
struct TTimeStamp {
    std::int32_t Time = 0, Date = DayOf1899;
};

// The records of dtSQLTimeStamp and dtSQLTimeStampOffset. Fractions is microseconds, everywhere.
struct TSQLTimeStamp {
    std::uint16_t Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0;
    std::uint32_t Fractions = 0;
    auto operator<=>(const TSQLTimeStamp&) const = default;
};
// East of UTC. The minutes take the sign of the hour; when the hour is 0 they have their own.
struct TSQLTimeStampOffset : TSQLTimeStamp {
    std::int16_t TimeZoneHour = 0, TimeZoneMinute = 0;
    auto operator<=>(const TSQLTimeStampOffset&) const = default;
};
static_assert(sizeof(TSQLTimeStamp) == 16 && sizeof(TSQLTimeStampOffset) == 20);  // byte casts copy them as they are
DateTimeFields FieldsOf(const TSQLTimeStamp& value);
DateTimeFields FullFieldsOf(const TSQLTimeStamp& value);     // without a date, a time on 1899-12-30: day 0 of the day counts
TSQLTimeStamp ToSQLTimeStamp(const DateTimeFields& fields);  // years 0 to 65535, else ERangeError
int ZoneMinutes(const TSQLTimeStampOffset& value);           // east of UTC
TSQLTimeStamp ToUtc(const TSQLTimeStampOffset& value);       // what comparison and sorting use

// Day counts carry milliseconds: microseconds / 1000 on the way in, x 1000 on the way out. Nothing else scales.
std::optional<DateTime> TryEncodeDateTime(const DateTimeFields& fields);  // years 1 to 9999, hours to 23
DateTime EncodeDateTime(const DateTimeFields& fields);                    // EConvertError "Invalid argument to date encode"
DateTimeFields DecodeDateTime(DateTime value);
DateTimeFields DecodeDateTimeExactly(DateTime value);  // to the microsecond, where the count can tell them apart
DateTimeFields FieldsOf(TTimeStamp value);
int MSecsOfDay(const DateTimeFields& fields);

// Two different splits. NaN and anything beyond the day range: EConvertError.
TTimeStamp SplitDateTime(DateTime value);    // ROUNDS to ms, halves away from zero; quotient truncated, remainder without sign
TTimeStamp SplitMSecs(double milliseconds);  // TRUNCATES a dtDateTime exchange value: day x 86400000 + ms
double JoinMSecs(TTimeStamp value);
DateTime TimeStampToDateTime(TTimeStamp value);       // a date below 1 or a time below 0: EConvertError
DateTime AddToDateTime(DateTime value, double days);  // keeps the forward-counting fraction: -1.25 + 0.5 is -1.75

// The clock on the wall, in place of localtime_r: the C library keeps a lock for it, which a forked child may inherit. So this
// happens under one of ours.
std::tm ToLocalTime(std::time_t instant);

int GetUtcOffsetSeconds();  // east positive; ONE value for the process, read on first use: the local offset
int GetUtcOffsetSecondsAt(const DateTimeFields& localTime);  // the offset on that date, summer time included: for naive values
inline int GetUtcOffsetMinutes() { return GetUtcOffsetSeconds() / 60; }
void SetUtcOffsetSeconds(int seconds);  // tests only

// Constant. A caller with a format of its own changes a local copy; nothing is process-wide and mutable.
struct FormatSettings {
    char DateSeparator = '-', TimeSeparator = ':', DecimalSeparator = '.';
    std::string_view ShortDateFormat = "yyyy-mm-dd", LongDateFormat = "d mmmm yyyy", ShortTimeFormat = "hh:mm",
                     LongTimeFormat = "hh:mm:ss";
    std::string_view TimeAMString = "AM", TimePMString = "PM";
    int TwoDigitYearCenturyWindow = 50;
};
inline constexpr FormatSettings DefaultFormatSettings{};  // names of months and days are English, in DateTime.cpp
std::string FormatDateTime(std::string_view pattern, const DateTimeFields& fields,
                           const FormatSettings& settings = DefaultFormatSettings);

// As a server reads it back, to the microsecond: 2024-02-29, 10:11:12.500000, 2024-02-29 10:11:12+02.
std::string SpellDateTime(const DateTimeFields& fields, bool hasDate, bool hasTime, std::optional<int> zoneSeconds = {});
std::string SpellZone(int seconds);  // east of UTC: +02, -03:30

struct ParsedDateTime {
    DateTimeFields Fields;
    bool HasDate = false, HasTime = false;
};
// A date, a time, or a date, blanks and a time; nothing may follow. Ranges are checked. Without a date the fields say 1899-12-30.
std::optional<ParsedDateTime> TryParseDateTime(std::string_view text, const FormatSettings& settings = DefaultFormatSettings);

// The two halves of TryParseDateTime, for the server's date styles and zones.
enum class DateOrder : std::uint8_t { MonthDayYear, DayMonthYear, YearMonthDay };
struct DateTimeSyntax {
    explicit DateTimeSyntax(const FormatSettings& settings = DefaultFormatSettings);  // order from the letters of ShortDateFormat

    DateOrder Order;
    char DateSeparator, TimeSeparator, DecimalSeparator;
    bool ServerStyle = false;  // exactly these separators: no AM/PM, no "four digits and - mean year first"
    int FirstYear;             // two-digit years fall into FirstYear .. FirstYear + 99; 1970 for server styles
    std::string_view TimeAMString, TimePMString;
    std::optional<int> (*ZoneByName)(std::string_view name) = nullptr;  // seconds east
};
// ScanDate and ScanTime take from the front of `text` what they read. On false, `text` stands where reading stopped and `out`
// keeps what was read. A middle part of a date that is no number raises EConvertError.
bool ScanDate(std::string_view& text, const DateTimeSyntax& syntax, DateTimeFields& out);
bool ScanTime(std::string_view& text, const DateTimeSyntax& syntax, DateTimeFields& out, std::optional<int>& zoneSeconds);
