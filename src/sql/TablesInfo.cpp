#include "sql/TablesInfo.h"

#include "sql/SqlClauses.h"
#include "runtime/Text.h"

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
    static bool IsWord(int code) { return code == lkIdent || code >= kwAll; }

    // The last lexeme may call a table something; a word such as WHERE or LEFT may not.
    bool IsAlias(int code) const {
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

}  // namespace

TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info) {
    const std::string from = GetFromClause(sql, info.Lexer());
    TVkTablesInfo tables;
    NameReader reader(from, info);
    bool isTableNext = true;
    for (int code; (code = reader.Next()) != lkEnd;) {
        if (code == syComma || code == kwJoin) isTableNext = true;
        if (code == syOpen) {
            const int first = reader.Peek();
            const bool isJoin = isTableNext && first != kwSelect && first != kwWith && first != kwValues;
            if (isJoin) continue;
            reader.SkipBrackets();
            isTableNext = false;
        }
        if (!isTableNext || !NameReader::IsWord(code) || code == kwJoin || code == kwOnly) continue;

        isTableNext = false;
        TVkTableInfo table{info.NormalizeName(reader.ReadName()), {}};
        if (reader.Peek() == syOpen) continue;  // a function
        if (reader.Peek() == syStar) reader.Next();
        if (reader.Peek() == kwAs) reader.Next();
        const int next = reader.Next();
        if (reader.IsAlias(next)) {
            table.TableAlias = info.NormalizeName(reader.Lexem());
        } else {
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
            if (!isFunction && last != name) column.Table = info.NormalizeName(name.substr(0, name.size() - last.size() - 1));
        }
        columns.push_back(std::move(column));
        for (; code != lkEnd && code != syComma; code = reader.Next()) {
            if (code == syOpen) reader.SkipBrackets();
        }
        if (code == syComma) code = reader.Next();
    }
    return columns;
}
