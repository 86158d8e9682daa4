/*
 * Evaluates the tree of a condition for one record. Decide handles AND, OR and NOT with three
 * outcomes, true, false and unclear, and asks Evaluate for everything else. Evaluate reads both
 * operands, brings them to a common form and then compares or calculates. Constants are converted
 * once for each kind of value that they meet and are kept at their node, long lists with an index.
 * The rest are helpers that decide how values of different types are compared. A filter treats an
 * unclear result as false, while a constraint keeps it apart.
 */
#include "records/filter/Evaluator.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <unordered_map>

#include "data/SharedObject.h"
#include "data/SqlTimeStamp.h"
#include "records/memory/Compare.h"
#include "records/memory/Data.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum TExpressionType;

// Values

namespace {

bool IsMoment(const Variant& value) {
    return value.Get<DateTime>() || value.Get<TSQLTimeStamp>() || value.Get<TSQLTimeStampOffset>();
}

bool IsInfinite(const Variant& value) {
    const auto* moment = value.Get<DateTime>();
    return moment && std::isinf(moment->Days);
}

std::string TextOf(const Variant& value) {
    if (const auto* object = value.Get<TVkSharedObject>()) return object->GetAsString();
    if (const auto* number = value.Get<double>()) return FloatToText(*number);  // 3.3, also where it is 3.3000000000000003
    const auto* bytes = value.Get<Bytes>();
    return bytes ? std::string(AsText(*bytes)) : value.ToText();
}

// The names of numbers that have no digits.
std::optional<double> ReadSpecial(std::string_view text) {
    if (EqualsNoCase(text, "infinity")) return std::numeric_limits<double>::infinity();
    if (EqualsNoCase(text, "-infinity")) return -std::numeric_limits<double>::infinity();
    if (EqualsNoCase(text, "nan")) return std::numeric_limits<double>::quiet_NaN();
    return std::nullopt;
}

// A text that is none stays a text. A time without a date is one of 1899-12-30, as those of fields are.
Variant ReadMoment(std::string_view text) {
    // Infinity is a moment beyond all others here, but "nan" is none and is tried as an ordinary
    // date.
    if (const auto special = ReadSpecial(text); special && !std::isnan(*special)) return DateTime{*special};
    const auto parsed = TryStrToSQLTimeStamp(text, {});
    return parsed ? Variant(ToSQLTimeStamp(parsed->Fields)) : Variant(text);
}

// Day counts of fields have microseconds, which a time stamp loses on its way to one.
DateTime DaysOf(const Variant& moment) {
    const auto* zoned = moment.Get<TSQLTimeStampOffset>();
    const TSQLTimeStamp* stamp = zoned ? zoned : moment.Get<TSQLTimeStamp>();
    constexpr double microsecondsPerDay = 86.4e9;
    // Adds back what lies below a millisecond: of Fractions 123456 these are 456 microseconds.
    return stamp ? AddToDateTime(moment.ToDateTime(), stamp->Fractions % 1000 / microsecondsPerDay) : moment.ToDateTime();
}

// Day counts are less exact than time stamps.
std::partial_ordering CompareMoments(const Variant& a, const Variant& b) {
    // Two plain time stamps are compared exactly. As soon as one side is of another type, both go
    // through day counts.
    const auto *left = a.Get<TSQLTimeStamp>(), *right = b.Get<TSQLTimeStamp>();
    return left && right ? *left <=> *right : CompareDateTimes(DaysOf(a), DaysOf(b)) <=> 0;
}

bool IsFloat(const Variant& value) { return value.Get<double>() || value.Get<float>(); }

bool IsNumeric(const Variant& value) {
    return value.IsNumber() || value.Type() == VarType::UInt64 || value.Type() == VarType::Bcd || value.Type() == VarType::Bool;
}

// What is not a number comes last, as in sorting.
template <class T> std::partial_ordering CompareFloats(T a, T b) {
    // Comparing the two answers of isnan puts NaN above every number and makes it equal to itself,
    // so that the order is never unordered.
    return std::isnan(a) || std::isnan(b) ? std::isnan(a) <=> std::isnan(b) : a <=> b;
}

// The text is read in the precision of the number. Nothing when it is none.
std::optional<std::partial_ordering> CompareWithText(const Variant& number, const std::string& text) {
    // A float of 0.1 equals the text 0.1 only when the text is rounded to a float as well; read as
    // a double it would differ.
    const auto compare = [&text]<class T>(T value) -> std::optional<std::partial_ordering> {
        if (const auto other = TryParseFloat<T>(text)) return CompareFloats(value, *other);
        if (const auto special = ReadSpecial(text)) return CompareFloats(value, static_cast<T>(*special));
        return std::nullopt;
    };
    if (const auto* single = number.Get<float>()) return compare(*single);
    if (const auto* value = number.Get<double>()) return compare(*value);
    const auto* decimal = number.Get<std::shared_ptr<const TBcd>>();
    TBcd other;
    // Decimals are compared digit by digit. A text that is no decimal, such as infinity, goes on
    // to the floating-point comparison.
    if (decimal && TryTextToBcd(text, other)) return CompareBcd(**decimal, other) <=> 0;
    return compare(number.ToExtended());
}

// A decimal number meets a float as a float, so that 0.1 equals 0.1.
std::partial_ordering CompareNumbers(const Variant& a, const Variant& b) {
    // An unordered answer means that the types have no direct comparison, or that a NaN is
    // involved. The steps below settle both.
    if (const auto order = Compare(a, b); order != std::partial_ordering::unordered) return order;
    if (IsFloat(a) || IsFloat(b)) return CompareFloats(a.ToDouble(), b.ToDouble());
    // Swaps the sides so that the decimal is at the left, where CompareWithText can use it
    // exactly, and turns the answer around.
    if (b.Type() == VarType::Bcd) return 0 <=> CompareNumbers(b, a);
    return CompareWithText(a, b.ToText()).value_or(a.ToExtended() <=> b.ToExtended());
}

// Texts are taken for what they are compared with, if they can be read as that. Nothing for values without an order of their own.
std::optional<std::partial_ordering> CompareByValue(const Variant& a, const Variant& b) {
    if (a.IsNull() || b.IsNull()) return std::nullopt;
    if (IsNumeric(a) && IsNumeric(b)) return CompareNumbers(a, b);
    if (IsNumeric(a) && b.IsText()) return CompareWithText(a, b.ToText());
    if (const auto* object = a.Get<TVkSharedObject>()) return object->CompareWith(TextOf(b));
    // The cases above look for a number or an object at the left. If it is at the right, the sides
    // are swapped and the answer is reversed. The check keeps two values without either from being
    // swapped forever.
    if (!IsNumeric(b) && !b.Get<TVkSharedObject>()) return std::nullopt;
    const auto order = CompareByValue(b, a);
    if (!order) return std::nullopt;
    return 0 <=> *order;
}

// Two nulls are equal, which is what makes IS NULL work. One null is unordered, so that neither
// less, more nor equal holds. Moments have to come before CompareByValue, which has no order for
// them.
std::partial_ordering CompareValues(const Variant& a, const Variant& b) {
    if (a.IsNull() || b.IsNull()) {
        return a.IsNull() && b.IsNull() ? std::partial_ordering::equivalent : std::partial_ordering::unordered;
    }
    if (IsMoment(a) || IsMoment(b)) return CompareMoments(a, b);
    if (const auto order = CompareByValue(a, b)) return *order;
    const bool hasText = a.IsText() || b.IsText() || a.Get<TVkSharedObject>() || b.Get<TVkSharedObject>();
    return hasText ? CompareText(TextOf(a), TextOf(b)) <=> 0 : Compare(a, b);
}

bool IsInteger(const Variant& value) {
    return value.IsNumber() && !value.Get<float>() && !value.Get<double>() && !value.Get<Currency>();
}

std::optional<std::int64_t> CalculateIntegers(TExpressionType type, std::int64_t a, std::int64_t b) {
    std::int64_t result;
    const bool overflows = type == ntPlus    ? __builtin_add_overflow(a, b, &result)
                           : type == ntMinus ? __builtin_sub_overflow(a, b, &result)
                                             : __builtin_mul_overflow(a, b, &result);
    // The caller then calculates with doubles: the largest 64-bit integer plus 1 gives about
    // 9.22e18 instead of wrapping around.
    if (overflows) return std::nullopt;
    return result;
}

// Numbers of many digits come as objects.
double FloatOf(const Variant& value) {
    const auto* object = value.Get<TVkSharedObject>();
    if (!object) return value.ToDouble();
    const auto text = object->GetAsString();
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc::result_out_of_range) return text.starts_with('-') ? -HUGE_VAL : HUGE_VAL;
    // A text counts as a number when it has been read to its end; anything else is left to the
    // conversion of the variant.
    return end == text.data() + text.size() ? number : value.ToDouble();
}

// The order of the cases decides: null wins over everything, two texts are joined by a plus, and a
// moment with a number moves by that many days. Two moments fall through to the doubles. Division
// skips the integers, so 7 / 2 is 3.5.
Variant Calculate(TExpressionType type, const Variant& a, const Variant& b) {
    if (a.IsNull() || b.IsNull()) return Variant::NullValue();
    if (type == ntPlus && a.IsText() && b.IsText()) return a.ToText() + b.ToText();
    if (type == ntPlus || type == ntMinus) {
        if (IsInfinite(a)) return a;
        if (IsMoment(a) && !IsMoment(b)) return AddToDateTime(a.ToDateTime(), type == ntPlus ? b.ToDouble() : -b.ToDouble());
        if (IsMoment(b) && !IsMoment(a) && type == ntPlus) return AddToDateTime(b.ToDateTime(), a.ToDouble());
    }
    if (type != ntDiv && IsInteger(a) && IsInteger(b)) {
        if (const auto result = CalculateIntegers(type, a.ToInt64(), b.ToInt64())) return *result;
    }
    const double left = FloatOf(a), right = FloatOf(b);
    switch (type) {
        case ntPlus:
            return left + right;
        case ntMinus:
            return left - right;
        case ntMul:
            return left * right;
        default:
            // Other divisions by zero give an infinity, which compares like a very large or very
            // small number.
            if (left == 0 && right == 0) return Variant::NullValue();  // not NaN, which is more than any number
            return left / right;
    }
}

// Positions count characters from 1, not bytes. SUBSTRING('Straße', 5, 2) drops four characters
// and gives "ße", which has three bytes in UTF-8. A start below 1 means 1, a negative count means
// 0, and without a count the rest is taken.
Variant Substring(std::string_view text, const TExpressionNode& start) {
    const auto cut = [&](std::int64_t count) { return CutToCharacters(text, std::max<std::int64_t>(count, 0)); };
    text.remove_prefix(cut(std::max<std::int64_t>(start.Value.ToInt64(), 1) - 1).size());
    return start.RightOperand ? cut(start.RightOperand->Value.ToInt64()) : text;
}

Variant TrimSide(const std::string& text, bool isLeft) {
    const std::string_view trimmed = Trim(text);
    if (trimmed.empty()) return std::string();
    // The trimmed view lies inside the text, so the distance of the two is the number of bytes cut
    // at the left. For "  ab " it is 2: the left side gives "ab " and the right side "  ab".
    const auto start = static_cast<std::size_t>(trimmed.data() - text.data());
    return isLeft ? text.substr(start) : text.substr(0, start + trimmed.size());
}

Variant ApplyFunction(TExpressionType type, const Variant& value, const TExpressionNode* arguments) {
    const bool isPart = type >= ntYear && type <= ntSecond;
    // Infinity has no year and no time of day. Its date is left out here, as truncating it gives
    // infinity again.
    if ((isPart || type == ntTime) && IsInfinite(value)) return Variant::NullValue();
    if (isPart) {
        using Fields = DateTimeFields;
        // In the order of ntYear to ntSecond, from which the index is calculated.
        constexpr int Fields::*parts[] = {&Fields::Year, &Fields::Month,  &Fields::Day,
                                          &Fields::Hour, &Fields::Minute, &Fields::Second};
        const auto part = parts[static_cast<int>(type) - static_cast<int>(ntYear)];
        return static_cast<std::uint16_t>(DecodeDateTime(value.ToDateTime()).*part);
    }
    switch (type) {
        case ntLower:
            return LowerText(TextOf(value));
        case ntUpper:
            return UpperText(TextOf(value));
        case ntDate:
            return DateTime{std::trunc(value.ToDateTime().Days)};
        case ntTime: {
            const double days = value.ToDateTime().Days;
            return DateTime{days - std::trunc(days)};
        }
        case ntTrim:
            return Trim(TextOf(value));
        case ntTrimLeft:
        case ntTrimRight:
            return TrimSide(TextOf(value), type == ntTrimLeft);
        default:
            return Substring(TextOf(value), *arguments);
    }
}

// Relies on the functions being the last entries of the enumeration.
bool IsFunction(const TExpressionNode* node) { return node && node->NodeType >= ntLower; }

Variant WithFunction(const TExpressionNode& operand, Variant value) {
    // The LeftOperand of an operation is its operand and not a function, which the type check
    // tells apart. A null stays null whatever the function is.
    if (value.IsNull() || !IsFunction(operand.LeftOperand)) return value;
    return ApplyFunction(operand.LeftOperand->NodeType, value, operand.RightOperand);
}

// Of a value, or of each in a list.
template <class Change> void ChangeText(Variant& value, const Change& change) {
    if (value.IsText()) {
        value = change(value.ToText());
    } else if (const auto* items = value.Get<Variant::Array>()) {
        // The list is shared with the node that it comes from, so a copy is changed. Otherwise the
        // constant in the tree would be altered for every later comparison.
        auto changed = std::make_shared<std::vector<Variant>>(**items);
        for (auto& item : *changed) ChangeText(item, change);
        value = changed;
    }
}

// Braces and letter case do not tell GUIDs apart.
Variant BareGuid(std::string_view text) {
    if (text.starts_with('{')) text.remove_prefix(1);
    if (text.ends_with('}')) text.remove_suffix(1);
    return LowerAscii(text);
}

// With a function applied the field gives an ordinary value, for which braces and letter case
// count again.
bool IsGuidField(const TExpressionNode& operand) {
    return operand.NodeType == ntField && !operand.LeftOperand && operand.FieldDesc->DataType == dtGuid;
}

// Of a constant alone. What is calculated has its own value for each record.
bool IsConstant(const TExpressionNode& node) {
    // A written NULL is left out, as there is nothing in it to convert.
    return node.NodeType == ntValue && !node.ValueNode && !node.LeftOperand && !node.Value.IsNull();
}

// Finds those items of a long list that may equal a value. Whether they do, the comparison of the two tells.
class ListIndex {
public:
    enum class Kind : std::uint8_t { None, Text, Number, Moment };  // of the value

    static Kind KindOf(const Variant& value) {
        if (value.IsText() || value.IsNull()) return Kind::Text;
        if (IsMoment(value)) return Kind::Moment;
        return IsNumeric(value) && value.Type() != VarType::Bool ? Kind::Number : Kind::None;
    }

    // Each item goes to one of three places: texts to be looked up, numbers or moments in sorted
    // order, and others that every search has to try. The index keeps pointers, so the list must
    // stay as it is for as long as the index is used.
    ListIndex(const std::vector<Variant>& items, Kind kind, bool hasPatterns) : kind_(kind) {
        for (const auto& item : items) {
            if (kind == Kind::Text && item.IsText()) {
                auto text = item.ToText();
                // A pattern can match texts that are spelled differently, so looking it up by its
                // own text would miss them. Of equal texts emplace keeps the first, which is
                // enough.
                const bool isPattern = hasPatterns && text.find_first_of("%*_\\") != text.npos;
                isPattern ? others_.push_back(&item) : void(texts_.emplace(std::move(text), &item));
            } else if (const auto place = PlaceOf(item)) {
                places_.emplace_back(*place, &item);
            } else {
                others_.push_back(&item);
            }
        }
        std::ranges::sort(places_);
    }

    // The index merely narrows down the candidates, and matches has the last word on each. A text
    // value is looked up as it is written and, if it reads as a number, among the numbers, too:
    // "5" may match the item 5.
    template <class Matches> bool HasMatch(const Variant& value, const Matches& matches) const {
        const auto isMatch = [&](const Variant* item) { return matches(*item); };
        if (kind_ == Kind::Text) {
            const auto found = texts_.find(TextOf(value));
            if (found != texts_.end() && isMatch(found->second)) return true;
        }
        if (const auto place = PlaceOf(value); place || kind_ != Kind::Text) {
            // A number or moment without a place, such as NaN, is compared with everything: the
            // infinite tolerance makes the range run from minus to plus infinity.
            const double tolerance = place ? ToleranceOf(value, *place) : HUGE_VAL;
            auto next = std::ranges::lower_bound(places_, place.value_or(0) - tolerance, {}, &Place::first);
            for (; next != places_.end() && next->first <= place.value_or(0) + tolerance; ++next) {
                if (isMatch(next->second)) return true;
            }
        }
        return std::ranges::any_of(others_, isMatch);
    }

private:
    using Place = std::pair<double, const Variant*>;

    // On a line of numbers, or of days. Nothing for what has no place there.
    std::optional<double> PlaceOf(const Variant& value) const {
        double place = std::nan("");
        if (IsMoment(value) && kind_ == Kind::Moment) {
            place = TimeOf(value.ToDateTime());
        } else if (IsNumeric(value) && kind_ != Kind::Moment) {
            place = value.ToDouble();
        } else if (value.IsText() && kind_ != Kind::Moment) {
            place = TryParseFloat<double>(value.ToText()).value_or(place);
        }
        // NaN must not get into the sorted list, since it has no order there and the binary search
        // would go astray.
        return std::isnan(place) ? std::nullopt : std::optional(place);
    }

    // Equal values may be as far apart: as they are rounded here, or in their comparison.
    double ToleranceOf(const Variant& value, double place) const {
        // A relative tolerance would be infinite here, and infinity minus infinity is NaN.
        if (std::isinf(place)) return 0;
        if (kind_ == Kind::Moment) return 1e-7;
        // A float of 0.1 is 0.1000000015 as a double. Its tolerance of 1e-7 still reaches the item
        // 0.1, which one of 1e-16 would not.
        return std::fabs(place) * (value.Get<float>() ? 1e-6 : 1e-15);
    }

    const Kind kind_;
    std::unordered_map<std::string, const Variant*> texts_;
    std::vector<Place> places_;
    std::vector<const Variant*> others_;
};

}  // namespace

// A constant as it is compared with values of one kind: in upper case, or read as a moment.
struct FoldedConstant {
    // Everything that the converted value and its index depend on, apart from the operand at the
    // other side, which is the same for a node each time. Another influence on the conversion has
    // to be added here, or a wrong form would be reused.
    struct Form {
        bool IsGuid, IgnoresCase, IsMoment, HasPatterns;
        ListIndex::Kind Compared;
        bool operator==(const Form&) const = default;
    };
    FoldedConstant(const Form& form, Variant value) : For(form), Value(std::move(value)) {}

    Form For;
    Variant Value;
    std::optional<ListIndex> Index;  // of a long list
};

// Returning to the last wildcard is enough, as earlier ones have already found the shortest
// stretch that works. For "banana" and "%ana" the first try takes "ana" from the second character
// and has text left over. The wildcard then grows until "ana" fits at the end.
bool MatchLike(std::string_view value, std::string_view pattern) {
    constexpr std::size_t none = std::string_view::npos;
    std::size_t v = 0, p = 0;
    std::size_t retryValue = 0, retryPattern = none;  // behind the last wildcard, which takes one more character each time
    for (;;) {
        if (p < pattern.size() && (pattern[p] == '%' || pattern[p] == '*')) {
            retryPattern = ++p;
            retryValue = v;
            continue;
        }
        // Wildcards at the end of the pattern have been skipped above, so anything that is left
        // needs a character that the value no longer has.
        if (v == value.size()) return p == pattern.size();
        if (p < pattern.size()) {
            const bool isAny = pattern[p] == '_';
            // A backslash in front of anything else, or at the end, stands for itself. So 50\%
            // matches the text 50% alone.
            const bool isEscape =
                pattern[p] == '\\' && p + 1 < pattern.size() && std::string_view("%*\\_").find(pattern[p + 1]) != none;
            const std::size_t literal = isEscape ? p + 1 : p;
            if (isAny || pattern[literal] == value[v]) {
                // An underscore takes a whole character, which may have several bytes; literal
                // text is compared byte by byte.
                v += isAny ? CutToCharacters(value.substr(v), 1).size() : 1;
                p = literal + 1;
                continue;
            }
        }
        if (retryPattern == none) return false;
        v = retryValue += CutToCharacters(value.substr(retryValue), 1).size();
        p = retryPattern;
    }
}

// Evaluation

struct Evaluator::Operands {
    Variant Left, Right;
    std::shared_ptr<const FoldedConstant> Constant;  // where Right comes from, if it is one
    bool IsBoolean = false;                          // the left one is a Boolean field
    bool IsOwnText = false;  // the left one is the text of a field, which a number has to match as it is written
    bool IsNegated = false;  // NOT stands in front of the left one, and LIKE or NOT LIKE behind it
};

// True, false, or nothing when it is unclear. For a filter nothing is returned at no level,
// because null already becomes false below. NOT over a null value is therefore true in a filter
// and unclear in a constraint.
std::optional<bool> Evaluator::Decide(const TExpressionNode& node) const {
    if (node.NodeType == ntAnd || node.NodeType == ntOr) {
        const bool decisive = node.NodeType == ntOr;
        bool isUnclear = false;
        // Follows the chain that the parser has nested to the right. The first node of another
        // type is the last operand. A decisive part ends the loop at once, so the parts behind it
        // are not evaluated: true OR unclear is true, but unclear OR false stays unclear.
        for (const auto* part = &node;; part = part->RightOperand) {
            const bool isLast = part->NodeType != node.NodeType;
            const auto result = Decide(isLast ? *part : *part->LeftOperand);
            if (result == decisive) return decisive;
            isUnclear |= !result;
            if (isLast) break;
        }
        return isUnclear ? std::nullopt : std::optional(!decisive);
    }
    if (node.NodeType == ntNot) {
        const auto result = Decide(*node.LeftOperand);
        return result ? std::optional(!*result) : std::nullopt;
    }
    const Variant result = Evaluate(node);
    if (result.IsNull()) return isConstraint_ ? std::nullopt : std::optional(false);
    return result.ToBool();
}

namespace {

bool IsNullLiteral(const TExpressionNode& node) {
    return node.NodeType == ntValue && !node.ValueNode && !node.LeftOperand && node.Value.IsNull();
}

}  // namespace

Variant Evaluator::Evaluate(const TExpressionNode& node) const {
    switch (node.NodeType) {
        case ntAnd:
        case ntOr:
        case ntNot: {
            const auto result = Decide(node);
            return result ? Variant(*result) : Variant::NullValue();
        }
        case ntField:
        case ntValue:
            return WithFunction(node, ReadOperand(node));
        default:
            break;
    }
    const Operands operands = ReadOperands(node);
    const auto &left = operands.Left, &right = operands.Right;
    const bool asksForNull = IsNullLiteral(*node.LeftOperand) || IsNullLiteral(*node.RightOperand);
    // In a constraint a null in a field makes the comparison unclear. A NULL that is written in
    // the text asks for null itself and gets a definite answer.
    if (isConstraint_ && !asksForNull && (left.IsNull() || right.IsNull())) return Variant::NullValue();
    switch (node.NodeType) {
        case ntMore:
            return CompareValues(left, right) > 0;
        case ntLess:
            return CompareValues(left, right) < 0;
        case ntMoreEqual:
            // Two nulls count as equal, so without this check >= and <= would hold for them.
            return !left.IsNull() && CompareValues(left, right) >= 0;
        case ntLessEqual:
            return !left.IsNull() && CompareValues(left, right) <= 0;
        case ntPlus:
        case ntMinus:
        case ntMul:
        case ntDiv:
            return Calculate(node.NodeType, left, right);
        case ntNoEqual:
        case ntNotLike:
        case ntNotIn:
            // The plain opposite of the match. In a filter a null is therefore unequal to a
            // number: Price <> 5 also keeps records without a price.
            return !Matches(node.NodeType, operands);
        default:
            return Matches(node.NodeType, operands);
    }
}

// The left operand has to be complete before a constant at the right is converted, because its
// type decides the form. Once the right one is known, a text at the left may in turn have to be
// read as a moment or a number.
Evaluator::Operands Evaluator::ReadOperands(const TExpressionNode& node) const {
    const auto &left = *node.LeftOperand, &right = *node.RightOperand;
    Operands operands;
    operands.IsBoolean = left.NodeType == ntField && left.FieldDesc->DataType == dtBoolean;
    operands.IsNegated = left.NodeType == ntNot && (node.NodeType == ntLike || node.NodeType == ntNotLike);
    operands.Left = ReadOperand(operands.IsNegated ? *left.LeftOperand : left);
    const bool isConstant = IsConstant(right), isGuid = IsGuidField(left) || IsGuidField(right);
    // A constant comes from FoldConstant further down, already converted, so reading it here would
    // be wasted.
    if (!isConstant) operands.Right = ReadOperand(right);
    for (auto* value : {&operands.Left, &operands.Right}) FoldText(*value, isGuid);
    // Asked before the function replaces the value, so it tells what the field itself holds.
    operands.IsOwnText = left.NodeType == ntField && operands.Left.IsText();
    operands.Left = WithFunction(left, std::move(operands.Left));
    operands.Right = WithFunction(right, std::move(operands.Right));
    if (isConstant) {
        operands.Right = FoldConstant(right, left, operands, isGuid);
    } else if (IsMoment(operands.Left)) {
        ReadMoments(operands.Right, left);
    }
    if (IsMoment(operands.Right)) ReadMoments(operands.Left, right);
    if (IsNumeric(operands.Right) && IsConstant(left)) ReadNumbers(operands.Left, operands.Right, right);
    return operands;
}

void Evaluator::FoldText(Variant& value, bool isGuid) const {
    if (isGuid) ChangeText(value, BareGuid);
    if (options_.IgnoreCase) ChangeText(value, UpperText);
}

// Texts that are compared with a moment. Those with a time zone mean what they would in the field.
void Evaluator::ReadMoments(Variant& value, const TExpressionNode& other) const {
    const bool isField = other.NodeType == ntField && !other.LeftOperand;
    ChangeText(value, [&](std::string_view text) {
        const auto moment = ReadMoment(text);
        // The field is asked when the general reading fails and the other side is a plain field.
        // After a function its way of reading texts no longer applies.
        return moment.IsText() && isField ? data_.GetFilterValueOf(*other.FieldDesc, text) : moment;
    });
}

// Texts that are compared with a number. What is none, such as $1,000.00, means what it would in the field.
void Evaluator::ReadNumbers(Variant& value, const Variant& number, const TExpressionNode& other) const {
    if (other.NodeType != ntField || other.LeftOperand) return;
    ChangeText(value, [&](std::string_view text) {
        // A readable number stays a text, so that the comparison can still read it in the
        // precision of the number at the other side.
        return CompareWithText(number, std::string(text)) ? Variant(text) : data_.GetFilterValueOf(*other.FieldDesc, text);
    });
}

// Gives the constant in the form that suits the left operand, and makes it at the first need. A
// node may get several forms: a date field that is null in one record and filled in the next
// compares the constant once as it stands and once as a moment.
Variant Evaluator::FoldConstant(const TExpressionNode& constant, const TExpressionNode& other, Operands& operands,
                                bool isGuid) const {
    constexpr std::size_t manyItems = 8;
    const auto& compared = operands.Left;
    // Items are compared with a Boolean field by their truth and not by text or number, so no
    // index would find them.
    const auto kind = operands.IsBoolean ? ListIndex::Kind::None : ListIndex::KindOf(compared);
    const FoldedConstant::Form form{isGuid, options_.IgnoreCase, IsMoment(compared), !options_.ExactMatch, kind};
    for (const auto& known : constant.Folded) {
        if (known->For != form) continue;
        operands.Constant = known;
        return known->Value;
    }
    auto folded = std::make_shared<FoldedConstant>(form, constant.Value);
    auto& value = folded->Value;
    FoldText(value, isGuid);
    // The items are read as moments before the index is built, which places them by their final
    // values.
    if (form.IsMoment) ReadMoments(value, other);
    if (IsNumeric(compared)) ReadNumbers(value, compared, other);
    const auto* items = value.Get<Variant::Array>();
    const bool isLong = items && (*items)->size() >= manyItems;
    if (isLong && kind != ListIndex::Kind::None) folded->Index.emplace(**items, kind, form.HasPatterns);
    // This writes to the tree although it is const, so evaluations that share a tree must not run
    // at the same time. The operands keep a share of the form, which stays alive when the vector
    // grows.
    operands.Constant = constant.Folded.emplace_back(std::move(folded));
    return operands.Constant->Value;
}

// Before a function is applied to it. A comparison inside a comparison has no value.
Variant Evaluator::ReadOperand(const TExpressionNode& operand) const {
    switch (operand.NodeType) {
        case ntField:
            return data_.GetFilterValue(*operand.FieldDesc, record_);
        case ntValue:
            // For a function inside a function the inner one is evaluated here, and the caller
            // then applies the outer one to its result.
            return operand.ValueNode ? Evaluate(*operand.ValueNode) : operand.Value;
        case ntNot:
        case ntPlus:
        case ntMinus:
        case ntMul:
        case ntDiv:
            return Evaluate(operand);
        default:
            return {};
    }
}

bool Evaluator::Matches(TExpressionType type, const Operands& operands) const {
    if (type != ntIn && type != ntNotIn) return MatchesItem(type, operands, operands.Right);
    const auto matches = [&](const Variant& item) { return MatchesItem(type, operands, item); };
    if (operands.Constant && operands.Constant->Index) return operands.Constant->Index->HasMatch(operands.Left, matches);
    // The parser puts a list that is not empty at the right of each IN, so the array is there.
    return std::ranges::any_of(**operands.Right.Get<Variant::Array>(), matches);
}

bool Evaluator::MatchesItem(TExpressionType type, const Operands& operands, const Variant& item) const {
    const Variant& value = operands.Left;
    const bool isLike = type == ntLike || type == ntNotLike;
    if (!isLike && (options_.ExactMatch || !operands.IsOwnText)) {
        // Both sides are reduced to true or false, however the constant is written. Nulls go on to
        // the steps below.
        if (operands.IsBoolean && !value.IsNull() && !item.IsNull()) return value.ToBool() == item.ToBool();
        if (const auto order = CompareByValue(value, item)) return *order == 0;
    }
    // A number compared by "=" with a text that is none is not matched as a pattern, whereas by IN
    // or "<>" it is.
    const bool isPattern =
        (value.IsText() && !item.Get<DateTime>()) || (item.IsText() && (type != ntEqual || value.Get<TVkSharedObject>()));
    // Without ExactMatch wildcards work for "=", too: Name = 'A%' finds Anna. IsNegated turns the
    // answer around for a NOT in front of the left operand, which ReadOperands has taken off.
    if (isPattern && (isLike || !options_.ExactMatch)) return MatchLike(TextOf(value), TextOf(item)) != operands.IsNegated;
    return CompareValues(value, item) == 0;
}
