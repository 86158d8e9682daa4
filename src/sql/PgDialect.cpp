/*
 * Holds what is special about PostgreSQL as constants that are ready at compile time. The word and
 * symbol tables extend those of general SQL and feed two lexers, which differ only in what a
 * backslash does in a plain literal. TPgSQLInfo builds on the general rules for names and adds the
 * reserved words, literals with backslashes and lists of names.
 */
#include "sql/PgDialect.h"

#include "runtime/Text.h"

namespace {

// In the order of their codes.
constexpr std::string_view pgWords = "CREATE CROSS ILIKE LIKE NATURAL USING WINDOW";
// Exactly one blank must stand between two words, as ListWords makes an entry for each blank and
// one more. The codes count up from kwFirstType, BIGINT being 1100 and INT8 1101, and a comparison
// with kwFirstType tells a type from other words. Names of two words, such as DOUBLE PRECISION,
// give two entries.
constexpr std::string_view typeNames =
    "BIGINT INT8 BIGSERIAL SERIAL8 BIT VARYING VARBIT BOOLEAN BOOL BOX BYTEA CHARACTER CHAR \"CHAR\" VARCHAR CIDR CIRCLE DATE "
    "DOUBLE PRECISION FLOAT8 INET INTEGER INT INT4 INTERVAL JSON JSONB LINE SEG MACADDR MACADDR8 MONEY NUMERIC DECIMAL PATH "
    "PG_LSN PG_SNAPSHOT POINT POLYGON REAL FLOAT4 SMALLINT INT2 SMALLSERIAL SERIAL2 SERIAL SERIAL4 TEXT TIME ZONE TIMETZ "
    "TIMESTAMP TIMESTAMPTZ TSQUERY TSVECTOR TXID_SNAPSHOT UUID XML";

// The codes come from the position in pgWords, so its order must be that of PgKeyword.
constexpr auto keywords = JoinLexems(JoinLexems(SqlKeywords, ListWords<pgWords>(kwCreate)), ListWords<typeNames>(kwFirstType));
// SqlLexems needs the square brackets to tell the colon of a slice, a[1:2], from a marker.
constexpr auto symbols = JoinLexems(SqlSymbols, std::to_array<LexemEntry>({{"[", syOpenSquare}, {"]", syCloseSquare}}));
constexpr int clauses[] = {kwWhere, kwGroup, kwHaving, kwWindow, kwUnion, kwExcept,   kwIntersect,
                           kwOrder, kwLimit, kwOffset, kwFetch,  kwFor,   kwReturning};
constexpr int joinKeywords[] = {kwFull, kwInner, kwJoin, kwLeft, kwOuter, kwRight, kwCross};

// They cannot name a column or table without quotes.
constexpr std::string_view reservedWords =
    "ALL ANALYSE ANALYZE AND ANY ARRAY AS ASC ASYMMETRIC AUTHORIZATION BINARY BOTH CASE CAST CHECK COLLATE COLLATION COLUMN "
    "CONCURRENTLY CONSTRAINT CREATE CROSS CURRENT_CATALOG CURRENT_DATE CURRENT_ROLE CURRENT_SCHEMA CURRENT_TIME "
    "CURRENT_TIMESTAMP CURRENT_USER DEFAULT DEFERRABLE DESC DISTINCT DO ELSE END EXCEPT FALSE FETCH FOR FOREIGN FREEZE FROM "
    "FULL GRANT GROUP HAVING ILIKE IN INITIALLY INNER INTERSECT INTO IS ISNULL JOIN LATERAL LEADING LEFT LIKE LIMIT "
    "LOCALTIME LOCALTIMESTAMP NATURAL NOT NOTNULL NULL OFFSET ON ONLY OR ORDER OUTER OVERLAPS PLACING PRIMARY REFERENCES "
    "RETURNING RIGHT SELECT SESSION_USER SIMILAR SOME SYMMETRIC TABLE TABLESAMPLE THEN TO TRAILING TRUE UNION UNIQUE USER "
    "USING VARIADIC VERBOSE WHEN WHERE WINDOW WITH";

constexpr LexerConfig MakeLexer(BackslashRule backslash) {
    return {.Symbols = symbols,
            .Keywords = keywords,
            .Classes = MakeCharClasses("'", "\""),
            .LineComment = "--",
            .NestedComments = true,
            .DollarQuoting = true,
            .DoubledQuotes = true,
            .SplitTexts = true,
            .Backslash = backslash};
}

}  // namespace

// The configuration refers to the arrays of clauses and join words by span, so these must live as
// long as it does.
constinit const SqlLexerConfig PgLexer{MakeLexer(BackslashRule::InEscapeStrings), clauses, joinKeywords};
constinit const SqlLexerConfig PgEscapingLexer{MakeLexer(BackslashRule::InTexts), clauses, joinKeywords};

// With constinit these are ready before any constructor of a static object runs.
constinit const TPgSQLInfo PgSQLInfo;
constinit const TPgSQLInfo PgEscapingSQLInfo(PgEscapingLexer);

bool TPgSQLInfo::IsReserved(std::string_view name) const { return Words<reservedWords>.Find(name) != nullptr; }

// A backslash means the same in all sessions only in an E'...'. The blank parts that from a word in front of it.
std::string TPgSQLInfo::QuoteStr(std::string_view text) const {
    // The base class doubles the single quotes, and the loop below the backslashes: it's a\b
    // becomes  E'it''s a\\b'.
    std::string literal = TSQLInfo::QuoteStr(text);
    if (text.find('\\') == text.npos) return literal;
    std::string escaped = " E";
    for (char c : literal) escaped.append(c == '\\' ? 2 : 1, c);
    return escaped;
}

std::vector<std::string> TPgSQLInfo::SplitNameList(std::string_view text) const {
    std::vector<std::string> names;
    while (!text.empty()) {
        // Blanks go before the name is read, since UnQuote knows a quoted name only by its first
        // and last character. "$user", Public gives $user and public; an item with nothing in it
        // is skipped.
        const auto name = Trim(FetchName(text, ','));
        if (!name.empty()) names.push_back(NormalizeName(name, false, true));
    }
    return names;
}
