#include "sql/SqlLexems.h"

#include <algorithm>
#include <array>

#include "runtime/Text.h"

namespace {

constexpr std::string_view RareOperators = "~!@#%^&|`";
constexpr auto Operators = [] {
    std::array<bool, 256> isOperator{};
    for (char c : std::string_view("+-*/<>=")) isOperator[static_cast<unsigned char>(c)] = true;
    for (char c : RareOperators) isOperator[static_cast<unsigned char>(c)] = true;
    return isOperator;
}();
bool IsOperator(char c) { return Operators[static_cast<unsigned char>(c)]; }

bool BeginsClause(int code) {
    constexpr int words[] = {kwSelect, kwDistinct,  kwFrom,   kwWhere,  kwGroup, kwHaving, kwOrder,     kwLimit, kwUnion,
                             kwExcept, kwIntersect, kwInsert, kwUpdate, kwSet,   kwValues, kwReturning, kwCase};
    return std::ranges::find(words, code) != std::end(words);
}

}  // namespace

bool SqlLexem::IsOperator() const { return !Text.empty() && ::IsOperator(Text.front()); }

void SqlLexems::Add(int code, std::size_t start, std::size_t end) {
    const int number = Count();
    bool beginsClause = false;
    if (code >= kwAll) {
        code = JoinWords(code);
        beginsClause = BeginsClause(code);
        if (code == kwUnion || code == kwExcept || code == kwIntersect) unions_.insert(bracket_);
    } else if (code != lkIdent && IsOneOperator(start, end)) {
        auto& last = lexems_.back();
        last.Code = lkSymbol;
        last.Text = text_.substr(last.Start, end - last.Start);
        return;
    } else if ((code == syClose || code == syCloseSquare) && bracket_ >= 0) {
        const auto& open = (*this)[bracket_];
        clause_ = open.Clause;
        bracket_ = open.Bracket;
    }
    NoteTypes(code, text_.substr(start, end - start));
    lexems_.push_back({code, bracket_, clause_, start, text_.substr(start, end - start)});
    if (beginsClause) {
        clause_ = number;
    } else if (code == syOpen || code == syOpenSquare) {
        bracket_ = number;
        clause_ = -1;
    } else if (code == sySemicolon) {
        clause_ = -1;
    }
}

void SqlLexems::NoteTypes(int code, std::string_view text) {
    const auto around = (*this)[clause_];
    const bool isEmpty = code == MarkerCode || EqualsNoCase(text, "NULL");
    if (around.Code == kwCase) {
        const auto isResult = [&](int before) { return (*this)[before].Code == kwThen || (*this)[before].Code == kwElse; };
        const bool isOver = code == kwWhen || code == kwElse || code == kwEnd;
        const bool isMore = isResult(Count() - 1) ? !isEmpty : isResult(Count() - 2) && !isOver;
        if (isMore) lexems_[static_cast<std::size_t>(clause_)].HasTypes = true;
        if (code == kwEnd) clause_ = around.Clause;
    } else if (bracket_ >= 0 && !isEmpty && code != syComma) {
        lexems_[static_cast<std::size_t>(bracket_)].HasTypes = true;
    }
}

// IS DISTINCT FROM and BETWEEN ... AND are operators: all their words have the code of the first one. Behind INTO and a dot
// stands a name.
int SqlLexems::JoinWords(int code) {
    const auto& last = (*this)[Count() - 1];
    if (last.Code == syDot || last.Code == kwInto) return lkIdent;
    const bool isTest = last.Code == kwIs || (last.Code == kwNot && (*this)[Count() - 2].Code == kwIs);
    if (isTest && (code == kwDistinct || (code == kwFrom && last.Code == kwIs))) return kwIs;
    if (code == kwBetween) between_ = bracket_;
    if (code != kwAnd || between_ != bracket_) return code;
    between_ = -2;
    return kwBetween;
}

// As the server has it: an operator ends with a sign only if it has one of the rarer characters.
bool SqlLexems::IsOneOperator(std::size_t start, std::size_t end) const {
    const auto& last = (*this)[Count() - 1];
    if (end != start + 1 || last.Start + last.Text.size() != start) return false;
    if (!last.IsOperator() || !IsOperator(text_[start])) return false;
    const bool isSign = text_[start] == '-' || text_[start] == '+';
    return !isSign || last.Text.find_first_of(RareOperators) != last.Text.npos;
}
