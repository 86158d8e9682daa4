#include "pg/statement/InsertList.h"

#include "pg/protocol/PlainStatement.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

std::string RepeatValues(const ParsedSql& insert, int rows) {
    const auto& text = insert.Text;
    const PlainStatement row(text.substr(insert.ValuesStart, insert.ValuesEnd - insert.ValuesStart), insert.HasEscapes);
    std::vector<std::string> markers(row.ParamCount);
    std::string values;
    for (int count = 0, number = 0; count < rows; ++count) {
        for (auto& marker : markers) marker = '$' + std::to_string(++number);
        AddToList(values, row.WithValues(markers), ",");
    }
    return text.substr(0, insert.ValuesStart) + values + text.substr(insert.ValuesEnd);
}

// A trigger or rule of the user's own sees the table between two rows, and may refuse the second one for what the first has done.
// So may a row policy and the functions of a default or a check, when they read the table as it was before the statement.
// Volatile functions see all that has happened.
//
// `part` is the table with the types of its columns, the types below them, and the defaults and checks of all.
std::string GetListQuestion(const ParsedSql& insert) {
    return "SELECT (relkind = 'r' AND NOT relhasrules AND NOT pg_catalog.row_security_active(c.oid) "
           "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_trigger WHERE tgrelid = c.oid AND NOT tgisinternal) "
           "AND NOT EXISTS (WITH RECURSIVE part AS (SELECT '1259'::pg_catalog.oid AS class, c.oid AS id"
           " UNION SELECT next.class, next.id FROM part JOIN LATERAL (SELECT refclassid AS class, refobjid AS id"
           " FROM pg_catalog.pg_depend WHERE classid = part.class AND objid = part.id AND refclassid = '1247'"
           " UNION ALL SELECT classid, objid FROM pg_catalog.pg_depend WHERE refclassid = part.class AND refobjid = part.id"
           " AND classid = ANY ('{2604,2606}')) AS next ON true)"
           " SELECT 1 FROM part JOIN pg_catalog.pg_depend used ON used.classid = part.class AND used.objid = part.id "
           "JOIN pg_catalog.pg_proc f ON f.oid = used.refobjid WHERE used.refclassid = '1255' "
           "AND f.provolatile <> 'v' AND f.prolang <> ALL ('{12,13}')))"
           " FROM pg_catalog.pg_class c WHERE oid = " +
           PgSQLInfo.QuoteStr(insert.InsertTable) + "::pg_catalog.regclass::pg_catalog.oid";
}
