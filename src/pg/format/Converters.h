#pragma once

#include "data/convert/ConverterManager.h"

// The converters between the common storage types, and those of a dtPgNumeric, which is found in the Cell that Source points at,
// to all other numbers.
const TConverterManager& GetPgConverters();
