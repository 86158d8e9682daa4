#pragma once

#include <string>

#include "access/Connection.h"

// Connections with equal parameters may stand in for each other, so they share a pool (net/IdlePool.h).
class TVkConnectionParameters {
public:
    virtual ~TVkConnectionParameters() = default;

    int PoolId = 0;                // separates pools that are equal otherwise
    std::string ConnectionString;  // of a caller who opens the connections itself

    int MinPoolSize = 0;
    int MaxPoolSize = 100;
    bool Overflow = false;
    int ConnectionLifeTime = 0;  // milliseconds
    bool Validate = false;

    std::string AsString() const;  // without secrets

protected:
    virtual const TVkConnection& GetSettings() const = 0;  // those of new connections

    bool HasEqualParameters(const TVkConnectionParameters& other) const;
};
