#pragma once

#include <atomic>

#include "pg/catalog/Routine.h"
#include "pg/protocol/Protocol.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/CodecSettings.h"

class TPgSQLTransaction;

// One login at a server and what we know of it. Connections may share it.
struct PgSession {
    TPgSQLProtocol Protocol;
    KnownStatements Statements{Protocol};
    KnownRoutines Routines;
    CodecSettings Codec;
    std::atomic<bool> HasEscapesInTexts = false;
    const TPgSQLTransaction* BegunBy = nullptr;  // of the connections that share it, the one whose transaction is open
};
