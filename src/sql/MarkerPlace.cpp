#include "sql/MarkerPlace.h"

#include "sql/SqlLexems.h"

namespace {

// Whether an operand can begin behind that lexeme, and end in front of that one.
bool CanBeginBehind(const SqlLexem& lexem) {
    const bool isKeyword = lexem.Code >= kwAll && lexem.Code < kwFirstType;
    return isKeyword || lexem.Is(lkEnd, sySemicolon, syComma, syOpen, syOpenSquare);
}
bool CanEndBefore(const SqlLexem& lexem) { return !lexem.Is(lkSymbol, syColon, syOpen, syOpenSquare, lkString, "AT"); }

// NULL counts as one, too.
bool IsName(const SqlLexem& lexem) { return lexem.Code == lkIdent || lexem.Code >= kwFirstType; }

// Whether at or t.at ends there, or begins there, and is an operand of its own.
bool EndsColumn(const SqlLexem* name) {
    while (IsName(*name) && name->Before->Code == syDot) name = name->Before->Before;
    return IsName(*name) && CanBeginBehind(*name->Before);
}
bool BeginsColumn(const SqlLexem* name) {
    while (IsName(*name) && name->Behind->Code == syDot) name = name->Behind->Behind;
    return IsName(*name) && CanEndBefore(*name->Behind);
}

// IS is that of IS DISTINCT FROM.
bool Compares(const SqlLexem& lexem) { return lexem.Is("=", "<>", "!=", "<", "<=", ">", ">=", kwIs, kwBetween, kwLike, kwILike); }

// For the AND of a BETWEEN that word.
const SqlLexem& FindBetween(const SqlLexem& operation) {
    if (operation.Code != kwAnd) return operation;
    const auto* lexem = operation.Before;
    while (!CanBeginBehind(*lexem)) lexem = (lexem->Is(syClose, syCloseSquare) ? lexem->Bracket : lexem)->Before;
    return lexem->Code == kwBetween ? *lexem : operation;
}

}  // namespace

MarkerPlace FindPlace(const SqlLexem& marker) {
    using enum MarkerPlace;
    const auto &list = *marker.Bracket, *first = &marker, *last = &marker;
    const bool isItem = CanBeginBehind(*marker.Before) && CanEndBefore(*marker.Behind);
    if (isItem && list.Clause->Code == kwValues && list.Clause->Clause->Code == kwInsert) return Stored;
    if (isItem && list.Before->Is("IN")) return EndsColumn(list.Before->Before) ? Compared : Elsewhere;

    while (first->Before->End == last->Behind && !IsName(*first->Before->Before)) first = first->Before, last = last->Behind;
    const auto &before = FindBetween(*first->Before), &behind = *last->Behind;
    if (Compares(before) && EndsColumn(before.Before) && CanEndBefore(behind)) {
        return first->Clause->Code == kwSet && before.Is("=") ? Stored : Compared;
    }
    return CanBeginBehind(before) && Compares(behind) && BeginsColumn(behind.Behind) ? Compared : Elsewhere;
}
