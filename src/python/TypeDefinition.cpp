#include "python/TypeDefinition.h"

PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key) {
    if (PySlice_Check(key)) {
        const PyRef items(PySequence_Tuple(sequence));
        return items ? PyObject_GetItem(items.Get(), key) : nullptr;
    }
    const Py_ssize_t index = PyNumber_AsSsize_t(key, PyExc_IndexError);
    return index == -1 && PyErr_Occurred() ? nullptr : PySequence_GetItem(sequence, index);
}
