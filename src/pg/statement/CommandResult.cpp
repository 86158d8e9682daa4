#include "pg/statement/CommandResult.h"

#include <utility>

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasRows = HasOtherTypes = IsSuspended = false;
    Description.reset();
}

void CommandResult::OnParameters(std::vector<std::uint32_t> typeOids) {
    if (Description) Description->ParamTypes = std::move(typeOids);
}

void CommandResult::OnFields(const TPgSQLItemDescs& fields) {
    HasRows = returnsRows_ = true;
    if (Description) Description->Columns = fields;
}

void CommandResult::OnComplete(const CommandTag& tag) {
    // CREATE TABLE AS says SELECT too, but has no rows to show.
    const bool hasOnlyRead = std::exchange(returnsRows_, false) && tag.CommandName == "SELECT";
    if (tag.RowsAffected && !hasOnlyRead) RowsAffected += *tag.RowsAffected;
    if (tag.CommandName == "ROLLBACK") IsRolledBack = true;
    LastInsertOID = tag.LastInsertOID;
    IsSuspended = false;
}
