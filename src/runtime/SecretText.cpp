#include "runtime/SecretText.h"

#include <algorithm>

#include "runtime/Text.h"

// Lines, or one long word of Base64. Only paths have such long words as well, from the root on or without capitals and digits.
bool IsKeyText(std::string_view text) {
    constexpr std::size_t shortest = 60;  // letters of the smallest key
    const auto isBase64 = [](char c) { return IsLetter(c) || IsDigit(c) || c == '+' || c == '/' || c == '='; };
    text = Trim(text);
    const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' '; };
    const bool isBinary = std::ranges::any_of(text, isControl) || text.find("\\x") != text.npos;  // or written as Python does it
    if (isBinary || text.find("-----") != text.npos) return true;
    while (!text.empty()) {
        const auto end = static_cast<std::size_t>(std::ranges::find_if_not(text, isBase64) - text.begin());
        const auto word = text.substr(0, end);
        if (word.size() >= shortest && word[0] != '/' && std::ranges::any_of(word, IsDigit) && LowerAscii(word) != word)
            return true;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return false;
}

std::string ShowSetting(std::string_view text) {
    constexpr std::string_view hidden = "***";
    if (IsKeyText(text)) return std::string(hidden);
    std::string shown(text);
    const auto colon = text.find(':'), login = text.rfind('@');
    const bool isUrl = colon != text.npos && text.substr(colon).starts_with("://");
    if (login != text.npos && colon < login) {
        const auto start = isUrl ? colon + 3 : 0;
        shown.replace(start, std::max(login, start) - start, hidden);
    }
    const auto query = isUrl ? shown.find('?') : shown.npos;  // which may hold a key of the script
    if (query != shown.npos) shown.replace(query + 1, shown.npos, hidden);
    return shown;
}
