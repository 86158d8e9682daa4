#include <gtest/gtest.h>

#include "pg/session/PlanText.h"

namespace {

TEST(PlanTextTest, TheMomentInQuotes) {
    for (const auto* sql : {"SELECT 'now'::timestamp", "SELECT timestamp 'Today 10:00'", "SELECT '10:00yesterday'",
                            "SELECT $$tomorrow$$", R"(SELECT E'\x6eow')"}) {
        EXPECT_TRUE(NamesTheMoment(sql)) << sql;
    }
    for (const auto* sql : {"SELECT now()", "SELECT now(), 'known'", "SELECT today FROM t", "SELECT 'snow'"}) {
        EXPECT_FALSE(NamesTheMoment(sql)) << sql;
    }
}

}  // namespace
