#include "sql/MarkerPlaces.h"

namespace {

bool Calculates(const SqlLexem& lexem) {
    return lexem.Text.size() == 1 && std::string_view("+-*/%^").find(lexem.Text[0]) != std::string_view::npos;
}

// Of a column, function or type. LEFT and RIGHT are functions, too.
bool IsName(const SqlLexem& lexem) {
    return lexem.IsWord() && (!lexem.IsKeyword() || lexem.IsOneOf({kwLeft, kwRight})) && !lexem.IsOneOf({"NULL"});
}

// A name in front of the bracket takes what is in it.
bool IsCall(const SqlLexems& lexems, int bracket) { return IsName(lexems[bracket - 1]); }

// The lexemes of a marker from the first to the last one, with the brackets that are only around it: (:a) is still the marker.
std::pair<int, int> WithBrackets(const SqlLexems& lexems, int first, int last) {
    while (lexems[first - 1].Code == syOpen && lexems[first - 1].End == last + 1 && !IsCall(lexems, first - 1)) {
        --first;
        ++last;
    }
    return {first, last};
}

// The first lexeme of the sum behind a border, and the last one.
std::pair<int, int> GetSumBehind(const SqlLexems& lexems, int border) {
    const int last = lexems[border].Next - 1;
    // SELECT a < :a + 7 soon: behind an operand stands the name of the column.
    const bool isNamed = lexems[last].IsWord() && lexems[lexems[last].Clause].IsOneOf({kwSelect, kwReturning}) &&
                         (lexems[last - 1].IsWord() || lexems[last - 1].IsOneOf({lkNumber, lkString, syClose, syCloseSquare}));
    return {border + 1, last - isNamed};
}

// Not a text, NULL or another marker.
bool HasType(const SqlLexem& lexem) { return lexem.IsOneOf({lkNumber, kwAll}) || IsName(lexem); }

class PlaceFinder {
public:
    PlaceFinder(const SqlLexems& lexems, int marker) : lexems_(lexems) {
        const auto [first, last] = WithBrackets(lexems, marker, marker);
        before_ = first - 1;
        behind_ = last + 1;
        if (Calculates(lexems[before_])) left_ = before_ - 1;
        if (Calculates(lexems[behind_])) right_ = behind_ + 1;
        value_ = first;
        while (IsItem(value_)) value_ = lexems[value_].Bracket;
        other_ = FindOther();
    }

    MarkerPlace Find() const {
        const auto &before = lexems_[before_], &behind = lexems_[behind_], &other = lexems_[other_];
        if (behind.Code == syColon || (behind.Code == kwAs && lexems_[before_ - 1].IsOneOf({"CAST"}))) return MarkerPlace::Cast;
        // AT TIME ZONE does what a function does, before anything is added.
        if (behind.IsOneOf({"AT"}) || before.IsOneOf({"ZONE"})) return MarkerPlace::Argument;
        if (left_ || right_) {
            const bool hasTypes =
                Has(GetOperands(), [](const SqlLexem& lexem) { return lexem.IsWord() || lexem.Code == lkString; });
            return !hasTypes ? MarkerPlace::Alone : IsReckoned() ? MarkerPlace::Argument : MarkerPlace::Operand;
        }
        if (before.Code == lkSymbol || behind.Code == lkSymbol) return MarkerPlace::Operand;
        if (behind.IsBorder() && IsStored()) return MarkerPlace::Column;
        if (HasType(other)) return IsReckoned() ? MarkerPlace::Argument : MarkerPlace::Compared;
        if (behind.IsOneOf({"IS"}) && other.IsOneOf({"NULL"})) return MarkerPlace::Anything;
        const bool isWhole = behind.IsBorder() && (before.IsBorder() || before.IsOneOf({syOpen, syOpenSquare}));
        if (!isWhole) return MarkerPlace::Expression;
        return IsListed() ? MarkerPlace::Alone : FindArgument();
    }

    // The server has no round(a, 2) and a % b for a float8.
    bool IsExact(MarkerPlace place) const {
        int bracket = lexems_[before_ + 1].Bracket;
        if (place == MarkerPlace::Argument) return lexems_[bracket - 1].IsOneOf({"mod", "div"});
        if (place != MarkerPlace::Operand && place != MarkerPlace::Alone) return false;
        if (lexems_[before_].Text == "%" || lexems_[behind_].Text == "%") return true;
        while (bracket > 0 && !lexems_[bracket - 1].IsOneOf({"round", "trunc"})) bracket = lexems_[bracket].Bracket;
        return bracket > 0 && lexems_[bracket].HasSeveral;
    }

    // A quotient of texts is none: that is one of integers, as it is of constants.
    bool IsInSum() const {
        return (left_ || right_) && (!left_ || lexems_[before_].IsOneOf({"+", "*"})) &&
               (!right_ || lexems_[behind_].IsOneOf({"+", "*", "-"})) &&
               (IsStored() || (HasType(lexems_[other_]) && !IsReckoned()));
    }
    bool IsDifference() const {
        const auto& right = lexems_[right_];
        return lexems_[behind_].Text == "-" && IsName(right) && !right.IsOneOf({"INTERVAL", "make_interval"});
    }
    bool IsBesideConstants() const {
        return (left_ || right_) && !Has(GetSum(), [markers = 0](const SqlLexem& lexem) mutable {
                   if (lexem.Code == MarkerCode) return ++markers > 1;
                   const bool isFraction = lexem.Code == lkNumber && lexem.Text.find_first_of(".eE") != lexem.Text.npos;
                   return isFraction || (lexem.IsWord() && !lexem.IsOneOf({"INTERVAL"}));
               });
    }

private:
    std::pair<int, int> GetSum() const { return GetSumBehind(lexems_, lexems_[before_ + 1].Border); }

    // The sum, or in a + :a * b the product.
    std::pair<int, int> GetOperands() const {
        auto [first, last] = GetSum();
        const auto isSign = [this](int lexem) {
            return lexems_[lexem].IsOneOf({"+", "-"}) && lexems_[lexem].Bracket == lexems_[before_ + 1].Bracket;
        };
        if (!lexems_[before_].IsOneOf({"*", "/"}) && !lexems_[behind_].IsOneOf({"*", "/"})) return {first, last};
        for (int lexem = before_; lexem >= first; --lexem) first = isSign(lexem) ? lexem + 1 : first;
        for (int lexem = behind_; lexem <= last; ++lexem) last = isSign(lexem) ? lexem - 1 : last;
        return {first, last};
    }

    template <class Test> bool Has(std::pair<int, int> range, Test test) const {
        while (range.first <= range.second && !test(lexems_[range.first])) ++range.first;
        return range.first <= range.second;
    }

    // What it is compared with, in the server's zone.
    bool IsReckoned() const { return lexems_[other_].IsOneOf({"date_trunc", "date_bin"}); }

    // Whether a sum that begins there is an item of a row or list, or in brackets, and nothing else is made from that. The cast
    // of a row leaves its items what they are.
    bool IsItem(int lexem) const {
        const auto &border = lexems_[lexem - 1], &bracket = lexems_[lexems_[lexem].Bracket], &behind = lexems_[bracket.End + 1];
        const bool isWhole = behind.IsBorder() || behind.Code == ComparisonCode || (behind.Code == syColon && bracket.HasSeveral);
        return isWhole && bracket.Code == syOpen && !IsCall(lexems_, lexems_[lexem].Bracket) && lexems_[lexem].Clause == 0 &&
               border.IsOneOf({syOpen, syComma}) && lexems_[border.Next].Code != ComparisonCode;
    }

    // The word for what the marker, its sum or its row is compared with or put into. 0 if there is none.
    int FindOther() const {
        int other = lexems_[value_].Border;
        if (lexems_[other].Code == ComparisonCode) {
            other = (lexems_[other].IsOneOf({"AND"}) ? lexems_[other].Border : other) - 1;
            while (lexems_[other].Code == syClose)
                other = IsCall(lexems_, lexems_[other].Bracket) ? lexems_[other].Bracket - 1 : other - 1;
            return other;
        }
        other = lexems_[other].Next;
        if (lexems_[other].Code != ComparisonCode) return lexems_[value_ - 1].Code == AssignmentCode ? value_ - 2 : 0;
        if (lexems_[other].IsOneOf({"IN"})) return 0;
        while (lexems_[++other].Code == syOpen) {
        }
        return other;
    }

    // By VALUES, or by the one SELECT: others in a UNION tell types, too.
    bool IsListed() const {
        const auto &value = lexems_[value_], &clause = lexems_[value.Clause];
        const bool isSelected = clause.Code == kwSelect && lexems_[value_ - 1].IsOneOf({kwSelect, syComma});
        return clause.Code == kwValues || (isSelected && !lexems_[value.Bracket].HasSeveral);
    }
    // Whether it goes into a column, or a sum that begins with it does.
    bool IsStored() const {
        const int clause = lexems_[value_].Clause;
        return lexems_[value_ - 1].Code == AssignmentCode || (IsListed() && lexems_[lexems_[clause].Clause].Code == kwInsert);
    }

    MarkerPlace FindArgument() const {
        if (lexems_[before_ + 1].Clause != 0) return MarkerPlace::Expression;
        const int bracket = lexems_[before_ + 1].Bracket;
        const bool isQualified = lexems_[bracket - 2].Code == syDot;  // a schema may have functions of the same names
        const auto &around = lexems_[bracket], &name = lexems_[isQualified ? 0 : bracket - 1];
        const bool isChoice = around.Code == kwCase ? lexems_[before_].IsOneOf({kwThen, kwElse})
                                                    : name.IsOneOf({"ARRAY", "coalesce", "greatest", "least"});
        if (isChoice) return around.HasTypes ? MarkerPlace::Expression : MarkerPlace::Alone;
        if (around.Code != syOpen || name.IsOneOf({"in", "any", "some", "nullif", "over"})) return MarkerPlace::Expression;
        if (name.IsOneOf({"concat", "concat_ws", "format", "json_build_object", "jsonb_build_object", "json_build_array",
                          "jsonb_build_array", "to_json", "to_jsonb", "array_agg", "json_agg", "jsonb_agg"})) {
            return MarkerPlace::Anything;
        }
        const bool isSecond = lexems_[before_].IsOneOf({syComma, kwFrom});
        return isSecond && name.IsOneOf({"date_trunc", "date_part", "extract"}) ? MarkerPlace::Moment : MarkerPlace::Argument;
    }

    const SqlLexems& lexems_;
    int before_;  // the marker and the brackets that are only around it
    int behind_;
    int left_ = 0;  // the terms that are added to it or multiplied with it
    int right_ = 0;
    int value_;  // the marker, or the row in which it stands
    int other_;  // what it is compared with or put into
};

}  // namespace

SqlPlace FindPlace(const SqlLexems& lexems, int marker) {
    const PlaceFinder finder(lexems, marker);
    const auto place = finder.Find();
    return {place, finder.IsExact(place), finder.IsInSum(), finder.IsDifference(), finder.IsBesideConstants()};
}

std::pair<int, int> FindSum(const SqlLexems& lexems, int marker) {
    return GetSumBehind(lexems, lexems[WithBrackets(lexems, marker, marker + 1).first].Border);
}

int FindClause(const SqlLexems& lexems, int lexem) {
    while (lexem > 0 && lexems[lexem].Clause == 0) lexem = lexems[lexem].Bracket;
    return lexems[lexem].Clause;
}
