#include "python/TypeCasts.h"

#include <optional>

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/Description.h"
#include "python/ErrorHandler.h"
#include "python/PythonSequence.h"
#include "python/PythonType.h"
#include "python/types/DbTypes.h"
#include "runtime/Number.h"

using enum TPythonType;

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
            rules.push_back(NewTypeRule(reinterpret_cast<DescriptionObject*>(item)->Fields[DescriptionObject::TypeCode], target));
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
