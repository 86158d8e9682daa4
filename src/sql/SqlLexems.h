#pragma once

#include <cstddef>
#include <set>
#include <string_view>
#include <vector>

#include "sql/PgDialect.h"

inline constexpr int MarkerCode = -1;  // beside the codes of the lexer

// A lexeme of a statement, and where it stands. An operator is one, however many characters it has.
struct SqlLexem {
    int Code = lkEnd;
    int Bracket = -1;  // the one that is open around it; -1 outside of all
    int Clause = -1;   // the word that began its clause there, such as WHERE or CASE; for such a word the clause around it
    std::size_t Start = 0;
    std::string_view Text;
    bool HasTypes = false;  // of a bracket or CASE: one of its items or results is more than a marker or NULL

    bool IsWord() const { return Code == lkIdent || Code >= kwAll; }
    bool IsKeyword() const { return Code >= kwAll && Code < kwFirstType; }
    bool IsOperator() const;
};

// All lexemes of a text, by their numbers. In front of the first one and behind the last one stands an end.
class SqlLexems {
public:
    explicit SqlLexems(std::string_view text) : text_(text) { lexems_.reserve(text.size() / 4 + 8); }

    void Add(int code, std::size_t start, std::size_t end);

    int Count() const { return static_cast<int>(lexems_.size()); }
    const SqlLexem& operator[](int number) const {
        static constexpr SqlLexem end;
        return number >= 0 && number < Count() ? lexems_[static_cast<std::size_t>(number)] : end;
    }
    int GetBracket() const { return bracket_; }                             // the open one
    bool HasUnion(int bracket) const { return unions_.contains(bracket); }  // or EXCEPT or INTERSECT, directly in it

private:
    int JoinWords(int code);
    void NoteTypes(int code, std::string_view text);
    bool IsOneOperator(std::size_t start, std::size_t end) const;

    const std::string_view text_;
    std::vector<SqlLexem> lexems_;
    std::set<int> unions_;  // the brackets with one
    int bracket_ = -1;
    int clause_ = -1;
    int between_ = -2;  // the bracket in which a BETWEEN waits for its AND
};
