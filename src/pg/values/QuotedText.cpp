/*
 * Cuts composite texts into parts and writes them: TakePart leaves quotes and backslashes in
 * place, Unquote resolves them, and AppendQuoted puts them back.
 */
#include "pg/values/QuotedText.h"

#include <algorithm>

#include "pg/values/TextScan.h"

std::string_view TakePart(std::string_view& text, std::string_view marks) {
    bool isQuoted = false;
    std::size_t end = 0;
    for (; end < text.size() && (isQuoted || marks.find(text[end]) == marks.npos); ++end) {
        if (text[end] == '"') isQuoted = !isQuoted;
        // An escaped character can neither end the part nor switch the quotes.
        if (text[end] == '\\') ++end;
    }
    const auto part = text.substr(0, end);
    // Not end, which lies one past the text after a final backslash.
    text.remove_prefix(part.size());
    return part;
}

std::string Unquote(std::string_view part) {
    std::string value;
    bool isQuoted = false;
    for (std::size_t i = 0; i < part.size(); ++i) {
        if (part[i] != '"') {
            if (part[i] == '\\' && i + 1 < part.size()) ++i;
            // Inside quotes a doubled quote stands for one.
            value += part[i];
        } else if (isQuoted && part.substr(i + 1).starts_with('"')) {
            value += part[++i];
        } else {
            isQuoted = !isQuoted;
        }
    }
    return value;
}

void AppendQuoted(std::string& out, std::string_view part, std::string_view marks) {
    const auto isSpecial = [&](char c) {
        return c == '"' || c == '\\' || Blanks.find(c) != Blanks.npos || marks.find(c) != marks.npos;
    };
    // Bare, an empty part would vanish, and the word would turn into a null.
    const bool readsAsNull = part.empty() || (marks.starts_with('{') && EqualsNoCase(part, "NULL"));
    if (!readsAsNull && std::ranges::none_of(part, isSpecial)) {
        out += part;
        return;
    }
    out += '"';
    for (const char c : part) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    out += '"';
}
