/*
 * Checks two questions about the text of a statement: whether a quoted literal names a moment such
 * as now, and whether a SET changes nothing that other statements' meaning depends on.
 */
#include <gtest/gtest.h>

#include "pg/session/PlanText.h"

namespace {

TEST(PlanTextTest, TheMomentInQuotes) {
    // The escape \x6e is an n, so the last one reads "now". In 'known' and 'snow' the word is just
    // part of another.
    for (const auto* sql : {"SELECT 'now'::timestamp", "SELECT timestamp 'Today 10:00'", "SELECT '10:00yesterday'",
                            "SELECT $$tomorrow$$", R"(SELECT E'\x6eow')"}) {
        EXPECT_TRUE(NamesTheMoment(sql)) << sql;
    }
    for (const auto* sql : {"SELECT now()", "SELECT now(), 'known'", "SELECT today FROM t", "SELECT 'snow'"}) {
        EXPECT_FALSE(NamesTheMoment(sql)) << sql;
    }
}

TEST(PlanTextTest, SettingsOnWhichNoMeaningDepends) {
    for (const auto* sql :
         {"SET LOCAL statement_timeout = 5", "set session Lock_Timeout to 5", "/* x */ SET my.tenant = 'search_path'"}) {
        EXPECT_TRUE(SetsNoMeaning(sql)) << sql;
    }
    for (const auto* sql : {"SET search_path = my.statement_timeout", "SET LOCAL ROLE a", "SET TIME ZONE 'x.y'", "SET SCHEMA 'a'",
                            "SET SESSION AUTHORIZATION statement_timeout", "RESET statement_timeout", "SELECT my.f()"}) {
        EXPECT_FALSE(SetsNoMeaning(sql)) << sql;
    }
}

}  // namespace
