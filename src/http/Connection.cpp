#include "http/Connection.h"

#include "net/IOHandler.h"
#include "runtime/CancellationToken.h"
#include "runtime/Text.h"

static std::unique_ptr<TVkVio> Open(const TransportPlan& plan, bool isSecure, const std::stop_token& stop) {
    std::unique_ptr<TVkVio> vio;
    const auto open = [&] { vio = plan.Open(isSecure, stop); };
    RunUntilStopped(stop, open, [] {});
    return vio;
}

TQsSecureConnection::TQsSecureConnection(const TransportPlan& plan, bool isSecure, std::stop_token stop)
    : systemProxyUsed_(plan.ProxyOptions.SystemProxyFound), vio_(Open(plan, isSecure, stop)) {}

TQsSecureConnection::~TQsSecureConnection() {
    Close();
    receiver_.reset();
}

void TQsSecureConnection::SetTimeout(int seconds) {
    vio_->SetTimeout(seconds);
    vio_->SetSendTimeout(seconds);
}

void TQsSecureConnection::StartTls(std::stop_token stop) {
    if (TVkWebHandler::WaitForData(0)) {
        Close();
        throw SocketException("Unexpected data before the start of the secure connection", 0);
    }
    const auto handshake = [this] { vio_->SetIsSecure(true); };
    RunUntilStopped(stop, handshake, [this] { Shutdown(); });
}

void TQsSecureConnection::Renegotiate() {
    if (auto* handler = dynamic_cast<TVkVioHandler*>(vio_.get())) handler->Renegotiate();
}

bool TQsSecureConnection::WaitForData(int milliseconds) {
    return TVkWebHandler::WaitForData(0) || (GetConnected() && vio_->WaitForData(milliseconds));
}

void TQsSecureConnection::SetOnClose(std::function<void()> handler) {
    vio_->SetOnClose([handler = std::move(handler)](TVkVio&) { handler(); });
}

void TQsSecureConnection::SetOnAsyncReceive(std::function<bool()> arrived) {
    receiver_.reset();
    if (arrived) receiver_.emplace(*this, std::move(arrived));
}

bool TQsSecureConnection::CheckIsValid() { return GetConnected() && !WaitForData(0); }

std::size_t TQsSecureConnection::InternalReadNoWait(std::span<std::byte> to) {
    const std::size_t count = vio_->ReadNoWait(to);
    if (count == 0 && !vio_->LastError().empty()) RaiseConnectionClosed();
    return count;
}

void TQsSecureConnection::RaiseConnectionClosed() {
    vio_->RaiseLastError("Error on data reading from the connection: \r\nAn existing connection was forcibly closed");
}

void TQsSecureConnectionParameters::Reset(TQsSecureConnection& connection) {
    if (!connection.CheckIsValid()) throw SocketException("The connection cannot be used again", 0);
    connection.LastUse = std::chrono::steady_clock::now();
}

bool TQsSecureConnectionParameters::Equals(const TQsSecureConnectionParameters& other) const {
    const auto normalized = [](TQsSecureConnectionParameters way) {
        TransportPlan& plan = way.Plan;
        plan.Timeout = 0;  // each request sets it anew, like the next one
        plan.SessionInfo = nullptr;
        for (auto* name : {&way.ConnectionGroupName, &way.TunnelTarget, &plan.Host, &plan.ProxyOptions.Hostname,
                           &plan.SSLOptions.ServerName}) {
            *name = LowerAscii(*name);
        }
        return way;
    };
    return normalized(*this) == normalized(other);
}

// Never destroyed: its thread would be waited for while the process ends. A forked child leaves the connections to its parent.
TQsConnectionPoolManager& GetHttpPools() {
    static std::atomic<TQsConnectionPoolManager*> pools;
    TQsConnectionPoolManager* current = pools;
    if (current && !current->IsInherited()) return *current;
    auto made = std::make_unique<TQsConnectionPoolManager>();
    return pools.compare_exchange_strong(current, made.get()) ? *made.release() : *current;
}
