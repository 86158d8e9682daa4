#pragma once

#include <optional>

#include "data/RecordStorage.h"
#include "records/filter/Condition.h"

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

    Variant Evaluate(const TExpressionNode& node);
    bool IsTrue(const TExpressionNode& node);
    bool IsViolated(const TExpressionNode& node) { return Decide(node) == false; }  // as a constraint

private:
    struct Operands;

    std::optional<bool> Decide(const TExpressionNode& node);  // nothing when that hangs on a null
    Variant EvaluateNode(const TExpressionNode& node, bool& keepsNull);
    Variant EvaluateBinary(const TExpressionNode& node, bool& keepsNull);
    Operands ReadOperands(const TExpressionNode& node, bool& keepsNull);
    Variant ReadOperand(const TExpressionNode& operand, bool& keepsNull);
    Variant ReadField(const TFieldDesc& field, bool& keepsNull);
    Variant FoldConstant(const TExpressionNode& constant, const TExpressionNode& other, Operands& operands, bool isGuid) const;
    void ReadMoments(Variant& value, const TExpressionNode& other) const;
    void ReadNumbers(Variant& value, const Variant& number, const TExpressionNode& other) const;
    bool Matches(TExpressionType type, const Operands& operands) const;
    bool MatchesItem(TExpressionType type, const Operands& operands, const Variant& item) const;

    const TData& data_;
    const Item& record_;
    const TFilterOptions options_;
    bool readsCalcFields_ = false;
};

// "%" and "*" stand for any characters, "_" for one; a backslash takes their meaning away.
bool MatchLike(std::string_view value, std::string_view pattern);
