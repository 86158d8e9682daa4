#include "pg/statement/Command.h"
#include "sql/PgDialect.h"

// The cursors that a call opens. Only programs in C++ are linked with this.

void TPgSQLCommand::SetCursor(std::string_view name) {
    ParsedSql sql;
    sql.Text = "FETCH ALL FROM " + PgSQLInfo.Quote(name);
    sql.Type = TParsedSQLType::qtCursor;
    SetSQL(std::make_shared<ParsedSql>(std::move(sql)), std::string(name));
}

const TParamDesc* TPgSQLCommand::NextRefCursorParam(bool isFirst) {
    if (isFirst) nextCursor_ = 0;
    while (nextCursor_ < Params.Count()) {
        const auto& param = Params[nextCursor_++];
        if (!param.IsOutput() || param.DataType != dtCursor) continue;
        if (isFirst || !param.GetItemValue().ToText().empty()) return &param;
    }
    return nullptr;
}
