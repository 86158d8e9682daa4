#include "sql/GroupedMarkers.h"

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

// The SELECT whose columns are meant there, or else another word. Nobody nests brackets deeper.
const SqlLexem* FindQuery(const SqlLexem& lexem, int depth = 100) {
    const auto* clause = lexem.Clause;
    while (clause->Is(kwDistinct, kwFrom, kwWhere, kwGroup, kwHaving, kwOrder, kwLimit)) clause = clause->Clause;
    if (clause->Code == lkEnd && lexem.Bracket->Behind->Is(kwWith)) return lexem.Bracket->Behind;  // has names of its own
    return clause->Code == lkEnd && depth > 0 ? FindQuery(*lexem.Bracket, depth - 1) : clause;
}

// How closely an operator binds its operands. What ends an expression has 0, and what belongs to an operand the most.
constexpr int Word = 9;
int GetStrength(const SqlLexem& lexem) {
    if (lexem.Is(lkEnd, sySemicolon, syComma, syClose, syCloseSquare)) return 0;
    if (lexem.Is(kwAnd, kwOr)) return 1;
    if (lexem.Is(kwIs)) return 2;
    if (lexem.Is(kwBetween, kwLike, kwILike, "TO", "IN", "=", "<>", "!=", "<", "<=", ">", ">=")) return 3;
    if (lexem.Is(kwAll, "ANY", "SOME", "ARRAY", "ROW", "SYMMETRIC")) return 3;  // no functions, but parts of a comparison
    if (lexem.Code == lkSymbol) return lexem.Is("^") ? 7 : lexem.Is("*", "/", "%") ? 6 : lexem.Is("+", "-") ? 5 : 4;
    if (lexem.End != &lexem) return lexem.Before->Is(kwOn) ? 0 : 8;  // DISTINCT ON (a) b
    if (lexem.Is(syDot, "::", "AT")) return 8;
    return lexem.IsKeyword() ? 0 : Word;
}

// What stands in front of an operand: the beginning of a bracket that ends there.
const SqlLexem* GetBefore(const SqlLexem* first) {
    const auto* before = first->Before;
    return before->Is(syClose, syCloseSquare, kwEnd) ? before->Bracket : before->End;
}

// How closely that binds which stands behind an operand, where a word is an alias; and the end of what it binds.
int GetStrengthBehind(const SqlLexem* last) { return GetStrength(*last->Behind) % Word; }
const SqlLexem* GetNextEnd(const SqlLexem* last) {
    const auto* next = last->Behind;
    return (next->End != next ? next : next->Behind)->End;
}

// The smallest expression around a marker, with a colon in its place: qty / :size, date_trunc(:unit, at). Nothing for a lone one.
std::string SpellExpression(const SqlLexem& marker, const SqlLexem& query) {
    constexpr std::size_t enough = 200;  // on each side
    for (const auto* operand = &marker; operand != query.Bracket; operand = operand->Bracket) {
        const int left = operand->Code == kwCase ? Word : GetStrength(*GetBefore(operand));
        const int right = GetStrengthBehind(operand->End);
        const bool isLeft = operand == &marker ? left >= right : left > 0;  // what is in brackets may be a list: a IN (:v)::int
        int strength = isLeft ? left : right;
        if (strength == 0) continue;  // it stands alone there

        const auto *first = operand, *last = isLeft ? operand->End : GetNextEnd(operand->End);
        for (int words = enough / 2; words > 0 && GetStrength(*GetBefore(first)) >= strength; --words) {
            first = GetBefore(first);
            if (first->Is(kwBetween)) strength = GetStrength(*first);  // its AND is no other one
        }
        while (GetStrengthBehind(last) > strength) last = GetNextEnd(last);
        std::string text, rest;
        for (const auto* lexem = &marker; lexem != first && text.size() < enough;)
            text += LowerAscii((lexem = lexem->Before)->Text) + " ";
        for (const auto* lexem = &marker; lexem != last && rest.size() < enough;)
            rest += LowerAscii((lexem = lexem->Behind)->Text) + " ";
        return text + ": " + rest;
    }
    return {};
}

}  // namespace

const SqlLexem* GroupedMarkers::FindFirst(const SqlLexem* query) {
    constexpr std::size_t longest = 4096;
    const auto [first, isNew] = firsts_.try_emplace(query, query);
    const auto& bracket = *query->Bracket;
    if (isNew && bracket.Code != lkEnd && bracket.End->Start - bracket.Start - 1 < longest) {
        std::string words;
        for (const auto* lexem = bracket.Behind; lexem != bracket.End; lexem = lexem->Behind)
            words += (lexem == query ? ":" : "") + LowerAscii(lexem->Text) + " ";  // one of a UNION is no other one
        first->second = selects_.try_emplace({FindFirst(FindQuery(bracket)), words}, query).first->second;
    }
    return first->second;
}

int GroupedMarkers::FindNumber(int param, const SqlLexem& marker, int next) {
    const auto* query = FindQuery(marker);
    if (!query->Is(kwSelect, kwValues)) return next;
    auto expression = SpellExpression(marker, *query);
    if (expression.empty()) expression = std::to_string(++alone_[query]);  // SELECT :v, :v may fill columns of two types
    return numbers_.try_emplace({param, FindFirst(query), expression}, next).first->second;
}
