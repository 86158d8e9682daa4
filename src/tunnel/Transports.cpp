#include "tunnel/Transports.h"

#include "http/Tunnel.h"

TransportHandlers AllTransports() {
    return {
        .HttpTunnel = MakeHttpTunnel,
    };
}
