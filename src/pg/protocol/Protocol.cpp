#include "pg/protocol/Protocol.h"

#include <fmt/format.h>

#include <array>

#include "crypto/Random.h"
#include "net/Socket.h"
#include "net/Transport.h"
#include "pg/protocol/ErrorResponse.h"
#include "pg/protocol/LentSession.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "runtime/Number.h"
#include "runtime/TimeLimit.h"
#include "sql/PgDialect.h"

TPgSQLProtocol::~TPgSQLProtocol() { Terminate(); }

void TPgSQLProtocol::Connect(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings) {
    Terminate();
    cancelTarget_ = nullptr;
    began_ = std::chrono::steady_clock::now();
    hasOwnSession_.reset();
    lent_ = nullptr;
    Server = 0;
    std::array<std::byte, 12> random;
    DefaultRandom().Random(random);
    names_ = "ST" + BytesToHex(random);
    ImmediateNotices = settings.ImmediateNotices;
    IsRedshift = settings.RedshiftMode;
    TakesOnlyTexts = settings.SpeaksProtocol20();
    auto login = TPgSQLLogin(std::move(plan), settings).Run();
    cancelTarget_ = login.Cancel;
    login.Stream.Vio()->SetTimeout(0);
    Open(std::move(login));
    auto version = GetParameterStatus("server_version");
    SetServerVersion(FetchToken(version, " "));
}

void TPgSQLProtocol::Terminate() noexcept {
    const Farewell farewell;
    if (!IsBroken() && !IsInherited() && !IsCatchingUp()) {
        try {
            Stream().Out().Clear();
            { auto message = Stream().Message('X'); }
            Stream().Flush();
        } catch (const std::exception&) {
            // The server has gone first.
        }
    }
    Close();
}

// Whose session it is

bool TPgSQLProtocol::HasOwnSession() {
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override { ProcessID = AsText(ReadSingleValue(rows).Rest()); }
        std::string ProcessID;
    } answer;
    if (!hasOwnSession_ && TransactionStatus() != 'E') {
        const bool isAnswered = TryAsking(*this, "SELECT pg_catalog.pg_backend_pid()::pg_catalog.text", answer);
        hasOwnSession_ = isAnswered && answer.ProcessID == std::to_string(GetProcessID());
    }
    return hasOwnSession_.value_or(false);
}

LentSession& TPgSQLProtocol::Lend() {
    if (!lent_) lent_ = std::make_shared<LentSession>(*this);
    return *lent_;
}

std::string_view TPgSQLProtocol::GetOriginColumn() const {
    if (IsRedshift || TakesOnlyTexts || hasOwnSession_ == true) return {};
    return hasOwnSession_ ? LentSession::ServerNumber : "pg_catalog.pg_backend_pid()";
}

void TPgSQLProtocol::SawOrigin(std::string_view value) {
    if (hasOwnSession_) {
        Lend().TellServer(TryParseDecimal<std::int64_t>(value).value_or(0));
    } else {
        hasOwnSession_ = value == std::to_string(GetProcessID());
    }
    if (!*hasOwnSession_) SessionIsLent();
}

void TPgSQLProtocol::SessionIsLent() {
    hasOwnSession_ = false;
    Lend().AsksForServer = true;
}

// A pooler may pass on the name of a process that serves others as well. That of our own session knows our port. Behind a tunnel
// it does not, but there it is no older than the login.
bool TPgSQLProtocol::SetConfig(std::string_view name, std::string_view value) {
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            std::span<const std::byte> row;
            if (!rows.Next(row)) RaiseUnexpectedResponse();
            WireReader reader(row), value;
            reader.ReadWord();
            IsNamed = reader.ReadValue(value) && value.ReadByte() != 0;
            IsOurs = reader.ReadValue(value) && value.ReadByte() != 0;
        }
        bool IsNamed = false;  // as that of the login
        bool IsOurs = false;
    } answer;
    const auto isNamed = fmt::format("pg_catalog.int4eq(pg_catalog.pg_backend_pid(), {})", GetProcessID());
    const auto set = [&](const std::string& proof) {
        const auto isOurs = fmt::format("({} AND {}) IS TRUE", isNamed, proof);
        const auto sql = fmt::format("SELECT {}, {}, pg_catalog.set_config('{}', {}, NOT {})", isNamed, isOurs, name,
                                     PgSQLInfo.QuoteStr(value), isOurs);
        return TryAsking(*this, sql, answer);
    };
    const auto socket = Stream().Vio()->GetSocket();
    const auto address = socket ? SocketAddress::LocalOf(socket->Handle()) : std::nullopt;
    bool isAnswered = !IsRedshift && !TakesOnlyTexts;
    if (isAnswered && address) {
        isAnswered = set(fmt::format("pg_catalog.int4eq(pg_catalog.inet_client_port(), {})", address->Port()));
    }
    if (isAnswered && !answer.IsOurs && (answer.IsNamed || !address)) isAnswered = set(GetProofOfAge());
    if (!isAnswered) {
        KeepConfig(name, value);
        return true;
    }
    MeaningChanged();
    return answer.IsOurs;
}

void TPgSQLProtocol::KeepConfig(std::string_view name, std::string_view value) {
    const bool isList = name == "search_path";  // of names in SQL
    QueryText(*this, fmt::format("SET {} TO {}", name, isList ? std::string(value) : PgSQLInfo.QuoteStr(value)));
    MeaningChanged();
}

std::string TPgSQLProtocol::GetProofOfAge() const {
    const std::chrono::duration<double> age = std::chrono::steady_clock::now() - began_;
    constexpr double drift = 1.001, inexact = 0.001;  // of clocks
    return fmt::format(
        "(SELECT pg_catalog.timestamptz_gt(backend_start, pg_catalog.timestamptz_mi_interval("
        "pg_catalog.statement_timestamp(), '{:f} seconds')) FROM pg_catalog.pg_stat_get_activity({}))",
        age.count() * drift + inexact, GetProcessID());
}

void TPgSQLProtocol::SetSearchPath(const std::string& names) {
    if (lent_) lent_->SetSearchPath({});
    const bool isOurs = SetConfig("search_path", names);
    if (!isOurs || TransactionStatus() != 'I') Lend().SetSearchPath(names, isOurs);
}

std::string TPgSQLProtocol::GetCurrentSchema() { return AskForValue(*this, "SELECT pg_catalog.current_schema()"); }

void TPgSQLProtocol::ReadServerVersion() {
    const auto result = AskForRows(*this, "SELECT pg_catalog.version()", 1);
    if (result.RowCount() != 1) throw Exception("Unable to get server version");

    ServerVersionFull = result.GetValue(0, 0);
    IsRedshift |= ServerVersionFull.find("Redshift") != std::string::npos;
    const auto words = SplitText(ServerVersionFull, " ,");
    if (words.size() > 2) SetServerVersion(words[1]);
}

void TPgSQLProtocol::SetServerVersion(std::string_view version) {
    ServerVersion = version;
    MajorVersion = MinorVersion = 0;
    const char* end = version.data() + version.size();
    const char* rest = std::from_chars(version.data(), end, MajorVersion).ptr;
    std::from_chars(std::find_if(rest, end, IsDigit), end, MinorVersion);
}

bool TPgSQLProtocol::Listen(int milliseconds) {
    CheckUsable();
    ReadSentCloses();
    {
        std::lock_guard guard(listenMutex_);
        if (std::exchange(stopWanted_, false)) return false;
        isListening_ = true;
        stopSent_ = false;
    }
    user_ = this;
    const auto end = [this] {
        std::lock_guard guard(listenMutex_);
        isListening_ = false;
        return stopSent_;
    };
    bool heard = false;
    try {
        if (!Stream().WouldWait() || (milliseconds != 0 && Stream().Vio()->WaitForData(milliseconds))) {
            while (ReadWhileListening()) {
                heard = true;
                if (IsBroken() || Stream().WouldWait()) break;
            }
        }
        // The answer that StopListening has asked for must not be left for the next request.
        if (end() && !IsBroken()) {
            while (ReadWhileListening()) heard = true;
        }
    } catch (...) {
        end();
        user_ = nullptr;
        Break();
        throw;
    }
    user_ = nullptr;
    DeliverNotices();
    if (const auto failure = TakeListenerFailure()) std::rethrow_exception(failure);
    return heard;
}

// False for the answer that StopListening has asked for.
bool TPgSQLProtocol::ReadWhileListening() {
    const auto message = Stream().ReadMessage();
    if (message.Code == 'E') {
        auto lastWords = message;
        lastWords.Code = 'N';
        HandleUnasked(lastWords);  // for whoever uses the session next
        throw ReadErrorResponse(message, TextEncoding());
    }
    if (HandleUnasked(message)) return true;
    std::lock_guard guard(listenMutex_);
    if (message.Code != 'Z' || !std::exchange(stopSent_, false)) RaiseUnexpectedResponse();
    return false;
}

void TPgSQLProtocol::StopListening() {
    constexpr std::string_view sync("S\0\0\0\4", 5);
    std::lock_guard guard(listenMutex_);
    if (!isListening_) {
        stopWanted_ = true;
    } else if (!std::exchange(stopSent_, true)) {
        Stream().Vio()->Write(AsBytes(sync));
    }
}
