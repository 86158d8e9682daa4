#pragma once

#include "net/IOHandler.h"

// TLS between the session and whatever transport is below: TCP, an SSH tunnel, an HTTP tunnel.
namespace TSSLIOHandler {

// Reads the certificates and keys that the options name, so that a wrong file is told before anything is sent.
std::unique_ptr<TVkIOHandle> Connect(const TransportPlan& plan, std::stop_token stop);

}  // namespace TSSLIOHandler
