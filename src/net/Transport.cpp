#include "net/Transport.h"

#include <cerrno>

#include "net/IOHandler.h"
#include "net/Tcp.h"
#include "runtime/Error.h"

namespace {

template <class Factory> const Factory& Needed(const Factory& factory, const char* transport) {
    if (!factory) throw NotSupportedException(std::string(transport) + " is not supported by this connection");
    return factory;
}

std::unique_ptr<TVkVio> MakeVio(const TransportPlan& plan, bool withTls) {
    if (withTls) return std::make_unique<TVkVioHandler>(plan, Needed(plan.Handlers.Tls, "TLS encryption"));
    if (plan.SSHOptions.Enabled) return std::make_unique<TVkVioHandler>(plan, Needed(plan.Handlers.Ssh, "SSH tunnelling"));
    if (plan.HttpOptions.Enabled) return Needed(plan.Handlers.HttpTunnel, "HTTP tunnelling")(plan);
    auto tcp = std::make_unique<TVkVioTcp>(plan.Host, plan.Port, plan.IPVersion, plan.ProxyOptions);
    tcp->SetBindAddress(plan.BindAddress);
    tcp->SetIsGateway(plan.IsToGateway);
    return tcp;
}

}  // namespace

std::unique_ptr<TVkVio> TransportPlan::Open(bool withTls, std::stop_token stop) const {
    auto vio = MakeVio(*this, withTls);
    vio->SetTimeout(Timeout);
    const auto checkStop = [&] {
        if (stop.stop_requested()) throw SocketException("Socket was aborted", ECANCELED);
    };
    const std::stop_callback abort(stop, [&] { vio->Close(); });
    checkStop();  // closing ends a connect under way, not one that begins later
    vio->Connect();
    checkStop();
    return vio;
}

TransportPlan TransportPlan::ToGateway() const {
    TransportPlan plan = *this;
    plan.Host = SSHOptions.Hostname;
    plan.Port = SSHOptions.Port;
    plan.SSHOptions.Enabled = false;
    plan.IsToGateway = true;
    return plan;
}
