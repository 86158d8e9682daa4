#pragma once

#include <cstddef>

#include "python/PyRef.h"

// What the module's types are made of, and how they come into it.

inline constexpr PyVarObject TypeHead = {PyObject_HEAD_INIT(nullptr) 0};

// A text for help(), written as it is read. There, each line ends with a carriage return, too.
template <std::size_t Size> class HelpText {
public:
    constexpr HelpText(const char (&text)[Size]) {
        char* end = text_;
        for (const char c : text) {
            if (c == '\n') *end++ = '\r';
            *end++ = c;
        }
    }
    constexpr operator const char*() const { return text_; }

private:
    char text_[2 * Size] = {};
};

// tp_dealloc of a type whose objects own the given members.
template <class T, PyObject* T::*... Members> void Deallocate(PyObject* self) {
    (Py_XDECREF(reinterpret_cast<T*>(self)->*Members), ...);
    Py_TYPE(self)->tp_free(self);
}

// What makes a type known to the collector whose members can refer to anything, also back to their owner.
template <class T, PyObject* T::*... Members> struct Container {
    static void Deallocate(PyObject* self) {
        PyObject_GC_UnTrack(self);
        Py_TRASHCAN_BEGIN(self, Deallocate)  // objects in each other, however many, do not use up the stack
            ::Deallocate<T, Members...>(self);
        Py_TRASHCAN_END
    }
    static int Traverse(PyObject* self, visitproc visit, void* arg) {
        int result = 0;
        const auto visitMember = [&](PyObject* member) { return !member || (result = visit(member, arg)) == 0; };
        static_cast<void>((visitMember(reinterpret_cast<T*>(self)->*Members) && ...));
        return result;
    }
    static int Clear(PyObject* self) {
        (SetMember(reinterpret_cast<T*>(self)->*Members, nullptr), ...);
        return 0;
    }
};

// `sequence[key]` for a type with sequence methods, which alone take no slices. A slice is a tuple.
PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key);

// A function or method that takes keywords.
inline PyMethodDef FunctionOf(const char* name, PyCFunctionWithKeywords call, const char* doc) {
    return {name, reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(call)), METH_VARARGS | METH_KEYWORDS, doc};
}

// For the module

// Makes an object, as Point(1, 2) does.
template <PyTypeObject& Type> PyObject* Create(PyObject*, PyObject* args, PyObject* keywords) {
    return PyObject_Call(reinterpret_cast<PyObject*>(&Type), args, keywords);
}

void AddAttribute(PyObject* module, const char* name, const PyRef& value);
void AddType(PyObject* module, PyTypeObject& type);  // readies it, and makes it an attribute by its tp_name
