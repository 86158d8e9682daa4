#include "tunnel/Transports.h"

#include "http/Tunnel.h"
#include "tunnel/SSHIOHandler.h"
#include "tunnel/SSLIOHandler.h"

TransportHandlers AllTransports() {
    return {
        .Ssh = [] { return std::make_unique<TSSHIOHandler>(); },
        .Tls = [] { return std::make_unique<TSSLIOHandler>(); },
        .HttpTunnel = MakeHttpTunnel,
    };
}
