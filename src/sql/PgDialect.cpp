#include "sql/PgDialect.h"

#include "runtime/Text.h"

namespace {

constexpr auto pgKeywords = JoinLexems(SqlKeywords, std::to_array<LexemEntry>({
                                                        {"ALTER", kwAlter},
                                                        {"BETWEEN", kwBetween},
                                                        {"CREATE", kwCreate},
                                                        {"CROSS", kwCross},
                                                        {"EXCEPT", kwExcept},
                                                        {"ILIKE", kwILike},
                                                        {"LIKE", kwLike},
                                                        {"SHOW", kwShow},
                                                        {"WINDOW", kwWindow},
                                                        {"CALL", kwCall},
                                                        {"MATERIALIZED", kwMaterialized},
                                                        {"ONLY", kwOnly},
                                                        {"COPY", kwCopy},
                                                        {"STDIN", kwStdin},
                                                        {"STDOUT", kwStdout},
                                                        {"MERGE", kwMerge},
                                                        {"INTERSECT", kwIntersect},
                                                    }));

constexpr std::string_view typeNames[] = {
    "BIGINT",  "INT8",        "BIGSERIAL",     "SERIAL8", "BIT",      "VARYING", "VARBIT",   "BOOLEAN",   "BOOL",
    "BOX",     "BYTEA",       "CHARACTER",     "CHAR",    "\"CHAR\"", "VARCHAR", "CIDR",     "CIRCLE",    "DATE",
    "DOUBLE",  "PRECISION",   "FLOAT8",        "INET",    "INTEGER",  "INT",     "INT4",     "INTERVAL",  "JSON",
    "JSONB",   "LINE",        "SEG",           "MACADDR", "MACADDR8", "MONEY",   "NUMERIC",  "DECIMAL",   "PATH",
    "PG_LSN",  "PG_SNAPSHOT", "POINT",         "POLYGON", "REAL",     "FLOAT4",  "SMALLINT", "INT2",      "SMALLSERIAL",
    "SERIAL2", "SERIAL",      "SERIAL4",       "TEXT",    "TIME",     "ZONE",    "TIMETZ",   "TIMESTAMP", "TIMESTAMPTZ",
    "TSQUERY", "TSVECTOR",    "TXID_SNAPSHOT", "UUID",    "XML",
};

constexpr auto typeKeywords = [] {
    std::array<LexemEntry, std::size(typeNames)> entries{};
    for (std::size_t i = 0; i < entries.size(); ++i) entries[i] = {typeNames[i], kwFirstType + static_cast<int>(i)};
    return entries;
}();

constexpr auto keywords = JoinLexems(pgKeywords, typeKeywords);
constexpr auto symbols = JoinLexems(SqlSymbols, std::to_array<LexemEntry>({{"[", syOpenSquare}, {"]", syCloseSquare}}));
constexpr int clauses[] = {kwWhere, kwGroup, kwHaving, kwWindow, kwUnion, kwExcept,   kwIntersect,
                           kwOrder, kwLimit, kwOffset, kwFetch,  kwFor,   kwReturning};
constexpr int joinKeywords[] = {kwFull, kwInner, kwJoin, kwLeft, kwOuter, kwRight, kwCross};

// In alphabetical order: what cannot name a column or table without quotes.
constexpr std::string_view reservedWords[] = {"all",
                                              "analyse",
                                              "analyze",
                                              "and",
                                              "any",
                                              "array",
                                              "as",
                                              "asc",
                                              "asymmetric",
                                              "authorization",
                                              "binary",
                                              "both",
                                              "case",
                                              "cast",
                                              "check",
                                              "collate",
                                              "collation",
                                              "column",
                                              "concurrently",
                                              "constraint",
                                              "create",
                                              "cross",
                                              "current_catalog",
                                              "current_date",
                                              "current_role",
                                              "current_schema",
                                              "current_time",
                                              "current_timestamp",
                                              "current_user",
                                              "default",
                                              "deferrable",
                                              "desc",
                                              "distinct",
                                              "do",
                                              "else",
                                              "end",
                                              "except",
                                              "false",
                                              "fetch",
                                              "for",
                                              "foreign",
                                              "freeze",
                                              "from",
                                              "full",
                                              "grant",
                                              "group",
                                              "having",
                                              "ilike",
                                              "in",
                                              "initially",
                                              "inner",
                                              "intersect",
                                              "into",
                                              "is",
                                              "isnull",
                                              "join",
                                              "lateral",
                                              "leading",
                                              "left",
                                              "like",
                                              "limit",
                                              "localtime",
                                              "localtimestamp",
                                              "natural",
                                              "not",
                                              "notnull",
                                              "null",
                                              "offset",
                                              "on",
                                              "only",
                                              "or",
                                              "order",
                                              "outer",
                                              "overlaps",
                                              "placing",
                                              "primary",
                                              "references",
                                              "returning",
                                              "right",
                                              "select",
                                              "session_user",
                                              "similar",
                                              "some",
                                              "symmetric",
                                              "table",
                                              "tablesample",
                                              "then",
                                              "to",
                                              "trailing",
                                              "true",
                                              "union",
                                              "unique",
                                              "user",
                                              "using",
                                              "variadic",
                                              "verbose",
                                              "when",
                                              "where",
                                              "window",
                                              "with"};
static_assert(std::is_sorted(std::begin(reservedWords), std::end(reservedWords)));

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

constinit const SqlLexerConfig PgLexer{MakeLexer(BackslashRule::InEscapeStrings), clauses, joinKeywords};
constinit const SqlLexerConfig PgEscapingLexer{MakeLexer(BackslashRule::InTexts), clauses, joinKeywords};

constinit const TPgSQLInfo PgSQLInfo;
constinit const TPgSQLInfo PgEscapingSQLInfo(PgEscapingLexer);

bool TPgSQLInfo::IsReserved(std::string_view name) const {
    return std::binary_search(std::begin(reservedWords), std::end(reservedWords), name);
}

// With a backslash only an escape string means the same whatever standard_conforming_strings says.
// The blank keeps the E apart from a word in front of it.
std::string TPgSQLInfo::QuoteStr(std::string_view text) const {
    std::string literal = TSQLInfo::QuoteStr(text);
    if (text.find('\\') == text.npos) return literal;
    std::string escaped = " E";
    for (char c : literal) {
        if (c == '\\') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

std::vector<std::string> TPgSQLInfo::SplitNameList(std::string_view text) const {
    std::vector<std::string> names;
    TPgParser parser(text);
    parser.SkipComments = true;
    std::size_t start = 0;
    for (int code = lkComment; code != lkEnd;) {
        code = parser.GetNext();
        if (code != syComma && code != lkEnd) continue;
        const auto end = static_cast<std::size_t>(parser.LexemPos());
        if (const auto name = Trim(text.substr(start, end - start)); !name.empty())
            names.push_back(NormalizeName(name, false, true));
        start = end + 1;
    }
    return names;
}
