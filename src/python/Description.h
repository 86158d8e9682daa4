#pragma once

#include <span>
#include <string>

#include "data/DataTypes.h"
#include "pg/values/TypeCodes.h"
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

// What it is made from: a column as the program sees it, also behind a type cast.
struct ResultColumn {
    std::string Name;
    PgDatabaseType DatabaseType;
    TDataType DataType;
    int Length, Scale, Size;
    bool Required;
};
PyRef NewDescription(std::span<const ResultColumn> columns);  // a tuple
