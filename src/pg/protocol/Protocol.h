#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "pg/protocol/ProtocolState.h"

// One session with a server. Requests are made with PgRequest (Request.h).
//
// A session waits for the server as long as a TimeLimit of the calling thread allows.
// After any failure the session is either ready for the next request or broken, and a broken one refuses every
// request with "The connection is lost". One thread uses a session at a time.
class TPgSQLProtocol final : public ProtocolState {
public:
    ~TPgSQLProtocol();

    // Connects and logs in. Afterwards the session is ready, the server parameters are known, and so are the version
    // numbers, as far as the server reported them.
    void Connect(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings);
    void Terminate() noexcept;  // says goodbye and closes; any number of times

    // Runs the version query and fills the four members below, and IsRedshift.
    void ReadServerVersion();
    std::string ServerVersionFull;
    std::string ServerVersion;
    int MajorVersion = 0;
    int MinorVersion = 0;
    bool VersionIsEqualOrHigher(int major, int minor) const {
        return std::pair(MajorVersion, MinorVersion) >= std::pair(major, minor);
    }

    // That of a pooler knows commands of its own, as plain texts, and no transactions.
    bool IsConsole() const { return ServerVersion.ends_with("/bouncer"); }

    std::int32_t GetProcessID() const { return cancelTarget_ ? cancelTarget_->GetProcessID() : 0; }
    std::shared_ptr<const CancelTarget> GetCancelTarget() const { return cancelTarget_; }  // made by Connect; keep a copy

    // Whether the server's session is ours alone: the process that answers is the one that was named at the login. Behind a
    // pooler it is another one, and what a statement leaves there may reach somebody else. Asks the server once.
    bool HasOwnSession();
    void SessionIsLent() { hasOwnSession_ = false; }  // as an answer has shown
    bool KeepsPlans() { return !IsRedshift && !TakesOnlyTexts && HasOwnSession(); }

    std::string GetCurrentSchema();  // where unqualified names are created; asks the server

    // For a cursor, statement or portal. Behind a pooler sessions of other programs may have theirs beside it, so no other login
    // anywhere gives such a name.
    std::string NewName() { return names_ + std::to_string(++nameCount_); }

    // Waits for what the server sends on its own, below 0 without limit, and hands it to the callbacks. False: nothing came.
    bool Listen(int milliseconds);
    void StopListening() { stopWanted_ = true; }  // from any thread: ends the Listen under way, or else the next one

    // For requests that belong together. A record set holds the lock while its command takes it again.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() { return std::unique_lock(mutex_); }

private:
    void SetServerVersion(std::string_view version);

    std::shared_ptr<const CancelTarget> cancelTarget_;
    std::optional<bool> hasOwnSession_;
    std::string names_;  // begin with this
    std::uint64_t nameCount_ = 0;
    std::recursive_mutex mutex_;
    std::atomic<bool> stopWanted_ = false;  // by StopListening
};
