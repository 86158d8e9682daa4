#pragma once

#include <optional>

#include "python/PyRef.h"
#include "python/PythonType.h"

// The items of whatever a program passes where several values are expected. A single value counts as a sequence of one, and a
// mapping of another type is read into a dict.
//
// What the program's own methods do meanwhile cannot hurt: each item is held while it is in use, and a container that does not
// have as many as it says, or no longer has them, is an error.
class TPythonSequence {
public:
    explicit TPythonSequence(PyObject* value);

    TPythonType Kind() const { return kind_; }  // ptList as well for what can only be iterated, such as a generator or a set
    // nothing: only reading tells. Then the items can be read once.
    std::optional<Py_ssize_t> Count() const { return count_; }

    // Calls function(PyObject* key, PyObject* item) for each item in order, as soon as it is there: a generator may fill the same
    // list again for the next one. The key is nullptr except for those of a dict.
    template <class F> void ForEach(F&& function) const {
        Py_ssize_t position = 0, count = 0;
        while (const Item item = GetNext(position)) {
            if (++count > count_.value_or(count)) RaiseChanged();
            function(item.Key.Get(), item.Value.Get());
        }
        if (count != count_.value_or(count)) RaiseChanged();
    }

private:
    struct Item {
        PyRef Key;
        PyRef Value;
        explicit operator bool() const { return static_cast<bool>(Value); }
    };

    void TakeContainer(const PyTypeObject& base);
    Item GetNext(Py_ssize_t& position) const {
        if (kind_ != TPythonType::ptTuple || iterator_) return GetOther(position);  // for rows, tuples are the usual thing
        if (position >= PyTuple_GET_SIZE(items_.Get())) return {};
        return {nullptr, PyRef::Borrow(PyTuple_GET_ITEM(items_.Get(), position++))};
    }
    Item GetOther(Py_ssize_t& position) const;
    [[noreturn]] static void RaiseChanged();

    PyRef items_;
    PyRef iterator_;  // what gives the items when items_ does not hold them
    TPythonType kind_;
    std::optional<Py_ssize_t> count_ = 1;
};
