#include "records/sql/TablesInfo.h"

#include <algorithm>
#include <set>
#include <utility>

#include "records/sql/SqlClauses.h"
#include "runtime/Text.h"
#include "sql/SqlLexems.h"

std::string GetPlainName(std::string_view name, const TSQLInfo& info) {
    return info.NormalizeName(info.NormalizeName(name), true, true);
}

namespace {

std::string GetRawName(const SqlLexem& word, const TSQLInfo& info) { return info.NormalizeName(word.Text, false, true); }

// Whether a lexeme may name something; a word such as WHERE or LEFT may not.
bool IsName(const SqlLexem& lexem, const TSQLInfo& info) {
    const std::string word = LowerAscii(lexem.Text);
    const bool isReserved = info.QuotesNeeded(word) && !info.QuotesNeeded("x" + word);
    return lexem.IsWord() && !isReserved;
}

// A qualified name, whose end may be a star. Goes on behind it.
std::string ReadName(const SqlLexem*& lexem) {
    std::string name(lexem->Text);
    while ((lexem = lexem->Behind)->Code == syDot) {
        lexem = lexem->Behind;
        name.append(".").append(lexem->Text);
    }
    return name;
}

// The names that WITH clauses give to their queries: name [(columns)] AS [NOT] [MATERIALIZED] (SELECT.
std::set<std::string> FindQueryNames(const SqlLexems& lexems, const TSQLInfo& info, bool onlyOutside) {
    std::set<std::string> names;
    for (const auto& lexem : lexems) {
        const auto& query = lexem.Behind->Is("MATERIALIZED") ? *lexem.Behind->Behind : *lexem.Behind;
        const bool isQuery =
            lexem.Code == kwAs && query.Code == syOpen && (query.Behind->IsWord() || query.Behind->Code == syOpen);
        if (!isQuery || (onlyOutside && lexem.Bracket->Code != lkEnd)) continue;
        names.insert(GetRawName(lexem.Before->Code == syClose ? *lexem.Before->Bracket->Before : *lexem.Before, info));
    }
    return names;
}

}  // namespace

bool TVkTableInfo::IsCalled(std::string_view name) const {
    if (!TableAlias.empty()) return name == TableAlias;
    const auto endsWith = [](std::string_view full, std::string_view end) { return full.ends_with("." + std::string(end)); };
    return !TableName.empty() && (name == TableName || endsWith(TableName, name) || endsWith(name, TableName));
}

TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string with = GetWithClause(sql, info.Lexer()), from = GetFromClause(sql, info.Lexer());
    const auto queries = FindQueryNames(SqlLexems(with, false, info.Lexer()), info, true);
    const SqlLexems lexems(from, false, info.Lexer());
    TVkTablesInfo tables;
    for (const auto* next = &*lexems.begin(); next->Code != lkEnd; next = next->Behind) {
        TVkTableInfo table;
        const auto isQuery = [&] { return next->Behind->Is(kwSelect, kwWith, kwValues, "TABLE"); };
        for (; next->Is(kwOnly, "LATERAL") || (next->Code == syOpen && !isQuery()); next = next->Behind) {  // or a join
            table.IsOnly |= next->Code == kwOnly;
        }
        if (next->IsWord()) {
            table.TableName = GetPlainName(ReadName(next), info);
            const auto parts = info.SplitObjectName(table.TableName);
            table.Schema = info.UnQuote(parts.Schema);
            table.Name = info.UnQuote(parts.Name);
            const bool isQueryName = parts.Schema.empty() && queries.contains(table.Name);
            if (next->Code == syOpen || isQueryName) table = {.TableAlias = parts.Name};  // unless it gets another one
        }
        if (next->Is(syOpen, "*")) next = next->End->Behind;
        if (next->Code == kwAs) next = next->Behind;
        if (IsName(*next, info)) {
            table.TableAlias = GetPlainName(next->Text, info);
            table.RenamesColumns = next->Behind->Code == syOpen;
        }
        tables.push_back(std::move(table));
        while (!next->Is(syComma, kwJoin, lkEnd)) next = next->End->Behind;
        if (next->Code == lkEnd) break;
    }
    return tables;
}

TVkColumnsInfo ParseColumnsInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string list = "SELECT " + GetSelectClause(sql, info.Lexer());
    const SqlLexems lexems(list, false, info.Lexer());
    const auto* next = lexems.begin()->Behind;
    if (next->Is(kwAll, kwDistinct)) next = next->Behind;
    if (next->Code == kwOn) next = next->Behind->End->Behind;
    TVkColumnsInfo columns;
    while (next->Code != lkEnd) {
        TVkColumnInfo column{.IsExpression = next->IsNegated || !(next->Is("*") || IsName(*next, info))};
        if (next->IsWord() || next->Is("*")) {
            const std::string name = ReadName(next);
            const std::string last = info.SplitObjectName(name).Name;
            const bool isFunction = next->Code == syOpen;
            if (!isFunction) column.Name = info.NormalizeName(last, false, true);
            if (!isFunction && last != name) column.Table = GetPlainName(name.substr(0, name.size() - last.size() - 1), info);
            if (next->Code == kwAs) next = next->Behind;
            if (next->IsWord() && !next->Is("ISNULL", "NOTNULL")) next = next->Behind;  // an alias
        }
        column.IsExpression |= !next->Is(lkEnd, syComma);
        for (; !next->Is(lkEnd, syComma); next = next->End->Behind) {
            if (next->Is("*") && next->Before->Code == syDot) column = {"*", {}, true};  // (address).*
        }
        columns.push_back(std::move(column));
        if (next->Code == syComma) next = next->Behind;
    }
    return columns;
}

TQuerySources::TQuerySources(std::string_view query, const TSQLInfo& info) {
    const auto& dialect = info.Lexer();
    bool isSelect = false;
    for (auto inner = query; !inner.empty();) {  // (SELECT ...) LIMIT 5
        query = inner;
        const SqlLexems lexems(query, false, dialect);
        for (const auto& lexem : lexems) {
            HasSetOperators |= lexem.Bracket->Code == lkEnd && lexem.Is(kwUnion, kwExcept, kwIntersect);
            HasGroupingSets |= lexem.Clause->Is(kwGroup) && lexem.Is("SETS", "ROLLUP", "CUBE") && lexem.Behind->Code == syOpen;
        }
        const auto& first = *lexems.begin();
        isSelect = first.Is(kwSelect, kwWith);
        inner = first.Code == syOpen ? query.substr(first.TextEnd(), first.End->Start - first.TextEnd()) : "";
    }
    const auto with = GetWithClause(query, dialect), from = GetFromClause(query, dialect);
    isSelect &= !from.empty();
    if (isSelect) {
        Tables = ParseTablesInfo(query, info);
        Columns = ParseColumnsInfo(query, info);
    }
    // What stands in other clauses of a SELECT brings no values but those of expressions.
    const std::string sources = isSelect ? with + "\n" + from : std::string(query);
    const SqlLexems lexems(sources, false, dialect);
    for (const auto& lexem : lexems) {
        MergesColumns |= lexem.Is(kwUsing, kwNatural);
        HasOuterJoins |= lexem.Is(kwLeft, kwRight, kwFull);
        const bool isPrefix = lexem.Behind->Code == syDot;  // which only points to a table
        if (lexem.IsWord() && !isPrefix) ++counts_[GetRawName(lexem, info)];
    }
    for (const auto& name : FindQueryNames(lexems, info, false)) repeatsQueries_ |= counts_[name] > 2;
    // U&"d\0061ta" may be any name.
    const bool hasEscapedNames = query.find("&\"") != query.npos;
    for (auto& [name, count] : counts_) count += hasEscapedNames;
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
