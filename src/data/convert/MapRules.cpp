#include "data/convert/MapRules.h"

#include <algorithm>

#include "runtime/Text.h"

bool TVkMapRule::IsMatch(int dbType, int dbLength, int dbScale) const {
    return DBType == (dbType == 0 ? OtherTypes : dbType) && Range.Contains(dbLength, dbScale);
}

const TVkMapRule* TVkMapRules::AddRule(TVkMapRule rule, std::size_t position) {
    if (rule.DBType != TVkMapRule::OtherTypes) {
        if (const auto problem = types_->CheckDBTypeInfo(rule.DBType, rule.Range, rule.FieldName.empty())) {
            if (IgnoreInvalidRules) return nullptr;
            throw *problem;
        }
    }
    const auto place = rules_.begin() + static_cast<std::ptrdiff_t>(std::min(position, rules_.size()));
    return &*rules_.insert(place, std::move(rule));
}

const TVkMapRule* TVkMapRules::GetRuleByFieldName(std::string_view name, int dbType, int dbLength, int dbScale) const {
    const auto folded = UpperText(name);
    for (const auto& rule : rules_) {
        const bool hasName = !rule.FieldName.empty() && UpperText(rule.FieldName) == folded;
        if (hasName && (rule.DBType == 0 || rule.IsMatch(dbType, dbLength, dbScale))) return &rule;
    }
    return nullptr;
}

const TVkMapRule* TVkMapRules::GetRuleByDBType(int dbType, int dbLength, int dbScale) const {
    for (const auto& rule : rules_) {
        if (rule.DBType != 0 && rule.IsMatch(dbType, dbLength, dbScale)) return &rule;
    }
    return nullptr;
}
