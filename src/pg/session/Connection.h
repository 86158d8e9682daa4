#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "access/Connection.h"
#include "pg/format/TypeRegistry.h"
#include "pg/protocol/Settings.h"
#include "pg/session/Session.h"
#include "pg/session/Transaction.h"
#include "pg/values/CodecSettings.h"
#include "runtime/FlagWhile.h"
#include "sql/ParsedSql.h"

const TVkRecordObjects* GetPgRecordObjects();

// A connection to a PostgreSQL server.
//
//     TPgSQLConnection connection;
//     connection.Settings.Host = "localhost";
//     connection.Settings.Username = "alice";
//     connection.Connect();
class TPgSQLConnection final : public TVkConnection {
    const std::shared_ptr<PgSession> ownSession_ = std::make_shared<PgSession>();  // first: OnNotice refers to it

public:
    // Programs that need no record sets pass nullptr, and are not linked with them.
    explicit TPgSQLConnection(const TVkRecordObjects* objects = GetPgRecordObjects());
    ~TPgSQLConnection() override;

    // They count from the next Connect on. How values look and whether other sessions help count from the next statement on:
    // TypeOptions, TimeKind, UuidWithBraces, LineBreakConversion, DefaultSortType and MultipleConnections.
    PgSettings Settings;

    std::int64_t LastInsertOID = 0;  // of the last statement

    // These three change an open session at once.
    void SetSchema(std::string_view names);  // an empty search path becomes public
    void SetCharset(std::string_view name);
    void SetProtocolVersion(TProtocolVersion version);  // closes a session that speaks another one

    void TakeSettings(const TPgSQLConnection& source);  // for a further connection of the same user

    void Connect() override;
    // What the open session was opened with, whatever Settings and Handlers say by now; nullptr when closed. Any thread may ask.
    std::shared_ptr<const PgLoginPlan> GetLoginPlan() const { return plan_.load(); }
    // The database that is open, or would be, with the way there: elsewhere the numbers of types, tables and large objects mean
    // others, also in a database of the same name.
    std::string GetPlace() const;
    void Disconnect() override;
    bool GetConnected() const override { return connected_; }  // stays true when the session is lost
    void Ping() override;
    bool CheckIsValid() noexcept override;
    void CancelQuery() override;

    // Makes all that the program has set here as it was when the session was opened. For the next user of a pooled connection.
    void ForgetUser();
    // Makes the session as it was after Connect: the server forgets settings, locks, temporary tables... Its answer is read
    // later: call Connect before the session is used again. That opens a new session when the reset has failed.
    void ResetSession();
    bool IsResetting() const { return reset_ != nullptr; }
    bool LooksOpen() noexcept;  // false when the session is known to be lost, or its reset to have failed. Never waits

    // Beside other connections, for programs in C++ (OtherConnections.cpp)

    // For a session of the driver's own: it will be where that of `first` is, and the program's handlers hear nothing of it.
    void StandBeside(const TPgSQLConnection& first);
    // Another session beside the open one, for work of the driver's own, which connects it. It is free for the next one when
    // nobody has it any more, and ends with the open one.
    std::shared_ptr<TPgSQLConnection> GetSecond();
    // While it lives, CancelQuery ends what the other session does, too.
    class WorkBeside {
    public:
        WorkBeside(TPgSQLConnection& first, const TPgSQLConnection& other) : first_(first) {
            first_.otherTarget_ = other.cancelTarget_.load();
        }
        ~WorkBeside() { first_.otherTarget_.store(nullptr); }
        WorkBeside(const WorkBeside&) = delete;

    private:
        TPgSQLConnection& first_;
    };
    // Shares the open session of `source`, which keeps it: Disconnect only gives the session back, and it is lost when `source`
    // closes it. Only one thread may use the two connections.
    void AssignConnect(TPgSQLConnection& source);
    bool SharesSession() const { return session_ != ownSession_ || ownSession_.use_count() > 2; }

    // The open session. Raises "Operation is not allowed when the connection is closed".
    TPgSQLProtocol& GetProtocol();
    std::shared_ptr<PgSession> GetSession() const { return session_; }  // for whoever may outlive the connection's use of it
    TPgSQLTypes& GetTypes() { return known_->Types; }
    // Whether in plain 'texts' a backslash protects the quote behind it, as the server reports. Any thread may ask.
    bool HasEscapesInTexts() const { return session_->HasEscapesInTexts; }
    // Of a pooler, which takes nothing but plain texts.
    bool IsConsole() const { return session_->Protocol.IsConsole(); }
    CodecSettings GetCodecSettings() const;  // as they are now; a result keeps the copy
    bool IsMoneyFormKnown() const;
    void ReadMoneyForm();  // from the server unless it is known, for GetCodecSettings
    // The same for the abbreviations of time zones, when they are not known and the text has one.
    void ReadAbbreviationsFor(std::string_view text);
    KnownStatements& GetKnownStatements() { return known_->Statements; }
    KnownRoutines& GetKnownRoutines() { return known_->Routines; }
    TPgSQLLargeObjectsAPI& GetLargeObjects() { return known_->LargeObjects; }
    TPgSQLTransaction& GetInternalTransaction() override { return transaction_; }
    const TPgSQLTransaction& GetInternalTransaction() const override { return transaction_; }

    // Lets the error handler reconnect, then raises the failure; or raises EFailOver.
    [[noreturn]] void ProcessPgError(const EPgError& error) { ProcessPgError(error, !HasOpenWork()); }
    [[noreturn]] void ProcessPgError(const EPgError& error, bool canRepeat);  // as DoError has it
    // Runs what asks the server, and does that with its failure. Where such calls are made within each other, the handler hears
    // of a failure once, when the outermost one has ended.
    template <class Action> auto TellErrors(Action&& action);

    std::unique_ptr<TVkCommand> NewCommand() override;  // Command.cpp

    std::string GetServerVersion() override { return GetProtocol().ServerVersion; }  // "15.13"
    std::string GetServerVersionFull() override;                                     // the answer of SELECT VERSION()
    std::string GetClientVersion() const override { return "8.0 Direct"; }
    bool VersionIsEqualOrHigher(int major, int minor) const;  // false when not connected
    std::int32_t GetProcessID() { return GetProtocol().GetProcessID(); }

    std::string GetCurrentSchema();  // where unqualified names are created; asks the server

    ParsedTexts Texts;  // of the program. Whoever reads them sees to it that only one thread does: a running statement needs none

    std::function<void(const TPgErrors&)>& OnNotice = ownSession_->Protocol.OnNotice;
    std::function<void(const std::string& channel, std::int32_t processId, const std::string& payload)> OnNotification;

private:
    void CheckSession();  // raises when it is lost
    Deadline GetPatience() const;
    // Of a session that its owner has left, nobody knows.
    bool HasOpenWork() const { return use_.expired() || transaction_.HasWork(); }
    void EndOthers();
    void ForgetServer() { known_.emplace(session_->Protocol, Settings.TypeOptions); }

    // SessionSetup.cpp
    void SetUpSession();
    void AskForSettings();
    void FinishReset();
    std::string_view GetWantedEncoding() const { return session_->Protocol.IsRedshift ? "UTF8" : Settings.GetClientEncoding(); }
    void SetEncoding(std::string_view name);
    void SetSearchPath(std::string_view names);
    void ReadServerParameter(const std::string& name, const std::string& value);

    std::shared_ptr<PgSession> session_ = ownSession_;  // or that of another connection
    std::weak_ptr<const void> use_;                     // of the session by this connection, see GetUse
    std::optional<PgKnowledge> known_;
    TPgSQLTransaction transaction_{*this, session_};
    std::atomic<std::shared_ptr<const CancelTarget>> cancelTarget_, otherTarget_;
    std::atomic<std::shared_ptr<const PgLoginPlan>> plan_;
    std::vector<std::shared_ptr<TPgSQLConnection>> others_;  // those that GetSecond has given
    std::unique_ptr<PgRequest> reset_;                       // its answer has not been awaited yet
    bool hadEscapes_ = false;                                // in plain 'texts', when the session was new
    std::uint64_t changesWhenNew_ = 0;                       // of what texts mean
    bool connected_ = false;
    bool tellsErrors_ = false;
};

template <class Action> auto TPgSQLConnection::TellErrors(Action&& action) {
    if (!OnError || tellsErrors_) return action();
    const auto plan = GetLoginPlan();
    const bool canRepeat = !HasOpenWork();  // afterwards it may look as if no transaction had been lost
    try {
        const FlagWhile tellsErrors(tellsErrors_);
        return action();
    } catch (const EPgError& error) {
        if (GetLoginPlan() != plan) throw;  // the program has left that session meanwhile
        ProcessPgError(error, canRepeat);
    }
}

// Runs the queries of TPgSQLTypes on the connection.
TPgSQLTypes::CatalogQuery CatalogQueryOf(TPgSQLConnection& connection);

// Learns what reading and writing values of these types takes: what types of the user's own are, if they are new to the
// connection, and the unit of money, which may have changed.
void LookUpTypes(TPgSQLConnection& connection, std::span<const std::uint32_t> oids);
