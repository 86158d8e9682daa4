/*
 * Rewrites a question word by word: a = b becomes a OPERATOR(pg_catalog.=) b, with a blank behind
 * each word.
 */
#include "pg/protocol/Question.h"

#include <algorithm>

#include "runtime/Text.h"

std::string QualifyQuestion(std::string_view question) {
    std::string text;
    bool isInLiteral = false;
    while (!question.empty()) {
        const auto word = FetchToken(question, " ");
        const bool isOperator = !isInLiteral && !word.empty() && word.find_first_not_of("=<>+-|&~") == word.npos;
        text.append(isOperator ? "OPERATOR(pg_catalog." : "").append(word).append(isOperator ? ") " : " ");
        // A word such as 'it''s' has four quotes and leaves the state alone.
        isInLiteral ^= std::ranges::count(word, '\'') % 2 != 0;
    }
    return text;
}
