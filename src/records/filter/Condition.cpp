/*
 * Turns the text of a condition into a tree of nodes by recursive descent, with one lexem of
 * look-ahead. Each level of precedence has its method, from OR at the outside down to single
 * operands, and hands back the node that it has built. The nodes lie in the deque of the condition
 * and point to each other, so they live and go together. Fields are looked up through a virtual
 * method while parsing, which lets a field constraint accept a name that no field has. Parse must
 * have run before a root is there to be evaluated.
 */
#include "records/filter/Condition.h"

#include <algorithm>
#include <functional>

#include "records/filter/BoolParser.h"
#include "records/filter/Evaluator.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"
#include "runtime/Text.h"

using enum TExpressionType;

// The parser

namespace {

DateTime Now() {
    const std::tm local = ToLocalTime(std::time(nullptr));
    return EncodeDateTime({local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, 0});
}

// The parser undoes the doubling of quotes, which the lexer leaves alone.
std::string Unquote(std::string_view text) {
    // Stepping on behind the quote that stays keeps it from being paired again: O''Brien becomes
    // O'Brien, and four quotes in a row become two.
    std::string result(text);
    for (std::size_t i = 0; (i = result.find("''", i)) != result.npos; ++i) result.erase(i, 1);
    return result;
}

// A double does not keep more than 15 digits.
Variant NumberOf(const std::string& text) {
    // The order matters: whole numbers stay exact as integers, and a text of more than 15
    // characters is tried as a decimal before it would be rounded to a double. The length counts
    // the sign and the point, too.
    if (const auto integer = TryParseInt64(text)) return *integer;
    if (TBcd decimal; text.size() > 15 && TryTextToBcd(text, decimal)) return decimal;
    return ParseDouble(text);
}

// Every method expects the first lexem of its part in code_ and leaves the first one behind it
// there. References to nodes stay valid while more are added, since a deque does not move its
// elements at emplace_back.
class ExpressionParser {
public:
    using FindField = std::function<const TFieldDesc*(std::string_view name)>;

    ExpressionParser(std::string_view text, std::deque<TExpressionNode>& nodes, FindField findField, const char* errorMessage)
        : lexer_(text), nodes_(nodes), findField_(std::move(findField)), errorMessage_(errorMessage) {}

    const TExpressionNode* Parse() {
        ReadNext();
        const auto* root = ParseOr();
        // Whatever is left over is an error, such as the second comparison in a = b = c.
        if (code_ != lkEnd) RaiseError();
        return root;
    }

private:
    static constexpr int MaxDepth = 500;    // of the calls that parse an expression, and of those that evaluate it
    static constexpr int MaxBetweens = 10;  // inside each other: each evaluates its value twice

    using Node = TExpressionNode;

    [[noreturn]] void RaiseError() const { throw Exception(errorMessage_); }
    void ReadNext() { code_ = lexer_.GetNext(lexem_); }
    bool Accept(int code) {
        if (code_ != code) return false;
        ReadNext();
        return true;
    }
    void Expect(int code) {
        if (!Accept(code)) RaiseError();
    }
    void ExpectOneOf(std::initializer_list<int> codes) const {
        if (std::ranges::find(codes, code_) == codes.end()) RaiseError();
    }

    Node* NewNode(TExpressionType type, const Node* left = nullptr, const Node* right = nullptr) {
        Node* node = &nodes_.emplace_back(Node{.NodeType = type, .LeftOperand = left, .RightOperand = right});
        for (const Node* operand : {left, right}) CountLevel(*node, operand);
        return node;
    }
    // Keeps Depth one above that of the deepest operand. It has to be called again for an operand
    // that is attached after NewNode, or the limit would miss it.
    void CountLevel(Node& node, const Node* operand) const {
        if (operand) node.Depth = std::max(node.Depth, operand->Depth + 1);
        if (node.Depth > MaxDepth) RaiseError();
    }
    Node* NewValue(Variant value) {
        Node* node = NewNode(ntValue);
        node->Value = std::move(value);
        return node;
    }
    Node* NewField(std::string_view name) {
        Node* node = NewNode(ntField);
        node->FieldDesc = findField_(name);
        if (!node->FieldDesc) throw Exception("Field " + std::string(name) + " not found");
        return node;
    }

    Node* ParseOr() { return ParseLogical(fkOr, ntOr, &ExpressionParser::ParseAnd); }
    Node* ParseAnd() { return ParseLogical(fkAnd, ntAnd, &ExpressionParser::ParseNot); }
    Node* ParseLogical(int code, TExpressionType type, Node* (ExpressionParser::*parseOperand)());
    Node* ParseNot();
    Node* ParseComparison();
    Node* ParseBetween(const Node* value, bool isNegated);
    Node* ParseInList();
    Node* ParseAdditive();
    Node* ParseMultiplicative();
    Node* ParsePrimary();
    Node* ParseOperand();
    Node* ParseSign();
    Node* ParseFieldName();
    Node* ParseFunction();
    Node* ParseFirstArgument();

    TBoolParser lexer_;
    std::deque<TExpressionNode>& nodes_;
    FindField findField_;
    const char* errorMessage_;
    int code_ = lkEnd;
    std::string_view lexem_;
    int depth_ = 0;
    // Never goes down. ParseComparison takes the difference to what it was before its left
    // operand, which gives the BETWEENs inside that operand. Ten of them inside each other already
    // evaluate the innermost value 1024 times.
    int betweens_ = 0;  // so far
};

// Nests to the right, so that a long list of alternatives is evaluated in a loop.
TExpressionNode* ExpressionParser::ParseLogical(int code, TExpressionType type, Node* (ExpressionParser::*parseOperand)()) {
    // A OR B OR C becomes Or(A, Or(B, C)). The last operand hangs directly at the right of the
    // last pair. Depth is counted at the root alone, from the operands, because the links of the
    // chain cost the evaluation no calls.
    Node* root = (this->*parseOperand)();
    if (code_ != code) return root;
    Node* last = root = NewNode(type, root);
    for (;;) {
        ReadNext();
        Node* operand = (this->*parseOperand)();
        CountLevel(*root, operand);
        if (code_ != code) {
            last->RightOperand = operand;
            return root;
        }
        Node* next = NewNode(type, operand);
        last->RightOperand = next;
        last = next;
    }
}

// A NOT in front takes in the whole comparison: NOT a = 1 is Not(a = 1). One that comes up inside
// an operand is left to ParseOperand and binds to the next primary alone.
TExpressionNode* ExpressionParser::ParseNot() { return Accept(fkNot) ? NewNode(ntNot, ParseComparison()) : ParseComparison(); }

TExpressionNode* ExpressionParser::ParseComparison() {
    const int betweensBefore = betweens_;
    Node* left = ParseAdditive();
    if (code_ >= fsEqual && code_ <= fsNoEqual) {
        // Both enumerations must list the comparisons in the same order. For ">=" the code is 4,
        // and 0 + 4 - 1 gives 3, which is ntMoreEqual.
        const auto type = static_cast<TExpressionType>(static_cast<int>(ntEqual) + code_ - fsEqual);
        ReadNext();
        return NewNode(type, left, ParseAdditive());
    }
    if (Accept(fkIs)) {
        const bool isNegated = Accept(fkNot);
        // Looks at NULL without consuming it, so that ParseAdditive makes a null literal of it. IS
        // NULL is thus an ordinary comparison, which the evaluator recognizes by that literal.
        ExpectOneOf({fkNull});
        return NewNode(isNegated ? ntNoEqual : ntEqual, left, ParseAdditive());
    }
    // This NOT stands behind the left operand, so LIKE, IN or BETWEEN has to follow.
    const bool isNegated = Accept(fkNot);
    if (Accept(fkLike)) return NewNode(isNegated ? ntNotLike : ntLike, left, ParseAdditive());
    if (Accept(fkIn)) return NewNode(isNegated ? ntNotIn : ntIn, left, ParseInList());
    if (Accept(fkBetween)) {
        if (++betweens_ - betweensBefore > MaxBetweens) RaiseError();
        return ParseBetween(left, isNegated);
    }
    if (isNegated) RaiseError();
    return left;
}

// Both comparisons share the node of the value. x BETWEEN 1 AND 5 becomes x >= 1 AND x <= 5, and
// with NOT it becomes x < 1 OR x > 5. The AND between the bounds is consumed here, before
// ParseLogical could take it for its own.
TExpressionNode* ExpressionParser::ParseBetween(const Node* value, bool isNegated) {
    const auto literals = {int{lkString}, int{lkNumber}, int{fsMinus}};
    if (isNegated) ExpectOneOf(literals);
    const Node* low = NewNode(isNegated ? ntLess : ntMoreEqual, value, ParseAdditive());
    Expect(fkAnd);
    ExpectOneOf(literals);
    const Node* high = NewNode(isNegated ? ntMore : ntLessEqual, value, ParseAdditive());
    return NewNode(isNegated ? ntOr : ntAnd, low, high);
}

// Blanks are enough between the items.
TExpressionNode* ExpressionParser::ParseInList() {
    Expect(fsOpen);
    const auto items = std::make_shared<std::vector<Variant>>();
    // A text that ends before the bracket does not loop forever: the end is neither a number nor a
    // string and raises.
    while (code_ != fsClose) {
        if (code_ == lkSymbol && lexem_ == ",") {
            ReadNext();
            continue;
        }
        std::string sign;
        if (code_ == fsMinus || code_ == fsPlus) {
            sign = lexem_;
            ReadNext();
        }
        ExpectOneOf({lkNumber, lkString});
        // The sign is put in front before the number is read, so that the smallest 64-bit integer
        // fits, whose digits alone would not.
        items->push_back(code_ == lkString ? Variant(sign + Unquote(lexem_)) : NumberOf(sign + std::string(lexem_)));
        ReadNext();
    }
    if (items->empty()) RaiseError();
    ReadNext();
    return NewValue(items);
}

TExpressionNode* ExpressionParser::ParseAdditive() {
    // Nests to the left: 10 - 2 - 3 is (10 - 2) - 3, which is 5. Each operator adds a level, so a
    // chain of more than 500 raises.
    Node* left = ParseMultiplicative();
    while (code_ == fsMinus || code_ == fsPlus) {
        const auto type = code_ == fsMinus ? ntMinus : ntPlus;
        ReadNext();
        left = NewNode(type, left, ParseMultiplicative());
    }
    return left;
}

TExpressionNode* ExpressionParser::ParseMultiplicative() {
    Node* left = ParsePrimary();
    while (code_ == fsMul || code_ == fsDiv) {
        const auto type = code_ == fsMul ? ntMul : ntDiv;
        ReadNext();
        left = NewNode(type, left, ParsePrimary());
    }
    return left;
}

TExpressionNode* ExpressionParser::ParsePrimary() {
    // Brackets, signs and inner NOTs all recurse through here, which bounds the stack. The count
    // is not restored after an error, since the parser is then given up.
    if (++depth_ > MaxDepth) RaiseError();
    Node* node = ParseOperand();
    --depth_;
    return node;
}

TExpressionNode* ExpressionParser::ParseOperand() {
    const std::string_view lexem = lexem_;
    switch (code_) {
        case lkString:
            ReadNext();
            return NewValue(Unquote(lexem));
        case lkNumber:
            ReadNext();
            return NewValue(NumberOf(std::string(lexem)));
        case lkIdent:
            return ParseFieldName();
        case fsOpenSquare: {
            // The name has to be cut out before the next ReadNext, while the lexer still stands
            // behind the bracket.
            const std::string_view name = lexer_.ReadBracketedName();
            ReadNext();
            return NewField(name);
        }
        case fsOpen: {
            ReadNext();
            Node* inner = ParseOr();
            Expect(fsClose);
            return inner;
        }
        case fsMinus:
        case fsPlus:
            return ParseSign();
        case fkNot:
            ReadNext();
            return NewNode(ntNot, ParsePrimary());
        case fkTrue:
        case fkFalse: {
            const bool value = code_ == fkTrue;
            ReadNext();
            return NewValue(value);
        }
        case fkNull:
            ReadNext();
            return NewValue(Variant::NullValue());
        case fkGetDate:
            ReadNext();
            // The time is taken when the text is parsed and stays the same for all records until
            // it is parsed again.
            return NewValue(Now());
        default:
            return ParseFunction();
    }
}

TExpressionNode* ExpressionParser::ParseSign() {
    if (Accept(fsPlus)) {
        ExpectOneOf({lkIdent, lkNumber, fsOpen, fsPlus, fsMinus});
        return ParsePrimary();
    }
    ReadNext();
    ExpectOneOf({lkIdent, lkNumber, fsOpen, fsPlus});
    // A minus is a multiplication by an integer, so that integers stay integers. The result is an
    // operation and no constant, even for -5.
    const Node* minusOne = NewValue(std::int8_t{-1});
    return NewNode(ntMul, minusOne, ParsePrimary());
}

// Also with the name of a member: Address.City.
TExpressionNode* ExpressionParser::ParseFieldName() {
    std::string name(lexem_);
    ReadNext();
    while (code_ == lkSymbol && lexem_ == ".") {
        ReadNext();
        if (code_ != lkIdent) break;
        name += '.';
        name += lexem_;
        ReadNext();
    }
    return NewField(name);
}

// The call is its first argument, with the function at its left and the further arguments one behind the other at its right.
TExpressionNode* ExpressionParser::ParseFunction() {
    // Any lexem that starts no operand ends up here and raises. The keywords from fkLower to
    // fkSubstring must keep the order of ntLower to ntSubstring, as the node type is calculated
    // from the distance.
    if (code_ < fkLower || code_ > fkSubstring || ++depth_ > MaxDepth) RaiseError();
    const int keyword = code_;
    const std::string_view name = lexem_;
    ReadNext();
    int brackets = 0;
    while (Accept(fsOpen)) ++brackets;
    if (brackets == 0) {
        if (!findField_(name)) RaiseError();
        --depth_;
        return NewField(name);  // that happens to be called like a function
    }

    Node* first = ParseFirstArgument();
    first->LeftOperand = NewNode(static_cast<TExpressionType>(static_cast<int>(ntLower) + keyword - fkLower));
    const int minCount = keyword == fkSubstring ? 2 : 1, maxCount = keyword == fkSubstring ? 3 : 1;
    Node* last = first;
    // SUBSTRING(Name, 2, 3) goes round twice and stops at the bracket with count 3; a fourth
    // argument raises. LOWER(Name) does not enter the loop.
    for (int count = 1; count < minCount || code_ != fsClose; ++count) {
        if (count == maxCount) RaiseError();
        ReadNext();  // behind the separator, whatever it is
        ExpectOneOf({lkNumber, lkString, lkIdent});
        Node* argument = ParsePrimary();
        last->RightOperand = argument;
        last = argument;
    }
    while (brackets-- > 0) Expect(fsClose);
    --depth_;
    return first;
}

// The caller hangs its function at the LeftOperand, which must therefore be free. In
// UPPER(TRIM(Name)) that of Name already holds TRIM, so a value node is wrapped around it to carry
// UPPER.
TExpressionNode* ExpressionParser::ParseFirstArgument() {
    if (code_ == lkString || code_ == lkIdent) return ParsePrimary();
    Node* inner = ParseFunction();
    if (!inner->LeftOperand) return inner;  // a field
    Node* node = NewNode(ntValue);
    node->ValueNode = inner;
    CountLevel(*node, inner);
    return node;
}

}  // namespace

// Conditions

void TCondition::Parse(const TFieldDescs& fields) {
    FreeExpression();
    if (Trim(text_).empty()) return;
    // An error in the middle of the text leaves nodes behind, which are dropped here before the
    // exception goes on. The condition then has no tree.
    const OnFailure free([this] { FreeExpression(); });
    const auto findField = [&](std::string_view name) { return GetFieldDesc(fields, name); };
    root_ = ExpressionParser(text_, nodes_, findField, errorMessage_).Parse();
}

void TCondition::FreeExpression() {
    root_ = nullptr;
    nodes_.clear();
}

void TCondition::SetText(std::string_view text) {
    FreeExpression();
    text_ = text;
}

const TFieldDesc* TCondition::GetFieldDesc(const TFieldDescs& fields, std::string_view name) { return fields.FindField(name); }

void TConstraint::Check(const TData& data, const Item& record) const {
    if (GetRoot() && Evaluator(data, record).IsViolated(*GetRoot())) throw Exception(ErrorMessage);
}

void TFieldConstraint::Parse(const TFieldDescs& fields) {
    // Both are filled by GetFieldDesc during the parsing, so they must be reset before it starts.
    alias_.clear();
    usesOtherFields_ = false;
    TConstraint::Parse(fields);
}

// Real fields come first. The first unknown name becomes the alias, and after it that name alone
// is accepted, in any letter case: VALUE > 0 AND value < 10 is fine, while a second unknown name
// raises.
const TFieldDesc* TFieldConstraint::GetFieldDesc(const TFieldDescs& fields, std::string_view name) {
    const std::string folded = LowerText(name);
    if (const auto* field = fields.FindField(name)) {
        usesOtherFields_ |= folded != LowerText(field_.Name);
        return field;
    }
    if (alias_.empty()) alias_ = folded;
    return folded == alias_ ? &field_ : nullptr;
}

void TFieldConstraint::CheckValue(const TData& data, const Item& record) const {
    if (!usesOtherFields_) Check(data, record);
}
