#pragma once

#include "data/convert/ConverterManager.h"
#include "data/convert/DBTypeInfos.h"

// The column types that mapping rules may name, with the names that descriptions show.
extern const TDBTypeInfos PgDBTypeInfos;

// The converters between the common storage types, and those of a dtPgNumeric, which is found in the Cell that Source points at,
// to all other numbers.
const TConverterManager& GetPgConverters();
