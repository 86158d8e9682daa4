#include <algorithm>
#include <map>

#include "access/FieldEncryption.h"
#include "pg/catalog/ColumnInfo.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "sql/PgDialect.h"

namespace {

// Finds the tables of a query that its fields come from.
//
// The server says from which table a column comes, but not by which way: a table may be there several times, also inside
// subqueries. The select list decides then. Where it does not, the field has no table.
class OriginFinder {
public:
    OriginFinder(std::string_view query, int fieldCount)
        : Tables(ParseTablesInfo(query, PgSQLInfo)),
          columns_(ParseColumnsInfo(query, PgSQLInfo)),
          subqueryNames_(ParseSubqueryNames(query, PgSQLInfo)),
          fieldCount_(fieldCount) {}

    const TVkTablesInfo Tables;

    // -1 when there is no such table, or when nobody knows which one is meant.
    int Find(const TPgSQLFieldDesc& field, const PgColumnInfo& column) const {
        const auto item = GetItem(field.ActualFieldNo);
        // If two tables had a column of that name, the server would not take the name without a prefix.
        const bool isClear = !item.Table.empty() || item.Name == column.Name || !subqueryNames_.contains(column.Table);
        int found = -1;
        for (std::size_t i = 0; isClear && i < Tables.size(); ++i) {
            if (!IsTable(Tables[i], column) || (!item.Table.empty() && !Tables[i].IsCalled(item.Table))) continue;
            if (found >= 0) return -1;
            found = static_cast<int>(i);
        }
        return found;
    }

private:
    static bool IsTable(const TVkTableInfo& table, const PgColumnInfo& column) {
        const auto parts = PgSQLInfo.SplitObjectName(table.TableName);
        if (table.TableName.empty() || PgSQLInfo.UnQuote(parts.Name) != column.Table) return false;
        if (parts.Schema == "pg_temp") return column.Schema.starts_with("pg_temp_");
        return parts.Schema.empty() || PgSQLInfo.UnQuote(parts.Schema) == column.Schema;
    }

    // What the select list has for a field. A star stands for any number of fields; between two of them nothing is known.
    TVkColumnInfo GetItem(int index) const {
        const auto isStar = [](const auto& column) { return column.Name == "*"; };
        const int count = static_cast<int>(columns_.size());
        const int first = static_cast<int>(std::ranges::find_if(columns_, isStar) - columns_.begin());
        const int afterLast =
            static_cast<int>(std::find_if(columns_.rbegin(), columns_.rend(), isStar).base() - columns_.begin());
        const int fromEnd = fieldCount_ - index;
        if (first == count && count != fieldCount_) return {};
        if (index < first) return columns_[static_cast<std::size_t>(index)];
        if (fromEnd <= count - afterLast) return columns_[static_cast<std::size_t>(count - fromEnd)];
        return afterLast == first + 1 ? columns_[static_cast<std::size_t>(first)] : TVkColumnInfo();
    }

    TVkColumnsInfo columns_;
    std::set<std::string> subqueryNames_;
    int fieldCount_;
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

// A part of a key does not identify a record, so its columns do not count as a key.
void DropPartialKeys(TFieldOrigins& origins, const TFieldDescs& fields, const PgColumnInfos& columns) {
    std::map<int, std::set<std::int16_t>> found;  // columns of the key, by table
    const auto originOf = [&](const auto& field) -> auto& {
        return origins.Fields[static_cast<std::size_t>(field->FieldNo - 1)];
    };
    for (const auto& field : fields) {
        const auto& origin = originOf(field);
        if (origin.IsKey) found[origin.Table].insert(static_cast<const TPgSQLFieldDesc&>(*field).TableColumn);
    }
    for (const auto& field : fields) {
        auto& origin = originOf(field);
        if (origin.Table < 0) continue;
        const auto table = static_cast<const TPgSQLFieldDesc&>(*field).TableOID;
        const auto isPart = [&](const auto& column) { return column.IsKey && column.TableOID == table; };
        origin.LacksKey = std::ranges::count_if(columns, isPart) != std::ssize(found[origin.Table]);
        origin.IsKey &= !origin.LacksKey;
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

// A field is encrypted under an alias, too. Only the catalog knows the name of its column.
void TPgSQLRecordSet::FindEncryptedFields() {
    const auto tables = GetFieldTables();
    const auto columns = tables.empty() ? PgColumnInfos() : ReadColumnInfos(command_.GetConnection(), tables);
    for (const auto& field : Fields()) {
        const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(field.get());
        if (!column || field->ParentField) continue;
        const auto* info = FindColumn(columns, *column);
        const auto& names = *FieldEncryption;
        if (!names.IsListed(field->Name) && !names.IsListed(field->ActualName) && !(info && names.IsListed(info->Name))) continue;
        const auto* type = PgDBTypeInfos.FindTypeInfo(column->DatabaseType);
        CheckCanEncrypt(field->DataType, type ? type->Name : std::string_view());
        field->Encryption = FieldEncryption;
    }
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

    const auto isColumn = [](const auto& field) { return !field->ParentField; };
    const OriginFinder finder(query, static_cast<int>(std::ranges::count_if(Fields(), isColumn)));
    TFieldOrigins origins{finder.Tables, std::vector<TFieldOrigin>(static_cast<std::size_t>(Fields().Count()))};
    for (const auto& field : storage_->Fields) {
        auto* column = dynamic_cast<TPgSQLFieldDesc*>(field.get());
        const auto* info = column ? FindColumn(columns, *column) : nullptr;
        if (!info) continue;
        SetAttributes(*column, *info);
        const int table = finder.Find(*column, *info);
        origins.Fields[static_cast<std::size_t>(field->FieldNo - 1)] = {table, info->IsKey && table >= 0, false,
                                                                        info->DefaultExpression};
    }
    DropPartialKeys(origins, Fields(), columns);
    return origins;
}
