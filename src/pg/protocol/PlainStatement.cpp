#include "pg/protocol/PlainStatement.h"

#include <algorithm>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

using enum TransactionRole;

namespace {

template <class... Words> bool IsOneOf(std::string_view word, Words... words) { return (EqualsNoCase(word, words) || ...); }

TransactionRole RoleOf(std::string_view firstWord) {
    if (IsOneOf(firstWord, "BEGIN", "START")) return Begins;
    return IsOneOf(firstWord, "COMMIT", "END", "ROLLBACK", "ABORT", "PREPARE") ? Ends : None;
}

}  // namespace

PlainStatement::PlainStatement(std::string text, bool hasEscapes) : Text(std::move(text)) {
    TPgParser lexer(Text, hasEscapes);
    lexer.SkipComments = true;
    std::string_view lexem;
    bool isInCommand = false, isNo = false, isPrepare = false, isBegin = false;
    int depth = 0, body = 0;
    for (int code; (code = lexer.GetNext(lexem)) != lkEnd;) {
        depth += code == syOpen ? 1 : code == syClose ? -1 : 0;
        const bool isBody = std::exchange(isBegin, EqualsNoCase(lexem, "BEGIN")) && EqualsNoCase(lexem, "ATOMIC");
        if (isBody || body > 0) body += isBody || EqualsNoCase(lexem, "CASE") ? 1 : EqualsNoCase(lexem, "END") ? -1 : 0;
        // The actions of a rule stand in brackets, those of a function between BEGIN ATOMIC and END.
        if (code == sySemicolon && depth == 0 && body == 0) {
            isInCommand = false;
        } else if (!std::exchange(isInCommand, true)) {
            Commands.push_back({RoleOf(lexem), static_cast<std::size_t>(lexer.LexemPos())});
            isPrepare = EqualsNoCase(lexem, "PREPARE");
            CanBeCursor = IsOneOf(lexem, "(", "SELECT", "VALUES", "TABLE");
            CanBePrepared = CanBeCursor || IsOneOf(lexem, "WITH", "INSERT", "UPDATE", "DELETE");
        } else if (std::exchange(isPrepare, false) && !EqualsNoCase(lexem, "TRANSACTION")) {
            Commands.back().Role = None;
        } else if (auto& last = Commands.back(); last.Role == Ends) {  // ROLLBACK TO a savepoint, COMMIT AND CHAIN
            last.Chains = EqualsNoCase(lexem, "CHAIN") && !isNo;
            if (last.Chains || EqualsNoCase(lexem, "TO")) last.Role = GoesOn;
            isNo = EqualsNoCase(lexem, "NO");
        }
        if (code != lkSymbol || lexem != "$") continue;
        const auto start = static_cast<std::size_t>(lexer.LexemPos());
        const auto number = lexer.GetNext(lexem) == lkNumber ? TryParseDecimal<std::size_t>(lexem).value_or(0) : 0;
        if (number == 0) {
            lexer.Back();
            continue;
        }
        Markers.push_back({number, start, start + 1 + lexem.size()});
        ParamCount = std::max(ParamCount, number);
    }
}

std::string PlainStatement::WithValues(std::span<const std::string> literals) const {
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : Markers) {
        text.append(Text, copied, marker.Start - copied).append(literals[marker.Number - 1]);
        copied = marker.End;
    }
    return text.append(Text, copied);
}

std::string TextLiteral(std::string_view text, bool knowsEscapeStrings) {
    const auto literal = ValueToLiteral(std::string(text), false);
    return literal.substr(!knowsEscapeStrings && literal.starts_with('E'));
}

std::string BytesLiteral(std::span<const std::byte> bytes, bool knowsEscapeStrings) {
    std::string text;
    for (const char c : AsText(bytes)) {
        if (c >= ' ' && c <= '~' && c != '\\') {
            text += c;
            continue;
        }
        const auto digit = [&](int shift) { return static_cast<char>('0' + (static_cast<unsigned char>(c) >> shift & 7)); };
        text.append({'\\', digit(6), digit(3), digit(0)});
    }
    return TextLiteral(text, knowsEscapeStrings);
}

std::string_view GetTypeName(std::uint32_t typeOid) {
    constexpr std::pair<std::uint32_t, std::string_view> names[] = {
        {oidBool, "bool"},           {oidBytea, "bytea"},
        {oidInt2, "int2"},           {oidInt4, "int4"},
        {oidInt8, "int8"},           {oidFloat4, "float4"},
        {oidFloat8, "float8"},       {oidNumeric, "numeric"},
        {oidText, "text"},           {oidDate, "date"},
        {oidTime, "time"},           {oidTimeTZ, "timetz"},
        {oidTimeStamp, "timestamp"}, {oidTimeStampTZ, "timestamptz"},
        {oidInterval, "interval"},
    };
    for (const auto& [oid, name] : names) {
        if (oid == typeOid) return name;
    }
    return "unknown";
}
