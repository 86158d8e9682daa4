/*
 * Finds the names in a query's FROM clause, select list and subqueries by stepping over lexemes,
 * without building a syntax tree. A NameReader walks through one clause and passes bracketed parts
 * as a whole, so that commas and names inside them are not mistaken for those of the outer query.
 * ParseTablesInfo first collects the names that the WITH clause defines, because the same names in
 * FROM are not tables. ParseSubqueryNames does the reverse and gathers the words within the
 * brackets.
 */
#include "sql/TablesInfo.h"

#include "runtime/Text.h"
#include "sql/SqlClauses.h"

namespace {

// Reads names from a part of a statement.
class NameReader {
public:
    NameReader(std::string_view text, const TSQLInfo& info) : text_(text), info_(info), lexer_(text, info.Lexer()) {
        lexer_.SkipComments = true;
    }

    int Next() { return lexer_.GetNext(); }
    void Back() { lexer_.Back(); }
    int Peek() {
        const int code = lexer_.GetNext();
        lexer_.Back();
        return code;
    }
    // From behind an opening bracket to behind its closing one. Notes the names between them.
    void SkipBrackets(std::set<std::string>* names = nullptr) {
        // The opening bracket has been read already, so depth starts at 1: the rest of "(a, (b))"
        // takes it to 2, 1 and 0. The end of the text stops the loop, too, if a bracket stays
        // open.
        for (int depth = 1, code; depth > 0 && (code = Next()) != lkEnd;) {
            depth += (code == syOpen) - (code == syClose);
            if (names && IsWord(code)) names->insert(GetRawName());
        }
    }

    // The last lexeme, as it is written.
    std::string_view Lexem() const {
        const auto start = static_cast<std::size_t>(lexer_.LexemPos());
        return text_.substr(start, static_cast<std::size_t>(lexer_.CurrPos()) - start);
    }
    std::string GetRawName() const { return info_.NormalizeName(Lexem(), false, true); }
    // Counts on the codes of all keywords being kwAll or higher.
    static bool IsWord(int code) { return code == lkIdent || code >= kwAll; }
    bool IsAtQuery() {
        const int code = Next();
        // Must be worked out before Back, since Lexem() is the text of the lexeme just read.
        const bool isQuery = code == kwSelect || code == kwWith || code == kwValues || EqualsNoCase(Lexem(), "table");
        Back();
        return isQuery;
    }

    // The last lexeme may call a table something; a word such as WHERE or LEFT may not.
    bool IsAlias(int code) const {
        if (!IsWord(code)) return false;
        const std::string word = LowerAscii(Lexem());
        // A word may need quotes because it is reserved or because of its characters. An x in
        // front cures only the first: "where" needs quotes and "xwhere" does not, so it is
        // reserved. Lower case keeps capitals from counting as such a character.
        const bool isReserved = info_.QuotesNeeded(word) && !info_.QuotesNeeded("x" + word);
        return info_.IsQuoted(word) || !isReserved;
    }

    // A qualified name that begins with the last lexeme; a star may be its end.
    std::string ReadName() {
        // Copied before Peek moves the lexer. Blanks around the dots get lost: "a . b" becomes
        // "a.b".
        std::string name(Lexem());
        while (Peek() == syDot) {
            Next();
            Next();
            name.append(".").append(Lexem());
        }
        return name;
    }

private:
    std::string_view text_;
    const TSQLInfo& info_;
    TSQLParser lexer_;
};

// What the WITH clause calls its queries; the names inside them go to `names`.
std::set<std::string> ReadWithClause(std::string_view sql, const TSQLInfo& info, std::set<std::string>* names = nullptr) {
    std::set<std::string> queries;
    NameReader reader(sql, info);
    if (reader.Next() != kwWith) return queries;
    // Ends at the first SELECT outside brackets, which is that of the main query. Column lists and
    // the queries themselves are in brackets and thus never add to `queries`.
    for (int code; (code = reader.Next()) != lkEnd && code != kwSelect;) {
        if (code == syOpen) reader.SkipBrackets(names);
        if (NameReader::IsWord(code)) queries.insert(reader.GetRawName());
    }
    return queries;
}

}  // namespace

TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string from = GetFromClause(sql, info.Lexer());
    const auto queries = ReadWithClause(sql, info);
    TVkTablesInfo tables;
    NameReader reader(from, info);
    // True at the start and behind a comma or JOIN, until an item is read. In "a x JOIN b ON a.id
    // = b.id" this lets a and b through, but not the words of the condition.
    bool isTableNext = true;
    for (int code; (code = reader.Next()) != lkEnd;) {
        if (code == syComma || code == kwJoin) isTableNext = true;
        if (code == syOpen) {
            // The flag stays set, so the first word inside is read as a table, and the closing
            // bracket is simply passed over. A bracket that holds a query gets an entry without
            // names instead, and one behind a table, as in USING (id), gets none.
            if (isTableNext && !reader.IsAtQuery()) continue;  // a join
            reader.SkipBrackets();
            if (isTableNext) tables.emplace_back();
            isTableNext = false;
        }
        if (!isTableNext || !NameReader::IsWord(code) || code == kwJoin || code == kwOnly) continue;
        if (EqualsNoCase(reader.Lexem(), "lateral")) continue;

        isTableNext = false;
        TVkTableInfo table{info.NormalizeName(reader.ReadName()), {}};
        const bool isFunction = reader.Peek() == syOpen;
        // The arguments of a function are still unread here; the loop skips them at its next
        // bracket, as no table is expected then.
        if (isFunction || queries.contains(info.UnQuote(table.TableName))) {
            tables.emplace_back();
            continue;
        }
        // PostgreSQL allows "t *" to include the tables that inherit from t. The star has to go
        // before an alias can be seen.
        if (reader.Peek() == syStar) reader.Next();
        if (reader.Peek() == kwAs) reader.Next();
        const int next = reader.Next();
        if (reader.IsAlias(next)) {
            table.TableAlias = info.NormalizeName(reader.Lexem());
        } else {
            // What is no alias may be the comma or JOIN that announces the next table, so the loop
            // has to read it again.
            reader.Back();
        }
        tables.push_back(std::move(table));
    }
    return tables;
}

TVkColumnsInfo ParseColumnsInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string list = GetSelectClause(sql, info.Lexer());
    TVkColumnsInfo columns;
    NameReader reader(list, info);
    int code = reader.Next();
    if (code == kwAll || code == kwDistinct) code = reader.Next();
    // DISTINCT ON (...) has its own bracket of expressions, which are no columns of the result.
    if (code == kwOn) {
        reader.Next();
        reader.SkipBrackets();
        code = reader.Next();
    }
    while (code != lkEnd) {
        TVkColumnInfo column;
        if (NameReader::IsWord(code) || code == syStar) {
            const std::string name = reader.ReadName();
            const std::string last = info.SplitObjectName(name).Name;
            const bool isFunction = reader.Peek() == syOpen;
            if (!isFunction) column.Name = info.NormalizeName(last, false, true);
            // Cuts off the last part and its dot: "s.t.id" has 6 characters and "id" 2, so the
            // first 3, "s.t", are the table.
            if (!isFunction && last != name) column.Table = info.NormalizeName(name.substr(0, name.size() - last.size() - 1));
        }
        // Goes on to the next comma outside brackets, past operators and aliases. The star of
        // "t.*" was already taken by ReadName, so it keeps its table; only one behind an
        // expression gets here with a dot before it.
        for (int previous = 0; code != lkEnd && code != syComma; previous = code, code = reader.Next()) {
            if (code == syOpen) reader.SkipBrackets();
            if (code == syStar && previous == syDot) column = {"*", {}};  // (address).*
        }
        columns.push_back(std::move(column));
        if (code == syComma) code = reader.Next();
    }
    return columns;
}

std::set<std::string> ParseSubqueryNames(std::string_view sql, const TSQLInfo& info) {
    std::set<std::string> names;
    ReadWithClause(sql, info, &names);
    const std::string from = GetFromClause(sql, info.Lexer());
    NameReader reader(from, info);
    for (int code; (code = reader.Next()) != lkEnd;) {
        // Brackets without a query are entered rather than skipped, so subqueries inside a
        // bracketed join are found, too. Within a subquery each word counts at any depth, also
        // columns and keywords.
        if (code == syOpen && reader.IsAtQuery()) reader.SkipBrackets(&names);
    }
    return names;
}
