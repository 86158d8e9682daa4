#pragma once

#include <span>
#include <string>
#include <vector>

#include "python/PyRef.h"
#include "runtime/Variant.h"

// The values of one execution, taken from Python objects: for each parameter one value a row.
struct ParamValues {
    Py_ssize_t Rows = 1;
    std::vector<std::vector<Variant>> Params;
};

// `parameters` is what a program passes: one row of values, by position or by name, or with `many` a sequence of rows.
// nullptr stands for none. `inputSizes` is the tuple of setinputsizes(), or nullptr.
ParamValues BindParams(std::span<const std::string> names, PyObject* parameters, bool many, PyObject* inputSizes);

// What is sent for one value.
Variant PythonToVariant(PyObject* value);
