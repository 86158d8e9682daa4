#pragma once

#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "pg/protocol/Login.h"
#include "pg/protocol/MessageStream.h"
#include "pg/values/PgError.h"
#include "runtime/Sync.h"

class PgRequest;

// What the server says when a command is done: "INSERT 0 5", "CREATE TABLE".
struct CommandTag {
    std::string CommandName;
    std::int64_t LastInsertOID = 0;
    std::optional<std::int64_t> RowsAffected;  // nothing for commands that count no rows
};
CommandTag ParseCommandTag(std::string_view tag);

// What becomes of a transaction, for whoever counts on what it has done.
struct TransactionFate {
    bool IsOpen = true;
    bool IsCommitted = false;
    int Undone = 0;  // so often a part of it was
};

// Where a session stands: what the session object and the requests on it have in common.
class ProtocolState {
public:
    ProtocolState(const ProtocolState&) = delete;
    ProtocolState& operator=(const ProtocolState&) = delete;

    bool IsBroken() const { return broken_; }
    char TransactionStatus();  // 'I' idle, 'T' in a transaction, 'E' in a failed one
    // Of the open transaction; nullptr without one. It is kept up to date, also when a statement ends the transaction.
    std::shared_ptr<const TransactionFate> WatchTransaction();
    // What the server reported last; names without case. Empty when it never did.
    std::string_view GetParameterStatus(std::string_view name) const { return net_.Parameters.Get(name); }
    void SetParameterStatus(const std::string& name, const std::string& value);  // of one that it does not report
    // The session's text encoding follows the server's client_encoding by itself.
    const Encoding& TextEncoding() const { return net_.Parameters.TextEncoding(); }
    std::string Decode(std::string_view text) const { return net_.Parameters.Decode(text); }

    // Without a listener notices are dropped. Those of a request come all at once, before its error is raised; with
    // ImmediateNotices each as it arrives. What is called in the middle of an answer finds this session busy. What it raises
    // fails the request, whose answer is read to its end first.
    std::function<void(const TPgErrors&)> OnNotice;
    bool ImmediateNotices = false;
    std::function<void(const std::string& channel, std::int32_t processId, const std::string& payload)> OnNotification;
    std::function<void(const std::string& name, const std::string& value)> OnParameterStatus;

    // Statements and portals that are no longer needed. Closing them travels with the next request.
    void CloseStatementLater(const std::string& name) { CloseLater('S' + name); }
    // A portal may keep a snapshot, pages and files from others, so its message waits for nothing but a session that is busy.
    // Only the answer is read by the next request.
    void ClosePortalLater(const std::string& name);

    bool IsRedshift = false;      // such a server knows no Close messages
    bool TakesOnlyTexts = false;  // as values of parameters, but for those of a bytea

    // That have ended, and parts that were undone: the server holds their locks no more. Most transactions have one statement.
    std::uint64_t CountTransactions() const { return transactions_; }

    // How often this session has changed the meaning of texts: by something created or dropped, by a search path or another
    // setting, or by undoing that.
    std::uint64_t CountChanges() const { return changes_; }
    void MeaningChanged() {
        ++changes_;
        hasOpenChanges_ = true;
    }

    const CancelWatch* Watch = nullptr;  // of the statement that runs
    bool IsCancelled() const { return Watch && Watch->IsCancelled(); }

    // The rest is for requests. One of them at a time has the session.

    TPgSQLNet& Stream() { return net_; }
    void CheckUsable();  // raises when the session is lost or busy
    bool IsBusy() const { return user_ != nullptr; }
    void Take(const PgRequest& request);
    void Release(const PgRequest& request);  // unless somebody else has it; and tells the notices that have come
    bool IsTakenBy(const PgRequest& request) const { return user_ == &request; }  // not when it was closed meanwhile

    // Leaves the session to others while the answers to this request are on their way. Whoever is next has them read first.
    void LeaveStarted(PgRequest& request);
    void LeaveStarted(std::unique_ptr<PgRequest> request);  // with nobody left who wants to know
    bool IsCatchingUp() const { return leftBehind_ != nullptr; }
    void UndoLater();                            // what the request that was left behind has begun: a transaction
    bool TakeStarted(const PgRequest& request);  // back, when it was left and nobody has come
    void SettleStarted();

    void SetTransactionStatus(char status);
    void CommandDone(const CommandTag& tag, bool keepsMeaning);
    // 'S' or 'P', then the name, of what waits to be closed.
    const std::deque<std::string>& GetCloses() const { return closeLater_; }
    void CloseDone();                                               // the first of them
    int TakeSentCloses() { return std::exchange(sentCloses_, 0); }  // each has a Sync of its own
    // The server is about to close all there are, for the next user of the session.
    void StartAnew();
    // Expires then, and when the session is closed: whoever holds something that was opened in it must not come back to it.
    std::weak_ptr<const void> GetUse() const { return use_; }

    bool HandleUnasked(const ServerMessage& message);  // notices, notifications, parameters: they come at any time
    std::exception_ptr TakeListenerFailure() { return std::exchange(listenerFailure_, nullptr); }
    // Of a failure that ends the session: a server that has to stop at once gives its reason in a warning, and hangs up.
    std::exception_ptr WhyLost(std::exception_ptr failure) const;
    void Break() noexcept;  // the session is lost: close the connection and refuse everything from now on
    // For whoever finds out behind a request that its answer made no sense.
    [[noreturn]] void RaiseUnexpected() {
        Break();
        RaiseUnexpectedResponse();
    }
    bool IsInherited() const { return forkMark_.Inherited(); }  // a child process leaves the session to its parent

protected:
    ProtocolState();
    ~ProtocolState();

    void Open(TPgSQLLogin::Result login);
    void Close() noexcept;  // without a word to the server
    void DeliverNotices();
    void ReadSentCloses();

    const void* user_ = nullptr;  // who reads answers now

private:
    void DecideFate(bool isCommitted);
    void CloseLater(std::string name);
    void ReadNotice(EPgError notice);
    template <class Listener, class... Args> void TellListener(const Listener& listener, const Args&... args);

    TPgSQLNet net_;
    ForkMark forkMark_;
    bool broken_ = true;
    PgRequest* started_ = nullptr;
    std::unique_ptr<PgRequest> leftBehind_;  // which is then started_
    char transactionStatus_ = 'I';
    std::uint64_t transactions_ = 0;
    std::shared_ptr<TransactionFate> fate_;  // when somebody watches the open transaction
    std::uint64_t changes_ = 0;
    bool hasOpenChanges_ = false;  // some were made in the present transaction
    std::deque<std::string> closeLater_;
    int sentCloses_ = 0;  // whose answers nobody has read
    std::shared_ptr<const char> use_;
    TPgErrors notices_;
    std::exception_ptr listenerFailure_;
    std::optional<EPgError> lastWords_;
};
