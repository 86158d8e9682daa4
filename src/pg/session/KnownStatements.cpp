#include "pg/session/KnownStatements.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxSize = 8 << 20;
constexpr std::size_t SizeWithoutText = 4 << 10;

}  // namespace

std::shared_ptr<KnownStatement> KnownStatements::Find(std::string_view text, const ParameterTypes& kinds) const {
    const auto ofText = text.size() > MaxTextSize ? statements_.end() : statements_.find(text);
    if (ofText == statements_.end()) return nullptr;
    const auto found = ofText->second.find(kinds);
    return found == ofText->second.end() ? nullptr : found->second;
}

void KnownStatements::Remember(std::string_view text, const std::shared_ptr<KnownStatement>& statement) {
    if (text.size() > MaxTextSize) return;
    if (size_ > MaxSize) {
        statements_.clear();
        size_ = 0;
    }
    auto ofText = statements_.find(text);
    if (ofText == statements_.end()) ofText = statements_.try_emplace(std::string(text)).first;
    if (ofText->second.insert_or_assign(statement->Kinds, statement).second) size_ += SizeWithoutText + text.size();
}
