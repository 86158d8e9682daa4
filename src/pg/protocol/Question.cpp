#include "pg/protocol/Question.h"

#include <vector>

#include "runtime/Error.h"
#include "runtime/Lexer.h"

namespace {

enum QuestionLexem : int {
    qlOperator = 100,
    qlCast,
    qlExpression,  // begins behind it
    qlCase,
    qlFrom,       // a table follows
    qlRecursive,  // the name of a table that the question itself makes follows
    qlHidden,     // an operator that cannot be written out
    qlOther,
};

constexpr auto symbols = std::to_array<LexemEntry>({
    {"=", qlOperator},  {"<>", qlOperator}, {"<", qlOperator}, {">", qlOperator},   {"<=", qlOperator},
    {">=", qlOperator}, {"+", qlOperator},  {"-", qlOperator}, {"||", qlOperator},  {"&", qlOperator},
    {"~", qlOperator},  {"*", syStar},      {"::", qlCast},    {":", qlOther},      {",", qlExpression},
    {".", syDot},       {"(", syOpen},      {")", syClose},    {"[", syOpenSquare}, {"]", syClose},
});

// Any other word in front of a bracket or a text is a function or a type.
constexpr auto words = std::to_array<LexemEntry>({
    {"SELECT", qlExpression}, {"WHERE", qlExpression}, {"ON", qlExpression},       {"AND", qlExpression},  {"OR", qlExpression},
    {"NOT", qlExpression},    {"WHEN", qlExpression},  {"THEN", qlExpression},     {"ELSE", qlExpression}, {"CASE", qlCase},
    {"FROM", qlFrom},         {"JOIN", qlFrom},        {"RECURSIVE", qlRecursive}, {"BETWEEN", qlHidden},  {"DISTINCT", qlHidden},
    {"ILIKE", qlHidden},      {"IN", qlHidden},        {"LIKE", qlHidden},         {"NATURAL", qlHidden},  {"SIMILAR", qlHidden},
    {"USING", qlHidden},      {"ALL", qlOther},        {"ANY", qlOther},           {"ARRAY", qlOther},     {"AS", qlOther},
    {"COALESCE", qlOther},    {"E", qlOther},          {"EXISTS", qlOther},        {"ROW", qlOther},       {"VARCHAR", qlOther},
});

constinit const LexerConfig QuestionLexer{.Symbols = symbols,
                                          .Keywords = words,
                                          .Classes = MakeCharClasses("'", "\""),
                                          .DoubledQuotes = true,
                                          .Backslash = BackslashRule::InEscapeStrings};

}  // namespace

std::string QualifyQuestion(std::string_view question) {
    TParser lexer(question, QuestionLexer);
    std::string text;
    std::size_t copied = 0;
    std::vector<std::string_view> operators(1);  // that of the present expression, in each open bracket
    std::string_view word, name, ownTable;
    bool isServers = false;  // the last name
    for (int last = lkEnd, code; (code = lexer.GetNext(word)) != lkEnd; last = code) {
        const auto end = static_cast<std::size_t>(lexer.CurrPos());
        const auto check = [&](bool isClear) {
            VK_ASSERT(isClear, "The search path has a say in " + std::string(question.substr(0, end)), "Question");
        };
        check(code != qlHidden && code != lkSymbol && (last != qlCase || word == "WHEN"));
        switch (code) {
            case lkIdent:
                if (last != syDot) name = word;
                if (last == qlRecursive) ownTable = word;
                isServers = name == "pg_catalog";
                check(isServers || (last != qlCast && (last != qlFrom || word == ownTable)));
                break;
            case lkString:
                check(last != lkIdent || isServers);
                break;
            case syOpen:
                check(last != lkIdent || isServers);
                [[fallthrough]];
            case syOpenSquare:
                operators.emplace_back();
                break;
            case syClose:
                check(operators.size() > 1);
                operators.pop_back();
                break;
            case syStar:
                check(last == qlExpression);
                break;
            case qlExpression:
                operators.back() = {};
                break;
            case qlOperator:
                check(operators.back().empty() || (word == "||" && operators.back() == word));
                operators.back() = word;
                text.append(question, copied, end - word.size() - copied).append("OPERATOR(pg_catalog.").append(word) += ')';
                copied = end;
                break;
        }
    }
    return text.append(question, copied);
}
