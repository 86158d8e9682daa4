#include "pg/session/KnownStatements.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 2000;
constexpr std::size_t MaxSize = 4 << 20;

}  // namespace

std::shared_ptr<KnownStatement> KnownStatements::Find(std::string_view text, const ParameterTypes& kinds) const {
    const auto ofText = text.size() > MaxTextSize ? statements_.end() : statements_.find(text);
    if (ofText == statements_.end()) return nullptr;
    const auto found = ofText->second.find(kinds);
    return found == ofText->second.end() ? nullptr : found->second;
}

void KnownStatements::Remember(std::string_view text, const std::shared_ptr<KnownStatement>& statement) {
    if (text.size() > MaxTextSize) return;
    if (count_ >= MaxCount || size_ + text.size() > MaxSize) {
        statements_.clear();
        count_ = size_ = 0;
    }
    auto ofText = statements_.find(text);
    if (ofText == statements_.end()) ofText = statements_.try_emplace(std::string(text)).first;
    if (!ofText->second.insert_or_assign(statement->Kinds, statement).second) return;
    ++count_;
    size_ += text.size();
}
