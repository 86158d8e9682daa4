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

// The smallest expression around a marker, from its first to its last word: qty / :size, date_trunc(:unit, at). A lone one has
// only the word of its query: SELECT :v, :v may fill columns of two types.
WordRange FindExpression(const SqlLexem& marker, const SqlLexem& query) {
    for (const auto* operand = &marker; operand != query.Bracket; operand = operand->Bracket) {
        const int left = operand->Code == kwCase ? Word : GetStrength(*GetBefore(operand));
        const int right = GetStrengthBehind(operand->End);
        const bool isLeft = operand == &marker ? left >= right : left > 0;  // what is in brackets may be a list: a IN (:v)::int
        int strength = isLeft ? left : right;
        if (strength == 0) continue;  // it stands alone there

        const auto *first = operand, *last = isLeft ? operand->End : GetNextEnd(operand->End);
        for (int enough = 100; enough > 0 && GetStrength(*GetBefore(first)) >= strength; --enough) {
            first = GetBefore(first);
            if (first->Is(kwBetween)) strength = GetStrength(*first);  // its AND is no other one
        }
        while (GetStrengthBehind(last) > (strength == 8 ? 7 : strength)) last = GetNextEnd(last);  // :v::app.kind
        return {first, last};
    }
    return {&query, &query};
}

}  // namespace

GroupedMarkers::Place GroupedMarkers::FindPlace(const SqlLexem& word, const SqlLexem* query, const WordRange& around) {
    const auto [spelled, isNew] = spelled_.try_emplace(around);
    if (isNew) {
        std::string text;
        for (const auto* lexem = around.first; lexem != around.second->Behind; lexem = lexem->Behind)
            text += LowerAscii(lexem->Text) + " ";
        spelled->second = texts_.try_emplace(std::move(text), std::ssize(texts_)).first->second;
    }
    return {query, spelled->second, word.Number - around.first->Number};
}

const SqlLexem* GroupedMarkers::FindFirst(const SqlLexem* query, int depth) {
    const auto& bracket = *query->Bracket;
    if (bracket.Code == lkEnd || depth == 0) return query;
    const auto* outer = FindFirst(FindQuery(bracket), depth - 1);
    return queries_.try_emplace(FindPlace(*query, outer, {&bracket, bracket.End}), query).first->second;
}

int GroupedMarkers::FindNumber(int param, const SqlLexem& marker, int next) {
    const auto* query = FindQuery(marker);
    if (!query->Is(kwSelect, kwValues)) return next;
    const auto place = FindPlace(marker, FindFirst(query), FindExpression(marker, *query));
    return numbers_.try_emplace({param, place}, next).first->second;
}
