/*
 * Builds the statements that write one record of a query back to its table, or read it again. The
 * methods start from a description of that table, which is found from the query's text and kept
 * until the record set has another storage or the options change. Values go into a statement as
 * markers with parameters. Update, delete and the refresh from the table share one way of finding
 * the row. A statement comes back with empty text when no table is known or no column has changed.
 */
#include "access/SqlGenerator.h"

#include "access/FieldEncryption.h"
#include "runtime/Text.h"

namespace {

// Compares the cells as they are stored. Two nulls are the same, a null and a value are not, and
// cells of different kinds count as different even where they would read alike; that only writes a
// column once more.
bool HasSameValue(const TFieldDesc& field, const Item& one, const Item& other) {
    // FieldNo counts from 1, the cells from 0.
    const auto &a = one.Cells()[field.FieldNo - 1], &b = other.Cells()[field.FieldNo - 1];
    if (a.IsNull || b.IsNull) return a.IsNull && b.IsNull;
    if (a.Kind != b.Kind) return false;
    return a.Kind == CellKind::Slice ? a.Text() == b.Text() : a.Integer == b.Integer && a.Length == b.Length;
}

}  // namespace

void TSQLGenerator::SetOptions(TUpdatingTableOptions options) {
    options_ = std::move(options);
    // The kept description was made with the old options. Once reset, the pointer no longer equals
    // an existing storage, so the next use finds the table again.
    described_.reset();
}

const TUpdatingTable& TSQLGenerator::GetUpdatingTable() {
    // The weak pointer does not keep a storage alive, and a new storage at an old address is not
    // mistaken for the one described.
    if (described_.lock() != records_.GetStorage()) {
        table_ = FindUpdatingTable(records_, records_.GetCommand().GetUserSQL(), info_, options_);
        described_ = records_.GetStorage();
    }
    return table_;
}

// Parts

std::string TSQLGenerator::GetColumnName(const TFieldDesc& field) const {
    return QuoteNames ? info_.Quote(field.ActualName) : info_.QuoteIfNeeded(field.ActualName);
}

// Adds the value to the parameters of `sql` and returns the marker to be put into the text. An
// encrypted field is encrypted first, so the server gets no plain value.
std::string TSQLGenerator::AddMarker(TGeneratedSql& sql, const TFieldDesc& field, const Item& record) const {
    auto value = field.Encryption ? field.Encryption->Encrypt(field, record) : records_.GetFieldAsParam(field, record);
    return sql.AddMarker(GetMarkerName(field), std::move(value));
}

std::string TSQLGenerator::GenerateConditions(TGeneratedSql& sql, const Item& record) {
    const auto& table = GetUpdatingTable();
    if (table.KeyFields.empty() && table.LacksKey) throw Exception("Key fields not found");
    // Without a key the row is found by comparing all fields of the table, unless LacksKey forbids
    // it.
    const auto& fields = table.KeyFields.empty() ? table.Fields : table.KeyFields;
    return GetConditions(sql, records_, fields, record, [this](const TFieldDesc& field) { return GetColumnName(field); });
}

// Changing the table

TGeneratedSql TSQLGenerator::GenerateSQL(const TRecordUpdate& update) {
    switch (update.Kind) {
        case TUpdateRecKind::ukInsert:
            return GenerateInsertSQL(update.NewRecord);
        case TUpdateRecKind::ukDelete:
            return GenerateDeleteSQL(update.OldRecord);
        default:
            return GenerateUpdateSQL(update.NewRecord, update.OldRecord);
    }
}

TGeneratedSql TSQLGenerator::GenerateInsertSQL(const Item& record, bool modifiedFieldsOnly) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    if (table.Name.empty()) return sql;
    std::string columns, values;
    for (const auto* field : table.DataFields) {
        // An expression takes the place of the record's value and is written even if the field was
        // not given.
        auto value = GetInsertExpression(*field);
        if (value.empty()) {
            // Leaving the column out lets the server fill in its default.
            if (modifiedFieldsOnly && !TData::IsGiven(*field, record)) continue;
            value = AddMarker(sql, *field, record);
        }
        AddToList(columns, GetColumnName(*field));
        AddToList(values, value);
    }
    sql.Text = "INSERT INTO " + GetTableName(table.Name);
    sql.Text += columns.empty() ? " DEFAULT VALUES" : "\n  (" + columns + ")\nVALUES\n  (" + values + ")";
    sql.Text += GetReturningClause(true);
    return sql;
}

// The old record finds the row, the new one gives the values: a key changed from 5 to 7 sets 7
// where the key is 5.
TGeneratedSql TSQLGenerator::GenerateUpdateSQL(const Item& newRecord, const Item& oldRecord, bool modifiedFieldsOnly) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    std::string changes;
    for (const auto* field : table.DataFields) {
        if (modifiedFieldsOnly && HasSameValue(*field, newRecord, oldRecord)) continue;
        AddToList(changes, GetColumnName(*field) + " = " + AddMarker(sql, *field, newRecord));
    }
    if (changes.empty()) return sql;
    // The markers of SET were added in the loop, those of WHERE are added now, so the parameters
    // stand in the order of the text.
    sql.Text = "UPDATE " + GetTableName(table.Name) + "\nSET\n  " + changes + "\nWHERE\n  " + GenerateConditions(sql, oldRecord) +
               GetReturningClause(false);
    return sql;
}

TGeneratedSql TSQLGenerator::GenerateDeleteSQL(const Item& record) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    if (table.Name.empty()) return sql;
    sql.Text = "DELETE FROM " + GetTableName(table.Name) + "\nWHERE\n  " + GenerateConditions(sql, record);
    return sql;
}

// Reading records again

TGeneratedSql TSQLGenerator::GenerateRefreshSQL(const Item& record) {
    TGeneratedSql sql;
    const auto& table = GetUpdatingTable();
    if (table.Name.empty()) return sql;
    std::string columns;
    // The alias returns each column under its name in the query, which can differ from the one in
    // the table.
    for (const auto* field : table.Fields) AddToList(columns, GetColumnName(*field) + " AS " + info_.QuoteIfNeeded(field->Name));
    sql.Text = "SELECT " + columns + " FROM " + GetTableName(table.Name) + "\nWHERE\n  " + GenerateConditions(sql, record);
    return sql;
}

// Reads the record through the query itself, used as a subquery, so columns that are not from the
// updating table are read too.
TGeneratedSql TSQLGenerator::GenerateRefreshQuickSQL(const Item& record) {
    TFieldList all;
    for (const auto& field : records_.Fields()) {
        if (!field->ParentField) all.push_back(field.get());
    }
    const auto& keyFields = GetUpdatingTable().QueryKeyFields;
    auto sql = TSubquery(records_.GetCommand(), info_).Select(records_.Fields(), all);
    // The conditions stand outside the subquery and must use its column names, not those of the
    // table.
    sql.Text += "\nWHERE " + GetConditions(sql, records_, keyFields.empty() ? all : keyFields, record, &TSubquery::GetColumnName);
    return sql;
}

// Selects the keys of all rows that the query yields now, in key order. A record whose key is not
// among them has left the query.
TGeneratedSql TSQLGenerator::GenerateRefreshCheckDeletedSQL() {
    const auto& keyFields = GetUpdatingTable().QueryKeyFields;
    if (keyFields.empty()) throw Exception("Key fields not found");
    auto sql = TSubquery(records_.GetCommand(), info_).Select(records_.Fields(), keyFields);
    std::string order;
    for (const auto* field : keyFields) AddToList(order, TSubquery::GetColumnName(*field));
    sql.Text += "\nORDER BY " + order;
    return sql;
}
