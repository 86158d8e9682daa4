#pragma once

#include <cstdint>

#include "data/DataTypes.h"
#include "python/PyRef.h"

// What a Python value is to the driver.
enum class TPythonType : std::uint8_t {
    ptUnknown,
    ptNone,
    ptType,
    ptLong,
    ptFloat,
    ptUnicode,
    ptBytes,
    ptBinary,
    ptDate,
    ptTime,
    ptDateTime,
    ptBool,
    ptTuple,
    ptList,
    ptDict,
    ptDbType,
    ptDescription,
    ptSpecific,  // the module's own types for the server's values
    ptNaN,
    ptInfinity,
    ptNegInfinity,
};

TPythonType GetPythonType(PyObject* value);  // nullptr is ptUnknown
TPythonType ClassifyPythonTypeObject(PyTypeObject* type);

// How values of a Python type are stored. dtUnknown for types without a storage type.
TDataType PythonTypeToDataType(TPythonType type);
