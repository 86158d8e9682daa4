#include "python/PythonType.h"

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/Description.h"
#include "python/ErrorHandler.h"
#include "python/Module.h"
#include "python/types/Binary.h"
#include "python/types/DbTypes.h"
#include "runtime/Number.h"

using enum TPythonType;

TPythonType GetPythonType(PyObject* value) {
    if (!value) return ptUnknown;
    if (value == Py_None) return ptNone;
    const TPythonType type = ClassifyPythonTypeObject(Py_TYPE(value));
    return type == ptUnknown && PyCallable_Check(value) ? ptCallable : type;
}

// A subclass counts as its base, so what derives from another type of the list stands before it: bool is an int, too.
TPythonType ClassifyPythonTypeObject(PyTypeObject* type) {
    const auto derives = [type](PyTypeObject* base) { return PyType_IsSubtype(type, base) != 0; };
    if (PyType_HasFeature(type, Py_TPFLAGS_TYPE_SUBCLASS)) return ptType;
    if (type == &PyBool_Type) return ptBool;
    if (PyType_HasFeature(type, Py_TPFLAGS_LONG_SUBCLASS)) return ptLong;
    if (PyType_HasFeature(type, Py_TPFLAGS_UNICODE_SUBCLASS)) return ptUnicode;
    if (derives(&PyFloat_Type)) return ptFloat;
    if (PyType_HasFeature(type, Py_TPFLAGS_TUPLE_SUBCLASS)) return ptTuple;
    if (PyType_HasFeature(type, Py_TPFLAGS_LIST_SUBCLASS)) return ptList;
    if (PyType_HasFeature(type, Py_TPFLAGS_DICT_SUBCLASS)) return ptDict;
    if (PyType_HasFeature(type, Py_TPFLAGS_BYTES_SUBCLASS)) return ptBytes;
    if (derives(&BinaryType)) return ptBinary;
    if (ArrayType && derives(ArrayType)) return ptArray;
    if (derives(DateTimeCAPI->DateTimeType)) return ptDateTime;
    if (derives(DateTimeCAPI->DateType)) return ptDate;
    if (derives(DateTimeCAPI->TimeType)) return ptTime;
    if (derives(&DbTypeType)) return ptDbType;
    if (derives(&DescriptionType)) return ptDescription;
    if (derives(&SpecificType)) return ptSpecific;
    if (type == &NaNType) return ptNaN;
    if (type == &InfinityType) return ptInfinity;
    if (type == &NegInfinityType) return ptNegInfinity;
    return type->tp_iternext ? ptIterator : ptUnknown;
}

TDataType PythonTypeToDataType(TPythonType type, int length) {
    constexpr int shortText = 65536;
    switch (type) {
        case ptLong:
            return dtInt64;
        case ptFloat:
            return dtFloat;
        case ptUnicode:
            return length < shortText ? dtString : dtMemo;
        case ptBytes:
            return dtBytes;
        case ptBinary:
            return dtBlob;
        case ptDate:
            return dtDate;
        case ptTime:
            return dtPythonTime;
        case ptDateTime:
            return dtSQLTimeStamp;
        case ptBool:
            return dtBoolean;
        default:
            return dtUnknown;
    }
}

namespace {

// Whether a subclass counts or gives its items in its own way. Then they are not where its base keeps them.
bool HasOwnMethods(PyObject* value, const PyTypeObject& base) {
    const PyTypeObject* type = Py_TYPE(value);
    if (type == &base) return false;
    const bool isOrdered = type->tp_iter == PyODict_Type.tp_iter;
    return (type->tp_iter != base.tp_iter && !isOrdered) || type->tp_as_mapping->mp_length != base.tp_as_mapping->mp_length;
}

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
    } else if (kind_ == ptArray || Py_TYPE(value)->tp_iter || Py_TYPE(value)->tp_iternext) {
        iterator_ = Check(PyObject_GetIter(value));
        kind_ = ptList;
        count_ = std::nullopt;
    }
}

void TPythonSequence::TakeContainer(const PyTypeObject& base) {
    PyObject* const value = items_.Get();
    const bool hasOwnMethods = HasOwnMethods(value, base);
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
    if (iterator_) {
        PyRef item(PyIter_Next(iterator_.Get()));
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
            return {nullptr, position++ == 0 ? items_ : PyRef()};
    }
}

void TPythonSequence::RaiseChanged() {
    RaisePython(PyExc_RuntimeError, "the container has another length than it says, or was changed during iteration");
}

namespace {

struct CastTarget {
    TDataType Type;
    int Length;
};

std::optional<CastTarget> GetCastTarget(PyObject* target) {
    switch (GetPythonType(target)) {
        case ptLong: {  // a text that is cut
            const long length = PyLong_AsLong(target);
            if (length == -1 && PyErr_Occurred()) throw PythonError{};
            return CastTarget{dtString, NarrowTo<std::int32_t>(length)};
        }
        case ptType: {
            const TPythonType type = ClassifyPythonTypeObject(reinterpret_cast<PyTypeObject*>(target));
            const TDataType dataType = PythonTypeToDataType(type, -1);
            if (dataType == dtUnknown) return std::nullopt;
            return CastTarget{dataType, -1};
        }
        default:
            return std::nullopt;
    }
}

TVkMapRule NewRule(CastTarget target) {
    TVkMapRule rule;
    rule.FieldType = target.Type;
    rule.FieldLength = target.Length;
    rule.IgnoreErrors = true;
    return rule;
}

// For the `type_code` of a column. Many types have the code 0.
TVkMapRule NewTypeRule(int code, CastTarget target) {
    if (code != dbNone && !PgDBTypeInfos.FindTypeInfo(code)) RaiseMisuse("invalid database type");
    TVkMapRule rule = NewRule(target);
    rule.DBType = code == dbNone ? TVkMapRule::OtherTypes : code;
    return rule;
}

TVkMapRule NewTypeRule(PyObject* code, CastTarget target) {
    int isTooLarge = 0;
    const long number = PyLong_AsLongAndOverflow(code, &isTooLarge);
    if (number == -1 && PyErr_Occurred()) throw PythonError{};
    return NewTypeRule(std::in_range<int>(number) ? static_cast<int>(number) : -1, target);
}

void AddRules(std::vector<TVkMapRule>& rules, PyObject* item, CastTarget target) {
    switch (GetPythonType(item)) {
        case ptLong:
            rules.push_back(NewTypeRule(item, target));
            break;
        case ptDescription:
            rules.push_back(NewTypeRule(reinterpret_cast<DescriptionObject*>(item)->TypeCode, target));
            break;
        case ptUnicode:
            rules.push_back(NewRule(target));
            rules.back().FieldName = GetText(item);
            break;
        case ptDbType: {
            const auto& family = *reinterpret_cast<DbTypeObject*>(item);
            const TPythonSequence codes(family.Values);
            codes.ForEach([&](PyObject* code, PyObject*) { rules.push_back(NewTypeRule(code, target)); });
            for (const int code : family.AlsoEqual) rules.push_back(NewTypeRule(code, target));
            break;
        }
        default:
            RaiseWrongType();
    }
}

}  // namespace

std::vector<TVkMapRule> ParseTypeCasts(PyObject* args) {
    const Py_ssize_t count = CountArguments(args, nullptr);
    if (count < 1 || count > 2) RaiseWrongCount();
    PyObject* item = PyTuple_GET_ITEM(args, 0);
    const TPythonSequence items(item);
    const std::optional<CastTarget> target = GetCastTarget(count > 1 ? PyTuple_GET_ITEM(args, 1) : nullptr);
    if (!target && items.Kind() != ptDict) RaiseMisuse("invalid python type");

    std::vector<TVkMapRule> rules;
    items.ForEach([&](PyObject* column, PyObject* value) {
        const bool isPair = items.Kind() == ptDict;
        const auto own = isPair ? GetCastTarget(value) : target;
        if (!own) RaiseMisuse("invalid python type");
        AddRules(rules, isPair ? column : value, *own);
    });
    return rules;
}

PyObject* GetItemOrSlice(PyObject* sequence, PyObject* key) {
    if (PySlice_Check(key)) {
        const PyRef items(PySequence_Tuple(sequence));
        return items ? PyObject_GetItem(items.Get(), key) : nullptr;
    }
    const Py_ssize_t index = PyNumber_AsSsize_t(key, PyExc_IndexError);
    return index == -1 && PyErr_Occurred() ? nullptr : PySequence_GetItem(sequence, index);
}
