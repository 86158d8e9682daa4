#include "data/SqlTimeStamp.h"

#include <gtest/gtest.h>

namespace {

TEST(SqlTimeStamp, TextsWithZone) {
    const TSQLTimeStamp stamp{2020, 1, 2, 10, 0, 30, 500000};
    EXPECT_EQ(TryParseSQLTimeStampOffset("2020-01-02 10:00:30.5 -03:30"), (TSQLTimeStampOffset{stamp, -3, 30}));
    EXPECT_EQ(TryParseSQLTimeStampOffset("2020-01-02 10:00:30.5 +00:30"), (TSQLTimeStampOffset{stamp, 0, 30}));
    EXPECT_EQ(TryParseSQLTimeStampOffset(" 2020-01-02 10:00:30.5"), (TSQLTimeStampOffset{stamp, 0, 0}));
    for (const char* text : {"", "x", "2020-13-02 10:00", "2020-01-02 10:00+03:00", "2020-01-02 10:00 +14:30",
                             "2020-01-02 10:00 12:00", "2020-01-02 10:00 +2020-01-02"}) {
        EXPECT_EQ(TryParseSQLTimeStampOffset(text), std::nullopt) << text;
    }
}

}  // namespace
