#pragma once

#include "data/DBTypeInfos.h"

// The column types that mapping rules may name, with the names that descriptions show.
extern const TDBTypeInfos PgDBTypeInfos;
