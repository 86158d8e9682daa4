/*
 * Derives from the lexemes of a text what running it may do: change rows or settings, call
 * functions that are not known, or need a new plan each time. ReadFacts goes through them once;
 * wherever a statement begins, FindType classifies it by its outer words and ReadBeginning looks
 * at what a SET changes. Most facts gather over all statements, while Type is that of the first.
 * IsDML and IsQuery then answer from Type alone.
 */
#include "sql/TextFacts.h"

#include <algorithm>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

using enum TParsedSQLType;

namespace {

// What the statement is that begins there, by its words outside brackets.
TParsedSQLType FindType(const SqlLexem& first) {
    const auto has = [&](int code, auto... behind) {  // with one of these words behind it, if there are any
        // Going on from End passes over a bracketed part in one step, so a FROM in a subquery or
        // in EXTRACT(... FROM ...) does not count. The semicolon keeps the words of later
        // statements out.
        for (const auto* lexem = &first; !lexem->Is(lkEnd, sySemicolon); lexem = lexem->End->Behind) {
            if (lexem->Code == code && (sizeof...(behind) == 0 || (lexem->Behind->Is(behind) || ...))) return true;
        }
        return false;
    };
    const bool isReturning = has(kwReturning);
    switch (first.Code) {
        case kwWith:
            // The main statement decides, not the queries in brackets. A query may itself be
            // called by one of these words: in "WITH update AS (SELECT 1) DELETE FROM t" the name
            // is passed because it follows WITH, and DELETE gives qtDelete.
            for (const auto* lexem = &first; !lexem->Is(lkEnd, sySemicolon); lexem = lexem->End->Behind) {
                const bool isQueryName = lexem->Before->Is(kwWith, "RECURSIVE", syComma);
                if (!isQueryName && lexem->Is(kwSelect, kwInsert, kwUpdate, kwDelete, kwMerge)) return FindType(*lexem);
            }
            // The main part is then something like VALUES, TABLE or a query in brackets.
            return qtSelect;
        case kwSelect:
            // Without FROM there is often just a function call, as in "SELECT f(1)". This gives
            // qtSelectProc, which IsDML counts as a possible change; "SELECT 1" is treated alike.
            return has(kwInto) ? qtSelectInto : has(kwFrom) ? qtSelect : qtSelectProc;
        case kwInsert:
            if (has(kwOn, "CONFLICT")) return isReturning ? qtInsertOnConflictReturning : qtInsertOnConflict;
            return isReturning ? qtInsertReturning : qtInsert;
        case kwUpdate:
            return isReturning ? qtUpdateReturning : qtUpdate;
        case kwDelete:
            return isReturning ? qtDeleteReturning : qtDelete;
        case kwMerge:
            return qtMerge;
        case syOpen:
        case kwValues:
            return qtSelect;
        default:
            break;
    }
    if (first.Is("SHOW", "TABLE")) return qtSelect;
    if (first.Is("CALL")) return qtCallProc;
    if (first.Is("EXECUTE")) return qtExecuteBlock;
    // In "COPY (SELECT a FROM t) TO STDOUT" the FROM is in brackets and does not mislead the
    // search. A COPY with a file on the server stays qtUnknown, since no data pass through the
    // connection.
    if (!first.Is("COPY")) return qtUnknown;
    // The server takes both words for both directions.
    return has(kwFrom, "STDIN", "STDOUT") ? qtCopyIn : has(kwTo, "STDIN", "STDOUT") ? qtCopyOut : qtUnknown;
}

// What may stand in front of a bracket: words of SQL, and functions that everyone knows.
constexpr std::string_view knownCalls =
    "ALL AND ANY ARRAY AS BETWEEN BY CHAR CONFLICT DECIMAL DISTINCT ELSE EXCEPT EXISTS FILTER FROM HAVING ILIKE IN INTERSECT "
    "IS JOIN LATERAL LIKE LIMIT MATERIALIZED NUMERIC OFFSET ON OR OVER SELECT SOME THEN TIMESTAMP UNION USING VALUES VARCHAR "
    "WHEN WHERE "
    "ABS AGE ARRAY_AGG ARRAY_LENGTH AVG BOOL_AND BOOL_OR CARDINALITY CAST CEIL CHAR_LENGTH COALESCE CONCAT CONCAT_WS COUNT "
    "CURRENT_SETTING CURRVAL DATE DATE_PART DATE_TRUNC DENSE_RANK EXTRACT FLOOR GEN_RANDOM_UUID GENERATE_SERIES GREATEST "
    "JSON_AGG JSON_BUILD_OBJECT JSONB_AGG JSONB_BUILD_OBJECT JSONB_SET LAG LEAD LEAST LEFT LENGTH LOWER LPAD LTRIM MAKE_DATE "
    "MAX MD5 MIN MOD NEXTVAL NOW NULLIF POSITION POWER RANDOM RANK REPLACE RIGHT ROUND ROW_NUMBER ROW_TO_JSON RPAD RTRIM "
    "SPLIT_PART SQRT STRING_AGG STRPOS SUBSTR SUBSTRING SUM TO_CHAR TO_DATE TO_JSON TO_JSONB TO_NUMBER TO_TIMESTAMP TRIM TRUNC "
    "UNNEST UPPER";
constexpr std::string_view moments = "NOW TODAY TOMORROW YESTERDAY";

// A constant with its quotes. Each text is read for that, so it must be quick.
bool MayNameTheMoment(std::string_view constant) {
    constexpr std::size_t longest = 32 * 1024;  // nobody keeps the plan of a longer text
    // The search starts behind the opening quote, and the closing one is at size - 1. For 'now' it
    // finds index 4 of 5 characters, so nothing is inside; for 'it''s' it finds 3 of 7. Doubled
    // quotes and backslashes could spell a word that the loop below would not recognize.
    const bool maySpellAnything = constant.find_first_of("'\\", 1) < constant.size() - 1;
    if (constant.size() > longest || maySpellAnything) return true;
    // Compares whole runs of letters: '2024 now' matches, 'nowhere' does not.
    for (std::size_t start = 0, end = 0; start < constant.size(); start = ++end) {
        while (end < constant.size() && IsLetter(constant[end])) ++end;
        if (end > start && Words<moments>.Find(constant.substr(start, end - start))) return true;
    }
    return false;
}

// How a statement begins tells what it sets.
void ReadBeginning(const SqlLexem& first, TextFacts& facts) {
    const auto* name = first.Behind;
    // SET LOCAL app.user = 'x' is judged by app, which has the dot of a program's own variable
    // behind it.
    if (name->Is("LOCAL", "SESSION")) name = name->Behind;
    // Assigned anew for each statement, so a second one makes it false. HasSeveralStatements must
    // be up to date by then.
    facts.SetsNoMeaning = first.Is("SET") && !facts.HasSeveralStatements &&
                          (name->Behind->Code == syDot ||
                           name->Is("TRANSACTION", "CHARACTERISTICS", "CONSTRAINTS", "statement_timeout", "lock_timeout",
                                    "idle_in_transaction_session_timeout", "application_name", "synchronous_commit"));
}

}  // namespace

TextFacts ReadFacts(const SqlLexems& lexems, const std::string& text) {
    const auto& first = *lexems.begin();
    // The second test allows for one word in between, as in CREATE TEMP TABLE.
    const bool createsTable = first.Is("CREATE") && (first.Behind->Is("TABLE") || first.Behind->Behind->Is("TABLE"));
    const bool holdsQuery = first.Is("DECLARE", "EXPLAIN") || (createsTable && lexems.Has(kwSelect));
    const auto isExecute = [](const SqlLexem& lexem) { return lexem.Is("EXECUTE"); };
    TextFacts facts{
        .CallsOnlyKnownFunctions = !first.Is("CALL"),
        .MaySetConfig = Mentions(text, "set_config"),
        .AddsRows = lexems.Has(kwInsert) || lexems.Has(kwMerge),
        .RollsBack = first.Is("ROLLBACK", "ABORT"),
        .HoldsQuery = holdsQuery && std::ranges::none_of(lexems, isExecute)};  // that of a prepared statement takes none
    bool setsOwn = false, setsOthers = false;  // variables of the program, and settings that may mean something
    for (const auto& lexem : lexems) {
        const auto& before = *lexem.Before;
        // Only semicolons outside brackets separate statements. The last condition keeps a closing
        // semicolon from starting another: "SELECT 1;" is one statement.
        if (lexem.Bracket->Code == lkEnd && before.Is(lkEnd, sySemicolon) && !lexem.Is(lkEnd, sySemicolon)) {
            const auto type = FindType(lexem);
            facts.HasSeveralStatements = &lexem != &first;
            if (!facts.HasSeveralStatements) facts.Type = type;
            facts.AsksForData |= type == qtCopyIn;
            facts.ChangesRows |= type == qtSelectInto;
            facts.HasSet |= lexem.Is("SET", "RESET", "DISCARD", "DO", "EXECUTE", "COMMIT", "END", "ROLLBACK", "ABORT");
            ReadBeginning(lexem, facts);
        }
        // Covers FOR UPDATE, FOR SHARE, FOR NO KEY UPDATE and FOR KEY SHARE.
        facts.DependsOnSession |= before.Code == kwFor && lexem.Is("UPDATE", "SHARE", "NO", "KEY");
        // Such a word begins a statement, also in or behind the brackets of a WITH. The word
        // required behind it rules out a mere name, as in "(update, id)".
        facts.ChangesRows |= before.Is(lkEnd, sySemicolon, syOpen, syClose) && lexem.Behind->IsWord() &&
                             lexem.Is("INSERT", "UPDATE", "DELETE", "MERGE", "CALL", "CREATE");
        if (lexem.Code == lkString) {
            facts.HasDollarQuotes |= lexem.Text[0] == '$';
            // Written with || rather than |=, so that no further constant is searched once one has
            // decided.
            facts.NeedsNewPlans = facts.NeedsNewPlans || MayNameTheMoment(lexem.Text);
        }
        facts.NeedsNewPlans |= lexem.Clause->Is(kwGroup, kwDistinct) && lexem.Is("ROLLUP", "CUBE", "SETS");
        // In "INSERT INTO t (a, b)" the bracket follows a table name, which would otherwise pass
        // for an unknown function.
        const bool isOfColumns = lexem.Clause->Code == kwInsert;  // behind the table
        if (lexem.Code == syOpen && before.IsWord() && !isOfColumns) {
            const bool isQualified = before.Before->Code == syDot;  // a schema may have functions of the same names
            facts.CallsOnlyKnownFunctions &= !isQualified && Words<knownCalls>.Find(before.Text);
            facts.DependsOnSession |= before.Is("current_setting", "currval", "nextval", "random");
            // Goes by the first lexeme of the arguments: 'app.user' has a dot and is the program's
            // own. A parameter or an expression without one there counts as a setting of the
            // server.
            if (before.Is("set_config")) (lexem.Behind->Text.find('.') == std::string::npos ? setsOthers : setsOwn) = true;
        }
    }
    facts.MayStore = first.Code != kwSelect || facts.Type == qtSelectInto;
    // Drops the suspicion only if each call seen sets a variable of the program's own. A mention
    // in quotes or a block leaves both flags false, and the fact stays true.
    facts.MaySetConfig &= setsOthers || !setsOwn;
    return facts;
}

bool Mentions(std::string_view text, std::string_view name) {
    const auto before = name.find('_');
    // Starting at the underscore's place in the name keeps at - before from going below zero. In
    // "x set_config(" it is found at 5, and the comparison starts at 5 - 3 = 2. A longer word such
    // as my_set_config matches as well.
    for (auto at = text.find('_', before); at != text.npos; at = text.find('_', at + 1)) {
        if (EqualsNoCase(text.substr(at - before, name.size()), name)) return true;
    }
    return false;
}

bool TextFacts::IsDML() const {
    // qtCallProc and qtSelectProc are here because the functions they call may write. COPY and
    // SELECT INTO are not.
    constexpr TParsedSQLType types[] = {qtInsert,          qtUpdate,          qtDelete,           qtInsertReturning,
                                        qtUpdateReturning, qtDeleteReturning, qtInsertOnConflict, qtInsertOnConflictReturning,
                                        qtMerge,           qtCallProc,        qtSelectProc};
    return std::ranges::count(types, Type) > 0;
}

bool TextFacts::IsQuery() const { return IsDML() || Type == qtSelect; }
