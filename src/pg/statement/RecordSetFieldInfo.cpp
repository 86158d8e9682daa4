#include <algorithm>
#include <map>

#include "pg/catalog/ColumnInfo.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "sql/PgDialect.h"

namespace {

// Finds the tables of a query that its fields come from.
class OriginFinder {
public:
    explicit OriginFinder(std::string_view query)
        : Tables(ParseTablesInfo(query, PgSQLInfo)), columns_(ParseColumnsInfo(query, PgSQLInfo)) {
        const auto isStar = [](const auto& column) { return column.Name == "*"; };
        if (std::ranges::any_of(columns_, isStar)) columns_.clear();
    }

    const TVkTablesInfo Tables;

    // -1 when there is no such table, or when there are several and the query does not tell which one is meant.
    int Find(const TPgSQLFieldDesc& field, const PgColumnInfo& column) const {
        const auto index = static_cast<std::size_t>(field.ActualFieldNo);
        const auto prefix = index < columns_.size() ? columns_[index].Table : std::string();
        int found = -1;
        for (std::size_t i = 0; i < Tables.size(); ++i) {
            if (!IsTable(Tables[i], column) || (!prefix.empty() && !Tables[i].IsCalled(prefix))) continue;
            if (found >= 0) return -1;
            found = static_cast<int>(i);
        }
        return found;
    }

private:
    static bool IsTable(const TVkTableInfo& table, const PgColumnInfo& column) {
        const auto parts = PgSQLInfo.SplitObjectName(table.TableName);
        if (PgSQLInfo.UnQuote(parts.Name) != column.Table) return false;
        if (parts.Schema == "pg_temp") return column.Schema.starts_with("pg_temp_");
        return parts.Schema.empty() || PgSQLInfo.UnQuote(parts.Schema) == column.Schema;
    }

    TVkColumnsInfo columns_;  // one for each field, or none
};

const PgColumnInfo* FindColumn(const PgColumnInfos& columns, const TPgSQLFieldDesc& field) {
    const auto found = std::ranges::find_if(columns, [&](const PgColumnInfo& column) {
        return column.TableOID == field.TableOID && column.Column == field.TableColumn;
    });
    return found == columns.end() ? nullptr : &*found;
}

void SetAttributes(TPgSQLFieldDesc& field, const PgColumnInfo& column) {
    field.ActualName = column.Name;
    field.ReadOnly = column.IsComputed;
    field.AutoIncrement = column.IsIdentity || column.DefaultExpression.find("nextval") != std::string::npos;
    field.Required = column.IsNotNull && !field.AutoIncrement;
}

// A part of a key tells nothing apart.
void DropPartialKeys(TFieldOrigins& origins, const TFieldDescs& fields, const PgColumnInfos& columns) {
    std::map<int, std::set<std::int16_t>> found;  // columns of the key, by table
    std::map<int, std::uint32_t> tables;
    for (const auto& field : fields) {
        const auto& origin = origins.Fields[static_cast<std::size_t>(field->FieldNo - 1)];
        if (!origin.IsKey) continue;
        const auto& column = static_cast<const TPgSQLFieldDesc&>(*field);
        found[origin.Table].insert(column.TableColumn);
        tables[origin.Table] = column.TableOID;
    }
    for (auto& origin : origins.Fields) {
        if (!origin.IsKey) continue;
        const auto isPart = [&](const auto& column) { return column.IsKey && column.TableOID == tables[origin.Table]; };
        origin.IsKey = std::ranges::count_if(columns, isPart) == std::ssize(found[origin.Table]);
    }
}

}  // namespace

std::set<std::uint32_t> TPgSQLRecordSet::GetFieldTables() const {
    std::set<std::uint32_t> tables;
    for (const auto& field : Fields()) {
        const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(field.get());
        if (column && column->TableOID != 0) tables.insert(column->TableOID);
    }
    return tables;
}

void TPgSQLRecordSet::StartExtFieldsInfo() {
    auto& connection = command_.GetConnection();
    if (!connection.Settings.MultipleConnections) return;
    if (!extFieldsInfo_) extFieldsInfo_ = std::make_unique<TPgExtFieldsInfoThread>(connection);
    extFieldsInfo_->Request(GetFieldTables());
}

TFieldOrigins TPgSQLRecordSet::DescribeFieldOrigins(std::string_view query) {
    const auto tables = GetFieldTables();
    PgColumnInfos columns;
    if (extFieldsInfo_) columns = extFieldsInfo_->Take();
    // Another session does not see tables of the open transaction.
    const auto isKnown = [&](std::uint32_t table) {
        return std::ranges::find(columns, table, &PgColumnInfo::TableOID) != columns.end();
    };
    if (!std::ranges::all_of(tables, isKnown)) columns = ReadColumnInfos(command_.GetConnection(), tables);

    const OriginFinder finder(query);
    TFieldOrigins origins{finder.Tables, std::vector<TFieldOrigin>(static_cast<std::size_t>(Fields().Count()))};
    for (const auto& field : storage_->Fields) {
        auto* column = dynamic_cast<TPgSQLFieldDesc*>(field.get());
        const auto* info = column ? FindColumn(columns, *column) : nullptr;
        if (!info) continue;
        SetAttributes(*column, *info);
        const int table = finder.Find(*column, *info);
        origins.Fields[static_cast<std::size_t>(field->FieldNo - 1)] = {table, info->IsKey && table >= 0,
                                                                        info->DefaultExpression};
    }
    DropPartialKeys(origins, Fields(), columns);
    return origins;
}
