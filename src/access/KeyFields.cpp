/*
 * Works out which table changed rows are written to and which fields identify a row, from the
 * field origins that the server reports. FindUpdatingTable lets FindTable choose the table, sorts
 * the top-level fields into lists in one pass, and then lets a key named by the caller replace the
 * one it found. The lists point into the descriptors of the record set, so they must not outlive
 * them.
 */
#include "access/KeyFields.h"

#include <algorithm>
#include <set>

#include "access/RecordSet.h"
#include "runtime/Text.h"

namespace {

// -1 when the query has none.
int FindTable(const TVkTablesInfo& tables, const std::string& name) {
    const auto isTable = [](const auto& table) { return !table.TableName.empty(); };
    const auto first = std::ranges::find_if(tables, isTable);
    if (first == tables.end()) return -1;
    if (name.empty()) return static_cast<int>(first - tables.begin());
    auto found = std::ranges::find(tables, name, &TVkTableInfo::TableName);
    // An exact table name wins over an alias, so a table is not hidden by another one that is
    // merely called the same.
    if (found == tables.end()) found = std::ranges::find_if(tables, [&](const auto& table) { return table.IsCalled(name); });
    if (found == tables.end()) throw Exception("Wrong UpdatingTable value - table " + name + " is unknown");
    return static_cast<int>(found - tables.begin());
}

bool Contains(const TFieldList& fields, const TFieldDesc& field) {
    return std::ranges::any_of(fields, [&](const auto* other) { return other->ActualName == field.ActualName; });
}

}  // namespace

TFieldList ParseFieldNames(const TFieldDescs& fields, std::string_view names, const TSQLInfo& info) {
    TFieldList list;
    while (!names.empty()) {
        const auto name = Trim(FetchName(names, ';'));
        if (!name.empty()) list.push_back(&fields.FieldByName(info.NormalizeName(name, false, true)));
    }
    return list;
}

TUpdatingTable FindUpdatingTable(TVkRecordSet& records, std::string_view query, const TSQLInfo& info,
                                 const TUpdatingTableOptions& options) {
    const auto origins = records.DescribeFieldOrigins(query);
    TUpdatingTable table;
    table.Name = info.NormalizeName(options.UpdatingTable);
    // The rows of a function can be written to any table that has such columns.
    const int index = FindTable(origins.Tables, table.Name);
    if (index >= 0) table.Name = origins.Tables[static_cast<std::size_t>(index)].TableName;

    std::set<int> tablesWithKey;
    for (const auto& field : records.Fields()) {
        if (field->ParentField) continue;
        const auto& origin = origins.Fields[static_cast<std::size_t>(field->FieldNo - 1)];
        if (origin.IsKey) {
            table.QueryKeyFields.push_back(field.get());
            tablesWithKey.insert(origin.Table);
        }
        // Without a table the index is -1, and so is the origin of an expression: such fields are
        // taken when UpdatingTable names a target, and the test for an empty name keeps them out
        // otherwise.
        if (origin.Table != index || table.Name.empty() || Contains(table.Fields, *field)) continue;
        table.Fields.push_back(field.get());
        if (!field->ReadOnly) table.DataFields.push_back(field.get());
        if (origin.IsKey) table.KeyFields.push_back(field.get());
        table.LacksKey |= origin.LacksKey;
    }
    if (table.Fields.empty()) table.Name.clear();
    // Each table must contribute a key field. In a join of two tables with a key from just one, 1
    // < 2 clears the list, because one record of that table may appear in several rows.
    if (tablesWithKey.size() < origins.Tables.size()) table.QueryKeyFields.clear();

    std::string keyFields = options.KeyFields;
    if (keyFields.empty() && options.OnGetTableKeyFields) keyFields = options.OnGetTableKeyFields(table.Name);
    if (!keyFields.empty()) table.KeyFields = table.QueryKeyFields = ParseFieldNames(records.Fields(), keyFields, info);
    return table;
}
