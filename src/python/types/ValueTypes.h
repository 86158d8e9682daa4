#pragma once

#include <string_view>

#include "data/DataTypes.h"
#include "python/PyRef.h"
#include "runtime/Variant.h"

// The seam between cursors and the module's own value types: numeric, the geometric types and the vectors. All that the module
// says and does about one of them follows from its row in ValueTypes.cpp.

// The types themselves, the functions that make their objects, and SPECIFIC, which stands for their columns.
void AddValueTypes(PyObject* module);

// Makes a value from the slice that a cell of the type holds (pg/values/StorageTypes.h). A new reference, or nullptr with the
// interpreter's error set; nothing is thrown, and no Python code runs.
using ValueMaker = PyObject* (*)(std::string_view slice);
ValueMaker FindValueMaker(TDataType type);  // nullptr for types without a class here
bool IsContainerType(TDataType type);       // whether the collector looks at objects of the class

// The storage type of such a class or its subclass; dtUnknown for others.
TDataType FindValueDataType(PyTypeObject* type);

// What a parameter sends for such a value. The server returns an equal one.
Variant SpecificToVariant(PyObject* value);
