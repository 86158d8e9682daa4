#pragma once

#include <stop_token>
#include <string>

#include "net/ConnectionOptions.h"
#include "net/VioSocket.h"

// TCP, straight or through a proxy; also the listening side.
class TVkVioTcp : public TVkVioSocket {
public:
    // The user agent is told to HTTP proxies. An empty host is the local one.
    TVkVioTcp(std::string host, int port, TIPVersion version, TProxyOptions proxy = {}, std::string userAgent = {});
    ~TVkVioTcp() override;

    // Where a connection starts from, or where to listen: call Bind afterwards. Fails while connected.
    void SetBindAddress(std::string address, int port = 0);
    void Bind();

    // The host only leads to the server, as proxies do. The IP version does not bind it: the other one will do, too.
    void SetIsGateway(bool isGateway) { isGateway_ = isGateway; }

    void Connect() override;

    void Listen(int backlog);
    std::unique_ptr<TVkVioTcp> Accept();  // waits for the next connection; Close wakes it

    std::string GetLocalAddress() const { return LocalAddress().Text(); }
    int GetLocalPort() const { return LocalAddress().Port(); }
    std::string GetRemoteAddress() const { return RemoteAddress().Text(); }  // the proxy's, when there is one
    int GetRemotePort() const { return RemoteAddress().Port(); }

    const std::string& Host() const { return host_; }
    int Port() const { return port_; }
    TIPVersion IPVersion() const { return ipVersion_; }
    const std::string& UserAgent() const { return userAgent_; }
    const TProxyOptions& ProxyOptions() const { return proxy_; }

private:
    TVkVioTcp(std::shared_ptr<Socket> accepted, const SocketAddress& peer, TIPVersion version);

    void Reach(const ProxyAddress& to, TIPVersion version, std::stop_token stop);
    void ReachGateway(const ProxyAddress& to, std::stop_token stop);
    std::shared_ptr<Socket> MakeSocket(int family) const;
    std::shared_ptr<Socket> MakeBoundSocket(const SocketAddress& address) const;
    TProxyOptions FindProxy();
    void PassProxy(const TProxyOptions& proxy, std::stop_token stop);
    SocketAddress LocalAddress() const;
    SocketAddress RemoteAddress() const;

    const std::string host_;
    const int port_;
    const TIPVersion ipVersion_;
    TProxyOptions proxy_;
    const std::string userAgent_;
    std::string bindAddress_;
    int bindPort_ = 0;
    bool isGateway_ = false;
    std::optional<SocketAddress> remote_;
};
