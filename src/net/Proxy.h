#pragma once

#include <string>

#include "net/ConnectionOptions.h"

class SocketAddress;
class TVkVio;

// "Basic ...": how a web server or a proxy is told a login.
SecretText EncodeLogin(std::string_view user, std::string_view password);

// Ask the proxy at the other end of a fresh connection to connect through to the target. Afterwards the stream carries the
// target's bytes, from the first one on. All three functions raise SocketException when the proxy refuses.
void HttpConnect(TVkVio& vio, const ProxyAddress& target, const TProxyOptions& proxy, const std::string& userAgent);
void Socks4Connect(TVkVio& vio, const SocketAddress& target, const TProxyOptions& proxy);  // IPv4
void Socks5Connect(TVkVio& vio, const ProxyAddress& target, const TProxyOptions& proxy);

// The other side: what a client of this proxy wants, and the answer that it is connected.
struct SocksRequest {
    TVkSocksVersion Version = TVkSocksVersion::svNoSocks;
    std::string Host;
    int Port = 0;
};
SocksRequest ReadSocksRequest(TVkVio& vio);
void WriteSocksReply(TVkVio& vio, const SocksRequest& request);
