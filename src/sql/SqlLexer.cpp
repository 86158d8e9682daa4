#include "sql/SqlLexer.h"

namespace {

constexpr int clauses[] = {kwWhere, kwGroup, kwHaving, kwUnion, kwMinus, kwOrder, kwLimit, kwOffset, kwFetch, kwFor};

bool Contains(std::span<const int> codes, int code) { return std::find(codes.begin(), codes.end(), code) != codes.end(); }

}  // namespace

constinit const SqlLexerConfig SqlLexer{
    {.Symbols = SqlSymbols, .Keywords = SqlKeywords, .Classes = MakeCharClasses("'", "\"", "#$"), .LineComment = "--"},
    clauses,
    SqlJoinKeywords};

bool TSQLParser::IsJoinKeyword(int code) const { return Contains(config_.JoinKeywords, code); }

bool TSQLParser::IsClauseLexem(int code) const { return Contains(config_.Clauses, code); }
