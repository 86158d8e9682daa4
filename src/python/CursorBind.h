#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pg/values/CodecSettings.h"
#include "python/PyRef.h"
#include "python/PythonType.h"
#include "runtime/Variant.h"

// What setinputsizes() says of one parameter.
struct InputSize {
    TPythonType Type;                // ptUnknown: nothing
    TDataType DataType = dtUnknown;  // how such values are stored
    bool IsValid = true;             // else the next execution complains
};
struct InputSizes {
    std::vector<InputSize> Params;
    CodecSettings Settings = {};  // of the session that runs the statement: they tell what a text means
};

InputSizes ReadInputSizes(PyObject* tuple);
void CheckInputSizes(const InputSizes& sizes, std::size_t count);  // raises when they are not for `count` parameters

// The values of one execution, taken from Python objects: for each parameter one value a row.
struct ParamValues {
    Py_ssize_t Rows = 0;
    std::vector<std::vector<Variant>> Params;
};

// `parameters` is what a program passes: one row of values, by position or by name, or with `many` a sequence of rows.
// nullptr stands for none.
//
// Any Python code may run meanwhile, also such that executes or closes the cursor that wants the values.
ParamValues BindParams(std::span<const std::string> names, PyObject* parameters, bool many,
                       const std::optional<InputSizes>& sizes);

// What is sent for one value.
Variant PythonToVariant(PyObject* value);

// A value as the type that is declared for the parameter; raises when it cannot be one.
Variant ConvertTo(const InputSizes& sizes, std::size_t param, Variant value);
