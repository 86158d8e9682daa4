#pragma once

#include <memory>

#include "net/Transport.h"
#include "net/Vio.h"

// The way to a server through a script on a web server, for networks that let only HTTP out. Not connected yet.
// The plan's HttpOptions say where the script is; for an https address its handlers make the TLS connection.
std::unique_ptr<TVkVio> MakeHttpTunnel(const TransportPlan& plan);
