#pragma once

#include "data/RecordStorage.h"
#include "data/filter/Condition.h"

struct TFilterOptions {
    bool IgnoreCase = false;
    bool ExactMatch = false;  // else = , <> and IN take % * and _ in texts for wildcards, as LIKE does
};

// Gives an expression its value for one record.
//
// Nulls: a comparison with null by size is false. A null result is false as well, unless it comes from a calculated field or from
// a function of a null field.
class Evaluator {
public:
    Evaluator(const TData& data, const Item& record, TFilterOptions options = {})
        : data_(data), record_(record), options_(options) {}

    // The field has this value instead of the record's. Both must outlive the evaluator.
    Evaluator& With(const TFieldDesc& field, const Variant& value) {
        field_ = &field;
        value_ = &value;
        return *this;
    }

    Variant Evaluate(const TExpressionNode& node);
    bool IsTrue(const TExpressionNode& node);

private:
    struct Operands;

    Variant EvaluateNode(const TExpressionNode& node, bool& keepsNull);
    Variant EvaluateBinary(const TExpressionNode& node, bool& keepsNull);
    Operands ReadOperands(const TExpressionNode& node, bool& keepsNull);
    Variant ReadOperand(const TExpressionNode& operand, bool& keepsNull);
    Variant ReadField(const TFieldDesc& field, bool& keepsNull);
    bool Matches(TExpressionType type, const Operands& operands) const;
    bool MatchesItem(TExpressionType type, const Operands& operands, const Variant& item) const;

    const TData& data_;
    const Item& record_;
    const TFilterOptions options_;
    const TFieldDesc* field_ = nullptr;
    const Variant* value_ = nullptr;
    bool readsCalcFields_ = false;
};

// "%" and "*" stand for any characters, "_" for one; a backslash takes their meaning away.
bool MatchLike(std::string_view value, std::string_view pattern);
