#include "python/types/VectorTypes.h"

#include <structmember.h>

#include <algorithm>
#include <cmath>

#include "pg/values/Vector.h"
#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/PythonSequence.h"
#include "python/TypeDefinition.h"
#include "python/types/DbTypes.h"
#include "runtime/Number.h"

namespace {

struct VectorObject {
    PyObject_HEAD int Dimensions;
    int Count;        // of a sparse vector: elements in Value
    int Scale;        // decimals that str() shows
    PyObject* Value;  // a list of floats; a dict from index to float for a sparse vector; None or nullptr for null
};

VectorObject& Of(PyObject* self) { return *reinterpret_cast<VectorObject*>(self); }

constexpr int DefaultScale = 5, HalfDefaultScale = 2;

void Set(VectorObject& vector, int dimensions, int count, int scale, PyRef value) {
    vector.Dimensions = dimensions;
    vector.Count = count;
    vector.Scale = scale;
    SetMember(vector.Value, std::move(value));
}

// Elements that are not held in single precision arrive by their text of 15 digits.
double ByText(double value) { return std::isfinite(value) ? ParseDouble(FloatToText(value, 15)) : value; }

PyRef MakeList(const TPgBaseVector& vector, bool byText) {
    const auto& items = vector.GetIndexedValues();
    PyRef list = Check(PyList_New(std::ssize(items)));
    for (std::size_t i = 0; i < items.size(); ++i) {
        const double value = byText ? ByText(items[i].Value) : items[i].Value;
        PyList_SET_ITEM(list.Get(), static_cast<Py_ssize_t>(i), Check(PyFloat_FromDouble(value)).Release());
    }
    return list;
}

PyRef MakeDict(const TPgBaseVector& vector) {
    PyRef dict = Check(PyDict_New());
    for (const auto& item : vector.GetIndexedValues()) {
        const PyRef index = Check(PyLong_FromUnsignedLong(item.Index)), value = Check(PyFloat_FromDouble(ByText(item.Value)));
        Check(PyDict_SetItem(dict.Get(), index.Get(), value.Get()));
    }
    return dict;
}

template <class T> T ParseValue(PyObject* text) {
    T value;
    try {
        value.SetAsString(GetText(text));
    } catch (const Exception&) {
        RaiseMisuse("invalid argument");
    }
    return value;
}

// Constructors

template <class Value> int InitDense(PyObject* self, PyObject* args, PyObject* keywords, PyTypeObject& type, int defaultScale) {
    constexpr bool isHalf = std::is_same_v<Value, TPgHalfVector>;
    const Py_ssize_t count = CountArguments(args, keywords);
    PyObject* value;
    if (count == 3) {
        int dimensions, scale;
        if (!PyArg_ParseTuple(args, "iiO", &dimensions, &scale, &value)) throw PythonError{};
        Set(Of(self), dimensions, 0, scale, PyRef::Borrow(value));
        return 0;
    }
    if (count != 1) RaiseWrongCount();
    if (!PyArg_ParseTuple(args, "O", &value)) throw PythonError{};

    if (PyObject_TypeCheck(value, &type)) {
        const VectorObject& source = Of(value);
        PyRef items = PyRef::Borrow(source.Value);
        if (items && PyList_Check(items.Get())) items = Check(PySequence_List(items.Get()));
        Set(Of(self), source.Dimensions, 0, source.Scale, std::move(items));
    } else if (PyList_Check(value) || PyTuple_Check(value)) {
        PyRef list = Check(PySequence_List(value));
        const Py_ssize_t size = PyList_GET_SIZE(list.Get());
        Set(Of(self), NarrowTo<int>(size), 0, defaultScale, std::move(list));
    } else if (PyUnicode_Check(value)) {
        const auto parsed = ParseValue<Value>(value);
        Set(Of(self), parsed.GetDimension(), 0, parsed.GetScale(),
            parsed.GetIsNull() ? PyRef::Borrow(Py_None) : MakeList(parsed, isHalf));
    } else {
        RaiseWrongType();
    }
    return 0;
}

int InitVector(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] { return InitDense<TPgVector>(self, args, keywords, VectorType, DefaultScale); });
}
int InitHalfVector(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] { return InitDense<TPgHalfVector>(self, args, keywords, HalfVectorType, HalfDefaultScale); });
}

int InitSparseVector(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        const Py_ssize_t argumentCount = CountArguments(args, keywords);
        int dimensions, count, scale = DefaultScale;
        PyObject* value;
        if (argumentCount == 3 || argumentCount == 4) {
            const bool isParsed = argumentCount == 3 ? PyArg_ParseTuple(args, "iiO", &dimensions, &count, &value)
                                                     : PyArg_ParseTuple(args, "iiiO", &dimensions, &count, &scale, &value);
            if (!isParsed) throw PythonError{};
            Set(Of(self), dimensions, count, scale, PyRef::Borrow(value));
            return 0;
        }
        if (argumentCount != 1) RaiseWrongCount();
        if (!PyArg_ParseTuple(args, "O", &value)) throw PythonError{};

        if (PyObject_TypeCheck(value, &SparseVectorType)) {
            const VectorObject& source = Of(value);
            PyRef items = PyRef::Borrow(source.Value);
            if (items && PyDict_Check(items.Get())) items = Check(PyDict_Copy(items.Get()));
            Set(Of(self), source.Dimensions, source.Count, source.Scale, std::move(items));
        } else if (PyUnicode_Check(value)) {
            const auto parsed = ParseValue<TPgSparseVector>(value);
            Set(Of(self), parsed.GetDimension(), static_cast<int>(parsed.GetIndexedValues().size()), parsed.GetScale(),
                MakeDict(parsed));
        } else {
            RaiseWrongType();
        }
        return 0;
    });
}

// Texts

double ToElement(PyObject* item) {
    const double value = PyFloat_AsDouble(item);
    if (value == -1 && PyErr_Occurred()) throw PythonError{};
    return value;
}

// The element as its text of `scale` decimals says.
PyRef RoundToScale(PyObject* item, int scale) {
    constexpr int allDecimals = 330;
    char* text = PyOS_double_to_string(ToElement(item), 'f', std::clamp(scale, 0, allDecimals), 0, nullptr);
    if (!text) throw PythonError{};
    const double rounded = PyOS_string_to_double(text, nullptr, nullptr);
    PyMem_Free(text);
    return Check(PyFloat_FromDouble(rounded));
}

PyRef DenseItemsText(PyObject* self) {
    const VectorObject& vector = Of(self);
    PyRef rounded = Check(PyList_New(0));
    if (!IsNullVector(self)) {
        const PyRef value = PyRef::Borrow(vector.Value), items = Check(PySequence_List(value.Get()));
        const Py_ssize_t count = std::min<Py_ssize_t>(vector.Dimensions, PyList_GET_SIZE(items.Get()));
        for (Py_ssize_t i = 0; i < count; ++i) {
            Check(PyList_Append(rounded.Get(), RoundToScale(PyList_GET_ITEM(items.Get(), i), vector.Scale).Get()));
        }
    }
    return Check(PyObject_Str(rounded.Get()));
}

PyRef SparseItemsText(PyObject* self) {
    const VectorObject& vector = Of(self);
    const PyRef rounded = Check(PyDict_New());
    if (!IsNullVector(self)) {
        if (!PyDict_Check(vector.Value)) RaiseWrongType();
        TPythonSequence(vector.Value).ForEach([&](PyObject* index, PyObject* item) {
            Check(PyDict_SetItem(rounded.Get(), index, RoundToScale(item, vector.Scale).Get()));
        });
    }
    return Check(PyUnicode_FromFormat("%S/%d", rounded.Get(), vector.Dimensions));
}

template <PyRef (*ItemsText)(PyObject*)> PyObject* Str(PyObject* self) {
    return Guard([&] { return ItemsText(self); });
}

const char* IsNullText(PyObject* self) { return IsNullVector(self) ? "True" : "False"; }

PyObject* ReprDense(PyObject* self) {
    return Guard([&] {
        return Check(PyUnicode_FromFormat("<%s object at %p; isnull=%s; dimensions=%d; items=%U", Py_TYPE(self)->tp_name, self,
                                          IsNullText(self), Of(self).Dimensions, DenseItemsText(self).Get()));
    });
}

PyObject* ReprSparse(PyObject* self) {
    return Guard([&] {
        return Check(PyUnicode_FromFormat("<%s object at %p; isnull=%s; dimensions=%d; count=%d, items=%U",
                                          Py_TYPE(self)->tp_name, self, IsNullText(self), Of(self).Dimensions, Of(self).Count,
                                          SparseItemsText(self).Get()));
    });
}

// Members

PyObject* GetIsNull(PyObject* self, void*) { return PyBool_FromLong(IsNullVector(self)); }

PyMemberDef denseMembers[] = {
    {"dimensions", T_INT, offsetof(VectorObject, Dimensions), 0, "The number of elements, an `int`."},
    {"scale", T_INT, offsetof(VectorObject, Scale), 0, "The number of decimals that `str()` shows, an `int`."},
    {"value", T_OBJECT, offsetof(VectorObject, Value), 0, "The elements, a list of numbers; `None` for a null."},
    {}};

PyMemberDef sparseMembers[] = {
    {"dimensions", T_INT, offsetof(VectorObject, Dimensions), 0, "The number of elements with the zeros, an `int`."},
    {"count", T_INT, offsetof(VectorObject, Count), 0, "The number of elements that are not zero, an `int`."},
    {"scale", T_INT, offsetof(VectorObject, Scale), 0, "The number of decimals that `str()` shows, an `int`."},
    {"value", T_OBJECT, offsetof(VectorObject, Value), 0,
     "The elements that are not zero, a dict from index to number; `None` for a null."},
    {}};

PyGetSetDef attributes[] = {{"isnull", GetIsNull, nullptr, "Whether the value is a null.", nullptr}, {}};

using Values = Container<VectorObject, &VectorObject::Value>;

constexpr PyTypeObject MakeType(const char* name, const char* doc, PyMemberDef* members, initproc init, reprfunc repr,
                                reprfunc str) {
    return {
        .ob_base = TypeHead,
        .tp_name = name,
        .tp_basicsize = sizeof(VectorObject),
        .tp_dealloc = Values::Deallocate,
        .tp_repr = repr,
        .tp_str = str,
        .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE | Py_TPFLAGS_HAVE_GC,
        .tp_doc = doc,
        .tp_traverse = Values::Traverse,
        .tp_clear = Values::Clear,
        .tp_members = members,
        .tp_getset = attributes,
        .tp_base = &SpecificType,
        .tp_init = init,
        .tp_new = PyType_GenericNew,
    };
}

}  // namespace

PyTypeObject VectorType = MakeType("postgresql.vector",
                                   "A vector of single-precision numbers, made from a list or tuple of numbers or from\r\n"
                                   "a text such as `[1,2.5]`.",
                                   denseMembers, InitVector, ReprDense, Str<DenseItemsText>);

PyTypeObject HalfVectorType = MakeType("postgresql.halfvec",
                                       "A vector of half-precision numbers, made from a list or tuple of numbers or from\r\n"
                                       "a text such as `[1,2.5]`.",
                                       denseMembers, InitHalfVector, ReprDense, Str<DenseItemsText>);

PyTypeObject SparseVectorType =
    MakeType("postgresql.sparsevec",
             "A vector that is mostly zeros, made from a text such as `{1:2.5,7:1}/9`, or from the\r\n"
             "number of dimensions, the number of elements, and a dict from index to element.",
             sparseMembers, InitSparseVector, ReprSparse, Str<SparseItemsText>);

namespace {

template <class Value> Value ReadValue(std::string_view text) {
    Value value;
    value.ReadText(text);
    return value;
}

PyRef NewObject(PyTypeObject& type, const TPgBaseVector& vector, PyRef value) {
    PyRef object = Check(type.tp_alloc(&type, 0));
    Set(Of(object.Get()), vector.GetDimension(), static_cast<int>(vector.GetIndexedValues().size()), vector.GetScale(),
        std::move(value));
    return object;
}

}  // namespace

PyObject* NewVector(std::string_view text) {
    return Guard([&] {
        const auto vector = ReadValue<TPgVector>(text);
        return NewObject(VectorType, vector, MakeList(vector, false));
    });
}

PyObject* NewHalfVector(std::string_view text) {
    return Guard([&] {
        const auto vector = ReadValue<TPgHalfVector>(text);
        return NewObject(HalfVectorType, vector, MakeList(vector, true));
    });
}

PyObject* NewSparseVector(std::string_view text) {
    return Guard([&] {
        const auto vector = ReadValue<TPgSparseVector>(text);
        return NewObject(SparseVectorType, vector, MakeDict(vector));
    });
}

bool IsNullVector(PyObject* value) { return !Of(value).Value || Of(value).Value == Py_None; }

std::string GetVectorText(PyObject* value) {
    const VectorObject& vector = Of(value);
    const bool isSparse = PyObject_TypeCheck(value, &SparseVectorType);
    const TPythonSequence items(vector.Value);
    const bool isList = items.Kind() == TPythonType::ptList || items.Kind() == TPythonType::ptTuple;
    if (isSparse ? items.Kind() != TPythonType::ptDict : !isList) RaiseWrongType();
    std::string text(1, isSparse ? '{' : '[');
    items.ForEach([&](PyObject* index, PyObject* item) {
        if (text.size() > 1) text += ',';
        if (isSparse) text.append(GetText(Check(PyObject_Str(index)).Get())) += ':';
        text += FloatToText(ToElement(item), 0);
    });
    return isSparse ? text + "}/" + std::to_string(vector.Dimensions) : text + "]";
}
