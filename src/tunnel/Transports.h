#pragma once

#include "net/Transport.h"

// Every way to a server that this library knows, for TVkConnection::Handlers.
TransportHandlers AllTransports();
