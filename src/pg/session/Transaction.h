#pragma once

#include <exception>
#include <memory>
#include <string>

#include "access/Transaction.h"

class PgRequest;
class TPgSQLConnection;
struct PgSession;
struct TransactionFate;

// The transaction of a PostgreSQL session. Whether one is open is always what the server said last: statements such as
// BEGIN or a failed COMMIT change it too. Of connections that share a session any one may end it, however it began.
class TPgSQLTransaction final : public TVkTransaction {
public:
    TPgSQLTransaction(TPgSQLConnection& connection, const std::shared_ptr<PgSession>& session)
        : connection_(connection), session_(session) {}

    // True also when BEGIN still waits, and when the session was lost before the end of its transaction.
    bool GetInTransaction() const override;

    // Whether a new session would lack something of the transaction: a statement that ran in it, or BEGIN itself.
    bool HasWork() const;

    void StartTransaction() override;
    // BEGIN travels with the next statement. Does nothing when a transaction is open.
    void StartWithNextRequest();
    // Lives while a statement runs, or several that count as one. With AutoCommit off it begins a transaction, unless one is
    // open. When it is left by an exception, it undoes that transaction. What the connection's error handlers run is committed at
    // once.
    class Statement {
    public:
        // isWork: it gets a transaction also with AutoCommit on, which the caller commits.
        explicit Statement(TPgSQLTransaction& transaction, bool isWork = false)
            : transaction_(transaction), begins_(transaction.Begin(isWork)) {}
        Statement(const Statement&) = delete;
        ~Statement() {
            if (begins_ && std::uncaught_exceptions() > before_) transaction_.StatementFailed();
        }
        bool HasBegun() const { return begins_; }

    private:
        TPgSQLTransaction& transaction_;
        const int before_ = std::uncaught_exceptions();
        const bool begins_;
    };
    // The same for work that is done by many calls, also with AutoCommit on: then whoever called it has to commit. True when it
    // has begun a transaction, which StatementFailed undoes.
    bool BeginWork() { return Begin(true); }
    void StatementFailed() noexcept;
    void StatementDone() { waitingBegin_.clear(); }  // also when the statement has ended the transaction that it began
    // Every statement's request takes along the BEGIN that waits, as its first message.
    void AddBegin(PgRequest& request);
    void SendBegin();  // for other requests: sends that BEGIN by itself

    void Commit() override;                      // raises when the server undid the transaction instead
    [[noreturn]] static void RaiseRolledBack();  // for a commit that became a rollback
    void Rollback() override;
    void Savepoint(std::string_view name) override;
    void ReleaseSavepoint(std::string_view name) override;
    void RollbackToSavepoint(std::string_view name) override;

    // Takes part in the transaction that is open already, and leaves its end to the others.
    void AssignConnect();
    void SessionClosed();

private:
    bool Begin(bool isWork);
    char ServerStatus() const;  // 'I' without a session
    std::string GetBeginSQL() const;
    void Run(std::string_view sql);
    void End(std::string_view sql);
    void RunForSavepoint(std::string_view command, std::string_view name);

    TPgSQLConnection& connection_;
    const std::shared_ptr<PgSession>& session_;  // of the connection
    std::string waitingBegin_;                   // stays set after it was sent, until the server is seen in a transaction
    std::shared_ptr<const TransactionFate> joined_;
};
