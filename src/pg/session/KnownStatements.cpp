#include "pg/session/KnownStatements.h"

#include "sql/ParsedSql.h"

std::shared_ptr<KnownStatement> KnownStatements::Find(const ParsedSql& sql, const ParameterTypes& types) {
    // A program that builds its texts from values never runs one twice. It must not fill the memory.
    constexpr std::size_t maxTextSize = 32 << 10, maxSize = 8 << 20, sizeWithoutText = 4 << 10;
    if (size_ > maxSize) {
        texts_.clear();
        size_ = 0;
    }
    Text unknown;
    auto& text = sql.Text.size() > maxTextSize ? unknown : texts_[sql.Text];
    auto key = types;
    key.insert(key.end(), sql.Bound.begin(), sql.Bound.end());  // which markers share a name may matter, see JoinNames
    auto& known = text.Statements[key];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        known->Untyped = text.Untyped;
        if (&text != &unknown) size_ += sizeWithoutText + sql.Text.size();
    }
    return known;
}
