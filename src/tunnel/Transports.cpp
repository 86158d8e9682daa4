/*
 * Puts the connect functions for SSH, TLS and HTTP tunnels into one table, together with the
 * caller's TLS options.
 */
#include "tunnel/Transports.h"

#include "http/Tunnel.h"
#include "tunnel/SSHIOHandler.h"
#include "tunnel/SSLIOHandler.h"

TransportHandlers AllTransports(std::shared_ptr<const TQsSSLClientOptions> tlsOptions) {
    return {
        .Ssh = TSSHIOHandler::Connect,
        .Tls = TSSLIOHandler::Connect,
        .HttpTunnel = MakeHttpTunnel,
        .TlsOptions = std::move(tlsOptions),
    };
}
