#include "pg/session/KnownStatements.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 1000;
constexpr std::size_t MaxSize = 4 << 20;
constexpr std::size_t MaxTextSize = 32 * 1024;  // longer ones are not remembered

}  // namespace

bool KnownStatement::StartCheckIfDue() {
    const auto now = std::chrono::steady_clock::now();
    if (HasTypes() && now < checkedAt_ + MaxAge) return false;
    checkedAt_ = now;
    return true;
}

std::shared_ptr<KnownStatement> KnownStatements::Find(std::string_view key) {
    const auto found = key.size() > MaxTextSize ? statements_.end() : statements_.find(key);
    return found == statements_.end() ? nullptr : found->second;
}

void KnownStatements::Learn(std::string_view key, KnownStatement statement) {
    if (key.size() > MaxTextSize) return;
    if (!statements_.contains(key) && (statements_.size() >= MaxCount || size_ + key.size() > MaxSize)) {
        for (auto& [text, known] : statements_) Plans.Drop(known->Plan);
        statements_.clear();
        size_ = 0;
    }
    const auto [place, isNew] = statements_.try_emplace(std::string(key));
    if (isNew) {
        size_ += key.size();
        statement.Plan = Plans.New();
    } else {
        Plans.Drop(place->second->Plan);
        statement.Plan = place->second->Plan;
    }
    place->second = std::make_shared<KnownStatement>(std::move(statement));
}

void KnownStatements::Forget(std::string_view key) {
    const auto found = statements_.find(key);
    if (found == statements_.end()) return;
    Plans.Drop(found->second->Plan);
    size_ -= found->first.size();
    statements_.erase(found);
}
