#include "records/sql/TablesInfo.h"

#include <algorithm>
#include <set>
#include <utility>

#include "records/sql/SqlClauses.h"
#include "runtime/Text.h"

std::string GetPlainName(std::string_view name, const TSQLInfo& info) {
    std::string plain;
    while (!name.empty()) AddToList(plain, info.QuoteIfNeeded(info.NormalizeName(FetchName(name, '.'), false, true)), ".");
    return plain;
}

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
    // From behind an opening bracket to behind its closing one.
    void SkipBrackets() {
        for (int depth = 1, code; depth > 0 && (code = Next()) != lkEnd;) depth += (code == syOpen) - (code == syClose);
    }

    // The last lexeme, as it is written.
    std::string_view Lexem() const {
        const auto start = static_cast<std::size_t>(lexer_.LexemPos());
        return text_.substr(start, static_cast<std::size_t>(lexer_.CurrPos()) - start);
    }
    std::string GetRawName() const { return info_.NormalizeName(Lexem(), false, true); }
    static bool IsWord(int code) { return code == lkIdent || code >= kwAll; }
    bool IsAtQuery() {
        const int code = Next();
        const bool isQuery = code == kwSelect || code == kwWith || code == kwValues || EqualsNoCase(Lexem(), "table");
        Back();
        return isQuery;
    }

    // The last lexeme may name something; a word such as WHERE or LEFT may not.
    bool IsName(int code) const {
        if (!IsWord(code)) return false;
        const std::string word = LowerAscii(Lexem());
        const bool isReserved = info_.QuotesNeeded(word) && !info_.QuotesNeeded("x" + word);
        return info_.IsQuoted(word) || !isReserved;
    }

    // A qualified name that begins with the last lexeme; a star may be its end.
    std::string ReadName() {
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

// What the WITH clause calls its queries.
std::set<std::string> ReadWithClause(std::string_view sql, const TSQLInfo& info) {
    std::set<std::string> queries;
    NameReader reader(sql, info);
    if (reader.Next() != kwWith) return queries;
    for (int code; (code = reader.Next()) != lkEnd && code != kwSelect;) {
        if (code == syOpen) reader.SkipBrackets();
        if (NameReader::IsWord(code)) queries.insert(reader.GetRawName());
    }
    return queries;
}

// What follows the source of rows: [AS] alias [(columns)].
TVkTableInfo ReadAlias(NameReader& reader, const TSQLInfo& info, TVkTableInfo table) {
    if (reader.Peek() == kwAs) reader.Next();
    const int next = reader.Next();
    if (!reader.IsName(next)) {
        reader.Back();
        return table;
    }
    table.TableAlias = GetPlainName(reader.Lexem(), info);
    table.RenamesColumns = reader.Peek() == syOpen;
    return table;
}

}  // namespace

bool TVkTableInfo::IsCalled(std::string_view name) const {
    if (!TableAlias.empty()) return name == TableAlias;
    const auto endsWith = [](std::string_view full, std::string_view end) { return full.ends_with("." + std::string(end)); };
    return !TableName.empty() && (name == TableName || endsWith(TableName, name) || endsWith(name, TableName));
}

TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string from = GetFromClause(sql, info.Lexer());
    const auto queries = ReadWithClause(sql, info);
    TVkTablesInfo tables;
    NameReader reader(from, info);
    bool isTableNext = true, isOnly = false;
    for (int code; (code = reader.Next()) != lkEnd;) {
        if (code == syComma || code == kwJoin) isTableNext = true;
        if (code == syOpen) {
            if (isTableNext && !reader.IsAtQuery()) continue;  // a join
            reader.SkipBrackets();
            if (!std::exchange(isTableNext, false)) continue;
            tables.push_back(ReadAlias(reader, info, {}));
            continue;
        }
        if (code == kwOnly) isOnly = true;
        if (!isTableNext || !NameReader::IsWord(code) || code == kwJoin || code == kwOnly) continue;
        if (EqualsNoCase(reader.Lexem(), "lateral")) continue;

        isTableNext = false;
        TVkTableInfo table{.TableName = GetPlainName(reader.ReadName(), info), .IsOnly = std::exchange(isOnly, false)};
        const bool isFunction = reader.Peek() == syOpen;
        if (isFunction) {
            reader.Next();
            reader.SkipBrackets();
        }
        const auto parts = info.SplitObjectName(table.TableName);
        table.Schema = info.UnQuote(parts.Schema);
        table.Name = info.UnQuote(parts.Name);
        if (isFunction || (parts.Schema.empty() && queries.contains(table.Name))) {
            table = {.TableAlias = parts.Name};  // unless it gets another one
        }
        if (reader.Peek() == syStar) reader.Next();
        tables.push_back(ReadAlias(reader, info, std::move(table)));
    }
    return tables;
}

TVkColumnsInfo ParseColumnsInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string list = GetSelectClause(sql, info.Lexer());
    TVkColumnsInfo columns;
    NameReader reader(list, info);
    int code = reader.Next();
    if (code == kwAll || code == kwDistinct) code = reader.Next();
    if (code == kwOn) {
        reader.Next();
        reader.SkipBrackets();
        code = reader.Next();
    }
    while (code != lkEnd) {
        TVkColumnInfo column{.IsExpression = code != syStar && !reader.IsName(code)};
        if (NameReader::IsWord(code) || code == syStar) {
            const std::string name = reader.ReadName();
            const std::string last = info.SplitObjectName(name).Name;
            const bool isFunction = reader.Peek() == syOpen;
            if (!isFunction) column.Name = info.NormalizeName(last, false, true);
            if (!isFunction && last != name) column.Table = GetPlainName(name.substr(0, name.size() - last.size() - 1), info);
            code = reader.Next();
            const bool hasAs = code == kwAs;
            if (hasAs) code = reader.Next();
            if (hasAs ? NameReader::IsWord(code) : reader.IsName(code)) code = reader.Next();  // an alias
        }
        column.IsExpression |= code != lkEnd && code != syComma;
        for (int previous = 0; code != lkEnd && code != syComma; previous = code, code = reader.Next()) {
            if (code == syOpen) reader.SkipBrackets();
            if (code == syStar && previous == syDot) column = {"*", {}, true};  // (address).*
        }
        columns.push_back(std::move(column));
        if (code == syComma) code = reader.Next();
    }
    return columns;
}

// Sources

namespace {

bool HasSetOperator(std::string_view query, const SqlLexerConfig& config) {
    return TSQLParser(query, config).ToAnyLexem({kwUnion, kwExcept, kwIntersect}) != lkEnd;
}

// The first of the queries that stands in brackets: (SELECT ...) LIMIT 5. Nothing when none does.
std::string_view GetInnerQuery(std::string_view query, const SqlLexerConfig& config) {
    TSQLParser lexer(query, config);
    lexer.SkipComments = true;
    if (lexer.GetNext() != syOpen) return {};
    const auto start = static_cast<std::size_t>(lexer.CurrPos());
    int depth = 1;
    for (int code; depth > 0 && (code = lexer.GetNext()) != lkEnd;) depth += (code == syOpen) - (code == syClose);
    const auto end = static_cast<std::size_t>(depth == 0 ? lexer.LexemPos() : lexer.CurrPos());
    return query.substr(start, end - start);
}

struct Word {
    int Code;
    std::string Name;  // as the catalog has it; empty for what is not a word
};

std::vector<Word> ReadWords(std::string_view text, const TSQLInfo& info) {
    std::vector<Word> words;
    NameReader reader(text, info);
    for (int code; (code = reader.Next()) != lkEnd;) {
        words.push_back({code, NameReader::IsWord(code) ? reader.GetRawName() : std::string()});
    }
    words.push_back({lkEnd, {}});
    return words;
}

// The names that the WITH clauses of a text give to their queries: name [(columns)] AS [NOT] [MATERIALIZED] (SELECT.
std::set<std::string> FindQueryNames(const std::vector<Word>& words) {
    std::set<std::string> names;
    for (std::size_t i = 1; i < words.size(); ++i) {
        if (words[i].Code != kwAs) continue;
        std::size_t next = i + 1;
        while (words[next].Code == kwNot || words[next].Name == "materialized") ++next;
        if (words[next].Code != syOpen || (words[next + 1].Name.empty() && words[next + 1].Code != syOpen)) continue;
        std::size_t name = i - 1;
        while (name > 0 && words[name].Code == syClose) {
            while (name > 0 && words[name].Code != syOpen) --name;
            if (name > 0) --name;
        }
        names.insert(words[name].Name);
    }
    return names;
}

}  // namespace

TQuerySources::TQuerySources(std::string_view query, const TSQLInfo& info) {
    for (auto inner = query; !inner.empty(); inner = GetInnerQuery(query, info.Lexer())) {
        query = inner;
        HasSetOperators |= HasSetOperator(query, info.Lexer());
    }
    const auto with = GetWithClause(query, info.Lexer()), from = GetFromClause(query, info.Lexer());
    const int first = NameReader(query, info).Next();
    const bool isSelect = !from.empty() && (first == kwSelect || first == kwWith);
    if (isSelect) {
        Tables = ParseTablesInfo(query, info);
        Columns = ParseColumnsInfo(query, info);
    }
    // What stands in other clauses of a SELECT brings no values but those of expressions.
    const auto words = ReadWords(isSelect ? with + "\n" + from : std::string(query), info);
    for (std::size_t i = 0; i + 1 < words.size(); ++i) {
        const auto& [code, name] = words[i];
        MergesColumns |= name == "using" || name == "natural";
        HasOuterJoins |= code == kwLeft || code == kwRight || code == kwFull;
        if (!name.empty() && words[i + 1].Code != syDot) ++counts_[name];  // a name in front of a dot only points to a table
    }
    for (const auto& name : FindQueryNames(words)) repeatsQueries_ |= counts_[name] > 2;
    // U&"d\0061ta" may be any name.
    const bool hasEscapedNames = query.find("&\"") != query.npos;
    for (auto& [name, count] : counts_) count += hasEscapedNames;
    for (const auto& word : ReadWords(query, info)) {
        HasGroupingSets |= word.Name == "grouping" || word.Name == "rollup" || word.Name == "cube";
    }
}

bool IsSameName(std::string_view written, std::string_view known) {
    constexpr std::size_t maxLength = 63;
    const bool isCut = written.size() > maxLength && known.size() > maxLength - 4 && written.starts_with(known);
    return written == known || isCut;
}

bool TQuerySources::HasOneRecordOf(std::string_view table) const {
    int count = 0;
    for (const auto& [name, times] : counts_) count += IsSameName(name, table) ? times : 0;
    const auto isTable = [&](const auto& item) { return IsSameName(item.Name, table); };
    return count == 1 && (!repeatsQueries_ || std::ranges::any_of(Tables, isTable));
}
