#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <string_view>

#include "runtime/Text.h"
#include "sql/PgDialect.h"

// Beside the codes of the lexer.
inline constexpr int MarkerCode = -1;  // :name or ?

// A lexeme of a statement. An operator is one, however many signs it has; its code is lkSymbol. NOT is only noted in the next
// one.
//
// It leads to the others that matter. Where there is none, that is the end in front of the text.
struct SqlLexem {
    int Code = lkEnd;
    int Number = 0;  // from 1 on
    std::size_t Start = 0;
    std::string_view Text;
    SqlLexem* Before = this;
    SqlLexem* Bracket = this;  // the one that is open around it, or the CASE; of what closes one, the one that it closes
    SqlLexem* Clause = this;   // the word that began its clause there, such as WHERE; for such a word the clause before it, and
                               // for a SELECT the UNION behind it, which finds the types for both
    SqlLexem* Behind = this;
    SqlLexem* End = this;    // of a bracket: what closes it, and else the lexeme itself
    bool IsNegated = false;  // NOT stands in front of it

    std::size_t TextEnd() const { return Start + Text.size(); }
    bool IsName() const { return Code == lkIdent || Code >= kwFirstType; }
    bool IsKeyword() const { return Code >= kwAll && Code < kwFirstType; }
    bool IsWord() const { return IsName() || IsKeyword(); }
    bool Is(int code) const { return Code == code; }
    bool Is(std::string_view word) const { return EqualsNoCase(Text, word); }
    bool Is(auto... any) const requires(sizeof...(any) > 1) { return (Is(any) || ...); }
};

// All lexemes of a text, and an end behind them.
class SqlLexems {
public:
    SqlLexems(std::string_view text, bool takesMarkers, const SqlLexerConfig& dialect);
    SqlLexems(std::string_view text, bool takesMarkers, bool hasEscapes)
        : SqlLexems(text, takesMarkers, hasEscapes ? PgEscapingLexer : PgLexer) {}
    SqlLexems(const SqlLexems&) = delete;

    auto begin() const { return lexems_.begin() + 1; }
    auto end() const { return lexems_.end(); }
    bool Has(int code) const { return std::ranges::find(lexems_, code, &SqlLexem::Code) != lexems_.end(); }

private:
    int ReadColon(TSQLParser& lexer, bool takesMarkers) const;
    void ReadOperator(TSQLParser& lexer) const;
    void Add(int code, TSQLParser& lexer);

    const std::string_view text_;
    std::deque<SqlLexem> lexems_{1};  // the first one is the end in front of them
    SqlLexem next_ = lexems_[0];      // what is known of the next one
};
