#include "python/TypeDefinition.h"

#include <cstring>
#include <string>

#include "python/ErrorHandler.h"

PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key) {
    if (PySlice_Check(key)) {
        const PyRef items(PySequence_Tuple(sequence));
        return items ? PyObject_GetItem(items.Get(), key) : nullptr;
    }
    const Py_ssize_t index = PyNumber_AsSsize_t(key, PyExc_IndexError);
    return index == -1 && PyErr_Occurred() ? nullptr : PySequence_GetItem(sequence, index);
}

void AddAttribute(PyObject* module, const char* name, const PyRef& value) {
    Check(PyObject_SetAttrString(module, name, value.Get()));
}

void ReadyType(PyTypeObject& type, const char* name) {
    if (PyType_Ready(&type) < 0) throw DbApiError(ImportError, std::string(name) + " type object initialization failed");
}

void AddType(PyObject* module, PyTypeObject& type) {
    const char* name = std::strchr(type.tp_name, '.') + 1;
    ReadyType(type, name);
    AddAttribute(module, name, PyRef::Borrow(reinterpret_cast<PyObject*>(&type)));
}
