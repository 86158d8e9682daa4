#pragma once

#include <span>

#include "python/PyRef.h"

// A family of column types, as the DB-API wants to tell them apart: STRING, NUMBER...
struct DbTypeObject {
    PyObject_HEAD const char* Name;
    PyObject* Values;                // dict: type code to type name
    std::span<const int> AlsoEqual;  // codes of other families that compare equal
};
extern PyTypeObject DbTypeType;
// `alsoEqual` lives for ever.
PyRef NewDbType(const char* name, std::span<const int> codes, std::span<const int> alsoEqual = {});

// The base of all types that stand for the server's own values.
extern PyTypeObject SpecificType;

// Numbers that an int cannot be. There is one object of each type.
extern PyTypeObject NaNType, InfinityType, NegInfinityType;
extern PyObject *NaNObject, *InfinityObject, *NegInfinityObject;
