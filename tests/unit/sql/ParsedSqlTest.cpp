/*
 * Checks the parser that turns SQL with :name and ? markers into text with $1, $2 and so on for
 * the server, and collects facts about it on the way. Each test feeds whole statements to the
 * parser and looks at one side of the result, such as the numbers, the place of each marker or the
 * kind of statement. Three lists belong together: Params holds the names, Markers the positions in
 * the new text, and Bound leads from a server number to its name.
 */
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
    // Each row holds the input, the new text and the names. A repeated name gets a new number each
    // time but is listed once, whatever its case: :a and :A become $1 and $2 with the one name a.
    // A ? is named by a count of its own, so ?, :2, ?, :from gives p1, 2, p2, from. A backslash
    // before ? keeps it as an operator and is dropped.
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
        // What is broken is left to the server.
        {"SELECT :a BETWEEN b, :a IN (b, c", "SELECT $1 BETWEEN b, $2 IN (b, c", "a"},
        {"SELECT (a[:b) :", "SELECT (a[$1) :", "b"},
        {"SELECT 1 WHERE a < :a + (1", "SELECT 1 WHERE a < $1 + (1", "a"},
        {"SELECT 'open :a", "SELECT 'open :a", ""},
    };
    // In a subscript a colon may also part two bounds: a[1:2] stays as it is, a[:i] holds a
    // marker, and a[1::n] is the bound 1, a colon and the marker n, while a[1::int4] remains a
    // cast.
    for (const auto& [text, expected, params] : cases) {
        const ParsedSql sql = ParseSql(text);
        EXPECT_EQ(sql.Text, expected);
        EXPECT_EQ(Join(sql.Params), params) << text;
        EXPECT_FALSE(sql.HasDollarQuotes) << text;
        // Start and End are offsets in the new text and not in the input; without dollar blocks
        // the numbers run from 1 in the order of the text.
        int number = 0;
        for (const auto& marker : sql.Markers) {
            EXPECT_EQ(sql.Text.substr(marker.Start, marker.End - marker.Start), "$" + std::to_string(++number)) << text;
        }
    }
}

// The server compares expressions where rows are grouped, and would take a value with another number for another one.
TEST(CommandText, GroupsByTheSameValue) {
    // Markers in an expression that is repeated under GROUP BY get the same number in both places.
    // In the first row a / :v and the a / :V inside f share $1, while the markers in WHERE have $3
    // and $4 to themselves. Case, spaces and needless parentheses do not matter: F( :u,at ) is
    // taken for f(:u, at), and a + :n * 2 for a + (:n * 2).
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT a / :v, ?, $$ :v $$ FROM t WHERE b / :v > :v GROUP BY f(a / :V), ?",
         "SELECT a / $1, $2, $$ $0 $$ FROM t WHERE b / $3 > $4 GROUP BY f(a / $1), $5"},
        {"SELECT f(:u, at), f(:u, day) FROM t GROUP BY ROLLUP (1) HAVING F( :u,at ) > 1",
         "SELECT f($1, at), f($2, day) FROM t GROUP BY ROLLUP (1) HAVING F( $1,at ) > 1"},
        {"SELECT a / :n * :n, (:n) * a, :n * t.a FROM t GROUP BY a / :n, :n * a + 1",
         "SELECT a / $1 * $2, ($3) * a, $4 * t.a FROM t GROUP BY a / $1, $5 * a + 1"},
        {"SELECT max(a) > :n, max(b) > :n, -:n + a FROM t GROUP BY a + (:n * 2) HAVING max(a) > :n AND -:n + a < a + :n * 2",
         "SELECT max(a) > $1, max(b) > $2, -$3 + a FROM t GROUP BY a + ($4 * 2) HAVING max(a) > $1 AND -$3 + a < a + $4 * 2"},
        {"SELECT a BETWEEN :v AND :w, a IN (:v, 1), b IN (:v, 1) FROM t GROUP BY a BETWEEN :v AND :w, a IN (:v, 1)",
         "SELECT a BETWEEN $1 AND $2, a IN ($3, 1), b IN ($4, 1) FROM t GROUP BY a BETWEEN $1 AND $2, a IN ($3, 1)"},
        {"SELECT a * b ^ :n, b ^ :n::int, x AND a IS DISTINCT FROM :v, a IN ((:v)), a SIMILAR TO :v FROM t "
         "GROUP BY b ^ :n, a IS DISTINCT FROM :v, a IN ((:v)), a SIMILAR TO :v",
         "SELECT a * b ^ $1, b ^ $2::int, x AND a IS DISTINCT FROM $3, a IN (($4)), a SIMILAR TO $5 FROM t "
         "GROUP BY b ^ $1, a IS DISTINCT FROM $3, a IN (($4)), a SIMILAR TO $5"},
        {"SELECT CASE a WHEN 1 THEN :v END, :v, :v FROM t GROUP BY CASE a WHEN 1 THEN :v END",
         "SELECT CASE a WHEN 1 THEN $1 END, $2, $3 FROM t GROUP BY CASE a WHEN 1 THEN $1 END"},
        {"SELECT a = :v FROM t GROUP BY a = :v UNION SELECT a = :v FROM u GROUP BY a = :v",
         "SELECT a = $1 FROM t GROUP BY a = $1 UNION SELECT a = $2 FROM u GROUP BY a = $2"},
        {"WITH b AS (UPDATE t SET at = :v), c AS (UPDATE u SET at = :v) SELECT DISTINCT left(a, :n) FROM d ORDER BY left(a, :n)",
         "WITH b AS (UPDATE t SET at = $1), c AS (UPDATE u SET at = $2) SELECT DISTINCT left(a, $3) FROM d ORDER BY left(a, $3)"},
        {"SELECT max(a) FILTER (WHERE c) > :v, max(b) FILTER (WHERE c) > :v, a / :n m, (:n) FROM t GROUP BY 3 HAVING a / :n > 1",
         "SELECT max(a) FILTER (WHERE c) > $1, max(b) FILTER (WHERE c) > $2, a / $3 m, ($4) FROM t GROUP BY 3 HAVING a / $3 > 1"},
        {"SELECT f(a, :n) + 1, 1 - f(a, :n), 2 + a / :n, :n * a m FROM t GROUP BY f(a, :n), a / :n, :n * a ORDER BY :n * a DESC",
         "SELECT f(a, $1) + 1, 1 - f(a, $1), 2 + a / $2, $3 * a m FROM t GROUP BY f(a, $1), a / $2, $3 * a ORDER BY $3 * a DESC"},
        {"SELECT DISTINCT a > :v, b + a > :v, c::a > :v, a > :v::date, a > :v / b, b = ANY(:v), a = ANY(:v)::int FROM t",
         "SELECT DISTINCT a > $1, b + a > $2, c::a > $3, a > $4::date, a > $5 / b, b = ANY($6), a = ANY($7)::int FROM t"},
        {"SELECT DISTINCT :v < t.a, :v < t.b, ANY(ARRAY[:v]::date[]), ANY(ARRAY[:v]::time[]), a || :v, a || :v + b FROM t",
         "SELECT DISTINCT $1 < t.a, $2 < t.b, ANY(ARRAY[$3]::date[]), ANY(ARRAY[$4]::time[]), a || $5, a || $6 + b FROM t"},
        {"SELECT DISTINCT ON (a) a / :n, a BETWEEN 1 AND :v FROM t GROUP BY a / :n, 2 HAVING true AND a BETWEEN 1 AND :v",
         "SELECT DISTINCT ON (a) a / $1, a BETWEEN 1 AND $2 FROM t GROUP BY a / $1, 2 HAVING true AND a BETWEEN 1 AND $2"},
        {"INSERT INTO t SELECT a FROM u WHERE a > :v GROUP BY a HAVING a > :v ON CONFLICT (a) DO NOTHING RETURNING a > :v",
         "INSERT INTO t SELECT a FROM u WHERE a > $1 GROUP BY a HAVING a > $1 ON CONFLICT (a) DO NOTHING RETURNING a > $2"},
        {"SELECT (SELECT b FROM u WHERE a > :v LIMIT :n), (SELECT c FROM u LIMIT :n) FROM t "
         "GROUP BY ROLLUP ((select b  FROM u WHERE a > :v LIMIT :n), a)",
         "SELECT (SELECT b FROM u WHERE a > $1 LIMIT $2), (SELECT c FROM u LIMIT $3) FROM t "
         "GROUP BY ROLLUP ((select b  FROM u WHERE a > $1 LIMIT $2), a)"},
        {"SELECT a IN (SELECT b FROM u WHERE b > :v) FROM t GROUP BY 1 UNION SELECT a IN (SELECT b FROM u WHERE b > :v) FROM v",
         "SELECT a IN (SELECT b FROM u WHERE b > $1) FROM t GROUP BY 1 UNION SELECT a IN (SELECT b FROM u WHERE b > $2) FROM v"},
        {"SELECT DISTINCT FROM (WITH a AS (SELECT 1), b AS (SELECT :v) TABLE b), "
         "(WITH a AS (SELECT 2), b AS (SELECT :v) TABLE b)",
         "SELECT DISTINCT FROM (WITH a AS (SELECT 1), b AS (SELECT $1) TABLE b), "
         "(WITH a AS (SELECT 2), b AS (SELECT $2) TABLE b)"},
        {"SELECT (SELECT max(c) FROM (VALUES (a), (:v)) w(c)) FROM t GROUP BY (SELECT max(c) FROM (VALUES (a), (:v)) w(c))",
         "SELECT (SELECT max(c) FROM (VALUES (a), ($1)) w(c)) FROM t GROUP BY (SELECT max(c) FROM (VALUES (a), ($1)) w(c))"},
        {"SELECT 1 FROM ((SELECT :v) UNION SELECT DISTINCT a FROM t) b, ((SELECT :v) UNION SELECT b FROM t) c",
         "SELECT 1 FROM ((SELECT $1) UNION SELECT DISTINCT a FROM t) b, ((SELECT $2) UNION SELECT b FROM t) c"},
        {"SELECT (SELECT :v + a) FROM t GROUP BY (SELECT :v + a) UNION SELECT 1",
         "SELECT (SELECT $1 + a) FROM t GROUP BY (SELECT $1 + a) UNION SELECT 1"},
        {"SELECT a / :v, a / :v FROM t ORDER BY a / :v", "SELECT a / $1, a / $2 FROM t ORDER BY a / $3"},
    };
    // Precedence decides what counts as an expression: in a * b ^ :n the part b ^ :n is a whole
    // operand and shares $1, but in b ^ :n::int the cast belongs to the marker, which gets $2. The
    // two sides of a UNION share no numbers. DISTINCT ties the select list to ORDER BY much as
    // grouping does; in the last row there is neither, so three equal expressions get three
    // numbers.
    for (const auto& [text, expected] : cases) EXPECT_EQ(ParseSql(text).Text, expected);
    std::string condition = "a > 0";
    for (int i = 0; i < 1000; ++i) condition += " AND a <> " + std::to_string(i);
    // The parts for b and c differ in one word near the start and then agree for a thousand
    // conditions, yet must be kept apart. The part for b appears twice and shares its number, so
    // Bound has two entries; a third would mean that the repetition was missed.
    const auto part = [&](const std::string& column) { return "f((SELECT " + column + " FROM u WHERE " + condition + "), :v)"; };
    const auto parts = "SELECT " + part("b") + ", " + part("c") + " FROM t GROUP BY " + part("b");
    EXPECT_EQ(ParseSql(parts).Bound.size(), 2u) << "however long they are";
}

TEST(CommandText, FindsMarkersBesideColumns) {
    // c: compared with a column, s: stored in one, u: nothing tells the type, -: elsewhere
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT 1 FROM t WHERE a = ? AND t.a <> ? AND \"a b\" >= (?) OR NOT s.t.date < ?", "cccc"},
        {"SELECT 1 FROM t WHERE ? = a AND ((?)) > t.a AND ? <= a.b GROUP BY c", "ccc"},
        {"SELECT 1 WHERE a BETWEEN ? AND ? AND a NOT BETWEEN f(1, 2) AND ? AND b AND ? AND ? BETWEEN a AND b", "ccc-c"},
        {"SELECT 1 WHERE a BETWEEN 1 AND ? IS NOT NULL AND a = ? IS NOT NULL", "cc"},
        {"UPDATE t SET a = ? IS NULL, b = ? BETWEEN 1 AND 2, c = ? IN (1, 2)", "---"},
        {"SELECT 1 WHERE a IN (?, ?, 5, ?) AND t.a NOT IN (?) AND f(a) IN (?) AND ? IN (a, b) AND a IN (SELECT ?)", "cccc---"},
        {"SELECT 1 WHERE a IS DISTINCT FROM ? OR a IS NOT DISTINCT FROM ? OR ? IS DISTINCT FROM a OR ? IS NOT NULL", "cccu"},
        {"SELECT 1 WHERE a OPERATOR(pg_catalog.=) ? AND b OPERATOR(x.+) ? AND coalesce(?, a) IS NULL AND (?) IS NULL", "c--u"},
        {"SELECT 1 WHERE a LIKE ? AND a NOT ILIKE ? AND a LIKE ? || '%'", "cc-"},
        {"SELECT a = ? AS is_same, a = ? same, CASE WHEN a < ? THEN ? ELSE ? END, CASE a WHEN ? THEN 1 END", "ccc---"},
        {"SELECT 1 WHERE a < ? + 1 AND a < ?::date AND a < ? AT TIME ZONE 'UTC' AND a = ANY(?) AND a = f(?)", "-c---"},
        {"SELECT ?::date + 1, CAST(? AS date), CAST(? + 1 AS date), CAST(-? AS int), a[?:2], (?)::date", "cc---c"},
        {"SELECT 1 WHERE a + b = ? AND f(a) = ? AND a::date = ? AND a[1] = ? AND a AT TIME ZONE z = ? AND -a = ?", "------"},
        {"SELECT 1 WHERE ? = f(a) AND ? = a + 1 AND ? = a::date AND 1 + ? = a AND ? = a[1]", "-----"},
        {"SELECT 1 WHERE begin = ? AND by < ? OR ? > first AND copy IN (?) ORDER BY show = ?, transaction = ?", "cccccc"},
        {"SELECT a is, b case, c and, set = ? FROM t WHERE (values = ?) AND between BETWEEN ? AND ? OR update IN (?)", "ccccc"},
        {"UPDATE values SET set = ?, a = delete + ?, insert = ? WHERE (merge = ?) OR ? = by", "s-scc"},
        {"INSERT INTO t (values, set) VALUES (?, ?) ON CONFLICT (set) DO UPDATE SET values = ? WHERE (t.set = ?)", "sssc"},
        {"SELECT ?, f(?), coalesce(?, a) FROM f(?) ORDER BY ? LIMIT ? OFFSET ?", "-------"},
        {"INSERT INTO t (a, b) VALUES (?, ? + 1), (f(?), (?)), (DEFAULT, ?)", "s--ss"},
        {"INSERT INTO t VALUES (? IS NULL, ? IN (1, 2), ? AND ?, ? BETWEEN 1 AND ?)", "u-----"},
        {"INSERT INTO t VALUES (:a) ON CONFLICT (a) DO UPDATE SET a = :a, b = t.b + :a WHERE t.a < :a RETURNING a = :a", "ss-cc"},
        {"INSERT INTO t SELECT ?, a, ? + 1 FROM (VALUES (?)) v WHERE a = ?", "s--c"},
        {"INSERT INTO t SELECT ?, a FROM (SELECT ? UNION SELECT 1) b(a); INSERT INTO t SELECT ? UNION SELECT ?", "s---"},
        {"UPDATE t SET a = ?, b = (?), c = ? + c, d = CASE WHEN a = ? THEN ? END FROM u WHERE u.a = ?", "ss-c-c"},
        {"UPDATE t SET a = coalesce(?, a), b = coalesce(?, ?) WHERE a < coalesce(?, t.b) AND b = coalesce(a, ?)", "-----"},
        {"MERGE INTO t USING u ON u.a = ? WHEN MATCHED THEN UPDATE SET a = ? WHEN NOT MATCHED THEN INSERT VALUES (?)", "css"},
    };
    // The AND of a BETWEEN belongs to the range, so both bounds count as compared, while a marker
    // after a logical AND stands alone and gives a dash. The same sign stores in SET a = ? and
    // compares in WHERE a = ?. Keywords such as begin, by or set are taken as columns where they
    // stand in the place of one.
    for (const auto& [text, expected] : cases) {
        std::string places;
        // The enumerator is the index into these letters, so their order must follow its values: 0
        // elsewhere, 1 compared, 2 stored, 3 no type known.
        for (const auto place : ParseSql(text).Places) places += "-csu"[static_cast<int>(place)];
        EXPECT_EQ(places, expected) << text;
    }
}

TEST(CommandText, KeepsEqualNamesApartOnRequest) {
    // The false turns off the merging of names seen in the first table, where :a and :A gave one
    // a.
    const ParsedSql sql = ParseSql("SELECT :a, :A", false);
    EXPECT_EQ(sql.Text, "SELECT $1, $2");
    EXPECT_EQ(Join(sql.Params), "a,A");
}

TEST(CommandText, IsReadOnceWhileItIsKnown) {
    ParsedTexts texts;
    const auto first = texts.Find("SELECT :a", SqlMarkers::All, false);
    // Compares the pointers: the same shared result has to come back, not an equal one parsed
    // anew.
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::All, false), first);
    // The choice of markers is part of the key, or this call would get the text with $1.
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::None, false)->Text, "SELECT :a");
    // About two million characters of new text, enough to push the first result out.
    for (int i = 0; i < 200; ++i) texts.Find("SELECT " + std::string(10000, '1') + std::to_string(i), SqlMarkers::All, false);
    // A count of 1 means that only this test still holds the result: the cache has let go of it,
    // and shared ownership keeps it valid here.
    EXPECT_EQ(first.use_count(), 1);
    EXPECT_EQ(texts.Find("SELECT :a", SqlMarkers::All, false)->Text, "SELECT $1");
}

// The server knows no parameters inside a dollar block: those are counted apart.
TEST(CommandText, FindsMarkersInDollarBlocks) {
    // A marker in the block becomes $0 and takes no server number, so Bound stays empty. The := is
    // an assignment, the quoted :y is plain text, and the semicolons inside the block do not make
    // several statements.
    const ParsedSql block = ParseSql("DO $$ BEGIN x := 1; PERFORM :x, 'it :y'; END $$");
    EXPECT_EQ(block.Text, "DO $$ BEGIN x := 1; PERFORM $0, 'it :y'; END $$");
    EXPECT_TRUE(block.HasDollarQuotes && block.HasDollarMarkers && !block.HasSeveralStatements);
    EXPECT_TRUE(block.Bound.empty());

    const ParsedSql mixed = ParseSql("SELECT $a$:x $b$ ? $b$:z$a$, :y, :x, $$none$$, '$$', :y");
    EXPECT_EQ(mixed.Text, "SELECT $a$$0 $b$ $0 $b$ $0$a$, $1, $2, $$none$$, '$$', $3");
    EXPECT_EQ(Join(mixed.Params), "x,p1,z,y");
    // Params gathers the names from the blocks as well, so x, p1 and z come before y. Bound holds
    // the index of the name for each server number: $1 is y at 3, $2 is x at 0, and $3 is y again.
    // The x is thus $0 in the block and $2 outside, with one name for both.
    EXPECT_EQ(mixed.Bound, (std::vector<int>{3, 0, 3}));
    std::string inBlock;
    for (const auto& marker : mixed.Markers) inBlock += marker.Number == 0 ? 'b' : '-';
    EXPECT_EQ(inBlock, "bbb---");

    const ParsedSql plain = ParseSql("SELECT $$:$$, :x");
    EXPECT_TRUE(plain.HasDollarQuotes && !plain.HasDollarMarkers);
    EXPECT_EQ(plain.Text, "SELECT $$:$$, $1");

    // With NotInBlocks the ? and :z in the block stay as they are and give no names, yet the
    // escaped \? still loses its backslash.
    const ParsedSql body = ParseSql("SELECT $a$x[a:b] ? $b$:z$b$ \\?$a$, :y", true, SqlMarkers::NotInBlocks);
    EXPECT_EQ(body.Text, "SELECT $a$x[a:b] ? $b$:z$b$ ?$a$, $1");
    EXPECT_EQ(Join(body.Params), "y");
}

TEST(CommandText, TellsTheKindOfStatement) {
    // A lone expression without a FROM clause counts as qtSelectProc; the FROM inside extract or
    // IS DISTINCT FROM belongs to the expression and must not be taken for the clause. Words after
    // AS or a dot are names, so AS into does not make a qtSelectInto.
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
        {"VALUES (1)", qtSelect},
        {"TABLE t", qtSelect},
        {"COPY t FROM STDIN", qtCopyIn},
        {"COPY (SELECT 1) TO STDOUT WITH CSV", qtCopyOut},
        {"COPY t FROM STDOUT", qtCopyIn},
        {"COPY stdin FROM '/x'", qtUnknown},
        {"CALL p(1)", qtCallProc},
        {"EXECUTE x", qtExecuteBlock},
        {"DELETE FROM t; SELECT 1 RETURNING", qtDelete},
        {"WITH RECURSIVE delete (k) AS (SELECT 1) CYCLE k SET c USING p INSERT INTO t SELECT k FROM delete", qtInsert},
    };
    // After WITH the main statement decides, not the DELETE or INSERT of an inner query, nor a
    // query that is named delete. COPY goes by FROM or TO, so even FROM STDOUT copies in, and a
    // table called stdin is no stream. Of several statements the first one counts, and a RETURNING
    // in the second adds nothing to it.
    for (const auto& [text, type] : cases) EXPECT_EQ(ParseSql(text).Type, type) << text;
}

// A list of rows must do exactly what the rows would do one by one, and no value may get lost.
TEST(CommandText, RepeatsOnlyRowsThatStandAlone) {
    // The second text is the row that may be repeated, empty where it must not be. A subquery on m
    // is refused, since within one statement it would not see the rows inserted before it, and so
    // is ON CONFLICT DO UPDATE, as one statement may not update the same row twice. The call f(:a)
    // is refused too, but the parentheses in numeric(10,2) belong to a type and do no harm.
    const std::pair<const char*, const char*> cases[] = {
        {"INSERT INTO t (a, b) VALUES (:a, :b)", "($1, $2)"},
        {"INSERT INTO values VALUES (:a::numeric(10,2), -1, 'x', DEFAULT, null, :b::int[], :c) RETURNING id, a;",
         "($1::numeric(10,2), -1, 'x', DEFAULT, null, $2::int[], $3)"},
        {"INSERT INTO m(a, b) VALUES (:a, CURRENT_DATE) RETURNING a || 'y'", "($1, CURRENT_DATE)"},
        {"INSERT INTO m(a, b) VALUES (:a || 'x', :b)", "($1 || 'x', $2)"},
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
        // The offsets count in the new text; where no row may be repeated they must enclose
        // nothing, so the one comparison covers both outcomes.
        EXPECT_EQ(sql.Text.substr(sql.ValuesStart, sql.ValuesEnd - sql.ValuesStart), row) << text;
        EXPECT_EQ(sql.CanRepeatValues(), *row != 0) << text;
    }
}

}  // namespace
