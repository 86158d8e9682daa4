#pragma once

#include <chrono>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "access/PropertyIds.h"
#include "access/Transaction.h"
#include "data/convert/MapRules.h"
#include "data/MemData.h"
#include "net/ConnectionOptions.h"
#include "net/Transport.h"
#include "runtime/Sync.h"

enum class TTimeKind : std::uint8_t { tkLocal, tkUTC };

// The session was lost and is open again: what was asked of it may be repeated.
class EFailOver : public Exception {
public:
    explicit EFailOver(bool allowRetry) : Exception(""), AllowRetry(allowRetry) {}
    bool AllowRetry;
};

// What the error handler of a connection wants. Every call starts with the defaults, but Retry stays on after the first attempt.
struct ErrorReaction {
    int Attempt = 0;          // how often reconnecting has failed
    bool Retry = false;       // connect again
    bool FailOver = false;    // and tell the caller so, by EFailOver
    bool AllowRetry = false;  // its AllowRetry
};

// A connection to a database server, with its settings. The provider opens and closes the session.
//
// One thread uses it at a time; those that share it hold its mutex meanwhile. Only CancelQuery needs no mutex.
class TVkConnection {
public:
    virtual ~TVkConnection() = default;
    TVkConnection(const TVkConnection&) = delete;
    TVkConnection& operator=(const TVkConnection&) = delete;

    std::recursive_mutex Mutex;

    // The session was opened before a fork: it belongs to the parent process, whose threads may have held the mutex. Here it
    // can only be dropped, and every request on it fails.
    bool IsInherited() const { return forkMark_.Inherited(); }

    // They count from the next Connect on.
    std::string Server;
    int Port = 0;  // 0: the usual one
    std::string Username;
    std::string Password;
    std::string Database;
    int ConnectionTimeout = 0;  // seconds; 0 waits without limit
    TIPVersion IPVersion = TIPVersion::ivIPv4;
    THttpOptions HttpOptions;
    TProxyOptions ProxyOptions;
    TSSLOptions SSLOptions;
    TSSHOptions SSHOptions;
    TransportHandlers Handlers;  // one that is missing makes a connection that needs it fail

    // How values are read and shown.
    bool UuidWithBraces = true;
    TTimeKind TimeKind = TTimeKind::tkLocal;
    bool LineBreakConversion = false;
    TSortType DefaultSortType = TSortType::stCaseSensitive;
    TVkMapRules MapRules;

    bool AutoCommit = true;
    bool MultipleConnections = true;  // the driver's own work may open a second connection

    // The settings by number, for connection strings. An unknown number raises an internal error.
    virtual void SetProp(Prop id, const Variant& value);
    virtual Variant GetProp(Prop id) const;

    virtual void Connect() = 0;     // nothing when connected
    virtual void Disconnect() = 0;  // any number of times; an open transaction is undone
    virtual bool GetConnected() const = 0;
    virtual void Ping() = 0;                   // raises when the session is lost
    virtual bool CheckIsValid() noexcept = 0;  // the same as an answer
    virtual void CancelQuery() = 0;            // from any thread: ends the statement under way, if there is one

    virtual TVkTransaction& GetInternalTransaction() = 0;
    virtual const TVkTransaction& GetInternalTransaction() const = 0;

    virtual std::string GetServerVersion() = 0;
    virtual std::string GetServerVersionFull() = 0;

    std::chrono::steady_clock::time_point GetConnectTime() const { return connectTime_; }

    // Called with every failure of the session. Without a handler nothing is retried.
    std::function<void(const std::exception& failure, ErrorReaction& reaction)> OnError;
    std::function<void()> OnReconnected;
    std::function<void()> OnConnectionLost;  // the handler gave up

    // Lets the handler reconnect, and returns for the caller to raise the failure; or raises EFailOver.
    void DoError(const std::exception& failure);

protected:
    explicit TVkConnection(const TDBTypeInfos& types) : MapRules(types) {}

    void Assign(const TVkConnection& source);  // its settings, but not its rules, AutoCommit and DefaultSortType
    void SessionOpened();                      // for the provider's Connect

private:
    bool Reconnect(bool first);
    void TellConnectionLost();

    std::chrono::steady_clock::time_point connectTime_;
    ForkMark forkMark_;
    bool inProcessError_ = false;
};
