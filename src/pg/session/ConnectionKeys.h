#pragma once

#include <span>

#include "access/ConnectionString.h"

// The keys of a PostgreSQL connection string. They lead to members of PgSettings.
extern const std::span<const TConnectionStringParam> PgConnectionKeys;
