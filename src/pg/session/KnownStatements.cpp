#include "pg/session/KnownStatements.h"

#include "sql/ParsedSql.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxTextSize = 32 << 10;
constexpr std::size_t MaxSize = 8 << 20;
constexpr std::size_t SizeWithoutText = 4 << 10;

}  // namespace

std::shared_ptr<KnownStatement> KnownStatements::Find(const ParsedSql& sql, ParameterTypes kinds) {
    if (sql.Text.size() > MaxTextSize) return std::make_shared<KnownStatement>();
    if (size_ > MaxSize) {
        statements_.clear();
        size_ = 0;
    }
    // tags || ? WHERE name <> ? is the same text as with one :tag for both, but may have other types.
    if (sql.Params.size() < sql.Bound.size()) kinds.insert(kinds.end(), sql.Bound.begin(), sql.Bound.end());
    auto& known = statements_[sql.Text][kinds];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        size_ += SizeWithoutText + sql.Text.size();
    }
    return known;
}
