/*
 * Holds binary data for Python in an object around one bytes object, or around none when nothing
 * was set. Values from the program pass through one conversion, in the constructor as in the
 * attribute's setter, while fetched bytes go straight into a new object. Length and comparison
 * read the data through one view, in which a missing value is empty; hash and text treat it the
 * same way, but the buffer protocol refuses it.
 */
#include "python/types/Binary.h"

#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/TypeDefinition.h"

namespace {

BinaryObject& Of(PyObject* self) { return *reinterpret_cast<BinaryObject*>(self); }

PyRef ToBytes(PyObject* value) {
    // A str offers no buffer, so it is encoded as UTF-8 before the test below.
    if (value && PyUnicode_Check(value)) return Check(PyUnicode_AsUTF8String(value));
    // The value is null when the program deletes the attribute.
    if (!value || !PyObject_CheckBuffer(value)) RaisePython(PyExc_BufferError, "incorrect argument type");
    return Check(PyBytes_FromObject(value));  // the same object when it is bytes already
}

int SetValue(PyObject* self, PyObject* value, void*) {
    return Guard([&] {
        // Without this, the next step would drop the very bytes that the conversion is to read.
        if (value == self) return 0;
        SetMember(Of(self).Value, nullptr);  // a value that is refused leaves none
        SetMember(Of(self).Value, ToBytes(value));
        return 0;
    });
}

PyObject* GetValue(PyObject* self, void*) { return PyRef::Borrow(Of(self).Value ? Of(self).Value : Py_None).Release(); }

int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        if (CountArguments(args, keywords) != 1) RaiseWrongCount();
        PyObject* value;
        ReadArguments(args, keywords, "O", {"value"}, &value);
        return SetValue(self, value, nullptr);
    });
}

PyObject* Str(PyObject* self) { return Of(self).Value ? PyObject_Repr(Of(self).Value) : PyUnicode_FromString("b''"); }

PyObject* Repr(PyObject* self) {
    const PyRef value(Str(self));
    return value ? PyUnicode_FromFormat("<%s object at %p; value=%U>", Py_TYPE(self)->tp_name, self, value.Get()) : nullptr;
}

PyObject* Compare(PyObject* self, PyObject* other, int operation) {
    return Guard([&] {
        const bool isComparable = PyUnicode_Check(other) || PyBytes_Check(other) || PyObject_TypeCheck(other, &BinaryType);
        // NotImplemented hands the question to the other operand. If that has no answer either,
        // Python compares identities for == and raises a TypeError for <.
        if (!isComparable || (operation != Py_EQ && operation != Py_NE)) return PyRef::Borrow(Py_NotImplemented);
        // A str compares by its UTF-8 bytes, the form in which the setter would store it.
        const std::string_view bytes = PyUnicode_Check(other) ? GetText(other)
                                       : PyBytes_Check(other) ? GetBytes(other)
                                                              : GetBinaryData(other);
        // For != with different data both sides are false, which gives True.
        return Check(PyBool_FromLong((GetBinaryData(self) == bytes) == (operation == Py_EQ)));
    });
}

Py_hash_t Hash(PyObject* self) { return Of(self).Value ? PyObject_Hash(Of(self).Value) : 0; }  // as b"" has

Py_ssize_t Length(PyObject* self) { return std::ssize(GetBinaryData(self)); }
PySequenceMethods sequence = {.sq_length = Length};

int GetBuffer(PyObject* self, Py_buffer* view, int flags) {
    // The view then refers to the bytes object and keeps it alive, so a new value set meanwhile
    // does not take the memory away.
    if (Of(self).Value) return PyObject_GetBuffer(Of(self).Value, view, flags);
    // The buffer protocol wants a null owner after a failure.
    view->obj = nullptr;
    PyErr_SetObject(PyExc_BufferError, self);
    return -1;
}

PyBufferProcs buffer = {.bf_getbuffer = GetBuffer};

PyGetSetDef attributes[] = {{"value", GetValue, SetValue,
                             "The `bytes` that the object holds. Accepts `str`, `bytes`, `bytearray`,\r\n"
                             "`array.array`, and `binary`.",
                             nullptr},
                            {}};

constexpr HelpText doc = R"(This type object describes an object that holds binary data. By default, this
type object is used to fetch BLOB-based columns from the cursor. You can also
create a `binary` object using the `Binary()` constructor.

ATTRIBUTES

value
    A value of type `bytes`. Read and write. Accepts `str`, `bytes`, `bytearray`,
    `array.array`, and `binary`.)";

}  // namespace

PyTypeObject BinaryType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.binary",
    .tp_basicsize = sizeof(BinaryObject),
    .tp_dealloc = Deallocate<BinaryObject, &BinaryObject::Value>,
    .tp_repr = Repr,
    .tp_as_sequence = &sequence,
    .tp_hash = Hash,
    .tp_str = Str,
    .tp_as_buffer = &buffer,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = doc,
    .tp_richcompare = Compare,
    .tp_getset = attributes,
    .tp_init = Init,
    .tp_new = PyType_GenericNew,
};

PyObject* NewBinary(std::string_view bytes) {
    PyRef value(PyBytes_FromStringAndSize(bytes.data(), static_cast<Py_ssize_t>(bytes.size())));
    if (!value) return nullptr;
    // PyObject_New leaves Value unset, so the object must not be released before the assignment
    // below.
    BinaryObject* binary = PyObject_New(BinaryObject, &BinaryType);
    if (!binary) return nullptr;
    binary->Value = value.Release();
    return reinterpret_cast<PyObject*>(binary);
}

// The view points into the bytes object and holds no reference, so it is valid only as long as
// that object lives.
std::string_view GetBinaryData(PyObject* binary) {
    PyObject* value = Of(binary).Value;
    return value ? GetBytes(value) : std::string_view();
}
