#pragma once

#include <stop_token>
#include <string>

#include "net/Transport.h"
#include "runtime/Bytes.h"

struct FetchLimits {
    int Milliseconds = 15000;  // for everything: looking up the host, connecting, redirections, the last byte
    std::size_t Size = 16 * 1024 * 1024;
};

// The document at an address, for instance a revocation list. Redirections are followed on the host that the address names:
// whoever answers for it sends nobody to other ones.
//
//     Bytes list = Fetch("http://crl.example.org/ca.crl", {.Milliseconds = deadline.Left()});
//
// Raises HttpException, SocketException, also when time is over, or OperationCanceledException when stop is asked for.
// Without a handler for TLS, addresses that need it fail: so a look-up from within a TLS handshake never starts another one.
Bytes Fetch(const std::string& url, FetchLimits limits = {}, const TProxyOptions& proxy = {}, std::stop_token stop = {},
            const TransportHandlers& handlers = {});
