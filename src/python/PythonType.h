#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "data/convert/MapRules.h"
#include "python/Boundary.h"
#include "python/PyRef.h"

// What a Python value is to the driver.
enum class TPythonType : std::uint8_t {
    ptUnknown,
    ptNone,
    ptType,
    ptLong,
    ptFloat,
    ptUnicode,
    ptBytes,
    ptBinary,
    ptDate,
    ptTime,
    ptDateTime,
    ptBool,
    ptTuple,
    ptList,
    ptDict,
    ptArray,
    ptDbType,
    ptDescription,
    ptCallable,
    ptIterator,
    ptSpecific,  // the module's own types for the server's values
    ptNaN,
    ptInfinity,
    ptNegInfinity,
};

TPythonType GetPythonType(PyObject* value);  // nullptr is ptUnknown
TPythonType ClassifyPythonTypeObject(PyTypeObject* type);

// How values of a Python type are stored; length is that of a text in bytes. dtUnknown for types without a storage type.
TDataType PythonTypeToDataType(TPythonType type, int length);

// The items of whatever a program passes where several values are expected. A single value counts as a sequence of one. What can
// only be iterated, such as a generator or a set, is read once into a list, and a mapping of another type into a dict.
class TPythonSequence {
public:
    explicit TPythonSequence(PyObject* value);

    TPythonType Kind() const { return kind_; }
    Py_ssize_t Count() const { return count_; }

    // Calls function(PyObject* key, PyObject* item) for each item in order. The key is nullptr except for those of a dict.
    template <class F> void ForEach(F&& function) const {
        if (kind_ == TPythonType::ptDict) {
            Py_ssize_t position = 0, rest = count_;
            PyObject *key, *item;
            while (PyDict_Next(items_.Get(), &position, &key, &item) && --rest >= 0) {
                const PyRef keepKey = PyRef::Borrow(key), keepItem = PyRef::Borrow(item);
                function(key, item);
            }
            if (rest != 0) RaisePython(PyExc_RuntimeError, "dictionary changed during iteration");
            return;
        }
        for (Py_ssize_t i = 0; i < count_; ++i) function(static_cast<PyObject*>(nullptr), GetItem(i).Get());
    }
    // Not for a dict. IndexError when the program has shortened its list meanwhile.
    PyRef GetItem(Py_ssize_t index) const;

private:
    PyRef items_;
    TPythonType kind_;
    Py_ssize_t count_ = 1;
};

// For the definitions of types

inline constexpr PyVarObject TypeHead = {PyObject_HEAD_INIT(nullptr) 0};

// tp_dealloc of a type whose objects own the given members.
template <class T, PyObject* T::*... Members> void Deallocate(PyObject* self) {
    (Py_XDECREF(reinterpret_cast<T*>(self)->*Members), ...);
    Py_TYPE(self)->tp_free(self);
}

// The rules that the arguments of addtypecast() stand for. Touches no connection, so the caller can take its mutex afterwards.
std::vector<TVkMapRule> ParseTypeCasts(PyObject* args);
