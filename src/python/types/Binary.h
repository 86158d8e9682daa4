#pragma once

#include <string_view>

#include "python/PyRef.h"

// Bytes as the DB-API wants them: the Python value of bytea columns.
struct BinaryObject {
    PyObject_HEAD PyObject* Value;  // bytes, or nullptr
};
extern PyTypeObject BinaryType;

PyObject* NewBinary(std::string_view bytes);  // a new reference, or nullptr with the interpreter's error set
std::string_view GetBinaryData(PyObject* binary);
