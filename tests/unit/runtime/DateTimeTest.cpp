/*
 * Checks the date and time functions from the bottom up: day numbers and their inverse, dates as
 * day counts with a fraction, split time stamps, time zones, formatting by patterns, and parsing.
 * Much of it goes both ways, so that encoding and decoding prove each other, while reference
 * values from Python and PostgreSQL guard against an error common to both directions.
 * DateTimeFields is the form in which the functions meet. For parsing there are two levels:
 * TryParseDateTime takes a whole text or refuses it, while ScanDate and ScanTime read one after
 * the other from a shared view and leave the rest to the caller.
 */
#include "runtime/DateTime.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <limits>

#include "ForkProbe.h"
#include "runtime/Error.h"

// Checksum of date.fromordinal(n) over every day that Python has.
TEST(DateTimeTest, EveryDayAgreesWithPython) {
    std::uint64_t checksum = 0;
    // Day 1 is 0001-01-01 and day 3652059 is 9999-12-31.
    for (std::int32_t day = 1; day <= 3652059; ++day) {
        const DateTimeFields date = DateOfDay(day);
        // Adds each date as one number, 2024-02-29 as 20240229, after multiplying the sum so far,
        // so that the order of the days counts too. The unsigned arithmetic wraps around by
        // definition.
        checksum = checksum * 1000003 + static_cast<std::uint64_t>(date.Year * 10000 + date.Month * 100 + date.Day);
        ASSERT_EQ(DayNumber(date.Year, date.Month, date.Day), day);
        ASSERT_LE(date.Day, DaysInMonth(date.Year, date.Month));
    }
    EXPECT_EQ(checksum, 9142715592939846982u);
}

// Day numbers computed by PostgreSQL.
TEST(DateTimeTest, DaysBeyondPythonAgreeWithTheServer) {
    // Years are counted through zero: day 0 is 0000-12-31, the day before 0001-01-01, so year 0
    // stands for 1 BC and -44 for 45 BC. From 0000-02-29 to day 0 are 306 days, hence -306.
    const struct {
        int Year, Month, Day;
        std::int32_t Number;
    } cases[] = {{-4713, 11, 24, -1721425},
                 {0, 12, 31, 0},
                 {0, 2, 29, -306},
                 {-4, 2, 29, -1767},
                 {-44, 3, 15, -16362},
                 {10000, 1, 1, 3652060},
                 {294276, 12, 31, 107482102},
                 {5874897, 1, 1, 2145761704},
                 {5874897, 12, 31, 2145762068}};
    for (const auto& c : cases) {
        EXPECT_EQ(DayNumber(c.Year, c.Month, c.Day), c.Number);
        EXPECT_EQ(DateOfDay(c.Number), (DateTimeFields{c.Year, c.Month, c.Day}));
    }
    // At both ends of the 32-bit range, intermediate results must not overflow.
    for (std::int32_t day : {std::numeric_limits<std::int32_t>::min(), std::numeric_limits<std::int32_t>::max()}) {
        const DateTimeFields date = DateOfDay(day);
        EXPECT_EQ(DayNumber(date.Year, date.Month, date.Day), day);
    }
    // Sunday is 0, so Thursday, 29 February 2024, is 4.
    EXPECT_EQ(DayOfWeek(DayNumber(2024, 2, 29)), 4);
    EXPECT_EQ(DayOfWeek(DayNumber(0, 12, 31)), 0);
}

TEST(DateTimeTest, DayCountsBefore1899CountTheTimeForward) {
    // The whole part counts days from 1899-12-30, and the fraction is the time of day without
    // regard to the sign. So 1899-12-29 06:00 is one day back and a quarter day forward, written
    // -1.25, not -0.75.
    const struct {
        DateTimeFields Fields;
        double Days;
    } cases[] = {{{1899, 12, 30}, 0},        {{1899, 12, 30, 6}, 0.25},  {{1899, 12, 29, 6}, -1.25},
                 {{1899, 12, 31, 18}, 1.75}, {{1, 1, 1, 12}, -693593.5}, {{2024, 2, 29, 12}, 45351.5}};
    for (const auto& c : cases) {
        EXPECT_EQ(EncodeDateTime(c.Fields).Days, c.Days);
        EXPECT_EQ(DecodeDateTime({c.Days}), c.Fields);
    }
    // With no whole day before it the sign means nothing: -0.25 is the same moment as 0.25, and
    // encoding gives the positive one.
    EXPECT_EQ(DecodeDateTime({-0.25}), (DateTimeFields{1899, 12, 30, 6}));
    // Microseconds are cut to milliseconds; rounding up would carry the value into the year 10000.
    EXPECT_EQ(DecodeDateTime(EncodeDateTime({9999, 12, 31, 23, 59, 59, 999999})),
              (DateTimeFields{9999, 12, 31, 23, 59, 59, 999000}));

    // Plain addition would be wrong for negative values: -1.25 is 06:00 on the 29th, and half a
    // day later is 18:00 on the same day, -1.75, where the sum would be -0.75. In the next case a
    // day more crosses to the 30th, and the value becomes 0.25.
    EXPECT_EQ(AddToDateTime({-1.25}, 0.5).Days, -1.75);
    EXPECT_EQ(AddToDateTime({-1.25}, 1).Days, 0.25);
    EXPECT_EQ(AddToDateTime({0.25}, -1.5).Days, -2.75);
    EXPECT_EQ(AddToDateTime({0.5}, 0.75).Days, 1.25);
}

TEST(DateTimeTest, EncodingRefusesWhatIsNoDate) {
    // Each entry breaks one limit: years 1 to 9999, the real length of the month, and the ranges
    // of the time fields. 1900 was no leap year, unlike 2000 below.
    for (const DateTimeFields& fields : {DateTimeFields{0, 1, 1},
                                         {10000, 1, 1},
                                         {1900, 2, 29},
                                         {2024, 13, 1},
                                         {2024, 1, 0},
                                         {2024, 1, 1, 24},
                                         {2024, 1, 1, 0, 60},
                                         {2024, 1, 1, 0, 0, 60},
                                         {2024, 1, 1, 0, 0, 0, 1000000}}) {
        EXPECT_FALSE(TryEncodeDateTime(fields));
        EXPECT_THROW(EncodeDateTime(fields), EConvertError);
    }
    EXPECT_TRUE(TryEncodeDateTime({2000, 2, 29, 23, 59, 59, 999999}));
}

TEST(DateTimeTest, TheTwoSplitsDiffer) {
    // SplitDateTime rounds to the nearest millisecond: the extra 0.4 ms vanish and 06:00, or
    // 21600000 ms, remains, on the day before day 693594.
    const TTimeStamp rounded = SplitDateTime({-1.25 - 0.4 / 86400000});
    EXPECT_EQ(rounded.Date, 693593);
    EXPECT_EQ(rounded.Time, 21600000);

    // SplitMSecs cuts instead: 59926521600000 is 693594 days of 86400000 ms, and of the remaining
    // 1500.9 ms 1500 are kept.
    const TTimeStamp cut = SplitMSecs(59926521600000.0 + 1500.9);
    EXPECT_EQ(cut.Date, DayOf1899);
    EXPECT_EQ(cut.Time, 1500);
    // Division goes toward zero, so a negative count has a negative time as well: one day and one
    // millisecond back is -1 and -1, not -2 and 86399999.
    EXPECT_EQ(SplitMSecs(-86400001).Date, -1);
    EXPECT_EQ(SplitMSecs(-86400001).Time, -1);
    EXPECT_EQ(JoinMSecs({1500, DayOf1899}), 59926521601500.0);

    // None of these fits the integers of a time stamp, and converting such a double would be
    // undefined, so the range has to be checked first. NaN needs care, as every ordered comparison
    // with it is false.
    for (double value : {std::nan(""), 1e300, -1e10, std::numeric_limits<double>::infinity()}) {
        EXPECT_THROW(SplitDateTime({value}), EConvertError);
        EXPECT_THROW(SplitMSecs(value * 1e9), EConvertError);
    }
}

TEST(DateTimeTest, PackedTimeStamps) {
    // The time comes first in TTimeStamp: 43200000 ms is noon. One day earlier the same noon
    // becomes -1.5, by the rule of the forward fraction.
    EXPECT_EQ(TimeStampToDateTime({43200000, 693594}).Days, 0.5);
    EXPECT_EQ(TimeStampToDateTime({43200000, 693593}).Days, -1.5);
    try {
        // Dates start at day 1, so 0 is refused; the message shows date and time in this order.
        TimeStampToDateTime({7, 0});
        FAIL();
    } catch (const EConvertError& error) {
        EXPECT_STREQ(error.what(), "'0.7' is not a valid timestamp");
    }
}

TEST(DateTimeTest, ZonesMoveTheDate) {
    const auto utc = [](TSQLTimeStamp local, int hour, int minute) {
        return ToUtc({local, static_cast<std::int16_t>(hour), static_cast<std::int16_t>(minute)});
    };
    EXPECT_EQ(utc({2024, 3, 1, 10, 0, 0, 5}, 2, 0), (TSQLTimeStamp{2024, 3, 1, 8, 0, 0, 5}));
    EXPECT_EQ(utc({2024, 3, 1, 0, 15}, 0, 30), (TSQLTimeStamp{2024, 2, 29, 23, 45}));
    // The sign of the hour holds for the minutes too: the offset is -3:30, so 22:00 becomes 01:30
    // of the next day, here also the next year.
    EXPECT_EQ(utc({2024, 12, 31, 22, 0}, -3, 30), (TSQLTimeStamp{2025, 1, 1, 1, 30}));
    // A time stamp of zeros is no date that could be moved and stays as it is.
    EXPECT_EQ(utc({}, 5, 0), TSQLTimeStamp{});
    // Years just outside an unsigned 16-bit number must be refused, not wrapped around.
    EXPECT_THROW(ToSQLTimeStamp({-1, 1, 1}), ERangeError);
    EXPECT_THROW(ToSQLTimeStamp({65536, 1, 1}), ERangeError);
}

// Offsets that Python's datetime.astimezone() gives to naive values, around the days when clocks change.
TEST(DateTimeTest, OffsetOfANaiveTimeAgreesWithPython) {
    // In POSIX zone strings the sign is reversed, so CET-1 lies one hour east, 3600 seconds. On 31
    // March 2024 the time 02:30 is skipped and takes the offset from before the change. On 27
    // October 02:30 comes twice and the first one, still summer time, counts. The last zone
    // changes by half an hour, which catches code that assumes a full one.
    const struct {
        const char* Zone;
        DateTimeFields Time;
        int Offset;
    } cases[] = {{"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 1, 15, 12}, 3600},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 7, 15, 12}, 7200},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 3, 31, 1, 59}, 3600},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 3, 31, 2, 30}, 3600},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 3, 31, 3}, 7200},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 10, 27, 2, 30}, 7200},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", {2024, 10, 27, 3}, 3600},
                 {"NST3:30NDT,M3.2.0,M11.1.0", {2024, 3, 10, 2, 30}, -12600},
                 {"NST3:30NDT,M3.2.0,M11.1.0", {2024, 11, 3, 1, 30}, -9000},
                 {"NST3:30NDT,M3.2.0,M11.1.0", {2024, 11, 3, 2}, -12600},
                 {"LHST-10:30LHDT-11,M10.1.0,M4.1.0", {2024, 4, 7, 1, 45}, 39600},
                 {"LHST-10:30LHDT-11,M10.1.0,M4.1.0", {2024, 10, 6, 2, 15}, 37800}};
    const char* zone = std::getenv("TZ");
    // Copied, because setenv may invalidate the text that getenv returned.
    const std::string saved = zone ? zone : "";
    for (const auto& c : cases) {
        setenv("TZ", c.Zone, 1);
        // The C library is not bound to notice a changed TZ by itself in each of its time
        // functions.
        tzset();
        EXPECT_EQ(GetUtcOffsetSecondsAt(c.Time), c.Offset) << c.Zone << FormatDateTime("c", c.Time);
    }
    // A missing TZ must be removed again, as an empty one would mean UTC instead of the system's
    // zone.
    zone ? setenv("TZ", saved.c_str(), 1) : unsetenv("TZ");
    tzset();
}

TEST(DateTimeTest, Patterns) {
    const DateTimeFields afternoon{2024, 3, 5, 13, 7, 9, 45000}, midnight{2024, 3, 5}, ides{-43, 3, 15, 0, 30};
    // mm means minutes behind an hour and months elsewhere, so "hh:mm m/d/yy" gives both. A slash
    // stands for the date separator, here a hyphen. A marker such as am/pm changes the hour next
    // to it to 12-hour time: "h h ampm" gives "13 1 PM". Quoted text is copied, and a quote left
    // open runs to the end. "c" leaves out a time of midnight.
    const struct {
        const char* Pattern;
        DateTimeFields Fields;
        const char* Text;
    } cases[] = {{"", afternoon, "2024-03-05 13:07:09"},
                 {"c", midnight, "2024-03-05"},
                 {"ddddd tt", midnight, "2024-03-05 00:00:00"},
                 {"YYYY-MM-DD HH:NN:SS.ZZZZZZ", afternoon, "2024-03-05 13:07:09.045000"},
                 {"zzz", afternoon, "045"},
                 {"z", afternoon, "0"},
                 {"hh:mm m/d/yy", afternoon, "13:07 3-5-24"},
                 {"h 'o''clock' mm", afternoon, "13 oclock 07"},
                 {"h:nn am/pm", afternoon, "1:07 pm"},
                 {"h AMPM", midnight, "12 AM"},
                 {"h a/p h", afternoon, "1 p 1"},
                 {"hh 'hours' A/P", afternoon, "01 hours P"},
                 {"h h ampm", afternoon, "13 1 PM"},
                 {"ddd dddd aaa aaaa mmm mmmm", afternoon, "Tue Tuesday Tue Tuesday Mar March"},
                 {"dddddd t", afternoon, "5 March 2024 13:07"},
                 {"yyyy yy", ides, "0044 44"},
                 {"c", ides, "0044-03-15 00:30:00 BC"},
                 {"\"d 'm'\" d 'open d", afternoon, "d 'm' 5 open d"},
                 {"d. \xC3\xA9 x", afternoon, "5. \xC3\xA9 x"}};
    for (const auto& c : cases) EXPECT_EQ(FormatDateTime(c.Pattern, c.Fields), c.Text) << c.Pattern;

    FormatSettings settings;
    settings.DateSeparator = 0;
    settings.TimeSeparator = '.';
    settings.ShortDateFormat = "yyyy/mm/dd c";  // a named pattern inside a named pattern gives nothing
    // The two blanks are the one in the date pattern before its ignored c and the one between date
    // and time. A separator of 0 writes nothing.
    EXPECT_EQ(FormatDateTime("c", afternoon, settings), "20240305  13.07.09");
    EXPECT_EQ(FormatDateTime("yyyy-mm-dd ddd", FieldsOf(TSQLTimeStamp{})).substr(0, 10), "0000-00-00");
}

TEST(DateTimeTest, ParsesDatesAndTimes) {
    // A time without a date gets the day 1899-12-30, the zero of the day count. Digits beyond
    // microseconds are cut, so .1234567 gives 123456, and 12 am is hour 0.
    const struct {
        const char* Text;
        DateTimeFields Fields;
    } good[] = {{"2024-02-29", {2024, 2, 29}},
                {"  2024-02-29 13:05  ", {2024, 2, 29, 13, 5}},
                {"2024-Feb-29 1:05:07.1234567 pm", {2024, 2, 29, 13, 5, 7, 123456}},
                {"2024-02-29 PM 12:00", {2024, 2, 29, 12}},
                {"12:30:15.5", {1899, 12, 30, 12, 30, 15, 500000}},
                {"12 am", {1899, 12, 30}}};
    for (const auto& c : good) {
        const auto parsed = TryParseDateTime(c.Text);
        ASSERT_TRUE(parsed) << c.Text;
        EXPECT_EQ(parsed->Fields, c.Fields) << c.Text;
        // The cases without a date are told by their leading 1, so a new case with a date must not
        // begin with that digit.
        EXPECT_EQ(parsed->HasDate, c.Text[0] != '1') << c.Text;
    }
    // The whole text has to fit: a fraction without digits, a time zone, leftover characters or an
    // hour that contradicts its am/pm marker make it fail, as do days that the calendar lacks.
    for (const char* text : {"",
                             " ",
                             "abc",
                             "2023-02-29",
                             "2024-13-01",
                             "2024-March-01",
                             "2024--01",
                             "2024-02",
                             "24:00",
                             "12:60",
                             "12:30.",
                             "12:30:15.",
                             "12:",
                             "13:00 pm",
                             "0:30 am",
                             "2024-02-29 10:00:00+03:00",
                             "2024-02-29x",
                             "2024-02-29-10:00",
                             "2024-02-29 10:00 x",
                             "99999999999999999999-01-01",
                             "0000-01-01"}) {
        EXPECT_FALSE(TryParseDateTime(text)) << text;
    }
}

TEST(DateTimeTest, ParsesByTheSettings) {
    FormatSettings german;
    german.DateSeparator = '.';
    german.DecimalSeparator = ',';
    german.ShortDateFormat = "dd.mm.yyyy";
    EXPECT_EQ(TryParseDateTime("04.03.2021 10:00:01,5", german)->Fields, (DateTimeFields{2021, 3, 4, 10, 0, 1, 500000}));
    // A date with the year first is understood even though the settings ask for day, month and
    // year.
    EXPECT_EQ(TryParseDateTime("2021-03-04", german)->Fields, (DateTimeFields{2021, 3, 4}));
    EXPECT_EQ(TryParseDateTime("04.03.2021. 10:00", german)->Fields, (DateTimeFields{2021, 3, 4, 10}));

    // Two digits mean a year from 50 years ago on, or the current century.
    const std::time_t now = std::time(nullptr);
    const int year = localtime(&now)->tm_year + 1900;
    const auto yearOf = [&](int twoDigits) {
        // Adding 100 and dropping the first character pads to two digits: 5 becomes 105 and then
        // "05".
        return TryParseDateTime("01.01." + std::to_string(100 + twoDigits).substr(1), german)->Fields.Year;
    };
    // In 2024, for example, 73 means 2073 and 74 means 1974.
    EXPECT_EQ(yearOf((year + 49) % 100), year + 49);
    EXPECT_EQ(yearOf((year + 50) % 100), year - 50);
    // A window of 0 turns the sliding range off, so 99 falls into the current century even if that
    // lies far ahead.
    german.TwoDigitYearCenturyWindow = 0;
    EXPECT_EQ(yearOf(99), year / 100 * 100 + 99);
}

namespace {

DateTimeSyntax ServerSyntax(DateOrder order, char separator) {
    DateTimeSyntax syntax;
    syntax.ServerStyle = true;
    syntax.Order = order;
    syntax.DateSeparator = separator;
    // Two-digit years begin here: 70 is 1970 and 69 is 2069.
    syntax.FirstYear = 1970;
    // Knows a single zone and gives its offset in seconds, 9 hours or 32400; for other names it
    // returns nothing.
    syntax.ZoneByName = [](std::string_view name) { return name == "Asia/Tokyo" ? std::optional(32400) : std::nullopt; };
    return syntax;
}

}  // namespace

TEST(DateTimeTest, ScansWhatServersWrite) {
    // Zone offsets are in seconds, and the sign covers all parts: -00:53:28 is -(53 * 60 + 28) =
    // -3208. BC and pm are not interpreted but left in the rest, so the year stays 44 and the hour
    // 1. A month written out in full does not fail the scan; it gives month 0.
    const struct {
        DateOrder Order;
        char Separator;
        const char* Text;
        DateTimeFields Fields;
        std::optional<int> Zone;
        const char* Rest;
    } cases[] = {{DateOrder::YearMonthDay, '-', "2020-01-31 10:00:00.25+05:30", {2020, 1, 31, 10, 0, 0, 250000}, 19800, ""},
                 {DateOrder::MonthDayYear, '/', "01/31/2020 10:00:00 +0530", {2020, 1, 31, 10}, 19800, ""},
                 {DateOrder::DayMonthYear, '.', "31.01.2020 10:00:00 Asia/Tokyo", {2020, 1, 31, 10}, 32400, ""},
                 {DateOrder::YearMonthDay, '-', "0044-03-15 12:00:00-00:53:28 BC", {44, 3, 15, 12}, -3208, " BC"},
                 {DateOrder::YearMonthDay, '-', "0044-03-15 12:00:00 BC", {44, 3, 15, 12}, {}, "BC"},
                 {DateOrder::YearMonthDay, '-', "294276-12-31 23:59:59.999999", {294276, 12, 31, 23, 59, 59, 999999}, {}, ""},
                 {DateOrder::YearMonthDay, '-', "20-01-05 1:00 pm", {2020, 1, 5, 1}, {}, "pm"},
                 {DateOrder::YearMonthDay, '-', "70-01-05 1", {1970, 1, 5, 1}, {}, ""},
                 {DateOrder::DayMonthYear, '-', "15-Mar-69 1", {2069, 3, 15, 1}, {}, ""},
                 {DateOrder::DayMonthYear, '-', "15-March-2020 1", {2020, 0, 15, 1}, {}, ""}};
    for (const auto& c : cases) {
        const DateTimeSyntax syntax = ServerSyntax(c.Order, c.Separator);
        std::string_view text = c.Text;
        DateTimeFields fields;
        std::optional<int> zone;
        // Moves the view past the date, so that ScanTime goes on from there. Both fill the same
        // fields, each its own part.
        ASSERT_TRUE(ScanDate(text, syntax, fields)) << c.Text;
        ASSERT_TRUE(ScanTime(text, syntax, fields, zone)) << c.Text;
        EXPECT_EQ(fields, c.Fields) << c.Text;
        EXPECT_EQ(zone, c.Zone) << c.Text;
        EXPECT_EQ(text, c.Rest) << c.Text;
    }
}

TEST(DateTimeTest, AFailedScanStandsWhereItStopped) {
    const DateTimeSyntax syntax = ServerSyntax(DateOrder::MonthDayYear, '/');
    DateTimeFields fields;
    std::optional<int> zone;
    std::string_view text = "12:x";
    EXPECT_FALSE(ScanTime(text, syntax, fields, zone));
    // What was read before the failure stays in the fields, and the view stands at the character
    // that did not fit.
    EXPECT_EQ(fields.Hour, 12);
    EXPECT_EQ(text, "x");
    text = "10:00+99";
    EXPECT_FALSE(ScanTime(text, syntax, fields, zone));
    text = "01/Jan/2020";
    // A month name in the place of the day is not reported by false, as the failures above are,
    // but thrown.
    EXPECT_THROW(ScanDate(text, syntax, fields), EConvertError);
}

TEST(DateTimeTest, LocalTimeInAForkedChild) {
    // The offset itself is dropped, as it depends on the zone of the machine that runs the test.
    ExpectToWorkInForkedChildren([] { GetUtcOffsetSecondsAt({2024, 7, 1}); });
}
