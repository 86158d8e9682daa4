#include "sql/MarkerPlaces.h"

#include <algorithm>
#include <initializer_list>

#include "runtime/Text.h"

namespace {

bool IsOneOf(const SqlLexem& lexem, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](auto word) { return EqualsNoCase(lexem.Text, word); });
}

bool Calculates(const SqlLexem& lexem) {
    return lexem.Text.size() == 1 && std::string_view("+-*/%^").find(lexem.Text[0]) != std::string_view::npos;
}

bool Compares(const SqlLexem& lexem) {
    constexpr int words[] = {kwIs, kwBetween, kwLike, kwILike};
    if (lexem.IsWord()) return std::ranges::find(words, lexem.Code) != std::end(words);
    if (lexem.Code != syEqual && lexem.Code != lkSymbol) return false;
    return lexem.Text.find_first_not_of("<=>!") == lexem.Text.npos && lexem.Text != "=>";
}

// Not a text, NULL or another marker.
bool HasType(const SqlLexem& lexem) {
    return lexem.Code == lkNumber || (lexem.IsWord() && !lexem.IsKeyword() && !IsOneOf(lexem, {"NULL"}));
}

bool BeginsOperand(const SqlLexem& before) {
    constexpr int codes[] = {lkEnd, sySemicolon, syComma, syOpen, syOpenSquare};
    return (before.IsKeyword() && !Compares(before)) || before.Text == "=>" ||
           std::ranges::find(codes, before.Code) != std::end(codes);
}

bool EndsOperand(const SqlLexem& behind) {
    constexpr int codes[] = {lkEnd, sySemicolon, syComma, syClose, syCloseSquare};
    return behind.IsKeyword() || std::ranges::find(codes, behind.Code) != std::end(codes);
}

class PlaceFinder {
public:
    PlaceFinder(const SqlLexems& lexems, int marker) : lexems_(lexems), first_(marker), last_(marker) {
        while (lexems[first_ - 1].Code == syOpen && lexems[last_ + 1].Code == syClose && !IsCall(first_ - 1)) {
            --first_;  // (:a) is still the marker
            ++last_;
        }
        bracket_ = lexems[first_].Bracket;
    }

    MarkerPlace Find() const {
        const auto &before = lexems_[first_ - 1], &behind = lexems_[last_ + 1];
        const bool begins = BeginsOperand(before), ends = EndsOperand(behind);
        if (behind.Code == syColon || (behind.Code == kwAs && IsCastAt(first_ - 1))) return MarkerPlace::Cast;
        if (Calculates(before) || Calculates(behind)) return MarkerPlace::Operand;
        if (IsOneOf(behind, {"AT"})) return MarkerPlace::Argument;  // AT TIME ZONE does what a function does
        if (IsOther(before) || IsOther(behind)) return MarkerPlace::Expression;
        if (ends && FillsColumn()) return MarkerPlace::Column;
        if (begins && IsTestForNull()) return MarkerPlace::Anything;
        if (HasType(GetOther())) return MarkerPlace::Compared;
        if (!begins || !ends) return MarkerPlace::Expression;
        return IsReturned() ? MarkerPlace::Alone : FindArgument();
    }

private:
    // A name in front of the bracket takes what is in it.
    bool IsCall(int bracket) const {
        const auto& name = lexems_[bracket - 1];
        return name.Code == kwLeft || name.Code == kwRight || (name.IsWord() && !name.IsKeyword());
    }
    static bool IsOther(const SqlLexem& lexem) {  // it begins the operator "\?"
        return (lexem.IsOperator() || lexem.Text == "\\") && !Compares(lexem) && lexem.Text != "=>";
    }
    bool IsCastAt(int bracket) const { return lexems_[bracket].Code == syOpen && IsOneOf(lexems_[bracket - 1], {"CAST"}); }

    bool IsTestForNull() const {
        const auto &is = lexems_[last_ + 1], &word = lexems_[last_ + 2];
        return is.Code == kwIs && IsOneOf(word.Code == kwNot ? lexems_[last_ + 3] : word, {"NULL"});
    }

    bool IsQuery(int bracket) const {
        const int code = lexems_[bracket + 1].Code;
        return code == kwSelect || code == kwWith || code == kwValues;
    }

    // What the marker, or the row in which it stands, is a value of: SET, VALUES or SELECT; else an end.
    const SqlLexem& GetClause() const {
        int value = first_;
        const auto& before = lexems_[value - 1];
        const bool isItem = before.Code == syOpen || before.Code == syComma;
        if (bracket_ >= 0 && isItem && !IsQuery(bracket_)) {
            const bool isRow = IsOneOf(lexems_[bracket_ - 1], {"ROW"});
            if (isRow || !IsCall(bracket_)) value = isRow ? bracket_ - 1 : bracket_;
        }
        const auto& clause = lexems_[lexems_[value].Clause];
        const bool isValue = clause.Code == kwValues ||
                             (clause.Code == kwSet && lexems_[value - 1].Text == "=" && IsTarget(value - 2)) ||
                             (clause.Code == kwSelect && (before.Code == kwSelect || before.Code == syComma) && !IsInUnion());
        return isValue ? clause : lexems_[-1];
    }
    bool FillsColumn() const {
        const auto& clause = GetClause();
        return lexems_[clause.Clause].Code == (clause.Code == kwSet ? kwUpdate : kwInsert);
    }
    bool IsReturned() const {
        const int code = GetClause().Code;
        return code == kwSelect || code == kwValues;
    }

    // The name of a column, or a list of such names, ends there.
    bool IsTarget(int end) const {
        const int bracket = lexems_[end + 1].Bracket;
        const auto isPart = [&](const SqlLexem& lexem) {
            return lexem.Bracket != bracket || lexem.Code == syDot || lexem.Code == syOpen || lexem.Code == syClose ||
                   lexem.Code == syOpenSquare || lexem.Code == syCloseSquare || (lexem.IsWord() && !lexem.IsKeyword());
        };
        while (isPart(lexems_[end])) --end;
        return lexems_[end].Code == kwSet || lexems_[end].Code == syComma;
    }

    // Other queries tell types, too.
    bool IsInUnion() const {
        for (int i = 0; i < lexems_.Count(); ++i) {
            const int code = lexems_[i].Code;
            if (lexems_[i].Bracket == bracket_ && (code == kwUnion || code == kwExcept || code == kwIntersect)) return true;
        }
        return false;
    }

    // The nearest part of what the marker is compared with; an end if it is not compared.
    const SqlLexem& GetOther() const {
        const auto isLink = [&](int lexem) { return Compares(lexems_[lexem]) || lexems_[lexem].Code == kwNot; };
        const bool isInList = bracket_ >= 0 && IsOneOf(lexems_[bracket_ - 1], {"IN"}) && !IsQuery(bracket_);
        int other = isInList ? bracket_ - 2 : first_ - 1;
        if (isInList || Compares(lexems_[other])) {
            const int bracket = lexems_[other].Bracket;
            while (lexems_[other].Code == kwBetween && IsOneOf(lexems_[other], {"AND"})) {  // behind what it goes up to
                do --other;
                while (lexems_[other].Bracket != bracket || lexems_[other].Code != kwBetween);
            }
            while (isLink(other) || lexems_[other].Code == syClose) --other;
            return lexems_[other];
        }
        other = last_ + 1;
        if (!Compares(lexems_[other])) return lexems_[-1];
        while (isLink(other) || lexems_[other].Code == syOpen) ++other;
        return lexems_[other];
    }

    // (a, b) > (:a, :b) and (a, b) IN ((:a, :b)), while other rows take their values as a function would.
    bool IsRowCompared() const {
        const auto& before = lexems_[bracket_ - 1];
        const int outer = lexems_[bracket_].Bracket;
        return Compares(before) || (outer >= 0 && IsOneOf(lexems_[outer - 1], {"IN"}));
    }

    MarkerPlace FindArgument() const {
        if (lexems_[bracket_].Code != syOpen || IsQuery(bracket_)) return MarkerPlace::Expression;
        if (!IsCall(bracket_)) return IsRowCompared() ? MarkerPlace::Expression : MarkerPlace::Argument;
        const auto& name = lexems_[bracket_ - 1];
        if (lexems_[bracket_ - 2].Code == syDot) return MarkerPlace::Argument;  // a schema may have functions of the same names
        if (IsOneOf(name, {"concat", "concat_ws", "format", "json_build_object", "jsonb_build_object", "json_build_array",
                           "jsonb_build_array"})) {
            return MarkerPlace::Anything;
        }
        const bool isConstruct = IsOneOf(name, {"in", "any", "some", "coalesce", "greatest", "least", "nullif", "over"});
        return isConstruct ? MarkerPlace::Expression : MarkerPlace::Argument;
    }

    const SqlLexems& lexems_;
    int first_;  // of the operand, which is the marker with the brackets around it
    int last_;
    int bracket_;
};

}  // namespace

MarkerPlace FindPlace(const SqlLexems& lexems, int marker) { return PlaceFinder(lexems, marker).Find(); }

bool IsCondition(const SqlLexems& lexems, int marker) {
    for (int inner = marker; inner >= 0; inner = lexems[inner].Bracket) {
        const int code = lexems[lexems[inner].Clause].Code;
        if (code != lkEnd && code != kwWhere && code != kwFrom) return false;
    }
    return true;
}
