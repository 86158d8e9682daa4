#pragma once

#include <span>

#include "python/TypeDefinition.h"

// A family of column types, as the DB-API wants to tell them apart: STRING, NUMBER...
struct DbTypeObject {
    PyObject_HEAD const char* Name;
    PyObject* Values;                // dict: type code to type name
    std::span<const int> AlsoEqual;  // codes of other families that compare equal
};
extern PyTypeObject DbTypeType;
// `alsoEqual` lives for ever.
PyRef NewDbType(const char* name, std::span<const int> codes, std::span<const int> alsoEqual = {});

// The base of all types that stand for the server's own values.
extern PyTypeObject SpecificType;

// A type whose objects own the given members.
template <class T, PyObject* T::*... Owned>
constexpr PyTypeObject MakeType(const char* name, const char* doc, PyTypeObject& base, PyMemberDef* members = nullptr,
                                initproc init = nullptr, reprfunc repr = nullptr, reprfunc str = nullptr) {
    PyTypeObject type = {
        .ob_base = TypeHead,
        .tp_name = name,
        .tp_basicsize = sizeof(T),
        .tp_repr = repr,
        .tp_str = str,
        .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
        .tp_doc = doc,
        .tp_members = members,
        .tp_base = &base,
        .tp_init = init,
        .tp_new = PyType_GenericNew,
    };
    if constexpr (sizeof...(Owned) > 0) {
        type.tp_dealloc = Container<T, Owned...>::Deallocate;
        type.tp_flags |= Py_TPFLAGS_HAVE_GC;
        type.tp_traverse = Container<T, Owned...>::Traverse;
        type.tp_clear = Container<T, Owned...>::Clear;
    }
    return type;
}

// Numbers that an int cannot be. There is one object of each type.
extern PyTypeObject NaNType, InfinityType, NegInfinityType;
extern PyVarObject NaNObject, InfinityObject, NegInfinityObject;
