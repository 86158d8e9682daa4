/*
 * Keeps one table of the module's value types, with the class, the codes of its columns and cells,
 * and the functions that make, create and send its values. Lookups by storage type find the maker
 * for a cell; lookups by class serve parameters and let a subclass count as its base.
 * AddValueTypes walks the same table, so a row is enough to register a class, its creating
 * function and its code in SPECIFIC.
 */
#include "python/types/ValueTypes.h"

#include <algorithm>
#include <array>

#include "pg/values/TypeCodes.h"
#include "python/TypeDefinition.h"
#include "python/types/DbTypes.h"
#include "python/types/GeometricTypes.h"
#include "python/types/NumericType.h"
#include "python/types/VectorTypes.h"

namespace {

// GetNumeric returns a Ref; this wrapper has the signature that the ToVariant column needs.
Variant NumericToVariant(PyObject* value) { return GetNumeric(value); }

// Make and Create both produce objects: Make from the slice of a cell, Create from the arguments
// of a Python call. ToVariant goes the other way.
struct ValueType {
    PyTypeObject* Type;
    PgDatabaseType DatabaseType;  // of its columns
    TDataType DataType;           // of their cells
    ValueMaker Make;
    Variant (*ToVariant)(PyObject*);
    PyCFunctionWithKeywords Create;  // a function of the module
    const char* CreateName;
    const char* CreateDoc;
};

// The first matching row wins in a lookup, so a storage type or class must not appear in two rows.
constexpr ValueType types[] = {
    {&PointType, dbPoint, dtPgPoint, NewPoint, GeometricToVariant, Create<PointType>, "Point",
     "Creates a `point` from its coordinates: Point(x, y)."},
    {&LineType, dbLine, dtPgLine, NewLine, GeometricToVariant, Create<LineType>, "Line",
     "Creates the `line` ax + by + c = 0: Line(a, b, c)."},
    {&LSegType, dbLSeg, dtPgLSeg, NewLSeg, GeometricToVariant, Create<LSegType>, "Lseg",
     "Creates the segment between two points, an `lseg`: Lseg(start, end)."},
    {&BoxType, dbBox, dtPgBox, NewBox, GeometricToVariant, Create<BoxType>, "Box",
     "Creates a `box`: Box(upperright, lowerleft)."},
    {&CircleType, dbCircle, dtPgCircle, NewCircle, GeometricToVariant, Create<CircleType>, "Circle",
     "Creates a `circle`: Circle(center, radius)."},
    {&PathType, dbPath, dtPgPath, NewPath, GeometricToVariant, Create<PathType>, "Path",
     "Creates a closed `path` from a list of `point` objects, or any path from its text, such as\r\n`[(1,2),(3,4)]`."},
    {&PolygonType, dbPolygon, dtPgPolygon, NewPolygon, GeometricToVariant, Create<PolygonType>, "Polygon",
     "Creates a `polygon` from a list of `point` objects or its text."},
    {&NumericType, dbNumeric, dtPgNumeric, NewNumeric, NumericToVariant, Create<NumericType>, "Numeric",
     "Creates a `numeric` from a `float`, an `int` of 64 bits, or the `str()` of any `int` or `Decimal`."},
    {&VectorType, dbVector, dtVector, NewVector, VectorToVariant, Create<VectorType>, "Vector",
     "Creates a `vector` from a list or tuple of numbers, or its text."},
    {&HalfVectorType, dbHalfVec, dtHalfVector, NewHalfVector, VectorToVariant, Create<HalfVectorType>, "Halfvec",
     "Creates a `halfvec` from a list or tuple of numbers, or its text."},
    {&SparseVectorType, dbSparseVec, dtSparseVector, NewSparseVector, VectorToVariant, Create<SparseVectorType>, "Sparsevec",
     "Creates a `sparsevec`: Sparsevec(dimensions, count, {index: element}), or from its text."},
};

constexpr bool HasPythonType(TDataType type) {
    return std::ranges::any_of(types, [=](const ValueType& item) { return item.DataType == type; });
}
// These storage types pass the check below without a row in the table.
constexpr bool ArrivesAsText(TDataType type) { return type == dtPgInterval || type == dtPgNumericUnconstrained; }
// Stops the build if a storage type with a wire form has neither a row nor an exemption in
// ArrivesAsText.
static_assert(HoldForAll([](TDataType type) {
                  return !HasWireForm(FamilyOf(type)) || ArrivesAsText(type) || HasPythonType(type);
              }),
              "a storage type has no Python type");

const ValueType* FindType(TDataType type) {
    const auto* found = std::ranges::find(types, type, &ValueType::DataType);
    return found == std::end(types) ? nullptr : found;
}

// Of the class itself or the one that it derives from.
const ValueType* FindType(PyTypeObject* type) {
    // A Python class derived from Point has no row itself, but its tp_base has, so it gets
    // Point's. Only tp_base is followed, not the further bases of multiple inheritance.
    for (; type; type = type->tp_base) {
        const auto* found = std::ranges::find(types, type, &ValueType::Type);
        if (found != std::end(types)) return found;
    }
    return nullptr;
}

}  // namespace

void AddValueTypes(PyObject* module) {
    // Python keeps pointers to these definitions while the functions exist, so the array must not
    // be a local one. The empty last entry marks the end for PyModule_AddFunctions.
    static std::array<PyMethodDef, std::size(types) + 1> functions;  // as long as the module; the last one is empty
    std::array<int, std::size(types)> codes;
    for (std::size_t i = 0; i < codes.size(); ++i) {
        const ValueType& item = types[i];
        AddType(module, *item.Type);
        functions[i] = FunctionOf(item.CreateName, item.Create, item.CreateDoc);
        codes[i] = item.DatabaseType;
    }
    Check(PyModule_AddFunctions(module, functions.data()));
    // Needs the codes of all rows and therefore comes after the loop.
    AddAttribute(module, "SPECIFIC", NewDbType("SPECIFIC", codes));
}

ValueMaker FindValueMaker(TDataType type) {
    const ValueType* found = FindType(type);
    return found ? found->Make : nullptr;
}

bool IsContainerType(TDataType type) {
    const ValueType* found = FindType(type);
    // Reads the flag from the class itself, so a class that starts or stops taking part in garbage
    // collection needs no change here.
    return found && PyType_IS_GC(found->Type);
}

TDataType FindValueDataType(PyTypeObject* type) {
    const ValueType* found = FindType(type);
    return found ? found->DataType : dtUnknown;
}

Variant SpecificToVariant(PyObject* value) {
    const ValueType* found = FindType(Py_TYPE(value));
    // The other lookups answer nullptr, false or dtUnknown, but this one throws. FindValueDataType
    // tells beforehand whether a class has a row.
    if (!found) throw Exception("unsupported value type");
    return found->ToVariant(value);
}
