#include "python/Description.h"

#include <structmember.h>

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/TypeDefinition.h"
#include "runtime/Text.h"

namespace {

DescriptionObject& Of(PyObject* self) { return *reinterpret_cast<DescriptionObject*>(self); }

PyObject* New(PyTypeObject* type, PyObject*, PyObject*) {
    return Guard([&] {
        PyRef description = Check(type->tp_alloc(type, 0));
        DescriptionObject& fields = Of(description.Get());
        fields.Name = NewText("").Release();
        for (PyObject** member : {&fields.DisplaySize, &fields.InternalSize, &fields.Precision, &fields.Scale, &fields.NullOk}) {
            *member = PyRef::Borrow(Py_None).Release();
        }
        return description;
    });
}

PyObject* Repr(PyObject* self) {
    return Guard([&] {
        const DescriptionObject& fields = Of(self);
        const TDBTypeInfo* type = PgDBTypeInfos.FindTypeInfo(fields.TypeCode);
        const std::string typeName = type ? " (" + UpperAscii(type->Name) + ")" : "";
        return Check(
            PyUnicode_FromFormat("<description object at %p; name=\"%U\", type_code=%d%s, display_size=%S, "
                                 "internal_size=%S, precision=%S, scale=%S, null_ok=%S>",
                                 self, fields.Name, fields.TypeCode, typeName.c_str(), fields.DisplaySize, fields.InternalSize,
                                 fields.Precision, fields.Scale, fields.NullOk));
    });
}

Py_ssize_t Length(PyObject*) { return 7; }

PyObject* Item(PyObject* self, Py_ssize_t index) {
    const DescriptionObject& fields = Of(self);
    PyObject* const members[] = {fields.Name,      nullptr,      fields.DisplaySize, fields.InternalSize,
                                 fields.Precision, fields.Scale, fields.NullOk};
    if (index == 1) return PyLong_FromLong(fields.TypeCode);
    if (index >= 0 && index < Length(self)) return PyRef::Borrow(members[index]).Release();
    PyErr_SetString(PyExc_IndexError, "index out of range");
    return nullptr;
}

PySequenceMethods sequence = {.sq_length = Length, .sq_item = Item};
PyMappingMethods subscripts = {.mp_length = Length, .mp_subscript = GetItemOrSlice};

PyMemberDef members[] = {
    {"name", T_OBJECT, offsetof(DescriptionObject, Name), READONLY, "The name of the column in the rowset."},
    {"type_code", T_INT, offsetof(DescriptionObject, TypeCode), READONLY, "The database type code."},
    {"display_size", T_OBJECT, offsetof(DescriptionObject, DisplaySize), READONLY,
     "The bytes that the longest text takes in a column of limited length, four for\r\n"
     "each character; `None` for other columns."},
    {"internal_size", T_OBJECT, offsetof(DescriptionObject, InternalSize), READONLY,
     "The bytes that the type calls for: 4 for an `integer`, 8 where no length is declared."},
    {"precision", T_OBJECT, offsetof(DescriptionObject, Precision), READONLY,
     "`None`. Provided for compatibility with DB API 2.0."},
    {"scale", T_OBJECT, offsetof(DescriptionObject, Scale), READONLY, "`None`. Provided for compatibility with DB API 2.0."},
    {"null_ok", T_OBJECT, offsetof(DescriptionObject, NullOk), READONLY, "`True`. Provided for compatibility with DB API 2.0."},
    {}};

bool HasDisplaySize(TDataType type) {
    return (type >= dtString && type <= dtFixedWideChar) || type == dtBytes || type == dtBytesRef || type == dtGuid;
}

}  // namespace

PyTypeObject DescriptionType = {
    .ob_base = TypeHead,
    .tp_name = "description",
    .tp_basicsize = sizeof(DescriptionObject),
    .tp_dealloc =
        Deallocate<DescriptionObject, &DescriptionObject::Name, &DescriptionObject::DisplaySize, &DescriptionObject::InternalSize,
                   &DescriptionObject::Precision, &DescriptionObject::Scale, &DescriptionObject::NullOk>,
    .tp_repr = Repr,
    .tp_as_sequence = &sequence,
    .tp_as_mapping = &subscripts,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = "Describes a column in a rowset returned by the cursor.",
    .tp_members = members,
    .tp_new = New,
};

namespace {

PyRef NewItem(const ResultColumn& field) {
    PyRef description = Check(New(&DescriptionType, nullptr, nullptr));
    DescriptionObject& fields = Of(description.Get());
    SetMember(fields.Name, NewText(field.Name));
    fields.TypeCode = field.DatabaseType;
    if (HasDisplaySize(field.DataType)) SetMember(fields.DisplaySize, Check(PyLong_FromLong(field.Length)));
    if (field.DataType == dtBCD || field.DataType == dtFMTBCD) {
        SetMember(fields.Precision, Check(PyLong_FromLong(field.Length)));
        SetMember(fields.Scale, Check(PyLong_FromLong(field.Scale)));
    }
    SetMember(fields.InternalSize, Check(PyLong_FromLong(field.Size)));
    SetMember(fields.NullOk, Check(PyBool_FromLong(!field.Required)));
    return description;
}

}  // namespace

PyRef NewDescription(std::span<const ResultColumn> columns) {
    PyRef items = Check(PyTuple_New(std::ssize(columns)));
    for (std::size_t i = 0; i < columns.size(); ++i) {
        PyTuple_SET_ITEM(items.Get(), static_cast<Py_ssize_t>(i), NewItem(columns[i]).Release());
    }
    return items;
}
