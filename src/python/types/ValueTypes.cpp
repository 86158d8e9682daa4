#include "python/types/ValueTypes.h"

#include <algorithm>

#include "pg/values/TypeCodes.h"
#include "python/types/GeometricTypes.h"
#include "python/types/NumericType.h"
#include "python/types/VectorTypes.h"

namespace {

Variant NumericToVariant(PyObject* value) { return GetNumeric(value); }
Variant GeometricToVariant(PyObject* value) { return GetGeometricText(value); }
Variant VectorToVariant(PyObject* value) {
    if (IsNullVector(value)) return Variant::NullValue();
    return GetVectorText(value);
}

struct ValueType {
    PyTypeObject* Type;
    TDataType DataType;
    ValueMaker Make;
    Variant (*ToVariant)(PyObject*);
};

constexpr ValueType types[] = {
    {&NumericType, dtPgNumeric, NewNumeric, NumericToVariant},
    {&PointType, dtPgPoint, NewPoint, GeometricToVariant},
    {&LineType, dtPgLine, NewLine, GeometricToVariant},
    {&LSegType, dtPgLSeg, NewLSeg, GeometricToVariant},
    {&BoxType, dtPgBox, NewBox, GeometricToVariant},
    {&CircleType, dtPgCircle, NewCircle, GeometricToVariant},
    {&PathType, dtPgPath, NewPath, GeometricToVariant},
    {&PolygonType, dtPgPolygon, NewPolygon, GeometricToVariant},
    {&VectorType, dtVector, NewVector, VectorToVariant},
    {&HalfVectorType, dtHalfVector, NewHalfVector, VectorToVariant},
    {&SparseVectorType, dtSparseVector, NewSparseVector, VectorToVariant},
};

const ValueType* FindType(PyTypeObject* type) {
    const auto found = std::ranges::find_if(types, [type](const ValueType& item) { return PyType_IsSubtype(type, item.Type); });
    return found == std::end(types) ? nullptr : found;
}

}  // namespace

ValueMaker FindValueMaker(TDataType type) {
    const auto found = std::ranges::find(types, type, &ValueType::DataType);
    return found == std::end(types) ? nullptr : found->Make;
}

bool IsContainerType(TDataType type) {
    const auto found = std::ranges::find(types, type, &ValueType::DataType);
    return found != std::end(types) && PyType_IS_GC(found->Type);
}

TDataType FindValueDataType(PyTypeObject* type) {
    const ValueType* found = FindType(type);
    return found ? found->DataType : dtUnknown;
}

Variant SpecificToVariant(PyObject* value) {
    const ValueType* found = FindType(Py_TYPE(value));
    if (!found) throw Exception("unsupported value type");
    return found->ToVariant(value);
}
