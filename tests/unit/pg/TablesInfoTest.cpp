/*
 * Checks the parser that finds the tables and the result columns of a query, without a server.
 * Tables and Columns flatten the parser's lists into one text, so a wrong order, a missing entry
 * or an extra one shows in a single comparison.
 */
#include "sql/TablesInfo.h"

#include <gtest/gtest.h>

#include "sql/PgDialect.h"

namespace {

std::string Tables(std::string_view sql) {
    std::string text;
    for (const auto& table : ParseTablesInfo(sql, PgSQLInfo)) text += table.TableName + " " + table.TableAlias + ";";
    return text;
}

std::string Columns(std::string_view sql) {
    std::string text;
    for (const auto& column : ParseColumnsInfo(sql, PgSQLInfo)) text += column.Table + "." + column.Name + ";";
    return text;
}

TEST(TablesInfoTest, FindsTheTablesOfAQuery) {
    // What is no plain table, such as a function, a subquery or a WITH name, still takes its place
    // as an empty entry, and tables inside subqueries are left out. Unquoted names turn to lower
    // case, quoted ones keep their quotes.
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT * FROM t1 AS x, T2 JOIN s.\"T 3\" ON f(x.a, 1) = t2.a WHERE b IN (SELECT 1 FROM t4)", "t1 x;t2 ;s.\"T 3\" ;"},
        {"SELECT * FROM generate_series(1, 5) g, t", " ;t ;"},
        {"SELECT * FROM (SELECT * FROM u, v) q LEFT OUTER JOIN t ON true", " ;t ;"},
        {"SELECT * FROM t, LATERAL (SELECT t.a) q, LATERAL f(t.a), (TABLE u) v", "t ; ; ; ;"},
        {"SELECT * FROM (a JOIN (b CROSS JOIN c z) ON a.i = b.i), d", "a ;b ;c z;d ;"},
        {"WITH w AS (SELECT * FROM u) SELECT extract(year FROM d) FROM w, s.w -- FROM x\n GROUP BY 1", " ;s.w ;"},
        {"SELECT 1 FROM \"a.b\".\"c\"\"d\" \"E\", t * natural join u", "\"a.b\".\"c\"\"d\" \"E\";t ;u ;"},
        {"SELECT 1", ""},
        {"UPDATE t SET a = 1", ""},
    };
    for (const auto& [sql, expected] : cases) EXPECT_EQ(Tables(sql), expected) << sql;
}

TEST(TablesInfoTest, FindsTheColumnsOfAQuery) {
    // Calls and constants leave ".;", but a || b gives its first column. A name assigned with AS
    // does not count: T.B AS c is t.b.
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT a, T.B AS c, s.t.\"D\" d, *, t.*, count(*), f(a, b) x, 1, 'a,b' FROM t", ".a;t.b;s.t.D;.*;t.*;.;.;.;.;"},
        {"SELECT DISTINCT ON (a, b) a, (SELECT c, d FROM u) FROM t", ".a;.;"},
        {"SELECT ALL a || b, c, (t.d).* FROM t", ".a;.c;.*;"},
    };
    for (const auto& [sql, expected] : cases) EXPECT_EQ(Columns(sql), expected) << sql;
}

}  // namespace
