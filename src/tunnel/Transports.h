#pragma once

#include "net/Transport.h"

// Every way to a server that this library knows, for TVkConnection::Handlers, HTTP requests and WebSockets.
TransportHandlers AllTransports(std::shared_ptr<const TQsSSLClientOptions> tlsOptions = nullptr);
