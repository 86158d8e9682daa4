#pragma once

#include "runtime/Lexer.h"

// Keywords of SQL, with the codes that the lexer returns for them. Providers add their own.
enum SqlKeyword : int {
    kwAll = 100,
    kwAnd,
    kwAs,
    kwAsc,
    kwBegin,
    kwBy,
    kwCase,
    kwCommit,
    kwDelete = 109,
    kwDesc,
    kwDistinct,
    kwElse,
    kwEnd,
    kwExecute,
    kwFetch,
    kwFor,
    kwFrom,
    kwFull,
    kwGroup,
    kwHaving,
    kwInner,
    kwInsert,
    kwInto = 124,
    kwIs,
    kwJoin,
    kwLeft,
    kwLimit,
    kwLock,
    kwMinus,
    kwNot,
    kwOffset,
    kwOn,
    kwOnly,  // a provider's
    kwOr,
    kwOrder,
    kwOuter = 138,
    kwRelease = 143,
    kwReturning,
    kwRight,
    kwRollback,
    kwSavepoint,
    kwSelect,
    kwSet,
    kwThen,
    kwTo,
    kwTransaction,
    kwUnion,
    kwUpdate,
    kwWhen,
    kwWhere,
    kwWith,
    kwValues,
    kwConflict = 163,
    kwFirst,
    kwExcept = 1003,     // a provider's
    kwIntersect = 1013,  // a provider's
};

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

inline constexpr auto SqlKeywords = std::to_array<LexemEntry>({
    {"ALL", kwAll},
    {"AND", kwAnd},
    {"AS", kwAs},
    {"ASC", kwAsc},
    {"BEGIN", kwBegin},
    {"BY", kwBy},
    {"CASE", kwCase},
    {"COMMIT", kwCommit},
    {"DELETE", kwDelete},
    {"DESC", kwDesc},
    {"DISTINCT", kwDistinct},
    {"ELSE", kwElse},
    {"END", kwEnd},
    {"EXECUTE", kwExecute},
    {"FETCH", kwFetch},
    {"FOR", kwFor},
    {"FROM", kwFrom},
    {"FULL", kwFull},
    {"GROUP", kwGroup},
    {"HAVING", kwHaving},
    {"INNER", kwInner},
    {"INSERT", kwInsert},
    {"INTO", kwInto},
    {"IS", kwIs},
    {"JOIN", kwJoin},
    {"LEFT", kwLeft},
    {"LIMIT", kwLimit},
    {"LOCK", kwLock},
    {"MINUS", kwMinus},
    {"NOT", kwNot},
    {"OFFSET", kwOffset},
    {"ON", kwOn},
    {"OR", kwOr},
    {"ORDER", kwOrder},
    {"OUTER", kwOuter},
    {"RELEASE", kwRelease},
    {"RETURNING", kwReturning},
    {"RIGHT", kwRight},
    {"ROLLBACK", kwRollback},
    {"SAVEPOINT", kwSavepoint},
    {"SELECT", kwSelect},
    {"SET", kwSet},
    {"THEN", kwThen},
    {"TO", kwTo},
    {"TRANSACTION", kwTransaction},
    {"UNION", kwUnion},
    {"UPDATE", kwUpdate},
    {"WHEN", kwWhen},
    {"WHERE", kwWhere},
    {"WITH", kwWith},
    {"VALUES", kwValues},
    {"CONFLICT", kwConflict},
    {"FIRST", kwFirst},
});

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
extern const SqlLexerConfig SqlLexer;
inline constexpr int SqlJoinKeywords[] = {kwFull, kwInner, kwJoin, kwLeft, kwOuter, kwRight};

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
