#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "pg/protocol/Protocol.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/CodecSettings.h"

class TPgSQLTransaction;
struct PgRoutine;

// What the catalog said about the routines that were called, by the names that the program used.
using KnownRoutines = std::map<std::string, std::shared_ptr<const std::vector<PgRoutine>>, std::less<>>;

// One login at a server and what we know of it. Connections may share it.
struct PgSession {
    TPgSQLProtocol Protocol;
    KnownStatements Statements{Protocol};
    KnownRoutines Routines;
    CodecSettings Codec;
    std::atomic<bool> HasEscapesInTexts = false;
    const TPgSQLTransaction* BegunBy = nullptr;  // of the connections that share it, the one whose transaction is open
};
