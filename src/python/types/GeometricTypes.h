#pragma once

#include <string_view>

#include "python/PyRef.h"
#include "runtime/Variant.h"

// The Python forms of the server's geometric values.
extern PyTypeObject GeometricType;  // their common base
extern PyTypeObject PointType, LineType, LSegType, BoxType, CircleType, PathType, PolygonType;

// ValueMakers
PyObject* NewPoint(std::string_view wire);
PyObject* NewLine(std::string_view wire);
PyObject* NewLSeg(std::string_view wire);
PyObject* NewBox(std::string_view wire);
PyObject* NewCircle(std::string_view wire);
PyObject* NewPath(std::string_view wire);
PyObject* NewPolygon(std::string_view wire);

Variant GeometricToVariant(PyObject* value);
