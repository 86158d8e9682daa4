/*
 * Checks the functions that find, add, replace and set the WHERE and ORDER BY clauses of an SQL
 * text. They work on the outer query: clauses in subqueries, WITH queries, comments and function
 * arguments must be passed over, and text outside the changed clause must survive to the
 * character. The cases are tables of SQL and expected results, in which blanks and line breaks
 * count. Statements other than a SELECT have no clauses here and come back unchanged.
 */
#include "records/sql/SqlClauses.h"

#include <gtest/gtest.h>

namespace {

TEST(SqlClauses, FindsTheClausesOfTheOuterQuery) {
    // Expected are the FROM, WHERE and ORDER BY texts, empty where there is none. Keywords used as
    // names, as in "t.order AS limit", must not end or begin a clause. In a UNION, FROM and WHERE
    // are those of the first SELECT, while the ORDER BY at the end belongs to the whole.
    const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
        {"SELECT * FROM t", "t", "", ""},
        {"SELECT a FROM t WHERE(x=1)GROUP BY a ORDER BY a DESC OFFSET 5;", "t", "(x=1)", "a DESC"},
        {"WITH q AS (SELECT 1 FROM u WHERE v=1) SELECT extract(year FROM d) FROM q", "q", "", ""},
        {"SELECT a IS DISTINCT FROM b, t.order AS limit FROM t ORDER BY a IS NULL, left(x, 3), NOT a", "t", "",
         "a IS NULL, left(x, 3), NOT a"},
        {"SELECT a AS is FROM recursive WHERE t.or ORDER BY t.not", "recursive", "t.or", "t.not"},
        {"SELECT a AS case, b AS with FROM t, (SELECT 1) recursive WHERE recursive ORDER BY a", "t, (SELECT 1) recursive",
         "recursive", "a"},
        {"SELECT a FROM t WHERE b GROUP -- by b\n BY a ORDER /* by b */ BY a", "t", "b", "a"},
        {"SELECT 1 FROM t UNION SELECT 2 FROM u WHERE a ORDER BY 1", "t", "", "1"},
        {"UPDATE t SET a=1 WHERE b=2", "", "", ""},
        {"SELECT 1 FROM t -- where x\n WHERE a -- c", "t -- where x\n", "a -- c\n", ""},
        {"SELECT a, row_number() OVER (ORDER BY b) FROM (SELECT b FROM t GROUP BY b ORDER BY c) u WHERE a IN (SELECT 1 ORDER BY "
         "1)",
         "(SELECT b FROM t GROUP BY b ORDER BY c) u", "a IN (SELECT 1 ORDER BY 1)", ""},
    };
    for (const auto& [sql, from, where, orderBy] : cases) {
        EXPECT_EQ(GetFromClause(sql, SqlLexer), from) << sql;
        EXPECT_EQ(GetWhereClause(sql, SqlLexer), where) << sql;
        EXPECT_EQ(GetOrderByClause(sql, SqlLexer), orderBy) << sql;
    }
}

TEST(SqlClauses, AddsAndReplacesConditions) {
    // Expected are the results of adding a=1 and of replacing the condition by it. The old
    // condition goes into parentheses, so that an OR inside it cannot take the new one apart.
    // Where it ends in a line comment, a line break comes before the closing parenthesis, which
    // would otherwise be part of the comment; a new WHERE starts on its own line for the same
    // reason.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SELECT * FROM t", "SELECT * FROM t\nWHERE a=1 ", "SELECT * FROM t WHERE a=1"},
        {"SELECT * FROM t;", "SELECT * FROM t\nWHERE a=1 ;", "SELECT * FROM t WHERE a=1;"},
        {"SELECT * FROM t WHERE b=2 ORDER BY c", "SELECT * FROM t WHERE (b=2) AND a=1  ORDER BY c",
         "SELECT * FROM t WHERE a=1 ORDER BY c"},
        {"SELECT * FROM t WHERE(b=2)ORDER BY c", "SELECT * FROM t WHERE((b=2)) AND a=1 ORDER BY c",
         "SELECT * FROM t WHERE a=1 ORDER BY c"},
        {"SELECT * FROM t WHERE b=2 -- c", "SELECT * FROM t WHERE (b=2 -- c\n) AND a=1 ", "SELECT * FROM t WHERE a=1"},
        {"SELECT * FROM t -- c", "SELECT * FROM t -- c\nWHERE a=1 ", "SELECT * FROM t -- c\nWHERE a=1"},
        {"SELECT * FROM f(1)ORDER BY c", "SELECT * FROM f(1)\nWHERE a=1 ORDER BY c", "SELECT * FROM f(1) WHERE a=1 ORDER BY c"},
        {"UPDATE t SET a=1", "UPDATE t SET a=1", "UPDATE t SET a=1"},
    };
    for (const auto& [sql, added, replaced] : cases) {
        EXPECT_EQ(AddWhereCondition(sql, "a=1", SqlLexer), added);
        EXPECT_EQ(ReplaceWhereCondition(sql, "a=1", SqlLexer), replaced);
        // A blank condition must not leave an empty WHERE or a dangling AND, so the text stays as
        // it is.
        EXPECT_EQ(AddWhereCondition(sql, " ", SqlLexer), sql);
    }
    // Unlike adding, replacing by nothing takes the whole clause out, keyword included.
    EXPECT_EQ(ReplaceWhereCondition("SELECT * FROM t WHERE b=2 ORDER BY c", "", SqlLexer), "SELECT * FROM t ORDER BY c");
    // Setting swaps just the text behind an existing WHERE, whose own blank remains; hence the two
    // blanks before a=1.
    EXPECT_EQ(SetWhereCondition("SELECT * FROM t WHERE b=2 ORDER BY c", "a=1", SqlLexer),
              "SELECT * FROM t WHERE  a=1 ORDER BY c");
    // Here a blank condition keeps the old clause, where ReplaceWhereCondition would remove it.
    EXPECT_EQ(SetWhereCondition("SELECT * FROM t WHERE b=2", " ", SqlLexer), "SELECT * FROM t WHERE b=2");
    EXPECT_EQ(SetWhereCondition("SELECT * FROM t", "a=1", SqlLexer), "SELECT * FROM t\nWHERE a=1 ");
    // A word behind the marker is none of the statement.
    EXPECT_EQ(GetWhereClause("SELECT * FROM t & WHERE x WHERE a", SqlLexer, "&"), "a");
    // The line break that ends the comment has to outlive the removed clause, or LIMIT 1 would
    // become part of the comment.
    EXPECT_EQ(ReplaceWhereCondition("SELECT * FROM t -- c\n WHERE b=2 LIMIT 1", "", SqlLexer), "SELECT * FROM t -- c\n LIMIT 1");
}

TEST(SqlClauses, SetsTheOrder) {
    // Each case holds the SQL, the new order and the result. Semicolons between the entries of an
    // order become commas, except inside quotes: a;"b;c" DESC turns into a,"b;c" DESC. An empty
    // order removes the clause, and a new one goes before LIMIT or the closing semicolon.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SELECT * FROM t ORDER BY x LIMIT 5", "", "SELECT * FROM t LIMIT 5"},
        {"SELECT * FROM t ORDER BY x IS NULL, CASE x WHEN 1 THEN 2 END LIMIT 5", "y", "SELECT * FROM t ORDER BY y LIMIT 5"},
        {"SELECT * FROM t LIMIT 5", "a;\"b;c\" DESC", "SELECT * FROM t ORDER BY a,\"b;c\" DESC LIMIT 5"},
        {"SELECT (SELECT a FROM u ORDER BY a) FROM t;", "y", "SELECT (SELECT a FROM u ORDER BY a) FROM t ORDER BY y;"},
        {"SELECT * FROM t", "", "SELECT * FROM t"},
        {"SELECT * FROM f(1)LIMIT 5", "y", "SELECT * FROM f(1) ORDER BY y LIMIT 5"},
    };
    for (const auto& [sql, orderBy, expected] : cases) EXPECT_EQ(SetOrderByClause(sql, orderBy, SqlLexer), expected);
}

}  // namespace
