#pragma once

#include <cstdint>
#include <optional>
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

// For the definitions of types

inline constexpr PyVarObject TypeHead = {PyObject_HEAD_INIT(nullptr) 0};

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

// The rules that the arguments of addtypecast() stand for. Touches no connection, so the caller can take its mutex afterwards.
std::vector<TVkMapRule> ParseTypeCasts(PyObject* args);

// `sequence[key]` for a type with sequence methods, which alone take no slices. A slice is a tuple.
PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key);
