/*
 * Works out which table of a query can be written to, and which fields find its records again.
 * FindUpdatingTable picks the table from the origins of the fields, sorts the fields into those of
 * the table, its data and its key, lets keys from the options replace the found ones, and leaves
 * the last choice to SetFoundBy. TFieldComparison writes the conditions that compare columns with
 * markers.
 */
#include "records/KeyFields.h"

#include <algorithm>
#include <set>

#include "records/RecordSet.h"
#include "runtime/Text.h"

namespace {

std::string Cast(std::string_view value, const std::string& type) {
    return type.empty() ? std::string(value) : "CAST(" + std::string(value) + " AS " + type + ")";
}

// -1 when the query has none.
int FindTable(const std::vector<TTableOrigin>& tables, const std::string& name) {
    const auto isTable = [](const auto& table) { return !table.TableName.empty(); };
    const auto first = std::ranges::find_if(tables, isTable);
    if (first == tables.end()) return -1;
    if (name.empty()) return static_cast<int>(first - tables.begin());
    auto found = std::ranges::find(tables, name, &TVkTableInfo::TableName);
    // An exact name wins over a looser match by IsCalled, whatever the order of the tables.
    if (found == tables.end()) found = std::ranges::find_if(tables, [&](const auto& table) { return table.IsCalled(name); });
    if (found == tables.end()) throw Exception("Wrong UpdatingTable value - table " + name + " is unknown");
    return static_cast<int>(found - tables.begin());
}

// Those of a list such as "id; code", as the catalog has them.
std::vector<std::string> ParseNames(std::string_view names, const TSQLInfo& info) {
    std::vector<std::string> list;
    while (!names.empty()) list.push_back(info.NormalizeName(Trim(FetchName(names, ';')), false, true));
    // Empty entries, as in "id;; code;", are dropped.
    std::erase(list, "");
    return list;
}

// The fields of some columns of the table; empty when one is missing.
TFieldList FindColumns(const TFieldList& fields, std::string_view names, const TSQLInfo& info) {
    TFieldList found;
    for (const auto& name : ParseNames(names, info)) {
        const auto field = std::ranges::find(fields, name, &TFieldDesc::ActualName);
        // Part of a key could match several records, so one missing column gives up the whole
        // list.
        if (field == fields.end()) return {};
        found.push_back(*field);
    }
    return found;
}

void SetFoundBy(TUpdatingTable& table, const TFieldOrigins& origins, bool hasUniqueKeys) {
    const auto findsOne = [&](const auto* field) { return origins[*field].Comparison.IsPossible; };
    // A first key field that the origins do not know as a key must have come from the options.
    const bool isGiven = !table.KeyFields.empty() && !origins[*table.KeyFields.front()].IsKey;
    table.FindsOneOnly = !table.KeyFields.empty() && hasUniqueKeys && std::ranges::all_of(table.KeyFields, findsOne);
    // One record is certain only with unique keys that can all be compared. Otherwise a given key
    // is still taken at its word, while a found one gives way to all fields of the table.
    table.FoundBy = table.FindsOneOnly || isGiven ? table.KeyFields : table.Fields;
}

}  // namespace

bool Contains(const TFieldList& fields, const TFieldDesc& field) { return std::ranges::find(fields, &field) != fields.end(); }

std::string TFieldComparison::GetCondition(std::string_view column, std::string_view marker) const {
    if (ComparedAs.empty()) return GetKeyCondition(column, marker);
    // The marker is cast twice: first to the type of the value, then like the column, so that both
    // sides have the same form. For json compared as text: CAST(_0 AS text) = CAST(CAST(:d AS
    // json) AS text).
    return Cast(column, ComparedAs) + " " + ComparedWith + " " + Cast(Cast(marker, ValueType), ComparedAs);
}

std::string TFieldComparison::GetKeyCondition(std::string_view column, std::string_view marker) const {
    return std::string(column) + " " + Equals + " " + Cast(marker, ValueType);
}

std::string TFieldComparison::GetKeyCondition(std::string_view column, const std::vector<std::string>& markers) const {
    std::string list;
    for (const auto& marker : markers) {
        ListType.empty() ? AddToList(list, GetKeyCondition(column, marker), " OR ") : AddToList(list, marker);
    }
    // With the list type integer[] this gives _0 = ANY (CAST(ARRAY[:a, :b] AS integer[])), without
    // one _0 = :a OR _0 = :b. The OR form has no parentheses: a caller that adds AND must supply
    // them.
    return ListType.empty() ? list : std::string(column) + " " + Equals + " ANY (" + Cast("ARRAY[" + list + "]", ListType) + ")";
}

TFieldList GetColumns(const TFieldDescs& fields) {
    TFieldList columns;
    for (const auto& field : fields) {
        if (field->IsColumn()) columns.push_back(field.get());
    }
    return columns;
}

TFieldList ParseFieldNames(const TFieldDescs& fields, std::string_view names, const TSQLInfo& info) {
    TFieldList list;
    for (const auto& name : ParseNames(names, info)) list.push_back(&fields.FieldByName(name));
    return list;
}

TUpdatingTable FindUpdatingTable(TVkRecordSet& records, std::string_view query, const TSQLInfo& info,
                                 const TUpdatingTableOptions& options) {
    const auto& origins = records.DescribeFieldOrigins(query);
    TUpdatingTable table;
    table.Name = GetPlainName(options.UpdatingTable, info);
    // The rows of a function can be written to any table that has such columns.
    const int index = FindTable(origins.Tables, table.Name);
    bool hasUniqueKeys = false;
    if (index >= 0) {
        const auto& origin = origins.Tables[static_cast<std::size_t>(index)];
        table.Name = info.QuoteIfNeeded(origin.Name);
        table.Schema = info.QuoteIfNeeded(origin.Schema);
        table.IsOnly = origin.IsOnly;
        hasUniqueKeys = !origin.RepeatsKeys;
        table.MayLackRecords = origin.MayLackRecords;
        static_cast<TTableRules&>(table) = origin;
        table.LacksKey = origin.MayHideValues;
    }

    std::set<int> tablesWithKey;
    for (const auto& field : records.Fields()) {
        // Added before any field is skipped, so that Columns has one entry for each field of the
        // records, in their order; it stays null for fields that are not of the table.
        auto& column = table.Columns.emplace_back();
        if (field->ParentField) continue;
        const auto& origin = origins[*field];
        if (origin.IsKey) {
            table.QueryKeyFields.push_back(field.get());
            tablesWithKey.insert(origin.Table);
        }
        if (origin.Table != index || table.Name.empty()) continue;
        // A column may be selected twice, as in SELECT id, id AS again. Both entries of Columns
        // then point to the first field, and only that one joins the lists of the table.
        const auto former = std::ranges::find(table.Fields, field->ActualName, &TFieldDesc::ActualName);
        column = former == table.Fields.end() ? field.get() : *former;
        if (column != field.get()) continue;
        table.Fields.push_back(column);
        if (!origin.IsComputed) table.DataFields.push_back(field.get());
        if (origin.IsKey) table.KeyFields.push_back(field.get());
        table.LacksKey |= origin.LacksKey;
    }
    // Any key field in the result outweighs what the origins said about a lacking key.
    if (!table.KeyFields.empty()) table.LacksKey = false;
    if (table.Fields.empty()) table.Name.clear();
    // A row of a join is identified only when every table gives a key. With a key from one of two
    // tables, its value may repeat for several rows of the other. The set counts a key of several
    // columns once.
    if (tablesWithKey.size() < origins.Tables.size()) table.QueryKeyFields.clear();

    TFieldList keyFields = ParseFieldNames(records.Fields(), options.KeyFields, info);
    // The callback is asked only when the options name no key fields.
    if (keyFields.empty() && options.OnGetTableKeyFields) {
        keyFields = FindColumns(table.Fields, options.OnGetTableKeyFields(table.Name), info);
    }
    if (!keyFields.empty()) {
        // Nothing vouches for a given key being unique unless it equals the found one, in the same
        // order of fields.
        hasUniqueKeys &= keyFields == table.KeyFields;
        table.KeyFields = keyFields;
        table.LacksKey = false;
        // KeyFields of the options speak for the whole query. Those of the callback belong to one
        // table, and so identify rows only when there is no other.
        if (!options.KeyFields.empty() || origins.Tables.size() == 1) table.QueryKeyFields = keyFields;
    }
    // Has to come last, since it reads the final KeyFields and Fields.
    SetFoundBy(table, origins, hasUniqueKeys);
    return table;
}
