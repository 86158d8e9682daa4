#include "data/SqlTimeStamp.h"

#include <gtest/gtest.h>

#include "runtime/Error.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// What a pattern has written is read back by it, as far as the pattern tells.
TEST(SqlTimeStamp, ReadsItsOwnPatterns) {
    const TSQLTimeStamp stamp{2020, 6, 18, 15, 4, 5, 123456};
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
        ASSERT_TRUE(read) << text;
        EXPECT_EQ(FormatDateTime("yyyy-mm-dd hh:nn:ss.zzzzzz", read->Fields), expected) << text;
    }
    EXPECT_FALSE(TryStrToSQLTimeStamp("20201318", "yyyymmdd"));
    EXPECT_TRUE(TryStrToSQLTimeStamp("18.6.2020 10:00", "dd.mm.yyyy"));  // the order of the pattern is enough
}

TEST(SqlTimeStamp, ReadsZones) {
    const auto parse = [](std::string_view text) {
        const auto value = TryParseSQLTimeStampOffset(text);
        return value ? SQLTimeStampToStr(*value, {}) + ' ' + ZoneToStr(*value) : "none";
    };
    for (const auto& [text, expected] : {std::pair{"2020-01-01 10:00:00 -03:30", "2020-01-01 10:00:00 -03:30"},
                                         {"2020-01-01 10:00 -00:30", "2020-01-01 10:00:00 -00:30"},
                                         {"2020-01-01 10:00:00", "2020-01-01 10:00:00 +00:00"},
                                         {"2020-01-01", "2020-01-01 00:00:00 +00:00"},
                                         {"2020-01-01 10:00:00+03:00", "none"},
                                         {"2020-01-01 10:00 +14:30", "none"},
                                         {"", "none"}}) {
        EXPECT_EQ(parse(text), expected);
    }
    EXPECT_THROW(parse("2020-01-01 10:00 +x"), EConvertError);
    EXPECT_EQ(ErrorOf([] { ParseSQLTimeStampOffset("x"); }), "Could not parse SQL TimeStamp Offset string");
    EXPECT_EQ(ErrorOf([] { RaiseIfInvalidSQLTimeStamp({2024, 17, 3}); }), "Invalid SQL date/time values");
    EXPECT_EQ(ErrorOf([] { RaiseIfInvalidSQLTimeStampOffset({{2024, 1, 3}, 15, 0}); }), "Invalid SQL date/time values");
}

}  // namespace
