#include "sql/SqlLexems.h"

namespace {

constexpr std::string_view Operators = "+-*/<>=~!@#%^&|`";

bool BeginsClause(const SqlLexem& lexem) {
    return lexem.Is(kwSelect, kwInsert, kwUpdate, kwDelete, kwMerge, kwDistinct, kwFrom, kwSet, kwValues, kwWhere, kwGroup,
                    kwHaving, kwOrder, kwLimit, kwUnion, kwIntersect, kwExcept, kwReturning);
}

// Whether a word is the name of something, which its neighbours tell:
//
//   t.is    INTO is    k AS is    where only a name can stand
//   SELECT is, k is FROM          where nothing follows that the keyword would need
//   WHERE values = 1              where an operand begins, if the word is none of those that can never name one
bool IsName(const SqlLexem& word, int behind) {
    const auto isBehind = [&](auto... codes) { return ((behind == codes) || ...); };
    const auto &before = *word.Before, &clause = *word.Clause;
    const bool isAlias = before.Is(kwAs) && clause.Is(kwSelect, kwDistinct, kwFrom, kwReturning, kwInsert);
    const bool endsItem = clause.Code != lkEnd && isBehind(lkEnd, sySemicolon, syComma, syClose, kwFrom) && !word.Is(kwAs);
    const bool isOperand =
        before.Is(lkSymbol, syComma, syOpen, syOpenSquare, "DO") || (before.IsKeyword() && !before.Is(kwOrder, kwGroup));
    const bool isFree = word.Code >= kwBetween && word.Code <= kwValues && !isBehind(syOpen, kwInto, kwValues);
    const bool isFunction = word.Is(kwLeft, kwRight) && isBehind(syOpen);  // left(name, 1)
    return before.Is(syDot, kwInto) || isAlias || endsItem || (isOperand && isFree) || isFunction;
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
        Add(code, lexer);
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
void SqlLexems::Add(int code, TSQLParser& lexer) {
    const auto& last = *(next_.Before = &lexems_.back());
    next_.Code = code;
    if (last.Is(kwIs) && next_.Is(kwDistinct, kwFrom)) return;
    if (code >= kwAll) {
        if (IsName(next_, lexer.GetNext())) next_.Code = lkIdent;
        lexer.Back();
    }
    next_.IsNegated |= next_.Is(kwNot);
    if (next_.Is(kwNot)) return;
    auto& lexem = lexems_.emplace_back(next_);
    next_.IsNegated = false;
    lexem.Before->Behind = lexem.End = &lexem;
    lexem.Number = lexem.Before->Number + 1;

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
        if (lexem.Is(kwUnion, kwIntersect, kwExcept)) {
            auto* query = lexem.Clause;
            while (!query->Is(kwSelect, kwValues, kwUnion, kwIntersect, kwExcept, lkEnd)) query = query->Clause;
            // (SELECT 1) UNION
            if (last.Is(syClose) && lexem.Clause->Is(lkEnd, kwUnion, kwIntersect, kwExcept)) query = last.Bracket;
            if (query->Is(kwSelect, kwValues, syOpen)) query->Clause = &lexem;
        }
    }
}
