#pragma once

#include <memory>
#include <stop_token>

#include "net/ConnectionOptions.h"
#include "runtime/EventHandler.h"

class TVkIOHandle;
class TVkVio;
struct TransportPlan;
struct TQsSSLClientOptions;
struct TQsSSLSessionInfo;

// Opens a way to plan.Host and plan.Port, such as TLS or an SSH tunnel. TLS is still off. Raises when that fails, and soon after
// stop was asked.
using TVkIOHandler = EventHandler<std::unique_ptr<TVkIOHandle>(const TransportPlan& plan, std::stop_token stop)>;

// Functions that open the transports of the folders above. The creator of a connection hands them in; a connection that needs a
// missing one fails.
struct TransportHandlers {
    TVkIOHandler Ssh;
    TVkIOHandler Tls;
    EventHandler<std::unique_ptr<TVkVio>(const TransportPlan& plan)> HttpTunnel;  // not connected yet
    std::shared_ptr<const TQsSSLClientOptions> TlsOptions;                        // for Tls; nullptr: those of the database

    bool operator==(const TransportHandlers&) const = default;
};

// Everything needed to reach a server, any number of times: first connect, retry, cancel. Make it const and share it.
struct TransportPlan : TransportOptions {
    TransportHandlers Handlers;
    bool IsToGateway = false;  // Host is not the server, but on the way there: see TVkVioTcp::SetIsGateway
    // The TLS session of an earlier connection to the same server, to be resumed if its certificate is still good enough.
    std::shared_ptr<const TQsSSLSessionInfo> SessionInfo;

    bool operator==(const TransportPlan&) const = default;

    // A new connected stream that owns everything below it. With TLS the stream can SetIsSecure(true), and is still in the
    // clear. Raises SocketException when the server is not reached, NotSupportedException when a handler is missing. A stop
    // that is asked for meanwhile ends the attempt.
    //
    // Each transport opens the one below it in the same way: TLS runs over Open(false), SSH over ToGateway().Open(false),
    // and the lowest is the HTTP tunnel or TCP.
    std::unique_ptr<TVkVio> Open(bool withTls, std::stop_token stop = {}) const;
    TransportPlan ToGateway() const;  // the way to the SSH server
};
