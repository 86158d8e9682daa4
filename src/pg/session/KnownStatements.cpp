#include "pg/session/KnownStatements.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxTextSize = 32 << 10;
constexpr std::size_t MaxSize = 8 << 20;
constexpr std::size_t SizeWithoutText = 4 << 10;

}  // namespace

std::shared_ptr<KnownStatement> KnownStatements::Find(const std::string& text, const ParameterTypes& kinds) {
    if (text.size() > MaxTextSize) return std::make_shared<KnownStatement>();
    if (size_ > MaxSize) {
        statements_.clear();
        size_ = 0;
    }
    auto& known = statements_[text][kinds];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        size_ += SizeWithoutText + text.size();
    }
    return known;
}
