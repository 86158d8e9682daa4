#include "pg/protocol/LentSession.h"

#include "pg/protocol/PlainStatement.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

void LentSession::TellServer(std::int64_t number) {
    if (std::exchange(session_.Server, number) != number) session_.MeaningChanged();
}

void LentSession::SetSearchPath(const std::string& names, bool isKept) {
    searchPath_ = names;
    leftIn_ = nullptr;
    setIn_ = session_.WatchTransaction();
    if (setIn_) {
        undone_ = setIn_->Undone;
        pathIn_ = GetTransaction();
    }
    if (isKept) LeaveSearchPath();
}

void LentSession::LeaveSearchPath() {
    leftIn_ = session_.WatchTransaction();
    if (!leftIn_) searchPath_.clear();
}

bool LentSession::HasSearchPath() {
    if (setIn_ && setIn_->Undone != undone_) {
        setIn_ = leftIn_ = nullptr;
        pathIn_ = 0;
    }
    if (leftIn_ && !leftIn_->IsOpen && std::exchange(leftIn_, nullptr)->IsCommitted) searchPath_.clear();
    return !searchPath_.empty() && !leftIn_;
}

bool LentSession::WantsPath() { return HasSearchPath() && pathIn_ != GetTransaction() && session_.TransactionStatus() != 'E'; }

std::string LentSession::GetQuestion(bool needsServer) {
    std::string columns;
    hasAskedForServer_ = needsServer && AsksForServer && serverIn_ != GetTransaction();
    if (hasAskedForServer_) columns = "pg_catalog.pg_postmaster_start_time()";
    if (WantsPath()) {
        AddToList(columns, "pg_catalog.set_config('search_path', " + PgSQLInfo.QuoteStr(searchPath_) + ", true)", ", ");
    }
    return columns.empty() ? columns : "SELECT " + columns;
}

void LentSession::OnRows(RowBatch& rows) {
    std::span<const std::byte> row;
    WireReader value;
    if (!hasAskedForServer_ || !rows.Next(row)) return;
    WireReader reader(row);
    if (reader.ReadWord() == 0 || !reader.ReadValue(value)) RaiseUnexpectedResponse();
    TellServer(LoadBE<std::int64_t>(value.ReadBytes(sizeof(std::int64_t)).data()));
    serverIn_ = GetTransaction();
}

void LentSession::OnComplete(const CommandTag&) { pathIn_ = GetTransaction(); }

std::string LentSession::GetCommand(std::string_view text) {
    if (!HasSearchPath()) return {};
    const PlainStatement script(std::string(text),
                                EqualsNoCase(session_.GetParameterStatus("standard_conforming_strings"), "off"));
    const bool isAlone = script.Commands.size() <= 1;
    if (script.HasSeveralTransactions && !isAlone)
        throw Exception("Behind a pooler a text cannot go on after its COMMIT or ROLLBACK when the connection has a Schema");
    if (script.HasSeveralTransactions) pathIn_ = 0;  // COMMIT AND CHAIN
    // A COMMIT needs no path, and what follows a BEGIN gets it.
    const bool needsPath = !script.Commands.empty() && (!isAlone || script.Commands[0] == TransactionRole::None);
    return needsPath && WantsPath() ? "SET LOCAL search_path TO " + searchPath_ + ";" : "";
}

void LentSession::Explain(EPgError& error) {
    const bool wantsToBeAlone = error.ErrorCode == "25001" || error.ErrorCode == "2D000";  // VACUUM, or a procedure with a COMMIT
    if (!wantsToBeAlone || !HasSearchPath()) return;
    error.Hint =
        "Behind a pooler, the Schema of the connection makes a transaction of each statement. Connect without it for this one";
}
