#pragma once

#include <vector>

#include "data/convert/MapRules.h"
#include "python/PyRef.h"

// The rules that the arguments of addtypecast() stand for. Touches no connection, so the caller can take its mutex afterwards.
std::vector<TVkMapRule> ParseTypeCasts(PyObject* args);
