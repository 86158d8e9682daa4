#include "net/Transport.h"

#include "net/IOHandler.h"
#include "net/Tcp.h"
#include "runtime/Error.h"

namespace {

template <class Factory> const Factory& Needed(const Factory& factory, const char* transport) {
    if (!factory) throw NotSupportedException(std::string(transport) + " is not supported by this connection");
    return factory;
}

std::unique_ptr<TVkVio> MakeVio(const TransportPlan& plan, bool withTls) {
    std::unique_ptr<TVkIOHandler> handler;
    if (plan.SSHOptions.Enabled) handler = Needed(plan.Handlers.Ssh, "SSH tunnelling")();
    if (withTls) handler = Needed(plan.Handlers.Tls, "TLS encryption")(std::move(handler));
    if (handler) return std::make_unique<TVkVioHandler>(plan, std::move(handler));
    if (plan.HttpOptions.Enabled) return Needed(plan.Handlers.HttpTunnel, "HTTP tunnelling")(plan);
    return std::make_unique<TVkVioTcp>(plan.Host, plan.Port, plan.IPVersion, plan.ProxyOptions);
}

}  // namespace

std::unique_ptr<TVkVio> TransportPlan::Open(bool withTls) const {
    auto vio = MakeVio(*this, withTls);
    vio->SetTimeout(Timeout);
    vio->Connect();
    return vio;
}
