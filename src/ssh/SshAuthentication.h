#pragma once

#include "ssh/SshTransport.h"
#include "ssh/SshTypes.h"

// Logs the user in (RFC 4252, 4256, 8308, 8332), in the way that parameters.Authentication says. Raises seAuthenticationFailed
// with the methods that the server would have taken.
void AuthenticateUser(const TSshConnectionParameters& parameters, SshTransport& transport, std::span<const std::byte> sessionId);
