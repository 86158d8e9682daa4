#include "pg/protocol/Question.h"

#include <vector>

#include "runtime/Error.h"
#include "runtime/Lexer.h"

namespace {

enum QuestionLexem : int {
    qlOperator = 100,
    qlCast,
    qlExpression,  // begins behind it
    qlClause,      // the same, in a list of its own
    qlCase,
    qlFrom,       // a table follows
    qlRecursive,  // the name of a table that the question itself makes follows
    qlHidden,     // an operator that cannot be written out
    qlOther,
};

constexpr auto symbols = std::to_array<LexemEntry>({
    {"=", qlOperator},  {"<>", qlOperator}, {"<", qlOperator}, {">", qlOperator},   {"<=", qlOperator},
    {">=", qlOperator}, {"+", qlOperator},  {"-", qlOperator}, {"||", qlOperator},  {"&", qlOperator},
    {"~", qlOperator},  {"*", syStar},      {"::", qlCast},    {":", qlOther},      {",", syComma},
    {".", syDot},       {"(", syOpen},      {")", syClose},    {"[", syOpenSquare}, {"]", syClose},
});

// Any other word in front of a bracket or a text is a function or a type.
constexpr auto words = std::to_array<LexemEntry>({
    {"SELECT", qlClause},   {"WHERE", qlClause},   {"BY", qlClause},       {"ON", qlExpression},       {"AND", qlExpression},
    {"OR", qlExpression},   {"NOT", qlExpression}, {"WHEN", qlExpression}, {"THEN", qlExpression},     {"ELSE", qlExpression},
    {"CASE", qlCase},       {"FROM", qlFrom},      {"JOIN", qlFrom},       {"RECURSIVE", qlRecursive}, {"BETWEEN", qlHidden},
    {"DISTINCT", qlHidden}, {"ILIKE", qlHidden},   {"IN", qlHidden},       {"LIKE", qlHidden},         {"NATURAL", qlHidden},
    {"SIMILAR", qlHidden},  {"USING", qlHidden},   {"ALL", qlOther},       {"ANY", qlOther},           {"ARRAY", qlOther},
    {"AS", qlOther},        {"COALESCE", qlOther}, {"E", qlOther},         {"EXISTS", qlOther},        {"LATERAL", qlOther},
    {"ROW", qlOther},       {"VARCHAR", qlOther},
});

constinit const LexerConfig questionLexer{.Symbols = symbols,
                                          .Keywords = words,
                                          .Classes = MakeCharClasses("'", "\""),
                                          .DoubledQuotes = true,
                                          .Backslash = BackslashRule::InEscapeStrings};

// What an open bracket holds, or the whole question.
struct Level {
    std::string_view Operator;  // of the present expression
    bool ListsTables = false;
};

std::string WriteOperatorsOut(std::string_view question) {
    TParser lexer(question, questionLexer);
    std::string text;
    std::size_t copied = 0;
    std::vector<Level> levels(1);
    std::string_view word, ownTable;
    bool isServers = false;  // the last name
    for (int last = lkEnd, code; (code = lexer.GetNext(word)) != lkEnd; last = code) {
        const auto end = static_cast<std::size_t>(lexer.CurrPos());
        const auto check = [&](bool isClear) {
            VK_ASSERT(isClear, "The search path has a say in " + std::string(question.substr(0, end)), "Question");
        };
        check(code != qlHidden && code != lkSymbol && (last != qlCase || word == "WHEN"));
        if (code == lkString || code == syOpen) check(last != lkIdent || isServers);
        switch (code) {
            case lkIdent:
                if (last != syDot) isServers = word == "pg_catalog";
                if (last == qlRecursive) ownTable = word;
                check(isServers || (last != qlCast && (last != qlFrom || word == ownTable)));
                break;
            case syOpen:
            case syOpenSquare:
                levels.emplace_back();
                break;
            case syClose:
                check(levels.size() > 1);
                levels.pop_back();
                break;
            case syStar:
                check(last == qlClause || last == syComma || last == syDot || last == syOpen);  // and no product
                break;
            case qlFrom:
                levels.back().ListsTables = true;
                break;
            case syComma:
                check(!levels.back().ListsTables);  // the next one would be a table, too
                [[fallthrough]];
            case qlExpression:
                levels.back().Operator = {};
                break;
            case qlClause:
                levels.back() = {};
                break;
            case qlOperator:
                check(levels.back().Operator.empty() || (word == "||" && levels.back().Operator == word));
                levels.back().Operator = word;
                text.append(question, copied, end - word.size() - copied).append("OPERATOR(pg_catalog.").append(word) += ')';
                copied = end;
                break;
        }
    }
    return text.append(question, copied);
}

}  // namespace

std::string QualifyQuestion(std::string_view question) {
    try {
        return WriteOperatorsOut(question);
    } catch (const EAssertionFailed&) {
        if (RefusesCarelessQuestions) throw;
        return std::string(question);
    }
}
