#include "sql/MarkerPlace.h"

#include "sql/SqlLexems.h"

namespace {

// Whether an operand can begin behind that lexeme, and end in front of that one.
bool CanBeginBehind(const SqlLexem& lexem) {
    return lexem.IsKeyword() || lexem.Is(lkEnd, sySemicolon, syComma, syOpen, syOpenSquare);
}
bool CanEndBefore(const SqlLexem& lexem) {
    return !lexem.Is(lkSymbol, syColon, syOpen, syOpenSquare, lkString, "AT", "IN", kwBetween, kwLike, kwILike);
}

// Whether at or t.at ends there, or begins there, and is an operand of its own.
bool EndsColumn(const SqlLexem* name) {
    while (name->IsName() && name->Before->Code == syDot) name = name->Before->Before;
    return name->IsName() && CanBeginBehind(*name->Before);
}
bool BeginsColumn(const SqlLexem* name) {
    while (name->IsName() && name->Behind->Code == syDot) name = name->Behind->Behind;
    return name->IsName() && CanEndBefore(*name->Behind);
}

// IS is that of IS DISTINCT FROM.
bool Compares(const SqlLexem& lexem) { return lexem.Is("=", "<>", "!=", "<", "<=", ">", ">=", kwIs, kwBetween, kwLike, kwILike); }

// These take values of any type, and the server does not take them for texts as it does 'a'.
bool TakesAnyType(const SqlLexem& function) {
    const bool isForeign = function.Before->Code == syDot && !function.Before->Before->Is("pg_catalog");
    return !isForeign && function.Is("CONCAT", "CONCAT_WS", "FORMAT", "JSON_BUILD_ARRAY", "JSON_BUILD_OBJECT",
                                     "JSONB_BUILD_ARRAY", "JSONB_BUILD_OBJECT");
}

// For the AND of a BETWEEN that word.
const SqlLexem& FindBetween(const SqlLexem& operation) {
    if (operation.Code != kwAnd) return operation;
    const auto* lexem = operation.Before;
    while (!CanBeginBehind(*lexem)) lexem = (lexem->Is(syClose, syCloseSquare) ? lexem->Bracket : lexem)->Before;
    return lexem->Code == kwBetween ? *lexem : operation;
}

// That of an operand from the first lexeme to the last.
MarkerPlace FindPlace(const SqlLexem& first, const SqlLexem& last) {
    using enum MarkerPlace;
    const auto &before = FindBetween(*first.Before), &behind = *last.Behind, &list = *first.Bracket;
    if (behind.Is("::") || (&before == &list && behind.Code == kwAs && list.Before->Is("CAST"))) return Compared;
    const bool beginsThere = CanBeginBehind(before), endsThere = CanEndBefore(behind);
    const bool isItem = before.Is(syOpen, syComma, kwSelect) &&
                        behind.Is(syClose, syComma, kwAs, kwFrom, kwWhere, kwLimit, kwOn, kwReturning, sySemicolon, lkEnd);
    if (isItem) {
        const auto& clause = *(list.Clause->Code == kwValues ? &list : &first)->Clause;
        if (clause.Is(kwValues, kwSelect) && clause.Clause->Code == kwInsert) return Stored;
        if (TakesAnyType(*list.Before)) return Untyped;
        if (list.Before->Is("IN")) return before.Code != kwSelect && EndsColumn(list.Before->Before) ? Compared : Elsewhere;
        if (list.Code == syOpen && &before == &list && &behind == list.End && !list.Before->IsName())
            return FindPlace(list, behind);
    }
    const bool hasSchema = before.Code == syClose && before.Bracket->Before->Is("OPERATOR");  // OPERATOR(pg_catalog.=)
    const auto &operation = hasSchema ? *before.Before : before, &start = hasSchema ? *before.Bracket->Before : before;
    const bool isAssigned = first.Clause->Code == kwSet && operation.Is("=");
    if (Compares(operation) && EndsColumn(start.Before) && endsThere && !(isAssigned && behind.Code == kwIs))
        return isAssigned ? Stored : Compared;
    if (!beginsThere || !Compares(behind)) return Elsewhere;
    return behind.Behind->Is("NULL") ? Untyped : BeginsColumn(behind.Behind) ? Compared : Elsewhere;
}

}  // namespace

MarkerPlace FindPlace(const SqlLexem& marker) { return FindPlace(marker, marker); }
