#include "pg/session/KnownStatements.h"

#include <algorithm>

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 1000;
constexpr std::size_t MaxSize = 4 << 20;

}  // namespace

std::optional<ParameterTypes> KnownStatement::FindTaken(const ParameterTypes& wanted) const {
    for (const auto& taken : Taken) {
        auto accepted = wanted;
        bool isPart = true;
        for (std::size_t i = 0; i < wanted.size() && isPart; ++i) {
            isPart = wanted[i] == 0 || wanted[i] == taken.Wanted[i];
            if (taken.Accepted.empty() || taken.Accepted[i] == 0) accepted[i] = 0;
        }
        if (!isPart) continue;
        if (std::ranges::count(accepted, 0) == std::ssize(accepted)) accepted.clear();
        return accepted;
    }
    return std::nullopt;
}

void KnownStatement::AddTaken(TakenTypes taken) {
    constexpr std::size_t most = 16;
    if (FindTaken(taken.Wanted)) return;
    if (Taken.size() == most) Taken.clear();
    Taken.push_back(std::move(taken));
}

std::shared_ptr<KnownStatement> KnownStatements::Find(std::string_view key) const {
    const auto found = key.size() > longest_ ? statements_.end() : statements_.find(key);
    return found == statements_.end() ? nullptr : found->second;
}

void KnownStatements::Remember(std::string_view key, KnownStatement statement) {
    auto found = statements_.find(key);
    if (found == statements_.end()) {
        if (key.size() > MaxSize) return;
        if (statements_.size() >= MaxCount || size_ + key.size() > MaxSize) {
            statements_.clear();
            size_ = longest_ = 0;
        }
        found = statements_.try_emplace(std::string(key), std::make_shared<KnownStatement>()).first;
        size_ += key.size();
        longest_ = std::max(longest_, key.size());
    }
    *found->second = std::move(statement);
}

void KnownStatements::Forget(std::string_view key) {
    const auto found = statements_.find(key);
    if (found == statements_.end()) return;
    size_ -= found->first.size();
    statements_.erase(found);
}
