#pragma once

#include <span>

#include "access/ConnectionString.h"

// The keys of a PostgreSQL connection string: first those of the transports and the session, then the server's own.
extern const std::span<const TConnectionStringParam> TransportConnectionKeys;
extern const std::span<const TConnectionStringParam> PgConnectionKeys;
