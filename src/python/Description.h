#pragma once

#include <span>
#include <string>

#include "data/DataTypes.h"
#include "pg/values/TypeCodes.h"
#include "python/PyRef.h"

// One column of a cursor's description, a sequence of seven.
struct DescriptionObject {
    enum Field { Name, TypeCode, DisplaySize, InternalSize, Precision, Scale, NullOk, Count };

    PyObject_HEAD PyObject* Fields[Count];  // a str, the int of the database type, and ints, True, or None
};
extern PyTypeObject DescriptionType;

// What it is made from: a column as the program sees it, also behind a type cast.
struct ResultColumn {
    std::string Name;
    PgDatabaseType DatabaseType;
    TDataType DataType;
    int Length, Size;
};
PyRef NewDescription(std::span<const ResultColumn> columns);  // a tuple
