#pragma once

#include <atomic>
#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "access/Transaction.h"
#include "data/convert/MapRules.h"
#include "net/Transport.h"
#include "runtime/Sync.h"

class TVkCommand;
class TVkLoader;
class TVkMetaData;
class TVkRecordSet;
struct TVkRecordObjects;

// The session was lost and is open again. With AllowRetry, what was asked of it may be repeated. It never says so of a part of a
// transaction: the other parts are lost.
class EFailOver : public Exception {
public:
    explicit EFailOver(bool allowRetry) : Exception(""), AllowRetry(allowRetry) {}
    bool AllowRetry;
};

// What the error handler of a connection wants. Every call starts with the defaults, but Retry stays on after the first attempt.
struct ErrorReaction {
    int Attempt = 0;          // how often reconnecting has failed
    bool Retry = false;       // connect again
    bool FailOver = false;    // then tell the caller so, by EFailOver
    bool AllowRetry = false;  // what EFailOver::AllowRetry says, unless a transaction was open
};

// A connection to a database server. The provider, a subclass for one kind of server, has the settings and opens the session.
//
// One thread uses a connection at a time; threads that share it hold Mutex meanwhile. Only CancelQuery needs no mutex.
class TVkConnection {
public:
    virtual ~TVkConnection() = default;
    TVkConnection(const TVkConnection&) = delete;
    TVkConnection& operator=(const TVkConnection&) = delete;

    std::recursive_timed_mutex Mutex;

    // The session was opened before a fork: it belongs to the parent process, whose threads may have held the mutex. Here it
    // can only be dropped, and every request on it fails.
    bool IsInherited() const { return forkMark_.Inherited(); }

    TransportHandlers Handlers;  // a connection that needs a missing one fails
    TVkMapRules MapRules;        // how columns are read

    // Off: a statement outside a transaction begins one. Any thread may change it; it counts from the next statement on.
    std::atomic<bool> AutoCommit = true;

    virtual void Connect() = 0;     // does nothing when connected
    virtual void Disconnect() = 0;  // any number of times; an open transaction is undone
    virtual bool GetConnected() const = 0;
    virtual void Ping() = 0;                   // raises when the session is lost
    virtual bool CheckIsValid() noexcept = 0;  // whether Ping succeeds
    virtual void CancelQuery() = 0;            // from any thread: ends the statement under way, if there is one

    virtual TVkTransaction& GetInternalTransaction() = 0;
    virtual const TVkTransaction& GetInternalTransaction() const = 0;

    virtual std::string GetServerVersion() = 0;
    virtual std::string GetServerVersionFull() = 0;
    virtual std::string GetClientVersion() const = 0;

    std::chrono::steady_clock::time_point GetConnectTime() const { return connectTime_; }

    // For programs that work with any provider. The connection must outlive these objects.
    virtual std::unique_ptr<TVkCommand> NewCommand() = 0;
    void ExecSQL(std::string_view sql);  // drops what it returns

    // The same for programs that are linked with the record sets, which define these.
    std::unique_ptr<TVkRecordSet> NewRecordSet();
    std::unique_ptr<TVkLoader> NewLoader();
    std::unique_ptr<TVkMetaData> NewMetaData();
    std::unique_ptr<TVkRecordSet> OpenSQL(std::string_view sql);  // the rows of a query, or nullptr when there are none

    // Called with every failure of the session. Without a handler nothing is retried.
    std::function<void(const std::exception& failure, ErrorReaction& reaction)> OnError;
    std::function<void()> OnReconnected;
    std::function<void()> OnConnectionLost;  // OnError gave up reconnecting

    // Reconnects if OnError wants that. Returns for the caller to raise the failure, or raises EFailOver.
    void DoError(const std::exception& failure) { DoError(failure, !GetInternalTransaction().GetInTransaction()); }
    void DoError(const std::exception& failure, bool canRepeat);  // canRepeat: no transaction was open when the failed work began
    bool IsHandlingError() const { return inProcessError_; }      // one of the three above is running

protected:
    TVkConnection(const TDBTypeInfos& types, const TVkRecordObjects* objects) : MapRules(types), objects_(objects) {}

    void SessionOpened();  // for the provider's Connect

private:
    bool Reconnect(bool first);
    void TellConnectionLost();

    const TVkRecordObjects* const objects_;  // nullptr where nobody needs them
    std::chrono::steady_clock::time_point connectTime_;
    ForkMark forkMark_;
    bool inProcessError_ = false;
};
