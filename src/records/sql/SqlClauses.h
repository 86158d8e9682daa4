#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "sql/SqlLexer.h"

// These read and rewrite the clauses of a query given as text: those of its outermost SELECT, and of the first one when
// several are joined by UNION or the like. ORDER BY is that of the whole. A text without a SELECT has no clauses and is
// left as it is. The lexer decides what ends a clause. A keyword right behind a `marker`, such as "&", is none.

// What stands behind the keyword; empty when there is no such clause.
std::string GetSelectClause(std::string_view sql, const SqlLexerConfig& lexer);
std::string GetFromClause(std::string_view sql, const SqlLexerConfig& lexer, std::string_view marker = {});
std::string GetWhereClause(std::string_view sql, const SqlLexerConfig& lexer, std::string_view marker = {});
std::string GetOrderByClause(std::string_view sql, const SqlLexerConfig& lexer);
std::string GetWithClause(std::string_view sql, const SqlLexerConfig& lexer);  // all in front of SELECT, with its keyword

// Where a further condition goes.
struct WhereInsertion {
    std::size_t Start;  // the condition that is there already and needs brackets; at End when there is none
    std::size_t End;    // where Text goes
    std::string Text;   // what joins the new condition to the statement, and the condition
};
std::optional<WhereInsertion> FindWhereRange(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                                             std::string_view marker = {});

// Only rows that meet the condition too. A condition that holds an OR needs its own brackets.
std::string AddWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                              std::string_view marker = {});
// Puts the condition in the place of the present one. An empty one changes nothing...
std::string SetWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                              std::string_view marker = {});
// ...or takes the clause away.
std::string ReplaceWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer);
// The same for the list of ORDER BY, whose items may also be parted by ";".
std::string SetOrderByClause(std::string_view sql, std::string_view orderBy, const SqlLexerConfig& lexer);
// Without FOR UPDATE and the like.
std::string RemoveForClauses(std::string_view sql, const SqlLexerConfig& lexer);
