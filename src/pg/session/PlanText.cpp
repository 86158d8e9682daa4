#include "pg/session/PlanText.h"

#include <algorithm>
#include <cstring>

namespace {

bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

constexpr auto IsSameLetter = [](char a, char b) { return (a | 0x20) == b; };

}  // namespace

bool NamesTheMoment(std::string_view sql) {
    if (sql.find_first_of("'$") == sql.npos) return false;
    if (sql.find('\\') != sql.npos) return true;  // an escape may spell anything
    const auto isLetter = [&](std::size_t at) { return at < sql.size() && IsLetter(sql[at]); };
    for (const std::string_view word : {"now", "today", "tomorrow", "yesterday"}) {
        for (auto at = sql.begin(); (at = std::search(at, sql.end(), word.begin(), word.end(), IsSameLetter)) != sql.end();
             ++at) {
            const auto start = static_cast<std::size_t>(at - sql.begin()), end = start + word.size();
            if (!isLetter(start - 1) && !isLetter(end) && sql.substr(end, 1) != "(") return true;
        }
    }
    return false;
}

bool CallsSetConfig(const std::string& sql) { return strcasestr(sql.c_str(), "set_config") != nullptr; }
