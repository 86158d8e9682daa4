#include "records/pg/FieldOrigins.h"

#include <algorithm>
#include <map>

#include "pg/format/FieldDesc.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "sql/PgDialect.h"

namespace {

constexpr std::size_t none = std::string::npos;

// Says for each field which item of the FROM clause it comes from, as far as the text of the query tells.
class OriginFinder {
public:
    OriginFinder(const TQuerySources& sources, const PgColumnInfos& columns, const TFieldDescs& fields)
        : sources_(sources), columns_(columns) {
        for (const auto& table : sources.Tables) AddTable({table}, FindTable(table));
        for (const auto& column : sources.Columns) AddEntry(column);
        // The program may have added fields of its own.
        const auto isColumn = [](const auto& field) { return !field->ParentField && field->ActualFieldNo >= 0; };
        Align(static_cast<std::size_t>(std::ranges::count_if(fields, isColumn)));
    }

    std::vector<TTableOrigin> Tables;

    // Sets the column of a field when the server has not told it.
    void Name(TPgSQLFieldDesc& field) const {
        const auto& place = PlaceOf(field);
        const auto item = place.Item == none ? FindOnlyOneWith(place.Name) : place.Item;
        const auto* found = place.Column || item == none ? place.Column : FindByName(item, place.Name);
        if (!found) return;
        field.TableOID = found->TableOID;
        field.TableColumn = found->Column;
        field.IsTableColumn = true;
    }

    // The table that a field comes from; `none` also when nobody knows which one is meant.
    std::size_t Find(const TPgSQLFieldDesc& field, const PgColumnInfo& column) {
        const auto& place = PlaceOf(field);
        if (sources_.HasOneRecordOf(column.Table)) return FindOrAdd(column);
        if (place.Column && place.Column != &column) return none;  // the table has other columns by now
        if (place.Item != none) return oids_[place.Item] == column.TableOID ? place.Item : none;
        // If two tables had a column of that name, the server would not take it without a prefix.
        const auto found = FindOnly([&](std::size_t item) { return oids_[item] == column.TableOID; });
        const bool isClear = found != none && place.Name == column.Name && !Tables[found].RenamesColumns;
        return isClear && !sources_.MergesColumns ? found : none;
    }

private:
    struct Place {
        std::size_t Item = none;               // of the FROM clause; `none` when that is not clear
        std::string Name;                      // that the select list has for the field; empty for an expression
        const PgColumnInfo* Column = nullptr;  // when the field comes from a star
    };
    struct Entry : Place {
        bool IsMany = false;  // an unknown number of fields
    };

    const Place& PlaceOf(const TPgSQLFieldDesc& field) const { return places_[static_cast<std::size_t>(field.ActualFieldNo)]; }

    // The item that is so, unless another one is as well.
    template <class Test> std::size_t FindOnly(Test&& isSo) const {
        std::size_t found = none;
        for (std::size_t item = 0; item < Tables.size(); ++item) {
            if (!isSo(item)) continue;
            if (found != none) return none;
            found = item;
        }
        return found;
    }

    // 0 when the catalog was not asked for it, or when several tables are called so.
    std::uint32_t FindTable(const TVkTableInfo& table) const {
        std::uint32_t found = 0;
        for (const auto& column : columns_) {
            const bool isSchema = table.Schema.empty() || table.Schema == column.Schema ||
                                  (table.Schema == "pg_temp" && column.Schema.starts_with("pg_temp_"));
            if (!isSchema || !IsSameName(table.Name, column.Table) || found == column.TableOID) continue;
            if (found != 0) return 0;
            found = column.TableOID;
        }
        return found;
    }

    void AddTable(TTableOrigin table, std::uint32_t oid) {
        table.MayLackRecords = sources_.HasOuterJoins;
        table.MayHideValues = sources_.HasGroupingSets;
        const auto column = std::ranges::find(columns_, oid, &PgColumnInfo::TableOID);
        if (column != columns_.end()) {
            table.Schema = column->Schema;
            table.Name = column->Table;
            table.RepeatsKeys = column->IsInherited && !table.IsOnly;
            static_cast<TTableRules&>(table) = *column;
        }
        Tables.push_back(std::move(table));
        oids_.push_back(oid);
    }

    std::size_t FindOrAdd(const PgColumnInfo& column) {
        const auto isSame = [&](const auto& table) { return table.Name == column.Table && table.Schema == column.Schema; };
        const auto found = static_cast<std::size_t>(std::ranges::find_if(Tables, isSame) - Tables.begin());
        if (found == Tables.size()) {  // it stands in a subquery
            const auto name = PgSQLInfo.QuoteIfNeeded(column.Schema) + "." + PgSQLInfo.QuoteIfNeeded(column.Table);
            AddTable({{.TableName = name}}, column.TableOID);
        }
        return found;
    }

    void AddEntry(const TVkColumnInfo& column) {
        const auto isCalled = [&](std::size_t item) { return Tables[item].IsCalled(column.Table); };
        const auto item = column.Table.empty() ? none : FindOnly(isCalled);
        if (column.Name != "*") {
            const bool isClear = !column.IsExpression && (item != none || column.Table.empty());
            entries_.push_back({{item, isClear ? column.Name : ""}});
        } else if (!column.Table.empty()) {
            AddColumns(item);
        } else if (column.IsExpression || sources_.MergesColumns) {
            entries_.push_back({{}, true});
        } else {
            for (std::size_t i = 0; i < Tables.size(); ++i) AddColumns(i);
        }
    }

    void AddColumns(std::size_t item) {
        if (item == none || oids_[item] == 0) return entries_.push_back({{item}, true});
        for (const auto& column : columns_) {
            if (column.TableOID == oids_[item]) entries_.push_back({{item, column.Name, &column}});
        }
    }

    // Between two entries of unknown length nothing is known.
    void Align(std::size_t fieldCount) {
        places_.resize(fieldCount);
        const auto first = std::ranges::find(entries_, true, &Entry::IsMany);
        if (first == entries_.end()) {
            if (entries_.size() == fieldCount) std::ranges::copy(entries_, places_.begin());
            return;
        }
        const auto last = std::ranges::find(entries_.rbegin(), entries_.rend(), true, &Entry::IsMany).base();  // behind it
        const auto before = static_cast<std::size_t>(first - entries_.begin());
        const auto behind = static_cast<std::size_t>(entries_.end() - last);
        if (before + behind > fieldCount) return;
        std::copy(entries_.begin(), first, places_.begin());
        std::copy(last, entries_.end(), places_.end() - static_cast<std::ptrdiff_t>(behind));
        if (last - first != 1) return;
        for (auto i = before; i < fieldCount - behind; ++i) places_[i].Item = first->Item;
    }

    const PgColumnInfo* FindByName(std::size_t item, const std::string& name) const {
        if (Tables[item].RenamesColumns) return nullptr;
        const auto found = std::ranges::find_if(columns_, [&](const PgColumnInfo& column) {
            return column.TableOID == oids_[item] && IsSameName(name, column.Name);
        });
        return found == columns_.end() ? nullptr : &*found;
    }

    std::size_t FindOnlyOneWith(const std::string& name) const {
        if (name.empty() || sources_.MergesColumns) return none;
        return FindOnly(
            [&](std::size_t item) { return oids_[item] == 0 || Tables[item].RenamesColumns || FindByName(item, name); });
    }

    const TQuerySources& sources_;
    const PgColumnInfos& columns_;
    std::vector<std::uint32_t> oids_;  // of the tables
    std::vector<Entry> entries_;       // of the select list
    std::vector<Place> places_;        // of the fields
};

void SetAttributes(TPgSQLFieldDesc& field, const PgColumnInfo& column) {
    field.ActualName = column.Name;
    field.ReadOnly = column.IsComputed;
    field.AutoIncrement = column.IsNumbered();
    field.Required = column.IsNotNull && !field.AutoIncrement;
}

// The operator of this schema, whatever the search path finds first.
std::string EqualsOf(const std::string& schema) { return "OPERATOR(" + schema + ".=)"; }

TFieldComparison GetComparison(const TPgSQLTypes& types, const TPgSQLFieldDesc& field, const PgColumnInfo& column) {
    const auto type = types.GetWireType(field.TypeOID);
    const auto family = FamilyOf(field.DataType);
    // Of these something is not shown: milliseconds, the reference system of a geometry.
    if (field.DataType == dtDateTime || family == PgFamily::Geometry) return {.IsPossible = false};
    const auto* known = FindBuiltInType(field.TypeOID);
    const bool findsOthers = type == oidInterval && !column.IsKey;  // 30 days are a month
    TFieldComparison comparison{.Equals = EqualsOf(column.EqualsIn)};
    if (column.HasArrays) comparison.ListType = column.Type + "[]";
    if (known && HasExactEquals(type) && !findsOthers) return comparison;
    comparison.ValueType = column.Type;
    if (column.IsKey) return comparison;
    // Others may have no "=", or one that finds several values. But a key has one that finds its own.
    comparison.ComparedAs = "pg_catalog.text";
    comparison.ComparedWith = EqualsOf("pg_catalog");
    return comparison;
}

// A part of a key does not identify a record, so its columns do not count as a key.
void DropPartialKeys(TFieldOrigins& origins, const TFieldDescs& fields, const PgColumnInfos& columns) {
    std::map<int, std::set<std::int16_t>> found;  // columns of the key, by table
    for (const auto& field : fields) {
        const auto& origin = origins[*field];
        if (origin.IsKey) found[origin.Table].insert(static_cast<const TPgSQLFieldDesc&>(*field).TableColumn);
    }
    for (const auto& field : fields) {
        auto& origin = origins[*field];
        if (origin.Table < 0) continue;
        const auto table = static_cast<const TPgSQLFieldDesc&>(*field).TableOID;
        const auto isPart = [&](const auto& column) { return column.IsKey && column.TableOID == table; };
        origin.LacksKey = std::ranges::count_if(columns, isPart) != std::ssize(found[origin.Table]);
        origin.IsKey &= !origin.LacksKey;
    }
}

}  // namespace

bool HasExactEquals(std::uint32_t typeOid) {
    const bool isShape = (typeOid >= oidPoint && typeOid <= oidLine) || typeOid == oidCircle;
    return !isShape && typeOid != oidJson && typeOid != oidXml && typeOid != oidRefCursor;
}

std::set<std::uint32_t> GetTables(const TFieldDescs& fields) {
    std::set<std::uint32_t> tables;
    for (const auto& field : fields) {
        const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(field.get());
        if (column && column->TableOID != 0) tables.insert(column->TableOID);
    }
    return tables;
}

TFieldOrigins FindFieldOrigins(TPgSQLConnection& connection, const PgRecordOrigin& origin, const TFieldDescs& fields,
                               PgColumnInfos columns) {
    const TQuerySources sources(origin.Query, origin.HasEscapes ? PgEscapingSQLInfo : PgSQLInfo);
    const auto tables = GetTables(fields);
    const auto& settings = connection.Settings;
    const bool namesTables =
        !settings.SpeaksProtocol20() && !connection.GetProtocol().IsRedshift && !settings.TypeOptions.WireCompatibleMode;
    const bool isUnnamed = tables.empty() && !namesTables;
    if (isUnnamed) {
        if (origin.Schema != settings.Schema) throw Exception("The schema has changed since the records were read");
        std::vector<std::string> names;
        for (const auto& table : sources.Tables) {
            if (!table.TableName.empty()) names.push_back(table.TableName);
        }
        columns = ReadColumnInfos(connection, names);
    }
    // Another session does not see tables of the open transaction.
    const auto isKnown = [&](std::uint32_t table) {
        return std::ranges::find(columns, table, &PgColumnInfo::TableOID) != columns.end();
    };
    if (!std::ranges::all_of(tables, isKnown)) columns = ReadColumnInfos(connection, tables);

    OriginFinder finder(sources, columns, fields);
    TFieldOrigins origins{origin.Query, {}, std::vector<TFieldOrigin>(static_cast<std::size_t>(fields.Count()))};
    for (const auto& field : fields) {
        auto* column = field->ParentField ? nullptr : dynamic_cast<TPgSQLFieldDesc*>(field.get());
        if (column && isUnnamed && !sources.HasSetOperators) finder.Name(*column);
        const auto* info = column ? FindColumn(columns, *column) : nullptr;
        if (column && FindBuiltInType(column->Stored().TypeOID)) origins[*field].Comparison.Equals = EqualsOf("pg_catalog");
        if (!info) continue;
        SetAttributes(*column, *info);
        const auto table = static_cast<int>(finder.Find(*column, *info));  // -1 for `none`
        origins[*field] = {*info, table, false, GetComparison(connection.GetTypes(), column->Stored(), *info)};
        origins[*field].IsKey &= table >= 0;
    }
    origins.Tables = std::move(finder.Tables);
    DropPartialKeys(origins, fields, columns);
    return origins;
}
