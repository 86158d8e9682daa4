#include "pg/protocol/Trial.h"

#include <fmt/format.h>

#include "pg/protocol/Question.h"
#include "pg/protocol/TextQuery.h"

bool UndoAttempt(ProtocolState& protocol, char status, bool wasTrial) {
    if (protocol.IsBroken() || status == 'E') return false;
    if (protocol.TransactionStatus() == status) return true;
    if (status == 'I') {
        QueryText(protocol, "ROLLBACK");  // of the BEGIN that travelled along. It goes once more
        return true;
    }
    if (!wasTrial) return false;
    try {
        PgRequest request(protocol);
        request.Query(fmt::format("ROLLBACK TO {}; {}", BeginTrial, EndTrial));
        request.KeepsMeaning = true;  // nothing has run there
        request.Run();
        return true;
    } catch (const EPgError&) {
        return false;  // what was refused stood in front of the trial
    }
}

bool TryAsking(ProtocolState& protocol, std::string_view question, ResultHandler& handler) {
    return TryRunning(protocol, QualifyQuestion(question), handler);
}

bool TryRunning(ProtocolState& protocol, std::string_view statement, ResultHandler& handler) {
    const char status = protocol.TransactionStatus();
    try {
        PgRequest request(protocol, handler);
        if (status == 'T') request.Prelude(BeginTrial);
        request.Parse("", statement);
        request.Bind();
        if (protocol.TakesOnlyTexts) request.DescribePortal("");  // such a server knows the columns only when it runs
        request.Execute("");
        if (status == 'T') request.Prelude(EndTrial);
        request.Run();
        return true;
    } catch (const EPgError& error) {
        if (error.IsFatal() || error.ErrorCode == "57014") throw;          // the program's own cancel or time limit
        if (!UndoAttempt(protocol, status, true) && status != 'E') throw;  // it has cost the transaction
        return false;
    }
}

WireReader ReadSingleValue(RowBatch& rows) {
    std::span<const std::byte> row;
    if (!rows.Next(row)) RaiseUnexpectedResponse();
    WireReader reader(row), value;
    if (reader.ReadWord() != 1 || !reader.ReadValue(value) || rows.Next(row)) RaiseUnexpectedResponse();
    return value;
}
