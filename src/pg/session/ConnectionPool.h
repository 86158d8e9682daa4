#pragma once

#include <memory>

#include "access/ConnectionPool.h"
#include "data/BusyHooks.h"
#include "net/IdlePool.h"
#include "pg/session/Connection.h"

struct TPgConnectionParameters final : TVkConnectionParameters {
    PgSettings Settings;  // of new connections
    // Those that are plain functions are compared. Of others nobody knows whether they do the same: connections share a pool only
    // when they were asked for with the same parameters object.
    TransportHandlers Handlers;
    decltype(TVkConnection::OnError) OnError;  // of every user's connection, from before it connects

    bool Equals(const TPgConnectionParameters& other) const;
    // For messages: who connects where, and what the pool is like. Each item ends with a carriage return.
    std::string AsString() const;

    // For the pool
    static constexpr bool KeepsMinimum = true;
    static bool LooksOpen(TPgSQLConnection& connection) { return connection.LooksOpen(); }
    void Reset(TPgSQLConnection& connection) const;
    bool IsLogin(const PgSettings& settings) const;
};

// Pools of PostgreSQL connections.
//
//     auto parameters = std::make_shared<TPgConnectionParameters>();
//     parameters->Settings.Host = "localhost";
//     TPgConnectionPoolManager pools;
//     auto lease = pools.GetConnection(parameters);
//     ...  // use *lease.Connection
//     lease.GiveBack();
class TPgConnectionPoolManager : public IdlePools<TPgSQLConnection, TPgConnectionParameters> {
public:
    using IdlePools::IdlePools;

    // An open connection with these settings. Waits while MaxPoolSize are in use.
    Lease GetConnection(const std::shared_ptr<const TPgConnectionParameters>& parameters);
};

// Inline, so that only programs that call it are linked with what a connection of theirs can make.
inline TPgConnectionPoolManager::Lease TPgConnectionPoolManager::GetConnection(
    const std::shared_ptr<const TPgConnectionParameters>& parameters) {
    Lease lease = FindPool(parameters)->Take();
    if (!lease.Connection) lease.Connection = std::make_shared<TPgSQLConnection>();
    if (!parameters->IsLogin(lease.Connection->Settings)) lease.Connection->Disconnect();
    lease.Connection->Settings = parameters->Settings;
    lease.Connection->Handlers = parameters->Handlers;
    lease.Connection->OnError = parameters->OnError;
    const BusyTime busy;
    lease.Connection->Connect();
    return lease;
}
