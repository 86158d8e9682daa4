/*
 * Implements the Python type that describes a result column, a read-only sequence whose items can
 * also be read as attributes. Indexes, attributes and the printed form all read the one array
 * `Fields`. New puts an object into every slot before anything else can fail, so the readers need
 * no check for null. NewDescription makes such objects through New, overwrites the slots that it
 * has values for and returns them in a tuple.
 */
#include "python/Description.h"

#include <structmember.h>

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/TypeDefinition.h"
#include "runtime/Text.h"

namespace {

using enum DescriptionObject::Field;

auto& FieldsOf(PyObject* self) { return reinterpret_cast<DescriptionObject*>(self)->Fields; }

// Ignores its arguments, which is why NewDescription may pass null for them.
PyObject* New(PyTypeObject* type, PyObject*, PyObject*) {
    return Guard([&] {
        PyRef description = Check(type->tp_alloc(type, 0));
        auto& fields = FieldsOf(description.Get());
        // Comes before the calls that may throw. If one does, the object is released with valid
        // references in its slots.
        for (PyObject*& field : fields) field = PyRef::Borrow(Py_None).Release();
        SetMember(fields[Name], NewText(""));
        SetMember(fields[TypeCode], Check(PyLong_FromLong(dbNone)));
        return description;
    });
}

void Dealloc(PyObject* self) {
    for (PyObject* field : FieldsOf(self)) Py_XDECREF(field);
    // The object's own type is asked for tp_free, since a subclass made in Python may allocate its
    // objects differently.
    Py_TYPE(self)->tp_free(self);
}

PyObject* Repr(PyObject* self) {
    return Guard([&] {
        const auto& fields = FieldsOf(self);
        // For a code that is not in the table nothing follows the number; otherwise the type's
        // name follows in brackets.
        const TDBTypeInfo* type = PgDBTypeInfos.FindTypeInfo(ToInt(fields[TypeCode]));
        const std::string typeName = type ? " (" + UpperAscii(type->Name) + ")" : "";
        return Check(
            PyUnicode_FromFormat("<description object at %p; name=\"%U\", type_code=%S%s, display_size=%S, "
                                 "internal_size=%S, precision=%S, scale=%S, null_ok=%S>",
                                 self, fields[Name], fields[TypeCode], typeName.c_str(), fields[DisplaySize],
                                 fields[InternalSize], fields[Precision], fields[Scale], fields[NullOk]));
    });
}

// Serves both the sequence and the mapping slots, so `len` and indexing agree on seven.
Py_ssize_t Length(PyObject*) { return Count; }

PyObject* Item(PyObject* self, Py_ssize_t index) {
    // Python adds the length to a negative index before it calls sq_item, so -1 arrives here as 6,
    // while -8 arrives as -1 and is refused. The type has no iterator of its own: a loop calls
    // this with 0, 1, 2 and so on, and the IndexError at 7 ends it.
    if (index >= 0 && index < Count) return PyRef::Borrow(FieldsOf(self)[index]).Release();
    PyErr_SetString(PyExc_IndexError, "index out of range");
    return nullptr;
}

PySequenceMethods sequence = {.sq_length = Length, .sq_item = Item};
// Python asks the mapping slot first for `d[i]` and `d[1:3]`. The sequence slot remains for loops
// and for C code that uses the sequence calls.
PyMappingMethods subscripts = {.mp_length = Length, .mp_subscript = GetItemOrSlice};

// A field's number is also its place in the array: TypeCode is 1, so it lies one pointer behind
// the first slot. Reordering the enumeration moves attributes and indexes together.
constexpr PyMemberDef Attribute(DescriptionObject::Field field, const char* name, const char* doc) {
    constexpr std::size_t first = offsetof(DescriptionObject, Fields);
    return {name, T_OBJECT, static_cast<Py_ssize_t>(first + field * sizeof(PyObject*)), READONLY, doc};
}

PyMemberDef members[] = {Attribute(Name, "name", "The name of the column in the rowset."),
                         Attribute(TypeCode, "type_code", "The database type code."),
                         Attribute(DisplaySize, "display_size",
                                   "The bytes that the longest text takes in a column of limited length, four for\r\n"
                                   "each character; `None` for other columns."),
                         Attribute(InternalSize, "internal_size",
                                   "The bytes that the type calls for: 4 for an `integer`, 8 where no length is declared."),
                         Attribute(Precision, "precision", "`None`. Provided for compatibility with DB API 2.0."),
                         Attribute(Scale, "scale", "`None`. Provided for compatibility with DB API 2.0."),
                         Attribute(NullOk, "null_ok", "`True`. Provided for compatibility with DB API 2.0."),
                         {}};

bool HasDisplaySize(TDataType type) {
    // The first test covers a whole range of the enumeration, so a type that is inserted between
    // its ends gets a display size as well.
    return (type >= dtString && type <= dtFixedWideChar) || type == dtBytes || type == dtBytesRef || type == dtGuid;
}

}  // namespace

PyTypeObject DescriptionType = {
    .ob_base = TypeHead,
    .tp_name = "description",
    .tp_basicsize = sizeof(DescriptionObject),
    .tp_dealloc = Dealloc,
    .tp_repr = Repr,
    .tp_as_sequence = &sequence,
    .tp_as_mapping = &subscripts,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = "Describes a column in a rowset returned by the cursor.",
    .tp_members = members,
    .tp_new = New,
};

PyRef NewDescription(std::span<const ResultColumn> columns) {
    PyRef items = Check(PyTuple_New(std::ssize(columns)));
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const ResultColumn& column = columns[i];
        PyRef item = Check(New(&DescriptionType, nullptr, nullptr));
        auto& fields = FieldsOf(item.Get());
        SetMember(fields[Name], NewText(column.Name));
        SetMember(fields[TypeCode], Check(PyLong_FromLong(column.DatabaseType)));
        // Other types keep the None that New has put there, as Precision and Scale always do.
        if (HasDisplaySize(column.DataType)) SetMember(fields[DisplaySize], Check(PyLong_FromLong(column.Length)));
        SetMember(fields[InternalSize], Check(PyLong_FromLong(column.Size)));
        SetMember(fields[NullOk], PyRef::Borrow(Py_True));
        // The tuple takes over the reference, hence Release. If an exception leaves the loop
        // earlier, the slots not yet filled are null, which a tuple tolerates when it is freed.
        PyTuple_SET_ITEM(items.Get(), static_cast<Py_ssize_t>(i), item.Release());
    }
    return items;
}
