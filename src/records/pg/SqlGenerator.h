#pragma once

#include "records/SmartFetch.h"
#include "records/SqlGenerator.h"
#include "records/pg/RecordSet.h"
#include "sql/PgDialect.h"

// The statements as PostgreSQL writes them, and some that only PostgreSQL has.
class TCustomPgSQLGenerator final : public TSQLGenerator {
public:
    explicit TCustomPgSQLGenerator(TPgSQLRecordSet& records) : TSQLGenerator(records, PgSQLInfo) {}
    explicit TCustomPgSQLGenerator(TSmartFetch& records) : TSQLGenerator(records.GetQuery(), PgSQLInfo) {}

    // INSERT and UPDATE return the record as it is then, without long values that are no key.
    bool ReturnFieldValues = false;
    // An INSERT takes the value of the first key field from this sequence, and returns it.
    std::string KeySequence;

    // Locks the record in the table, or fails at once when another transaction has done so.
    TGeneratedSql GenerateLockSQL(const Item& record);

    // The number of rows that the query has.
    TGeneratedSql GenerateRecCountSQL() const;

    // All columns of any table. A negative `limit` is none; 0 gives no rows.
    std::string GenerateTableSQL(std::string_view table, std::string_view orderBy = {}, int limit = -1, int offset = 0) const;
    std::string GenerateSelectValues(std::string_view values) const { return "SELECT " + std::string(values); }
    std::string GenerateEmptyTableSQL(std::string_view table) const { return "TRUNCATE TABLE " + GetTableName(table); }

private:
    const TFieldDesc* GetSequenceField();
    std::string GetInsertExpression(const TFieldDesc& field) override;
    void AddReturningClause(TGeneratedSql& sql, const TFieldList& made) override;
};
