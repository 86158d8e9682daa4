#include "sql/GroupedMarkers.h"

#include <algorithm>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

// The SELECT that may group by what stands there, or else another word.
const SqlLexem* FindQuery(const SqlLexem& lexem) {
    const auto* clause = lexem.Clause;
    if (clause->Is(kwFrom, kwWhere)) return clause;
    while (!clause->Is(lkEnd, kwSelect, kwValues)) clause = clause->Clause;
    return clause->Code == lkEnd && lexem.Bracket->Code != lkEnd ? FindQuery(*lexem.Bracket) : clause;
}

// Whether no expression goes on across that lexeme.
bool IsBorder(const SqlLexem& lexem) {
    const bool isOperator = lexem.Is(kwAnd, kwOr, kwIs, kwBetween, kwLike, kwILike);
    return (lexem.IsKeyword() && !isOperator) ||
           lexem.Is(lkEnd, sySemicolon, syComma, syOpen, syClose, syOpenSquare, syCloseSquare);
}

constexpr int Enough = 200;  // lexemes, or markers of one name: nobody repeats more by hand

const SqlLexem* FindFirst(const SqlLexem* lexem) {
    for (int length = 0; length < Enough; ++length) {
        const auto* before = lexem->Before;
        const bool isBracket = before->Is(syClose, syCloseSquare, kwEnd);
        if (!isBracket && IsBorder(*before)) break;
        lexem = isBracket ? before->Bracket : before;
    }
    return lexem;
}

const SqlLexem* FindLast(const SqlLexem* lexem) {
    const auto* last = lexem;
    for (int length = 0; length < Enough && (last->Behind->End != last->Behind || !IsBorder(*last->Behind)); ++length)
        last = last->Behind->End;
    const bool isAlias = last != lexem && last->Code == lkIdent && !last->Before->Is(lkSymbol, syDot, syColon);
    return isAlias ? last->Before : last;
}

}  // namespace

// Whether its expression stands around the other marker, too.
bool GroupedMarkers::IsAround(const Marker& marker, const SqlLexem& other) {
    const auto isSame = [&](const SqlLexem* end, SqlLexem* SqlLexem::*next) {
        const auto *lexem = marker.Lexem, *twin = &other;
        for (int length = 0; EqualsNoCase(lexem->Text, twin->Text); lexem = lexem->*next, twin = twin->*next)
            if (lexem == end || ++length == Enough) return true;
        return false;
    };
    const bool hasOtherType = marker.Last == marker.Lexem && other.Behind->Is("::", "AT");  // at > :v::date beside at > :v
    return marker.First && !hasOtherType && isSame(marker.First, &SqlLexem::Before) && isSame(marker.Last, &SqlLexem::Behind);
}

int GroupedMarkers::FindNumber(int param, const SqlLexem& marker, int next) {
    const auto* query = FindQuery(marker);
    if (query->Code != kwSelect) return next;
    // The smallest expression that is complete and more than the marker: qty / :size, date_trunc(:unit, at).
    Marker added{&marker, nullptr, nullptr, next};
    for (const auto* operand = &marker; operand->Code != lkEnd && !added.First; operand = operand->Bracket) {
        const auto *first = FindFirst(operand), *last = FindLast(operand->End);
        if (first != operand || last != operand->End || operand->Code == kwCase) added = {&marker, first, last, next};
    }
    auto& markers = markers_[{param, query}];
    const auto same = std::ranges::find_if(
        markers, [&](const auto& known) { return IsAround(known, marker) || IsAround(added, *known.Lexem); });
    if (same != markers.end()) added.Number = same->Number;
    if (std::ssize(markers) < Enough) markers.push_back(added);
    return added.Number;
}
