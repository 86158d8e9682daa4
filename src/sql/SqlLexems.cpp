#include "sql/SqlLexems.h"

namespace {

constexpr std::string_view Operators = "+-*/<>=~!@#%^&|`";

bool BeginsClause(const SqlLexem& lexem) {
    return lexem.Is(kwSelect, kwInsert, kwUpdate, kwDelete, kwMerge, kwDistinct, kwFrom, kwSet, kwValues, kwWhere, kwGroup,
                    kwHaving, kwOrder, kwLimit, kwUnion, kwIntersect, kwExcept, kwReturning);
}

int FindMeaning(const SqlLexem& lexem) {
    const auto &before = *lexem.Before, &border = *lexem.Border;
    const int clause = lexem.Clause->Code;
    // Behind INTO, a dot and the AS of a column stands a name. So is a SET without UPDATE, and what begins a clause elsewhere:
    // f(a, insert).
    const bool isRecursive = before.Is("RECURSIVE") && before.Before->Is(kwWith);
    const bool isListed = BeginsClause(lexem) && (isRecursive || before.Is(",", "=>", kwWith, kwSet, kwWhere, kwAnd, kwOr));
    const bool isAlias = before.Is(kwAs) && before.Clause->Is(kwSelect, kwDistinct, kwFrom, kwReturning);
    const bool isNamed = lexem.IsWord() && (isAlias || before.Is(syDot, kwInto));
    if (isListed || isNamed || (lexem.Code == kwSet && clause != kwUpdate)) return lkIdent;
    if (lexem.Is("=") && clause == kwSet && border.Is(kwSet, syComma)) return AssignmentCode;
    const bool compares = lexem.Code == kwAnd ? border.Is("BETWEEN") : lexem.Is("IS", "IN", "LIKE", "ILIKE", "BETWEEN");
    return compares ? ComparisonCode : lexem.Code;
}

}  // namespace

bool SqlLexem::IsKeyword() const {
    constexpr int names[] = {kwBegin,    kwCommit,    kwExecute,      kwLock,     kwMinus, kwRelease,
                             kwRollback, kwSavepoint, kwTransaction,  kwConflict, kwFirst, kwCall,
                             kwAlter,    kwShow,      kwMaterialized, kwCopy,     kwStdin, kwStdout};
    return Code >= kwAll && Code < kwFirstType && std::ranges::find(names, Code) == std::end(names);
}

bool SqlLexem::IsBorder() const {
    return (IsKeyword() && Code != kwCase) || Is(lkEnd, AssignmentCode, sySemicolon, syComma, syClose, syCloseSquare);
}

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
        if (code != lkEnd && Operators.find(lexem[0]) != Operators.npos) code = ReadOperator(lexer);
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
int SqlLexems::ReadOperator(TSQLParser& lexer) const {
    auto text = text_.substr(next_.Start);
    text = text.substr(0, text.find_first_not_of(Operators));
    text = text.substr(0, std::min(text.find("--", 1), text.find("/*", 1)));
    text = text.substr(0, std::max(text.find_last_not_of("+-") + 1, std::size_t{1}));
    lexer.PassOver(text.substr(1));
    if (text == "=>") return syComma;  // in front of an argument stands its name
    return text.find_first_not_of("<=>!") == text.npos ? ComparisonCode : lkSymbol;
}

// Of an operator only one word is kept. What stands around the lexeme is noted in it, and what it tells of its bracket there.
void SqlLexems::Add(int code) {
    next_.HasSeveral = code == syOpen && lexems_.back().Is("ROW");
    if (next_.HasSeveral) lexems_.pop_back();  // the same without that word
    const auto& last = *(next_.Before = &lexems_.back());
    next_.Code = code;
    next_.Code = FindMeaning(next_);
    next_.IsNegated |= next_.Is(kwNot);
    if (next_.Is(kwNot) || (last.Code != lkIdent && last.Is("IS") && next_.Is(kwDistinct, kwFrom))) return;
    if (last.Is("BETWEEN") && next_.Is("SYMMETRIC", "ASYMMETRIC")) return;
    auto& lexem = lexems_.emplace_back(next_);
    next_.IsNegated = false;
    lexem.Before->Behind = lexem.End = &lexem;
    if (lexem.Before->Is("$")) lexem.Before->End = &lexem;

    auto &bracket = *lexem.Bracket, &outside = lexems_[0];
    const bool isInClause = lexem.Clause != &outside;
    const bool isItem = bracket.Code == kwCase ? lexem.Border->Is(kwThen, kwElse) : !isInClause;
    const bool isText = lexem.Code == lkString && lexem.Before->IsBorder();  // of any type
    bracket.HasTypes |= isItem && !isText && !lexem.IsBorder() && !lexem.Is(MarkerCode, "NULL");
    bracket.HasSeveral |= (lexem.Code == syComma && !isInClause) || lexem.Is(kwUnion, kwExcept, kwIntersect);

    const bool isEnd = lexem.IsBorder() || lexem.Code == ComparisonCode;
    if (isEnd) lexem.Border->Next = &lexem;
    if (lexem.Is(syOpen, syOpenSquare, kwCase)) {
        next_.Bracket = next_.Border = &lexem;
        next_.Clause = &outside;
    } else if (lexem.Is(syClose, syCloseSquare) || (lexem.Code == kwEnd && bracket.Code == kwCase)) {
        bracket.End = &lexem;
        next_.Bracket = bracket.Bracket;
        next_.Clause = bracket.Clause;
        next_.Border = bracket.Border;
    } else if (isEnd) {
        next_.Border = &lexem;
        const bool isArgument = !isInClause && lexem.Is(kwFrom, kwDistinct);  // extract(day FROM a)
        if (lexem.Code == sySemicolon) next_.Clause = &outside;
        if (BeginsClause(lexem) && !isArgument) next_.Clause = &lexem;
    }
}
