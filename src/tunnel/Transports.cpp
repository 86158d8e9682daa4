#include "tunnel/Transports.h"

#include "http/Tunnel.h"
#include "tunnel/SSHIOHandler.h"

TransportHandlers AllTransports() {
    return {
        .Ssh = [] { return std::make_unique<TSSHIOHandler>(); },
        .HttpTunnel = MakeHttpTunnel,
    };
}
