#pragma once

#include <algorithm>
#include <string_view>

#include "runtime/Text.h"

// For readers of values: SkipAny and the Take functions move the front of the text behind what they read.

inline constexpr std::string_view Blanks = " \t\n\r\v\f";  // for the server

inline void SkipAny(std::string_view& text, std::string_view marks) {
    text.remove_prefix(std::min(text.find_first_not_of(marks), text.size()));
}
inline std::string_view TrimAny(std::string_view text, std::string_view marks) {
    SkipAny(text, marks);
    return text.substr(0, text.find_last_not_of(marks) + 1);
}

inline bool TakeMark(std::string_view& text, char mark) {
    const bool isThere = text.starts_with(mark);
    text.remove_prefix(isThere);
    return isThere;
}

// Takes a sign, if there is one, and says whether it is a minus.
inline bool TakeMinus(std::string_view& text) {
    const bool isNegative = TakeMark(text, '-');
    if (!isNegative) TakeMark(text, '+');
    return isNegative;
}

inline std::string_view TakeWhile(std::string_view& text, bool (*belongs)(char)) {
    const auto end = std::ranges::find_if_not(text, belongs);
    const auto taken = text.substr(0, static_cast<std::size_t>(end - text.begin()));
    text.remove_prefix(taken.size());
    return taken;
}

// The word as it stands in "a list of words", in whatever letter case it is looked for. Empty when it is none of them.
inline std::string_view FindWord(std::string_view list, std::string_view word) {
    for (std::size_t start = 0, end = 0; start < list.size(); start = end + 1) {
        end = std::min(list.find(' ', start), list.size());
        if (const auto known = list.substr(start, end - start); EqualsNoCase(known, word)) return known;
    }
    return {};
}
inline bool HasWord(std::string_view list, std::string_view word) { return !FindWord(list, word).empty(); }
