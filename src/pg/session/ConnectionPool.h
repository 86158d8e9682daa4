#pragma once

#include <memory>

#include "access/ConnectionPool.h"
#include "net/IdlePool.h"
#include "pg/session/Connection.h"

class TPgConnectionParameters final : public TVkConnectionParameters {
public:
    TPgSQLConnection Settings;  // new connections take these; it is never connected itself

    bool Equals(const TPgConnectionParameters& other) const;

    // For the pool
    bool LooksOpen(TPgSQLConnection& connection) const noexcept;
    void Reset(TPgSQLConnection& connection) const;

protected:
    const TVkConnection& GetSettings() const override { return Settings; }
};

// Pools of PostgreSQL connections.
//
//     auto parameters = std::make_shared<TPgConnectionParameters>();
//     parameters->Settings.Server = "localhost";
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
