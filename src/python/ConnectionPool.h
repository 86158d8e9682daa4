#pragma once

#include <memory>

#include "pg/session/ConnectionPool.h"
#include "python/ConnectionString.h"
#include "python/PyRef.h"

using SessionPool = TPgConnectionPoolManager::Pool;

// The pool for sessions with these settings; nullptr for those without one, and while the program has not enabled pooling.
// Needs the interpreter lock.
std::shared_ptr<SessionPool> FindSessionPool(const PythonSettings& settings);

// The attribute connection_pool of the module.
PyRef NewConnectionPooling();

extern PyTypeObject ConnectionPoolType;     // the settings of one pool
extern PyTypeObject ConnectionPoolingType;  // the settings of pool 0, the switch, and the way to other pools
