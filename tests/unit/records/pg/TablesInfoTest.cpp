/*
 * Checks how ParseTablesInfo, ParseColumnsInfo and TQuerySources read SQL under the PostgreSQL
 * rules of PgSQLInfo. The helpers Tables and Columns flatten a parse result into one string, so
 * that a case is a pair of SQL and expected text, and a wrong order or a surplus entry fails like
 * a wrong name. The tests share no state; a failing case prints its SQL.
 */
#include "records/sql/TablesInfo.h"

#include <gtest/gtest.h>

#include "sql/PgDialect.h"

namespace {

std::string Tables(std::string_view sql) {
    std::string text;
    // A subquery or function has no table name and so starts with the blank, and a table without
    // an alias ends in it: "FROM generate_series(1, 5) g, t" gives " g;t ;".
    for (const auto& table : ParseTablesInfo(sql, PgSQLInfo)) text += table.TableName + " " + table.TableAlias + ";";
    return text;
}

std::string Columns(std::string_view sql) {
    std::string text;
    // Both parts may be empty: a plain column a gives ".a;", while an expression without a usable
    // name, such as count(*), still takes its place as ".;".
    for (const auto& column : ParseColumnsInfo(sql, PgSQLInfo)) text += column.Table + "." + column.Name + ";";
    return text;
}

TEST(TablesInfoTest, FindsTheTablesOfAQuery) {
    // Unquoted names come back in lower case, and quotes stay just where the name needs them: "t"
    // becomes t, "S" keeps its quotes. Tables inside a subquery or a WHERE are not listed.
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT * FROM t1 AS x, T2 JOIN s.\"T 3\" ON f(x.a, 1) = t2.a WHERE b IN (SELECT 1 FROM t4)", "t1 x;t2 ;s.\"T 3\" ;"},
        {"SELECT * FROM generate_series(1, 5) g, t", " g;t ;"},
        {"SELECT * FROM (SELECT * FROM u, v) q LEFT OUTER JOIN t ON true", " q;t ;"},
        {"SELECT * FROM t, LATERAL (SELECT t.a) q, LATERAL f(t.a), (TABLE u) v", "t ; q; f; v;"},
        {"SELECT * FROM (a JOIN (b CROSS JOIN c z) ON a.i = b.i), d", "a ;b ;c z;d ;"},
        {"WITH w AS (SELECT * FROM u) SELECT extract(year FROM d) FROM w, s.w -- FROM x\n GROUP BY 1", " w;s.w ;"},
        {"SELECT 1 FROM \"a.b\".\"c\"\"d\" \"E\", t * natural join u", "\"a.b\".\"c\"\"d\" \"E\";t ;u ;"},
        {"SELECT * FROM \"t\", \"S\".\"u\" AS \"v\" (a, b)", "t ;\"S\".u v;"},
        {"SELECT 1", ""},
        {"UPDATE t SET a = 1", ""},
    };
    for (const auto& [sql, expected] : cases) EXPECT_EQ(Tables(sql), expected) << sql;
}

// Whether all values of a row that come from t are those of one record.
TEST(TablesInfoTest, KnowsHowOftenATableIsThere) {
    const std::pair<const char*, bool> cases[] = {
        {"\n-- All\nSELECT t.a, t.b FROM t WHERE b IN (SELECT b FROM t)", true},
        {"(SELECT * FROM s.\"t\" ORDER BY a) LIMIT 5", true},
        {"SELECT * FROM (SELECT * FROM u JOIN t ON true) q", true},
        {"SELECT * FROM t x, t y", false},
        {"SELECT * FROM u JOIN t ON a IN (SELECT a FROM t)", false},
        {"WITH q (a) AS MATERIALIZED (SELECT a FROM t) SELECT * FROM q WHERE a > 1", true},
        {"WITH q AS (SELECT a FROM t) SELECT * FROM q x, q y", false},
        {"WITH q AS (SELECT a FROM u) SELECT * FROM q x, q y, t", true},
        {"SELECT * FROM f()", false},
        {"SELECT * FROM U&\"\\0074\" x, t y", false},
        {"UPDATE t SET a = 1 RETURNING *", true},
        {"UPDATE t SET a = x.a FROM t x RETURNING *", false},
    };
    // A second mention of t within WHERE does no harm, but one in the same FROM, in a join
    // condition or through a WITH query that is used twice makes the answer false, since values
    // could then come from two records.
    for (const auto& [sql, isOne] : cases) EXPECT_EQ(TQuerySources(sql, PgSQLInfo).HasOneRecordOf("t"), isOne) << sql;
}

TEST(TablesInfoTest, FindsTheColumnsOfAQuery) {
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT a, T.B AS c, s.t.\"D\" d, *, t.*, count(*), f(a, b) x, 1, 'a,b' FROM t", ".a;t.b;s.t.D;.*;t.*;.;.;.;.;"},
        {"SELECT DISTINCT ON (a, b) a, (SELECT c, d FROM u) FROM t", ".a;.;"},
        {"SELECT DISTINCT a AS not, t.or AS is, b AS case FROM t", ".a;t.or;.b;"},
        {"SELECT ALL a || b, c, (t.d).*, ARRAY[a, b], set FROM t", ".a;.c;.*;.array;.set;"},
    };
    for (const auto& [sql, expected] : cases) EXPECT_EQ(Columns(sql), expected) << sql;
}

}  // namespace
