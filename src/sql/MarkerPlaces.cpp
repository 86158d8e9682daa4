#include "sql/MarkerPlaces.h"

namespace {

bool Calculates(const SqlLexem& lexem) {
    return lexem.Text.size() == 1 && std::string_view("+-*/%^").find(lexem.Text[0]) != std::string_view::npos;
}

bool Compares(const SqlLexem& lexem) {
    if (lexem.Code != syEqual && lexem.Code != lkSymbol) return lexem.IsOneOf({kwIs, kwBetween, kwLike, kwILike});
    return lexem.Text.find_first_not_of("<=>!") == lexem.Text.npos && lexem.Text != "=>";
}

// Of a column, function or type. LEFT and RIGHT are functions, too.
bool IsName(const SqlLexem& lexem) {
    return lexem.IsWord() && (!lexem.IsKeyword() || lexem.IsOneOf({kwLeft, kwRight})) && !lexem.IsOneOf({"NULL"});
}

// Not a text, NULL or another marker.
bool HasType(const SqlLexem& lexem) { return lexem.Code == lkNumber || IsName(lexem); }

// Whether an operand begins behind it, or ends in front of it.
bool IsBorder(const SqlLexem& lexem) {
    return (lexem.IsKeyword() && !Compares(lexem)) || lexem.Text == "=>" ||
           lexem.IsOneOf({lkEnd, AssignmentCode, sySemicolon, syComma, syOpen, syClose, syOpenSquare, syCloseSquare});
}

class PlaceFinder {
public:
    PlaceFinder(const SqlLexems& lexems, int marker) : lexems_(lexems), first_(marker), last_(marker) {
        while (lexems[first_ - 1].Code == syOpen && lexems[last_ + 1].Code == syClose && !IsCall(first_ - 1)) {
            --first_;  // (:a) is still the marker
            ++last_;
        }
        bracket_ = lexems[first_].Bracket;
        const bool isNamed = lexems[bracket_ - 1].IsOneOf({"ROW"});
        value_ = IsItem(first_) && (isNamed || !IsCall(bracket_)) ? bracket_ - isNamed : first_;
        other_ = FindOther();
    }

    MarkerPlace Find() const {
        const auto &before = lexems_[first_ - 1], &behind = lexems_[last_ + 1];
        const bool begins = IsBorder(before), ends = IsBorder(behind) && behind.Code != kwNot;
        if (behind.Code == syColon || (behind.Code == kwAs && lexems_[first_ - 2].IsOneOf({"CAST"}))) return MarkerPlace::Cast;
        if (Calculates(before) || Calculates(behind)) return IsAmongNumbers() ? MarkerPlace::Alone : MarkerPlace::Operand;
        if (behind.IsOneOf({"AT"})) return MarkerPlace::Argument;  // AT TIME ZONE does what a function does
        if (IsOther(before) || IsOther(behind)) return MarkerPlace::Operand;
        if (ends && IsStored()) return MarkerPlace::Column;
        const auto& other = lexems_[other_];
        if (HasType(other)) return other.IsOneOf({"date_trunc", "date_bin"}) ? MarkerPlace::Argument : MarkerPlace::Compared;
        if (begins && behind.Code == kwIs && other.IsOneOf({"NULL"})) return MarkerPlace::Anything;
        if (!begins || !ends) return MarkerPlace::Expression;
        return IsSelected() || lexems_[lexems_[value_].Clause].Code == kwValues ? MarkerPlace::Alone : FindArgument();
    }

    // Whether it goes into a column, or a sum that begins with it does.
    bool IsStored() const {
        const auto& clause = lexems_[lexems_[value_].Clause];
        const bool isListed = IsSelected() ? value_ == first_ : clause.Code == kwValues;
        return lexems_[value_ - 1].Code == AssignmentCode || (isListed && lexems_[clause.Clause].Code == kwInsert);
    }

    // Whether it is compared or stored itself, or the sum around it, but not what a cast or another sum makes of that.
    bool IsDirect() const { return other_ != 0 || (IsStored() && (value_ == first_ || IsRow())); }

    // Which the marker or its sum is compared with or put into, or to which it is added.
    std::string FindColumn() const {
        const int assigned = lexems_[value_ - 1].Code == AssignmentCode ? value_ - 2 : 0;
        const int before = Calculates(lexems_[first_ - 1]) ? first_ - 2 : 0;
        const int behind = Calculates(lexems_[last_ + 1]) ? last_ + 2 : 0;
        for (const int lexem : {other_, assigned, before, behind}) {
            if (auto column = GetColumn(lexem); !column.empty()) return column;
        }
        return {};
    }
    bool IsFirst() const { return !GetColumn(other_).empty() && !Calculates(lexems_[first_ - 1]); }

    // The server has no round(a, 2) and a % b for a float8.
    bool IsRounded() const {
        if (lexems_[first_ - 1].Text == "%" || lexems_[last_ + 1].Text == "%") return true;
        int bracket = bracket_;
        while (bracket > 0 && !lexems_[bracket - 1].IsOneOf({"round", "trunc"})) bracket = lexems_[bracket].Bracket;
        return bracket > 0 && lexems_[bracket].HasSeveral;
    }

    // The word for what the marker or its sum is compared with, alone or in a list or row: a IN (:a), (a, b) > (:a, :b). 0 if it
    // is not compared.
    int FindOther() const {
        const auto isLink = [&](int lexem) { return Compares(lexems_[lexem]) || lexems_[lexem].Code == kwNot; };
        const int list = lexems_[value_].Bracket;
        const bool isInList = IsItem(value_) && lexems_[list - 1].IsOneOf({"IN"});
        int other = isInList ? list - 2 : value_ - 1;
        constexpr int longest = 200;  // of the sums that are looked through
        while (!isInList && other > value_ - longest && !IsEnd(other, list)) --other;
        if (!isInList && !Compares(lexems_[other])) {
            for (other = last_ + 1; other < last_ + longest && !IsEnd(other, bracket_);) ++other;
            if (!Compares(lexems_[other])) return 0;
            while (isLink(other) || lexems_[other].Code == syOpen) ++other;
            return other;
        }
        const auto& link = lexems_[other];
        const bool isUpTo = link.Code == kwBetween && link.IsOneOf({"AND"});
        while (isUpTo && (lexems_[other].Bracket != link.Bracket || !lexems_[other].IsOneOf({"BETWEEN"}))) --other;
        while (isLink(other)) --other;
        while (lexems_[other].Code == syClose) other = IsCall(lexems_[other].Bracket) ? lexems_[other].Bracket - 1 : other - 1;
        return other;
    }

private:
    // Of anything but a column its last word with a bracket behind: "f(". Empty when no name or number stands there.
    std::string GetColumn(int lexem) const {
        while (lexems_[lexem + 1].IsOneOf({syDot, syColon})) lexem += 2;  // t.a::date is a date
        if (!HasType(lexems_[lexem]) || lexems_[lexem + 1].Code == lkString) return {};
        const bool isColumn = IsName(lexems_[lexem]) && lexems_[lexem + 1].Code != syOpen;
        return std::string(lexems_[lexem].Text) + (isColumn ? "" : "(");
    }
    // Other queries in a UNION tell types, too.
    bool IsSelected() const {
        const auto& value = lexems_[value_];
        return lexems_[value.Clause].Code == kwSelect && lexems_[first_ - 1].IsOneOf({kwSelect, syComma}) &&
               !lexems_[value.Bracket].HasSeveral;
    }
    bool IsRow() const { return lexems_[value_].HasSeveral || lexems_[lexems_[value_].Clause].Code == kwValues; }
    // Of the sum around it, which is in this bracket.
    bool IsEnd(int lexem, int bracket) const {
        if (lexem <= bracket || lexems_[lexem].Code == lkEnd) return true;
        return lexems_[lexem].Bracket == bracket && !lexems_[lexem].IsOneOf({syOpen, syOpenSquare}) &&
               (IsBorder(lexems_[lexem]) || Compares(lexems_[lexem]));
    }
    // A name in front of the bracket takes what is in it.
    bool IsCall(int bracket) const { return IsName(lexems_[bracket - 1]); }
    static bool IsOther(const SqlLexem& lexem) { return lexem.IsOperator() && !IsBorder(lexem) && !Compares(lexem); }
    // 1 + :a / 100
    bool IsAmongNumbers() const {
        const auto isNumber = [&](int other) { return lexems_[other].IsOneOf({MarkerCode, lkNumber}); };
        return (!Calculates(lexems_[first_ - 1]) || isNumber(first_ - 2)) &&
               (!Calculates(lexems_[last_ + 1]) || isNumber(last_ + 2));
    }
    // Of a row or of the arguments of a function.
    bool IsItem(int lexem) const {
        return lexems_[lexems_[lexem].Bracket].Code == syOpen && lexems_[lexem].Clause == 0 &&
               lexems_[lexem - 1].IsOneOf({syOpen, syComma});
    }
    MarkerPlace FindArgument() const {
        const int clause = lexems_[first_].Clause;
        const auto &around = lexems_[clause ? clause : bracket_], &name = lexems_[bracket_ - 1];
        const bool isQualified = lexems_[bracket_ - 2].Code == syDot;  // a schema may have functions of the same names
        const bool isChoice = around.Code == kwCase
                                  ? lexems_[first_ - 1].IsOneOf({kwThen, kwElse})
                                  : clause == 0 && !isQualified && name.IsOneOf({"ARRAY", "coalesce", "greatest", "least"});
        if (isChoice) return around.HasTypes ? MarkerPlace::Expression : MarkerPlace::Alone;
        if (around.Code != syOpen) return MarkerPlace::Expression;
        if (isQualified) return MarkerPlace::Argument;
        if (name.IsOneOf({"concat", "concat_ws", "format", "json_build_object", "jsonb_build_object", "json_build_array",
                          "jsonb_build_array", "to_json", "to_jsonb", "array_agg", "json_agg", "jsonb_agg"})) {
            return MarkerPlace::Anything;
        }
        if (name.IsOneOf({"mod", "div"})) return MarkerPlace::Exact;
        return name.IsOneOf({"in", "any", "some", "nullif", "over"}) ? MarkerPlace::Expression : MarkerPlace::Argument;
    }

    const SqlLexems& lexems_;
    int first_;  // of the operand, which is the marker with the brackets around it
    int last_;
    int bracket_;
    int value_;  // the operand, or the row in which it stands
    int other_;  // what it is compared with
};

}  // namespace

SqlPlace FindPlace(const SqlLexems& lexems, int marker) {
    const PlaceFinder finder(lexems, marker);
    const auto place = finder.Find();
    const bool isNumber = place == MarkerPlace::Operand || place == MarkerPlace::Alone;
    return {isNumber && finder.IsRounded() ? MarkerPlace::Exact : place, finder.FindColumn(),
            place == MarkerPlace::Operand && finder.IsDirect(), finder.IsFirst()};
}

int FindClause(const SqlLexems& lexems, int lexem) {
    while (lexem > 0 && (lexems[lexem].Clause == 0 || lexems[lexems[lexem].Clause].Code == kwCase))
        lexem = lexems[lexem].Clause == 0 ? lexems[lexem].Bracket : lexems[lexem].Clause;
    return lexems[lexem].Clause;
}

bool IsCondition(const SqlLexems& lexems, int marker) {
    int clause = FindClause(lexems, marker);
    while (lexems[clause].IsOneOf({kwWhere, kwFrom})) clause = FindClause(lexems, lexems[clause].Bracket);
    return clause == 0;
}
