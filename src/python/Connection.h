#pragma once

#include <atomic>
#include <memory>
#include <unordered_set>

#include "pg/session/Connection.h"
#include "python/Boundary.h"
#include "python/ConnectionPool.h"
#include "python/ConnectionString.h"
#include "python/EarlyRows.h"
#include "python/Interrupt.h"
#include "python/PyRef.h"
#include "runtime/OnFailure.h"

struct CursorObject;

// A connection as a Python program has it. Its members belong to the interpreter lock, the one below to its own mutex.
class TPythonPostgreSQLConnection {
public:
    explicit TPythonPostgreSQLConnection(const PythonSettings& settings);  // connects, or takes a session from the pool

    const int PoolId;
    bool Pooled = true;  // until no open session is found
    EarlyRows::Demand Demand;
    std::unordered_set<CursorObject*> Cursors;  // the open ones; each of them keeps this connection alive

    void Close();              // with its cursors; undoes what was not committed. For when nobody can reach it any more
    bool IsConnected() const;  // false when the session is lost, as far as that can be seen without waiting

    // Raises when it has been closed. A session that is lost, or belongs to the parent process, counts as closed once the program
    // has been told so: programs for other drivers find out by that.
    void CheckOpen();
    bool IsClosed() const { return isClosed_; }

    // Runs `work(connection)` or `work(connection, unlocked)` without the interpreter lock.
    template <class F> auto WithPgConnection(F&& work) {
        CheckOpen();
        Interruptible interruptible;
        const auto lock = interruptible.TakeConnection(*connection_);
        CheckOpen();  // another thread had it
        const OnFailure lose([this] { isClosed_ = connection_->GetSession()->Protocol.IsBroken(); });
        if (connection_->IsResetting()) connection_->Connect();
        if constexpr (std::is_invocable_v<F, TPgSQLConnection&, WithoutPython&>) {
            return work(*connection_, interruptible.Unlocked());
        } else {
            return work(*connection_);
        }
    }

    const std::shared_ptr<TPgSQLConnection>& PgConnection() const { return connection_; }

private:
    std::shared_ptr<TPgSQLConnection> connection_;
    std::atomic<bool> isClosed_ = false;
    SessionPool::Lease lease_;  // has connection_ until it is closed, with a pool or without; belongs to the mutex of that one
};

struct ConnectionObject {
    PyObject_HEAD PyObject* ConnectString;  // str
    PyObject* WeakReferences;
    std::shared_ptr<TPythonPostgreSQLConnection> Native;  // empty when closed
};
extern PyTypeObject ConnectionType;

// Raises "connection is closed".
std::shared_ptr<TPythonPostgreSQLConnection> GetOpenConnection(PyObject* connection);
