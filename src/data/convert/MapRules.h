#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "data/convert/DBTypeInfos.h"

// Asks for a column, chosen by its name or its type, to be read as another type.
struct TVkMapRule {
    static constexpr int OtherTypes = -1;

    std::string FieldName;  // empty: any column of the type
    int DBType = 0;         // 0: any type; OtherTypes: those without a code
    DBTypeRange Range;
    TDataType FieldType = dtUnknown;  // what the column is read as
    int FieldLength = -1;             // -1: what follows from the column's own
    int FieldScale = -1;
    bool IgnoreErrors = false;  // values that are too long or too precise are cut
    std::string Format;         // of dates and times in texts; empty: the usual one

    // Whether the database part accepts a column.
    bool IsMatch(int dbType, int dbLength, int dbScale) const;
};

// The rules of a connection or a record set. The first one that fits a column counts.
// Rules that are handed out are valid until the next change: copy what is kept.
class TVkMapRules {
public:
    explicit TVkMapRules(const TDBTypeInfos& types) : types_(&types) {}

    bool Enabled = true;              // for a record set: map its columns at all
    bool IgnoreInvalidRules = false;  // AddRule passes over them instead of raising EInvalidDBTypeMapping

    // Checks the rule and puts it at a position, by default the last. nullptr when it was passed over.
    const TVkMapRule* AddRule(TVkMapRule rule, std::size_t position = static_cast<std::size_t>(-1));
    void Clear() { rules_.clear(); }
    void Delete(std::size_t index) { rules_.erase(rules_.begin() + static_cast<std::ptrdiff_t>(index)); }
    std::size_t Count() const { return rules_.size(); }
    const TVkMapRule& operator[](std::size_t index) const { return rules_[index]; }
    TVkMapRule& operator[](std::size_t index) { return rules_[index]; }  // to be changed

    const TVkMapRule* GetRuleByFieldName(std::string_view name, int dbType, int dbLength, int dbScale) const;
    // A rule that also names a field counts here for every column of its type.
    const TVkMapRule* GetRuleByDBType(int dbType, int dbLength, int dbScale) const;

private:
    const TDBTypeInfos* types_;
    std::vector<TVkMapRule> rules_;
};
