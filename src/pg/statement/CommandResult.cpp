/*
 * Collects what the server answers to a run: OnParameters opens a description, OnFields completes
 * it, and OnComplete adds up the statements.
 */
#include "pg/statement/CommandResult.h"

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasFields = IsSuspended = false;
    Descriptions.clear();
    Counts.clear();
}

void CommandResult::OnParameters(ParameterTypes types) { Descriptions.push_back({std::move(types), {}}); }

void CommandResult::OnFields(const TPgSQLItemDescs& fields) {
    HasFields = true;
    if (!Descriptions.empty()) Descriptions.back().Columns = fields;
}

void CommandResult::OnComplete(const CommandTag& tag) {
    // Rows that a SELECT returns are not affected rows. Three inserts of one row each give 3.
    if (tag.CommandName != "SELECT") RowsAffected += tag.RowsAffected.value_or(0);
    if (WantsCounts) Counts.push_back(tag.RowsAffected.value_or(1));  // a call returns one row
    LastInsertOID = tag.LastInsertOID;
}
