#pragma once

#include "data/convert/ConverterManager.h"

// The converters between the common storage types, and from dtPgNumeric to all other numbers. Source of a dtPgNumeric points at
// its Cell.
const TConverterManager& GetPgConverters();
