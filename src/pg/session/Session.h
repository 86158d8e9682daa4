#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "net/Transport.h"
#include "pg/catalog/Routine.h"
#include "pg/format/TypeRegistry.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/protocol/Protocol.h"
#include "pg/session/KnownStatements.h"
#include "pg/session/SideReaders.h"
#include "pg/values/CodecSettings.h"

// All that a session is opened with. Whoever would open one with an equal plan can use this one instead.
struct PgLoginPlan {
    PgSettings Settings;
    TransportHandlers Handlers;

    bool operator==(const PgLoginPlan&) const = default;
};

// A login at a server, and what the server says by itself. Connections may share it. The next login reuses this object.
struct PgSession {
    TPgSQLProtocol Protocol;
    CodecSettings Codec;
    std::atomic<bool> HasEscapesInTexts = false;
    PgSideReaders SideReaders;
};

// What a connection has learned of its server. The next login may reach another one, and begins with nothing.
struct PgKnowledge {
    PgKnowledge(TPgSQLProtocol& protocol, const PgTypeOptions& options)
        : LargeObjects(protocol),
          Types(options),
          Statements(ServerPlans([&] { return protocol.KeepsPlans() ? "PRSTMT" + protocol.NewName() : std::string(); },
                                 [&](auto& name) { protocol.CloseStatementLater(name); })) {}

    TPgSQLLargeObjectsAPI LargeObjects;
    TPgSQLTypes Types;
    KnownStatements Statements;
    KnownRoutines Routines;
    MoneyForm Money;
    std::optional<std::uint64_t> MoneyChanges;  // of the session, when the server was asked for that form; a SET may change it
    std::shared_ptr<const ZoneAbbreviations> Abbreviations;
    std::optional<std::uint64_t> AbbreviationChanges;  // the same for these
};
