#include "pg/catalog/RoutineCheck.h"

#include <algorithm>

#include "pg/catalog/RoutineCall.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "runtime/Encoding.h"
#include "sql/PgDialect.h"

namespace {

constexpr std::uint32_t ToRegProc = 3494;  // the server's function to_regproc(text)

// The name finds these routines, all in one schema, and no others.
std::string GetSetCondition(std::span<const PgRoutine> routines, bool hasSchema) {
    std::string condition = "ARRAY(SELECT oid FROM pg_catalog.pg_proc WHERE proname = " + PgSQLInfo.QuoteStr(routines[0].Name);
    condition += hasSchema ? " AND pronamespace = pg_catalog.to_regnamespace(" +
                                 PgSQLInfo.QuoteStr(PgSQLInfo.Quote(routines[0].Schema)) + ")"
                           : " AND pg_catalog.pg_function_is_visible(oid)";
    condition += " ORDER BY oid) = '";
    char separator = '{';
    for (const auto& routine : routines) condition += std::exchange(separator, ',') + std::to_string(routine.OID);
    return condition + "}'::pg_catalog.oid[]";
}

}  // namespace

std::optional<RoutineCheck> RoutineCheck::For(std::string_view name, std::span<const PgRoutine> routines, PgRoutineCall& call,
                                              std::span<const PgArgument> arguments) {
    const auto& routine = *call.Routine;
    const bool isOnlyOne = routines.size() == 1;
    const auto isElsewhere = [&](const auto& other) { return other.Schema != routine.Schema; };
    if (!routine.IsFunction) return std::nullopt;
    // The order of the schemas would count. And of a set without rows only Holds can tell.
    if (!isOnlyOne && (routine.ReturnsSet || std::ranges::any_of(routines, isElsewhere))) return std::nullopt;

    const bool hasSchema = !PgSQLInfo.SplitObjectName(name).Schema.empty();
    const auto oid = std::to_string(routine.OID);
    RoutineCheck check;
    check.name_ = (hasSchema || !isOnlyOne ? PgSQLInfo.Quote(routine.Schema) + "." : "") + PgSQLInfo.Quote(routine.Name);
    check.condition_ = isOnlyOne
                           ? "pg_catalog.to_regproc(" + PgSQLInfo.QuoteStr(check.name_) + ")::pg_catalog.oid = '" + oid + "'"
                           : GetSetCondition(routines, hasSchema);
    // CREATE OR REPLACE may make others of the parameters the outputs. Those of a set are its columns.
    if (!routine.ReturnsSet) {
        check.condition_ += " AND pg_catalog.pg_get_function_identity_arguments(" + oid + ") = ";
        check.condition_ += PgSQLInfo.QuoteStr(routine.Arguments);
    }
    check.only_ = isOnlyOne ? routine.OID : 0;
    check.returnsSet_ = routine.ReturnsSet;
    check.leavesChoice_ = isOnlyOne && LeaveChoice(call, arguments);
    return check;
}

bool RoutineCheck::Holds(TPgSQLConnection& connection) const {
    auto& protocol = connection.GetProtocol();
    if (only_ == 0) return QueryText(protocol, "SELECT " + condition_).GetValue(0, 0) == "t";
    // Without SQL it is faster, and the administrator goes on seeing the statement before.
    const auto name = protocol.TextEncoding().Encode(name_);
    const FunctionArgument argument = AsBytes(name);
    const auto found = CallFunction(protocol, ToRegProc, {&argument, 1});
    return found && found->size() == sizeof(only_) && LoadBE<std::uint32_t>(found->data()) == only_;
}
