/*
 * Runs one COPY through a request: the constructor brings it to the point where it takes data,
 * Write passes data on, and Finish ends it.
 */
#include "records/pg/Copy.h"

#include "pg/session/Transaction.h"

TPgSQLCopyIn::TPgSQLCopyIn(ProtocolState& protocol, std::string_view sql, TPgSQLTransaction* transaction)
    : request_(protocol, *this) {
    // Comes before the statement runs, so that a waiting BEGIN can travel with it.
    if (transaction) transaction->AddBegin(request_);
    if (!request_.RunToCopy(sql)) throw EPgError(TPgSeverity::sError, "The statement does not ask for data");
}

void TPgSQLCopyIn::CheckOpen() const {
    if (!request_.IsInCopy()) throw InvalidOperationException("The COPY has ended");
}

void TPgSQLCopyIn::Write(std::span<const std::byte> data) {
    CheckOpen();
    request_.WriteCopy(data);
}

CommandTag TPgSQLCopyIn::Finish() {
    CheckOpen();
    request_.EndCopy();
    return tag_;
}
