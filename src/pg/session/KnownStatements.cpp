#include "pg/session/KnownStatements.h"

#include "sql/ParsedSql.h"

std::shared_ptr<KnownStatement> KnownStatements::Find(const ParsedSql& sql, const ParameterTypes& types) {
    // A program that builds its texts from values never runs one twice. It must not fill the memory.
    constexpr std::size_t maxTextSize = 32 << 10, maxSize = 4 << 20, sizeOfMarker = 32;
    if (sql.Text.size() > maxTextSize) return std::make_shared<KnownStatement>();
    if (size_ > maxSize) {
        texts_.clear();
        size_ = 0;
    }
    auto& known = texts_[sql.Text][types];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        size_ += sizeof *known + sql.Text.size() + types.size() * sizeOfMarker;
    }
    return known;
}

void KnownStatements::CountColumns(std::size_t columns) {
    constexpr std::size_t sizeOfColumn = 100;
    size_ += columns * sizeOfColumn;
}
