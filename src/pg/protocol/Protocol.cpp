#include "pg/protocol/Protocol.h"

#include <array>
#include <atomic>

#include "net/Transport.h"
#include "net/Vio.h"
#include "pg/protocol/ErrorResponse.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "runtime/Number.h"
#include "runtime/TimeLimit.h"

namespace {

// The number of this session in generated names. Always six digits or more, so that no two names run into each other.
std::string NewStem() {
    static std::atomic<std::uint64_t> next = 100000;
    return "ST" + std::to_string(next++);
}

}  // namespace

TPgSQLProtocol::TPgSQLProtocol() : stem_(NewStem()) {}

TPgSQLProtocol::~TPgSQLProtocol() { Terminate(); }

void TPgSQLProtocol::Connect(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings) {
    Terminate();
    cancelTarget_ = nullptr;
    keepsPlans_.reset();
    ImmediateNotices = settings.ImmediateNotices;
    IsRedshift = settings.RedshiftMode;
    TakesOnlyTexts = settings.SpeaksProtocol20();
    auto login = TPgSQLLogin(std::move(plan), settings, OnNotice != nullptr).Run();
    cancelTarget_ = login.Cancel;
    login.Stream.Vio()->SetTimeout(0);
    Open(std::move(login));
    std::string_view version = GetParameterStatus("server_version");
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

bool TPgSQLProtocol::KeepsPlans() {
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override { ProcessID = ReadOnlyValue(rows).ReadInt32(); }
        std::int32_t ProcessID = 0;
    } answer;
    if (!keepsPlans_) {
        const bool isAnswered = !IsRedshift && TryAsking(*this, "SELECT pg_catalog.pg_backend_pid()", answer);
        keepsPlans_ = isAnswered && answer.ProcessID == GetProcessID();
    }
    return *keepsPlans_;
}

std::string TPgSQLProtocol::NewCursorName() { return stem_ + std::to_string(cursorCounter_++); }

void TPgSQLProtocol::ReadServerVersion() {
    const auto result = AskForRows(*this, "SELECT pg_catalog.version()", 1);
    if (result.RowCount() != 1) throw Exception("Unable to get server version");

    ServerVersionFull = result.GetValue(0, 0);
    IsRedshift |= ServerVersionFull.find("Redshift") != std::string::npos;
    const auto words = SplitText(ServerVersionFull, " ,");
    if (words.size() > 2) SetServerVersion(words[1]);
}

void TPgSQLProtocol::SetServerVersion(std::string_view version) {
    const auto readNumber = [&](std::string_view& text) {
        const auto length = static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
        const auto number = TryParseDecimal<int>(text.substr(0, length)).value_or(0);
        text.remove_prefix(length);
        return number;
    };
    ServerVersion = version;
    MajorVersion = readNumber(version);
    version.remove_prefix(static_cast<std::size_t>(std::find_if(version.begin(), version.end(), IsDigit) - version.begin()));
    MinorVersion = readNumber(version);
}

bool TPgSQLProtocol::Listen(int milliseconds) {
    CheckUsable();
    {
        std::lock_guard guard(listenMutex_);
        if (std::exchange(stopWanted_, false)) return false;
        isListening_ = true;
        stopSent_ = false;
    }
    SetListening(true);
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
        SetListening(false);
        Break();
        throw;
    }
    SetListening(false);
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
