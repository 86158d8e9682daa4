#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/FieldDesc.h"
#include "runtime/Variant.h"

struct Item;
class TData;

enum class TExpressionType : std::uint8_t {
    ntEqual,
    ntMore,
    ntLess,
    ntMoreEqual,
    ntLessEqual,
    ntNoEqual,
    ntLike,
    ntNotLike,
    ntIn,
    ntNotIn,
    ntPlus,
    ntMinus,
    ntMul,
    ntDiv,
    ntAnd,
    ntOr,
    ntNot,
    ntField,
    ntValue,
    // Functions. They hang at the LeftOperand of their first argument.
    ntLower,
    ntUpper,
    ntYear,
    ntMonth,
    ntDay,
    ntHour,
    ntMinute,
    ntSecond,
    ntDate,
    ntTime,
    ntTrim,
    ntTrimLeft,
    ntTrimRight,
    ntSubstring,
};

struct FoldedConstant;

struct TExpressionNode {
    TExpressionType NodeType = TExpressionType::ntValue;
    const TExpressionNode* LeftOperand = nullptr;
    const TExpressionNode* RightOperand = nullptr;  // or the next argument of a function
    const TExpressionNode* ValueNode = nullptr;     // evaluated in place of Value: a function inside a function
    const TFieldDesc* FieldDesc = nullptr;
    Variant Value;
    int Depth = 0;                                                      // of the calls that evaluate it
    mutable std::vector<std::shared_ptr<const FoldedConstant>> Folded;  // Value, as records have been compared with it
};

// An expression over the fields of a record, written as text:
//
//     Price * 2 > 100 AND UPPER(Name) LIKE 'A%'
//     [First Name] IN ('Ann', 'Bob') OR City IS NULL
//
// It is parsed for the fields of certain records, which must outlive the tree.
class TCondition {
public:
    virtual ~TCondition() = default;
    TCondition(const TCondition&) = delete;
    TCondition& operator=(const TCondition&) = delete;

    // An empty text gives no tree. Raises "Field %s not found", or a message of the class for anything else.
    virtual void Parse(const TFieldDescs& fields);
    void FreeExpression();

    const std::string& GetText() const { return text_; }
    void SetText(std::string_view text);  // to be parsed again
    const TExpressionNode* GetRoot() const { return root_; }

protected:
    TCondition(std::string_view text, const char* errorMessage) : text_(text), errorMessage_(errorMessage) {}

    virtual const TFieldDesc* GetFieldDesc(const TFieldDescs& fields, std::string_view name);

private:
    std::string text_;
    const char* errorMessage_;
    std::deque<TExpressionNode> nodes_;
    const TExpressionNode* root_ = nullptr;
};

class TFilter final : public TCondition {
public:
    explicit TFilter(std::string_view text = {}) : TCondition(text, "Illegal filter expression") {}
};

// A condition for every record. As on a server it is violated when it is false: a comparison with null is neither true nor false.
class TConstraint : public TCondition {
public:
    TConstraint(std::string_view text, std::string_view errorMessage)
        : TCondition(text, "Illegal constraint expression"), ErrorMessage(errorMessage) {}

    const std::string ErrorMessage;

    void Check(const TData& data, const Item& record) const;  // raises ErrorMessage
};

// A condition for the values of one field. The first name in the text that no field has stands for the field: VALUE > 0.
class TFieldConstraint final : public TConstraint {
public:
    TFieldConstraint(std::string_view text, std::string_view errorMessage, const TFieldDesc& field)
        : TConstraint(text, errorMessage), field_(field) {}

    void Parse(const TFieldDescs& fields) override;
    bool UsesOtherFields() const { return usesOtherFields_; }

    // The record has just got the value. Nothing is checked when other fields matter, too: they may change as well.
    void CheckValue(const TData& data, const Item& record) const;

private:
    const TFieldDesc* GetFieldDesc(const TFieldDescs& fields, std::string_view name) override;

    const TFieldDesc& field_;
    std::string alias_;
    bool usesOtherFields_ = false;
};
