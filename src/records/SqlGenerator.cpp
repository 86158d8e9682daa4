#include "records/SqlGenerator.h"

#include <algorithm>
#include <iterator>

#include "records/FieldEncryption.h"
#include "runtime/Text.h"

namespace {

// By the program itself: what OnCalcFields puts into a field of the query needs no statement.
bool IsPut(const TFieldDesc& field, const Item& record) { return record.Cells()[field.FieldNo - 1].IsChanged; }

[[noreturn]] void RaiseNotWritten(const TFieldDesc& field, const std::string& reason) {
    throw Exception("Field " + field.Name + " cannot be written: " + reason);
}

}  // namespace

void TSQLGenerator::SetOptions(TUpdatingTableOptions options) {
    options_ = std::move(options);
    described_.reset();
}

const TUpdatingTable& TSQLGenerator::GetUpdatingTable() {
    if (described_.lock() != records_.GetStorage()) {
        table_ = FindUpdatingTable(records_, {}, info_, options_);
        records_.SetFieldsReadOnly(table_);
        described_ = records_.GetStorage();
    }
    return table_;
}

const TUpdatingTable& TSQLGenerator::NeedUpdatingTable() {
    const auto& table = GetUpdatingTable();
    if (table.Name.empty()) throw Exception("The query has no fields of a table that its records could be written to");
    return table;
}

// Parts

std::string TSQLGenerator::GetTableName(const TUpdatingTable& table, bool isRead) const {
    const std::string name = table.Schema.empty() ? table.Name : table.Schema + "." + table.Name;
    return (table.IsOnly && isRead ? "ONLY " : "") + GetTableName(name);
}

std::string TSQLGenerator::GetColumnName(const TFieldDesc& field) const {
    return QuoteNames ? info_.Quote(field.ActualName) : info_.QuoteIfNeeded(field.ActualName);
}

std::string TSQLGenerator::AddMarker(TGeneratedSql& sql, const TFieldDesc& field, const Item& record) const {
    auto value = field.Encryption ? field.Encryption->Encrypt(field, record) : records_.GetFieldAsParam(field, record);
    return sql.AddMarker(GetPrefix() + GetMarkerName(field), std::move(value));
}

// Whether a condition finds the values of the field again, and no others.
bool TSQLGenerator::IsCompared(const TFieldDesc& field) const {
    const auto& origin = records_.DescribeFieldOrigins()[field];
    const bool isExact = origin.Table >= 0 || records_.HasExactValue(field);
    return !field.Encryption && isExact && origin.Comparison.IsPossible;
}

// What holds for a record with the same values, as far as they can be compared.
std::string TSQLGenerator::GetConditions(TGeneratedSql& sql, const TFieldList& fields, const Item& record,
                                         ColumnNames getName) const {
    std::string conditions;
    for (const auto* field : fields) {
        const auto& cell = records_.GetCell(*field, record);
        const bool isCompared = IsCompared(*field);
        if (isCompared && cell.IsUnknown) {
            throw Exception("The record cannot be found: what the server has made of its " + field->Name + " has not come back");
        }
        if (cell.IsNull && !cell.IsUnknown) {
            AddToList(conditions, getName(*field) + " IS NULL", " AND ");
        } else if (isCompared) {
            const auto marker =
                sql.AddMarker(GetPrefix() + "Old_" + GetMarkerName(*field), records_.GetFieldAsParam(*field, record));
            const auto& comparison = records_.DescribeFieldOrigins()[*field].Comparison;
            AddToList(conditions, comparison.GetCondition(getName(*field), marker), " AND ");
        }
    }
    if (conditions.empty()) throw Exception("Key fields not found");
    return conditions;
}

std::string TSQLGenerator::GenerateConditions(TGeneratedSql& sql, const Item& record) {
    const auto& table = NeedUpdatingTable();
    const auto& fields = table.FoundBy;
    if (table.LacksKey) throw Exception("Key fields not found");
    const auto isNull = [&](const auto* field) {
        const auto& cell = records_.GetCell(*field, record);
        return cell.IsNull && !cell.IsUnknown;
    };
    if (table.MayLackRecords && std::ranges::all_of(fields, isNull)) {
        throw Exception("The table " + table.Name + " has no such record");
    }

    const auto getName = [this](const TFieldDesc& field) { return GetColumnName(field); };
    const auto getConditions = [&] { return GetConditions(sql, fields, record, getName); };
    auto conditions = getConditions();
    // The server refuses a value that is more than one.
    if (!table.FindsOneOnly) conditions += "\n  AND (SELECT true FROM " + GetTableName(table) + " WHERE " + getConditions() + ")";
    return conditions;
}

// Changing the table

TGeneratedSql TSQLGenerator::GenerateSQL(const TRecordUpdate& update) {
    // An event may have opened the set anew.
    if (&update.NewRecord.Records() != records_.GetStorage().get()) throw Exception("The record belongs to another result");
    switch (update.Kind) {
        case TUpdateRecKind::ukInsert:
            NeedUpdatingTable();
            return GenerateInsertSQL(update.NewRecord);
        case TUpdateRecKind::ukDelete:
            return GenerateDeleteSQL(update.OldRecord);
        default:
            return GenerateUpdateSQL(update.NewRecord, update.OldRecord);
    }
}

// Fields that show the same column have the same value, unless they were edited while nobody could tell.
void TSQLGenerator::CheckIsWritten(const TFieldDesc& field, const Item& record) {
    const auto* column = table_.FindColumn(field);
    if (!column) RaiseNotWritten(field, "it is no column of the table " + NeedUpdatingTable().Name);
    if (IsSame(records_.GetCell(field, record), records_.GetCell(*column, record))) return;
    RaiseNotWritten(field, "its column has another value in the field " + column->Name);
}

// Whether the server gives each new record a value of its own there: a number, or what a function or a trigger makes, where no
// other record may have the same. In a key of several columns only the numbered ones are new, if there are any: an order is
// copied within its shop.
bool TSQLGenerator::HasOwnValues(const TFieldDesc& column) {
    const auto isNumbered = [&](const auto* field) { return field->AutoIncrement || !GetInsertExpression(*field).empty(); };
    const auto& keyFields = table_.KeyFields;
    const auto& origin = records_.DescribeFieldOrigins()[column];
    const bool isOfKey = Contains(keyFields, column);
    if (isNumbered(&column)) return origin.IsUnique || keyFields.empty() || isOfKey;
    const bool isKey = isOfKey && std::ranges::none_of(keyFields, isNumbered);
    const bool isTriggers =
        table_.ChangesInserts && table_.FindsOneOnly && keyFields.size() == 1 && origin.DefaultExpression.empty();
    return origin.HasOwnDefaults ? (isOfKey ? isKey : origin.IsUnique) : isKey && isTriggers;
}

// Has a value, or a null that was put there. But null finds no record again, and the number of another record is none for this
// one. What the server makes for a new record, it makes anew for the next one.
bool TSQLGenerator::IsGiven(const TFieldDesc& column, const Item& record) {
    const auto& cell = records_.GetCell(column, record);
    const bool wasMade = cell.IsMade || (cell.IsOwnKey && cell.IsUnknown);
    if (cell.Kind == CellKind::None || (wasMade && !cell.IsChanged)) return false;
    if (!cell.IsNull && !cell.IsUnknown) return true;
    const bool isClearedKey = cell.IsChanged && Contains(table_.FoundBy, column);
    const bool needsValue = isClearedKey || records_.DescribeFieldOrigins()[column].IsNotNull;
    return !(cell.IsUnknown || needsValue) || !HasOwnValues(column);
}

// Even where the server always sets the number, an INSERT may insist on one.
bool TSQLGenerator::CanBeInserted(const TFieldDesc& column) const {
    return Contains(table_.DataFields, column) || column.AutoIncrement;
}

// The columns that get their values from the record.
TFieldList TSQLGenerator::FindInserted(const Item& record, bool modifiedFieldsOnly) {
    TFieldList inserted;
    std::ranges::copy_if(table_.Fields, std::back_inserter(inserted), [&](const auto* column) {
        if (!CanBeInserted(*column)) return false;
        // The next number counts in place of what somebody puts there. But a record that had one before keeps it.
        const bool takesNext = !Contains(table_.DataFields, *column) || !GetInsertExpression(*column).empty();
        const bool hadOne = records_.GetCell(*column, record).IsOwnKey;
        if (takesNext) return IsGiven(*column, record) && (hadOne || !IsPut(*column, record));
        return IsGiven(*column, record) || (!modifiedFieldsOnly && !HasOwnValues(*column));
    });
    return inserted;
}

// By the server alone, when a statement has written these columns. Others without a default are null.
bool TSQLGenerator::IsMade(const TFieldDesc& column, const TFieldList& written) {
    if (Contains(written, column)) return false;
    const auto& origin = records_.DescribeFieldOrigins()[column];
    return origin.IsComputed || column.AutoIncrement || !origin.DefaultExpression.empty() || !GetInsertExpression(column).empty();
}

// Of the fields that tell the record from others, those that the server may make.
TFieldList TSQLGenerator::FindMade(const TFieldList& written, bool mayChange) {
    TFieldList made;
    std::ranges::copy_if(table_.Fields, std::back_inserter(made), [&](const auto* field) {
        return (mayChange || IsMade(*field, written)) && (Contains(table_.FoundBy, *field) || HasOwnValues(*field));
    });
    return made;
}

// What the server makes for the record is not what it may have been copied with.
TGeneratedSql TSQLGenerator::GenerateInsertSQL(RecBuf& record, bool modifiedFieldsOnly) {
    auto sql = GenerateInsertSQL(static_cast<const Item&>(record), modifiedFieldsOnly);
    const auto inserted = FindInserted(record, modifiedFieldsOnly);  // while it is known what the program has put there
    for (const auto* column : table_.Fields) {
        if (!Contains(inserted, *column)) records_.ReplaceValue(*column, record, [](Cell&, const Cell&) {});
    }
    for (const auto& field : records_.Fields()) {
        if (!field->IsColumn()) continue;
        auto& cell = record.Cells()[field->FieldNo - 1];
        const auto* column = table_.FindColumn(*field);
        if (column && !Contains(inserted, *column)) {
            record.Records().Release(cell);
            cell.IsOwnKey = CanBeInserted(*column) && (Contains(table_.KeyFields, *column) || HasOwnValues(*column));
            cell.IsMade = !cell.IsOwnKey;
        }
        cell.IsUnknown = column && (table_.ChangesInserts || IsMade(*column, inserted));
    }
    return sql;
}

TGeneratedSql TSQLGenerator::GenerateInsertSQL(const Item& record, bool modifiedFieldsOnly) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    for (const auto& field : records_.Fields()) {
        // What the server computes for a new record, it computes anew.
        if (!field->IsColumn() || !IsPut(*field, record)) continue;
        if (table.Has(*field) || !records_.GetNull(*field, record)) CheckIsWritten(*field, record);
    }
    if (table.Name.empty()) return sql;
    const auto inserted = FindInserted(record, modifiedFieldsOnly);
    std::string columns, values, overriding;
    for (const auto* column : table.Fields) {
        auto value = GetInsertExpression(*column);
        if (Contains(inserted, *column)) value = AddMarker(sql, *column, record);
        if (value.empty()) continue;
        AddToList(columns, GetColumnName(*column));
        AddToList(values, value);
        if (!Contains(table.DataFields, *column)) overriding = "\nOVERRIDING SYSTEM VALUE";
    }
    sql.Text = "INSERT INTO " + GetTableName(table, false);
    sql.Text += columns.empty() ? " DEFAULT VALUES" : "\n  (" + columns + ")" + overriding + "\nVALUES\n  (" + values + ")";
    AddReturningClause(sql, FindMade(inserted, table.ChangesInserts));
    return sql;
}

TGeneratedSql TSQLGenerator::GenerateUpdateSQL(const Item& newRecord, const Item& oldRecord, bool modifiedFieldsOnly) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    const auto& origins = records_.DescribeFieldOrigins();
    const auto isChanged = [&](const TFieldDesc& field) {
        return !IsSame(records_.GetCell(field, newRecord), records_.GetCell(field, oldRecord));
    };
    for (const auto& field : records_.Fields()) {
        if (!field->IsColumn() || !IsPut(*field, newRecord) || !isChanged(*field)) continue;
        CheckIsWritten(*field, newRecord);
        if (origins[*field].IsComputed) RaiseNotWritten(*field, "the server computes it");
    }
    std::string changes;
    for (const auto* column : table.DataFields) {
        if (records_.GetCell(*column, newRecord).IsUnknown || (modifiedFieldsOnly && !isChanged(*column))) continue;
        AddToList(changes, GetColumnName(*column) + " = " + AddMarker(sql, *column, newRecord));
    }
    if (changes.empty()) return sql;
    sql.Text = "UPDATE " + GetTableName(table) + "\nSET\n  " + changes + "\nWHERE\n  " + GenerateConditions(sql, oldRecord);
    AddReturningClause(sql, FindMade(table.DataFields, table.ChangesUpdates));
    return sql;
}

TGeneratedSql TSQLGenerator::GenerateDeleteSQL(const Item& record) {
    TGeneratedSql sql;
    const auto& table = NeedUpdatingTable();
    sql.Text = "DELETE FROM " + GetTableName(table) + "\nWHERE\n  " + GenerateConditions(sql, record);
    return sql;
}

// Reading records again

TGeneratedSql TSQLGenerator::GenerateRefreshSQL(const Item& record) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    if (table.Name.empty()) return sql;
    std::string columns;
    for (const auto& field : records_.Fields()) {
        if (table.Has(*field)) AddToList(columns, GetColumnName(*field) + " AS " + info_.QuoteIfNeeded(field->Name));
    }
    sql.Text = "SELECT " + columns + " FROM " + GetTableName(table) + "\nWHERE\n  " + GenerateConditions(sql, record);
    return sql;
}

// The statements below read the query once more.
void TSQLGenerator::CheckIsQuery() const {
    if (records_.DescribeFieldOrigins().Query == records_.GetCommand().GetUserSQL()) return;
    throw Exception("The records are those of another statement than the command has now");
}

// The fields that find the row of a record in the query: those of its table. The others may have changed with the record.
TFieldList TSQLGenerator::FindRowKey(const Item& record, TFieldList& others) {
    const auto& table = GetUpdatingTable();
    const auto all = table.QueryKeyFields.empty() ? GetColumns(records_.Fields()) : table.QueryKeyFields;
    const auto isNull = [&](const auto* field) { return records_.GetNull(*field, record); };
    auto keyFields = table.KeyFields;
    if (keyFields.empty()) {
        std::ranges::copy_if(table.Fields, std::back_inserter(keyFields),
                             [&](const auto* field) { return CanBeInserted(*field); });
    }
    if (std::ranges::all_of(keyFields, isNull)) keyFields = all;
    const auto finds = [this](const auto* field) { return IsCompared(*field); };
    if (table.FindsOneOnly && !std::ranges::all_of(keyFields, finds)) throw Exception("Key fields not found");
    std::erase_if(keyFields, std::not_fn(finds));
    std::ranges::copy_if(all, std::back_inserter(others), [&](const auto* field) {
        return !Contains(keyFields, *field) && !(table.FindsOneOnly && table.Has(*field));
    });
    if (others.empty()) return keyFields;

    // Where more rows show the same record of the table, what tells them apart finds the row, too.
    const auto& rows = records_.GetStorage()->Items;
    const bool isStored = std::ranges::find(rows, &record) != rows.end();
    const auto* self = isStored ? &record : records_.GetCurrentItem();  // as it was before
    const auto ofRecord = keyFields;
    for (const auto* row : rows) {
        const auto isSame = [&](const auto* field) {
            return ::IsSame(row->Cells()[field->FieldNo - 1], record.Cells()[field->FieldNo - 1]);
        };
        // What was deleted here may be the record itself before it was put back.
        if (row == self || row->Status == TItemStatus::isDeleted || !std::ranges::all_of(ofRecord, isSame)) continue;
        const auto tellsNothing = [&](const auto* field) { return isSame(field) || !IsCompared(*field); };
        const auto different = std::ranges::stable_partition(others, tellsNothing);
        keyFields.insert(keyFields.end(), different.begin(), different.end());
        others.erase(different.begin(), different.end());
    }
    return keyFields;
}

TGeneratedSql TSQLGenerator::GenerateRefreshQuickSQL(const Item& record) {
    CheckIsQuery();
    TFieldList others;
    const auto keyFields = FindRowKey(record, others);
    auto sql = TSubquery(records_.GetCommand(), info_).Select(records_.Fields(), GetColumns(records_.Fields()));
    sql.Text += "\nWHERE " + GetConditions(sql, keyFields, record, &TSubquery::GetColumnName);
    if (others.empty()) return sql;

    // Should there be several such rows by now, it is the one that is as it was.
    std::string isRow = "NOT EXISTS (SELECT * FROM found OFFSET 1)";
    const auto isKnown = [&](const auto* field) { return IsCompared(*field) && !records_.GetCell(*field, record).IsUnknown; };
    if (std::ranges::all_of(others, isKnown)) {
        const auto getName = [this](const TFieldDesc& field) { return info_.QuoteIfNeeded(field.Name); };
        isRow += " OR (" + GetConditions(sql, others, record, getName) + ")";
    }
    sql.Text = "WITH found AS (\n" + sql.Text + "\n)\nSELECT * FROM found\nWHERE " + isRow;
    return sql;
}

TGeneratedSql TSQLGenerator::GenerateRefreshCheckDeletedSQL() {
    CheckIsQuery();
    const auto& keyFields = GetUpdatingTable().QueryKeyFields;
    if (keyFields.empty()) throw Exception("Key fields not found");
    auto sql = TSubquery(records_.GetCommand(), info_).Select(records_.Fields(), keyFields);
    std::string order;
    for (const auto* field : keyFields) AddToList(order, TSubquery::GetColumnName(*field));
    sql.Text += "\nORDER BY " + order;
    return sql;
}
