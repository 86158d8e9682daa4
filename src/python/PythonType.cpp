/*
 * Sorts Python objects into the kinds that the driver tells apart, and gives the storage type for
 * those that have one. GetPythonType deals with nullptr and None and leaves the rest to the type
 * of the object, so the values themselves are not looked at. DateTimeCAPI must be filled before
 * the first classification.
 */
#include "python/PythonType.h"

#include "python/Description.h"
#include "python/Module.h"
#include "python/types/Binary.h"
#include "python/types/DbTypes.h"

using enum TPythonType;

TPythonType GetPythonType(PyObject* value) {
    if (!value) return ptUnknown;
    if (value == Py_None) return ptNone;
    return ClassifyPythonTypeObject(Py_TYPE(value));
}

// A subclass counts as its base, so what derives from another type of the list stands before it: bool is an int, too.
TPythonType ClassifyPythonTypeObject(PyTypeObject* type) {
    const auto derives = [type](PyTypeObject* base) { return PyType_IsSubtype(type, base) != 0; };
    if (PyType_HasFeature(type, Py_TPFLAGS_TYPE_SUBCLASS)) return ptType;
    // An exact comparison is enough, since Python allows no subclass of bool.
    if (type == &PyBool_Type) return ptBool;
    if (PyType_HasFeature(type, Py_TPFLAGS_LONG_SUBCLASS)) return ptLong;
    if (PyType_HasFeature(type, Py_TPFLAGS_UNICODE_SUBCLASS)) return ptUnicode;
    if (derives(&PyFloat_Type)) return ptFloat;
    if (PyType_HasFeature(type, Py_TPFLAGS_TUPLE_SUBCLASS)) return ptTuple;
    if (PyType_HasFeature(type, Py_TPFLAGS_LIST_SUBCLASS)) return ptList;
    if (PyType_HasFeature(type, Py_TPFLAGS_DICT_SUBCLASS)) return ptDict;
    if (PyType_HasFeature(type, Py_TPFLAGS_BYTES_SUBCLASS)) return ptBytes;
    if (derives(&BinaryType)) return ptBinary;
    // datetime derives from date: in the other order, a time stamp would be taken for a date and
    // stored as dtDate.
    if (derives(DateTimeCAPI.DateTimeType)) return ptDateTime;
    if (derives(DateTimeCAPI.DateType)) return ptDate;
    if (derives(DateTimeCAPI.TimeType)) return ptTime;
    if (derives(&DbTypeType)) return ptDbType;
    if (derives(&DescriptionType)) return ptDescription;
    if (derives(&SpecificType)) return ptSpecific;
    if (type == &NaNType) return ptNaN;
    if (type == &InfinityType) return ptInfinity;
    if (type == &NegInfinityType) return ptNegInfinity;
    return ptUnknown;
}

// The type alone decides, not the value: 2**70 gives dtInt64 just as 1 does. Containers, None and
// the module's own types for server values end at dtUnknown, so callers have to handle these
// themselves.
TDataType PythonTypeToDataType(TPythonType type) {
    switch (type) {
        case ptLong:
            return dtInt64;
        case ptFloat:
            return dtFloat;
        case ptUnicode:
            return dtString;
        case ptBytes:
            return dtBytes;
        case ptBinary:
            return dtBlob;
        case ptDate:
            return dtDate;
        case ptTime:
            return dtPythonTime;
        case ptDateTime:
            return dtSQLTimeStamp;
        case ptBool:
            return dtBoolean;
        default:
            return dtUnknown;
    }
}
