/*
 * Rewrites a marker compared by BETWEEN or IN with columns or calls into single comparisons, each
 * with its own marker. FindOthers collects the operands, and SplitComparisons copies the text
 * around them unchanged. The result is empty when nothing was rewritten.
 */
#include "sql/Comparisons.h"

#include <vector>

#include "runtime/Text.h"
#include "sql/MarkerPlaces.h"

namespace {

// The columns and calls behind BETWEEN or IN, each with what ends it. Nothing when anything else is there.
std::vector<SqlSum> FindOthers(const SqlLexem& sign) {
    std::vector<SqlSum> others;
    const bool isList = sign.Is("IN");
    const auto* before = isList ? sign.Behind : &sign;
    do {
        // Walks over a dotted name and then the brackets of a call, so t.a and f(x) each count as
        // one operand.
        const auto &first = *before->Behind, *last = &first;
        while (last->Behind->Code == syDot) last = last->Behind->Behind;
        if (last->Behind->Code == syOpen) last = last->Behind->End;
        before = last->Behind;
        const bool isWhole = isList ? before->Is(syComma, syClose) : others.empty() ? before == sign.Next : before->IsBorder();
        if (first.Code != lkIdent || !isWhole) return {};
        others.emplace_back(&first, before);
    } while (isList ? before->Code == syComma : others.size() < 2);
    return others;
}

}  // namespace

std::string SplitComparisons(std::string_view text, const SqlLexems& lexems) {
    std::string split;
    std::size_t copied = 0;
    int questions = 0;
    const auto readBehind = [&](const SqlLexem& lexem) {  // what is no lexeme: NOT, SYMMETRIC or a comment
        return Trim(text.substr(lexem.TextEnd(), lexem.Behind->Start - lexem.TextEnd()));
    };
    for (const auto& lexem : lexems) {
        if (lexem.Code == lkString && lexem.Text[0] == '$') return {};  // it may have markers of its own
        questions += lexem.Is("?");
        const auto& sign = *lexem.Behind;
        const bool isCompared = lexem.Code == MarkerCode && lexem.Before == lexem.Border && sign.Is("BETWEEN", "IN");
        // A marker inside an operand that has already been copied is skipped, or its text would be
        // added twice.
        if (!isCompared || lexem.Start < copied) continue;
        const bool isNot = EqualsNoCase(readBehind(lexem), "NOT"), isRange = sign.Is("BETWEEN");
        const auto others = FindOthers(sign);
        if (others.size() < 2 || !readBehind(sign).empty() || !(isNot || readBehind(lexem).empty())) continue;
        split.append(text, copied, lexem.Start - copied);
        std::string marker(lexem.Text), comparisons;
        for (const auto& [first, end] : others) {
            copied = end->Before->TextEnd();
            auto comparison = marker + (!isRange ? " = " : comparisons.empty() ? " >= " : " <= ");
            AddToList(comparisons, comparison.append(text, first->Start, copied - first->Start), isRange ? " AND " : " OR ");
            // The first copy stays "?", so the count of question marks is kept, and later copies
            // refer to it by number: "? BETWEEN a AND b" becomes "(? >= a AND :p1 <= b)".
            if (lexem.Is("?")) marker = ":p" + std::to_string(questions);
        }
        // The closing bracket of the list is dropped too; what ends a range stays in the text.
        if (!isRange) copied = others.back().second->TextEnd();
        // The outer brackets keep a neighbouring AND from binding tighter than the OR inside.
        split += isNot ? "(NOT (" + comparisons + "))" : '(' + comparisons + ')';
    }
    return copied == 0 ? split : split.append(text, copied);
}
