/*
 * Writes the PostgreSQL side of the statements for a record set: key values from a sequence, the
 * RETURNING clause, a locking SELECT, a row count and plain table queries. GetInsertExpression and
 * AddReturningClause both ask GetSequenceField, so the key that the sequence makes is also the one
 * that is asked back.
 */
#include "records/pg/SqlGenerator.h"

#include "data/convert/ConvertCopy.h"
#include "pg/values/TypeCodes.h"
#include "records/sql/SqlClauses.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

// With AllFieldsAsText numbers and the like are texts, too, but short ones.
bool IsLong(const TFieldDesc& field) {
    using enum PgFamily;
    const auto own = FamilyOf(TDataType{field.SubDataType});
    const bool mayBeLong = own == Other || own == Text || own == WideText || own == Bytes || HasParts(own);
    return (IsBlobType(field.DataType) && mayBeLong) || field.DataType == dtPgLargeObject;
}

}  // namespace

// Changing records

const TFieldDesc* TCustomPgSQLGenerator::GetSequenceField() {
    const auto& keyFields = GetUpdatingTable().KeyFields;
    return KeySequence.empty() || keyFields.empty() ? nullptr : keyFields.front();
}

std::string TCustomPgSQLGenerator::GetInsertExpression(const TFieldDesc& field) {
    // The server parses the name inside the string literal, so a sequence with capital letters
    // needs double quotes of its own within KeySequence.
    return &field == GetSequenceField() ? "pg_catalog.nextval(" + PgSQLInfo.QuoteStr(KeySequence) + ")" : "";
}

void TCustomPgSQLGenerator::AddReturningClause(TGeneratedSql& sql, const TFieldList& made) {
    const auto& table = GetUpdatingTable();
    std::string columns;
    for (const auto& field : records_.Fields()) {
        const auto* column = table.FindColumn(*field);
        if (!column) continue;
        // A long value is wanted only as part of the key. What is not wanted still comes back if
        // it is in `made` and its field is not encrypted.
        const bool isWanted = ReturnFieldValues && (!IsLong(field->Stored()) || Contains(table.KeyFields, *column));
        if (!isWanted && (field->Encryption || !Contains(made, *column))) continue;
        // The alias gives the value the name it has in the record set, even where the query has
        // renamed the column.
        AddToList(columns, GetColumnName(*field) + " AS " + PgSQLInfo.QuoteIfNeeded(field->Name));
    }
    const auto* sequenceField = GetSequenceField();
    const bool isAsked = ReturnFieldValues || (sequenceField && Contains(made, *sequenceField));
    // PostgreSQL can refuse RETURNING on a table with rules, so there the clause is left out
    // unless it was asked for. One that nobody asked for is kept apart in sql.Returning.
    if (columns.empty() || (!isAsked && table.HasRules)) return;
    (isAsked ? sql.Text : sql.Returning) += "\nRETURNING\n  " + columns;
}

TGeneratedSql TCustomPgSQLGenerator::GenerateLockSQL(const Item& record) {
    TGeneratedSql sql;
    const auto& table = NeedUpdatingTable();
    sql.Text = "SELECT * FROM " + GetTableName(table) + "\nWHERE\n  " + GenerateConditions(sql, record) + "\nFOR UPDATE NOWAIT";
    return sql;
}

// Queries

TGeneratedSql TCustomPgSQLGenerator::GenerateRecCountSQL() const {
    const TSubquery query(records_.GetCommand(), PgSQLInfo);
    const auto& lexer = records_.GetCommand().GetSQLInfo().Lexer();
    // A FOR UPDATE left in the subquery would lock the rows that are only to be counted. LIMIT
    // stays, so a query with LIMIT 10 counts 10 rows at most.
    auto text = RemoveForClauses(query.GetQuery().Text, lexer);
    // Only FETCH ... WITH TIES needs the order to know its rows.
    if (UpperAscii(text).find("TIES") == std::string::npos) text = SetOrderByClause(text, "", lexer);
    // The line break before the parenthesis ends a -- comment in which the query may end.
    return query.With("SELECT pg_catalog.count(*) FROM (\n" + text + "\n) t");
}

std::string TCustomPgSQLGenerator::GenerateTableSQL(std::string_view table, std::string_view orderBy, int limit,
                                                    int offset) const {
    std::string sql = "SELECT * FROM " + GetTableName(table);
    if (!Trim(orderBy).empty()) sql.append("\nORDER BY ").append(Trim(orderBy));
    if (limit >= 0) sql += "\nLIMIT " + std::to_string(limit);
    if (offset > 0) sql += "\nOFFSET " + std::to_string(offset);
    return sql;
}
