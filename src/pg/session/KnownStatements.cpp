#include "pg/session/KnownStatements.h"

#include "sql/ParsedSql.h"

std::shared_ptr<KnownStatement> KnownStatements::Find(const ParsedSql& sql, ParameterTypes kinds) {
    // A program that builds its texts from values never runs one twice. It must not fill the memory.
    constexpr std::size_t maxTextSize = 32 << 10, maxSize = 8 << 20, sizeWithoutText = 4 << 10;
    if (sql.Text.size() > maxTextSize) return std::make_shared<KnownStatement>();
    if (size_ > maxSize) {
        statements_.clear();
        size_ = 0;
    }
    // tags || ? WHERE name <> ? is the same text as with one :tag for both, but may have other types.
    kinds.insert(kinds.end(), sql.Bound.begin(), sql.Bound.end());
    auto& known = statements_[sql.Text][kinds];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        size_ += sizeWithoutText + sql.Text.size();
    }
    return known;
}

const KnownStatements::ByKinds* KnownStatements::FindAll(const std::string& text) const {
    const auto found = statements_.find(text);
    return found == statements_.end() ? nullptr : &found->second;
}
