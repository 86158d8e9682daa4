#include "sql/SqlLexems.h"

#include "runtime/Text.h"

namespace {

constexpr std::string_view Operators = "+-*/<>=~!@#%^&|`";

bool BeginsClause(int code) {
    return SqlLexem{code}.IsOneOf({kwSelect, kwInsert, kwUpdate, kwDelete, kwMerge, kwDistinct, kwFrom, kwSet, kwValues, kwWhere,
                                   kwGroup, kwHaving, kwOrder, kwLimit, kwUnion, kwIntersect, kwExcept, kwReturning});
}

}  // namespace

bool SqlLexem::IsBorder() const {
    return (IsKeyword() && Code != kwCase) || IsOneOf({lkEnd, AssignmentCode, sySemicolon, syComma, syClose, syCloseSquare});
}

bool SqlLexem::IsOneOf(std::initializer_list<std::string_view> words) const {
    return std::ranges::any_of(words, [this](auto word) { return EqualsNoCase(Text, word); });
}

SqlLexems::SqlLexems(std::string_view text, bool takesMarkers, bool hasEscapes) : text_(text) {
    lexems_.reserve(text.size() / 4 + 8);
    lexems_.emplace_back();
    TPgParser lexer(text, hasEscapes);
    lexer.SkipComments = true;
    lexer.KeepQuotes = true;
    lexer.UpperKeywords = false;
    std::string_view lexem;
    for (int code; (code = lexer.GetNext(lexem)) != lkEnd;) {
        const auto start = static_cast<std::size_t>(lexer.LexemPos());
        if (code == syQuestion && takesMarkers) code = MarkerCode;
        if (code == syColon && takesMarkers) code = ReadColon(lexer);
        if (lexem == "\\") lexer.PassOver("?");  // which would be a marker without it
        if (Operators.find(lexem[0]) != Operators.npos) code = ReadOperator(lexer, start);
        Add(code, start, text.substr(start, static_cast<std::size_t>(lexer.CurrPos()) - start));
    }
    lexems_[border_].Next = Count();
}

// :name is a marker, x::type a cast. In a slice a colon also parts the bounds: a[1:2], a[:low], a[1::high].
int SqlLexems::ReadColon(TPgParser& lexer) const {
    const auto colon = lexer.CurrPos();
    lexer.PassOver(":");
    const auto start = lexer.CurrPos();
    const bool isDoubled = start > colon;
    const bool isInSlice = lexems_[bracket_].Code == syOpenSquare && !(*this)[bracket_ - 1].IsOneOf({"ARRAY", "[", ","});
    if (isDoubled && !isInSlice) return syColon;

    const int code = lexer.GetNext();
    const bool isType = isDoubled && (code >= kwFirstType || text_.substr(lexer.CurrPos()).starts_with('.'));
    const bool isWord = (code == lkIdent || code >= kwAll) && !isType;
    if (lexer.LexemPos() == start && (code == lkNumber ? isDoubled || !isInSlice : isWord)) return MarkerCode;
    lexer.Back();
    return syColon;
}

// A sign at its end belongs to what follows: a <-1.
int SqlLexems::ReadOperator(TPgParser& lexer, std::size_t start) const {
    auto text = text_.substr(start, text_.find_first_not_of(Operators, start) - start);
    text = text.substr(0, std::min(text.find("--", 1), text.find("/*", 1)));
    text = text.substr(0, std::max(text.find_last_not_of("+-") + 1, std::size_t{1}));
    lexer.PassOver(text.substr(1));
    if (text == "=>") return syComma;  // in front of an argument stands its name
    return text.find_first_not_of("<=>!") == text.npos ? ComparisonCode : lkSymbol;
}

int SqlLexems::FindMeaning(int code, std::string_view text) const {
    const auto &last = lexems_.back(), &border = lexems_[border_];
    const int clause = lexems_[clause_].Code;
    if (code >= kwAll) {
        // Behind INTO and a dot stands a name. So is a SET without UPDATE, and what begins a clause elsewhere: f(a, insert).
        const bool isListed = BeginsClause(code) && last.IsOneOf({",", "=>", "WITH", "RECURSIVE"});
        if (isListed || last.IsOneOf({syDot, kwInto}) || (code == kwSet && clause != kwUpdate)) return lkIdent;
    }
    if (text == "=" && clause == kwSet && border.IsOneOf({kwSet, syComma})) return AssignmentCode;
    const bool compares = code == kwAnd ? border.IsOneOf({"BETWEEN"})
                                        : SqlLexem{code}.IsOneOf({kwIs, kwBetween, kwLike, kwILike}) ||
                                              EqualsNoCase(text, "IN") || EqualsNoCase(text, "OVERLAPS");
    return compares ? ComparisonCode : code;
}

// Of an operator only one word is kept. What stands around the lexeme is noted in it, and what it tells of its bracket there.
void SqlLexems::Add(int code, std::size_t start, std::string_view text) {
    const auto& last = lexems_.back();
    if (code == kwNot || ((code == kwDistinct || code == kwFrom) && last.IsOneOf({"IS"}))) return;
    code = FindMeaning(code, text);
    if (code == syOpen && last.IsOneOf({"ROW"})) lexems_.pop_back();  // the same without that word
    const int number = Count();
    const SqlLexem lexem{code, bracket_, clause_, border_, start, text};
    lexems_.push_back(lexem);

    auto& bracket = lexems_[bracket_];
    const bool isItem = bracket.Code == kwCase ? lexems_[border_].IsOneOf({kwThen, kwElse}) : clause_ == 0;
    bracket.HasTypes |= isItem && code != MarkerCode && !lexem.IsBorder() && !lexem.IsOneOf({"NULL"});
    bracket.HasSeveral |= (code == syComma && clause_ == 0) || lexem.IsOneOf({kwUnion, kwExcept, kwIntersect});

    const bool isEnd = lexem.IsBorder() || code == ComparisonCode;
    if (isEnd) lexems_[border_].Next = number;
    if (lexem.IsOneOf({syOpen, syOpenSquare, kwCase})) {
        bracket_ = border_ = number;
        clause_ = 0;
    } else if (lexem.IsOneOf({syClose, syCloseSquare}) || (code == kwEnd && bracket.Code == kwCase)) {
        bracket.End = number;
        bracket_ = bracket.Bracket;
        clause_ = bracket.Clause;
        border_ = bracket.Border;
    } else if (isEnd) {
        border_ = number;
        const bool isArgument = clause_ == 0 && (code == kwFrom || code == kwDistinct);  // extract(day FROM a)
        if (code == sySemicolon) clause_ = 0;
        if (BeginsClause(code) && !isArgument) clause_ = number;
    }
}
