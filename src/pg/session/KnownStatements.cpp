#include "pg/session/KnownStatements.h"

#include "sql/TextFacts.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxTextSize = 32 << 10;
constexpr std::size_t MaxSize = 8 << 20;
constexpr std::size_t SizeWithoutText = 4 << 10;

}  // namespace

std::shared_ptr<KnownStatement> KnownStatements::Find(std::string_view text, const ParameterTypes& kinds) {
    if (text.size() > MaxTextSize) return std::make_shared<KnownStatement>();
    if (size_ > MaxSize) {
        statements_.clear();
        size_ = 0;
    }
    auto ofText = statements_.find(text);
    if (ofText == statements_.end()) {
        // What sets the digits of floats is new each time, for NoteText.
        if (Mentions(text, "extra_float_digits")) return std::make_shared<KnownStatement>();
        ofText = statements_.try_emplace(std::string(text)).first;
    }
    auto& known = ofText->second[kinds];
    if (!known) {
        known = std::make_shared<KnownStatement>();
        size_ += SizeWithoutText + text.size();
    }
    return known;
}
