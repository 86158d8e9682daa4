#pragma once

#include <string_view>

#include "python/PyRef.h"
#include "runtime/Variant.h"

// The Python forms of the pgvector extension's values.
extern PyTypeObject VectorType, HalfVectorType, SparseVectorType;

// ValueMakers. The slice is the server's text.
PyObject* NewVector(std::string_view text);
PyObject* NewHalfVector(std::string_view text);
PyObject* NewSparseVector(std::string_view text);

Variant VectorToVariant(PyObject* value);
