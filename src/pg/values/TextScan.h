#pragma once

#include <algorithm>
#include <string_view>

#include "runtime/Text.h"

// What readers of values take from the front of their text.

// The word as it stands in "a list of words", in whatever letter case it is looked for. Empty when it is none of them.
inline std::string_view FindWord(std::string_view list, std::string_view word) {
    for (std::size_t start = 0, end = 0; start < list.size(); start = end + 1) {
        end = std::min(list.find(' ', start), list.size());
        if (const auto known = list.substr(start, end - start); EqualsNoCase(known, word)) return known;
    }
    return {};
}
