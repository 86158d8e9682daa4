#pragma once

#include <optional>
#include <string>

#include "pg/statement/Command.h"
#include "records/memory/SharedRecords.h"
#include "records/pg/ColumnInfo.h"

// What is known of the statement that has brought the records of a result. It stays with them.
struct PgRecordOrigin final : RecordOrigin {
    PgRecordOrigin(const TPgSQLCommand& command, std::string_view query, std::int32_t shownZoneOffset)
        : Query(query),
          HasEscapes(command.GetParsedSQL()->HasEscapes),
          Settings(command.GetConnection().GetCodecSettings()),
          Database(command.GetConnection().GetPlace()),
          Schema(command.GetConnection().Settings.Schema) {
        Settings.ShownZoneOffset = shownZoneOffset;
    }

    std::string Query;
    bool HasEscapes;                      // how its texts are read
    CodecSettings Settings;               // with which the values were read, whatever the connection wants by now
    std::string Database;                 // elsewhere the numbers of tables and large objects mean others
    std::string Schema;                   // the search path, for servers that do not say which tables the fields come from
    std::optional<TFieldOrigins> Fields;  // once somebody has asked for them
};

// Finds out where the fields of a result come from, and sets what their columns say about them. `columns` are those of their
// tables, if they are known already.
TFieldOrigins FindFieldOrigins(TPgSQLConnection& connection, const PgRecordOrigin& origin, const TFieldDescs& fields,
                               PgColumnInfos columns);

// Whether "=" holds for equal values of the type alone. Shapes are compared by their area, if at all, and documents not at all.
bool HasExactEquals(std::uint32_t typeOid);

// The tables that the server has named.
std::set<std::uint32_t> GetTables(const TFieldDescs& fields);
