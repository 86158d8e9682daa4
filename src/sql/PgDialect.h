#pragma once

#include <string>
#include <vector>

#include "sql/SqlInfo.h"
#include "sql/SqlLexer.h"

// Keywords that PostgreSQL adds. Codes from kwFirstType on are names of types.
enum PgKeyword : int {
    kwCreate = 1000,
    kwCross,
    kwILike,
    kwLike,
    kwNatural,
    kwUsing,
    kwWindow,
    kwFirstType = 1100,
};

extern const SqlLexerConfig PgLexer;
extern const SqlLexerConfig PgEscapingLexer;  // with standard_conforming_strings off: 'it\'s'

// Reads SQL as the server does: $tag$strings$tag$, E'it\'s', 'it''s' in one piece, nested comments, and # as an operator.
class TPgParser : public TSQLParser {
public:
    explicit TPgParser(std::string_view text, bool hasEscapes = false)
        : TSQLParser(text, hasEscapes ? PgEscapingLexer : PgLexer) {}
};

// Names and literals as the server reads them.
class TPgSQLInfo final : public TSQLInfo {
public:
    constexpr explicit TPgSQLInfo(const SqlLexerConfig& lexer = PgLexer) : TSQLInfo(lexer, TIdentCase::icLower) {}

    std::string QuoteStr(std::string_view text) const override;

    // The names of a comma-separated list such as a search path, without their quotes and folded as the server would.
    std::vector<std::string> SplitNameList(std::string_view text) const;

protected:
    bool IsReserved(std::string_view name) const override;
};
extern const TPgSQLInfo PgSQLInfo;
extern const TPgSQLInfo PgEscapingSQLInfo;  // with standard_conforming_strings off
