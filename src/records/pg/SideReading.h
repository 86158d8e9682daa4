#pragma once

#include <memory>

#include "pg/session/Connection.h"

class TPgSQLCommand;

// Another session of a connection, on which a record set reads a query in blocks. Rows that come one after the other need a
// transaction, and the connection has none: with one of its own the first rows come at once, and the connection does other work
// meanwhile.
class TPgSideReading final : public PgSideReader {
public:
    // Nothing when the query might see something else on another session, or there is none to be had.
    static std::shared_ptr<TPgSideReading> Begin(TPgSQLCommand& command);
    ~TPgSideReading() override;

    TPgSQLConnection& GetConnection() const { return *session_; }
    // Once the query has begun. A view or a policy may read settings of the program's own, which the server does not list.
    bool SeesTheSame();
    bool IsOver() const { return use_.expired(); }  // it ends with the session of the connection
    bool MayBeAwaited(std::int32_t processId) override;
    void LeaveTables() override;
    void End() override { session_->Disconnect(); }

private:
    TPgSideReading(std::shared_ptr<TPgSQLConnection> session, std::weak_ptr<const void> use)
        : session_(std::move(session)), use_(std::move(use)) {}

    const std::shared_ptr<TPgSQLConnection> session_;
    const std::weak_ptr<const void> use_;  // of the first session
};
