/*
 * Reads the values of a tuple, list, dict, other mapping, iterable or single object through one
 * loop, ForEach. The constructor settles once where the items come from: the container itself, a
 * dict copied from it, or an iterator. GetOther then follows that choice for whatever is not a
 * plain tuple. Python code may run during construction and between items, so its errors leave as
 * PythonError.
 */
#include "python/PythonSequence.h"

#include "python/Boundary.h"

using enum TPythonType;

namespace {

// Whether a subclass counts or gives its items in its own way. Then they are not where its base keeps them.
bool HasOwnMethods(PyObject* value, const PyTypeObject& base) {
    const PyTypeObject* type = Py_TYPE(value);
    if (type == &base) return false;
    // An OrderedDict has its own iterator, but its items still lie in the dict beneath, so it is
    // read directly.
    const bool isOrdered = type->tp_iter == PyODict_Type.tp_iter;
    return (type->tp_iter != base.tp_iter && !isOrdered) || type->tp_as_mapping->mp_length != base.tp_as_mapping->mp_length;
}

// An instance check rather than a look at the bases, so that types which are merely registered as
// mappings count, too.
bool IsMapping(PyObject* value) {
    static constinit LibraryObject mapping("collections.abc", "Mapping");
    return Check(PyObject_IsInstance(value, mapping.Get())) != 0;
}

PyRef CopyToDict(PyObject* mapping) { return Check(PyObject_CallOneArg(reinterpret_cast<PyObject*>(&PyDict_Type), mapping)); }

}  // namespace

TPythonSequence::TPythonSequence(PyObject* value) : items_(PyRef::Borrow(value)), kind_(GetPythonType(value)) {
    switch (kind_) {
        case ptTuple:
            TakeContainer(PyTuple_Type);
            return;
        case ptList:
            TakeContainer(PyList_Type);
            return;
        case ptDict:
            TakeContainer(PyDict_Type);
            return;
        // These stay one value even where Python could iterate them: "abc" is one text, not three
        // letters.
        case ptNone:
        case ptUnicode:
        case ptBytes:
        case ptBinary:
        case ptDescription:
        case ptDbType:
        case ptType:
            return;
        default:
            break;
    }
    if (!value) {
        count_ = 0;
    } else if (IsMapping(value)) {
        items_ = CopyToDict(value);
        kind_ = ptDict;
        count_ = PyDict_GET_SIZE(items_.Get());
    } else if (Py_TYPE(value)->tp_iter || Py_TYPE(value)->tp_iternext) {
        iterator_ = Check(PyObject_GetIter(value));
        kind_ = ptList;
        count_ = std::nullopt;
    }
}

void TPythonSequence::TakeContainer(const PyTypeObject& base) {
    PyObject* const value = items_.Get();
    const bool hasOwnMethods = HasOwnMethods(value, base);
    // A subclass is asked through its own __len__. If it says 3 and then gives 2 items, ForEach
    // raises.
    const Py_ssize_t count = hasOwnMethods ? PyObject_Size(value) : base.tp_as_mapping->mp_length(value);
    if (count < 0) throw PythonError{};
    count_ = count;
    if (!hasOwnMethods) return;
    if (kind_ == ptDict) {
        items_ = CopyToDict(value);
    } else {
        iterator_ = Check(PyObject_GetIter(value));
    }
}

TPythonSequence::Item TPythonSequence::GetOther(Py_ssize_t& position) const {
    // The iterator goes first, because kind_ can still be ptTuple or ptList while the items come
    // from elsewhere.
    if (iterator_) {
        PyRef item(PyIter_Next(iterator_.Get()));
        // PyIter_Next gives nullptr at the end as well as on failure; only the error indicator
        // tells them apart.
        if (!item && PyErr_Occurred()) throw PythonError{};
        return {nullptr, std::move(item)};
    }
    PyObject* const items = items_.Get();
    switch (kind_) {
        case ptDict: {
            PyObject *key, *item;
            if (!PyDict_Next(items, &position, &key, &item)) return {};
            return {PyRef::Borrow(key), PyRef::Borrow(item)};
        }
        case ptList:
            if (position >= PyList_GET_SIZE(items)) return {};
            return {nullptr, PyRef::Borrow(PyList_GET_ITEM(items, position++))};
        default:
            // A single value comes at position 0, and the empty reference after it ends the loop.
            // For nullptr the first one is empty already.
            return {nullptr, position++ == 0 ? items_ : PyRef()};
    }
}

void TPythonSequence::RaiseChanged() {
    RaisePython(PyExc_RuntimeError, "the container has another length than it says, or was changed during iteration");
}
