#include "sql/Comparisons.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "runtime/Text.h"
#include "sql/MarkerPlaces.h"

namespace {

// The commas in (a, b), if that is a list with columns.
std::vector<const SqlLexem*> FindCommas(const SqlLexem& bracket) {
    std::vector<const SqlLexem*> commas;
    if (bracket.Code != syOpen) return commas;
    bool hasColumns = false;
    const auto* border = &bracket;
    for (; border->Is(syOpen, syComma); border = border->Next) {
        hasColumns |= border->Behind->IsWord();
        if (border != &bracket) commas.push_back(border);
    }
    if (border != bracket.End || !hasColumns) commas.clear();
    return commas;
}

}  // namespace

std::string SplitComparisons(std::string_view text, const SqlLexems& lexems) {
    std::vector<std::tuple<std::size_t, std::size_t, std::string>> changes;  // from, to, and what stands there instead
    int questions = 0;
    for (const auto& lexem : lexems) {
        if (lexem.Code == lkString && lexem.Text[0] == '$') return {};  // it may have markers of its own
        if (lexem.Code != MarkerCode) continue;
        const auto marker = lexem.Is("?") ? ":p" + std::to_string(++questions) : std::string(lexem.Text);
        const auto &sign = *lexem.Behind, &first = *sign.Behind, &second = *sign.Next;
        if (sign.Code != ComparisonCode || lexem.Before != lexem.Border) continue;
        const auto start = lexem.Start + lexem.Text.size(), end = sign.Start + sign.Text.size();
        const auto isSymmetric = !Trim(text.substr(end, first.Start - end)).empty();
        const auto commas = FindCommas(first);
        if (sign.Is("BETWEEN") && second.Is("AND") && !isSymmetric && (first.IsWord() || second.Behind->IsWord())) {
            const auto& last = *FindSum(*second.Behind, false).second->Before;
            const auto secondEnd = second.Start + second.Text.size(), behind = last.Start + last.Text.size();
            changes.emplace_back(start, end, " >=");
            changes.emplace_back(secondEnd, secondEnd, ' ' + marker + " <=");
            changes.emplace_back(behind, behind, ")");
        } else if (sign.Is("IN") && !commas.empty()) {
            const auto behind = first.End->Start + 1;
            changes.emplace_back(start, end, " =");
            for (const auto* comma : commas) changes.emplace_back(comma->Start, comma->Start + 1, ") OR " + marker + " = (");
            changes.emplace_back(behind, behind, ")");
        } else {
            continue;
        }
        const bool isNegated = EqualsNoCase(Trim(text.substr(start, sign.Start - start)), "NOT");
        changes.emplace_back(lexem.Start, lexem.Start, isNegated ? "NOT (" : "(");
    }
    std::ranges::sort(changes);
    std::string split;
    std::size_t copied = 0;
    for (const auto& [from, to, with] : changes) {
        split.append(text, copied, from - copied).append(with);
        copied = to;
    }
    return changes.empty() ? split : split.append(text, copied);
}
