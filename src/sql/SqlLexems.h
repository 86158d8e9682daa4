#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <string_view>

#include "runtime/Text.h"
#include "sql/PgDialect.h"

// Beside the codes of the lexer.
inline constexpr int MarkerCode = -1;      // :name or ?
inline constexpr int AssignmentCode = -2;  // the first = in SET a = b = c
inline constexpr int ComparisonCode = -3;  // =, <=, IN, LIKE, IS, BETWEEN and its AND

// A lexeme of a statement. An operator is one, however many signs or words it has: of IS DISTINCT FROM only the IS is kept. Its
// code is lkSymbol unless it compares. NOT is only noted in the next one.
//
// It leads to the others that matter. Where there is none, that is the end in front of the text.
struct SqlLexem {
    int Code = lkEnd;
    std::size_t Start = 0;
    std::string_view Text;
    SqlLexem* Before = this;
    SqlLexem* Bracket = this;  // the one that is open around it, or the CASE; of what closes one, the one that it closes
    SqlLexem* Clause = this;   // the word that began its clause there, such as WHERE; for such a word the clause before it
    SqlLexem* Border = this;   // in front of its operand or sum: a comparison, a comma, a keyword or the bracket
    SqlLexem* Behind = this;
    SqlLexem* Next = this;    // of a border or comparison: what ends the sum behind it
    SqlLexem* End = this;     // of a bracket: what closes it, of the $ of a $1 the number, and else the lexeme itself
    bool IsNegated = false;   // NOT stands in front of it
    bool HasTypes = false;    // of a bracket or CASE: one of its items or results is more than a marker or NULL
    bool HasSeveral = false;  // of a bracket: several arguments or queries in a UNION, or a ROW in front of it

    std::size_t TextEnd() const { return Start + Text.size(); }
    bool IsWord() const { return Code == lkIdent || Code >= kwAll; }
    bool IsKeyword() const;  // and no name of a column, as "first" may be one
    bool IsBorder() const;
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
    const SqlLexem& FindAt(std::size_t place) const {  // the first that starts there or behind
        return *std::ranges::lower_bound(begin(), end(), place, {}, &SqlLexem::Start);
    }
    bool Has(int code) const { return std::ranges::find(lexems_, code, &SqlLexem::Code) != lexems_.end(); }

private:
    int ReadColon(TSQLParser& lexer, bool takesMarkers) const;
    int ReadOperator(TSQLParser& lexer) const;
    void Add(int code);

    const std::string_view text_;
    std::deque<SqlLexem> lexems_{1};  // the first one is the end in front of them
    SqlLexem next_ = lexems_[0];      // what is known of the next one
};
