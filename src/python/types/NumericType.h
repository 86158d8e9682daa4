#pragma once

#include <cstdint>
#include <string_view>

#include "pg/values/Numeric.h"
#include "python/PyRef.h"

// The Python form of a NUMERIC value. Fields are those of TPgNumeric.
//
// Large results hold hundreds of thousands of them, so a value of up to 20 digits carries its groups along, and the tuple that
// programs see as `digits` is only made when somebody looks at it. For the same reason the garbage collector does not know them:
// it would add a third to each, for the sake of programs that put a value into its own digits.
struct NumericObject {
    static constexpr std::size_t MaxInlineGroups = 5;

    PyObject_HEAD int Weight;
    int Scale;
    int Sign;
    std::uint16_t GroupCount;  // counts while Digits is missing
    std::uint16_t Groups[MaxInlineGroups];
    PyObject* Digits;  // any object, since programs can set it; normally a tuple of groups
};
extern PyTypeObject NumericType;

PyObject* NewNumeric(std::string_view wire);  // a ValueMaker

// The value of a numeric object. Raises when a program has filled it with something else.
Ref<TPgNumeric> GetNumeric(PyObject* value);
