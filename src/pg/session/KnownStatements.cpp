#include "pg/session/KnownStatements.h"

#include <algorithm>

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 1000;
constexpr std::size_t MaxSize = 4 << 20;

}  // namespace

bool KnownStatement::HasSameTypes(const KnownStatement& other) const {
    return ParamTypes == other.ParamTypes &&
           std::ranges::equal(Columns, other.Columns, {}, &TPgSQLItemDesc::TypeOID, &TPgSQLItemDesc::TypeOID);
}

const KnownStatement* KnownStatements::Find(std::string_view sql) const {
    const auto found = statements_.find(sql);
    return found == statements_.end() ? nullptr : &found->second;
}

const KnownStatement& KnownStatements::Learn(std::string_view sql, KnownStatement statement) {
    if (statements_.size() >= MaxCount || size_ + sql.size() > MaxSize) Clear();
    const auto [entry, isNew] = statements_.insert_or_assign(std::string(sql), std::move(statement));
    if (isNew) size_ += sql.size();
    return entry->second;
}

KnownStatement KnownStatements::Forget(std::string_view sql) {
    const auto found = statements_.find(sql);
    if (found == statements_.end()) return {};
    size_ -= found->first.size();
    auto statement = std::move(found->second);
    statements_.erase(found);
    return statement;
}

void KnownStatements::MeaningChanged() {
    Clear();
    changedInTransaction_ = changedInSession_ = true;
}

void KnownStatements::TransactionEnded() {
    if (changedInTransaction_) Clear();
    changedInTransaction_ = false;
}

void KnownStatements::SessionReset() {
    if (changedInSession_) Clear();
    changedInTransaction_ = changedInSession_ = false;
}

void KnownStatements::Clear() {
    statements_.clear();
    size_ = 0;
}
