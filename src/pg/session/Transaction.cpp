/*
 * Turns the calls of a transaction object into SQL and keeps its state in step with the server's.
 * A statement's BEGIN is first only noted in waitingBegin_; AddBegin puts it in front of the next
 * request, or SendBegin runs it alone. Whether a transaction is open follows from that note and
 * the server's status: 'I' for none, 'E' for a failed one. Commit and Rollback meet in End, which
 * sends nothing for a BEGIN that never left.
 */
#include "pg/session/Transaction.h"

#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

std::string_view GetLevelName(TVkIsolationLevel level) {
    switch (level) {
        case TVkIsolationLevel::ilReadCommitted:
            return "READ COMMITTED";
        case TVkIsolationLevel::ilReadUnCommitted:
            return "READ UNCOMMITTED";
        case TVkIsolationLevel::ilRepeatableRead:
            return "REPEATABLE READ";
        case TVkIsolationLevel::ilIsolated:
        case TVkIsolationLevel::ilSnapshot:
            return "SERIALIZABLE";
        default:
            throw Exception("Unsupported transaction isolation level");
    }
}

// Names in quotes and plain ones stay as they are, so that the same name may also be used in SQL texts.
std::string GetSavepointName(std::string_view name) {
    // Tested in lower case, as the server folds plain names: Foo stays Foo and means foo, while a
    // name with a space gets quotes.
    const bool plain = PgSQLInfo.IsQuoted(name) || !PgSQLInfo.QuotesNeeded(LowerAscii(name));
    return plain ? std::string(name) : PgSQLInfo.Quote(name);
}

}  // namespace

char TPgSQLTransaction::ServerStatus() const { return connection_.GetConnected() ? session_->Protocol.TransactionStatus() : 'I'; }

bool TPgSQLTransaction::GetInTransaction() const { return !waitingBegin_.empty() || ServerStatus() != 'I'; }

bool TPgSQLTransaction::HasWork() const {
    // With AutoCommit off the next statement begins anew, so a BEGIN that only waits is no loss.
    const bool beginsAgain = !connection_.AutoCommit && !session_->Protocol.IsBroken();
    return ServerStatus() != 'I' || (!waitingBegin_.empty() && !beginsAgain);
}

std::string TPgSQLTransaction::GetBeginSQL() const {
    std::string sql("BEGIN");
    if (IsolationLevel) sql.append(" ISOLATION LEVEL ").append(GetLevelName(*IsolationLevel));
    if (ReadOnly) sql += " READ ONLY";
    // PostgreSQL heeds DEFERRABLE only where a transaction is both SERIALIZABLE and READ ONLY.
    // ilSnapshot gets that level, too, but without it.
    if (ReadOnly && IsolationLevel == TVkIsolationLevel::ilIsolated) sql += " DEFERRABLE";
    return sql;
}

void TPgSQLTransaction::StartTransaction() {
    if (!connection_.GetConnected()) throw Exception("One of the connections in the transaction is not active");
    CheckInactive();
    connection_.TellErrors([this] { Run(GetBeginSQL()); });
}

void TPgSQLTransaction::StartWithNextRequest() {
    if (!GetInTransaction()) waitingBegin_ = GetBeginSQL();
}

bool TPgSQLTransaction::Begin(bool isWork) {
    const bool isOwn = isWork && connection_.AutoCommit;  // the settings of this object are for the program's own transactions
    // With AutoCommit on only work begins a transaction; with it off a plain statement does, too,
    // except on the console and in error handlers.
    const bool isWanted = isOwn || !(connection_.AutoCommit || connection_.IsConsole() || connection_.IsHandlingError());
    // False also when one is open already, so that a Statement inside another's transaction does
    // not undo it.
    if (!isWanted || GetInTransaction()) return false;
    waitingBegin_ = isOwn ? "BEGIN" : GetBeginSQL();
    return true;
}

void TPgSQLTransaction::StatementFailed() noexcept {
    // With the session the transaction is lost, too, and a commit must say so.
    if (session_->Protocol.IsBroken()) return;
    try {
        if (session_->Protocol.IsCatchingUp()) {
            waitingBegin_.clear();
            session_->Protocol.UndoLater();
        } else if (GetInTransaction()) {
            End("ROLLBACK");
        }
    } catch (const std::exception&) {
        // The session is lost, and the transaction with it.
    }
}

void TPgSQLTransaction::AddBegin(PgRequest& request) {
    // Adding BEGIN does not clear it. Only when the server's status has left 'I' has it arrived,
    // and the next request goes without.
    if (ServerStatus() != 'I') waitingBegin_.clear();
    if (!waitingBegin_.empty()) request.Prelude(waitingBegin_);
}

void TPgSQLTransaction::SendBegin() {
    if (ServerStatus() == 'I' && !waitingBegin_.empty()) Run(waitingBegin_);
    waitingBegin_.clear();
}

void TPgSQLTransaction::AssignConnect() { joined_ = session_->Protocol.WatchTransaction(); }

void TPgSQLTransaction::SessionClosed() {
    waitingBegin_.clear();
    joined_ = nullptr;
}

void TPgSQLTransaction::Run(std::string_view sql) { QueryText(connection_.GetProtocol(), sql); }

void TPgSQLTransaction::End(std::string_view sql) {
    CheckActive();
    if (joined_ && joined_->IsOpen) return;
    // With only a BEGIN noted there is nothing to end on the server. On a broken session the
    // command is tried all the same, so that the loss comes to light.
    const bool begun = ServerStatus() != 'I' || connection_.GetProtocol().IsBroken();
    waitingBegin_.clear();
    if (begun) Run(sql);
}

void TPgSQLTransaction::Commit() {
    connection_.TellErrors([this] {
        // Read first, for after COMMIT the status is 'I' whatever became of the transaction.
        const bool failed = ServerStatus() == 'E';
        End("COMMIT");
        // The server takes it for a ROLLBACK, without an error.
        if (failed) RaiseRolledBack();
    });
}

void TPgSQLTransaction::RaiseRolledBack() {
    throw EPgError(TPgSeverity::sError, "25P02", "The transaction was rolled back, because one of its statements had failed");
}

void TPgSQLTransaction::Rollback() {
    connection_.TellErrors([this] { End("ROLLBACK"); });
}

void TPgSQLTransaction::RunForSavepoint(std::string_view command, std::string_view name) {
    CheckActive();
    connection_.TellErrors([&] {
        // The server refuses savepoints outside a transaction block, so a BEGIN that waits has to
        // go first.
        SendBegin();
        Run(std::string(command) + GetSavepointName(name));
    });
}

void TPgSQLTransaction::Savepoint(std::string_view name) { RunForSavepoint("SAVEPOINT ", name); }

void TPgSQLTransaction::ReleaseSavepoint(std::string_view name) { RunForSavepoint("RELEASE SAVEPOINT ", name); }

void TPgSQLTransaction::RollbackToSavepoint(std::string_view name) { RunForSavepoint("ROLLBACK TO SAVEPOINT ", name); }
