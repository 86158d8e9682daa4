/*
 * Converts between calendar fields, day numbers in which 0001-01-01 is day 1, and DateTime, a
 * double of days from 1899-12-30 with the time as its fraction. DayNumber and DateOfDay carry the
 * calendar work, and the functions that split and join counts build on them. Formatting walks a
 * pattern and appends to one string. Parsing cuts what it has read off the front of a string_view
 * and leaves the ranges of the date and time fields to TryEncodeDateTime. The UTC offset of the
 * process is one atomic value, asked for on first use and then kept until it is set.
 */
#include "runtime/DateTime.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

constexpr int SecondsPerDay = 86400, MinutesPerDay = 1440;
constexpr std::int64_t MSecsPerDay = 86400000;

constexpr std::array<std::string_view, 12> MonthNames = {"January", "February", "March",     "April",   "May",      "June",
                                                         "July",    "August",   "September", "October", "November", "December"};
constexpr std::array<std::string_view, 7> DayNames = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                      "Thursday", "Friday", "Saturday"};
constexpr std::size_t ShortName = 3;  // letters

// The calendar repeats every 400 years. Counting starts so many of these eras before year 0 that no 32-bit day is negative.
constexpr std::uint32_t Eras = 14700, YearsPerEra = 400, DaysPerEra = 146097;
// The day before 0000-03-01, seen from there. Years start in March, so that the leap day is the last one.
constexpr std::uint32_t DayShift = Eras * DaysPerEra + 306;

}  // namespace

// Nothing is checked here, so callers bring a real date. January and February count as months 10
// and 11 of the March year before, which puts a leap day at the end of its year and out of the way
// of the month formula.
std::int32_t DayNumber(int year, int month, int day) {
    const bool endsYear = month < 3;
    const std::uint32_t marchYear = static_cast<std::uint32_t>(year) + Eras * YearsPerEra - endsYear;
    // Month 3 becomes 0; the -3 wraps in unsigned arithmetic and still comes out right. The term
    // (marchMonth * 153 + 2) / 5 below then gives the days before the month: 0 for March, 31 for
    // April, 61 for May, 306 for January.
    const std::uint32_t marchMonth = static_cast<std::uint32_t>(month) + (endsYear ? 9 : -3);
    const std::uint32_t leapDays = marchYear / 4 - marchYear / 100 + marchYear / 400;
    return static_cast<std::int32_t>(marchYear * 365 + leapDays + (marchMonth * 153 + 2) / 5 + static_cast<std::uint32_t>(day) -
                                     DayShift);
}

DateTimeFields DateOfDay(std::int32_t dayNumber) {
    // Quarters of a day make the years of a century, and the centuries of an era, equally long.
    const std::uint64_t quarters = (static_cast<std::uint64_t>(dayNumber + std::int64_t{DayShift}) - 1) * 4 + 3;
    // An era of 146097 days has four centuries, so an average century has 146097 quarter days.
    // That is why DaysPerEra divides quarters here.
    const auto century = static_cast<std::uint32_t>(quarters / DaysPerEra);
    // The | 3 moves to the last quarter of the day, as the + 3 did above, so that dividing by
    // 1461, the quarter days of an average year, changes the year at the right day.
    const auto centuryQuarters = static_cast<std::uint32_t>(quarters % DaysPerEra) | 3;
    const std::uint32_t yearOfCentury = centuryQuarters / 1461, dayOfYear = centuryQuarters % 1461 / 4;
    // The inverse of the month formula in DayNumber. Day number 1 has dayOfYear 306, so marchMonth
    // is 1532 / 153 = 10, which is January, and the day is 306 - 306 + 1 = 1. The year goes up by
    // one, since it began in March.
    const std::uint32_t marchMonth = (dayOfYear * 5 + 2) / 153;
    const bool endsYear = marchMonth >= 10;

    DateTimeFields date;
    date.Year = static_cast<int>(century * 100 + yearOfCentury + endsYear - Eras * YearsPerEra);
    date.Month = static_cast<int>(marchMonth) + (endsYear ? -9 : 3);
    date.Day = static_cast<int>(dayOfYear - (marchMonth * 153 + 2) / 5 + 1);
    return date;
}

int DaysInMonth(int year, int month) {
    // With 0 days no day fits, so TryEncodeDateTime refuses a wrong month by its check of the day.
    if (month < 1 || month > 12) return 0;
    if (month == 2) return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0) ? 29 : 28;
    return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

DateTimeFields FieldsOf(const TSQLTimeStamp& value) {
    return {value.Year, value.Month, value.Day, value.Hour, value.Minute, value.Second, static_cast<int>(value.Fractions)};
}

// Month 0 marks a value without a date. It gets the day from which DateTime counts, so the result
// is a full date that can be encoded.
DateTimeFields FullFieldsOf(const TSQLTimeStamp& value) {
    auto fields = FieldsOf(value);
    if (fields.Month == 0) {
        const auto day = DateOfDay(DayOf1899);
        fields.Year = day.Year;
        fields.Month = day.Month;
        fields.Day = day.Day;
    }
    return fields;
}

// Year alone goes through NarrowTo. The other fields are cast as they are, so they must be in
// range before.
TSQLTimeStamp ToSQLTimeStamp(const DateTimeFields& fields) {
    const auto word = [](int field) { return static_cast<std::uint16_t>(field); };
    return {NarrowTo<std::uint16_t>(fields.Year),
            word(fields.Month),
            word(fields.Day),
            word(fields.Hour),
            word(fields.Minute),
            word(fields.Second),
            static_cast<std::uint32_t>(fields.Microsecond)};
}

// The hour carries the sign and the minute follows it: -3 with 30 gives -210, and 5 with 30 gives
// 330. At hour 0 the minute counts as it stands.
int ZoneMinutes(const TSQLTimeStampOffset& value) {
    return value.TimeZoneHour * 60 + (value.TimeZoneHour < 0 ? -value.TimeZoneMinute : value.TimeZoneMinute);
}

TSQLTimeStamp ToUtc(const TSQLTimeStampOffset& value) {
    const int zone = ZoneMinutes(value);
    if (zone == 0 || value.Month == 0) return value;  // without a date there is nothing to move

    int minutes = value.Hour * 60 + value.Minute - zone;
    std::int32_t day = DayNumber(value.Year, value.Month, value.Day) + minutes / MinutesPerDay;
    minutes %= MinutesPerDay;
    // Division and remainder round toward zero, so a time before midnight is still negative here.
    // 01:00 in a zone of +02:00 gives -60, which becomes 23:00 of the day before.
    if (minutes < 0) {
        --day;
        minutes += MinutesPerDay;
    }
    DateTimeFields utc = DateOfDay(day);
    utc.Hour = minutes / 60;
    utc.Minute = minutes % 60;
    utc.Second = value.Second;
    utc.Microsecond = static_cast<int>(value.Fractions);
    return ToSQLTimeStamp(utc);
}

// Day counts

namespace {

// Before 1899-12-30 the whole days are negative while the time still counts forward.
DateTime JoinDays(double days, double timeOfDay) { return {days < 0 ? days - timeOfDay : days + timeOfDay}; }

bool IsBetween(int value, int low, int high) { return value >= low && value <= high; }

// Whole milliseconds of a count whose day number has 32 bits. Refuses NaN too.
std::int64_t CheckedMSecs(double milliseconds) {
    constexpr double limit = static_cast<double>(std::numeric_limits<std::int32_t>::max() - DayOf1899) * MSecsPerDay;
    // Written as a negated <=, since a comparison with NaN is false. The limit also keeps the cast
    // below defined and the day number within 32 bits.
    if (!(std::fabs(milliseconds) <= limit)) throw EConvertError("Date and time value is out of range");
    return static_cast<std::int64_t>(milliseconds);
}

}  // namespace

// Years 1 to 9999 are accepted. Microseconds are checked, but MSecsOfDay drops what is below a
// millisecond. 06:00 on 1899-12-29 becomes -1.25: one whole day back, then a quarter of a day
// forward in time.
std::optional<DateTime> TryEncodeDateTime(const DateTimeFields& fields) {
    const bool valid = IsBetween(fields.Year, 1, 9999) && IsBetween(fields.Day, 1, DaysInMonth(fields.Year, fields.Month)) &&
                       IsBetween(fields.Hour, 0, 23) && IsBetween(fields.Minute, 0, 59) && IsBetween(fields.Second, 0, 59) &&
                       IsBetween(fields.Microsecond, 0, 999999);
    if (!valid) return std::nullopt;
    return JoinDays(DayNumber(fields.Year, fields.Month, fields.Day) - DayOf1899, MSecsOfDay(fields) / double{MSecsPerDay});
}

DateTime EncodeDateTime(const DateTimeFields& fields) {
    if (const auto value = TryEncodeDateTime(fields)) return *value;
    throw EConvertError("Invalid argument to date encode");
}

DateTimeFields DecodeDateTime(DateTime value) { return FieldsOf(SplitDateTime(value)); }

DateTimeFields DecodeDateTimeExactly(DateTime value) {
    // Most counts were made of milliseconds. Those of far years are less exact than that seems.
    const TTimeStamp rounded = SplitDateTime(value);
    // An exact comparison is right here: if the rounded parts join to the very same double, the
    // count was one of milliseconds, and finer digits would be noise from the division.
    if (JoinDays(rounded.Date - DayOf1899, rounded.Time / double{MSecsPerDay}) == value) return FieldsOf(rounded);

    constexpr std::int64_t ticksPerDay = MSecsPerDay * 1000;
    // SplitDateTime has already thrown for NaN and for counts out of range, so the casts below
    // fit.
    const double day = std::trunc(value.Days);
    const std::int64_t ticks = std::llrint(std::fabs(value.Days - day) * double{ticksPerDay});
    // Rounding to microseconds can reach a full day. That is written as 00:00 of the next day,
    // because an hour of 24 is no valid field.
    const bool isDayEnd = ticks == ticksPerDay;
    const auto msecs = isDayEnd ? 0 : static_cast<std::int32_t>(ticks / 1000);
    auto fields = FieldsOf(TTimeStamp{msecs, static_cast<std::int32_t>(day) + DayOf1899 + isDayEnd});
    fields.Microsecond += static_cast<int>(ticks % 1000);
    return fields;
}

DateTimeFields FieldsOf(TTimeStamp value) {
    DateTimeFields fields = DateOfDay(value.Date);
    const int seconds = value.Time / 1000;
    fields.Hour = seconds / 3600;
    fields.Minute = seconds / 60 % 60;
    fields.Second = seconds % 60;
    fields.Microsecond = value.Time % 1000 * 1000;
    return fields;
}

// Cuts, never rounds up: 23:59:59.999999 gives 86399999, so a valid time stays below a whole day.
int MSecsOfDay(const DateTimeFields& fields) {
    return ((fields.Hour * 60 + fields.Minute) * 60 + fields.Second) * 1000 + fields.Microsecond / 1000;
}

TTimeStamp SplitDateTime(DateTime value) {
    const std::int64_t total = CheckedMSecs(std::round(value.Days * MSecsPerDay));
    // Division toward zero fits the way DateTime counts. -1.25 days give day -1 and, after abs,
    // 06:00. -0.25 and 0.25 both mean 06:00 on 1899-12-30.
    return {static_cast<std::int32_t>(std::abs(total % MSecsPerDay)), static_cast<std::int32_t>(DayOf1899 + total / MSecsPerDay)};
}

// Counts from day number 0, without the shift by DayOf1899, and cuts fractions of a millisecond.
// 86400005 gives day 1 and 5 milliseconds. A negative count gives parts that TimeStampToDateTime
// refuses. JoinMSecs is the way back.
TTimeStamp SplitMSecs(double milliseconds) {
    const std::int64_t total = CheckedMSecs(milliseconds);
    return {static_cast<std::int32_t>(total % MSecsPerDay), static_cast<std::int32_t>(total / MSecsPerDay)};
}

double JoinMSecs(TTimeStamp value) { return static_cast<double>(value.Date * MSecsPerDay + value.Time); }

DateTime TimeStampToDateTime(TTimeStamp value) {
    if (value.Date < 1 || value.Time < 0) {
        throw EConvertError("'" + std::to_string(value.Date) + "." + std::to_string(value.Time) + "' is not a valid timestamp");
    }
    return JoinDays(value.Date - DayOf1899, value.Time / double{MSecsPerDay});
}

DateTime AddToDateTime(DateTime value, double days) {
    double whole = std::trunc(value.Days) + std::trunc(days);
    double timeOfDay = std::fabs(value.Days - std::trunc(value.Days)) + (days - std::trunc(days));
    const double carry = std::floor(timeOfDay);
    whole += carry;
    timeOfDay -= carry;
    return JoinDays(whole, timeOfDay);
}

// Local time

namespace {

int OffsetOfInstant(std::time_t utc) { return static_cast<int>(ToLocalTime(utc).tm_gmtoff); }

constexpr int notAsked = std::numeric_limits<int>::min();
// Set at compile time, so a static object that asks for the offset during start-up finds the
// marker, whatever the order of initialization.
constinit std::atomic<int> processOffset = notAsked;
[[maybe_unused]] const int offsetAtStart = GetUtcOffsetSeconds();  // unless a static object needs it before

}  // namespace

std::tm ToLocalTime(std::time_t instant) {
    std::tm local{};
    const std::lock_guard lock(ProcessMutex<std::tm>());
    localtime_r(&instant, &local);
    return local;
}

int GetUtcOffsetSeconds() {
    if (int offset = notAsked; processOffset == notAsked) {
        // The exchange succeeds only while the marker still stands, so an offset that another
        // thread has set in the meantime is not overwritten.
        processOffset.compare_exchange_strong(offset, OffsetOfInstant(std::time(nullptr)));
    }
    return processOffset;
}

void SetUtcOffsetSeconds(int seconds) { processOffset = seconds; }

int GetUtcOffsetSecondsAt(const DateTimeFields& localTime) {
    // The local time is counted as if it were UTC. Taking off the right offset turns it into the
    // true instant.
    const std::int64_t days = DayNumber(localTime.Year, localTime.Month, localTime.Day) - std::int64_t{DayOf1970};
    const std::time_t local = days * SecondsPerDay + (localTime.Hour * 60 + localTime.Minute) * 60 + localTime.Second;
    // Clocks change at most once in these two days. A time that comes twice is the first one, and a time that the clock
    // skips is read as if it had not been changed yet: the rules of Python's datetime.
    const int before = OffsetOfInstant(local - SecondsPerDay), after = OffsetOfInstant(local + SecondsPerDay);
    // An offset is right if it also holds at the instant it leads to. Take clocks going from +1 to
    // +2 hours at 02:00: for 02:30, offset +1 leads to an instant that has +2, and +2 to one that
    // has +1. Neither fits, so the last line falls back to the one before the change.
    if (before == after || OffsetOfInstant(local - before) == before) return before;
    return OffsetOfInstant(local - after) == after ? after : before;
}

// Formatting

namespace {

// "AM/PM", "A/P" or "AMPM" at the start of a pattern: how many characters, else 0.
std::size_t HalfDayToken(std::string_view pattern) {
    // WriteA tells these tokens apart by their lengths 5, 3 and 4, so a further token needs a
    // length of its own.
    for (std::string_view token : {"am/pm", "a/p", "ampm"}) {
        if (StartsWithNoCase(pattern, token)) return token.size();
    }
    return 0;
}

// Whether an hour is followed by its AM/PM before the next hour comes.
bool HalfDayFollows(std::string_view pattern) {
    char quote = 0;
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        const char c = LowerAscii(pattern[i]);
        if (quote) {
            if (c == quote) quote = 0;
        } else if (c == '"' || c == '\'') {
            quote = c;
        } else if (c == 'a' || c == 'h') {
            // At an h no token matches, so the answer is false there. An a that starts no token,
            // as in "aaa", ends the search as well.
            return HalfDayToken(pattern.substr(i)) != 0;
        }
    }
    return false;
}

// Appends to a string owned by the caller and keeps references to the fields and settings, so it
// must not outlive them. Write splits the pattern into runs of one letter, WriteRun and WriteA
// turn them into text, and formats taken from the settings come back into Write with nested set.
class PatternWriter {
public:
    PatternWriter(const DateTimeFields& fields, const FormatSettings& settings, std::string& out)
        : fields_(fields), settings_(settings), out_(out) {}

    void Write(std::string_view pattern, bool nested = false);

private:
    void WriteRun(char letter, int count, bool afterHour, bool halfDays, bool nested);
    std::size_t WriteA(std::string_view pattern, bool& halfDays);
    void WriteDateAndTime(bool nested);
    void WriteNested(std::string_view pattern, bool nested) {
        // A format in the settings may itself name another format, even itself. Such a reference
        // writes nothing on the second level, which ends the recursion.
        if (!nested) Write(pattern, true);
    }
    void WriteNumber(int value, int width) {
        const std::string digits = std::to_string(value);
        if (digits.size() < static_cast<std::size_t>(width)) out_.append(width - digits.size(), '0');
        out_ += digits;
    }
    void WriteMark(char mark) {
        if (mark) out_ += mark;
    }
    void WriteMonthName(std::size_t length) {
        if (IsBetween(fields_.Month, 1, 12)) out_ += MonthNames[fields_.Month - 1].substr(0, length);
    }
    void WriteDayName(std::size_t length) {
        out_ += DayNames[DayOfWeek(DayNumber(fields_.Year, fields_.Month, fields_.Day))].substr(0, length);
    }
    int Year() const {  // year 0 is 1 BC; without a date it stays 0
        return fields_.Year > 0 || fields_.Month == 0 ? fields_.Year : 1 - fields_.Year;
    }

    const DateTimeFields& fields_;
    const FormatSettings& settings_;
    std::string& out_;
};

void PatternWriter::Write(std::string_view pattern, bool nested) {
    // Letters outside quotes set this; separators and quoted text leave it alone. So mm means
    // minutes in "hh:mm" and the month in "yyyy-mm".
    char lastLetter = 0;
    bool halfDays = false;
    while (!pattern.empty()) {
        const char c = LowerAscii(pattern.front());
        std::size_t count = 1;
        if (c == '"' || c == '\'') {
            // Without a closing quote find gives npos and the rest of the pattern is taken. The
            // min below then keeps the length within the pattern: for 'of without its end, 4
            // becomes 3.
            const std::string_view quoted = pattern.substr(1, pattern.find(c, 1) - 1);
            out_ += quoted;
            count = std::min(quoted.size() + 2, pattern.size());
        } else if (c == '/') {
            WriteMark(settings_.DateSeparator);
        } else if (c == ':') {
            WriteMark(settings_.TimeSeparator);
        } else if (c < 'a' || c > 'z') {
            out_ += c;
        } else if (c == 'a') {
            count = WriteA(pattern, halfDays);
            lastLetter = c;
        } else if (std::string_view("cdhmnstyz").find(c) == std::string_view::npos) {
            out_ += pattern.front();
            lastLetter = c;
        } else {
            while (count < pattern.size() && LowerAscii(pattern[count]) == c) ++count;
            // Looks ahead, since the hour is written before its marker is reached. Once true it
            // holds for the rest of this pattern.
            if (c == 'h') halfDays = halfDays || HalfDayFollows(pattern.substr(count));
            // WriteRun sees at most 6 letters, which the z case needs, as it has six digits to cut
            // from. The whole run is still consumed.
            WriteRun(c, static_cast<int>(std::min<std::size_t>(count, 6)), lastLetter == 'h', halfDays, nested);
            lastLetter = c;
        }
        pattern.remove_prefix(count);
    }
}

void PatternWriter::WriteRun(char letter, int count, bool afterHour, bool halfDays, bool nested) {
    switch (letter) {
        case 'c':
            return WriteDateAndTime(nested);
        case 'd':
            if (count <= 2) return WriteNumber(fields_.Day, count);
            if (count <= 4) return WriteDayName(count == 3 ? ShortName : std::string_view::npos);
            return WriteNested(count == 5 ? settings_.ShortDateFormat : settings_.LongDateFormat, nested);
        case 'h':
            // Maps 0 and 12 to 12, and 13 to 24 % 12 + 1 = 1.
            return WriteNumber(halfDays ? (fields_.Hour + 11) % 12 + 1 : fields_.Hour, std::min(count, 2));
        case 'm':
            if (afterHour) return WriteNumber(fields_.Minute, std::min(count, 2));
            if (count <= 2) return WriteNumber(fields_.Month, count);
            return WriteMonthName(count == 3 ? ShortName : std::string_view::npos);
        case 'n':
            return WriteNumber(fields_.Minute, std::min(count, 2));
        case 's':
            return WriteNumber(fields_.Second, std::min(count, 2));
        case 't':
            return WriteNested(count == 1 ? settings_.ShortTimeFormat : settings_.LongTimeFormat, nested);
        case 'y':
            return count <= 2 ? WriteNumber(Year() % 100, 2) : WriteNumber(Year(), 4);
        case 'z': {
            const std::size_t start = out_.size();
            WriteNumber(fields_.Microsecond, 6);
            // Cuts the six digits to the length of the run without rounding: 45000 microseconds
            // are "045000", and zzz leaves "045".
            out_.resize(start + count);
        }
    }
}

// Returns how many characters of the pattern were used. "AM/PM" and "A/P" are copied from the
// pattern and so keep its case, while "AMPM" takes the strings of the settings. Setting halfDays
// makes later hours count to 12 as well.
std::size_t PatternWriter::WriteA(std::string_view pattern, bool& halfDays) {
    const bool afternoon = fields_.Hour >= 12;
    if (const std::size_t length = HalfDayToken(pattern)) {
        halfDays = true;
        if (length == 5) out_ += pattern.substr(afternoon ? 3 : 0, 2);
        if (length == 4) out_ += afternoon ? settings_.TimePMString : settings_.TimeAMString;
        if (length == 3) out_ += pattern[afternoon ? 2 : 0];
        return length;
    }
    if (StartsWithNoCase(pattern, "aaaa")) return WriteDayName(std::string_view::npos), 4;
    if (StartsWithNoCase(pattern, "aaa")) return WriteDayName(ShortName), 3;
    out_ += pattern.front();
    return 1;
}

void PatternWriter::WriteDateAndTime(bool nested) {
    if (nested) return;
    Write(settings_.ShortDateFormat, true);
    // Exactly at midnight the date stands alone.
    if (fields_.Hour || fields_.Minute || fields_.Second || fields_.Microsecond) {
        out_ += ' ';
        Write(settings_.LongTimeFormat, true);
    }
    if (Year() != fields_.Year) out_ += " BC";
}

}  // namespace

std::string FormatDateTime(std::string_view pattern, const DateTimeFields& fields, const FormatSettings& settings) {
    std::string text;
    PatternWriter(fields, settings, text).Write(pattern.empty() ? "c" : pattern);
    return text;
}

// The spelling does not depend on any settings: 45000 microseconds and a zone of 19800 give
// "2024-03-05 07:08:09.045000+05:30". Year 0 is written as 0001 with " BC" at the very end, and a
// zone appears only together with a time.
std::string SpellDateTime(const DateTimeFields& fields, bool hasDate, bool hasTime, std::optional<int> zoneSeconds) {
    std::string text;
    const auto add = [&text](int number, std::size_t width, const char* mark) {
        const std::string digits = std::to_string(number);
        // The min keeps the unsigned subtraction from wrapping when a number is wider than its
        // field, such as a year of five digits.
        text.append(width - std::min(width, digits.size()), '0').append(digits).append(mark);
    };
    const bool isBC = hasDate && fields.Year < 1;
    if (hasDate) {
        add(isBC ? 1 - fields.Year : fields.Year, 4, "-");
        add(fields.Month, 2, "-");
        add(fields.Day, 2, hasTime ? " " : "");
    }
    if (hasTime) {
        add(fields.Hour, 2, ":");
        add(fields.Minute, 2, ":");
        add(fields.Second, 2, fields.Microsecond != 0 ? "." : "");
        if (fields.Microsecond != 0) add(fields.Microsecond, 6, "");
        if (zoneSeconds) text += SpellZone(*zoneSeconds);
    }
    return isBC ? text + " BC" : text;
}

std::string SpellZone(int seconds) {
    // Adding 100 and dropping the first digit pads values from 0 to 99: 5 becomes "105" and then
    // "05".
    const auto twoDigits = [](int value) { return std::to_string(100 + value).substr(1); };
    const int size = std::abs(seconds);
    std::string text = (seconds < 0 ? "-" : "+") + twoDigits(size / 3600);
    if (size % 3600 != 0) text += ":" + twoDigits(size / 60 % 60);
    if (size % 60 != 0) text += ":" + twoDigits(size % 60);
    return text;
}

// Parsing

namespace {

int CurrentYear() {
    const std::int64_t local = std::time(nullptr) + GetUtcOffsetSeconds();
    return DateOfDay(static_cast<std::int32_t>(DayOf1970 + local / SecondsPerDay)).Year;
}

// The first of these letters decides, so "dd.mm.yyyy" puts the day first.
DateOrder OrderOf(std::string_view shortDateFormat) {
    for (char c : shortDateFormat) {
        switch (LowerAscii(c)) {
            case 'd':
                return DateOrder::DayMonthYear;
            case 'y':
            case 'e':
                return DateOrder::YearMonthDay;
            case 'm':
                return DateOrder::MonthDayYear;
        }
    }
    return DateOrder::MonthDayYear;
}

std::size_t CountDigits(std::string_view text) {
    return static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
}

void SkipBlanks(std::string_view& text) { text.remove_prefix(std::min(text.find_first_not_of(' '), text.size())); }

// Takes the mark that follows, blanks before it included; leaves the text alone when another character comes.
bool TakeMark(std::string_view& text, char mark) {
    std::string_view rest = text;
    SkipBlanks(rest);
    if (!mark || !rest.starts_with(mark)) return false;
    text = rest.substr(1);
    return true;
}

// Numbers too large for any field stay too large.
int TakeDigits(std::string_view& text, std::size_t count) {
    std::int64_t value = 0;
    // The caller has counted the digits, so no other character comes here. The cap is applied at
    // each step and keeps the result within an int.
    for (char c : text.substr(0, count)) value = std::min<std::int64_t>(value * 10 + (c - '0'), 999999999);
    text.remove_prefix(count);
    return static_cast<int>(value);
}

// Blanks and a number of any length; false when no digit comes.
bool TakeNumber(std::string_view& text, int& value) {
    SkipBlanks(text);
    const std::size_t digits = CountDigits(text);
    if (digits == 0) return false;
    value = TakeDigits(text, digits);
    return true;
}

int NumberOfPart(std::string_view part) {
    if (part.empty() || CountDigits(part) != part.size()) RaiseInvalid(part, "is an invalid integer");
    return TakeDigits(part, part.size());
}

// One or two characters are a number; longer parts must be an English short name in either case,
// so "3" and "mar" both give 3. Others, "April" among them, give 0, a month that TryEncodeDateTime
// refuses.
int MonthOfPart(std::string_view part) {
    if (part.size() < ShortName) return NumberOfPart(part);
    for (std::size_t i = 0; i < MonthNames.size(); ++i) {
        if (EqualsNoCase(part, MonthNames[i].substr(0, ShortName))) return static_cast<int>(i) + 1;
    }
    return 0;
}

// Hour, minutes, seconds and fraction; it may end after any complete part.
bool ScanTimeParts(std::string_view& text, const DateTimeSyntax& syntax, DateTimeFields& out) {
    // Cleared first, because the scan may stop early: "7" is 07:00:00. After a separator a number
    // must follow, so "7:" fails.
    out.Hour = out.Minute = out.Second = out.Microsecond = 0;
    if (!TakeNumber(text, out.Hour)) return false;
    if (!TakeMark(text, syntax.TimeSeparator)) return true;
    if (!TakeNumber(text, out.Minute)) return false;
    if (!TakeMark(text, syntax.TimeSeparator)) return true;
    if (!TakeNumber(text, out.Second)) return false;

    if (text.empty() || (text.front() != syntax.DecimalSeparator && text.front() != '.')) return true;
    text.remove_prefix(1);
    const std::size_t digits = CountDigits(text);
    if (digits == 0) return false;
    // Reads exactly six places, filling with zeros and dropping further digits: ".5" gives 500000
    // and ".1234567" gives 123456.
    for (std::size_t i = 0; i < 6; ++i) out.Microsecond = out.Microsecond * 10 + (i < digits ? text[i] - '0' : 0);
    text.remove_prefix(digits);
    return true;
}

// "+05", "+05:30", "+0530" as servers write zones without a name, or a name that the caller knows.
bool ScanZone(std::string_view& text, const DateTimeSyntax& syntax, std::optional<int>& zoneSeconds) {
    SkipBlanks(text);
    if (text.empty()) return true;
    const char sign = text.front();
    if (sign != '+' && sign != '-') {
        const std::string_view name = text.substr(0, text.find(' '));
        if (syntax.ZoneByName) zoneSeconds = syntax.ZoneByName(name);
        // An unknown name stays in the text and is no error here. TryParseDateTime refuses
        // whatever is left over.
        if (zoneSeconds) text.remove_prefix(name.size());
        return true;
    }
    text.remove_prefix(1);
    DateTimeFields zone;
    // Four digits without a mark are split two and two; ScanTimeParts would read "0530" as hour
    // 530.
    if (CountDigits(text) == 4) {
        zone.Hour = TakeDigits(text, 2);
        zone.Minute = TakeDigits(text, 2);
    } else if (!ScanTimeParts(text, syntax, zone)) {
        return false;
    }
    if (zone.Hour > 15 || zone.Minute > 59 || zone.Second > 59) return false;  // no server goes further
    const int seconds = (zone.Hour * 60 + zone.Minute) * 60 + zone.Second;
    zoneSeconds = sign == '-' ? -seconds : seconds;
    return true;
}

// An AM or PM marker, as the hours it adds. A marker that was found before stays.
void ScanHalfDay(std::string_view& text, const DateTimeSyntax& syntax, std::optional<int>& halfDay) {
    if (halfDay || syntax.ServerStyle) return;
    std::string_view rest = text;
    SkipBlanks(rest);
    for (auto [marker, hours] : {std::pair{syntax.TimeAMString, 0}, {"AM", 0}, {syntax.TimePMString, 12}, {"PM", 12}}) {
        // Every text starts with an empty marker, so an unset string would otherwise match at
        // once.
        if (marker.empty() || !StartsWithNoCase(rest, marker)) continue;
        text = rest.substr(marker.size());
        halfDay = hours;
        return;
    }
}

}  // namespace

DateTimeSyntax::DateTimeSyntax(const FormatSettings& settings)
    : Order(OrderOf(settings.ShortDateFormat)),
      DateSeparator(settings.DateSeparator),
      TimeSeparator(settings.TimeSeparator),
      DecimalSeparator(settings.DecimalSeparator),
      TimeAMString(settings.TimeAMString),
      TimePMString(settings.TimePMString) {
    // A window of 0 means the current century.
    const int year = CurrentYear(), window = settings.TwoDigitYearCenturyWindow;
    // Two-digit years fall into the hundred years from here on. In 2024 a window of 50 gives 1974,
    // and 0 gives 2000.
    FirstYear = window ? year - window : year - year % 100;
}

// On false the text may already be partly consumed, so a caller that wants to try something else
// keeps a copy.
bool ScanDate(std::string_view& text, const DateTimeSyntax& syntax, DateTimeFields& out) {
    char separator = syntax.DateSeparator;
    DateOrder order = syntax.Order;

    int first = 0, last = 0;
    SkipBlanks(text);
    const std::size_t firstDigits = CountDigits(text);
    if (!TakeNumber(text, first)) return false;
    // Four digits and a hyphen are read as year, month, day, whatever order and separator the
    // settings name.
    if (!syntax.ServerStyle && firstDigits == 4 && text.starts_with('-')) {
        separator = '-';
        order = DateOrder::YearMonthDay;
    }
    if (!TakeMark(text, separator)) return false;
    const std::size_t middleEnd = text.find(separator);
    if (middleEnd == std::string_view::npos) return false;
    const std::string_view middle = Trim(text.substr(0, middleEnd));
    text.remove_prefix(middleEnd + 1);
    SkipBlanks(text);
    const std::size_t lastDigits = CountDigits(text);
    if (!TakeNumber(text, last)) return false;

    const bool yearFirst = order == DateOrder::YearMonthDay;
    out.Year = yearFirst ? first : last;
    out.Month = order == DateOrder::MonthDayYear ? first : MonthOfPart(middle);
    out.Day = yearFirst ? last : order == DateOrder::DayMonthYear ? first : NumberOfPart(middle);
    if ((yearFirst ? firstDigits : lastDigits) <= 2) {
        // With FirstYear 1974, 74 has distance 0 and stays 1974, while 73 has -1, which becomes 99
        // and gives 2073. Years of three or more digits are taken as written.
        const int distance = (out.Year - syntax.FirstYear) % 100;
        out.Year = syntax.FirstYear + (distance < 0 ? distance + 100 : distance);
    }
    TakeMark(text, syntax.DateSeparator);  // some formats end with one
    return true;
}

// The marker may stand before the time, after it or after the zone, hence three tries. Without a
// marker the hour is not checked here, nor are minutes and seconds.
bool ScanTime(std::string_view& text, const DateTimeSyntax& syntax, DateTimeFields& out, std::optional<int>& zoneSeconds) {
    zoneSeconds.reset();
    std::optional<int> halfDay;
    ScanHalfDay(text, syntax, halfDay);
    if (!ScanTimeParts(text, syntax, out)) return false;
    ScanHalfDay(text, syntax, halfDay);
    if (!ScanZone(text, syntax, zoneSeconds)) return false;
    ScanHalfDay(text, syntax, halfDay);
    if (!halfDay) return true;
    if (!IsBetween(out.Hour, 1, 12)) return false;
    // 12 AM becomes 0, 12 PM stays 12 and 1 PM becomes 13. Hours 0 and 13 with a marker were
    // refused above.
    out.Hour = out.Hour % 12 + *halfDay;
    return true;
}

std::optional<ParsedDateTime> TryParseDateTime(std::string_view text, const FormatSettings& settings) {
    const DateTimeSyntax syntax(settings);
    ParsedDateTime parsed;
    std::string_view rest = text = Trim(text);
    try {
        parsed.HasDate = ScanDate(rest, syntax, parsed.Fields);
    } catch (const EConvertError&) {
        return std::nullopt;
    }
    if (!parsed.HasDate) {
        // The failed date scan may have left numbers in the fields and moved rest, so both start
        // again for a time alone.
        parsed.Fields = DateOfDay(DayOf1899);
        rest = text;
    }
    if (!parsed.HasDate || !rest.empty()) {
        std::optional<int> zoneSeconds;
        // If there was a date, rest is not empty here. A time must be set off by a blank, so a T
        // between the two is refused.
        if (parsed.HasDate && rest.front() != ' ') return std::nullopt;
        if (!ScanTime(rest, syntax, parsed.Fields, zoneSeconds) || zoneSeconds || !rest.empty()) return std::nullopt;
        parsed.HasTime = true;
    }
    // Checks the ranges that the scanners leave open, such as day 31 in April or minute 75.
    if (!TryEncodeDateTime(parsed.Fields)) return std::nullopt;
    return parsed;
}
