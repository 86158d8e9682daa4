#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "sql/PgDialect.h"

// Beside the codes of the lexer.
inline constexpr int MarkerCode = -1;      // :name or ?
inline constexpr int AssignmentCode = -2;  // the first = in SET a = b = c
inline constexpr int ComparisonCode = -3;  // =, <=, IN, LIKE, IS, BETWEEN and its AND

// A lexeme of a statement, and where it stands. An operator is one, however many characters or words it has: of IS DISTINCT FROM
// it is the IS. The code of all that do not compare is lkSymbol. NOT changes no type, and is none.
struct SqlLexem {
    int Code = lkEnd;
    int Bracket = 0;  // the one that is open around it, or the CASE; of what closes one, the one that it closes
    int Clause = 0;   // the word that began its clause there, such as WHERE; for such a word the clause before it
    int Border = 0;   // in front of its operand or sum: a comparison, a comma, a keyword or the bracket
    std::size_t Start = 0;
    std::string_view Text;
    int Next = 0;             // of a border or comparison: what ends the sum behind it
    int End = 0;              // of a bracket: what closes it
    bool HasTypes = false;    // of a bracket or CASE: one of its items or results is more than a marker or NULL
    bool HasSeveral = false;  // of a bracket: several arguments, or queries in a UNION

    bool IsWord() const { return Code == lkIdent || Code >= kwAll; }
    bool IsKeyword() const { return Code >= kwAll && Code < kwFirstType; }
    bool IsBorder() const;
    bool IsOneOf(std::initializer_list<int> codes) const { return std::ranges::find(codes, Code) != codes.end(); }
    bool IsOneOf(std::initializer_list<std::string_view> words) const;  // in any letter case
};

// All lexemes of a text, by their numbers from 1 on. In front of them and behind them stands an end; number 0 is also the bracket
// and the clause of what is in none.
class SqlLexems {
public:
    SqlLexems(std::string_view text, bool takesMarkers, bool hasEscapes);

    int Count() const { return static_cast<int>(lexems_.size()); }
    const SqlLexem& operator[](int number) const { return lexems_[number > 0 && number < Count() ? number : 0]; }
    int FindAt(std::size_t place) const {  // the first that starts there or behind
        return static_cast<int>(std::ranges::lower_bound(lexems_.begin() + 1, lexems_.end(), place, {}, &SqlLexem::Start) -
                                lexems_.begin());
    }
    bool Has(int code) const { return std::ranges::find(lexems_, code, &SqlLexem::Code) != lexems_.end(); }

private:
    int ReadColon(TPgParser& lexer) const;
    int ReadOperator(TPgParser& lexer, std::size_t start) const;
    int FindMeaning(int code, std::string_view text) const;
    void Add(int code, std::size_t start, std::string_view text);

    const std::string_view text_;
    std::vector<SqlLexem> lexems_;
    int bracket_ = 0;
    int clause_ = 0;
    int border_ = 0;
};
