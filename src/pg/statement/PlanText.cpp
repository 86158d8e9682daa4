/*
 * Looks through an SQL text, without parsing it, for signs that its plan should not be kept on the
 * server. Both checks work on a lower-case copy and lean towards true: a needless true costs only
 * a plan, while a wrong false would keep one that no longer fits.
 */
#include "pg/statement/PlanText.h"

#include <algorithm>
#include <array>

#include "runtime/Text.h"

namespace {

// May stand before a bracket without harm: keywords, and functions that everybody uses.
constexpr std::array harmless = std::to_array<std::string_view>(
    {"all",   "and",    "any",    "array", "as",     "avg",    "between", "by",   "case", "coalesce", "count",
     "else",  "except", "exists", "from",  "filter", "having", "in",      "is",   "join", "length",   "like",
     "lower", "max",    "min",    "not",   "now",    "nullif", "on",      "or",   "over", "round",    "select",
     "some",  "sum",    "then",   "union", "upper",  "using",  "values",  "when", "where"});

bool IsBlank(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }
bool IsWord(char c) { return (c >= 'a' && c <= 'z') || IsDigit(c) || c == '_' || c == '.' || c == '"' || (c & 0x80) != 0; }

// INSERT INTO table (columns)
bool IsColumnList(std::string_view before) {
    if (!before.starts_with("insert")) return false;
    int words = 0;
    // A word starts at a character that is not blank and has a blank or nothing in front. "insert
    // into t" has three, so the bracket behind it holds columns; "insert into t select f" has
    // five.
    for (std::size_t i = 0; i < before.size(); ++i) words += !IsBlank(before[i]) && (i == 0 || IsBlank(before[i - 1]));
    return words == 3;
}

}  // namespace

bool NamesTheMoment(std::string_view sql) {
    if (sql.find_first_of("'$") == sql.npos) return false;
    if (sql.find('\\') != sql.npos) return true;  // an escape may spell anything
    const auto text = LowerAscii(sql);
    const auto isLetter = [&](std::size_t at) { return at < text.size() && text[at] >= 'a' && text[at] <= 'z'; };
    for (const std::string_view word : {"now", "today", "tomorrow", "yesterday"}) {
        for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
            const auto end = at + word.size();
            // At the start of the text at - 1 wraps round to the largest size_t, for which
            // isLetter is false. With a bracket behind it, now is the function, which the server
            // calls at each run.
            if (!isLetter(at - 1) && !isLetter(end) && text.compare(end, 1, "(") != 0) return true;
        }
    }
    return false;
}

bool CallsFunctions(std::string_view sql) {
    const auto lower = LowerAscii(sql);
    const std::string_view text = lower;
    for (auto bracket = text.find('('); bracket != text.npos; bracket = text.find('(', bracket + 1)) {
        auto end = bracket;
        while (end > 0 && IsBlank(text[end - 1])) --end;
        auto start = end;
        while (start > 0 && IsWord(text[start - 1])) --start;
        const auto word = text.substr(start, end - start);
        if (word.empty()) {
            if (end > 0 && text[end - 1] == '/') return true;  // the end of a comment
            continue;
        }
        // In x::numeric(10, 2) the word in front of the bracket is a type, not a function.
        const bool isCast = start > 0 && text[start - 1] == ':';
        if (!isCast && std::ranges::find(harmless, word) == harmless.end() && !IsColumnList(text.substr(0, end))) return true;
    }
    return false;
}
