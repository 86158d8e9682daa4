/*
 * Time stamps are turned into text and back, taken out of variants, and parsed with a zone. Round
 * trips through a pattern show which parts survive, and conversions of values without a zone
 * depend on the process's UTC offset, which one test changes for a while. The Try functions report
 * unreadable text by an empty result, the others by an exception.
 */
#include "data/SqlTimeStamp.h"

#include <gtest/gtest.h>

#include "runtime/Error.h"
#include "unit/runtime/ErrorOf.h"

using namespace std::string_literals;

namespace {

// What a pattern has written is read back by it, as far as the pattern tells.
TEST(SqlTimeStamp, ReadsItsOwnPatterns) {
    const TSQLTimeStamp stamp{2020, 6, 18, 15, 4, 5, 123456};
    // Parts that the pattern lacks get defaults: a missing time is midnight and a missing date is
    // 1899-12-30. "mm" right after the hours means minutes, so "h:mm:ss" gives back 04 and not the
    // month 06.
    for (const auto& [pattern, expected] : {
             std::pair{"yyyymmdd", "2020-06-18 00:00:00.000000"},
             {"mm/dd/yyyy", "2020-06-18 00:00:00.000000"},
             {"dd.mm.yy", "2020-06-18 00:00:00.000000"},
             {"d mmmm yyyy hh:nn am/pm", "2020-06-18 15:04:00.000000"},
             {"dddd, d. mmm yyyy 'at' h:mm:ss", "2020-06-18 15:04:05.000000"},
             {"yyyy-mm-dd hh:nn:ss.zzzzzz", "2020-06-18 15:04:05.123456"},
             {"hhnnss", "1899-12-30 15:04:05.000000"},
             {"ddddd tt", "2020-06-18 15:04:05.000000"},
         }) {
        const auto text = SQLTimeStampToStr(stamp, pattern);
        const auto read = TryStrToSQLTimeStamp(text, pattern);
        // Must be an ASSERT, as the next line dereferences the result.
        ASSERT_TRUE(read) << text;
        EXPECT_EQ(FormatDateTime("yyyy-mm-dd hh:nn:ss.zzzzzz", read->Fields), expected) << text;
    }
    EXPECT_FALSE(TryStrToSQLTimeStamp("20201318", "yyyymmdd"));
    EXPECT_FALSE(TryStrToSQLTimeStamp("2020", "yyyy"));                  // a year alone is no date
    EXPECT_TRUE(TryStrToSQLTimeStamp("18.6.2020 10:00", "dd.mm.yyyy"));  // the order of the pattern is enough
    EXPECT_EQ(SQLTimeStampToStr({2020, 6, 18}, {}), "2020-06-18");
}

TEST(SqlTimeStamp, ComesOutOfVariants) {
    const int offset = GetUtcOffsetSeconds();
    // The offset is shared by the whole process, so the old one is put back below. -210 minutes
    // are -03:30, which is what the expected local value carries.
    SetUtcOffsetSeconds(-210 * 60);
    const TSQLTimeStamp noon{1899, 12, 31, 12};
    const TSQLTimeStampOffset local{noon, -3, 30}, east{noon, 2, 0};
    EXPECT_EQ(VarToSQLTimeStamp(Variant(noon)), noon);
    // Day 0 is 1899-12-30, so 1.5 is noon of the day after.
    EXPECT_EQ(VarToSQLTimeStamp(Variant(1.5)), noon);
    // Numbers and plain dates take the local offset, while texts keep the zone written in them. An
    // empty variant gives a default value.
    for (const auto& [value, expected] : {std::pair{Variant(), TSQLTimeStampOffset()},
                                          {Variant(1.5), local},
                                          {Variant(DateTime{1.5}), local},
                                          {Variant("1899-12-31 12:00 +02:00"), east},
                                          {Variant(u"1899-12-31 12:00 +02:00"s), east},
                                          {Variant(east), east}}) {
        EXPECT_EQ(VarToSQLTimeStampOffset(value), expected);
    }
    SetUtcOffsetSeconds(offset);
    EXPECT_EQ(ErrorOf([] { VarToSQLTimeStamp(Variant("2020-01-01")); }), "Invalid variant type cast");
    EXPECT_EQ(ErrorOf([] { VarToSQLTimeStampOffset(Variant(true)); }), "Invalid variant type cast");
}

TEST(SqlTimeStamp, ReadsZones) {
    const auto parse = [](std::string_view text) {
        const auto value = TryParseSQLTimeStampOffset(text);
        return value ? SQLTimeStampToText(*value, {}) + ' ' + ZoneToStr(*value) : "none";
    };
    // A zone needs a space before it, and a missing one counts as +00:00. With "-00:30" the sign
    // has to survive although the hour is zero.
    for (const auto& [text, expected] : {std::pair{"2020-01-01 10:00:00 -03:30", "2020-01-01 10:00:00 -03:30"},
                                         {"2020-01-01 10:00 -00:30", "2020-01-01 10:00:00 -00:30"},
                                         {"2020-01-01 10:00:00", "2020-01-01 10:00:00 +00:00"},
                                         {"2020-01-01", "2020-01-01 00:00:00 +00:00"},
                                         {"2020-01-01 10:00:00+03:00", "none"},
                                         {"2020-01-01 10:00 +14:30", "none"},
                                         {"", "none"}}) {
        EXPECT_EQ(parse(text), expected);
    }
    // A zone that is no number throws even from the Try function, unlike the zone out of range
    // above, which gives an empty result.
    EXPECT_THROW(parse("2020-01-01 10:00 +x"), EConvertError);
    EXPECT_EQ(ErrorOf([] { ParseSQLTimeStampOffset("x"); }), "Could not parse SQL TimeStamp Offset string");
    EXPECT_EQ(ErrorOf([] { RaiseIfInvalidSQLTimeStamp({2024, 17, 3}); }), "Invalid SQL date/time values");
    EXPECT_EQ(ErrorOf([] { RaiseIfInvalidSQLTimeStampOffset({{2024, 1, 3}, 15, 0}); }), "Invalid SQL date/time values");
}

}  // namespace
