/*
 * Turns the arguments of addtypecast() into mapping rules for a connection. A target, such as a
 * Python type or a length, gives the result part of a rule, and a column item then says where it
 * applies: a type code, a field name, or a whole family of codes. The rules gather in a local list
 * and reach the shared ones at the end, so an argument that is refused changes nothing.
 */
#include "python/TypeCasts.h"

#include <vector>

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

// For any column.
TVkMapRule NewRule(PyObject* target) {
    TVkMapRule rule;
    rule.IgnoreErrors = true;
    const TPythonType kind = GetPythonType(target);
    if (kind == ptLong) {  // a text that is cut
        rule.FieldType = dtString;
        rule.FieldLength = NarrowTo<std::int32_t>(CheckNumber(PyLong_AsLong(target)));
    } else if (kind == ptType) {
        rule.FieldType = PythonTypeToDataType(ClassifyPythonTypeObject(reinterpret_cast<PyTypeObject*>(target)));
    }
    if (rule.FieldType == dtUnknown) RaiseMisuse("invalid python type");
    return rule;
}

// The same rule for each column that the item stands for.
void AddRules(std::vector<TVkMapRule>& rules, PyObject* item, TVkMapRule rule) {
    const auto addType = [&](int code) {  // the `type_code` of a column. Many types have the code 0
        if (code != dbNone && !PgDBTypeInfos.FindTypeInfo(code)) RaiseMisuse("invalid database type");
        // The lambda works on the function's own copy of the rule: the next call replaces this
        // code, and the copies already in the list keep theirs.
        rule.DBType = code == dbNone ? TVkMapRule::OtherTypes : code;
        rules.push_back(rule);
    };
    switch (GetPythonType(item)) {
        case ptLong:
            return addType(ToInt(item));
        case ptDescription:
            return addType(ToInt(reinterpret_cast<DescriptionObject*>(item)->Fields[DescriptionObject::TypeCode]));
        case ptUnicode:
            rule.FieldName = GetText(item);
            return rules.push_back(rule);
        case ptDbType: {
            const auto& family = *reinterpret_cast<DbTypeObject*>(item);
            // A family with three codes of its own and one in AlsoEqual gives four rules, so the
            // cast covers the same codes that compare equal to the family.
            TPythonSequence(family.Values).ForEach([&](PyObject* code, PyObject*) { addType(ToInt(code)); });
            for (const int code : family.AlsoEqual) addType(code);
            return;
        }
        default:
            RaiseWrongType();
    }
}

}  // namespace

void AddTypeCasts(TPythonPostgreSQLConnection& connection, TVkMapRules& rules, PyObject* args) {
    const Py_ssize_t count = PyTuple_GET_SIZE(args);
    if (count < 1 || count > 2) RaiseWrongCount();
    const TPythonSequence items(PyTuple_GET_ITEM(args, 0));
    std::vector<TVkMapRule> added;
    if (items.Kind() == ptDict) {
        items.ForEach([&](PyObject* column, PyObject* target) { AddRules(added, column, NewRule(target)); });
    } else {
        const TVkMapRule rule = NewRule(count > 1 ? PyTuple_GET_ITEM(args, 1) : nullptr);
        items.ForEach([&](PyObject*, PyObject* column) { AddRules(added, column, rule); });
    }
    // The arguments, which need Python calls, have been read by now, so just the copying happens
    // in here.
    connection.WithPgConnection([&](TPgSQLConnection&) {
        for (const TVkMapRule& rule : added) rules.AddRule(rule);
    });
}
