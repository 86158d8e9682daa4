#pragma once

#include <string>
#include <string_view>

#include "runtime/Bytes.h"

// A password or something like it. Its memory is wiped on growth, on assignment and at the end. The text becomes a std::string
// only explicitly, because that leaves a copy behind.
class SecretText {
public:
    SecretText() = default;
    SecretText(std::string_view text) : text_(text.begin(), text.end()) {}
    SecretText(const std::string& text) : SecretText(std::string_view(text)) {}
    SecretText(std::string&& text) : SecretText(std::string_view(text)) { Wipe(text); }
    SecretText(const char* text) : SecretText(std::string_view(text)) {}

    operator std::string_view() const { return {text_.data(), text_.size()}; }
    bool empty() const { return text_.empty(); }
    bool operator==(const SecretText&) const = default;

    SecretText& Append(std::string_view text) {
        text_.insert(text_.end(), text.begin(), text.end());
        return *this;
    }

private:
    std::vector<char, WipingAllocator<char>> text_;  // a std::string would keep short texts inside itself
};

// Whether the text is itself what the file of a key or certificate holds.
bool IsKeyText(std::string_view text);

// Any other setting as messages and logs may hold it. People put a key where the name of its file belongs, and a login into an
// address.
std::string ShowSetting(std::string_view text);
