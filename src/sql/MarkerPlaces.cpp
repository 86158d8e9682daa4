#include "sql/MarkerPlaces.h"

#include "runtime/Text.h"

using enum MarkerPlace;

namespace {

// Whether a sum with that in it is of another type than its items: a fraction, or any other operator.
bool ChangesType(const SqlLexem& lexem) {
    return lexem.Code == lkNumber ? lexem.Text.find_first_of(".eE") != lexem.Text.npos
                                  : lexem.Code == lkSymbol && !lexem.Is("+", "-", "*");
}

// Of a column, function or type. LEFT and RIGHT are functions, too.
bool IsName(const SqlLexem& lexem) {
    return lexem.IsWord() && (!lexem.IsKeyword() || lexem.Is(kwLeft, kwRight)) && !lexem.Is("NULL");
}

// A name in front of the bracket takes what is in it.
bool IsCall(const SqlLexem& bracket) { return IsName(*bracket.Before); }

// The name of the server's function that is called there, or the bracket: a schema may have others of the same names.
const SqlLexem& FindFunction(const SqlLexem& bracket) {
    return bracket.Before->Before->Code == syDot ? bracket : *bracket.Before;
}

// CASE and such functions return one of their items.
bool IsChoice(const SqlLexem& bracket) {
    return bracket.Code == kwCase || FindFunction(bracket).Is("coalesce", "greatest", "least");
}

// Where the outermost choice begins of which a value or its sum may be the result as it is. The value itself if there is none.
const SqlLexem& FindChoice(const SqlLexem& value) {
    const auto &border = *value.Border, &bracket = *value.Bracket;
    const bool isItem = border.Is(syOpen, syComma, kwThen, kwElse) && border.Next->Code != ComparisonCode;
    if (!isItem || !IsChoice(bracket) || bracket.End->Behind->Is("::", "AT")) return value;
    return FindChoice(bracket.Code == kwCase ? bracket : *bracket.Before);
}

// The first of the brackets that are only around a marker, if any: (:a) is still the marker, ROW(:a) a row.
const SqlLexem& WithBrackets(const SqlLexem& marker) {
    const auto* first = &marker;
    const auto isInside = [&](const SqlLexem& bracket) { return bracket.Code == syOpen && bracket.End == first->End->Behind; };
    while (isInside(*first->Before) && !first->Before->HasSeveral && !IsCall(*first->Before)) first = first->Before;
    return *first;
}

// Whether a word right behind an operand belongs to it, unlike the name of a column and NULLS LAST.
bool IsPart(const SqlLexem& word) {
    const auto& before = *word.Before;
    const bool isUnit = before.Before->Is("INTERVAL") && word.Is("YEAR", "MONTH", "DAY", "HOUR", "MINUTE", "SECOND");
    return isUnit || word.Is("AT", "COLLATE") || before.Is("AT", "TIME", "WITHOUT", "COLLATE") || before.Before->Is("::");
}

// The comparison to which a border belongs, if any: of a BETWEEN also its AND. Else the border itself.
const SqlLexem& FindComparison(const SqlLexem& border) {
    return border.Code == ComparisonCode && border.Is("AND") ? *border.Border : border;
}

// The sum in which an operand stands.
SqlSum GetSum(const SqlLexem& operand) {
    const auto* end = operand.End->Behind;
    while (end != operand.Border->Next && end->Code != lkEnd) {
        const bool isBehindOperand = !end->Before->Is(lkSymbol, syColon, syDot);
        if (isBehindOperand && end->IsWord() && !IsPart(*end)) break;  // the name of a column
        end = end->End->Behind;
    }
    return {operand.Border->Behind, end};
}

// Not NULL, another marker or a text, unless that is part of something else: doc ->> 'age', date '2026-01-01'.
bool HasType(const SqlLexem& lexem) {
    const auto& before = *lexem.Before;
    const bool isPart = lexem.Code == lkString && (before.Code == lkSymbol || IsName(before));
    return isPart || lexem.Is(lkNumber, kwAll) || IsName(lexem);
}

class PlaceFinder {
public:
    explicit PlaceFinder(const SqlLexem& marker) : marker_(marker) {}

    SqlPlace Find() const {
        SqlPlace place{FindKind()};
        place.IsExact = IsExact(place.Kind);
        place.IsInSum = IsInSum();
        place.IsDifference = IsDifference();
        place.IsJoined = IsJoined();
        place.IsBound = IsBound();
        place.IsLikeValue = place.IsBound || (place.Kind == Alone && IsChosen() && IsBesideColumn());
        place.IsBesideNumber = place.Kind == Compared && IsNumber(other_) && other_.Bracket == marker_.Bracket;
        const bool isOfMany = place.Kind != Cast && before_.Code == syOpen &&
                              before_.Before->Is("to_char", "cardinality", "array_length", "array_to_string", "unnest");
        place.IsOpen =
            isOfMany || (place.IsLikeValue && !place.IsBound) || (place.Kind == Alone && IsCalculated() && !IsBesideFraction());
        if (place.IsInSum) ReadSum(place);
        return place;
    }

private:
    MarkerPlace FindKind() const {
        if (behind_.Code == syColon || (behind_.Code == kwAs && before_.Before->Is("CAST")))
            return behind_.Behind->Is("bit", "oid", "regclass") ? Alone : Cast;  // '10'::bit(4) is not 10::bit(4)
        // AT TIME ZONE does what a function does, before anything is added.
        if (behind_.Is("AT") || before_.Is("ZONE")) return Argument;
        if (IsCalculated()) return !HasTypes() ? Alone : IsReckoned() ? Argument : Operand;
        if (before_.Is("@>") || behind_.Is("<@")) return Expression;  // an item may be of another type than the range
        if (before_.Code == lkSymbol || behind_.Code == lkSymbol) return Operand;
        if (IsChosen()) return FindArgument();
        if (behind_.IsBorder() && IsStored()) return Column;
        if (HasType(other_)) return IsReckoned() ? Argument : Compared;
        const auto& test = *value_.End->Behind;
        const bool isTested = test.Is("ISNULL", "NOTNULL") || (test.Is("IS") && test.Behind->Is("NULL"));
        if (isTested || other_.Is("NULL")) return Anything;
        const bool isWhole = behind_.IsBorder() && (before_.IsBorder() || before_.Is(syOpen, syOpenSquare));
        const bool isInRow = value_.HasSeveral && (value_.Border->Is(ComparisonCode) || value_.Border->Next->Is(ComparisonCode));
        if (!isWhole || isInRow) return Expression;
        return IsListed() ? Alone : FindArgument();
    }

    // The server has no round(a, 2) and a % b for a float8.
    bool IsExact(MarkerPlace place) const {
        const auto* bracket = marker_.Bracket;
        if (place == Argument) return bracket->Before->Is("mod", "div");
        if (place != Operand && place != Alone) return false;
        if (IsBeside("%")) return true;
        while (bracket->Code != lkEnd && !bracket->Before->Is("round", "trunc")) bracket = bracket->Bracket;
        return bracket->Code != lkEnd && bracket->HasSeveral;
    }

    // A quotient of texts is none: that is one of integers, as it is of constants.
    bool IsInSum() const {
        return IsCalculated() && !IsBeside("/", "%", "^") &&
               (IsFactor() || ((IsBesideColumn() || IsCastToMoment()) && !before_.Is("-")));
    }
    bool IsBesideColumn() const { return IsStored() || IsBound() || (HasType(other_) && !IsReckoned()); }
    bool IsFactor() const {  // of a column: a * (1 + :a)
        const auto &bracket = *marker_.Bracket, &before = *bracket.Before, &behind = *bracket.End->Behind;
        const bool hasColumn = (before.Is("*") && IsName(*before.Before)) || (behind.Is("*") && IsName(*behind.Behind));
        return hasColumn && bracket.Next == bracket.End;
    }
    bool IsCastToMoment() const {  // as a whole: (:a + 7)::date
        const auto &end = *marker_.Bracket->Next, &sign = end.Code == kwAs ? end : *end.Behind;
        const bool isCast = end.Code == kwAs || sign.Code == syColon;
        return isCast && sign.Behind->Is("date", "timestamp", "timestamptz");
    }
    bool IsBound() const {  // of a period or range
        const auto &bracket = *choice_.Bracket, &before = *bracket.Before, &behind = *bracket.End->Behind;
        if (behind_.Is("::", "AT")) return false;
        if (before.Is("OVERLAPS")) return before.Before->Bracket->HasTypes;
        return behind.Is("OVERLAPS") ? behind.Behind->HasTypes : before.Is("tsrange", "tstzrange");
    }
    bool IsDifference() const {
        const auto& right = *behind_.Behind;
        return before_.Is("-") ||
               (behind_.Is("-") && IsName(right) && !right.Is("INTERVAL", "make_interval") && !right.Behind->Is("*"));
    }
    bool IsJoined() const {
        const bool isBehindText = before_.Is("||") && before_.Before->Code == lkString;
        const bool isBeforeText = behind_.Is("||") && behind_.Behind->Code == lkString;
        return IsBeside("||") && !isBehindText && !isBeforeText;
    }
    // Notes what else is in the sum. A fraction makes another type of it, unless that stands in brackets.
    void ReadSum(SqlPlace& place) const {
        const bool isFactor = IsBeside("*");  // of an interval it is a number
        const auto [first, end] = GetSum(marker_);
        int markers = 0;
        std::string units;  // '1 month', '1' MONTH or months => 1
        place.IsBesideConstants = true;
        place.IsLikeColumn = IsName(other_) && other_.Bracket == end->Bracket;
        for (const auto* lexem = first; lexem != end; lexem = lexem->Behind) {
            const bool changesType = ChangesType(*lexem);
            const bool isConstant = !lexem->IsWord() || (!isFactor && lexem->Is("INTERVAL"));
            const bool isText = lexem->Code == lkString && !lexem->Before->Is("TIME");
            const bool isUnit = isText || lexem->Before->Code == lkString || lexem->Behind->Is("=>");
            markers += lexem->Code == MarkerCode;
            if (isUnit) units += LowerAscii(lexem->Text);
            place.IsBesideText |= lexem->Code == lkString && !lexem->Before->IsWord();
            place.IsBesideConstants &= isConstant && !changesType && markers <= 1;
            place.IsLikeColumn &= !changesType || lexem->Bracket != marker_.Bracket;
        }
        const auto mentions = [&](auto... names) { return ((units.find(names) != units.npos) || ...); };
        place.IsBesideHours = mentions(":", "hour", "min", "sec") && !mentions("day", "week", "mon", "year");
    }

    // And no part of a sum.
    static bool IsNumber(const SqlLexem& lexem) {
        const auto isEnd = [](const SqlLexem& beside) { return beside.IsBorder() || beside.Is(ComparisonCode, syOpen); };
        return lexem.Code == lkNumber && isEnd(*lexem.Before) && isEnd(*lexem.Behind);
    }
    bool IsChosen() const { return &choice_ != &marker_; }
    bool IsBeside(auto... signs) const { return ((before_.Is(signs) || behind_.Is(signs)) || ...); }
    bool IsCalculated() const { return IsBeside("+", "-", "*", "/", "%", "^"); }
    bool IsBesideFraction() const {  // which tells a type: 1.5 * :a
        const auto isOne = [](const SqlLexem& lexem) { return lexem.Code == lkNumber && ChangesType(lexem); };
        return (before_.Code == lkSymbol && isOne(*before_.Before)) || (behind_.Code == lkSymbol && isOne(*behind_.Behind));
    }

    // Whether anything in the sum tells a type, or in a + :a * b in the product.
    bool HasTypes() const {
        const bool isProduct = IsBeside("*", "/");
        const auto [first, end] = GetSum(marker_);
        bool hasTypes = false;
        for (const auto* lexem = first; lexem != end; lexem = lexem->Behind) {
            const bool isBetween = isProduct && lexem->Is("+", "-") && lexem->Bracket == marker_.Bracket;
            if (isBetween && lexem->Start > marker_.Start) break;
            hasTypes = !isBetween && (hasTypes || lexem->IsWord() || lexem->Code == lkString);
        }
        return hasTypes;
    }

    // What it is compared with, in the server's zone.
    bool IsReckoned() const { return other_.Is("date_trunc", "date_bin"); }

    // Whether a sum that begins there is an item of a row or list, or in brackets, and nothing else is made from that. The cast
    // of a row leaves its items what they are.
    static bool IsItem(const SqlLexem& lexem) {
        const auto &border = *lexem.Before, &bracket = *lexem.Bracket, &behind = *bracket.End->Behind;
        const bool isCast = behind.Code == syColon && bracket.HasSeveral;
        const bool isNamed = behind.IsWord() && !IsPart(behind) && !behind.Is("OVERLAPS");  // a IN (:a) found
        const bool isWhole = isCast || isNamed || behind.IsBorder() || behind.Code == ComparisonCode;
        return isWhole && !IsCall(bracket) && lexem.Clause->Code == lkEnd && border.Is(syOpen, syComma) &&
               border.Next->Code != ComparisonCode;
    }
    const SqlLexem& FindValue() const {
        const auto* value = &choice_;
        while (IsItem(*value)) value = value->Bracket;
        return *value;
    }

    // The word for what the marker, its sum or its row is compared with or put into. The marker if there is none.
    const SqlLexem& FindOther() const {
        const auto& border = *value_.Border;
        const bool isBehind = border.Code == ComparisonCode;
        const auto& comparison = isBehind ? FindComparison(border) : *border.Next;
        if (comparison.Code != ComparisonCode) return value_.Before->Code == AssignmentCode ? *value_.Before->Before : marker_;
        const auto* other = isBehind ? comparison.Before : comparison.Behind;
        const auto& row = other->Code == syClose ? *other->Bracket : *other;
        if (comparison.Is("IN") ? !isBehind : value_.HasSeveral && !IsRow(row)) return marker_;
        if (IsRow(row)) return FindInRow(row);
        while (other->Is(syClose, syCloseSquare)) other = IsCall(*other->Bracket) ? other->Bracket->Before : other->Before;
        while (other->Code == syOpen) other = other->Behind;
        return *other;
    }

    // In (a, b) < (:a, :b) it is the one at the same place. No other one tells a type in (a, :b) = (SELECT ...) and a = ROW(:a).
    bool IsRow(const SqlLexem& other) const {
        return &value_ != &choice_ && other.Code == syOpen && other.HasSeveral && !IsCall(other);
    }
    const SqlLexem& FindInRow(const SqlLexem& row) const {
        int commas = 0;
        for (const auto* mine = choice_.Border; mine != choice_.Bracket; mine = mine->Border) commas += mine->Code == syComma;
        const auto* other = &row;
        for (; commas > 0 && other->Code != lkEnd; other = other->Next) commas -= other->Next->Code == syComma;
        other = other->Behind;
        while (!HasType(*other) && !other->Is(MarkerCode, syComma, syClose, lkEnd)) other = other->Behind;
        return *other;
    }

    // By VALUES, or by the one SELECT: others in a UNION tell types, too.
    bool IsListed() const {
        const auto& clause = *value_.Clause;
        const bool isSelected = clause.Code == kwSelect && value_.Before->Is(kwSelect, syComma);
        return clause.Code == kwValues || (isSelected && !value_.Bracket->HasSeveral);
    }
    // Whether it goes into a column, or a sum that begins with it does.
    bool IsStored() const {
        return value_.Before->Code == AssignmentCode || (IsListed() && value_.Clause->Clause->Code == kwInsert);
    }

    MarkerPlace FindArgument() const {
        if (marker_.Clause->Code != lkEnd) return Expression;
        const auto &bracket = *marker_.Bracket, &name = FindFunction(bracket);
        const bool isItem = bracket.Code != kwCase || before_.Is(kwThen, kwElse);
        if (IsChoice(bracket) || name.Is("ARRAY")) return isItem && !bracket.HasTypes ? Alone : Expression;
        if (name.Is("nullif") && behind_.Behind->Is("''")) return Cast;  // to a text
        if (bracket.Code != syOpen || name.Is("in", "any", "some", "nullif", "over", "tsrange", "tstzrange")) return Expression;
        if (name.Is("concat", "concat_ws", "format", "json_build_object", "jsonb_build_object", "json_build_array",
                    "jsonb_build_array", "to_json", "to_jsonb", "array_agg", "json_agg", "jsonb_agg")) {
            return Anything;
        }
        const bool isSecond = before_.Border == &bracket;
        return isSecond && name.Is("date_trunc", "date_part", "extract") ? Moment : Argument;
    }

    const SqlLexem& marker_;  // with the brackets that are only around it
    const SqlLexem& before_ = *marker_.Before;
    const SqlLexem& behind_ = *marker_.End->Behind;
    const SqlLexem& choice_ = FindChoice(marker_);  // the marker, or the CASE or coalesce of which it may be the result
    const SqlLexem& value_ = FindValue();           // the same, or the row in which it stands
    const SqlLexem& other_ = FindOther();           // what it is compared with or put into
};

}  // namespace

SqlPlace FindPlace(const SqlLexem& marker) { return PlaceFinder(WithBrackets(marker)).Find(); }

std::string FindNeighbour(const SqlLexem& marker) {
    const SqlLexem* nearest = nullptr;
    const auto find = [&](const SqlLexem* lexem, const SqlLexem* end) {
        for (; lexem != end && !(nearest && lexem->Start > marker.Start); lexem = lexem->Behind) {
            const auto& before = *lexem->Before;  // t.at::date is CAST(at AS date), and may have an alias
            const bool isPart = before.Is("::", "AS") || before.Before->Is("::") || lexem->Behind->Is(syDot);
            if (IsName(*lexem) && !isPart && !lexem->Is("INTERVAL", "CAST")) nearest = lexem;
        }
    };
    const auto* value = &marker;
    do {
        const auto *border = value->Border, *end = GetSum(*value).second;
        while (border->Code == ComparisonCode) border = border->Border;
        while (end->Code == ComparisonCode) end = GetSum(*end->Behind).second;
        const bool beginsProduct = value->Before->Is("+", "-") && value->End->Behind->Is("*", "/");
        const bool isArgument = value->Before->Is(syOpen, syComma) && value->End->Behind->Is(syClose, syComma);
        if (beginsProduct) find(value, end);
        if (!nearest) find(border->Behind, end);
        value = value->Bracket;
        if (!nearest && isArgument) find(value, value->End);
    } while (!nearest && value->Code == syOpen && (!IsCall(*value) || value->Before->Is("CAST")));
    return nearest ? PgSQLInfo.NormalizeName(nearest->Text, false, true) : "";
}

SqlSum FindSum(const SqlLexem& marker, bool ofChoice) {
    const auto& value = WithBrackets(marker);
    return GetSum(ofChoice ? FindChoice(value) : value);
}

const SqlLexem& FindClause(const SqlLexem& lexem) {
    const auto* around = &lexem;
    while (around->Code != lkEnd && around->Clause->Code == lkEnd) around = around->Bracket;
    return *around->Clause;
}
