#include "pg/statement/CommandResult.h"

#include <utility>

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasRun = HasFields = IsSuspended = false;
    Descriptions.clear();
    Counts.clear();
}

void CommandResult::OnParameters(ParameterTypes types) { Descriptions.push_back({std::move(types), {}}); }

void CommandResult::OnFields(const TPgSQLItemDescs& fields) {
    HasFields = returnsRows_ = true;
    if (!Descriptions.empty()) Descriptions.back().Columns = fields;
}

void CommandResult::OnComplete(const CommandTag& tag) {
    // CREATE TABLE AS says SELECT too, but has no rows to show.
    const bool hasOnlyRead = std::exchange(returnsRows_, false) && tag.CommandName == "SELECT";
    if (tag.RowsAffected && !hasOnlyRead) RowsAffected += *tag.RowsAffected;
    if (WantsCounts) Counts.push_back(tag.RowsAffected.value_or(1));  // a call returns one row
    if (tag.CommandName == "ROLLBACK") IsRolledBack = true;
    LastInsertOID = tag.LastInsertOID;
    HasRun = true;
    IsSuspended = false;
}
