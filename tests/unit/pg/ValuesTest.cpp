/*
 * Checks the value types, decoders, encoders and type registry without a server. Inputs are texts
 * and wire bytes, spelled out or made by the driver's own writers, and the results are compared
 * with written constants or with a second way of computing them. DecodeCell and Wire carry most of
 * the decoder tests: one builds the bytes, the other finds the decoder and returns the cell. Some
 * tests change state of the whole process, such as its UTC offset, the TZ variable or the mounted
 * zone files, so the tests cannot share a process in parallel threads.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <typeinfo>

#include "pg/format/Decoders.h"
#include "pg/format/Encoders.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TimeZones.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Vector.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/Error.h"
#include "unit/runtime/ErrorOf.h"

namespace {

using Groups = std::vector<std::uint16_t>;

// Digits holds groups in base 10000, Weight is the power of 10000 of the first group and Scale the
// number of decimals. So 10000 is the single group {1} with weight 1, and 1e-10 is 100 * 10000^-3
// with scale 10.
TEST(Numeric, LayoutOfTexts) {
    struct Case {
        std::string_view Text;
        int Weight, Sign, Scale;
        Groups Digits;
        std::string_view Back;
    };
    for (const auto& [text, weight, sign, scale, digits, back] :
         {Case{"  -12.50e1  ", 0, 0x4000, 1, {125}, "-125"}, Case{"10000", 1, 0, 0, {1}, "10000"},
          Case{"0.5", 0, 0, 1, {0, 5000}, "0.5"}, Case{".5", -1, 0, 1, {5000}, "0.5"}, Case{"-0.0", 0, 0, 1, {}, "0"},
          Case{"1e-10", -3, 0, 10, {100}, "0.0000000001"}, Case{"0e2000000000", 0, 0, 0, {}, "0"},
          Case{"NaN", 0, 0xC000, 0, {}, "NaN"}, Case{"-Infinity", 0, 0xF000, 0, {}, "-Infinity"}}) {
        // The exponent moves the scale: -12.50e1 has two decimals less one, so scale 1 and the
        // group 125. Zero loses its minus and takes an exponent of any size, while 1e2000000000
        // below is an error. A written 0 before the point stays as a group of its own, which .5
        // does not have.
        const TPgNumeric value(text);
        EXPECT_EQ(value.Weight, weight) << text;
        EXPECT_EQ(value.Sign, sign) << text;
        EXPECT_EQ(value.Scale, scale) << text;
        EXPECT_EQ(value.Digits, digits) << text;
        EXPECT_EQ(value.GetAsString(), back);
    }
    // A new object is null, and its text is empty rather than 0.
    EXPECT_EQ(TPgNumeric().GetAsString(), "");
    for (std::string_view text : {"", "  ", "abc", "nan", "1.2.3", "1e", ".", "1 2", "1e2000000000", "1e-20000"}) {
        EXPECT_EQ(ErrorOf([&] { TPgNumeric{text}; }), "Invalid NUMERIC string: '" + std::string(text) + "'");
    }
    // Layouts that a program made up stay harmless.
    EXPECT_EQ(TPgNumeric(0, 0, 0, {1, 0}).GetAsString(), "1");
    // The weight 2000000000 would mean about eight billion digits, so the conversion refuses
    // before it builds them.
    EXPECT_EQ(ErrorOf([] { TPgNumeric(2000000000, 0, 0, {1}).GetAsString(); }), "Invalid numeric value");
}

TEST(Numeric, Conversions) {
    TPgNumeric value;
    value.SetAsFloat(0.1);
    // The float is taken by its shortest decimal text. Its exact binary value,
    // 0.1000000000000000055..., would fill many more groups than {0, 1000}.
    EXPECT_EQ(value.Digits, (Groups{0, 1000}));
    value.SetAsFloat(1e20);
    EXPECT_EQ(value.GetAsString(), "100000000000000000000");
    EXPECT_EQ(ErrorOf([&] { value.GetAsInt64(); }), "Cannot convert type");
    // The lowest integer has a magnitude one above the highest, so the sign has to be part of the
    // range check. The same digits without the minus are refused.
    EXPECT_EQ(TPgNumeric("-9223372036854775808").GetAsInt64(), INT64_MIN);
    EXPECT_EQ(ErrorOf([] { TPgNumeric("9223372036854775808").GetAsInt64(); }), "Cannot convert type");
    EXPECT_EQ(ErrorOf([] { TPgNumeric("1.5").GetAsInt64(); }), "Cannot convert type");
    // GetAsInt64 refuses a fraction, while TruncateToInt64 cuts it off towards zero, so -1.5 gives
    // -1 and not -2.
    EXPECT_EQ(TPgNumeric("-1.5").TruncateToInt64(), -1);
    EXPECT_EQ(BcdToText(TPgNumeric("-12345.6789").GetAsBCD()), "-12345.6789");
    // The decimal type has 64 digits. Surplus decimals are dropped, and the zero before the point
    // takes one place, which leaves 63 threes; 65 digits before the point cannot be shortened and
    // raise.
    EXPECT_EQ(BcdToText(TPgNumeric("0." + std::string(100, '3')).GetAsBCD()), "0." + std::string(63, '3'));
    EXPECT_EQ(ErrorOf([] { TPgNumeric(std::string(65, '9')).GetAsBCD(); }), "Cannot convert type");
    TBcd decimal;
    ASSERT_TRUE(TryTextToBcd("-0.50", decimal));
    value.SetAsBCD(decimal);
    EXPECT_EQ(value.GetAsString(), "-0.5");
    // A number too small for a double becomes zero without complaint; one that is too large
    // raises.
    EXPECT_EQ(TPgNumeric("1e-400").GetAsFloat(), 0);
    EXPECT_THROW(TPgNumeric("1e400").GetAsFloat(), ERangeError);
}

TEST(Numeric, Order) {
    constexpr std::string_view ascending[] = {"-Infinity", "-10000", "-9999.5", "-0.00001", "0",        "0.00001", "0.5",
                                              "1",         "1.0001", "10",      "10000",    "Infinity", "NaN"};
    const auto wire = [](const TPgNumeric& value) {
        ByteBuffer bytes;
        value.WriteWire(bytes);
        return std::string(AsText(bytes.Data()));
    };
    // Compares each value with each, itself included, so the order of the positions gives the
    // expected answer for both comparisons.
    for (std::size_t i = 0; i < std::size(ascending); ++i) {
        for (std::size_t j = 0; j < std::size(ascending); ++j) {
            const TPgNumeric a(ascending[i]), b(ascending[j]);
            // The two comparisons treat NaN differently. Compare calls it unordered, as for
            // floats, while the comparison of wire bytes puts it last and equal to itself, which
            // gives a total order to sort by.
            if (a.Sign != TPgNumeric::NaN && b.Sign != TPgNumeric::NaN) {
                EXPECT_EQ(Compare(a, b), i <=> j) << ascending[i] << ' ' << ascending[j];
            }
            EXPECT_EQ(CompareNumericWire(wire(a), wire(b)), (i > j) - (i < j)) << ascending[i] << ' ' << ascending[j];
        }
    }
    // The two texts have different layouts and scales, 0.5 with a zero group in front and .50
    // without, and must still be equal in value.
    EXPECT_EQ(Compare(TPgNumeric("0.5"), TPgNumeric(".50")), std::partial_ordering::equivalent);
    EXPECT_EQ(Compare(TPgNumeric("NaN"), TPgNumeric("NaN")), std::partial_ordering::unordered);
}

// What a program puts into a new object makes it a value.
TEST(ValueObjects, AreNullUntilAMemberIsGiven) {
    TPgNumeric numeric;
    TPgInterval interval;
    TPgDate date;
    TPgTime time;
    TPgTimeStamp stamp;
    TPgPoint point;
    TPgLine line;
    TPgBox box;
    TPgCircle circle;
    // The base class pointers let one loop check all nine kinds; typeid names the kind that
    // failed.
    TVkSharedObject* const values[] = {&numeric, &interval, &date, &time, &stamp, &point, &line, &box, &circle};
    for (const auto* value : values) EXPECT_TRUE(value->GetIsNull()) << typeid(*value).name();

    // Each object gets a single member and no call of SetIsNull, so the assignment alone must end
    // the null state.
    numeric.Digits = {5};
    interval.Seconds = 0.5;
    date.Days = 1;
    time.Ticks = 1;
    stamp.Ticks = 1;
    point.Y = -1;
    line.A = 1;
    box.Points[1].X = 1;
    circle.Radius = 1;
    for (auto* value : values) {
        EXPECT_FALSE(value->GetIsNull()) << typeid(*value).name();
        // An explicit null has to hold although a member was filled just before, and it can be
        // taken back.
        value->SetIsNull(true);
        EXPECT_TRUE(value->GetIsNull()) << typeid(*value).name();
        value->SetIsNull(false);
        EXPECT_FALSE(value->GetIsNull()) << typeid(*value).name();
    }
}

TEST(Geometries, HaveTheirTwoPoints) {
    TPgLSeg segment;
    TPgBox box;
    // Points can be resized by anyone who holds the object, yet the text needs exactly two.
    // Missing points are written as (0,0) and a third is left out. A box has outer parentheses
    // only in the text for people, not in the one for the server.
    for (const std::size_t count : {0, 1, 3}) {
        segment.Points.resize(count);
        box.Points.resize(count);
        EXPECT_EQ(segment.GetServerText(), "[(0,0),(0,0)]") << count;
        EXPECT_EQ(box.GetServerText(), "(0,0),(0,0)") << count;
        EXPECT_EQ(box.GetAsString(), "((0,0),(0,0))") << count;
    }
}

TEST(TimeStamps, TextsOfPeople) {
    // Texts without a zone are read at this offset, and results are shown in it.
    SetUtcOffsetSeconds(3600);
    const auto read = [](std::string_view text) {
        TPgTimeStamp value;
        // Must be set before the text is read, as the text's zone counts only for a value that has
        // one. 10:00+05:30 is 04:30 in UTC and so 05:30+01; 10:00 in Tokyo is 01:00 in UTC and so
        // 02:00+01.
        value.HasTimeZone = true;
        value.SetAsString(text);
        return value.GetAsString();
    };
    EXPECT_EQ(read("2020-06-01 10:00:00+05:30"), "2020-06-01 05:30:00+01");
    EXPECT_EQ(read("2020-06-01 10:00 Asia/Tokyo"), "2020-06-01 02:00:00+01");
    EXPECT_EQ(read("2020-06-01 1:00 PM"), "2020-06-01 13:00:00+01");
    EXPECT_EQ(read("2020-06-01"), "2020-06-01 00:00:00+01");
    EXPECT_EQ(read("0044-03-15 12:00:00 BC"), "0044-03-15 12:00:00+01 BC");
    EXPECT_EQ(read("  -INFINITY "), "-infinity");

    TPgTime time;
    time.SetAsString("12:30:15.1234567");
    // Digits beyond microseconds are cut, not rounded: the seventh digit is a 7, and the sixth
    // stays 6.
    EXPECT_EQ(time.GetAsString(), "12:30:15.123456");

    const auto dateError = [](std::string_view text) { return ErrorOf([=] { TPgDate().SetAsString(text); }); };
    const auto stampError = [](std::string_view text) { return ErrorOf([=] { TPgTimeStamp().SetAsString(text); }); };
    EXPECT_EQ(dateError("infinity"), "Invalid DATE string");
    EXPECT_EQ(dateError("2020-02-30"), "Day is out of range");
    // The calendar of the server starts on 4714-11-24 BC. The day before is a valid date that lies
    // out of range, so it gets a different message from a malformed one.
    EXPECT_EQ(dateError("4714-11-23 BC"), "Value is either too large or too small for PgTimeStamp");
    EXPECT_EQ(dateError("4714-11-24 BC"), "no error");
    EXPECT_EQ(stampError("infinity x"), "Invalid TIMESTAMP string");
    EXPECT_EQ(stampError("2020-01-01 10:00 XYZ"), "Invalid TIMESTAMP string");
    // The hour 24 is refused in a text from a program, although the server may write 24:00 itself.
    EXPECT_EQ(ErrorOf([] { TPgTime().SetAsString("24:00:00"); }), "Hour is out of range");
    EXPECT_EQ(ErrorOf([] { TPgTime().SetAsString("12:"); }), "Invalid TIME string");
}

TEST(TimeStamps, Order) {
    // Both infinities take part as ordinary ends of the order, and a year BC has to sort before
    // the years after it.
    constexpr std::string_view ascending[] = {"-infinity", "0044-03-15 BC", "2000-01-01", "2000-01-01 00:00:01", "infinity"};
    for (std::size_t i = 0; i < std::size(ascending); ++i) {
        for (std::size_t j = 0; j < std::size(ascending); ++j) {
            TPgTimeStamp a, b;
            a.SetAsString(ascending[i]);
            b.SetAsString(ascending[j]);
            EXPECT_EQ(Compare(a, b), i <=> j) << ascending[i] << ' ' << ascending[j];
        }
    }
}

TEST(TimeStamps, ZoneNames) {
    // Names of every part of the table.
    for (const auto& [name, offset] : {std::pair{"asia/tokyo", 32400},
                                       {"EST", -18000},
                                       {"EDT", -14400},
                                       {"America/St_Johns", -9000},
                                       {"America/Argentina/La_Rioja", -10800},
                                       {"Pacific/Marquesas", -34200},
                                       {"Zulu", 0},
                                       {"W-SU", 10800},
                                       {"Australia/ACT", 36000},
                                       {"KMT", 7324},
                                       {"CET", 3600},
                                       {"GMT0", 0}}) {
        // The search ignores case and gives seconds east of UTC, not always whole minutes: 7324 is
        // 2 hours, 2 minutes and 4 seconds.
        EXPECT_EQ(FindTimeZone(name), offset) << name;
    }
    // An unknown name gives no value instead of 0, since 0 is a real answer for Zulu and GMT0.
    EXPECT_EQ(FindTimeZone("XYZ"), std::nullopt);
}

// An interval keeps months, days and seconds apart, because months and days have no fixed length.
// A year only adds 12 months and a week 7 days, so "3 weeks 2 decades" is 240 months and 21 days.
TEST(Interval, Texts) {
    struct Case {
        std::string_view Text;
        int Months, Days;
        double Seconds;
        std::string_view Back;
    };
    for (const auto& [text, months, days, seconds, back] :
         {Case{"1 year 2 mons 3 days 04:05:06.789", 14, 3, 14706.789, "1 year 2 mons 3 days 04:05:06.789"},
          Case{"-1 days -02:03:04", 0, -1, -7384, "-1 days -02:03:04"},
          Case{"-1 days +01:00:00", 0, -1, 3600, "-1 days +01:00:00"},
          Case{"@ 1 day 2 hours 3 mins 4.5 secs ago", 0, -1, -7384.5, "-1 days -02:03:04.5"},
          Case{"3 weeks 2 decades", 240, 21, 0, "20 years 21 days "}, Case{"1 millennium", 12000, 0, 0, "1000 years "},
          Case{"5 millisecond 7 microseconds", 0, 0, 0.005007, "00:00:00.005007"}, Case{"10", 0, 0, 10, "00:00:10"},
          Case{"01:30", 0, 0, 5400, "01:30:00"}, Case{"", 0, 0, 0, ""}, Case{"1-2", 14, 0, 0, "1 year 2 mons "},
          Case{"-3 4:05", 0, -3, 14700, "-3 days +04:05:00"}, Case{"+0-1 -3 +4:05", 1, -3, 14700, "1 mon -3 days +04:05:00"},
          Case{"P1Y2M-3DT4M-0.5S", 14, -3, 239.5, "1 year 2 mons -3 days +00:03:59.5"}}) {
        TPgInterval value;
        // "ago" turns the sign of all parts: 2 hours, 3 minutes and 4.5 seconds become -7384.5.
        // Otherwise a sign belongs to its own part, so "-3 4:05" has -3 days but +14700 seconds,
        // and P1Y2M-3DT4M-0.5S ends with 240 - 0.5 = 239.5.
        value.SetAsString(text);
        EXPECT_EQ(value.Months, months) << text;
        EXPECT_EQ(value.Days, days) << text;
        EXPECT_NEAR(value.Seconds, seconds, 1e-9) << text;
        EXPECT_EQ(value.GetAsString(), back);
    }
    // Seconds are rounded to microseconds before they are split, so the carry reaches the seconds
    // and no 00:00:00.1000000 can appear.
    EXPECT_EQ(TPgInterval(0, 0, 0.9999999).GetAsString(), "00:00:01");
    TPgInterval standard;  // as the server writes it with the IntervalStyle sql_standard
    // In that style a leading minus counts for the parts behind it too, so the text that a
    // program's reader takes for +04:05 is -04:05 here.
    standard.ReadServerText("-3 4:05");
    EXPECT_EQ(standard.GetAsString(), "-3 days -04:05:00");
    // The longest time is the largest 64-bit number of microseconds, 9223372036854.775807 seconds.
    // A double has 53 bits and cannot hold it, so the interval must keep the exact count beside
    // Seconds, through the wire form as well.
    for (std::string_view text : {"2562047788:00:54.775807", "-2562047788:00:54.775806", "2600000:00:00.123457"}) {
        TPgInterval longest, copy;
        longest.SetAsString(text);
        ByteBuffer wire;
        longest.WriteWire(wire);
        copy.ReadWire(AsText(wire.Data()));
        EXPECT_EQ(copy.GetAsString(), text);
        // Assigning Seconds must win over the exact count read before, or the old time would show
        // again.
        copy.Seconds = 1.5;
        EXPECT_EQ(copy.GetAsString(), "00:00:01.5");
    }
    TPgInterval last, first;
    for (const std::string_view text : {"infinity", " +INFINITY", "@ infinity;"}) {
        last.SetAsString(text);
        EXPECT_EQ(last.GetAsString(), "infinity") << text;
    }
    first.ReadServerText("-infinity");
    EXPECT_EQ(first.GetServerText(), "-infinity");
    // The infinities lie beyond the intervals with the largest and smallest number of months.
    EXPECT_TRUE(Compare(first, TPgInterval(-2147483647, 0, 0)) < 0 && Compare(TPgInterval(2147483647, 0, 0), last) < 0);
    // Infinity is a pattern over the parts, not a flag, so changing one part makes the interval
    // finite.
    first.Months = 0;
    EXPECT_FALSE(first.IsInfinite());
    const TPgInterval mixed(-14, 3, -3723.25);
    // Each part is split towards zero and keeps its own sign: -14 months are -1 year and -2
    // months, and -3723.25 seconds are -1 hour, -2 minutes, -3 seconds and -250000 microseconds.
    // EncodeInterval puts the same numbers together again.
    EXPECT_EQ(mixed.DecodeInterval(), (TPgInterval::Fields{-1, -2, 3, -1, -2, -3, -250000}));
    TPgInterval again;
    again.EncodeInterval(-1, -2, 3, -1, -2, -3, -250000);
    EXPECT_TRUE(Compare(mixed, again) == 0);
    // For comparison a month counts as 30 days and a day as 86400 seconds. So 1 month is less than
    // 31 days, and 1 month, 2 days and 3 seconds equal 31 days and 86403 seconds, both being 32
    // days and 3 seconds.
    EXPECT_TRUE(Compare(TPgInterval(1, 0, 0), TPgInterval(0, 31, 0)) < 0);
    EXPECT_TRUE(Compare(TPgInterval(1, -1, 9), TPgInterval(1, 0, -9)) < 0);
    EXPECT_TRUE(Compare(TPgInterval(1, 2, 3), TPgInterval(0, 31, 86403)) == 0);
    for (std::string_view text :
         {"1-2-3", "1 2", "infinity ago", "1 day 02:-03:04", "1:2:3:4", "5 apples", "1 day 1 day", "1:60", "P", "P1Y2"}) {
        // Refused are, among others, a unit given twice, a minute of 60, a number without its unit
        // as in P1Y2, and infinity with "ago".
        EXPECT_EQ(ErrorOf([&] { TPgInterval().SetAsString(text); }), "Invalid interval string") << text;
    }
}

TEST(Vectors, NewOnesHaveADimension) {
    EXPECT_TRUE(TPgVector().GetIsNull());
    EXPECT_EQ(TPgVector(3).GetAsString(), "[0.00000,0.00000,0.00000]");
    // The sparse text lists only elements other than zero, followed by the dimension, so a new
    // vector has an empty list.
    EXPECT_EQ(TPgSparseVector(5).GetAsString(), "{}/5");
    EXPECT_EQ(TPgHalfVector(4000).GetDimension(), 4000);
    constexpr std::string_view error = "Invalid vector dimensions. The value must be in range 0 - ";
    // Each kind has its own limit: 2001 is too much here, while the half vector above takes 4000,
    // and the sparse vector names 1000 in its error.
    EXPECT_EQ(ErrorOf([] { TPgVector(2001); }), std::string(error) + "2000.");
    EXPECT_EQ(ErrorOf([] { TPgSparseVector(-1); }), std::string(error) + "1000.");
}

// Finds the decoder and runs it in one step. The result of FindDecoder is called unchecked, so
// type and oid must be a pair that has a decoder for the format. The arena belongs to the caller
// and so outlives this call.
Cell DecodeCell(Arena& memory, TDataType type, std::uint32_t oid, bool binary, std::string_view value,
                const CodecSettings& settings = {}) {
    Cell cell;
    FindDecoder(type, oid, binary)(value, cell, {settings, memory});
    return cell;
}

// Gives the big-endian bytes as the server sends them. The type of the argument sets the length,
// so a date needs an explicit int32 and a timestamp an int64, or a double where times are
// floating.
template <class T> std::string Wire(T value) {
    std::string bytes(sizeof value, '\0');
    StoreBE<T>(bytes.data(), value);
    return bytes;
}

TEST(Decoders, EveryDayOfTheCalendar) {
    Arena memory;
    const Decoder decode = FindDecoder(dtSQLTimeStamp, oidTimeStamp, true);
    const CodecSettings settings;
    // Day 1 is 0001-01-01 and day 3652059 is 9999-12-31, so the loop covers each day that the
    // record can name.
    for (std::int32_t day = 1; day < 3652060; ++day) {
        const DateTimeFields date = DateOfDay(day);
        Cell cell;
        // The day number is also added as microseconds, which gives each day a different time: day
        // 3652059 has 3 seconds and 652059 microseconds.
        decode(Wire((std::int64_t{day} - DayOf2000) * PgDayTicks + day), cell, {settings, memory});
        const int second = day / 1'000'000;
        ASSERT_EQ(cell.Integer, PackTimeStamp(date.Year, date.Month, date.Day, 0, 0, second, day % 1'000'000)) << day;
    }
}

TEST(Decoders, TimeStampsBeyondTheYearsOfTheirRecord) {
    Arena memory;
    // The first tick of year 1 and the first tick after year 9999. The test takes the neighbours
    // outside that span, start - 1 and end, along with the limits of the server's own range and
    // both infinities.
    const std::int64_t start = (1 - std::int64_t{DayOf2000}) * PgDayTicks, end = (3652060 - std::int64_t{DayOf2000}) * PgDayTicks;
    for (const auto ticks : {PgInfinity, PgMinusInfinity, std::int64_t{-211'813'488'000'000'000}, start - 1, end,
                             std::int64_t{9'223'371'331'199'999'999}}) {
        const auto packed = DecodeCell(memory, dtSQLTimeStamp, oidTimeStamp, true, Wire(ticks)).Integer;
        // A negative number marks ticks that the packed record has no fields for. They are kept
        // whole inside it, so UnpackFarTicks gives back the exact value, even an infinity.
        EXPECT_LT(packed, 0) << ticks;
        EXPECT_EQ(UnpackFarTicks(packed), ticks);
    }
}

// Storage types that mapping rules and the other settings of the connection choose.
TEST(Decoders, OtherStorageTypes) {
    Arena memory;
    CodecSettings settings;
    settings.ShownZoneOffset = 3600;

    const std::int64_t noon = -3 * PgDayTicks + PgDayTicks / 2;  // 1999-12-29 12:00
    // These numbers count days from 1899-12-30, where 2000-01-01 is 36526. Three days less and a
    // half give 36523.5. With a time zone the shown offset is added, here one hour or 1/24 of a
    // day.
    EXPECT_EQ(DecodeCell(memory, dtDateTime, oidTimeStamp, true, Wire(noon)).Number, 36523.5);
    EXPECT_EQ(DecodeCell(memory, dtDateTime, oidTimeStampTZ, true, Wire(noon), settings).Number, 36523.5 + 1.0 / 24);
    EXPECT_EQ(DecodeCell(memory, dtDate, oidDate, true, Wire(std::int32_t{0})).Number, 36526);
    // The largest 32-bit day is the server's infinite date, so it becomes an infinite number and
    // not a far day.
    EXPECT_EQ(DecodeCell(memory, dtDate, oidDate, true, Wire(INT32_MAX)).Number, HUGE_VAL);
    EXPECT_EQ(DecodeCell(memory, dtTime, oidTime, true, Wire(PgDayTicks / 4)).Number, 0.25);
    // Wide text is UTF-16 with the low byte first, so the two UTF-8 bytes of é become E9 00.
    EXPECT_EQ(DecodeCell(memory, dtWideMemo, oidText, true, "é").Text(), std::string_view("\xE9\0", 2));

    // Without integer times the wire has seconds as a double: -0.5 becomes -500000 ticks, and an
    // infinite double the matching marker.
    settings.IntegerDateTimes = false;
    EXPECT_EQ(DecodeCell(memory, dtPgTimeStamp, oidTimeStamp, true, Wire(-0.5), settings).Integer, -500000);
    EXPECT_EQ(DecodeCell(memory, dtPgTimeStamp, oidTimeStamp, true, Wire(-HUGE_VAL), settings).Integer, PgMinusInfinity);

    // Code page 28591 is Latin-1, where é is the single byte E9. Text is converted to UTF-8, but
    // the bytea below must keep its FF whatever the client encoding.
    settings.ClientEncoding = &Encoding::GetEncoding(28591);
    EXPECT_EQ(DecodeCell(memory, dtMemo, oidText, true, "\xE9", settings).Text(), "é");
    EXPECT_EQ(DecodeCell(memory, dtBlob, oidBytea, false, "\\\\a\\001\\377", settings).Text(), "\\a\1\xFF");
}

// Whatever a field shows of its numbers, the cells have all digits.
TEST(Decoders, NumbersAreExact) {
    Arena memory;
    CodecSettings settings;
    // Shows the number as a field of the given type would, through a Variant, which may round. The
    // next function takes the same cell to a numeric, where nothing may be lost.
    const auto show = [](const Cell& cell, TDataType type) {
        TFieldDesc field;
        field.DataType = type;
        field.SubDataType = type == dtCurrency ? dtCurrency : dtPgNumeric;
        return CellToVariant(cell, field).ToText();
    };
    const auto exact = [](const Cell& cell) { return CellToObject(cell, dtPgNumeric, dtPgNumeric)->GetServerText(); };
    // With 23 digits the number exceeds a double, which shows 17 of them. The zeros at the end
    // tell the decimal type, which drops them, from the numeric, which keeps its scale.
    const std::string text = "-12345678901234567.678900";
    ByteBuffer wire;
    TPgNumeric(text).WriteWire(wire);
    const std::pair<TDataType, const char*> numerics[] = {
        {dtFloat, "-1.2345678901234568E16"}, {dtFMTBCD, "-12345678901234567.6789"}, {dtPgNumeric, "-12345678901234567.678900"}};
    for (const auto& [type, shown] : numerics) {
        for (const auto& cell : {DecodeCell(memory, type, oidNumeric, false, text),
                                 DecodeCell(memory, type, oidNumeric, true, AsText(wire.Data()))}) {
            EXPECT_EQ(exact(cell), text);
            EXPECT_EQ(show(cell, type), shown);
        }
    }
    // What a decimal has no room for comes as the next kind that holds it.
    const std::string tiny = "0." + std::string(69, '0') + "1";
    // Currency is a 64-bit count of ten-thousandths, so it ends at 922337203685477.5807 and holds
    // four decimals; one step more or a fifth decimal moves to Bcd. The tiny number has 70
    // decimals, more than the 64 digits of a Bcd, and stays text.
    const std::tuple<TDataType, std::string, VarType> others[] = {
        {dtBCD, "-1.2345", VarType::Currency},
        {dtBCD, "922337203685477.5807", VarType::Currency},
        {dtBCD, "-1.23456", VarType::Bcd},
        {dtBCD, "922337203685477.5808", VarType::Bcd},
        {dtBCD, "-12345678901234567.6789", VarType::Bcd},
        {dtBCD, "0.00001", VarType::Bcd},
        {dtFMTBCD, "0.00001", VarType::Bcd},
        {dtBCD, tiny, VarType::Text},
        {dtFMTBCD, tiny, VarType::Text},
        {dtFMTBCD, "1" + tiny, VarType::Text},
    };
    for (const auto& [type, number, kind] : others) {
        const auto cell = DecodeCell(memory, type, oidNumeric, false, number);
        EXPECT_EQ(exact(cell), number);
        TFieldDesc field;
        field.DataType = type;
        field.SubDataType = dtPgNumeric;
        EXPECT_EQ(CellToVariant(cell, field).Type(), kind) << number;
        // The kind may change but the digits may not: what is shown must equal the text that came
        // in, for each of these cases.
        EXPECT_EQ(show(cell, type), number);
    }

    // Parentheses mean a negative amount. In cents it is 9007199254740993, which is 2^53 + 1 and
    // the first whole number that a double cannot hold, so it shows whether the amount went
    // through one.
    const auto money = DecodeCell(memory, dtCurrency, oidMoney, false, "($90,071,992,547,409.93)");
    EXPECT_EQ(exact(money), "-90071992547409.93");
    EXPECT_EQ(show(money, dtCurrency), "-90071992547409.93");
    EXPECT_EQ(show(DecodeCell(memory, dtCurrency, oidMoney, false, "($1,234.56)"), dtCurrency), "-1234.56");
    // A currency without decimals has one unit to the amount, so 1234 on the wire is 1234 and not
    // 12.34.
    settings.Money.Unit = 1;
    EXPECT_EQ(exact(DecodeCell(memory, dtCurrency, oidMoney, false, "\uFFE5-1,234", settings)), "-1234");
    EXPECT_EQ(show(DecodeCell(memory, dtCurrency, oidMoney, true, Wire(std::int64_t{1234}), settings), dtCurrency), "1234");
}

TEST(Decoders, RefuseMalformedValues) {
    Arena memory;
    // The values are views made with the sv suffix where they contain zero bytes; a plain literal
    // would end at the first of them.
    struct Case {
        TDataType Type;
        std::uint32_t Oid;
        std::string_view Value;
    };
    using namespace std::string_view_literals;
    for (const auto& [type, oid, value] :
         {Case{dtInt32, oidInt4, "abc"}, Case{dtFloat, oidFloat8, ""}, Case{dtPgNumeric, oidNumeric, "\0\1\0\0\0\0\0\0"sv},
          Case{dtPgNumeric, oidNumeric, "\0"sv}, Case{dtGuid, oidUuid, "0123456789"},
          Case{dtMemo, oidVarBit,
               "\0\0\0\xFF"
               "a"sv},
          Case{dtMemo, oidJsonb, ""}, Case{dtPgPolygon, oidPolygon, "\xFF\xFF\xFF\xFF"sv}, Case{dtPgPath, oidPath, "\1\0"sv},
          Case{dtPgPoint, oidPoint, "12345678"}, Case{dtPgTime, oidTimeTZ, "12345678"}, Case{dtPgInterval, oidInterval, ""}}) {
        // Here the bytes are too few for what they announce: a numeric with one group and none
        // behind the header, a bit string of 255 bits in one byte, a polygon of 4294967295 points.
        // The counts must be checked against the length before they are used.
        EXPECT_THROW(DecodeCell(memory, type, oid, true, value), EConvertError) << oid;
    }
    for (const auto& [type, oid, value] :
         {Case{dtInt32, oidInt4, "12x"}, Case{dtBlob, oidBytea, "\\x4"}, Case{dtBlob, oidBytea, "a\\12"},
          Case{dtPgPoint, oidPoint, "(1)"}, Case{dtPgPath, oidPath, "[(1,2),(3)]"}, Case{dtFloat, oidFloat8, "1,5"},
          Case{dtPgTimeStamp, oidTimeStamp, "5874897-01-01 00:00:00"}}) {
        // In text the whole value must be used up, so "12x" fails, and an octal escape needs three
        // digits. The year 5874897 exists for dates but lies beyond the last timestamp.
        EXPECT_THROW(DecodeCell(memory, type, oid, false, value), EConvertError) << value;
    }
}

// No server means these. The sanitizers tell when one of them gets into a sum.
TEST(Decoders, ExtremeValues) {
    Arena memory;
    CodecSettings settings;
    for (const bool hasIntegers : {true, false}) {
        settings.IntegerDateTimes = hasIntegers;
        // The offsets are 14 hours to either side, so that a value near a limit is pushed over it
        // by the shift into the shown zone.
        for (const int offset : {-50400, 50400}) {
            settings.ShownZoneOffset = offset;
            for (const char* pattern : {"\x80\0", "\x7F\xFF", "\xFF\xFF", "\x7F\0", "\0\0"}) {
                for (const std::size_t size : {4, 8, 12, 16}) {
                    std::string value(size, pattern[1]);
                    // The value is filled with the second byte of the pattern, and the first byte
                    // is put where a field can begin: at 0 and 8, or at each fourth byte for 12
                    // bytes, the size of a timetz. That makes the lowest, highest and -1 integers,
                    // and as doubles NaN and very large numbers.
                    for (std::size_t i = 0; i < size; i += 4) value[i] = i % 8 == 0 || size == 12 ? pattern[0] : pattern[1];
                    for (const auto& [type, oid] : {std::pair<TDataType, std::uint32_t>{dtPgTimeStamp, oidTimeStampTZ},
                                                    {dtSQLTimeStamp, oidTimeStampTZ},
                                                    {dtDateTime, oidTimeStampTZ},
                                                    {dtPgTime, oidTimeTZ},
                                                    {dtSQLTimeStamp, oidTimeTZ},
                                                    {dtTime, oidTime},
                                                    {dtPgDate, oidDate},
                                                    {dtDate, oidDate},
                                                    {dtPgInterval, oidInterval}}) {
                        // A refusal is as good as a result here, since many sizes do not belong to
                        // the type. Another kind of exception still fails the test.
                        try {
                            DecodeCell(memory, type, oid, true, value, settings);
                        } catch (const EConvertError&) {
                        }
                    }
                }
            }
        }
    }
    // Values next to the infinities are not infinite and lie beyond the calendar, so they must
    // raise and not pass for infinity.
    EXPECT_THROW(DecodeCell(memory, dtPgTimeStamp, oidTimeStampTZ, true, Wire(PgInfinity - 1)), EConvertError);
    EXPECT_THROW(DecodeCell(memory, dtPgDate, oidDate, true, Wire(INT32_MAX - 1)), EConvertError);
    EXPECT_THROW(DecodeCell(memory, dtPgTime, oidTime, true, Wire(std::int64_t{-1})), EConvertError);

    const PgTypeOptions options;
    const TPgSQLTypes types(options);
    for (const auto oid : {oidVarChar, oidBpChar, oidBit, oidVarBit, oidNumeric, oidTimeStamp}) {
        for (const std::int32_t modifier : {INT32_MIN, -2, -1, 0, 3, INT32_MAX}) {
            // A modifier is 4 more than the declared length, so small and negative ones lead below
            // zero and the lowest would overflow when 4 is taken off. The length must never come
            // out negative.
            EXPECT_GE(types.GetFieldType(oid, modifier, {}).Length, 0);
        }
    }
}

TEST(Encoders, RoundMoneyByItsDecimalText) {
    struct Case {
        int Unit;  // 1 for yen, 1000 for dinars
        double Amount;
        const char* Expected;
    };
    for (const auto& [unit, amount, expected] :
         {Case{100, 2.675, "2.68"}, Case{100, -1.005, "-1.01"}, Case{100, 1.00499999999999, "1.00"},
          Case{100, 4000000000000.035, "4000000000000.04"}, Case{100, 1314039065638721.75, "1314039065638721.75"},
          Case{1, 2.5, "3"}, Case{1, -0.5, "-1"}, Case{1000, 0.0015, "0.002"}, Case{1000, 1.0005, "1.001"}}) {
        CodecSettings settings;
        settings.Money.Unit = unit;
        // The double 2.675 is really 2.67499999..., so rounding its binary value would give 2.67.
        // Its shortest text is 2.675, and the half goes away from zero to 2.68.
        EXPECT_EQ(ValueToText(amount, oidMoney, settings), expected);
        // The same amount with the other sign must round to the same digits, so the expected text
        // only loses or gains its minus.
        EXPECT_EQ(ValueToText(-amount, oidMoney, settings), *expected == '-' ? expected + 1 : "-" + std::string(expected));
    }
}

TEST(Encoders, RaiseWhatDoesNotFit) {
    const Variant time = TSQLTimeStamp{0, 0, 0, 10, 0, 0, 0}, text = std::string("x");
    struct Case {
        std::uint32_t Oid;
        Variant Value;
    };
    // Each value would change its meaning if it were squeezed in: 1e-300 would be zero as a
    // float4, the largest int64 overflows when counted in cents, and a time without a date names
    // no day.
    const std::vector<Case> cases = {
        {oidInt2, std::int64_t{70000}},
        {oidInt4, std::int64_t{1} << 32},
        {oidInt8, UINT64_MAX},
        {oidInt4, 1.5},
        {oidInt4, NAN},
        {oidInt4, Bytes(4)},
        {oidOid, std::int64_t{-1}},
        {oidFloat4, 1e300},
        {oidFloat4, 1e-300},
        {oidFloat8, text},
        {oidBool, text},
        {oidMoney, INT64_MAX},
        {oidDate, time},
        {oidTimeStamp, time},
        {oidDate, std::int64_t{5}},
        {oidTime, Bytes(1)},
        {oidNumeric, Bytes(1)},
        {oidInterval, 5.0},
        {oidUuid, text},
        {oidVarBit, text},
        {oidNumeric, text},
    };
    ByteBuffer out;
    out.Append("kept");
    for (const auto& [oid, value] : cases) {
        EXPECT_THROW(WriteParam(out, value, oid, true, {}), EConvertError) << oid;
        // A failing write has to leave the buffer as it was, including the length in front of the
        // value, or the message being built would be broken for the parameters after it.
        EXPECT_EQ(AsText(out.Data()), "kept") << oid;
    }
    CodecSettings latin;
    latin.ClientEncoding = &Encoding::GetEncoding(28591);
    EXPECT_THROW(WriteParam(out, std::string("€"), oidText, false, latin), EConvertError);
    WriteParam(out, std::string("é"), oidText, false, latin);
    WriteParam(out, Variant(), oidText, false, latin);
    // Each parameter has a 32-bit length in front: 1 for the Latin-1 byte of é, and -1 without any
    // bytes for NULL. With "kept" that makes 4 + 5 + 4 = 13 bytes, given explicitly because of the
    // zeros.
    EXPECT_EQ(AsText(out.Data()), std::string_view("kept\0\0\0\1\xE9\xFF\xFF\xFF\xFF", 13));
}

TEST(Encoders, LocalTimeHasTheOffsetOfItsDate) {
    const char* saved = std::getenv("TZ");
    // The text is copied before setenv, which may invalidate what getenv returned. Afterwards the
    // pointer only tells whether the variable was set.
    const std::string zone = saved ? saved : "";
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    for (const auto& [month, hours] : {std::pair{std::uint16_t{1}, 1}, {std::uint16_t{7}, 2}}) {
        ByteBuffer out;
        WriteValue(out, TSQLTimeStamp{2000, month, 1, 12, 0, 0, 0}, oidTimeStampTZ, true, {});
        const std::int64_t days = DayNumber(2000, month, 1) - DayOf2000;
        // A local time takes the offset that its own date has, not today's: noon in Berlin is
        // 11:00 in UTC in January and 10:00 in July.
        EXPECT_EQ(LoadBE<std::int64_t>(out.Data().data()), days * PgDayTicks + (12 - hours) * 3'600'000'000);
    }
    // An unset variable is removed again instead of being set to an empty text, which would mean
    // UTC and not the system's zone.
    saved ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
    tzset();
}

TEST(Types, StorageOfColumns) {
    struct Case {
        std::uint32_t Oid;
        int Modifier;
        TDataType Type;
        int SubType, Length, Scale;
    };
    // Checks one registry under one set of options. Only char(n) may be marked as fixed, whatever
    // the options are.
    const auto check = [](const TPgSQLTypes& types, const PgFieldOptions& options, const std::vector<Case>& cases) {
        for (const auto& [oid, modifier, type, subType, length, scale] : cases) {
            const PgFieldType field = types.GetFieldType(oid, modifier, options);
            EXPECT_EQ(field.DataType, type) << oid;
            EXPECT_EQ(field.SubDataType, subType) << oid;
            EXPECT_EQ(field.Length, length) << oid;
            EXPECT_EQ(field.Scale, scale) << oid;
            EXPECT_EQ(field.Fixed, oid == oidBpChar);
        }
    };
    // The server packs precision and scale into one number and adds 4: numeric(10,2) is 10 * 65536
    // + 2 + 4 = 655366.
    const auto numeric = [](int precision, int scale) { return (precision << 16 | scale) + 4; };

    const PgTypeOptions pythonOptions{.PgDateTimeObjects = true, .GeometricObjects = true, .PgNumericObjects = true};
    const TPgSQLTypes python(pythonOptions);
    // The modifier of a string is its length plus 4, and a character may take four bytes:
    // varchar(20) has modifier 24 and length 80. A timestamp's modifier is the precision itself,
    // so 3 gives scale 3, while 0 and -1 give 6.
    check(python, {.LongStrings = true},
          {{oidVarChar, 24, dtHeapString, dtString, 80, 0},
           {oidVarChar, 5, dtString, dtString, 4, 0},
           {oidVarChar, -1, dtMemo, dtString, 0, 0},
           {oidVarChar, 70004, dtMemo, dtString, 0, 0},
           {oidBpChar, 14, dtString, dtFixedChar, 40, 0},
           {oidText, -1, dtMemo, dtMemo, 0, 0},
           {oidJson, -1, dtMemo, 0, 0, 0},
           {oidName, -1, dtString, dtPgName, 63, 0},
           {oidNumeric, numeric(10, 2), dtPgNumeric, dtPgNumeric, 10, 2},
           {oidNumeric, -1, dtPgNumeric, dtPgNumericUnconstrained, 0, 0},
           {oidFloat4, -1, dtFloat, dtPgSingle, 15, 0},
           {oidOid, -1, dtPgLargeObject, dtPgOid, 0, 0},
           {oidUuid, -1, dtGuid, dtGuid, 38, 0},
           {oidTimeStamp, 3, dtSQLTimeStamp, dtPgTimeStamp, 0, 3},
           {oidTimeStampTZ, 0, dtPgTimeStamp, dtPgTimeStampTZ, 0, 6},
           {oidTimeTZ, -1, dtPgTime, dtPgTimeTZ, 0, 6},
           {20000, -1, dtMemo, 0, 0, 0}});

    const PgTypeOptions unicodeOptions{.UseUnicode = true};
    const TPgSQLTypes unicode(unicodeOptions);
    // Wide strings count characters and not bytes, so varchar(300) has length 300. Without
    // LongStrings it is a memo.
    check(unicode, {}, {{oidVarChar, 304, dtWideMemo, dtWideString, 300, 0}, {oidDate, -1, dtDate, dtPgDate, 0, 0}});
    check(unicode, {.LongStrings = true, .UnboundedStrings = true}, {{oidVarChar, -1, dtHeapWideString, dtString, 8191, 0}});

    PgTypeOptions bcdOptions{.BCDPrecision = 12, .BCDScale = 4};
    const TPgSQLTypes bcd(bcdOptions);
    // numeric(10,2) fits into the precision of 12 and scale of 4 set above, so it may be dtBCD.
    // numeric(40,10) does not and takes the larger decimal, whose precision ends at 32.
    check(bcd, {.EnableBCD = true}, {{oidNumeric, numeric(10, 2), dtBCD, dtPgNumeric, 10, 2}});
    check(bcd, {.EnableBCD = true, .EnableFMTBCD = true}, {{oidNumeric, numeric(40, 10), dtFMTBCD, dtPgNumeric, 32, 10}});
    // A negative scale is stored in eleven bits, so -2 arrives as 2046. It must be read as
    // negative and shown as 0, not as 2046 decimals.
    check(bcd, {}, {{oidNumeric, numeric(5, -2 & 0x7FF), dtFloat, dtPgNumeric, 5, 0}});

    // A type that nothing is switched on for needs no question.
    EXPECT_FALSE(bcd.NeedsLookUp(20000));
    // The registry reads the options object at each question, so this change counts at once. Types
    // with built-in numbers, like json, need no question even then.
    bcdOptions.VectorTypes = true;
    EXPECT_TRUE(bcd.NeedsLookUp(20000));
    EXPECT_FALSE(bcd.NeedsLookUp(oidJson));
}

TEST(Types, OutputParameters) {
    EXPECT_TRUE(IsCompatibleDataType(dtMemo, dtString));
    EXPECT_FALSE(IsCompatibleDataType(dtBlob, dtString));
    // The order of the arguments matters: numeric with float is refused, float with numeric is
    // accepted.
    EXPECT_FALSE(IsCompatibleDataType(dtPgNumeric, dtFloat));
    EXPECT_TRUE(IsCompatibleDataType(dtFloat, dtPgNumeric));
    EXPECT_TRUE(IsCompatibleDataType(dtPgTimeTZ, dtPgTime));
}

// Some systems have files that only tell the rule for all years since the last change of it. They say the same.
TEST(TimeZones, RulesStandForAllYearsToCome) {
    const std::string regions[] = {"Europe/Berlin",     "America/New_York", "Australia/Lord_Howe", "Europe/Dublin",
                                   "America/Sao_Paulo", "Asia/Jerusalem",   "America/Nuuk",        "Africa/Casablanca",
                                   "Pacific/Auckland",  "Asia/Kolkata",     "Africa/Cairo",        "America/Santiago"};
    const auto read = [&] {
        std::vector<std::optional<int>> offsets;
        // A step of 40 hours is no multiple of a day, so the samples fall on different hours.
        constexpr std::int64_t step = 40 * 3600;
        for (const auto& region : regions) {
            for (std::int64_t time = 0; time < 70 * 365 * std::int64_t{86400}; time += step) {
                // Takes seven steps out of each hundred, about twelve days in every 167, which
                // keeps the number of lookups low while the loop still reaches the end of 2039.
                if (time % (100 * step) < 7 * step) offsets.push_back(FindRegionOffset(region, time));
            }
        }
        return offsets;
    };
    // Has to run before the mount below, while the region files are still those of the system.
    const auto expected = read();
    char folder[] = "/tmp/zonesXXXXXX";
    // mkdtemp replaces the X characters in the array itself, so folder names the new directory
    // from here on.
    const std::string made = mkdtemp(folder);
    // The order counts: the files are built first, then the process gets its own mount namespace,
    // then its mounts are made private, and only then is the folder laid over the zone files, so
    // other processes do not see it. The first step that fails stops the rest.
    const bool isReady = std::system(("zic -b slim -d " + made + " /usr/share/zoneinfo/tzdata.zi").c_str()) == 0 &&
                         unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                         mount(folder, "/usr/share/zoneinfo", nullptr, MS_BIND, nullptr) == 0;
    // Without the mount the second reading is not made, and nothing is compared.
    const auto found = isReady ? read() : expected;
    // The mount goes first, because the folder under it is deleted next. Both happen before the
    // skip and the comparison, so no outcome leaves them behind.
    if (isReady) umount("/usr/share/zoneinfo");
    std::filesystem::remove_all(made);
    if (!isReady) GTEST_SKIP() << "this takes root and zic";
    EXPECT_EQ(found, expected);
}

}  // namespace
