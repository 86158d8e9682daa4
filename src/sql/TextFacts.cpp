#include "sql/TextFacts.h"

#include <string.h>

#include <algorithm>
#include <array>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

template <class... Words> bool IsOneOf(std::string_view word, Words... words) { return (EqualsNoCase(word, words) || ...); }

// What may stand in front of a bracket: words of SQL, and functions that everyone knows. The latter ones belong to a session.
constexpr std::string_view KnownCalls =
    " ALL AND ANY ARRAY AS BY CHAR CONFLICT DECIMAL DISTINCT ELSE EXCEPT EXISTS FILTER FROM HAVING IN INTERSECT JOIN"
    " LATERAL LIKE LIMIT MATERIALIZED NOT NUMERIC OFFSET ON OR OVER ROW SELECT SOME THEN TIMESTAMP UNION USING"
    " VALUES VARCHAR WHEN WHERE"
    " ABS AGE ARRAY_AGG ARRAY_LENGTH AVG BOOL_AND BOOL_OR CARDINALITY CAST CEIL CHAR_LENGTH COALESCE CONCAT"
    " CONCAT_WS COUNT DATE DATE_PART DATE_TRUNC DENSE_RANK EXTRACT FLOOR GEN_RANDOM_UUID"
    " GENERATE_SERIES GREATEST JSON_AGG JSON_BUILD_OBJECT JSONB_AGG JSONB_BUILD_OBJECT JSONB_SET LAG LEAD LEAST LEFT"
    " LENGTH LOWER LPAD LTRIM MAKE_DATE MAX MD5 MIN MOD NOW NULLIF POSITION POWER RANK REPLACE RIGHT"
    " ROUND ROW_NUMBER ROW_TO_JSON RPAD RTRIM SPLIT_PART SQRT STRING_AGG STRPOS SUBSTR SUBSTRING SUM TO_CHAR TO_DATE"
    " TO_JSON TO_JSONB TO_NUMBER TO_TIMESTAMP TRIM TRUNC UNNEST UPPER";
constexpr std::string_view SessionCalls = " CURRENT_SETTING CURRVAL NEXTVAL RANDOM";

enum : int { Known = 1, OfSession };

template <std::size_t N> constexpr std::array<LexemEntry, N> SplitWords(std::string_view words, int code) {
    std::array<LexemEntry, N> entries{};
    for (auto& entry : entries) {
        words.remove_prefix(1);
        entry = {words.substr(0, words.find(' ')), code};
        words.remove_prefix(entry.Text.size());
    }
    return entries;
}

constexpr auto calls = JoinLexems(SplitWords<std::ranges::count(KnownCalls, ' ')>(KnownCalls, Known),
                                  SplitWords<std::ranges::count(SessionCalls, ' ')>(SessionCalls, OfSession));
constinit const LexemTable Calls = calls;

// A constant with its quotes. Each text is read for that, so it must be quick.
bool MayNameTheMoment(std::string_view constant) {
    constexpr std::size_t longest = 32 * 1024;  // nobody keeps the plan of a longer text
    if (constant.starts_with('\'')) constant = constant.substr(1, constant.size() - 2);
    const auto has = [&](char c) { return constant.find(c) != constant.npos; };
    if (constant.size() > longest || has('\'') || has('\\')) return true;  // it may spell anything
    for (std::size_t end = 0; end < constant.size(); ++end) {
        const auto start = end;
        while (end < constant.size() && IsLetter(constant[end])) ++end;
        const auto length = end - start;
        if (length != 3 && length != 5 && length != 8 && length != 9) continue;
        if (IsOneOf(constant.substr(start, length), "now", "today", "tomorrow", "yesterday")) return true;
    }
    return false;
}

class FactReader {
public:
    void Next(const SqlLexem& lexem) {
        const auto [code, text] = std::pair(lexem.Code, lexem.Text);
        if (state_ != State::Rest) NextOfStart(code, text);
        if (lexem.IsWord()) {
            if (previous_.Code == kwFor) facts_.DependsOnSession |= code == kwUpdate || IsOneOf(text, "SHARE", "NO", "KEY");
            isQualified_ = previous_.Code == syDot;
            if (!isQualified_) isTable_ = previous_.Code == kwInto;
        } else if (code == syOpen) {
            if (previous_.IsWord() && !isTable_) Call(previous_.Text);
        } else if (code == lkString) {
            facts_.NamesTheMoment = facts_.NamesTheMoment || MayNameTheMoment(text);
        } else if (code == sySemicolon) {
            state_ = State::First;
        }
        previous_ = lexem;
    }

    TextFacts Finish(const std::string& text) const;

private:
    enum class State { First, Set, SetName, Reset, Rest };
    void NextOfStart(int code, std::string_view word);
    void Call(std::string_view name);

    TextFacts facts_{.CallsOnlyKnownFunctions = true, .DependsOnSession = false, .NamesTheMoment = false};
    State state_ = State::First;
    int statements_ = 0;
    SqlLexem previous_;
    bool isQualified_ = false;  // the last word
    bool isTable_ = false;      // behind INTO
    bool isLocal_ = false;
    bool maySetConfig_ = false;
};

// How a statement begins tells what it sets.
void FactReader::NextOfStart(int code, std::string_view word) {
    constexpr std::array harmless = {"statement_timeout", "lock_timeout", "idle_in_transaction_session_timeout",
                                     "application_name", "synchronous_commit"};
    switch (state_) {
        case State::First:
            if (code == sySemicolon) return;
            state_ = IsOneOf(word, "SET") ? State::Set : IsOneOf(word, "RESET") ? State::Reset : State::Rest;
            if (statements_++ == 0) {
                facts_.IsSelect = code == kwSelect;
                facts_.IsShow = code == kwShow;
                facts_.RollsBack = IsOneOf(word, "ROLLBACK", "ABORT");
            }
            maySetConfig_ |= IsOneOf(word, "DO");  // in a block a text is called, too
            isLocal_ = facts_.SetsNoMeaning = false;
            return;
        case State::Set:
            if (IsOneOf(word, "SESSION")) return;
            if (!isLocal_ && IsOneOf(word, "LOCAL")) return void(isLocal_ = true);
            facts_.SetsSearchPath |= !isLocal_ && IsOneOf(word, "search_path", "SCHEMA");
            facts_.SetsNoMeaning = std::ranges::any_of(harmless, [&](auto name) { return EqualsNoCase(word, name); });
            state_ = State::SetName;
            return;
        case State::SetName:
            facts_.SetsNoMeaning |= code == syDot;
            break;
        case State::Reset:
            facts_.SetsSearchPath |= IsOneOf(word, "search_path", "ALL");
            break;
        case State::Rest:
            break;
    }
    state_ = State::Rest;
}

void FactReader::Call(std::string_view name) {
    const auto* known = isQualified_ ? nullptr : Calls.Find(name);  // a schema may have functions of the same names
    facts_.CallsOnlyKnownFunctions &= known != nullptr;
    facts_.DependsOnSession |= !known || known->Code == OfSession;
    maySetConfig_ |= !known && EqualsNoCase(name, "set_config");
}

TextFacts FactReader::Finish(const std::string& text) const {
    auto facts = facts_;
    facts.SetsNoMeaning &= statements_ == 1;
    const auto has = [&](const char* part) { return strcasestr(text.c_str(), part) != nullptr; };
    facts.MaySetConfig = Mentions(text, "set_config");
    facts.SetsSearchPath |= maySetConfig_ && facts.MaySetConfig && has("search_path") && has("false");
    return facts;
}

}  // namespace

TextFacts ReadFacts(const SqlLexems& lexems, const std::string& text) {
    FactReader reader;
    for (int i = 0; i < lexems.Count(); ++i) reader.Next(lexems[i]);
    return reader.Finish(text);
}

bool Mentions(std::string_view text, std::string_view name) {
    const auto before = name.find('_');
    for (auto at = text.find('_', before); at != text.npos; at = text.find('_', at + 1)) {
        if (EqualsNoCase(text.substr(at - before, name.size()), name)) return true;
    }
    return false;
}
