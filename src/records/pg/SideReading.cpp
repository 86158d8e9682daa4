#include "records/pg/SideReading.h"

#include <algorithm>
#include <map>

#include "pg/protocol/TextQuery.h"
#include "pg/statement/Command.h"
#include "pg/statement/LargeObject.h"
#include "sql/PgDialect.h"

namespace {

// The settings that a session has made or got at its login, when those of the user and the database may have been others. And
// under no name where it is, and who: empty when it has something that cannot be had twice, or when the server ends transactions
// that wait for their program.
constexpr std::string_view SessionQuestion =
    "SELECT name, setting FROM pg_catalog.pg_settings"
    " WHERE source = ANY ('{session,user,database,\"database user\",global}') UNION ALL SELECT '', CASE WHEN"
    " pg_catalog.pg_my_temp_schema() = 0 AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_prepared_statements WHERE from_sql)"
    " AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_cursors WHERE is_holdable)"
    " AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_settings"
    " WHERE name = ANY ('{idle_in_transaction_session_timeout,transaction_timeout}') AND setting <> '0')"
    " THEN pg_catalog.concat(current_user, ' ', session_user, ' ',"
    " pg_catalog.date_part('epoch', pg_catalog.pg_postmaster_start_time())) END";

using SessionFacts = std::map<std::string, std::string>;

SessionFacts AskForFacts(TPgSQLConnection& connection) {
    const auto rows = AskForRows(connection.GetProtocol(), SessionQuestion, 2);
    SessionFacts facts;
    for (int row = 0; row < rows.RowCount(); ++row) facts[rows.GetValue(0, row)] = rows.GetValue(1, row);
    return facts;
}

// Gives the other session the settings of the first one, for its transaction. False when the two differ in more than that.
bool MakeAlike(const SessionFacts& first, TPgSQLConnection& other) {
    const auto facts = AskForFacts(other);
    if (first.at("").empty() || facts.at("") != first.at("")) return false;
    if (!std::ranges::all_of(facts, [&](const auto& fact) { return first.contains(fact.first); })) return false;
    std::string calls;
    for (const auto& [name, value] : first) {
        const auto known = facts.find(name);
        if (known != facts.end() && known->second == value) continue;
        if (name == "lc_monetary") return false;  // it ends with the transaction, and the server does not tell
        AddToList(calls, "pg_catalog.set_config(" + PgSQLInfo.QuoteStr(name) + ", " + PgSQLInfo.QuoteStr(value) + ", true)",
                  ", ");
    }
    if (calls.empty()) {
        other.GetInternalTransaction().StartWithNextRequest();
        return true;
    }
    other.GetInternalTransaction().StartTransaction();
    QueryText(other.GetProtocol(), "SELECT " + calls);
    return true;
}

}  // namespace

std::shared_ptr<TPgSideReading> TPgSideReading::Begin(TPgSQLCommand& command) {
    auto& first = command.GetConnection();
    auto& protocol = first.GetProtocol();
    const auto& sql = *command.GetParsedSQL();
    const bool canHaveOne = first.Settings.MultipleConnections && first.VersionIsEqualOrHigher(9, 1) && protocol.KeepsPlans();
    const auto hasBlob = [](const auto& param) { return std::ranges::any_of(param->GetValues(), BlobOf); };
    if (!canHaveOne || std::ranges::any_of(command.Params, hasBlob)) return nullptr;
    if (!sql.CallsOnlyKnownFunctions || sql.DependsOnSession) return nullptr;
    try {
        const auto facts = AskForFacts(first);
        if (facts.at("").empty()) return nullptr;
        std::shared_ptr<TPgSideReading> reading(new TPgSideReading(first.GetSecond(), protocol.GetUse()));
        reading->session_->Connect();
        if (!MakeAlike(facts, *reading->session_)) return nullptr;
        first.GetSession()->SideReaders.Add(&first, reading);
        return reading;
    } catch (const Exception&) {
        if (protocol.IsBroken()) throw;
        return nullptr;  // such as too many connections
    }
}

bool TPgSideReading::SeesTheSame() {
    constexpr const char* question =
        "SELECT NOT EXISTS (SELECT 1 FROM pg_catalog.pg_locks l JOIN pg_catalog.pg_class c ON c.oid = l.relation"
        " JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE l.pid = pg_catalog.pg_backend_pid()"
        " AND (c.relrowsecurity OR (c.relkind = 'v' AND n.nspname <> 'pg_catalog')))";
    return AskForValue(session_->GetProtocol(), question) == "t";
}

TPgSideReading::~TPgSideReading() {
    try {
        auto& transaction = session_->GetInternalTransaction();
        if (transaction.GetInTransaction()) transaction.Rollback();
    } catch (const std::exception&) {
        session_->Disconnect();
    }
}

bool TPgSideReading::MayBeAwaited(std::int32_t processId) {
    const auto lock = "SELECT 1 FROM pg_catalog.pg_locks WHERE NOT granted AND pid = " + std::to_string(processId);
    return AskForValue(session_->GetProtocol(), "SELECT EXISTS (" + lock + ")") == "t";
}

// The server stores the rest of the rows then, as it does for cursors that outlast their transaction. If it cannot, that is for
// whoever reads on.
void TPgSideReading::LeaveTables() {
    auto& transaction = session_->GetInternalTransaction();
    try {
        if (transaction.GetInTransaction()) transaction.Commit();
    } catch (const EPgError&) {
    }
}
