#pragma once

#include <memory>

#include "access/ConnectionPool.h"
#include "data/BusyHooks.h"
#include "net/IdlePool.h"
#include "pg/session/Connection.h"

// Settings and Handlers are those of new connections.
struct TPgConnectionParameters final : TVkConnectionParameters, PgLoginPlan {
    decltype(TVkConnection::OnError) OnError;  // of every user's connection, from before it connects

    bool Equals(const TPgConnectionParameters& other) const;
    // For messages: who connects where, and what the pool is like. Each item ends with a carriage return.
    std::string AsString() const;

    // For the pool
    static constexpr bool KeepsMinimum = true;
    static bool LooksOpen(TPgSQLConnection& connection) { return connection.LooksOpen(); }
    void Reset(TPgSQLConnection& connection) const;
    bool IsLogin(const PgLoginPlan& plan) const;  // a new session would be the same

private:
    bool SharesPool(const PgLoginPlan& other) const;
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

    // An open connection with these settings. Waits while MaxPoolSize are in use. The parameters are copied first: the program
    // may change its own at any time afterwards, for the next connection.
    Lease GetConnection(const std::shared_ptr<const TPgConnectionParameters>& parameters);
};

// Inline, so that only programs that call it are linked with what a connection of theirs can make.
inline TPgConnectionPoolManager::Lease TPgConnectionPoolManager::GetConnection(
    const std::shared_ptr<const TPgConnectionParameters>& parameters) {
    const auto wanted = std::make_shared<const TPgConnectionParameters>(*parameters);
    Lease lease = FindPool(wanted)->Take();
    if (!lease.Connection) lease.Connection = std::make_shared<TPgSQLConnection>();
    auto& connection = *lease.Connection;
    if (const auto plan = connection.GetLoginPlan(); plan && !wanted->IsLogin(*plan)) connection.Disconnect();
    connection.Settings = wanted->Settings;
    connection.Handlers = wanted->Handlers;
    connection.OnError = wanted->OnError;
    const BusyTime busy;
    connection.Connect();
    return lease;
}
