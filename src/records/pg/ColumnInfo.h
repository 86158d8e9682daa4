#pragma once

#include <cstdint>
#include <future>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "pg/session/Connection.h"
#include "runtime/Sync.h"

// What the catalog says about a column.
struct PgColumnInfo {
    std::uint32_t TableOID = 0;
    std::int16_t Column = 0;  // its number in the table
    std::string Name;
    std::string Table;
    std::string Schema;
    std::string Type;      // as statements write it
    std::string EqualsIn;  // the schema that has the operators of its type, as statements write it
    std::string DefaultExpression;
    bool HasOwnDefaults = false;  // each record gets another one
    bool HasArrays = false;       // there can be arrays of its type
    bool IsNotNull = false;
    bool IsUnique = false;  // a copy of a record needs another value there
    bool IsKey = false;     // part of the primary key
    bool IsInherited =
        false;  // other tables inherit from its table: a query finds their records, too, which may have the same key
    bool IsIdentity = false;                              // numbered by the server
    bool IsComputed = false;                              // always set by the server: it takes no value
    bool ChangesInserts = false, ChangesUpdates = false;  // its table may store other values than such a statement brings
    bool HasRules = false;                                // its table has others run instead, which may return nothing

    bool IsNumbered() const { return IsIdentity || DefaultExpression.find("nextval") != std::string::npos; }
};
using PgColumnInfos = std::vector<PgColumnInfo>;

// All columns of the tables, in one query and in their order.
PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::set<std::uint32_t>& tables);
// The same for tables by their names, as SQL text.
PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::vector<std::string>& tables);

// Reads column infos on the second session of a connection, while the caller goes on.
class TPgExtFieldsInfoThread {
public:
    explicit TPgExtFieldsInfoThread(TPgSQLConnection& connection) : connection_(connection) {}

    bool Request(std::set<std::uint32_t> tables);  // false while an answer waits to be taken
    // Waits for the answer. Raises what made the query fail; without a request there are no columns.
    PgColumnInfos Take();
    void Drop() { answer_ = {}; }  // nobody wants the answer any more

private:
    TPgSQLConnection& connection_;
    std::future<PgColumnInfos> answer_;
    std::optional<WorkerThread> worker_;
};
