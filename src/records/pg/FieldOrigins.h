#pragma once

#include <optional>
#include <string>

#include "records/KeyFields.h"
#include "records/pg/ColumnInfo.h"

// What is known of the statement that has brought the records of a result. It stays with them.
struct PgRecordOrigin final : RecordOrigin {
    PgRecordOrigin(std::string query, bool hasEscapes, const TPgSQLConnection& connection);

    // Whether the connection is still in the database of the records. Numbers of tables and large objects mean others elsewhere.
    bool IsFrom(const TPgSQLConnection& connection) const;
    void CheckDatabase(const TPgSQLConnection& connection) const;  // raises unless it is

    std::string Query;
    bool HasEscapes;                          // how its texts are read
    std::string Schema;                       // the search path, for servers that do not say which tables the fields come from
    std::shared_ptr<const PgLoginPlan> Plan;  // of the session
    std::optional<TFieldOrigins> Fields;      // once somebody has asked for them
};

// Finds out where the fields of a result come from, and sets what their columns say about them. `columns` are those of their
// tables, if they are known already.
TFieldOrigins FindFieldOrigins(TPgSQLConnection& connection, const PgRecordOrigin& origin, const TFieldDescs& fields,
                               PgColumnInfos columns);

// The tables that the server has named.
std::set<std::uint32_t> GetTables(const TFieldDescs& fields);
