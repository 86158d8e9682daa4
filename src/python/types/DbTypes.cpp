/*
 * Makes the column type families that a program compares with type codes, and the objects for NaN
 * and the infinities. A family keeps a dict from code to name, which gives its text, length and
 * items, and a span of further codes that compare equal but are no items. NewDbType fills a family
 * made by the same New that Python calls; the type must be readied before, since that gives it
 * tp_alloc. The special numbers are static objects, handed out by reference.
 */
#include "python/types/DbTypes.h"

#include <structmember.h>

#include <algorithm>

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/PythonType.h"
#include "python/TypeDefinition.h"
#include "python/types/NumericType.h"

namespace {

DbTypeObject& Of(PyObject* self) { return *reinterpret_cast<DbTypeObject*>(self); }

PyObject* New(PyTypeObject* type, PyObject*, PyObject*) {
    return Guard([&] {
        // The memory starts as zeros, so a family that the program makes itself has no name and no
        // further codes, and one whose dict fails can still be released.
        PyRef dbType = Check(type->tp_alloc(type, 0));
        Of(dbType.Get()).Values = Check(PyDict_New()).Release();
        return dbType;
    });
}

PyObject* Str(PyObject* self) { return PyObject_Str(Of(self).Values); }

Py_ssize_t Length(PyObject* self) { return PyDict_Size(Of(self).Values); }

PyObject* Item(PyObject* self, Py_ssize_t index) {
    return Guard([&] {
        // The items are (code, name) pairs in the order in which the codes were added.
        const PyRef items = Check(PyDict_Items(Of(self).Values));
        // PySequence_GetItem has already added the length to a negative index: with 3 items, -1
        // arrives as 2, and -4 as -1, which is refused. The IndexError also ends a for loop, as
        // the type has no iterator of its own.
        if (index < 0 || index >= PyList_GET_SIZE(items.Get())) RaisePython(PyExc_IndexError, "index out of range");
        return PyRef::Borrow(PyList_GET_ITEM(items.Get(), index));
    });
}

int Contains(PyObject* self, PyObject* value) {
    return Guard([&] {
        PyObject* values = Of(self).Values;
        // An int is looked up among the codes, a str among the names. The codes in AlsoEqual do
        // not count here, though the family equals them.
        switch (GetPythonType(value)) {
            case TPythonType::ptLong:
                return Check(PyDict_Contains(values, value));
            case TPythonType::ptUnicode:
                return Check(PySequence_Contains(Check(PyDict_Values(values)).Get(), value));
            default:
                throw DbApiError(NotSupportedError, "incorrect argument type");
        }
    });
}

bool Describes(const DbTypeObject& family, PyObject* code) {
    if (Check(PyDict_Contains(family.Values, code))) return true;
    return std::ranges::any_of(family.AlsoEqual, [&](int other) {
        // Compared as Python ints, a code too large for a C int is simply unequal and causes no
        // overflow error.
        return Check(PyObject_RichCompareBool(code, Check(PyLong_FromLong(other)).Get(), Py_EQ)) != 0;
    });
}

// A type object equals the code of each type that it describes.
PyObject* Compare(PyObject* self, PyObject* other, int operation) {
    return Guard([&] {
        const bool isCode = GetPythonType(other) == TPythonType::ptLong;
        // Two different families get NotImplemented from both sides, and Python then falls back on
        // identity: they are unequal.
        if ((!isCode && self != other) || (operation != Py_EQ && operation != Py_NE)) return PyRef::Borrow(Py_NotImplemented);
        const bool isEqual = !isCode || Describes(Of(self), other);
        return PyRef::Borrow(isEqual == (operation == Py_EQ) ? Py_True : Py_False);
    });
}

// A type with its own comparison but no hash would be unhashable in Python. This hash goes by
// identity and has nothing to do with that of a code which equals the object.
Py_hash_t Hash(PyObject* self) { return PyBaseObject_Type.tp_hash(self); }

PySequenceMethods sequence = {.sq_length = Length, .sq_item = Item, .sq_contains = Contains};
// Python asks the mapping slot for a subscript before the sequence slot, which is how slices get
// in.
PyMappingMethods subscripts = {.mp_length = Length, .mp_subscript = GetItemOrSlice};

PyMemberDef members[] = {
    {"name", T_STRING, offsetof(DbTypeObject, Name), READONLY, "The name of the type object."},
    {"values", T_OBJECT, offsetof(DbTypeObject, Values), READONLY, "Its database types, a dict from type code to name."},
    {}};

PyObject* CompareNaN(PyObject* self, PyObject* other, int operation) {
    if (PyObject_TypeCheck(other, &NumericType)) return PyRef::Borrow(Py_NotImplemented).Release();  // it compares itself
    const bool isSame = GetPythonType(self) == TPythonType::ptNaN && GetPythonType(other) == TPythonType::ptNaN;
    // An order gives False here and no TypeError: NaN < 1 is False, and so is NaN != NaN.
    return PyBool_FromLong((operation == Py_EQ && isSame) || (operation == Py_NE && !isSame));
}

PyObject* NegateInfinity(PyObject*) { return PyRef::Borrow(&NegInfinityObject.ob_base).Release(); }

PyNumberMethods infinityNumber = {.nb_negative = NegateInfinity};

constexpr auto flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE;

constexpr HelpText doc = R"(A group of column types. It equals the `type_code` of each column that belongs to it:
`cursor.description[0].type_code == postgresql.NUMBER`. `addtypecast()` takes it for all these
columns.

STRING - texts, and what arrives as text.
BINARY - `bytea` and `text`.
NUMBER - numbers.
DATETIME - dates and times.
ROWID - UUIDs.
SPECIFIC - columns whose values have a type of this module, such as `numeric` and `point`.)";

}  // namespace

// The head starts with one reference that nobody gives back, so balanced use does not bring the
// count to zero and free static memory.
PyVarObject NaNObject = {PyObject_HEAD_INIT(&NaNType) 0}, InfinityObject = {PyObject_HEAD_INIT(&InfinityType) 0},
            NegInfinityObject = {PyObject_HEAD_INIT(&NegInfinityType) 0};

PyTypeObject DbTypeType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.dbtype",
    .tp_basicsize = sizeof(DbTypeObject),
    .tp_dealloc = Deallocate<DbTypeObject, &DbTypeObject::Values>,
    .tp_as_sequence = &sequence,
    .tp_as_mapping = &subscripts,
    .tp_hash = Hash,
    .tp_str = Str,
    .tp_flags = flags,
    .tp_doc = doc,
    .tp_richcompare = Compare,
    .tp_members = members,
    .tp_new = New,
};

PyTypeObject SpecificType =
    MakeType<PyObject>("postgresql.specific",
                       "The base of the module's types for values that only this server has: `numeric`, the\r\n"
                       "geometric types, and the vectors.",
                       PyBaseObject_Type);

PyTypeObject NaNType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.NaN",
    .tp_basicsize = sizeof(PyObject),
    .tp_flags = flags,
    .tp_doc = "The type of `postgresql.NaN`, which stands for \"not a number\" in numeric parameters. It equals itself.",
    .tp_richcompare = CompareNaN,
    .tp_new = PyType_GenericNew,
};

PyTypeObject InfinityType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.Infinity",
    .tp_basicsize = sizeof(PyObject),
    .tp_as_number = &infinityNumber,
    .tp_flags = flags,
    .tp_doc =
        "The type of `postgresql.Infinity`, which stands for infinity in numeric parameters.\r\n"
        "`-postgresql.Infinity` is the negative one. Infinite dates are passed as text.",
    .tp_new = PyType_GenericNew,
};

PyTypeObject NegInfinityType =
    MakeType<PyObject>("postgresql.-Infinity", "The type of `-postgresql.Infinity`.", PyBaseObject_Type);

PyRef NewDbType(const char* name, std::span<const int> codes, std::span<const int> alsoEqual) {
    PyRef dbType = Check(New(&DbTypeType, nullptr, nullptr));
    // The pointer is stored, not the text, so the name must live as long as the family.
    Of(dbType.Get()).Name = name;
    Of(dbType.Get()).AlsoEqual = alsoEqual;
    for (const int code : codes) {
        const TDBTypeInfo* type = PgDBTypeInfos.FindTypeInfo(code);
        if (!type) throw DbApiError(ImportError, "cannot find type info for " + std::to_string(code));
        const PyRef number = Check(PyLong_FromLong(code)), typeName = NewText(type->Name);
        Check(PyDict_SetItem(Of(dbType.Get()).Values, number.Get(), typeName.Get()));
    }
    return dbType;
}
