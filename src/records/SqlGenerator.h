#pragma once

#include <memory>
#include <string>

#include "records/GeneratedSql.h"
#include "records/RecordSet.h"
#include "runtime/FunctionRef.h"

// Writes the statements that bring changes to the records of a query back to a table, and those that read records again.
//
//     TCustomPgSQLGenerator generator(records);
//     records.SetCachedUpdates(true);
//     records.OnApplyRecord = [&](const TRecordUpdate& update) {
//         const auto sql = generator.GenerateSQL(update);
//         if (sql.Text.empty()) return TUpdateRecAction::urApplied;  // nothing was changed
//         sql.SetTo(answer.GetCommand());
//         answer.Execute();
//         if (answer.GetRowsAffected() == 0) return TUpdateRecAction::urFail;  // somebody else has changed or deleted it
//         const auto* made = answer.GetNextRecord();                           // what the server says of the record
//         for (int i = 0; made && i < answer.Fields().Count(); ++i) {
//             const auto& field = answer.Fields()[i];
//             const auto value = answer.GetFieldAsParam(field, *made);  // exactly
//             records.PutFieldAsVariant(records.Fields().FieldByName(field.Name), update.NewRecord, value);
//         }
//         return TUpdateRecAction::urApplied;
//     };
//
// A record is found by its key fields. Where the table has no key, all fields that come from it must be as they were, and the
// statement fails when several records are alike. "Key fields not found" is raised when nothing tells them apart.
//
// What the server may have made of these fields is unknown until it has come back, so the statements return it. Until then the
// record can be neither changed nor deleted: another one may have the values that it was copied with.
class TSQLGenerator {
public:
    virtual ~TSQLGenerator() = default;
    TSQLGenerator(const TSQLGenerator&) = delete;
    TSQLGenerator& operator=(const TSQLGenerator&) = delete;

    bool QuoteNames = false;  // also those that need no quotes
    int ParamIndex = -1;      // from 0 on it goes into the names of the markers, for statements that are put together

    // Which table, and its key.
    void SetOptions(TUpdatingTableOptions options);
    const TUpdatingTable& GetUpdatingTable();

    // Without a change there is no UPDATE. A change that no column takes is an error, also beside others: "Field %s cannot be
    // written". So is any change when the query has no table.
    // With modifiedFieldsOnly an INSERT leaves fields that were not given to the defaults of their columns. A copy always gets a
    // key and numbers of its own when the server makes them, and a record that is stored once more keeps those that it had. A
    // RecBuf then holds nothing any more that the server makes for it.
    TGeneratedSql GenerateInsertSQL(RecBuf& record, bool modifiedFieldsOnly = true);
    TGeneratedSql GenerateInsertSQL(const Item& record, bool modifiedFieldsOnly = true);
    TGeneratedSql GenerateUpdateSQL(const Item& newRecord, const Item& oldRecord, bool modifiedFieldsOnly = true);
    TGeneratedSql GenerateDeleteSQL(const Item& record);
    // The one that the update needs.
    TGeneratedSql GenerateSQL(const TRecordUpdate& update);

    // Read a record again: its fields of the table alone, or (Quick) all fields of the query. Columns are called as the fields.
    // No row comes when the record is gone, or when several rows of a join may be the one that showed it.
    TGeneratedSql GenerateRefreshSQL(const Item& record);
    TGeneratedSql GenerateRefreshQuickSQL(const Item& record);
    // The keys of all records that the query finds now, ordered by them.
    TGeneratedSql GenerateRefreshCheckDeletedSQL();

protected:
    TSQLGenerator(TVkRecordSet& records, const TSQLInfo& info) : records_(records), info_(info) {}

    // Raises when the query has no table to be written to.
    const TUpdatingTable& NeedUpdatingTable();

    // What an INSERT writes for a field in place of its value; empty: the value.
    virtual std::string GetInsertExpression(const TFieldDesc&) { return {}; }
    // For the end of an INSERT or UPDATE. The server may have made the values of some fields that tell the record from others.
    virtual void AddReturningClause(TGeneratedSql&, const TFieldList& /*made*/) {}

    std::string GetTableName(std::string_view name) const { return info_.NormalizeName(name, QuoteNames); }
    std::string GetTableName(const TUpdatingTable& table, bool isRead = true) const;
    std::string GetColumnName(const TFieldDesc& field) const;
    // What finds the record in the table, and no other one.
    std::string GenerateConditions(TGeneratedSql& sql, const Item& record);

    TVkRecordSet& records_;
    const TSQLInfo& info_;

private:
    std::string GetPrefix() const { return ParamIndex < 0 ? "" : "P_" + std::to_string(ParamIndex) + "_"; }
    std::string AddMarker(TGeneratedSql& sql, const TFieldDesc& field, const Item& record) const;
    bool IsCompared(const TFieldDesc& field) const;
    using ColumnNames = FunctionRef<std::string(const TFieldDesc&)>;
    std::string GetConditions(TGeneratedSql& sql, const TFieldList& fields, const Item& record, ColumnNames getName) const;
    void CheckIsWritten(const TFieldDesc& field, const Item& record);
    bool HasOwnValues(const TFieldDesc& column);
    bool IsGiven(const TFieldDesc& column, const Item& record);
    bool CanBeInserted(const TFieldDesc& column) const;
    TFieldList FindInserted(const Item& record, bool modifiedFieldsOnly);
    bool IsMade(const TFieldDesc& column, const TFieldList& written);
    TFieldList FindMade(const TFieldList& written, bool mayChange);
    void CheckIsQuery() const;
    TFieldList FindRowKey(const Item& record, TFieldList& others);

    TUpdatingTableOptions options_;
    TUpdatingTable table_;
    std::weak_ptr<const RecordStorage> described_;  // the records whose fields table_ refers to
};
