#pragma once

#include <string>
#include <string_view>

#include "python/PyRef.h"

// The Python forms of the pgvector extension's values.
extern PyTypeObject VectorType, HalfVectorType, SparseVectorType;

// ValueMakers. The slice is the server's text.
PyObject* NewVector(std::string_view text);
PyObject* NewHalfVector(std::string_view text);
PyObject* NewSparseVector(std::string_view text);

bool IsNullVector(PyObject* value);
// What the server reads back as the same value. Raises when a program has filled the object with something else.
std::string GetVectorText(PyObject* value);
