#include "sql/ParsedSql.h"

#include <gtest/gtest.h>

namespace {

using enum TParsedSQLType;

std::string Join(const std::vector<std::string>& names) {
    std::string all;
    for (const auto& name : names) all += (all.empty() ? "" : ",") + name;
    return all;
}

TEST(CommandText, NumbersMarkers) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SELECT * FROM t WHERE a = :a OR b = :A OR c = :\"b \"\"c\"", "SELECT * FROM t WHERE a = $1 OR b = $2 OR c = $3",
         "a,b \"c"},
        {"SELECT ?, :2, ?, :from", "SELECT $1, $2, $3, $4", "p1,2,p2,from"},
        {"SELECT d \\? 'k', d \\?| :k", "SELECT d ? 'k', d ?| $1", "k"},
        {"SELECT x::int4, :x::text, y :: \"T\"", "SELECT x::int4, $1::text, y :: \"T\"", "x"},
        {"SELECT 1 WHERE true AND:b AND?=?OR 1<:c", "SELECT 1 WHERE true AND $1 AND $2=$3 OR 1<$4", "b,p1,p2,c"},
        {"SELECT :j#>'{a}'", "SELECT $1#>'{a}'", "j"},
        {"SELECT $1, a$b, 10 : x", "SELECT $1, a$b, 10 : x", ""},
        // Nothing inside literals, names and comments is a marker.
        {"SELECT ':a', 'it''s :a', \":a\" -- :a\n, /* :a /* :a */ :a */ :b",
         "SELECT ':a', 'it''s :a', \":a\" -- :a\n, /* :a /* :a */ :a */ $1", "b"},
        {"SELECT E'\\' :a', e'\\\\', :b, 'c\\', :d, E'x''\\' :e'", "SELECT E'\\' :a', e'\\\\', $1, 'c\\', $2, E'x''\\' :e'",
         "b,d"},
        // Subscripts and slices.
        {"SELECT a[1:2], a[:i], a[1::n], a[1::int4], a[?:?]", "SELECT a[1:2], a[$1], a[1:$2], a[1::int4], a[$3:$4]", "i,n,p1,p2"},
        {"SELECT (b)[:i::int], c[1][:2], d[f(1::x.y)]", "SELECT (b)[$1::int], c[1][:2], d[f(1::x.y)]", "i"},
        {"SELECT ARRAY[:1, 'sad'::mood], ARRAY[[:2],[a[:3]]]", "SELECT ARRAY[$1, 'sad'::mood], ARRAY[[$2],[a[:3]]]", "1,2"},
        // Each comparison may need another type.
        {"SELECT (:a BETWEEN b AND t.c), ? NOT between d AND now() AS ok, e = :a IN (b, f(:c)) IS NULL",
         "SELECT (($1 >= b AND $2 <= t.c)), (NOT ($3 >= d AND $4 <= now())) AS ok, e = ($5 = b OR $6 = f($7)) IS NULL", "a,p1,c"},
        {"SELECT :a BETWEEN b AND c::int, :a /**/ NOT IN (b, c), :a BETWEEN SYMMETRIC b AND c, :a IN (b, 2), -:a IN (b, c)",
         "SELECT $1 BETWEEN b AND c::int, $2 /**/ NOT IN (b, c), $3 BETWEEN SYMMETRIC b AND c, $4 IN (b, 2), -$5 IN (b, c)", "a"},
        // What is broken is left to the server.
        {"SELECT :a BETWEEN b, :a IN (b, c", "SELECT $1 BETWEEN b, $2 IN (b, c", "a"},
        {"SELECT (a[:b) :", "SELECT (a[$1) :", "b"},
        {"SELECT 1 WHERE a < :a + (1", "SELECT 1 WHERE a < $1 + (1", "a"},
        {"SELECT 'open :a", "SELECT 'open :a", ""},
    };
    for (const auto& [text, expected, params] : cases) {
        const ParsedSql sql = ParseSql(text);
        EXPECT_EQ(sql.Text, expected);
        EXPECT_EQ(Join(sql.Params), params) << text;
        EXPECT_FALSE(sql.HasDollarQuotes) << text;
        int number = 0;
        for (const auto& marker : sql.Markers) {
            EXPECT_EQ(sql.Text.substr(marker.Start, marker.End - marker.Start), "$" + std::to_string(++number)) << text;
        }
    }
}

// The server compares expressions there.
TEST(CommandText, MergesEqualMarkersWhereRowsAreGrouped) {
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT f(:u, a), :b FROM t WHERE :u IS NULL OR c = :u GROUP BY f(:U, a), :b::int",
         "SELECT f($1, a), $2 FROM t WHERE $3 IS NULL OR c = $4 GROUP BY f($1, a), $5::int"},
        {"SELECT round(a / :a, 1), sum(b * :a) FROM t GROUP BY A / :a",
         "SELECT round(a / $1, 1), sum(b * $2) FROM t GROUP BY A / $1"},
        {"SELECT DISTINCT a + :a FROM t ORDER BY a + :a", "SELECT DISTINCT a + $1 FROM t ORDER BY a + $1"},
        {"SELECT a + :a * b FROM t GROUP BY a + (:a * b)", "SELECT a + $1 * b FROM t GROUP BY a + ($1 * b)"},
        {"SELECT a + :a * 2 FROM t GROUP BY (a + (:a * 2))", "SELECT a + $1 * 2 FROM t GROUP BY (a + ($1 * 2))"},
        {"SELECT a / :a FROM t WHERE b = :a OR (c = :a) GROUP BY a / :a",
         "SELECT a / $1 FROM t WHERE b = $2 OR (c = $3) GROUP BY a / $1"},
        {"SELECT (SELECT 1 FROM u WHERE b = :a) FROM t WHERE c IN (SELECT :a) GROUP BY (SELECT 1 FROM u WHERE b = :a)",
         "SELECT (SELECT 1 FROM u WHERE b = $1) FROM t WHERE c IN (SELECT $2) GROUP BY (SELECT 1 FROM u WHERE b = $1)"},
        {"SELECT \"a\" % :a b, f((t.b::int) + :a), sum(a * c * :a) FROM t GROUP BY t.a % (:a), f(CAST(b AS int) + :a)",
         "SELECT \"a\" % $1 b, f((t.b::int) + $2), sum(a * c * $3) FROM t GROUP BY t.a % ($1), f(CAST(b AS int) + $2)"},
        {"SELECT least(a, :a), least(b, :a), c || (:a - d), count(*) FILTER (WHERE a = :a) FROM t GROUP BY ROLLUP (c, :a - t.d)",
         "SELECT least(a, $1), least(b, $2), c || ($3 - d), count(*) FILTER (WHERE a = $4) FROM t GROUP BY ROLLUP (c, $3 - t.d)"},
        {"SELECT a >= :a::date b, c IN (:b, 1) d, round(e, 2) * :a f FROM t GROUP BY a >= :a::date, c IN (:b, 1), round(e, 2) * "
         ":a",
         "SELECT a >= $1::date b, c IN ($2, 1) d, round(e, 2) * $3 f FROM t GROUP BY a >= $1::date, c IN ($2, 1), round(e, 2) * "
         "$3"},
        {"SELECT a + CAST(:a AS int), b + CAST(:a AS interval) FROM t GROUP BY a, b + CAST(:a AS interval)",
         "SELECT a + CAST($1 AS int), b + CAST($2 AS interval) FROM t GROUP BY a, b + CAST($2 AS interval)"},
        {"UPDATE t SET a = :a, b = :a, c = (SELECT count(DISTINCT d) FROM u)",
         "UPDATE t SET a = $1, b = $2, c = (SELECT count(DISTINCT d) FROM u)"},
        {"SELECT 1 WHERE a IS DISTINCT FROM :a OR b IS NOT DISTINCT FROM :a",
         "SELECT 1 WHERE a IS DISTINCT FROM $1 OR b IS NOT DISTINCT FROM $2"},
    };
    for (const auto& [text, expected] : cases) {
        const auto sql = ParseSql(text);
        EXPECT_EQ(sql.Text, expected);
        EXPECT_EQ(sql.Bound.size(), sql.Places.size());
        for (const auto& marker : sql.Markers) EXPECT_EQ(sql.Text[marker.Start], '$') << text;
    }
}

TEST(CommandText, KeepsEqualNamesApartOnRequest) {
    const ParsedSql sql = ParseSql("SELECT :a, :A", false);
    EXPECT_EQ(sql.Text, "SELECT $1, $2");
    EXPECT_EQ(Join(sql.Params), "a,A");
}

TEST(CommandText, TellsWhereMarkersStand) {
    const std::pair<const char*, const char*> cases[] = {
        {"INSERT INTO t (a, b) VALUES (:a, :b * 2), (:c, lower(:d)) RETURNING coalesce(:e, 1)", "clcf-"},
        {"INSERT INTO t SELECT :a, :b AS b, 1 + :c, :d::int FROM x WHERE y = :e", "ccltx"},
        {"INSERT INTO t SELECT :a FROM x UNION SELECT :b", "--"},
        {"INSERT INTO t SELECT * FROM (VALUES (:a)) v", "l"},
        {"UPDATE t SET a = :a, b[:b] = :c, d = :d = :e, f = (SELECT 1 WHERE x = :f UNION SELECT 2), g = :g WHERE h = :h",
         "c-c--xcx"},
        {"UPDATE t SET (a, b) = (:a, 2 * :b), (c, d) = ROW(:c, :d), e = f(:e) FROM x", "clccf"},
        {"INSERT INTO t VALUES (:a) ON CONFLICT (a) DO UPDATE SET b = :b, c = t.c + :c WHERE t.a = :a", "ccox"},
        {"MERGE INTO t USING x ON x.a = :a WHEN MATCHED THEN UPDATE SET b = :b WHEN NOT MATCHED THEN INSERT VALUES (:c)", "xcc"},
        {"WITH w AS (UPDATE t SET a = :a RETURNING b) SELECT :b, (:c) FROM w", "cll"},
        {"SELECT :a::text, cast ( :b AS text), CAST(1 + :c AS int), :d || :a::text, :e + :e::int, f(:f :: int)", "ttlotott"},
        {"SELECT f(1, :a, :b + 1, (:c)), :d AT TIME ZONE :e, x IN (:f), concat(:g, :h || 1), greatest(:i)", "flfffxaol"},
        {"SELECT 1 WHERE :a IS NULL OR NOT (:b) IS NOT NULL AND b + :c IS NULL AND :d IS TRUE AND f(:e) IS NULL", "aaoxf"},
        {"SELECT concat(:a), 1 WHERE :b IS NULL UNION SELECT 2 WHERE x BETWEEN 1 AND :c IS NULL ORDER BY :d IS NULL", "aaxa"},
        {"SELECT own.concat(:a), row(:b, 1), date(:c), extract(day FROM :d), a IS DISTINCT FROM :e, :f = ANY(b)", "flfmxx"},
        {"SELECT row(:a)::text, (:b)::text, row(a) = row(:c) FROM t WHERE (a) = ROW((:d))", "ltx-"},
        {"UPDATE t SET (a, b) = (SELECT a, :a), c = (SELECT :b UNION SELECT :c)", "l--"},
        {"SELECT (:a, 1) < (:b, c), (a, :c, :d) = (:e, 1, :f)", "--x-x-"},
        {"SELECT (a, b) < (:a,, :b)", "xx"},
        {"SELECT DISTINCT (a, :a) FROM t WHERE (a, b) > (:b, :c) AND (a, b) IN ((:d, :e), (:f, 1))", "fxxxxx"},
        {"SELECT 1 WHERE a IN (SELECT :a UNION SELECT :b) AND b IN (:c)", "--x"},
        {"SELECT set, a = :a, b * (:b), (:c) / b FROM t", "xoo"},
        {"UPDATE t SET a = :a IS NULL, b = :b IN (1, 2), c = :c BETWEEN 1 AND 2 WHERE d < :d + interval '1 day' AND e < :e + 1",
         "a-xol"},
        {"UPDATE t SET a = :a::timestamp with time zone, b = :b; INSERT INTO t WITH w AS (SELECT 1) SELECT :c", "tcc"},
        {"SELECT CASE WHEN a THEN :a * b ELSE :b END, f(a::timestamp with time zone, :c), concat(a, insert, :d)", "o-fa"},
        {"INSERT INTO t SELECT (a, b) = (:a, :b), :c FROM s ORDER BY a OFFSET 1; SELECT ROW(a, :d)", "xxcl"},
        {"SELECT 1 WHERE date_trunc('month', a) = :a AND :b < max(b) AND count(*) > :c AND left(a, 1) = :d", "fxxx"},
        {"SELECT a * (1 + :a / 100), round(a * (1 + :b / 100), 2), round(:c * a), a % :d, :e - b", "lLoOo"},
        {"WITH w AS (INSERT INTO t VALUES (:a)) SELECT 1 WHERE (a IN (:b, :c)) UNION SELECT 2", "cxx"},
        {"SELECT $$ :a $$, :b; UPDATE t SET c = :c", "lc"},
        {"SELECT 1 WHERE a ->> 'b' = :a AND date '2024-02-03' < :b AND 'c' = :c AND d @> :d AND :e <@ d AND d && :f", "xx---o"},
        {"INSERT INTO t VALUES (1, ROW(:a, 2)::pair, (:b, 3) OVERLAPS (4, 5)); SELECT :c NOT BETWEEN a AND 5", "cfx"},
    };
    for (const auto& [text, expected] : cases) {
        std::string found;
        for (const auto& place : ParseSql(text).Places)
            found += (place.IsExact ? "CTXALOFM-" : "ctxalofm-")[static_cast<int>(place.Kind)];
        EXPECT_EQ(found, expected) << text;
    }
}

TEST(CommandText, IsReadOnceWhileItIsKnown) {
    ParsedTexts texts;
    const auto first = texts.Find("SELECT :a", SqlMarkers::All, false);
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::All, false), first);
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::None, false)->Text, "SELECT :a");
    for (int i = 0; i < 200; ++i) texts.Find("SELECT " + std::string(1000, '1') + std::to_string(i), SqlMarkers::All, false);
    EXPECT_EQ(first.use_count(), 1);
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::All, false)->Text, "SELECT $1");
}

// The server knows no parameters inside a dollar block: those are counted apart.
TEST(CommandText, FindsMarkersInDollarBlocks) {
    const ParsedSql block = ParseSql("DO $$ BEGIN x := 1; PERFORM :x, 'it :y'; END $$");
    EXPECT_EQ(block.Text, "DO $$ BEGIN x := 1; PERFORM $0, 'it :y'; END $$");
    EXPECT_TRUE(block.HasDollarQuotes && block.HasDollarMarkers && !block.HasSeveralStatements);
    EXPECT_TRUE(block.Bound.empty());

    const ParsedSql mixed = ParseSql("SELECT $a$:x $b$ ? $b$:z$a$, :y, :x, $$none$$, '$$', :y");
    EXPECT_EQ(mixed.Text, "SELECT $a$$0 $b$ $0 $b$ $0$a$, $1, $2, $$none$$, '$$', $3");
    EXPECT_EQ(Join(mixed.Params), "x,p1,z,y");
    EXPECT_EQ(mixed.Bound, (std::vector<int>{3, 0, 3}));
    std::string inBlock;
    for (const auto& marker : mixed.Markers) inBlock += marker.Number == 0 ? 'b' : '-';
    EXPECT_EQ(inBlock, "bbb---");

    const ParsedSql plain = ParseSql("SELECT $$:$$, :x");
    EXPECT_TRUE(plain.HasDollarQuotes && !plain.HasDollarMarkers);
    EXPECT_EQ(plain.Text, "SELECT $$:$$, $1");

    const ParsedSql body = ParseSql("SELECT $a$x[a:b] ? $b$:z$b$ \\?$a$, :y", true, SqlMarkers::NotInBlocks);
    EXPECT_EQ(body.Text, "SELECT $a$x[a:b] ? $b$:z$b$ ?$a$, $1");
    EXPECT_EQ(Join(body.Params), "y");
}

TEST(CommandText, TellsTheKindOfStatement) {
    const std::pair<const char*, TParsedSQLType> cases[] = {
        {"", qtUnknown},
        {"/* x */ SELECT f(1)", qtSelectProc},
        {"SELECT extract(year FROM now())", qtSelectProc},
        {"SELECT 1 IS DISTINCT FROM 2", qtSelectProc},
        {"SELECT a, set FROM t", qtSelect},
        {"SELECT a AS into, u.not AS is FROM t", qtSelect},
        {"CREATE TABLE t AS SELECT a AS with FROM u", qtUnknown},
        {"SELECT a INTO b FROM t", qtSelectInto},
        {"(SELECT 1) UNION (SELECT 2)", qtSelect},
        {"CREATE VIEW v AS SELECT 1 UNION SELECT 2", qtUnknown},
        {"INSERT INTO t VALUES (1)", qtInsert},
        {"insert into t values (1) returning id", qtInsertReturning},
        {"INSERT INTO t(conflict) VALUES (1)", qtInsert},
        {"INSERT INTO t VALUES (1) ON CONFLICT DO NOTHING", qtInsertOnConflict},
        {"INSERT INTO t VALUES (1) ON CONFLICT DO NOTHING RETURNING id", qtInsertOnConflictReturning},
        {"UPDATE t SET a = 1 RETURNING a", qtUpdateReturning},
        {"DELETE FROM t", qtDelete},
        {"WITH w AS (SELECT 1) DELETE FROM t", qtDelete},
        {"WITH delete(a) AS (SELECT 1) INSERT INTO t SELECT a FROM delete", qtInsert},
        {"WITH RECURSIVE update(a) AS NOT MATERIALIZED (SELECT 1), w AS (DELETE FROM t RETURNING a) INSERT INTO u SELECT 1",
         qtInsert},
        {"WITH w AS (INSERT INTO t VALUES (1) RETURNING a) SELECT a FROM w", qtSelect},
        {"MERGE INTO t USING u ON true WHEN MATCHED THEN DELETE", qtMerge},
        {"SHOW search_path", qtSelect},
        {"SHOW TIME ZONE", qtSelect},
        {"COPY t FROM STDIN", qtCopyIn},
        {"COPY (SELECT 1) TO STDOUT WITH CSV", qtCopyOut},
        {"COPY t FROM STDOUT", qtCopyIn},
        {"COPY stdin FROM '/x'", qtUnknown},
        {"CALL p(1)", qtCallProc},
        {"EXECUTE x", qtExecuteBlock},
        {"DELETE FROM t; SELECT 1 RETURNING", qtDelete},
    };
    for (const auto& [text, type] : cases) EXPECT_EQ(ParseSql(text).Type, type) << text;
}

// A list of rows must do exactly what the rows would do one by one, and no value may get lost.
TEST(CommandText, RepeatsOnlyRowsThatStandAlone) {
    const std::pair<const char*, const char*> cases[] = {
        {"INSERT INTO t (a, b) VALUES (:a, :b)", "($1, $2)"},
        {"INSERT INTO values VALUES (:a::numeric(10,2), -1, 'x', DEFAULT, null, :b::int[], :c) RETURNING id, a;",
         "($1::numeric(10,2), -1, 'x', DEFAULT, null, $2::int[], $3)"},
        {"INSERT INTO m(a, b) VALUES (:a, CURRENT_DATE) RETURNING a || 'y'", "($1, CURRENT_DATE)"},
        {"INSERT INTO m(a, b) VALUES (:a || 'x', :b)", ""},
        {"INSERT INTO m(a, b) VALUES (:a, $1)", ""},
        {"INSERT INTO m(a) SELECT a FROM n UNION VALUES (:a)", ""},
        {"INSERT INTO m(a) (SELECT a FROM n) EXCEPT VALUES (:a::int)", ""},
        {"INSERT INTO m(a) VALUES (:a) RETURNING coalesce(a, 0)", ""},
        {"INSERT INTO m(a) VALUES (:a) RETURNING :b::int", ""},
        {"INSERT INTO m(a) VALUES (:a) RETURNING a + :b", ""},
        {"INSERT INTO m(a) VALUES (:a),(:b)", ""},
        {"INSERT INTO m(a) SELECT f(:a)", ""},
        {"INSERT INTO m(a) VALUES ((SELECT max(a) FROM m) + :a)", ""},
        {"INSERT INTO m(a) VALUES (f(:a))", ""},
        {"INSERT INTO m(a) VALUES (:a::int IN (SELECT a FROM m))", ""},
        {"INSERT INTO m(a) VALUES (:a) ON CONFLICT (a) DO UPDATE SET b = 1", ""},
        {"WITH d AS (DELETE FROM n) INSERT INTO m(a) VALUES (:a)", ""},
        {"INSERT INTO m(a) VALUES (:a); DELETE FROM n", ""},
        {"UPDATE m SET a = :a", ""},
    };
    for (const auto& [text, row] : cases) {
        const ParsedSql sql = ParseSql(text);
        EXPECT_EQ(sql.Text.substr(sql.ValuesStart, sql.ValuesEnd - sql.ValuesStart), row) << text;
        EXPECT_EQ(sql.CanRepeatValues(), *row != 0) << text;
    }
}

}  // namespace
