#include "records/pg/ColumnInfo.h"

#include <algorithm>
#include <map>

#include "pg/protocol/TextQuery.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/OnFailure.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

std::string GetSQL(TPgSQLConnection& connection, const std::string& tables) {
    const bool isRedshift = connection.GetProtocol().IsRedshift;
    std::string isKeyColumn;  // of the index i
    if (isRedshift) {
        for (int i = 0; i < 16; ++i) AddToList(isKeyColumn, "a.attnum = i.indkey[" + std::to_string(i) + "]", " OR ");
    } else if (connection.VersionIsEqualOrHigher(11, 0)) {
        isKeyColumn = "a.attnum = ANY ((i.indkey::pg_catalog.int2[])[0:i.indnkeyatts - 1])";  // without INCLUDE columns
    } else {
        isKeyColumn = "a.attnum = ANY (i.indkey)";
    }
    std::string sql =
        "SELECT a.attrelid, a.attnum, a.attname, c.relname, n.nspname,"
        " pg_catalog.quote_ident(tn.nspname) || '.' || pg_catalog.quote_ident(t.typname),"
        " coalesce(pg_catalog.pg_get_expr(d.adbin, d.adrelid), t.typdefault), a.attnotnull, i.indrelid IS NOT NULL,"
        " c.relkind = 'r' AND c.relhassubclass, pg_catalog.quote_ident(fn.nspname), ";
    sql += connection.VersionIsEqualOrHigher(8, 3) ? "t.typarray <> '0', " : "false, ";
    sql += connection.VersionIsEqualOrHigher(10, 0) ? "a.attidentity, " : "'', ";
    sql += connection.VersionIsEqualOrHigher(12, 0) ? "a.attgenerated, " : "'', ";
    // The statements whose values may become others: by triggers for each row that come before it is stored, or instead, also
    // those of a partition. Nobody knows what stands behind a view or a foreign table.
    sql += isRedshift ? "0"
                      : "CASE WHEN c.relkind = ANY ('{v,f}') THEN 20 ELSE (SELECT pg_catalog.bit_or(g.tgtype)"
                        " FROM pg_catalog.pg_trigger g WHERE (g.tgtype & 1) > 0 AND (g.tgtype & 66) > 0 AND (g.tgrelid = c.oid"
                        " OR (c.relkind = 'p' AND EXISTS (SELECT 1 FROM pg_catalog.pg_inherits h WHERE h.inhrelid = g.tgrelid))))"
                        " END";
    sql +=
        ", EXISTS (SELECT 1 FROM pg_catalog.pg_rewrite r WHERE r.ev_class = c.oid AND r.ev_type <> '1'::pg_catalog.\"char\""
        " AND r.is_instead), ";
    // A default is another one for each record when it comes from the clock, or from a function that is declared to do so.
    sql += isRedshift || !connection.VersionIsEqualOrHigher(8, 3)
               ? "false"
               : "(a.atttypid = ANY ('{1114,1184}') AND pg_catalog.strpos(d.adbin::pg_catalog.text, '{CONST') <> 1)"
                 " OR EXISTS (SELECT 1 FROM pg_catalog.pg_proc p WHERE p.provolatile = 'v' AND p.oid = ANY (ARRAY("
                 "SELECT (pg_catalog.regexp_matches(coalesce(d.adbin, t.typdefaultbin)::pg_catalog.text,"
                 " ':funcid ([0-9]+)', 'g'))[1]::pg_catalog.oid)))";
    // The unique indexes that have the column, also inside an expression. Redshift holds nobody to what is declared unique.
    const auto isIndexed =
        isKeyColumn + " OR pg_catalog.strpos(i.indexprs::pg_catalog.text, ':varattno ' || a.attnum || ' ') > 0";
    sql += isRedshift ? ", ''"
                      : ", ARRAY(SELECT i.indexrelid FROM pg_catalog.pg_index i WHERE i.indrelid = a.attrelid AND i.indisunique"
                        " AND (" +
                            isIndexed + "))";
    sql +=
        " FROM pg_catalog.pg_attribute a JOIN pg_catalog.pg_class c ON c.oid = a.attrelid"
        " JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace JOIN pg_catalog.pg_type t ON t.oid = a.atttypid"
        " JOIN pg_catalog.pg_namespace tn ON tn.oid = t.typnamespace"
        // A domain has the function of its base type. That of an extension stands beside its operators, any other is the
        // server's.
        " JOIN pg_catalog.pg_proc f ON f.oid = t.typoutput JOIN pg_catalog.pg_namespace fn ON fn.oid = f.pronamespace"
        " LEFT JOIN pg_catalog.pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum"
        " LEFT JOIN pg_catalog.pg_index i ON i.indrelid = a.attrelid AND i.indisprimary AND (" +
        isKeyColumn + ")";
    // A key that is checked at the end of a transaction may be there twice until then.
    if (!isRedshift && connection.VersionIsEqualOrHigher(9, 0)) sql += " AND i.indimmediate";
    return sql + " WHERE a.attnum > 0 AND NOT a.attisdropped AND (" + tables + ") ORDER BY a.attrelid, a.attnum";
}

// Records differ in the columns of a unique index. Where some of these are numbered, the numbers do it, as in a key: an invoice
// is copied within its shop. Where the whole key stands among them, it does.
void SetUnique(const PgColumnInfos& columns, const std::vector<PgColumnInfo*>& indexed) {
    const auto isOfKey = [&](const auto& column) { return column.IsKey && column.TableOID == indexed.front()->TableOID; };
    const auto keySize = std::ranges::count_if(columns, isOfKey);
    const bool hasKey = keySize > 0 && std::ranges::count(indexed, true, &PgColumnInfo::IsKey) == keySize;
    if (hasKey && std::ssize(indexed) > keySize) return;
    const bool hasNumbers = std::ranges::any_of(indexed, &PgColumnInfo::IsNumbered);
    for (auto* column : indexed) column->IsUnique |= !hasNumbers || column->IsNumbered();
}

PgColumnInfos Read(TPgSQLConnection& connection, const std::string& tables) {
    const auto rows = AskForRows(connection.GetProtocol(), GetSQL(connection, tables), 18);
    PgColumnInfos columns(static_cast<std::size_t>(rows.RowCount()));
    std::map<std::string_view, std::vector<PgColumnInfo*>> indexes;  // the unique ones, with their columns
    for (int row = 0; row < rows.RowCount(); ++row) {
        const auto value = [&](int column) { return rows.GetValue(column, row); };
        auto& column = columns[static_cast<std::size_t>(row)];
        column.TableOID = ToOid(value(0));
        column.Column = TryParseDecimal<std::int16_t>(value(1)).value_or(0);
        column.Name = value(2);
        column.Table = value(3);
        column.Schema = value(4);
        column.Type = value(5);
        column.DefaultExpression = value(6);
        column.IsNotNull = value(7) == "t";
        column.IsKey = value(8) == "t";
        column.IsInherited = value(9) == "t";
        column.EqualsIn = value(10);
        column.HasArrays = value(11) == "t";
        column.IsIdentity = !value(12).empty();
        column.IsComputed = value(12) == "a" || !value(13).empty();
        const auto events = TryParseDecimal<std::int16_t>(value(14)).value_or(0);
        column.HasRules = value(15) == "t";
        column.HasOwnDefaults = value(16) == "t";
        for (const auto index : SplitText(rows.GetValue(17, row), "{,}")) {
            if (!index.empty()) indexes[index].push_back(&column);
        }
        column.ChangesInserts = (events & 4) != 0 || column.HasRules;
        column.ChangesUpdates = (events & 16) != 0 || column.HasRules;
    }
    for (const auto& [index, indexed] : indexes) SetUnique(columns, indexed);
    return columns;
}

}  // namespace

const PgColumnInfo* FindColumn(const PgColumnInfos& columns, const TPgSQLFieldDesc& field) {
    const auto isColumn = [&](const auto& column) {
        return column.TableOID == field.TableOID && column.Column == field.TableColumn;
    };
    const auto found = std::ranges::find_if(columns, isColumn);
    return found == columns.end() ? nullptr : &*found;
}

PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::set<std::uint32_t>& tables) {
    if (tables.empty()) return {};
    std::string conditions;
    for (const auto table : tables) AddToList(conditions, "a.attrelid = '" + std::to_string(table) + "'", " OR ");
    return Read(connection, conditions);
}

PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::vector<std::string>& tables) {
    std::string conditions;
    for (const auto& table : tables) {
        const auto parts = PgSQLInfo.SplitObjectName(table);
        std::string condition = "c.relname = " + PgSQLInfo.QuoteStr(PgSQLInfo.UnQuote(parts.Name));
        if (parts.Schema.empty()) {
            condition += " AND pg_catalog.pg_table_is_visible(c.oid)";
        } else if (parts.Schema == "pg_temp") {
            condition += " AND n.nspname ~ '^pg_temp_' AND pg_catalog.pg_table_is_visible(c.oid)";
        } else {
            condition += " AND n.nspname = " + PgSQLInfo.QuoteStr(PgSQLInfo.UnQuote(parts.Schema));
        }
        AddToList(conditions, "(" + condition + ")", " OR ");
    }
    return conditions.empty() ? PgColumnInfos() : Read(connection, conditions);
}

void TPgExtFieldsInfoThread::Request(std::set<std::uint32_t> tables) {
    if (answer_.valid()) return;
    const auto question = std::make_shared<std::packaged_task<PgColumnInfos()>>(
        [other = connection_.GetSecond(), tables = std::move(tables)]() mutable {
            const auto session = std::move(other);  // free for others as soon as this is done
            const OnFailure close([&] { session->Disconnect(); });
            session->Connect();
            return ReadColumnInfos(*session, tables);
        });
    answer_ = question->get_future();
    worker_.emplace([question](std::stop_token) { (*question)(); });
}

PgColumnInfos TPgExtFieldsInfoThread::Take() { return answer_.valid() ? answer_.get() : PgColumnInfos(); }
