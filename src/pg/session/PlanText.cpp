#include "pg/session/PlanText.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "runtime/Text.h"
#include "sql/PgDialect.h"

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

bool SetsNoMeaning(std::string_view sql) {
    constexpr std::array harmless = {"statement_timeout", "lock_timeout", "idle_in_transaction_session_timeout",
                                     "application_name", "synchronous_commit"};
    TPgParser lexer(sql);
    lexer.SkipComments = true;
    std::string_view word;
    const auto is = [&](std::string_view name) { return EqualsNoCase(word, name); };
    if (lexer.GetNext(word); !is("SET")) return false;
    if (lexer.GetNext(word); is("LOCAL") || is("SESSION")) lexer.GetNext(word);
    return std::ranges::any_of(harmless, is) || lexer.GetNext() == syDot;
}

bool CallsSetConfig(const std::string& sql) { return strcasestr(sql.c_str(), "set_config") != nullptr; }
