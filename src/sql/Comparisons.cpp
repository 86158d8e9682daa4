#include "sql/Comparisons.h"

#include <algorithm>
#include <vector>

#include "runtime/Text.h"
#include "sql/MarkerPlaces.h"

namespace {

// What stands behind BETWEEN or IN, if there are columns among it.
std::vector<SqlSum> FindOthers(const SqlLexem& sign) {
    std::vector<SqlSum> others;
    const auto &first = *sign.Behind, &border = *sign.Next;
    if (sign.Is("BETWEEN") && border.Is("AND")) {
        others = {{&first, &border}, FindSum(*border.Behind, false)};
    } else if (sign.Is("IN") && first.Code == syOpen) {
        const auto* before = &first;
        for (; before->Is(syOpen, syComma); before = before->Next) others.emplace_back(before->Behind, before->Next);
        if (before != first.End) others.clear();
    }
    const bool hasColumns = std::ranges::any_of(others, [](const auto& other) { return other.first->IsWord(); });
    return hasColumns && others.size() > 1 ? others : std::vector<SqlSum>();
}

}  // namespace

std::string SplitComparisons(std::string_view text, const SqlLexems& lexems) {
    const auto endOf = [](const SqlLexem& lexem) { return lexem.Start + lexem.Text.size(); };
    std::string split;
    std::size_t copied = 0;
    int questions = 0;
    for (const auto& lexem : lexems) {
        if (lexem.Code == lkString && lexem.Text[0] == '$') return {};  // it may have markers of its own
        questions += lexem.Is("?");
        const auto& sign = *lexem.Behind;
        const bool isCompared = lexem.Code == MarkerCode && lexem.Before == lexem.Border && sign.Code == ComparisonCode;
        const auto others = isCompared && lexem.Start >= copied ? FindOthers(sign) : std::vector<SqlSum>();
        const auto isBetween = [&](std::size_t start, std::size_t end, std::string_view word) {
            return EqualsNoCase(Trim(text.substr(start, end - start)), word);
        };
        if (others.empty() || !isBetween(endOf(sign), sign.Behind->Start, "")) continue;  // or SYMMETRIC
        split.append(text, copied, lexem.Start - copied);
        split += isBetween(endOf(lexem), sign.Start, "NOT") ? "NOT (" : "(";
        const bool isRange = sign.Is("BETWEEN");
        for (const auto& [first, end] : others) {
            const bool isFirst = first == others.front().first;
            if (!isFirst) split += isRange ? " AND " : " OR ";
            split += isFirst || !lexem.Is("?") ? std::string(lexem.Text) : ":p" + std::to_string(questions);
            split += !isRange ? " = (" : isFirst ? " >= (" : " <= (";
            split.append(text, first->Start, endOf(*end->Before) - first->Start).append(")");
        }
        split += ')';
        copied = isRange ? endOf(*others.back().second->Before) : endOf(*sign.Behind->End);
    }
    return copied == 0 ? split : split.append(text, copied);
}
