#pragma once

#include "runtime/Lexer.h"

// The codes that the lexer returns for the keywords of SQL, in the order of SqlWords. Providers add their own. Words that mean
// nothing to us, such as BEGIN and FIRST, have none. From kwBetween to kwValues they may also name a column.
enum SqlKeyword : int {
    kwAll = 100,
    kwAnd,
    kwAs,
    kwAsc,
    kwCase,
    kwDesc,
    kwDistinct,
    kwElse,
    kwEnd,
    kwFetch,
    kwFor,
    kwFrom,
    kwFull,
    kwGroup,
    kwHaving,
    kwInner,
    kwInto,
    kwIs,
    kwJoin,
    kwLeft,
    kwLimit,
    kwNot,
    kwOffset,
    kwOn,
    kwOr,
    kwOrder,
    kwOuter,
    kwReturning,
    kwRight,
    kwSelect,
    kwThen,
    kwTo,
    kwUnion,
    kwWhen,
    kwWhere,
    kwWith,
    kwExcept,
    kwIntersect,
    kwOnly,
    kwBetween,
    kwBy,
    kwDelete,
    kwInsert,
    kwMerge,
    kwSet,
    kwUpdate,
    kwValues,
};
inline constexpr std::string_view SqlWords =
    "ALL AND AS ASC CASE DESC DISTINCT ELSE END FETCH FOR FROM FULL GROUP HAVING INNER INTO IS JOIN LEFT LIMIT NOT OFFSET ON "
    "OR ORDER OUTER RETURNING RIGHT SELECT THEN TO UNION WHEN WHERE WITH EXCEPT INTERSECT ONLY "
    "BETWEEN BY DELETE INSERT MERGE SET UPDATE VALUES";

// The words of a text, with codes that count up.
template <const std::string_view& Text> constexpr auto ListWords(int firstCode) {
    std::array<LexemEntry, std::ranges::count(Text, ' ') + 1> entries{};
    std::string_view rest = Text;
    for (auto& entry : entries) {
        entry = {rest.substr(0, rest.find(' ')), firstCode++};
        rest.remove_prefix(std::min(entry.Text.size() + 1, rest.size()));
    }
    return entries;
}
template <const std::string_view& Text> inline constexpr auto WordList = ListWords<Text>(1);
template <const std::string_view& Text> inline constexpr LexemTable Words = WordList<Text>;  // to look them up

inline constexpr auto SqlKeywords = ListWords<SqlWords>(kwAll);
static_assert(SqlKeywords.back().Code == kwValues);

inline constexpr auto SqlSymbols = std::to_array<LexemEntry>({
    {"(", syOpen},
    {")", syClose},
    {"*", syStar},
    {",", syComma},
    {".", syDot},
    {"/", 15},
    {":", syColon},
    {";", sySemicolon},
    {"=", syEqual},
    {"?", syQuestion},
    {"@", 22},
});

// A dialect of SQL.
struct SqlLexerConfig : LexerConfig {
    std::span<const int> Clauses;       // words that begin a clause behind FROM
    std::span<const int> JoinKeywords;  // words between the tables of a FROM clause
};
inline constexpr int SqlClauses[] = {kwWhere, kwGroup, kwHaving, kwUnion, kwOrder, kwLimit, kwOffset, kwFetch, kwFor};
inline constexpr int SqlJoinKeywords[] = {kwFull, kwInner, kwJoin, kwLeft, kwOuter, kwRight};
inline constexpr SqlLexerConfig SqlLexer{
    {.Symbols = SqlSymbols, .Keywords = SqlKeywords, .Classes = MakeCharClasses("'", "\"", "#$"), .LineComment = "--"},
    SqlClauses,
    SqlJoinKeywords};

// Reads SQL: -- begins a comment, 'text' is a string, "name" an identifier.
class TSQLParser : public TParser {
public:
    explicit TSQLParser(std::string_view text, const SqlLexerConfig& config = SqlLexer)
        : TParser(text, config), config_(config) {}

    bool IsJoinKeyword(int code) const { return std::ranges::count(config_.JoinKeywords, code) > 0; }
    bool IsClauseLexem(int code) const { return std::ranges::count(config_.Clauses, code) > 0; }

private:
    const SqlLexerConfig& config_;
};
