#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pg/protocol/EncodingNames.h"
#include "pg/protocol/MessageStream.h"
#include "pg/protocol/PgError.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

class PgRequest;
struct TransportPlan;

enum class TSSLMode : std::uint8_t { smDisable, smRequire, smPrefer, smAllow, smVerifyCA, smVerifyFull };
enum class TProtocolVersion : std::uint8_t { pv20, pv30, pvAuto };

// A result column as the server describes it.
struct TPgSQLItemDesc {
    std::string Name;
    std::uint32_t TableOID = 0;
    std::int32_t TableColumn = 0;
    std::uint32_t TypeOID = 0;
    std::int32_t TypeSize = 0;
    std::int32_t TypeModifier = 0;
    std::int32_t FormatCode = 0;  // 0 text, 1 binary
};
using TPgSQLItemDescs = std::vector<TPgSQLItemDesc>;

// What the server says when a command is done: "INSERT 0 5", "CREATE TABLE".
struct CommandTag {
    std::string CommandName;
    std::int64_t LastInsertOID = 0;
    std::optional<std::int64_t> RowsAffected;  // nothing for commands that count no rows
};
CommandTag ParseCommandTag(std::string_view tag);

// Who logs in, and how.
struct LoginOptions {
    std::string User;
    std::string Password;
    std::string Database;
    std::string ApplicationName;
    std::string MessagesCharset;  // encoding of the server's messages until the login is done; empty: UTF-8
    TSSLMode SSLMode = TSSLMode::smDisable;
    TProtocolVersion ProtocolVersion = TProtocolVersion::pvAuto;
};

// Ends what a session is doing, from any thread and without touching the session.
class CancelTarget {
public:
    CancelTarget(std::shared_ptr<const TransportPlan> plan, TSSLMode mode, std::int32_t processId, Bytes key);
    void SendCancelRequest() const;  // connects, asks, disconnects. Raises when the server is not reached

private:
    std::shared_ptr<const TransportPlan> plan_;
    TSSLMode mode_;
    std::int32_t processId_;
    Bytes key_;
};

// One session with a server. Requests are made with PgRequest (ExtendedQuery.h).
//
// After any failure the session is either ready for the next request or broken, and a broken one refuses every
// request with "The server forcibly closed the connection". One thread uses it at a time.
class TPgSQLProtocol {
public:
    TPgSQLProtocol();
    ~TPgSQLProtocol();
    TPgSQLProtocol(const TPgSQLProtocol&) = delete;
    TPgSQLProtocol& operator=(const TPgSQLProtocol&) = delete;

    // Connects and logs in. Afterwards the session is ready, the server parameters are known, and so are the version
    // numbers, as far as the server reported them.
    void Connect(std::shared_ptr<const TransportPlan> plan, const LoginOptions& login);
    void Terminate() noexcept;  // says goodbye and closes; any number of times
    bool IsBroken() const { return broken_; }

    // Runs the version query and fills the five members below. A second query may travel along; its first row is returned.
    std::vector<std::string> ReadServerVersion(std::string_view alongside = {});
    std::string ServerVersionFull;
    std::string ServerVersion;
    int MajorVersion = 0;
    int MinorVersion = 0;
    bool IsRedshift = false;

    // What the server reported last; names without case. Empty when it never did.
    const std::string& GetParameterStatus(std::string_view name) const;
    std::int32_t GetProcessID() const { return processId_; }
    char TransactionStatus();  // 'I' idle, 'T' in a transaction, 'E' in a failed one
    std::shared_ptr<const CancelTarget> GetCancelTarget() const { return cancelTarget_; }  // made by Connect; keep a copy

    void SetTimeout(int seconds);  // for each wait for the server; 0: without limit
    // The session's text encoding follows the server's client_encoding by itself.
    const Encoding& TextEncoding() const { return net_.TextEncoding(); }
    std::string Decode(std::string_view text) const { return net_.Decode(text); }

    // Statements and portals that are no longer needed. Closing them travels with the next request.
    void CloseStatementLater(std::string name) { closeLater_.push_back('S' + std::move(name)); }
    void ClosePortalLater(std::string name) { closeLater_.push_back('P' + std::move(name)); }
    void SendClosesNow();  // before the session goes back to a pool

    bool RedshiftMode = false;  // such a server knows no Close messages

    // A stem for cursor, statement and portal names that no other live session of this process uses.
    std::string NewCursorName();

    // Waits for what the server sends on its own, below 0 without limit, and hands it to the callbacks. False: nothing came.
    bool Listen(int milliseconds);
    void StopListening();  // from any thread: ends the Listen under way, or else the next one

    // Notices of a request come all at once, before its error is raised; with ImmediateNotices each as it arrives.
    // What is called in the middle of an answer must neither raise nor use this session.
    std::function<void(const TPgErrors&)> OnNotice;
    bool ImmediateNotices = false;
    std::function<void(const std::string& channel, std::int32_t processId, const std::string& payload)> OnNotification;
    std::function<void(const std::string& name, const std::string& value)> OnParameterStatus;

    // Taken again by the record set and the loader while the command holds it.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() { return std::unique_lock(mutex_); }

private:
    friend class PgRequest;
    friend class TPgSQLCopyIn;

    // The login, in ConnectLoop.cpp and Authentication.cpp.
    void LogIn(const TransportPlan& plan, const LoginOptions& login, TSSLMode mode);
    void SendStartupMessage(const LoginOptions& login, const std::string& applicationName);
    void Authenticate(const LoginOptions& login);
    void AuthenticateSasl(const std::string& password, WireReader mechanisms);
    void SendPassword(std::string_view password);
    void WaitForSession();
    void ReadBackendKey(WireReader body);

    bool HandleUnasked(const ServerMessage& message);  // notices, notifications, parameters: they come at any time
    ServerMessage ReadLoginMessage();                  // the next one that is none of those; an error is raised
    EPgError ReadErrorResponse(const ServerMessage& message) const;
    void SetServerVersion(std::string_view version);
    void ReadParameterStatus(WireReader body);
    void ReadNotification(WireReader body);
    bool ReadWhileListening();
    void CheckUsable();
    void SettleStarted();
    void Break() noexcept;  // the session is lost: close the connection and refuse everything from now on
    void DeliverNotices();

    TPgSQLNet net_;
    ForkMark forkMark_;  // a child process leaves the session to its parent
    bool broken_ = true;
    bool busy_ = false;             // with a PgRequest
    PgRequest* started_ = nullptr;  // its answers are on their way
    char transactionStatus_ = 'I';
    std::int32_t processId_ = 0;
    Bytes secretKey_;
    int timeout_ = 0;
    std::map<std::string, std::string, LessNoCase> serverParameters_;
    std::shared_ptr<const CancelTarget> cancelTarget_;
    std::vector<std::string> closeLater_;  // 'S' or 'P', then the name
    const std::string stem_;
    std::uint64_t cursorCounter_ = 0;
    TPgErrors notices_;
    const Encoding* loginEncoding_ = nullptr;  // of error texts, until the login is done
    std::recursive_mutex mutex_;

    std::mutex listenMutex_;  // the three below
    bool isListening_ = false;
    bool stopWanted_ = false;  // before Listen was called
    bool stopSent_ = false;    // while it waits: the server will answer, and that wakes it
};
