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
    return (behind.IsKeyword() && !Compares(behind) && behind.Code != kwNot) ||
           std::ranges::find(codes, behind.Code) != std::end(codes);
}

class PlaceFinder {
public:
    PlaceFinder(const SqlLexems& lexems, int marker) : lexems_(lexems), first_(marker), last_(marker) {
        while (lexems[first_ - 1].Code == syOpen && lexems[last_ + 1].Code == syClose && !IsCall(first_ - 1)) {
            --first_;  // (:a) is still the marker
            ++last_;
        }
        bracket_ = lexems[first_].Bracket;
        value_ = FindValue();
    }

    MarkerPlace Find() const {
        const auto &before = lexems_[first_ - 1], &behind = lexems_[last_ + 1];
        const bool begins = BeginsOperand(before) || IsAssigned(first_), ends = EndsOperand(behind);
        if (behind.Code == syColon || (behind.Code == kwAs && IsCastAt(first_ - 1))) return MarkerPlace::Cast;
        if (Calculates(before) || Calculates(behind))
            return IsRounded() ? MarkerPlace::Exact : IsAmongNumbers() ? MarkerPlace::Alone : MarkerPlace::Operand;
        if (IsOneOf(behind, {"AT"})) return MarkerPlace::Argument;  // AT TIME ZONE does what a function does
        if (IsOther(before) || IsOther(behind)) return MarkerPlace::Operand;
        if (ends && FillsColumn()) return MarkerPlace::Column;
        if (begins && IsTestForNull()) return MarkerPlace::Anything;
        if (const int other = FindOther(); HasType(lexems_[other]))
            return IsTruncated(other) ? MarkerPlace::Argument : MarkerPlace::Compared;
        if (!begins || !ends) return MarkerPlace::Expression;
        return IsListed() ? MarkerPlace::Alone : FindArgument();
    }

    // The last word of what the marker is compared with.
    std::string_view GetCompared() const {
        const auto& other = lexems_[FindOther()];
        return HasType(other) ? other.Text : std::string_view();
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
    // 1 + :a / 100
    bool IsAmongNumbers() const {
        const auto isNumber = [&](int other) { return lexems_[other].Code == MarkerCode || lexems_[other].Code == lkNumber; };
        return (!Calculates(lexems_[first_ - 1]) || isNumber(first_ - 2)) &&
               (!Calculates(lexems_[last_ + 1]) || isNumber(last_ + 2));
    }
    bool IsRounded() const {
        if (lexems_[first_ - 1].Text == "%" || lexems_[last_ + 1].Text == "%") return true;
        for (int bracket = bracket_; bracket >= 0; bracket = lexems_[bracket].Bracket) {
            if (!IsOneOf(lexems_[bracket - 1], {"round", "trunc"})) continue;
            int next = last_ + 1;
            while (lexems_[next].Bracket > bracket || (lexems_[next].Bracket == bracket && lexems_[next].Code != syComma)) ++next;
            return lexems_[next].Code == syComma;
        }
        return false;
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

    int FindValue() const {
        if (!IsItem(first_) || IsQuery(bracket_)) return first_;
        if (IsOneOf(lexems_[bracket_ - 1], {"ROW"})) return bracket_ - 1;
        return IsCall(bracket_) ? first_ : bracket_;
    }
    // A value of VALUES, or of a SELECT without other queries in a UNION, which tell types, too.
    bool IsListed() const {
        const int clause = lexems_[lexems_[value_].Clause].Code, before = lexems_[first_ - 1].Code;
        return clause == kwValues ||
               (clause == kwSelect && (before == kwSelect || before == syComma) && !lexems_.HasUnion(bracket_));
    }
    bool FillsColumn() const {
        return IsAssigned(value_) || (IsListed() && lexems_[lexems_[lexems_[value_].Clause].Clause].Code == kwInsert);
    }
    // SET a = :a. In front of the = there is no other one.
    bool IsAssigned(int value) const {
        const int set = lexems_[value].Clause;
        if (lexems_[set].Code != kwSet || lexems_[lexems_[set].Clause].Code != kwUpdate || lexems_[value - 1].Text != "=")
            return false;
        const auto begins = [&](const SqlLexem& lexem) {
            return lexem.Bracket == lexems_[value].Bracket && (lexem.Code == syComma || Compares(lexem));
        };
        int target = value - 2;
        while (target > set && !begins(lexems_[target])) --target;
        return !Compares(lexems_[target]);
    }

    // The nearest part of what the marker is compared with, alone or in a list or row: a IN (:a), (a, b) > (:a, :b). -1 if it is
    // not compared.
    int FindOther() const {
        const auto isLink = [&](int lexem) { return Compares(lexems_[lexem]) || lexems_[lexem].Code == kwNot; };
        const int list = lexems_[value_].Bracket;
        const bool isInList = IsItem(value_) && IsOneOf(lexems_[list - 1], {"IN"}) && !IsQuery(list);
        int other = isInList ? list - 2 : value_ - 1;
        if (isInList || (Compares(lexems_[other]) && !IsAssigned(value_))) {
            const int bracket = lexems_[other].Bracket;
            while (lexems_[other].Code == kwBetween && IsOneOf(lexems_[other], {"AND"})) {  // behind what it goes up to
                do --other;
                while (lexems_[other].Bracket != bracket || lexems_[other].Code != kwBetween);
            }
            while (isLink(other) || lexems_[other].Code == syClose) --other;
            return other;
        }
        other = last_ + 1;
        if (!Compares(lexems_[other])) return -1;
        while (isLink(other) || lexems_[other].Code == syOpen) ++other;
        return other;
    }
    bool IsItem(int lexem) const {
        const int before = lexems_[lexem - 1].Code;
        return lexems_[lexems_[lexem].Bracket].Code == syOpen && (before == syOpen || before == syComma);
    }
    bool IsTruncated(int other) const {
        int around = bracket_;
        while (around > other) around = lexems_[around].Bracket;
        while (!IsOneOf(lexems_[other], {"date_trunc", "date_bin"})) {
            if (lexems_[other].Bracket <= around) return false;
            other = lexems_[other].Bracket - 1;  // the name of the call
        }
        return true;
    }

    // One of the values that become one type, which such a list or CASE has.
    MarkerPlace FindItem(const SqlLexem& list) const {
        return list.HasTypes ? MarkerPlace::Expression : IsRounded() ? MarkerPlace::Exact : MarkerPlace::Alone;
    }
    MarkerPlace FindArgument() const {
        if (const auto& around = lexems_[lexems_[first_].Clause]; around.Code == kwCase) {
            const int before = lexems_[first_ - 1].Code;
            return before == kwThen || before == kwElse ? FindItem(around) : MarkerPlace::Expression;
        }
        if (IsOneOf(lexems_[bracket_ - 1], {"ARRAY"}) && !IsQuery(bracket_)) return FindItem(lexems_[bracket_]);
        if (lexems_[bracket_].Code != syOpen || IsQuery(bracket_)) return MarkerPlace::Expression;
        if (!IsCall(bracket_)) return MarkerPlace::Argument;  // a row takes its values as a function would
        const auto& name = lexems_[bracket_ - 1];
        if (lexems_[bracket_ - 2].Code == syDot) return MarkerPlace::Argument;  // a schema may have functions of the same names
        if (IsOneOf(name, {"concat", "concat_ws", "format", "json_build_object", "jsonb_build_object", "json_build_array",
                           "jsonb_build_array", "to_json", "to_jsonb", "array_agg", "json_agg", "jsonb_agg"})) {
            return MarkerPlace::Anything;
        }
        if (IsOneOf(name, {"mod", "div"})) return MarkerPlace::Exact;
        if (IsOneOf(name, {"coalesce", "greatest", "least"})) return FindItem(lexems_[bracket_]);
        return IsOneOf(name, {"in", "any", "some", "nullif", "over"}) ? MarkerPlace::Expression : MarkerPlace::Argument;
    }

    const SqlLexems& lexems_;
    int first_;  // of the operand, which is the marker with the brackets around it
    int last_;
    int bracket_;
    int value_;  // the operand, or the row in which it stands
};

}  // namespace

MarkerPlace FindPlace(const SqlLexems& lexems, int marker) { return PlaceFinder(lexems, marker).Find(); }

bool EndsSpan(const SqlLexems& lexems, int first, int marker) {
    const auto& by = lexems[marker + 2];
    const bool isShifted =
        IsOneOf(lexems[marker + 1], {"+", "-"}) && (by.Code == lkNumber || by.Code == MarkerCode || IsOneOf(by, {"INTERVAL"}));
    const auto column = isShifted ? PlaceFinder(lexems, marker).GetCompared() : std::string_view();
    return !column.empty() && EqualsNoCase(column, PlaceFinder(lexems, first).GetCompared());
}

bool IsCondition(const SqlLexems& lexems, int marker) {
    for (int inner = marker; inner >= 0; inner = lexems[inner].Bracket) {
        int clause = lexems[inner].Clause;
        while (lexems[clause].Code == kwCase) clause = lexems[clause].Clause;
        const int code = lexems[clause].Code;
        if (code != lkEnd && code != kwWhere && code != kwFrom) return false;
    }
    return true;
}
