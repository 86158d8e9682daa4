#include <gtest/gtest.h>

#include "pg/statement/PlanText.h"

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

TEST(PlanTextTest, Calls) {
    for (const auto* sql : {"SELECT f()", "SELECT * FROM s.\"F\" ($1)", "SELECT f/**/()", "INSERT INTO t SELECT f(1)",
                            "INSERT INTO t(a) VALUES (f(1))", "SELECT (f(1))"}) {
        EXPECT_TRUE(CallsFunctions(sql)) << sql;
    }
    for (const auto* sql : {"SELECT 1", "SELECT (a + b) * (c) FROM t WHERE a IN (1) AND (b)",
                            "INSERT INTO s.t (a, b) VALUES ($1, $2)", "SELECT Count(*)", "SELECT a::numeric(10, 2)"}) {
        EXPECT_FALSE(CallsFunctions(sql)) << sql;
    }
}

}  // namespace
