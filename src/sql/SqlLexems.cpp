#include "sql/SqlLexems.h"

namespace {

constexpr std::string_view Operators = "+-*/<>=~!@#%^&|`";

bool BeginsClause(const SqlLexem& lexem) {
    return lexem.Is(kwSelect, kwInsert, kwUpdate, kwDelete, kwMerge, kwDistinct, kwFrom, kwSet, kwValues, kwWhere, kwGroup,
                    kwHaving, kwOrder, kwLimit, kwUnion, kwIntersect, kwExcept, kwReturning);
}

// Behind INTO, a dot and the AS of a column stands a name. So is a SET without UPDATE, and what begins a clause elsewhere:
// f(a, insert). BY belongs to the word in front of it.
bool IsName(const SqlLexem& lexem) {
    const auto& before = *lexem.Before;
    const bool isRecursive = before.Is("RECURSIVE") && before.Before->Is(kwWith);
    const bool isListed = BeginsClause(lexem) && (isRecursive || before.Is(",", "=>", kwWith, kwSet, kwWhere, kwAnd, kwOr));
    const bool isAlias = before.Is(kwAs) && before.Clause->Is(kwSelect, kwDistinct, kwFrom, kwReturning);
    const bool isNamed = lexem.IsWord() && (isAlias || before.Is(syDot, kwInto));
    const bool isFree = lexem.Code == kwBy && !before.Is(kwOrder, kwGroup, "PARTITION");
    return isListed || isNamed || isFree || (lexem.Code == kwSet && lexem.Clause->Code != kwUpdate);
}

}  // namespace

SqlLexems::SqlLexems(std::string_view text, bool takesMarkers, const SqlLexerConfig& dialect) : text_(text) {
    TSQLParser lexer(text, dialect);
    lexer.SkipComments = true;
    lexer.KeepQuotes = true;
    std::string_view lexem;
    int code;
    do {
        code = lexer.GetNext(lexem);
        next_.Start = lexer.LexemPos();
        if (code == syQuestion && takesMarkers) code = MarkerCode;
        if (code == syColon) code = ReadColon(lexer, takesMarkers);
        if (lexem == "\\") lexer.PassOver("?");  // which would be a marker without it
        if (code != lkEnd && Operators.find(lexem[0]) != Operators.npos) {
            ReadOperator(lexer);
            code = lkSymbol;
        }
        next_.Text = text.substr(next_.Start, lexer.CurrPos() - next_.Start);
        Add(code);
    } while (code != lkEnd);
}

// :name is a marker, x::type a cast. In a slice a colon also parts the bounds: a[1:2], a[:low], a[1::high].
int SqlLexems::ReadColon(TSQLParser& lexer, bool takesMarkers) const {
    lexer.PassOver(":");
    const auto start = lexer.CurrPos();
    const bool isDoubled = start > lexer.LexemPos() + 1;
    const bool isInSlice = next_.Bracket->Code == syOpenSquare && !next_.Bracket->Before->Is("ARRAY", "[", ",");
    if (!takesMarkers || (isDoubled && !isInSlice)) return syColon;

    const int code = lexer.GetNext();
    const bool isType = isDoubled && (code >= kwFirstType || text_.substr(lexer.CurrPos()).starts_with('.'));
    const bool isWord = (code == lkIdent || code >= kwAll) && !isType;
    if (lexer.LexemPos() == start && (code == lkNumber ? isDoubled || !isInSlice : isWord)) return MarkerCode;
    lexer.Back();
    return syColon;
}

// A sign at its end belongs to what follows: a <-1.
void SqlLexems::ReadOperator(TSQLParser& lexer) const {
    auto text = text_.substr(next_.Start);
    text = text.substr(0, text.find_first_not_of(Operators));
    text = text.substr(0, std::min(text.find("--", 1), text.find("/*", 1)));
    text = text.substr(0, std::max(text.find_last_not_of("+-") + 1, std::size_t{1}));
    lexer.PassOver(text.substr(1));
}

// What stands around the lexeme is noted in it. Of IS DISTINCT FROM only the IS is kept.
void SqlLexems::Add(int code) {
    const auto& last = *(next_.Before = &lexems_.back());
    next_.Code = code;
    if (IsName(next_)) next_.Code = lkIdent;
    next_.IsNegated |= next_.Is(kwNot);
    if (next_.Is(kwNot) || (last.Is(kwIs) && next_.Is(kwDistinct, kwFrom))) return;
    auto& lexem = lexems_.emplace_back(next_);
    next_.IsNegated = false;
    lexem.Before->Behind = lexem.End = &lexem;

    auto &bracket = *lexem.Bracket, &outside = lexems_[0];
    if (lexem.Is(syOpen, syOpenSquare, kwCase)) {
        next_.Bracket = &lexem;
        next_.Clause = &outside;
    } else if (lexem.Is(syClose, syCloseSquare) || (lexem.Code == kwEnd && bracket.Code == kwCase)) {
        bracket.End = &lexem;
        next_.Bracket = bracket.Bracket;
        next_.Clause = bracket.Clause;
    } else if (lexem.Code == sySemicolon) {
        next_.Clause = &outside;
    } else if (BeginsClause(lexem)) {
        const bool isArgument = lexem.Clause == &outside && lexem.Is(kwFrom, kwDistinct);  // extract(day FROM a)
        if (!isArgument) next_.Clause = &lexem;
    }
}
