/*
 * Judges a statement by its text alone, without asking the server. The questions about constants,
 * SET and function calls go through the lexer token by token, with comments skipped, and stop at
 * the first token that decides. Those about a single setting or function name search the raw text
 * instead, so they also find it within constants, comments and longer names. Nothing is kept
 * between calls.
 */
#include "pg/session/PlanText.h"

#include <algorithm>
#include <array>

#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

// Every new text is asked for such names, so only what stands around an underscore is compared.
bool Mentions(std::string_view sql, std::string_view name) {
    // The name must contain an underscore. For set_config this is 3, so an underscore at 10 has
    // the text from 7 on compared. Starting the search at 3 keeps that difference from going below
    // zero.
    const auto before = name.find('_');
    for (auto at = sql.find('_', before); at != sql.npos; at = sql.find('_', at + 1)) {
        if (EqualsNoCase(sql.substr(at - before, name.size()), name)) return true;
    }
    return false;
}

}  // namespace

bool NamesTheMoment(std::string_view sql, bool hasEscapes) {
    TPgParser lexer(sql, hasEscapes);
    lexer.SkipComments = true;
    std::string_view constant;
    for (int code; (code = lexer.GetNext(constant)) != lkEnd;) {
        if (code != lkString) continue;
        if (constant.find_first_of("'\\") != constant.npos) return true;  // it may spell anything
        // The added spaces give every match a neighbour on both sides, so the checks below stay
        // within the text. 'now' matches at 1 between two spaces, while 'known' has letters there
        // and does not count.
        const auto text = ' ' + LowerAscii(constant) + ' ';
        for (const std::string_view word : {"now", "today", "tomorrow", "yesterday"}) {
            for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
                if (!IsLetter(text[at - 1]) && !IsLetter(text[at + word.size()])) return true;
            }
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
    // A dot after the word means a name with a prefix, as in SET myapp.user = 7. The list is
    // compared first, because reading on moves the lexer past the name.
    return std::ranges::any_of(harmless, is) || lexer.GetNext() == syDot;
}

// In front of a bracket stands a function, a word of SQL, or the table behind INTO.
bool CallsOnlyKnownFunctions(std::string_view sql, bool hasEscapes) {
    constexpr std::string_view known =
        " all and any array as by char conflict decimal distinct else except exists filter from having in intersect join"
        " lateral like limit materialized not numeric offset on or over row select some then timestamp union using"
        " values varchar when where"
        " abs age array_agg array_length avg bool_and bool_or cardinality cast ceil char_length coalesce concat"
        " concat_ws count current_setting currval date date_part date_trunc dense_rank extract floor gen_random_uuid"
        " generate_series greatest json_agg json_build_object jsonb_agg jsonb_build_object jsonb_set lag lead least left"
        " length lower lpad ltrim make_date max md5 min mod nextval now nullif position power random rank replace right"
        " round row_number row_to_json rpad rtrim split_part sqrt string_agg strpos substr substring sum to_char to_date"
        " to_json to_jsonb to_number to_timestamp trim trunc unnest upper ";
    TPgParser lexer(sql, hasEscapes);
    lexer.SkipComments = lexer.NoKeywordLookup = true;
    std::string_view word, name;
    bool isTable = false;
    for (int last = lkEnd, code; (code = lexer.GetNext(word)) != lkEnd; last = code) {
        if (code == lkIdent) {
            // Here name still holds the word before this one. In INSERT INTO s.t (a) the s follows
            // INTO and sets the mark, and t after the dot leaves it alone, so the bracket passes.
            if (last != syDot) isTable = last == lkIdent && EqualsNoCase(name, "into");
            name = last == syDot ? "." : word;  // a schema may have functions of the same names
        } else if (code == syOpen && last == lkIdent && !isTable && known.find(' ' + LowerAscii(name) + ' ') == known.npos) {
            return false;
        }
    }
    return true;
}

bool CallsSetConfig(std::string_view sql) { return Mentions(sql, "set_config"); }
bool SetsFloatDigits(std::string_view sql) { return Mentions(sql, "extra_float_digits"); }
