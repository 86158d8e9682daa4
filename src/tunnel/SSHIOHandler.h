#pragma once

#include "net/IOHandler.h"

// Carries a connection through an SSH server: no ssh program, no forwarded port.
//
// The server is known by SSHOptions.ServerKey, or else by the key it showed on the first connection. That key is kept in the
// folder SSHOptions.Path; only public keys are ever written.
namespace TSSHIOHandler {

std::unique_ptr<TVkIOHandle> Connect(const TransportPlan& plan, std::stop_token stop);

}  // namespace TSSHIOHandler
