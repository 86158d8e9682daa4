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
    for (const auto& lexem : lexems) {
        if (lexem.Code == lkString && lexem.Text[0] == '$') return {};  // it may have markers of its own
        questions += lexem.Is("?");
        const auto& sign = *lexem.Behind;
        const bool isCompared = lexem.Code == MarkerCode && lexem.Before == lexem.Border && sign.Is("BETWEEN", "IN");
        if (!isCompared || lexem.Start < copied) continue;
        const auto between = Trim(text.substr(lexem.TextEnd(), sign.Start - lexem.TextEnd()));       // or a comment
        const auto behind = Trim(text.substr(sign.TextEnd(), sign.Behind->Start - sign.TextEnd()));  // SYMMETRIC
        const bool isNot = EqualsNoCase(between, "NOT"), isRange = sign.Is("BETWEEN");
        const auto others = FindOthers(sign);
        if (others.size() < 2 || !behind.empty() || !(isNot || between.empty())) continue;
        split.append(text, copied, lexem.Start - copied).append(isNot ? "(NOT (" : "(");
        for (const auto& [first, end] : others) {
            const bool isFirst = first == others[0].first;
            if (!isFirst) split += isRange ? " AND " : " OR ";
            split += isFirst || !lexem.Is("?") ? std::string(lexem.Text) : ":p" + std::to_string(questions);
            split += !isRange ? " = " : isFirst ? " >= " : " <= ";
            split.append(text, first->Start, end->Before->TextEnd() - first->Start);
        }
        split += isNot ? "))" : ")";
        copied = (isRange ? others.back().second->Before : others.back().second)->TextEnd();
    }
    return copied == 0 ? split : split.append(text, copied);
}
