/*
 * Sets up how general SQL is read: the shared symbols and keywords, its clauses and its join
 * words.
 */
#include "sql/SqlLexer.h"

namespace {

constexpr int clauses[] = {kwWhere, kwGroup, kwHaving, kwUnion, kwMinus, kwOrder, kwLimit, kwOffset, kwFetch, kwFor};

}  // namespace

constinit const SqlLexerConfig SqlLexer{
    {.Symbols = SqlSymbols, .Keywords = SqlKeywords, .Classes = MakeCharClasses("'", "\"", "#$"), .LineComment = "--"},
    clauses,
    SqlJoinKeywords};
