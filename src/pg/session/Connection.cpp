#include "pg/session/Connection.h"

#include <utility>

#include "net/Socket.h"
#include "pg/protocol/Request.h"
#include "runtime/TimeLimit.h"

TPgSQLConnection::TPgSQLConnection(const TVkRecordObjects* objects) : TVkConnection(PgDBTypeInfos, objects) {
    ForgetServer();
    session_->Protocol.OnNotification = [this](const std::string& channel, std::int32_t processId, const std::string& payload) {
        if (OnNotification) OnNotification(channel, processId, payload);
    };
    session_->Protocol.OnParameterStatus = [this](const std::string& name, const std::string& value) {
        ReadServerParameter(name, value);
    };
}

// The session may outlive its owner in connections that share it. It is over for them as well.
TPgSQLConnection::~TPgSQLConnection() { Disconnect(); }

// Settings

void TPgSQLConnection::TakeSettings(const TPgSQLConnection& source) {
    Settings = source.Settings;
    Handlers = source.Handlers;
    OnError = source.OnError;
}

std::string TPgSQLConnection::GetPlace() const {
    const auto plan = GetLoginPlan();
    const auto& settings = plan ? plan->Settings : Settings;
    const auto way = settings.GetTransport();
    std::string place;
    if (way.SSHOptions.Enabled) place = way.SSHOptions.Hostname + ':' + std::to_string(way.SSHOptions.Port) + '\n';
    if (way.HttpOptions.Enabled) place += way.HttpOptions.Url + '\n';
    place += LowerAscii(way.Host) + ':' + std::to_string(way.Port) + '\n';
    return place + (settings.Database.empty() ? settings.Username : settings.Database);
}

void TPgSQLConnection::ForgetUser() {
    OnError = nullptr;
    OnReconnected = nullptr;
    OnConnectionLost = nullptr;
    OnNotice = nullptr;
    OnNotification = nullptr;
    MapRules = TVkMapRules(PgDBTypeInfos);
    AutoCommit = true;
    LastInsertOID = 0;
    transaction_.IsolationLevel.reset();
    transaction_.ReadOnly = false;
    EndOthers();
    const auto plan = GetLoginPlan();
    if (!plan) return;
    Settings = plan->Settings;
    Handlers = plan->Handlers;
    session_->Protocol.ImmediateNotices = Settings.ImmediateNotices;
}

void TPgSQLConnection::SetProtocolVersion(TProtocolVersion version) {
    if (version == Settings.ProtocolVersion) return;
    Disconnect();
    Settings.ProtocolVersion = version;
}

// The session

void TPgSQLConnection::Connect() {
    const Deadline deadline = AfterSeconds(Settings.Timeout);
    if (connected_ && !use_.expired() && !session_->Protocol.IsBroken() && !IsInherited()) {
        try {
            const TimeLimit limit(deadline);
            return FinishReset();
        } catch (const EPgError&) {
            // A new session is as good.
        }
    }
    Disconnect();
    try {
        const auto plan = std::make_shared<const PgLoginPlan>(PgLoginPlan{Settings, Handlers});
        const TimeLimit limit(deadline);
        auto way = std::make_shared<const TransportPlan>(TransportPlan{plan->Settings.GetTransport(), plan->Handlers});
        session_->Protocol.Connect(std::move(way), plan->Settings);
        connected_ = true;
        use_ = session_->Protocol.GetUse();
        plan_ = plan;
        SessionOpened();
        cancelTarget_ = session_->Protocol.GetCancelTarget();
        SetUpSession();
    } catch (const EPgError& error) {
        Disconnect();
        try {
            DoError(error);
        } catch (const EFailOver&) {
            return;  // the handler has connected
        }
        Disconnect();
        throw;
    } catch (...) {
        Disconnect();
        throw;
    }
}

void TPgSQLConnection::Disconnect() {
    EndOthers();
    if (!connected_) return;
    connected_ = false;
    if (!IsInherited()) {
        cancelTarget_.store(nullptr);
        plan_.store(nullptr);
    }
    transaction_.SessionClosed();
    if (session_ == ownSession_) {
        const Farewell farewell;
        reset_ = nullptr;  // reads the answer: over one that is left the server would log a lost connection
        session_->Protocol.Terminate();
        session_->Protocol.ServerVersionFull.clear();
    } else {
        known_->Statements.Plans.End();
        session_ = ownSession_;  // only here, since other threads may be reading it
    }
    ForgetServer();
}

TPgSQLProtocol& TPgSQLConnection::GetProtocol() {
    if (!connected_) throw Exception("Operation is not allowed when the connection is closed");
    if (IsInherited()) throw EPgError(TPgSeverity::sFatal, "The connection belongs to the parent process");
    if (use_.expired()) throw EPgError(TPgSeverity::sFatal, ConnectionIsLost);  // its owner has closed it
    FinishReset();
    return session_->Protocol;
}

void TPgSQLConnection::Ping() {
    TellErrors([this] { CheckSession(); });
}

void TPgSQLConnection::CheckSession() {
    auto& protocol = GetProtocol();
    const TimeLimit limit(AfterSeconds(Settings.Timeout));
    PgRequest request(protocol);
    request.Parse("", "");  // is answered in any state of a transaction
    request.Run();
}

bool TPgSQLConnection::CheckIsValid() noexcept {
    const TimeLimit limit(GetPatience());
    try {
        CheckSession();
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void TPgSQLConnection::CancelQuery() {
    if (IsInherited()) return;
    for (const auto* place : {&cancelTarget_, &otherTarget_}) {
        if (const auto target = place->load()) target->Cancel();
    }
}

void TPgSQLConnection::ProcessPgError(const EPgError& error, bool canRepeat) {
    const EPgError raised = error;  // the handler may do anything with the connection
    if (!tellsErrors_) DoError(raised, canRepeat);
    throw raised;
}

void TPgSQLConnection::EndOthers() {
    session_->SideReaders.End(this);
    others_.clear();
}

std::string TPgSQLConnection::GetServerVersionFull() {
    auto& protocol = GetProtocol();
    if (protocol.ServerVersionFull.empty()) TellErrors([&] { protocol.ReadServerVersion(); });
    return protocol.ServerVersionFull;
}

bool TPgSQLConnection::VersionIsEqualOrHigher(int major, int minor) const {
    return connected_ && session_->Protocol.VersionIsEqualOrHigher(major, minor);
}
