#pragma once

#include <cstdint>
#include <future>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "pg/format/FieldDesc.h"
#include "pg/session/Connection.h"
#include "records/KeyFields.h"
#include "runtime/Sync.h"

// What the catalog says about a column, and about its table.
struct PgColumnInfo : TColumnRules, TTableRules {
    std::uint32_t TableOID = 0;
    std::int16_t Column = 0;  // its number in the table
    std::string Name;
    std::string Table;
    std::string Schema;
    std::string Type;          // as statements write it
    std::string EqualsIn;      // the schema that has the operators of its type, as statements write it
    bool HasArrays = false;    // there can be arrays of its type
    bool IsIdentity = false;   // numbered by the server
    bool IsInherited = false;  // a query finds the records of other tables, too, which may have the same key

    bool IsNumbered() const { return IsIdentity || DefaultExpression.find("nextval") != std::string::npos; }
};
using PgColumnInfos = std::vector<PgColumnInfo>;

// The column that a field comes from, or nullptr.
const PgColumnInfo* FindColumn(const PgColumnInfos& columns, const TPgSQLFieldDesc& field);

// All columns of the tables, in one query and in their order.
PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::set<std::uint32_t>& tables);
// The same for tables by their names, as SQL text.
PgColumnInfos ReadColumnInfos(TPgSQLConnection& connection, const std::vector<std::string>& tables);

// Reads column infos on the second session of a connection, while the caller goes on.
class TPgExtFieldsInfoThread {
public:
    explicit TPgExtFieldsInfoThread(TPgSQLConnection& connection) : connection_(connection) {}

    void Request(std::set<std::uint32_t> tables);  // does nothing while an answer waits to be taken
    // Waits for the answer. Raises what made the query fail; without a request there are no columns.
    PgColumnInfos Take();
    void Drop() { answer_ = {}; }  // nobody wants the answer any more

private:
    TPgSQLConnection& connection_;
    std::future<PgColumnInfos> answer_;
    std::optional<WorkerThread> worker_;
};
