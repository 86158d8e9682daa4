#pragma once

#include "access/ConnectionString.h"
#include "pg/protocol/Settings.h"

// What connect() is told.
struct PythonSettings : PgSettings {
    bool Autocommit = true;
    bool DisablePooling = false;
    int PoolId = 0;
};

// Reads and writes the connection strings of connect().
const TConnectionStringBuilder& GetConnectionStringBuilder();
