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

TEST(PlanTextTest, WhatDependsOnASetting) {
    using enum SettingKind;
    const std::pair<const char*, SettingKind> cases[] = {
        {"SET LOCAL statement_timeout = 5", Harmless},
        {"set session Lock_Timeout to 5", Harmless},
        {"/* x */ SET my.tenant = 'search_path'", Own},
        {"SET search_path = my.statement_timeout", Any},
        {"SET LOCAL ROLE a", Any},
        {"SET TIME ZONE 'x.y'", Any},
        {"SET SCHEMA 'a'", Any},
        {"SET SESSION AUTHORIZATION statement_timeout", Any},
        {"RESET statement_timeout", Any},
        {"SELECT my.f()", Any},
    };
    for (const auto& [sql, kind] : cases) EXPECT_EQ(GetSettingKind(sql), kind) << sql;
}

}  // namespace
