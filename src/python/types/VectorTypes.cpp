/*
 * Implements the single-precision, half-precision and sparse vectors on one object layout, with
 * templates for what differs between them. Cells come in through NewFromText and Python arguments
 * through Init; texts are parsed by the value class, and Assign turns the result into a Python
 * list or dict. str() and repr() show elements rounded to Scale, while VectorToVariant writes them
 * without that rounding for a parameter. Programs can change the members at any time, so the
 * fields need not agree with each other, and code that reads Value has to check or convert it.
 */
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

void Set(VectorObject& vector, int dimensions, int count, int scale, PyRef value) {
    vector.Dimensions = dimensions;
    vector.Count = count;
    vector.Scale = scale;
    // Value comes last because releasing the old one can run a program's code, which then sees the
    // other fields up to date.
    SetMember(vector.Value, std::move(value));
}

// Elements that are not held in single precision arrive by their text of 15 digits.
PyRef MakeElement(const TPgBaseVector& vector, double value) {
    // A single-precision 0.1 widens to 0.10000000149011612 and must stay exactly that; 15 digits
    // would make it 0.100000001490116, another number. Infinities and NaN skip the text as well.
    const bool byText = vector.GetElementType() != dtVectorFloat32 && std::isfinite(value);
    return Check(PyFloat_FromDouble(byText ? ParseDouble(FloatToText(value, 15)) : value));
}

void Assign(VectorObject& to, const TPgBaseVector& vector) {
    const auto& items = vector.GetIndexedValues();
    // The list gets its full length at once, with null slots that the loop fills in order.
    // PyList_SET_ITEM takes over the element's reference, whereas PyDict_SetItem adds its own.
    PyRef value = Check(vector.IsSparse() ? PyDict_New() : PyList_New(std::ssize(items)));
    for (std::size_t i = 0; i < items.size(); ++i) {
        PyRef element = MakeElement(vector, items[i].Value);
        if (vector.IsSparse()) {
            Check(PyDict_SetItem(value.Get(), Check(PyLong_FromUnsignedLong(items[i].Index)).Get(), element.Get()));
        } else {
            PyList_SET_ITEM(value.Get(), static_cast<Py_ssize_t>(i), element.Release());
        }
    }
    // The object changes only here, so a failure above leaves it as it was. Count is the number of
    // elements held: `{1:2.5,7:1}/9` has 2 of them and 9 dimensions.
    Set(to, vector.GetDimension(), static_cast<int>(items.size()), vector.GetScale(), std::move(value));
}

// The arguments are the members, another vector, its elements, or its text.
template <PyTypeObject& Type, class Value> int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        Value vector;
        const bool isSparse = vector.IsSparse();
        const Py_ssize_t argumentCount = CountArguments(args, keywords);
        int dimensions, count = 0, scale = vector.GetScale();
        PyObject* value;
        // Three arguments are dimensions, scale and value for a dense vector, but dimensions,
        // count and value for a sparse one, which then keeps the default scale. The form with
        // four, for sparse vectors alone, has the scale after the count.
        if (argumentCount == 3 || (isSparse && argumentCount == 4)) {
            if (argumentCount == 3) {
                ReadArguments(args, "iiO", &dimensions, isSparse ? &count : &scale, &value);
            } else {
                ReadArguments(args, "iiiO", &dimensions, &count, &scale, &value);
            }
            // The value is shared with the caller, not copied, and is not checked against the
            // numbers given. Later changes to that list or dict show in the vector.
            Set(Of(self), dimensions, count, scale, PyRef::Borrow(value));
            return 0;
        }
        if (argumentCount != 1) RaiseWrongCount();
        ReadArguments(args, "O", &value);

        if (PyObject_TypeCheck(value, &Type)) {
            const VectorObject& source = Of(value);
            PyRef items = PyRef::Borrow(source.Value);
            // The list, or the dict below, is copied so that changing it in one vector does not
            // change the other. None, nullptr and other objects are taken over as they are.
            if (items && PyList_Check(items.Get())) items = Check(PySequence_List(items.Get()));
            if (items && PyDict_Check(items.Get())) items = Check(PyDict_Copy(items.Get()));
            Set(Of(self), source.Dimensions, source.Count, source.Scale, std::move(items));
        } else if (!isSparse && (PyList_Check(value) || PyTuple_Check(value))) {
            // PySequence_List makes a new list even from a list, so the caller's one stays
            // separate and a tuple becomes a list. [1, 2.5] gives 2 dimensions. The elements are
            // not looked at until they are shown or sent.
            PyRef list = Check(PySequence_List(value));
            const Py_ssize_t size = PyList_GET_SIZE(list.Get());
            Set(Of(self), NarrowTo<int>(size), 0, scale, std::move(list));
        } else if (PyUnicode_Check(value)) {
            try {
                vector.SetAsString(GetText(value));
            } catch (const Exception&) {
                RaiseMisuse("invalid argument");
            }
            Assign(Of(self), vector);
            // Assign stores a list or dict in any case, which for a null must give way to None.
            if (vector.GetIsNull()) SetMember(Of(self).Value, PyRef::Borrow(Py_None));
        } else {
            RaiseWrongType();
        }
        return 0;
    });
}

// Texts

bool IsSparse(PyObject* self) { return PyObject_TypeCheck(self, &SparseVectorType); }
// `del v.value` leaves nullptr, which T_OBJECT shows to programs as None, so both count as null.
bool IsNull(PyObject* self) { return !Of(self).Value || Of(self).Value == Py_None; }

// The element as its text of `scale` decimals says.
PyRef RoundToScale(PyObject* item, int scale) {
    constexpr int allDecimals = 330;
    // Programs can set the scale to any int, so it is clamped before it serves as a precision.
    // With scale 1, 1.26 becomes the text 1.3 and then that float. The way back to a float drops
    // zeros at the end: 2 with scale 3 shows as 2.0.
    char* text = PyOS_double_to_string(ToFloat(item), 'f', std::clamp(scale, 0, allDecimals), 0, nullptr);
    if (!text) throw PythonError{};
    const double rounded = PyOS_string_to_double(text, nullptr, nullptr);
    // Freed before Check, which can throw and would then leak the text.
    PyMem_Free(text);
    return Check(PyFloat_FromDouble(rounded));
}

PyRef DenseItemsText(PyObject* self) {
    const VectorObject& vector = Of(self);
    PyRef rounded = Check(PyList_New(0));
    if (!IsNull(self)) {
        // Any iterable will do here, and going through it may run a program's code, so the value
        // is held by a reference meanwhile. The loop reads from the new list, which later changes
        // to `value` do not reach.
        const PyRef value = PyRef::Borrow(vector.Value), items = Check(PySequence_List(value.Get()));
        // With three elements, 2 dimensions show two of them and 5 dimensions show all three. A
        // negative number shows none.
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
    if (!IsNull(self)) {
        if (!PyDict_Check(vector.Value)) RaiseWrongType();
        TPythonSequence(vector.Value).ForEach([&](PyObject* index, PyObject* item) {
            Check(PyDict_SetItem(rounded.Get(), index, RoundToScale(item, vector.Scale).Get()));
        });
    }
    // {1: 2.5, 7: 1} with scale 1 and 9 dimensions gives `{1: 2.5, 7: 1.0}/9`. This is for
    // display; VectorToVariant builds the server's text separately.
    return Check(PyUnicode_FromFormat("%S/%d", rounded.Get(), vector.Dimensions));
}

PyRef ItemsText(PyObject* self) { return IsSparse(self) ? SparseItemsText(self) : DenseItemsText(self); }

PyObject* Str(PyObject* self) {
    return Guard([&] { return ItemsText(self); });
}

PyObject* Repr(PyObject* self) {
    return Guard([&] {
        const std::string count = IsSparse(self) ? "count=" + std::to_string(Of(self).Count) + ", " : "";
        return Check(PyUnicode_FromFormat("<%s object at %p; isnull=%s; dimensions=%d; %sitems=%U", Py_TYPE(self)->tp_name, self,
                                          IsNull(self) ? "True" : "False", Of(self).Dimensions, count.c_str(),
                                          ItemsText(self).Get()));
    });
}

// Members

PyObject* GetIsNull(PyObject* self, void*) { return PyBool_FromLong(IsNull(self)); }

// The flags of 0 make all of these writable, and T_OBJECT accepts any object, so `value` need not
// be a list.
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

// There is no setter: the answer follows from `value`, and assigning None to that makes a null.
PyGetSetDef attributes[] = {{"isnull", GetIsNull, nullptr, "Whether the value is a null.", nullptr}, {}};

// Each type is passed to its own Init, which uses it to tell a vector to copy from other
// arguments.
template <PyTypeObject& Type, class Value>
constexpr PyTypeObject VectorTypeOf(const char* name, const char* doc, PyMemberDef* members) {
    auto type = MakeType<VectorObject, &VectorObject::Value>(name, doc, SpecificType, members, Init<Type, Value>, Repr, Str);
    type.tp_getset = attributes;
    return type;
}

// Parses before it allocates, so a text that fails leaves no object behind. tp_alloc clears the
// memory, and Assign therefore finds a null Value to replace. Init is not called.
template <PyTypeObject& Type, class Value> PyObject* NewFromText(std::string_view text) {
    return Guard([&] {
        Value vector;
        vector.ReadText(text);
        PyRef object = Check(Type.tp_alloc(&Type, 0));
        Assign(Of(object.Get()), vector);
        return object;
    });
}

}  // namespace

PyTypeObject VectorType =
    VectorTypeOf<VectorType, TPgVector>("postgresql.vector",
                                        "A vector of single-precision numbers, made from a list or tuple of numbers or from\r\n"
                                        "a text such as `[1,2.5]`.",
                                        denseMembers);
PyTypeObject HalfVectorType = VectorTypeOf<HalfVectorType, TPgHalfVector>(
    "postgresql.halfvec",
    "A vector of half-precision numbers, made from a list or tuple of numbers or from\r\n"
    "a text such as `[1,2.5]`.",
    denseMembers);
PyTypeObject SparseVectorType = VectorTypeOf<SparseVectorType, TPgSparseVector>(
    "postgresql.sparsevec",
    "A vector that is mostly zeros, made from a text such as `{1:2.5,7:1}/9`, or from the\r\n"
    "number of dimensions, the number of elements, and a dict from index to element.",
    sparseMembers);

PyObject* NewVector(std::string_view text) { return NewFromText<VectorType, TPgVector>(text); }
PyObject* NewHalfVector(std::string_view text) { return NewFromText<HalfVectorType, TPgHalfVector>(text); }
PyObject* NewSparseVector(std::string_view text) { return NewFromText<SparseVectorType, TPgSparseVector>(text); }

// Builds the text from the elements as they are now. Count and Scale play no part in it, and
// Dimensions does so only for a sparse vector.
Variant VectorToVariant(PyObject* value) {
    if (IsNull(value)) return Variant::NullValue();
    const TPythonSequence items(Of(value).Value);
    const bool isSparse = IsSparse(value);
    const bool isList = items.Kind() == TPythonType::ptList || items.Kind() == TPythonType::ptTuple;
    // A program may have assigned anything to `value`: a sparse vector needs a dict here, the
    // others a list or tuple.
    if (isSparse ? items.Kind() != TPythonType::ptDict : !isList) RaiseWrongType();
    std::string text(1, isSparse ? '{' : '[');
    items.ForEach([&](PyObject* index, PyObject* item) {
        // The text starts with its bracket, so a length above 1 means that an element is already
        // there.
        if (text.size() > 1) text += ',';
        if (isSparse) text.append(GetText(Check(PyObject_Str(index)).Get())) += ':';
        text += FloatToText(ToFloat(item), 0);
    });
    // With 9 dimensions a sparse text ends in `}/9`. For a dense vector the number of elements
    // alone tells the length, and an empty list gives `[]`.
    return isSparse ? text + "}/" + std::to_string(Of(value).Dimensions) : text + "]";
}
