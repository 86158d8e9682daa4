/*
 * Gives slices of the module's sequences as tuples, and puts types and other values into the
 * module as attributes.
 */
#include "python/TypeDefinition.h"

#include <cstring>

PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key) {
    if (PySlice_Check(key)) {
        const PyRef items(PySequence_Tuple(sequence));
        return items ? PyObject_GetItem(items.Get(), key) : nullptr;
    }
    const Py_ssize_t index = PyNumber_AsSsize_t(key, PyExc_IndexError);
    // -1 is also a valid index, for the last item, so the interpreter's error decides.
    return index == -1 && PyErr_Occurred() ? nullptr : PySequence_GetItem(sequence, index);
}

void AddAttribute(PyObject* module, const char* name, const PyRef& value) {
    Check(PyObject_SetAttrString(module, name, value.Get()));
}

void AddType(PyObject* module, PyTypeObject& type) {
    Check(PyType_Ready(&type));
    // The name needs a dot: of "postgresql.point" this leaves "point".
    AddAttribute(module, std::strchr(type.tp_name, '.') + 1, PyRef::Borrow(reinterpret_cast<PyObject*>(&type)));
}
