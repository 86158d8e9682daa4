#include "net/Transport.h"
#include "net/Vio.h"
#include "pg/protocol/Protocol.h"
#include "pg/protocol/Protocol20.h"
#include "runtime/Encoding.h"

// The road to a session that is ready for queries, and the one of a cancel request.

namespace {

constexpr std::int32_t ProtocolVersion30 = 196608;
constexpr std::int32_t SslRequestCode = 80877103;
constexpr std::int32_t CancelRequestCode = 80877102;
constexpr int CancelWait = 5000;  // milliseconds

bool DemandsTls(TSSLMode mode) {
    return mode == TSSLMode::smRequire || mode == TSSLMode::smVerifyCA || mode == TSSLMode::smVerifyFull;
}
bool AsksForTls(TSSLMode mode) { return DemandsTls(mode) || mode == TSSLMode::smPrefer; }

// The one place that decides: TLS switched on in the options is never taken for a mere wish.
TSSLMode EffectiveMode(const TransportPlan& plan, TSSLMode mode) {
    return plan.SSLOptions.Enabled && mode == TSSLMode::smDisable ? TSSLMode::smRequire : mode;
}

void StartTls(TPgSQLNet& net, TSSLMode mode) {
    {
        auto message = net.Message(0);
        net.Out().AppendBE<std::int32_t>(SslRequestCode);
    }
    net.Flush();
    if (net.ReadByte() != 'S') {
        if (DemandsTls(mode)) throw EPgError(TPgSeverity::sFatal, "SSL connection is not allowed");
        return;
    }
    // Whatever follows the answer in the clear was put there by someone else.
    if (net.HasBuffered()) RaiseUnexpectedResponse();
    net.Vio()->SetIsSecure(true);
}

void OpenTransport(TPgSQLNet& net, const TransportPlan& plan, TSSLMode mode) {
    const bool withTls = AsksForTls(mode);
    try {
        net.SetVio(plan.Open(withTls));
    } catch (const SocketException& error) {
        throw EPgError(TPgSeverity::sFatal, error.ErrorCode, error.what());
    }
    if (withTls) StartTls(net, mode);
}

}  // namespace

void TPgSQLProtocol::Connect(std::shared_ptr<const TransportPlan> plan, const LoginOptions& login) {
    Terminate();
    forkMark_ = ForkMark();
    processId_ = 0;
    secretKey_.clear();
    serverParameters_.clear();
    closeLater_.clear();
    notices_.clear();
    net_.SetEncoding(*FindClientEncoding("UTF8"));
    loginEncoding_ = FindClientEncoding(login.MessagesCharset);
    const auto mode = EffectiveMode(*plan, login.SSLMode);
    try {
        LogIn(*plan, login, mode);
    } catch (...) {
        net_.SetVio(nullptr);
        throw;
    }
    loginEncoding_ = nullptr;
    timeout_ = plan->Timeout;
    cancelTarget_ = std::make_shared<CancelTarget>(std::move(plan), mode, processId_, std::move(secretKey_));
    broken_ = false;
    SetServerVersion(
        std::string_view(GetParameterStatus("server_version")).substr(0, GetParameterStatus("server_version").find(' ')));
    DeliverNotices();
}

void TPgSQLProtocol::LogIn(const TransportPlan& plan, const LoginOptions& login, TSSLMode mode) {
    auto applicationName = login.ApplicationName;
    for (;;) {
        OpenTransport(net_, plan, mode);
        if (login.ProtocolVersion == TProtocolVersion::pv20) net_.SetVio(std::make_unique<TPgSQLProtocol20>(net_.TakeVio()));
        SendStartupMessage(login, applicationName);
        try {
            Authenticate(login);
        } catch (const std::exception& error) {
            const auto* pgError = dynamic_cast<const EPgError*>(&error);
            if (mode == TSSLMode::smAllow && (!pgError || pgError->Severity == TPgSeverity::sFatal)) {
                mode = TSSLMode::smPrefer;  // once more, encrypted if the server can
                continue;
            }
            if (login.Database.empty() && error.what() == std::string_view(ServerClosedConnection)) {
                throw EPgError(TPgSeverity::sFatal, std::string(ServerClosedConnection) +
                                                        ". Try to specify the database name in the connection settings.");
            }
            throw;
        }
        try {
            WaitForSession();
            return;
        } catch (const EPgError& error) {
            // Servers before 9.0 do not know the parameter that carries the name.
            if (error.Severity != TPgSeverity::sFatal || error.ErrorCode != "42704" || applicationName.empty()) throw;
            applicationName.clear();
        }
    }
}

void TPgSQLProtocol::SendStartupMessage(const LoginOptions& login, const std::string& applicationName) {
    {
        auto message = net_.Message(0);
        net_.Out().AppendBE<std::int32_t>(ProtocolVersion30);
        const auto write = [this](std::string_view name, std::string_view value) {
            net_.WriteCString(name);
            net_.WriteCString(value);
        };
        write("user", login.User);
        write("database", login.Database);
        if (!applicationName.empty()) write("application_name", applicationName);
        net_.Out().AppendBE<char>(0);
    }
    net_.Flush();
}

void TPgSQLProtocol::WaitForSession() {
    for (;;) {
        const auto message = ReadLoginMessage();
        WireReader body(message.Body);
        if (message.Code == 'Z') {
            transactionStatus_ = static_cast<char>(body.ReadByte());
            return;
        }
        if (message.Code != 'K') RaiseUnexpectedResponse();
        ReadBackendKey(body);
    }
}

void TPgSQLProtocol::ReadBackendKey(WireReader body) {
    processId_ = body.ReadInt32();
    const auto key = body.Rest();
    if (key.size() < 4 || key.size() > 256) throw Exception("Invalid secret key length: " + std::to_string(key.size()));
    secretKey_.assign(key.begin(), key.end());
}

ServerMessage TPgSQLProtocol::ReadLoginMessage() {
    for (;;) {
        const auto message = net_.ReadMessage();
        if (message.Code == 'E' || message.Code == TPgSQLNet::BareError) throw ReadErrorResponse(message);
        if (!HandleUnasked(message)) return message;
    }
}

CancelTarget::CancelTarget(std::shared_ptr<const TransportPlan> plan, TSSLMode mode, std::int32_t processId, Bytes key)
    : plan_(std::move(plan)), mode_(mode), processId_(processId), key_(std::move(key)) {}

void CancelTarget::SendCancelRequest() const {
    if (key_.empty()) throw EPgError(TPgSeverity::sError, "The server does not support cancelling");
    TPgSQLNet net;
    OpenTransport(net, *plan_, mode_);
    {
        auto message = net.Message(0);
        net.Out().AppendBE<std::int32_t>(CancelRequestCode);
        net.Out().AppendBE<std::int32_t>(processId_);
        net.Out().Append(key_);
    }
    net.Flush();
    // The server closes when it has passed the request on. Without waiting for that, it could hit the next statement.
    net.Vio()->WaitForData(CancelWait);
}
