#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pg/values/CodecSettings.h"
#include "python/PyRef.h"
#include "python/PythonType.h"
#include "runtime/Variant.h"

// What setinputsizes() says of one parameter.
struct InputSize {
    TPythonType Type;                               // ptUnknown: nothing
    TDataType DataType = dtUnknown;                 // of the module's own types
    bool IsValid = true;                            // else the next execution complains
    std::shared_ptr<const CodecSettings> Settings;  // of the session that runs the statement: they tell what a text means
};
using InputSizes = std::vector<InputSize>;

InputSizes ReadInputSizes(PyObject* tuple);
void CheckInputSizes(const InputSizes& sizes, std::size_t count);  // raises when they are not for `count` parameters

// The values of one execution, taken from Python objects: for each parameter one value a row.
struct ParamValues {
    Py_ssize_t Rows = 1;
    std::vector<std::vector<Variant>> Params;
};

// `parameters` is what a program passes: one row of values, by position or by name, or with `many` a sequence of rows.
// nullptr stands for none. `sizes` may be nullptr.
//
// Any Python code may run meanwhile, also such that executes or closes the cursor that wants the values.
ParamValues BindParams(std::span<const std::string> names, PyObject* parameters, bool many, const InputSizes* sizes);

// What is sent for one value.
Variant PythonToVariant(PyObject* value);

// A value as the type that is declared for it; raises when it cannot be one.
Variant ConvertTo(const InputSize& size, Variant value);
