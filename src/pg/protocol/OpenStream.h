#pragma once

#include "pg/protocol/MessageStream.h"
#include "pg/protocol/Settings.h"

struct TransportPlan;

// A stream to the server, encrypted as the mode has it, on which nothing was said yet. Raises EPgError when the server is not
// reached, or TLS does not come about.
TPgSQLNet OpenStream(const TransportPlan& plan, TSSLMode mode);
