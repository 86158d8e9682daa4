#include "net/Tcp.h"

#include <fmt/printf.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "net/Proxy.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"
#include "runtime/SecretText.h"
#include "runtime/TimeLimit.h"

namespace {

[[noreturn]] void FailToReach(const std::string& host, const char* action, int error) {
    if (error == ECANCELED) throw SocketException("Socket was aborted", 0);
    const auto what = fmt::sprintf("%s '%s'", action, ShowSetting(host));
    if (error == EAGAIN) throw SocketException(what + ": Connection timed out", 0);
    RaiseSocketError(what, error);
}

constexpr auto connecting = "Cannot connect to server on host";
constexpr auto binding = "Cannot bind to address";

SocketAddress Resolve(const ProxyAddress& to, TIPVersion version, std::stop_token stop) {
    int error = 0;
    auto address = ResolveHost(to.Host, version, error, stop);
    if (!address) {
        if (error == EAGAIN || error == ECANCELED) FailToReach(to.Host, connecting, error);
        const auto host = ShowSetting(to.Host);
        const bool wantsV4 = version == TIPVersion::ivIPv4;
        int otherError = 0;
        if (version != TIPVersion::ivIPBoth &&
            ResolveHost(to.Host, wantsV4 ? TIPVersion::ivIPv6 : TIPVersion::ivIPv4, otherError, stop)) {
            const char* other = wantsV4 ? "IPv6" : "IPv4";
            throw SocketException(
                fmt::sprintf("Host '%s' has an %s address only: connect with IPVersion=iv%s", host, other, other), 0);
        }
        if (error == EAI_AGAIN)
            throw SocketException(fmt::sprintf("%s '%s': the name servers have no answer, or timed out", connecting, host), 0);
        throw SocketException(fmt::sprintf("Unknown host '%s'.\r\nSocket Error Code: %d($%X)", host, error, error), error);
    }
    address->SetPort(to.Port);
    return *address;
}

}  // namespace

TVkVioTcp::TVkVioTcp(std::string host, int port, TIPVersion version, TProxyOptions proxy, std::string userAgent)
    : host_(host.empty() ? "localhost" : std::move(host)),
      port_(port),
      ipVersion_(version),
      proxy_(std::move(proxy)),
      userAgent_(std::move(userAgent)) {}

TVkVioTcp::TVkVioTcp(std::shared_ptr<Socket> accepted, const SocketAddress& peer, TIPVersion version)
    : port_(0), ipVersion_(version), remote_(peer) {
    Adopt(std::move(accepted));
}

TVkVioTcp::~TVkVioTcp() {
    Close();
    WaitForOnClose();
}

TProxyOptions TVkVioTcp::FindProxy() {
    TProxyOptions proxy = proxy_.For(host_);
    proxy_.SystemProxyFound = proxy.SystemProxyFound;
    // An HTTP client that speaks to its proxy itself has made the proxy our target.
    if (proxy.IsWebProxy && proxy.SocksVersion == TVkSocksVersion::svNoSocks) proxy.Hostname.clear();
    return proxy;
}

std::shared_ptr<Socket> TVkVioTcp::MakeSocket(int family) const {
    int handle = socket(family, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP);
    if (handle < 0) RaiseSocketError("Cannot create TCP/IP socket", errno);
    auto made = std::make_shared<Socket>(handle);
    made->SetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
    return made;
}

std::shared_ptr<Socket> TVkVioTcp::MakeBoundSocket(const SocketAddress& address) const {
    auto socket = MakeSocket(address.Family());
    socket->SetOption(SOL_SOCKET, SO_REUSEADDR, 1);
    if (address.Family() == AF_INET6) socket->SetOption(IPPROTO_IPV6, IPV6_V6ONLY, ipVersion_ == TIPVersion::ivIPv6);
    if (bind(socket->Handle(), address.Data(), address.Size()) != 0) FailToReach(bindAddress_, binding, errno);
    return socket;
}

void TVkVioTcp::Reach(const ProxyAddress& to, TIPVersion version, std::stop_token stop) {
    const SocketAddress address = Resolve(to, version, stop);
    auto socket = GetSocket();  // one that Bind made
    if (!socket && !bindAddress_.empty()) socket = MakeBoundSocket(Resolve({bindAddress_, bindPort_}, version, stop));
    if (!socket) socket = MakeSocket(address.Family());
    if (const int error = socket->Connect(address, stop)) FailToReach(to.Host, connecting, error);
    socket->SetOption(IPPROTO_TCP, TCP_NODELAY, 1);
    Adopt(socket);
    remote_ = address;
    if (stop.stop_requested()) FailToReach(to.Host, connecting, ECANCELED);
}

void TVkVioTcp::ReachGateway(const ProxyAddress& to, std::stop_token stop) {
    try {
        Reach(to, ipVersion_, stop);
    } catch (const SocketException& failure) {
        if (stop.stop_requested() || Deadline(-1).Left() == 0) throw;
        try {
            return Reach(to, ipVersion_ == TIPVersion::ivIPv4 ? TIPVersion::ivIPv6 : TIPVersion::ivIPv4, stop);
        } catch (const SocketException&) {
            if (failure.ErrorCode == 0) throw;  // the host was unknown
        }
        throw;
    }
}

void TVkVioTcp::Connect() {
    const std::stop_token stop = Reopen();
    const TimeLimit limit(AfterSeconds(GetConnectionTimeout()));  // for all of it, however slowly a proxy answers
    try {
        const OnFailure closing([this] { InternalClose(); });
        const TProxyOptions proxy = FindProxy();
        const bool hasProxy = !proxy.Hostname.empty();
        const ProxyAddress to = hasProxy ? ProxyAddress{proxy.Hostname, proxy.Port} : ProxyAddress{host_, port_};
        isGateway_ || hasProxy ? ReachGateway(to, stop) : Reach(to, ipVersion_, stop);
        if (hasProxy) PassProxy(proxy, stop);
    } catch (const SocketException& failure) {
        SetError(failure.what(), failure.ErrorCode);
        throw;
    }
}

void TVkVioTcp::PassProxy(const TProxyOptions& proxy, std::stop_token stop) {
    ProxyAddress target{host_, port_};
    try {
        switch (proxy.SocksVersion) {
            case TVkSocksVersion::svNoSocks:
                return HttpConnect(*this, target, proxy, userAgent_);
            case TVkSocksVersion::svSocks4:
                return Socks4Connect(*this, Resolve(target, TIPVersion::ivIPv4, stop), proxy);
            case TVkSocksVersion::svSocks5:
                const bool isAddress = SocketAddress::FromLiteral(host_, TIPVersion::ivIPBoth).has_value();
                if (proxy.ResolveDNS && !isAddress) target.Host = Resolve(target, ipVersion_, stop).Text();
                return Socks5Connect(*this, target, proxy);
        }
    } catch (const SocketException&) {
        if (stop.stop_requested()) FailToReach(host_, connecting, ECANCELED);
        throw;
    }
}

void TVkVioTcp::SetBindAddress(std::string address, int port) {
    if (GetConnected()) Fail("Cannot change host for the active connection", 0);
    bindAddress_ = std::move(address);
    bindPort_ = port;
}

void TVkVioTcp::Bind() {
    if (GetConnected()) throw SocketException("Socket error", 0);
    const TimeLimit limit(AfterSeconds(GetConnectionTimeout()));
    if (bindAddress_.empty()) bindAddress_ = ipVersion_ == TIPVersion::ivIPv4 ? "0.0.0.0" : "::";
    const std::stop_token stop = Reopen();
    try {
        SocketAddress address = Resolve({bindAddress_, bindPort_}, ipVersion_, stop);
        Adopt(MakeBoundSocket(address));
        remote_ = address;
    } catch (const SocketException& failure) {
        SetError(failure.what(), failure.ErrorCode);
        throw;
    }
}

void TVkVioTcp::Listen(int backlog) {
    auto socket = Required();
    linger finishSending{1, 5};
    setsockopt(socket->Handle(), SOL_SOCKET, SO_LINGER, &finishSending, sizeof finishSending);
    if (listen(socket->Handle(), backlog) != 0) {
        int error = errno;
        InternalClose();
        Fail(DescribeSocketError("Error on listening for incoming connection", error), error);
    }
}

std::unique_ptr<TVkVioTcp> TVkVioTcp::Accept() {
    auto listener = Required();
    SocketAddress peer;
    int handle;
    for (;;) {
        socklen_t size = sizeof(sockaddr_storage);
        handle = accept4(listener->Handle(), peer.Data(), &size, SOCK_CLOEXEC);
        if (handle >= 0) break;
        if (errno == EAGAIN) {
            listener->Wait(POLLIN, Deadline(-1));
        } else if (errno != EINTR && errno != ECONNABORTED) {
            int error = errno;
            Fail(DescribeSocketError("Error on accepting of incoming connection attempt", error), error);
        }
    }
    auto socket = std::make_shared<Socket>(handle);
    socket->SetOption(IPPROTO_TCP, TCP_NODELAY, 1);
    return std::unique_ptr<TVkVioTcp>(new TVkVioTcp(std::move(socket), peer, ipVersion_));
}

SocketAddress TVkVioTcp::LocalAddress() const {
    auto address = SocketAddress::LocalOf(Required()->Handle());
    if (!address) {
        const int error = errno;
        throw SocketException(fmt::sprintf("Socket error.\r\nSocket Error Code = %d($%X)", error, error), error);
    }
    return *address;
}

SocketAddress TVkVioTcp::RemoteAddress() const {
    Required();
    return remote_.value();
}
