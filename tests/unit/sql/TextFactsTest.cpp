/*
 * Checks what ParseSql can tell about a text without running it. Expect takes a pointer to one
 * bool member of TextFacts and two lists, and parses the texts of the first to see the fact hold
 * and those of the second to see it fail. Many texts of the second list hide the telling word in a
 * literal, a comment or a name.
 */
#include <gtest/gtest.h>

#include "sql/ParsedSql.h"

namespace {

using Texts = std::initializer_list<const char*>;

void Expect(bool TextFacts::*fact, Texts whereTrue, Texts whereFalse) {
    for (const auto* sql : whereTrue) EXPECT_TRUE(ParseSql(sql).*fact) << sql;
    for (const auto* sql : whereFalse) EXPECT_FALSE(ParseSql(sql).*fact) << sql;
}

TEST(TextFactsTest, SeveralStatements) {
    // The semicolon in the literal separates nothing, and after the last one only a comment
    // follows, which is no second statement.
    Expect(&TextFacts::HasSeveralStatements, {"CREATE TABLE a(); CREATE TABLE b()"}, {"SELECT ';' ; -- x\n"});
}

TEST(TextFactsTest, EveryStatementThatAsksForData) {
    // The direction decides, not the word: FROM STDOUT asks for data too, while stdin as a table
    // name or in quotes does not.
    Expect(&TextFacts::AsksForData,
           {"copy t from stdin", "COPY public.t (a, b) FROM /* me */ STDIN WITH (FORMAT csv)",
            "SELECT 1; ; COPY t FROM STDOUT; SELECT 2", "CREATE TABLE t(a int); COPY t FROM STDIN"},
           {"COPY t TO STDOUT; SELECT a FROM stdin", "COPY stdin FROM '/x'; COPY t FROM 'stdin'",
            "COPY (SELECT a FROM stdin) TO STDOUT", "SELECT 'x; COPY t FROM STDIN' -- ; COPY t FROM STDIN",
            "DO $$ COPY t FROM STDIN $$", "COPY t FROM '/x' WHERE a IS DISTINCT FROM stdin"});
}

TEST(TextFactsTest, ChangesAlsoWithinAnother) {
    // CALL counts because a procedure may change rows, and SELECT INTO because it creates a table.
    // FOR NO KEY UPDATE merely locks.
    Expect(&TextFacts::ChangesRows,
           {"WITH a AS (UPDATE b SET c = 1 RETURNING c) SELECT c FROM a", "WITH a AS (SELECT 1) delete FROM b", "CALL p(1)",
            "CREATE TEMP TABLE a AS SELECT 1", "SELECT 1 INTO a"},
           {"SELECT max(update), (delete) FROM a(call)", "WITH a AS (SELECT 1) SELECT update FROM b FOR NO KEY UPDATE"});
}

TEST(TextFactsTest, TheMomentInQuotesAndSubtotalsNeedNewPlans) {
    // Literals have to be decoded and joined before the look-up: \x6e is "n", which makes "now",
    // and 'no' and 'w' on two lines are one literal.
    Expect(
        &TextFacts::NeedsNewPlans,
        {"SELECT 'now'::timestamp", "SELECT timestamp 'Today 10:00'", "SELECT '10:00yesterday'", "SELECT $$tomorrow$$",
         R"(SELECT E'\x6eow')", "SELECT 'now()'::timestamp", "SELECT 'no'\n'w'::timestamp",
         "SELECT 1 FROM t GROUP BY a, Rollup (b)", "SELECT 1 FROM t GROUP BY DISTINCT CUBE (a, b)",
         "SELECT a IN (SELECT 1 FROM t GROUP BY GROUPING SETS ((a), ())) FROM u"},
        {"SELECT now()", "SELECT now(), 'known'", "SELECT today FROM t", "SELECT 'snow'", "SELECT rollup, cube(a) FROM t, sets"});
}

TEST(TextFactsTest, SettingsOnWhichNoMeaningDepends) {
    // A name with a dot, such as my.tenant, is a custom setting. The name counts and not the
    // value, so 'search_path' as a value does no harm.
    Expect(&TextFacts::SetsNoMeaning,
           {"SET LOCAL statement_timeout = 5", "set session Lock_Timeout to 5", "/* x */ SET my.tenant = 'search_path'",
            "SET TRANSACTION ISOLATION LEVEL SERIALIZABLE",
            "SET SESSION CHARACTERISTICS AS TRANSACTION ISOLATION LEVEL SERIALIZABLE"},
           {"SET search_path = my.statement_timeout", "SET LOCAL ROLE a", "SET TIME ZONE 'x.y'", "SET SCHEMA 'a'",
            "SET SESSION AUTHORIZATION statement_timeout", "RESET statement_timeout", "SELECT my.f()"});
}

TEST(TextFactsTest, SettingsByAFunction) {
    // A name given as $1 is unknown until the statement runs and therefore counts. One telling
    // call is enough, even after a harmless one.
    Expect(&TextFacts::MaySetConfig,
           {"SELECT set_config('TimeZone', $1, true)", "SELECT set_config($1, $2, false)",
            "DO $$ BEGIN PERFORM set_config('a.b', 'c', true); END $$",
            "SELECT set_config('a.b', 'c', true), set_config('role', 'd', true)"},
           {"SELECT set_config('my.tenant', $1, true)", "SELECT pg_catalog.set_config('a.b', 'role', false)",
            "SET TimeZone = 'UTC'"});
}

TEST(TextFactsTest, OtherStylesForAPart) {
    // MaySetStyles is a method, so Expect cannot take it. A SET matters for a statement that
    // follows it, whereas set_config may already act on its own statement.
    const auto maySet = [](const char* sql) { return ParseSql(sql).MaySetStyles(); };
    for (const auto* sql :
         {"SET datestyle = 'SQL'; SELECT a FROM t", "SELECT 1; reset all", "DO $$ $$; SELECT a FROM t",
          "SELECT f(); SELECT a FROM t", "COMMIT; SELECT a FROM t", "SELECT set_config('DateStyle', 'SQL', true), a"}) {
        EXPECT_TRUE(maySet(sql)) << sql;
    }
    for (const auto* sql : {"SET datestyle = 'SQL'", "SELECT f()", "CREATE TEMP TABLE t AS SELECT now(); SELECT a FROM t",
                            "BEGIN; UPDATE t SET a = 'SET'; SELECT a FROM t"}) {
        EXPECT_FALSE(maySet(sql)) << sql;
    }
}

TEST(TextFactsTest, FunctionsThatEveryoneKnows) {
    Expect(&TextFacts::CallsOnlyKnownFunctions,
           {"SELECT count(*) FILTER (WHERE a IN (1, 2)), Now ( ), 'f(1)' FROM t AS x WHERE (a) = ANY ($1)",
            "INSERT INTO public.first (a, b) VALUES ($1, lower($2)) ON CONFLICT (a) DO NOTHING", "WITH x AS (SELECT 1) TABLE x",
            "SELECT a::numeric(9, 2) -- f(1)\n * (b + 1) /* f(1) */ FROM t"},
           {"SELECT f(1)", "SELECT lower(f /* */ (1))", "SELECT * FROM app.lower('x')", "SELECT \"count\"(1)",
            "SELECT first(a) FROM t", "SELECT 1 AS into, f(1)", "MERGE INTO t USING f(1) x ON true WHEN MATCHED THEN DELETE",
            "INSERT INTO t SELECT f(1)", "SELECT 'it''s' || E'\\'' || f('1')"});
    // The backslash must escape the quote here. Otherwise the literal would end after it, and the
    // next one would be ', f(', which hides the call.
    EXPECT_FALSE(ParseSql(R"(SELECT 'it\'s', f('1'))", true, SqlMarkers::All, true).CallsOnlyKnownFunctions);
}

}  // namespace
