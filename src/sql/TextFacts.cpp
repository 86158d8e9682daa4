#include "sql/TextFacts.h"

#include <string.h>

#include <algorithm>
#include <array>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

// What may stand in front of a bracket: words of SQL, and functions that everyone knows.
constexpr std::string_view knownCalls =
    "ALL AND ANY ARRAY AS BY CHAR CONFLICT DECIMAL DISTINCT ELSE EXCEPT EXISTS FILTER FROM HAVING INTERSECT JOIN LATERAL "
    "LIMIT MATERIALIZED NOT NUMERIC OFFSET ON OR OVER SELECT SOME THEN TIMESTAMP UNION USING VALUES VARCHAR WHEN WHERE "
    "ABS AGE ARRAY_AGG ARRAY_LENGTH AVG BOOL_AND BOOL_OR CARDINALITY CAST CEIL CHAR_LENGTH COALESCE CONCAT CONCAT_WS COUNT "
    "CURRENT_SETTING CURRVAL DATE DATE_PART DATE_TRUNC DENSE_RANK EXTRACT FLOOR GEN_RANDOM_UUID GENERATE_SERIES GREATEST "
    "JSON_AGG JSON_BUILD_OBJECT JSONB_AGG JSONB_BUILD_OBJECT JSONB_SET LAG LEAD LEAST LEFT LENGTH LOWER LPAD LTRIM MAKE_DATE "
    "MAX MD5 MIN MOD NEXTVAL NOW NULLIF POSITION POWER RANDOM RANK REPLACE RIGHT ROUND ROW_NUMBER ROW_TO_JSON RPAD RTRIM "
    "SPLIT_PART SQRT STRING_AGG STRPOS SUBSTR SUBSTRING SUM TO_CHAR TO_DATE TO_JSON TO_JSONB TO_NUMBER TO_TIMESTAMP TRIM TRUNC "
    "UNNEST UPPER";
constexpr auto calls = ListWords<knownCalls>(1);
constinit const LexemTable Calls = calls;

// A constant with its quotes. Each text is read for that, so it must be quick.
bool MayNameTheMoment(std::string_view constant) {
    constexpr std::string_view moments[] = {"now", "today", "tomorrow", "yesterday"};
    constexpr std::size_t longest = 32 * 1024;  // nobody keeps the plan of a longer text
    if (constant.starts_with('\'')) constant = constant.substr(1, constant.size() - 2);
    const auto has = [&](char c) { return constant.find(c) != constant.npos; };
    if (constant.size() > longest || has('\'') || has('\\')) return true;  // it may spell anything
    for (std::size_t end = 0; end < constant.size(); ++end) {
        const auto start = end;
        while (end < constant.size() && IsLetter(constant[end])) ++end;
        const auto isSame = [word = constant.substr(start, end - start)](auto moment) { return EqualsNoCase(word, moment); };
        if (std::ranges::any_of(moments, isSame)) return true;
    }
    return false;
}

// How a statement begins tells what it sets.
void ReadBeginning(const SqlLexems& lexems, int first, TextFacts& facts) {
    int name = first + 1;
    facts.SetsSearchPath |= lexems[first].IsOneOf({"RESET"}) && lexems[name].IsOneOf({"search_path", "ALL"});
    if (!lexems[first].IsOneOf({"SET"})) return;
    const bool isLocal = lexems[name].IsOneOf({"LOCAL"});
    if (isLocal || lexems[name].IsOneOf({"SESSION"})) ++name;
    facts.SetsSearchPath |= !isLocal && lexems[name].IsOneOf({"search_path", "SCHEMA"});
    facts.SetsNoMeaning = lexems[name + 1].Code == syDot ||
                          lexems[name].IsOneOf({"statement_timeout", "lock_timeout", "idle_in_transaction_session_timeout",
                                                "application_name", "synchronous_commit"});
}

}  // namespace

TextFacts ReadFacts(const SqlLexems& lexems, const std::string& text) {
    TextFacts facts{.CallsOnlyKnownFunctions = true, .DependsOnSession = false, .NamesTheMoment = false};
    int statements = 0;
    bool maySetConfig = false, createsTable = false;
    for (int i = 1; i < lexems.Count(); ++i) {
        const auto &lexem = lexems[i], &before = lexems[i - 1];
        if (before.IsOneOf({lkEnd, sySemicolon}) && lexem.Code != sySemicolon) {
            if (statements++ == 0) {
                facts.IsSelect = lexem.Code == kwSelect;
                facts.IsShow = lexem.Code == kwShow;
                facts.RollsBack = lexem.IsOneOf({"ROLLBACK", "ABORT"});
                facts.HoldsQuery = lexem.IsOneOf({"DECLARE", "EXPLAIN"});
                createsTable =
                    lexem.IsOneOf({"CREATE"}) && (lexems[i + 1].IsOneOf({"TABLE"}) || lexems[i + 2].IsOneOf({"TABLE"}));
            }
            ReadBeginning(lexems, i, facts);
            maySetConfig |= lexem.IsOneOf({"DO"});  // in a block a text is called, too
        }
        facts.HoldsQuery |= createsTable && lexem.Code == kwAs && lexem.Bracket == 0;
        if (before.Code == kwFor) facts.DependsOnSession |= lexem.Code == kwUpdate || lexem.IsOneOf({"SHARE", "NO", "KEY"});
        if (lexem.Code == lkString) facts.NamesTheMoment = facts.NamesTheMoment || MayNameTheMoment(lexem.Text);
        const bool hasColumns = lexems[lexem.Clause].Code == kwInsert;  // behind the table
        if (lexem.Code == syOpen && before.IsWord() && !hasColumns) {
            const bool isQualified = lexems[i - 2].Code == syDot;  // a schema may have functions of the same names
            facts.CallsOnlyKnownFunctions &= !isQualified && Calls.Find(before.Text);
            facts.DependsOnSession |= before.IsOneOf({"current_setting", "currval", "nextval", "random"});
            maySetConfig |= before.IsOneOf({"set_config"});
        }
    }
    facts.SetsNoMeaning &= statements == 1;
    facts.HoldsQuery &= !lexems.Has(kwExecute);  // that of a prepared statement takes none
    const auto has = [&](const char* part) { return strcasestr(text.c_str(), part) != nullptr; };
    facts.MaySetConfig = Mentions(text, "set_config");
    facts.SetsSearchPath |= maySetConfig && facts.MaySetConfig && has("search_path") && has("false");
    return facts;
}

bool Mentions(std::string_view text, std::string_view name) {
    const auto before = name.find('_');
    for (auto at = text.find('_', before); at != text.npos; at = text.find('_', at + 1)) {
        if (EqualsNoCase(text.substr(at - before, name.size()), name)) return true;
    }
    return false;
}
