#pragma once

#include <span>

#include "pg/statement/RowReader.h"
#include "python/PyRef.h"

// One column of a cursor's description, a sequence of seven.
struct DescriptionObject {
    PyObject_HEAD PyObject* Name;  // str
    int TypeCode;                  // of the database type
    PyObject* DisplaySize;         // these are an int, a bool, or None
    PyObject* InternalSize;
    PyObject* Precision;
    PyObject* Scale;
    PyObject* NullOk;
};
extern PyTypeObject DescriptionType;

PyRef NewDescription(std::span<const TPgSQLFieldDesc> columns);  // a tuple
