#include "pg/statement/Command.h"
#include "sql/PgDialect.h"

// Only programs in C++ are linked with this.

void TPgSQLCommand::SetCursor(std::string_view name) {
    ParsedSql sql;
    sql.Text = "FETCH ALL FROM " + PgSQLInfo.Quote(name);
    sql.Type = TParsedSQLType::qtCursor;
    SetSQL(std::make_shared<ParsedSql>(std::move(sql)), std::string(name));
}
