/*
 * Keeps the search path and the server's number right while each transaction may run in another
 * session. Requests send what GetQuestion returns, and OnRows and OnComplete take the answer;
 * texts of the simple protocol pass through AddSearchPath, and IsOwnCommand and FindPosition then
 * hide what it has inserted. Both ways note the number of the transaction that was told, so that
 * it is not told twice.
 */
#include "pg/protocol/LentSession.h"

#include <algorithm>

#include "pg/protocol/PlainStatement.h"
#include "runtime/Text.h"
#include "sql/ParsedSql.h"
#include "sql/PgDialect.h"

void LentSession::TellServer(std::int64_t number) {
    if (std::exchange(protocol_.Server, number) != number) protocol_.MeaningChanged();
}

void LentSession::SetSearchPath(const std::string& names, bool isKept) {
    searchPath_ = names;
    leftIn_ = nullptr;
    setIn_ = protocol_.WatchTransaction();
    if (setIn_) {
        // A later difference from this count shows that a part of the transaction was rolled back,
        // and the path perhaps with it.
        undone_ = setIn_->Undone;
        pathIn_ = GetTransaction();
    }
    if (isKept) LeaveSearchPath();
}

void LentSession::LeaveSearchPath() {
    leftIn_ = protocol_.WatchTransaction();
    if (!leftIn_) searchPath_.clear();
}

bool LentSession::HasSearchPath() {
    // The setting may be undone on the server, so the open transaction has to be told again, and a
    // path of the program's own no longer counts.
    if (setIn_ && setIn_->Undone != undone_) {
        setIn_ = leftIn_ = nullptr;
        pathIn_ = 0;
    }
    // Decided only once the transaction is over: a commit drops the path, a rollback brings it
    // back into use. Until then the path is held back.
    if (leftIn_ && !leftIn_->IsOpen && std::exchange(leftIn_, nullptr)->IsCommitted) searchPath_.clear();
    return !searchPath_.empty() && !leftIn_;
}

// A failed transaction ('E') accepts nothing but its end, so a question would only fail.
bool LentSession::WantsPath() { return HasSearchPath() && pathIn_ != GetTransaction() && protocol_.TransactionStatus() != 'E'; }

std::string LentSession::GetQuestion(bool needsServer) {
    std::string columns;
    hasAskedForServer_ = needsServer && AsksForServer && serverIn_ != GetTransaction();
    // This column has to stay the first, because OnRows reads only that one.
    if (hasAskedForServer_) columns = "pg_catalog.pg_postmaster_start_time()";
    if (WantsPath()) {
        const std::string isLocal = protocol_.RunsAlone ? "false" : "true";
        AddToList(columns, "pg_catalog.set_config('search_path', " + PgSQLInfo.QuoteStr(searchPath_) + ", " + isLocal + ")",
                  ", ");
    }
    return columns.empty() ? columns : "SELECT " + columns;
}

void LentSession::OnRows(RowBatch& rows) {
    std::span<const std::byte> row;
    WireReader value;
    if (!hasAskedForServer_ || !rows.Next(row)) return;
    WireReader reader(row);
    if (reader.ReadWord() == 0 || !reader.ReadValue(value)) RaiseUnexpectedResponse();
    TellServer(value.Read<std::int64_t>());
    serverIn_ = GetTransaction();
}

void LentSession::OnComplete(const CommandTag&) { pathIn_ = GetTransaction(); }

// With the path north, "BEGIN; SELECT 1; COMMIT" becomes "BEGIN; SET LOCAL search_path TO
// north;SELECT 1; COMMIT".
std::string LentSession::AddSearchPath(std::string_view text) {
    own_.clear();
    done_ = 0;
    if (!HasSearchPath()) return std::string(text);
    const bool hasEscapes = EqualsNoCase(protocol_.GetParameterStatus("standard_conforming_strings"), "off");
    const PlainStatement script(std::string(text), hasEscapes);
    const auto path = "SET LOCAL search_path TO " + searchPath_ + ";";
    std::string result;
    std::size_t copied = 0, seen = 0;
    bool isWanted = WantsPath(), hasOther = false;
    for (const auto& command : script.Commands) {
        if (isWanted && command.Role == TransactionRole::None) {
            result.append(text, copied, command.Start - copied);
            copied = command.Start;
            // The number counts the insertions before it, too, and the start is measured before
            // the path is appended.
            own_.push_back({static_cast<std::size_t>(&command - script.Commands.data()) + own_.size(), CountCharacters(result),
                            CountCharacters(path)});
            result += path;
            isWanted = false;
        }
        if (command.Role != TransactionRole::Ends && !command.Chains) continue;
        // What the program has set by then stays.
        hasOther |= ParseSql(text.substr(seen, command.Start - seen), true, SqlMarkers::None, hasEscapes).SetsSearchPath;
        isWanted = !hasOther;
        seen = command.Start;
    }
    return result.append(text, copied);
}

// Has to be called once for each finished command, in order, since done_ counts them.
bool LentSession::IsOwnCommand(const CommandTag& tag) {
    const bool isOwn = std::ranges::find(own_, done_++, &OwnCommand::Number) != own_.end();
    if (isOwn) pathIn_ = GetTransaction();
    if (tag.CommandName == "COMMIT" || tag.CommandName == "ROLLBACK") pathIn_ = 0;  // and another one may begin in the same text
    return isOwn;
}

// In the example above the SET starts after 7 characters and has 31, so position 39 becomes 8. A
// position inside the SET itself becomes 0.
std::int32_t LentSession::FindPosition(std::int32_t position) const {
    std::size_t before = 0;
    for (const auto& own : own_) before += own.Start < static_cast<std::size_t>(position) ? own.Size : 0;
    return std::max(0, position - static_cast<std::int32_t>(before));
}

bool LentSession::MustRunAlone(const EPgError& error) {
    const bool isRefused = error.ErrorCode == "25001" || error.ErrorCode == "2D000";
    return isRefused && !protocol_.RunsAlone && HasSearchPath() && protocol_.TransactionStatus() == 'I';
}
