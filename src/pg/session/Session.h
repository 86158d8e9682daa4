#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "pg/catalog/Routine.h"
#include "pg/format/TypeRegistry.h"
#include "pg/protocol/Protocol.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/CodecSettings.h"

class TPgSQLTransaction;

// One login at a server, and what the server says by itself. Connections may share a session.
struct PgSession {
    TPgSQLProtocol Protocol;
    CodecSettings Codec;
    std::atomic<bool> HasEscapesInTexts = false;
    const TPgSQLTransaction* BegunBy = nullptr;  // of the connections that share it, the one whose transaction is open
};

// What a connection has learned of its server. The next login may reach another one, and begins with nothing.
struct PgKnowledge {
    PgKnowledge(TPgSQLProtocol& protocol, const PgTypeOptions& options)
        : Statements(ServerPlans([&] { return protocol.KeepsPlans(); }, [&](auto& name) { protocol.CloseStatementLater(name); })),
          Types(options) {}

    KnownStatements Statements;
    KnownRoutines Routines;
    TPgSQLTypes Types;
    std::optional<std::int32_t> MoneyUnit;  // what an amount of 1 travels as: 100 cents, but 1 yen
};
