#include "tunnel/Transports.h"

#include "http/Tunnel.h"
#include "tunnel/SSHIOHandler.h"
#include "tunnel/SSLIOHandler.h"

TransportHandlers AllTransports() {
    return {
        .Ssh = TSSHIOHandler::Connect,
        .Tls = TSSLIOHandler::Connect,
        .HttpTunnel = MakeHttpTunnel,
    };
}
