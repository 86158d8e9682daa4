#pragma once

#include "data/convert/MapRules.h"
#include "python/Connection.h"

// Adds what the arguments of addtypecast() stand for to rules that belong to the connection's mutex.
void AddTypeCasts(TPythonPostgreSQLConnection& connection, TVkMapRules& rules, PyObject* args);
