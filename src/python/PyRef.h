#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <utility>

// An interpreter call failed: the interpreter holds the error, and this only unwinds to the boundary.
struct PythonError {};

// Owns a reference to a Python object.
class PyRef {
public:
    PyRef() = default;
    PyRef(std::nullptr_t) {}
    explicit PyRef(PyObject* newReference) : object_(newReference) {}  // takes over what the interpreter calls a new reference
    PyRef(const PyRef& other) : object_(other.object_) { Py_XINCREF(object_); }
    PyRef(PyRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~PyRef() { Py_XDECREF(object_); }
    PyRef& operator=(PyRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    static PyRef Borrow(PyObject* object) {  // one more reference to an object that somebody else owns
        Py_XINCREF(object);
        return PyRef(object);
    }

    PyObject* Get() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }
    [[nodiscard]] PyObject* Release() { return std::exchange(object_, nullptr); }  // for those who steal a reference

private:
    PyObject* object_ = nullptr;
};

// The new reference that an interpreter call gave. Raises when it gave none.
inline PyRef Check(PyObject* newReference) {
    if (!newReference) throw PythonError{};
    return PyRef(newReference);
}
// For calls that answer -1 on failure.
inline int Check(int result) {
    if (result < 0) throw PythonError{};
    return result;
}
// For numbers, of which -1 is one: only the interpreter knows whether the call has failed.
template <class T> T CheckNumber(T number) {
    if (number == -1 && PyErr_Occurred()) throw PythonError{};
    return number;
}

// Replaces a member that owns its object. The old one may run Python code when it goes, so it goes last.
inline void SetMember(PyObject*& member, PyRef value) { const PyRef old(std::exchange(member, value.Release())); }
