/*
 * Reads from the catalog what a result's own description lacks: defaults, keys, identity and
 * computed columns of the tables involved. ReadColumnInfos does this with one query on a given
 * connection. TPgExtFieldsInfoThread runs the same function on a worker with its own connection_,
 * and passes the result or the error through a future; each Request is answered by one Take.
 */
#include "pg/catalog/ColumnInfo.h"

#include "pg/protocol/TextQuery.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"

namespace {

std::string GetSQL(TPgSQLConnection& connection, const std::set<std::uint32_t>& tables) {
    // indkey lists the column numbers of the primary key. For Redshift its first 16 places are
    // compared one by one.
    std::string isKeyColumn = "a.attnum = ANY (i.indkey)";
    if (connection.GetProtocol().IsRedshift) {
        isKeyColumn = "a.attnum IN (i.indkey[0]";
        for (int i = 1; i < 16; ++i) isKeyColumn += ", i.indkey[" + std::to_string(i) + "]";
        isKeyColumn += ")";
    }
    std::string sql =
        "SELECT a.attrelid, a.attnum, a.attname, c.relname, n.nspname,"
        " coalesce(pg_catalog.pg_get_expr(d.adbin, d.adrelid), t.typdefault), a.attnotnull, i.indrelid IS NOT NULL, ";
    // attidentity exists from server 10 and attgenerated from 12. The empty texts keep the number
    // of columns at ten for older servers.
    sql += connection.VersionIsEqualOrHigher(10, 0) ? "a.attidentity, " : "'', ";
    sql += connection.VersionIsEqualOrHigher(12, 0) ? "a.attgenerated" : "''";
    sql +=
        " FROM pg_catalog.pg_attribute a JOIN pg_catalog.pg_class c ON c.oid = a.attrelid"
        " JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace JOIN pg_catalog.pg_type t ON t.oid = a.atttypid"
        " LEFT JOIN pg_catalog.pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum"
        " LEFT JOIN pg_catalog.pg_index i ON i.indrelid = a.attrelid AND i.indisprimary AND " +
        isKeyColumn + " WHERE a.attnum > 0 AND a.attrelid IN ('0'";
    // The list begins with '0', so each OID can follow a comma: tables 5 and 7 give ('0', '5',
    // '7').
    for (const auto table : tables) sql += ", '" + std::to_string(table) + "'";
    return sql + ") ORDER BY a.attrelid, a.attnum";
}

}  // namespace

PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::set<std::uint32_t>& tables) {
    PgColumnInfos columns;
    if (tables.empty()) return columns;
    const auto rows = AskForRows(connection.GetProtocol(), GetSQL(connection, tables), 10);
    for (int row = 0; row < rows.RowCount(); ++row) {
        const auto value = [&](int column) { return rows.GetValue(column, row); };
        auto& column = columns.emplace_back();
        column.TableOID = ToOid(value(0));
        column.Column = TryParseDecimal<std::int16_t>(value(1)).value_or(0);
        column.Name = value(2);
        column.Table = value(3);
        column.Schema = value(4);
        column.DefaultExpression = value(5);
        column.IsNotNull = value(6) == "t";
        column.IsKey = value(7) == "t";
        column.IsIdentity = !value(8).empty();
        // Identity a means GENERATED ALWAYS, which takes no ordinary value on insert. Identity d
        // does, so it is not counted as computed.
        column.IsComputed = value(8) == "a" || !value(9).empty();
    }
    return columns;
}

bool TPgExtFieldsInfoThread::Request(std::set<std::uint32_t> tables) {
    // One request at a time: until Take has fetched the answer, a new one is refused.
    if (answer_.valid()) return false;
    auto answer = std::make_shared<std::promise<PgColumnInfos>>();
    answer_ = answer->get_future();
    worker_.emplace([this, answer, tables = std::move(tables)](std::stop_token) {
        try {
            connection_.Connect();
            answer->set_value(ReadColumnInfos(connection_, tables));
        } catch (...) {
            // Disconnecting comes first, so the connection is closed by the time Take sees the
            // error.
            connection_.Disconnect();
            answer->set_exception(std::current_exception());
        }
    });
    return true;
}

PgColumnInfos TPgExtFieldsInfoThread::Take() {
    if (!answer_.valid()) return {};
    // Waits for the worker and rethrows its error. Afterwards the future is no longer valid, which
    // lets Request accept the next set.
    return answer_.get();
}
