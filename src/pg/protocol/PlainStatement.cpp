/*
 * Reads a statement once with the lexer and notes what protocols without parameters need to know:
 * the role of each command in the transaction, whether it can be prepared or be a cursor, and
 * where the $n markers stand. WithValues later cuts the text at these places, so Text must stay as
 * it was when the constructor ran.
 */
#include "pg/protocol/PlainStatement.h"

#include <algorithm>
#include <utility>

#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

using enum TransactionRole;

namespace {

template <class... Words> bool IsOneOf(std::string_view word, Words... words) { return (EqualsNoCase(word, words) || ...); }

// PREPARE counts as an end only for now: the constructor sets it back to None unless TRANSACTION
// follows.
TransactionRole RoleOf(std::string_view firstWord) {
    if (IsOneOf(firstWord, "BEGIN", "START")) return Begins;
    return IsOneOf(firstWord, "COMMIT", "END", "ROLLBACK", "ABORT", "PREPARE") ? Ends : None;
}

}  // namespace

PlainStatement::PlainStatement(std::string text, bool hasEscapes) : Text(std::move(text)) {
    TPgParser lexer(Text, hasEscapes);
    lexer.SkipComments = true;
    std::string_view lexem;
    bool isInCommand = false, isNo = false, isPrepare = false;
    int depth = 0;
    for (int code; (code = lexer.GetNext(lexem)) != lkEnd;) {
        depth += code == syOpen ? 1 : code == syClose ? -1 : 0;
        if (code == sySemicolon && depth == 0) {  // the actions of a rule stand in brackets
            isInCommand = false;
        } else if (!std::exchange(isInCommand, true)) {
            // Only the first lexem behind a semicolon starts a command, so empty ones, as in ";;",
            // leave no entry.
            Commands.push_back(RoleOf(lexem));
            isPrepare = EqualsNoCase(lexem, "PREPARE");
            CanBeCursor = IsOneOf(lexem, "(", "SELECT", "VALUES", "TABLE");
            CanBePrepared = CanBeCursor || IsOneOf(lexem, "WITH", "INSERT", "UPDATE", "DELETE");
        } else if (std::exchange(isPrepare, false) && !EqualsNoCase(lexem, "TRANSACTION")) {
            Commands.back() = None;
        } else if (auto& last = Commands.back(); last == Ends) {  // ROLLBACK TO a savepoint, COMMIT AND CHAIN
            // In COMMIT AND NO CHAIN the NO sets isNo just before CHAIN is seen, so the role stays
            // Ends.
            if ((EqualsNoCase(lexem, "CHAIN") && !isNo) || EqualsNoCase(lexem, "TO")) last = GoesOn;
            isNo = EqualsNoCase(lexem, "NO");
        }
        if (code != lkSymbol || lexem != "$") continue;
        const auto start = static_cast<std::size_t>(lexer.LexemPos());
        const auto number = lexer.GetNext(lexem) == lkNumber ? TryParseDecimal<std::size_t>(lexem).value_or(0) : 0;
        if (number == 0) {
            lexer.Back();
            continue;
        }
        // In "a=$12" the marker has number 12, start 2 and end 2 + 1 + 2 = 5.
        Markers.push_back({number, start, start + 1 + lexem.size()});
        ParamCount = std::max(ParamCount, number);
    }
}

// The literals must number at least ParamCount. Markers stand in the order of the text, so one
// pass is enough, and a number may come up more than once.
std::string PlainStatement::WithValues(std::span<const std::string> literals) const {
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : Markers) {
        text.append(Text, copied, marker.Start - copied).append(literals[marker.Number - 1]);
        copied = marker.End;
    }
    return text.append(Text, copied);
}
