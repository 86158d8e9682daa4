#pragma once

#include "runtime/SecretText.h"

// Connections with equal parameters may stand in for each other, so they share a pool (net/IdlePool.h).
struct TVkConnectionParameters {
    int PoolId = 0;               // separates pools that are equal otherwise
    SecretText ConnectionString;  // of a caller who opens the connections itself

    int MinPoolSize = 0;
    int MaxPoolSize = 100;
    bool Overflow = false;
    int ConnectionLifeTime = 0;  // milliseconds
    bool Validate = false;

    bool operator==(const TVkConnectionParameters&) const = default;
};
