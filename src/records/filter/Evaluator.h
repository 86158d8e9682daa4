#pragma once

#include <optional>

#include "data/RecordStorage.h"
#include "records/filter/Condition.h"

struct TFilterOptions {
    bool IgnoreCase = false;
    bool ExactMatch = false;  // else = , <> and IN take % * and _ in texts for wildcards, as LIKE does
};

// Gives an expression its value for one record. For a filter, null is false, and so is a comparison with null by size.
class Evaluator {
public:
    Evaluator(const TData& data, const Item& record, TFilterOptions options = {})
        : data_(data), record_(record), options_(options) {}

    bool IsTrue(const TExpressionNode& node) const { return Decide(node) == true; }
    Variant Evaluate(const TExpressionNode& node) const;

    // For a constraint: it is violated when it is false, and a comparison with null is neither true nor false.
    bool IsViolated(const TExpressionNode& node) {
        isConstraint_ = true;
        return Decide(node) == false;
    }

private:
    struct Operands;

    std::optional<bool> Decide(const TExpressionNode& node) const;  // nothing for a constraint that hangs on a null
    Operands ReadOperands(const TExpressionNode& node) const;
    Variant ReadOperand(const TExpressionNode& operand) const;
    Variant FoldConstant(const TExpressionNode& constant, const TExpressionNode& other, Operands& operands, bool isGuid) const;
    void FoldText(Variant& value, bool isGuid) const;
    void ReadMoments(Variant& value, const TExpressionNode& other) const;
    void ReadNumbers(Variant& value, const Variant& number, const TExpressionNode& other) const;
    bool Matches(TExpressionType type, const Operands& operands) const;
    bool MatchesItem(TExpressionType type, const Operands& operands, const Variant& item) const;

    const TData& data_;
    const Item& record_;
    const TFilterOptions options_;
    bool isConstraint_ = false;
};

// "%" and "*" stand for any characters, "_" for one; a backslash takes their meaning away.
bool MatchLike(std::string_view value, std::string_view pattern);
