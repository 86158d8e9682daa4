#include "sql/SqlLexems.h"

#include "runtime/Text.h"

namespace {

constexpr std::string_view RareOperators = "~!@#%^&|`\\";  // \ begins the \? that a marker would be without it

bool IsOperator(char c) {
    return std::string_view("+-*/<>=").find(c) != std::string_view::npos || RareOperators.find(c) != std::string_view::npos;
}

bool BeginsClause(int code) {
    if (code < kwAll) return code == AssignmentCode;
    constexpr int words[] = {kwWith,  kwSelect, kwDistinct,  kwFrom,   kwWhere,  kwGroup, kwHaving, kwOrder,     kwLimit,
                             kwUnion, kwExcept, kwIntersect, kwInsert, kwUpdate, kwSet,   kwValues, kwReturning, kwCase};
    return std::ranges::find(words, code) != std::end(words);
}

}  // namespace

bool SqlLexem::IsOperator() const { return !Text.empty() && ::IsOperator(Text.front()); }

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
        if (code == lkSymbol && lexem == "\\") lexer.PassOver("?");
        Add(code, start, static_cast<std::size_t>(lexer.CurrPos()));
    }
}

// :name is a marker, x::type a cast. In a slice a colon also parts the bounds: a[1:2], a[:low], a[1::high].
int SqlLexems::ReadColon(TPgParser& lexer) const {
    const auto colon = lexer.CurrPos();
    lexer.PassOver(":");
    const auto start = lexer.CurrPos();
    const auto& array = (*this)[bracket_ - 1];
    const bool isArray = array.IsOneOf({MarkerCode, syClose, syCloseSquare}) || (array.IsWord() && !array.IsOneOf({"ARRAY"}));
    const bool isInSlice = lexems_[bracket_].Code == syOpenSquare && isArray, isDoubled = start > colon;
    if (isDoubled && !isInSlice) return syColon;

    const int code = lexer.GetNext();
    const bool isType = isDoubled && (code >= kwFirstType || text_.substr(lexer.CurrPos()).starts_with('.'));
    const bool isWord = (code == lkIdent || code >= kwAll) && !isType;
    if (lexer.LexemPos() == start && (code == lkNumber ? isDoubled || !isInSlice : isWord)) return MarkerCode;
    lexer.Back();
    return syColon;
}

void SqlLexems::Add(int code, std::size_t start, std::size_t end) {
    const auto text = text_.substr(start, end - start);
    if (code < kwAll && IsOneOperator(text, start)) {
        auto& last = lexems_.back();
        last.Code = lkSymbol;
        last.Text = text_.substr(last.Start, end - last.Start);
        return;
    }
    const int number = Count(), clause = lexems_[clause_].Code;
    if (code >= kwAll) code = JoinWords(code);
    if (code == syEqual && clause == kwSet) code = AssignmentCode;
    if (code == syComma && clause == AssignmentCode) clause_ = lexems_[clause_].Clause;
    NoteItem(code, text);
    lexems_.push_back({code, bracket_, clause_, start, text});
    if (code == syOpen || code == syOpenSquare) {
        bracket_ = number;
        clause_ = 0;
    } else if (code == syClose || code == syCloseSquare) {
        clause_ = lexems_[bracket_].Clause;
        bracket_ = lexems_[bracket_].Bracket;
    } else if (code == kwEnd && clause == kwCase) {
        clause_ = lexems_[clause_].Clause;
    } else if (code == sySemicolon) {
        clause_ = 0;
    } else if (BeginsClause(code) && !(clause_ == 0 && (code == kwFrom || code == kwDistinct))) {  // extract(day FROM a)
        clause_ = number;
    }
}

// Notes what the bracket or CASE around a lexeme must tell about it to the markers there.
void SqlLexems::NoteItem(int code, std::string_view text) {
    const bool isComma = code == syComma && clause_ == 0;
    if (isComma || code == kwUnion || code == kwExcept || code == kwIntersect) lexems_[bracket_].HasSeveral = true;
    const auto beginsResult = [this](int lexem) { return (*this)[lexem].IsOneOf({kwThen, kwElse}); };
    const bool isInCase = lexems_[clause_].Code == kwCase;
    const bool isItem = isInCase ? beginsResult(Count() - 1) || beginsResult(Count() - 2) : clause_ == 0;
    const bool isEmpty = SqlLexem{.Code = code}.IsOneOf({MarkerCode, syClose, syCloseSquare, kwWhen, kwElse, kwEnd}) || isComma ||
                         EqualsNoCase(text, "NULL");
    if (isItem && !isEmpty) lexems_[clause_ ? clause_ : bracket_].HasTypes = true;
}

// IS DISTINCT FROM and BETWEEN ... AND are operators: all their words have the code of the first one. Behind INTO and a dot
// stands a name, and so are a SET without UPDATE, and a WITH, INSERT or UPDATE that does not begin a query: f(insert, update).
int SqlLexems::JoinWords(int code) {
    const auto &last = lexems_.back(), &before = (*this)[Count() - 2];
    if (last.Code == syDot || last.Code == kwInto) return lkIdent;
    if (code == kwSet && lexems_[clause_].Code != kwUpdate) return lkIdent;
    const bool isArgument = bracket_ > 0 && clause_ == 0 && (code == kwInsert || code == kwUpdate);
    if ((isArgument || code == kwWith) && !last.IsOneOf({lkEnd, syOpen, sySemicolon})) return lkIdent;
    const bool isTest = last.Code == kwIs || (last.Code == kwNot && before.Code == kwIs);
    if (isTest && (code == kwDistinct || (code == kwFrom && last.Code == kwIs))) return kwIs;
    if (code == kwBetween) between_ = bracket_;
    if (code != kwAnd || between_ != bracket_) return code;
    between_ = -1;
    return kwBetween;
}

// As the server has it: an operator ends with a sign only if it has one of the rarer characters.
bool SqlLexems::IsOneOperator(std::string_view text, std::size_t start) const {
    const auto& last = lexems_.back();
    if (text.size() != 1 || last.Start + last.Text.size() != start || last.IsWord()) return false;
    if (!last.IsOperator() || !IsOperator(text[0])) return false;
    return (text != "-" && text != "+") || last.Text.find_first_of(RareOperators) != last.Text.npos;
}
