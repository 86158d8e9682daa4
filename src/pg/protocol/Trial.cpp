#include "pg/protocol/Trial.h"

#include "pg/protocol/Question.h"
#include "pg/protocol/TextQuery.h"

void UndoTrial(SessionState& session) {
    QueryText(session, "ROLLBACK TO SAVEPOINT \"a trial of the driver\"; RELEASE SAVEPOINT \"a trial of the driver\"");
}

bool UndoAttempt(SessionState& session, char status, bool wasTrial) {
    if (session.IsBroken() || status == 'E') return false;
    if (session.TransactionStatus() == status) return true;
    if (status == 'I') {
        QueryText(session, "ROLLBACK");  // of the BEGIN that travelled along. It goes once more
    } else if (wasTrial) {
        UndoTrial(session);
    }
    return status == 'I' || wasTrial;
}

bool TryAsking(SessionState& session, std::string_view question, ResultHandler& handler, std::string_view alsoDescribe) {
    return TryRunning(session, QualifyQuestion(question), handler, alsoDescribe);
}

bool TryRunning(SessionState& session, std::string_view statement, ResultHandler& handler, std::string_view alsoDescribe) {
    const bool isInside = session.TransactionStatus() == 'T';
    PgRequest request(session, handler);
    if (isInside) request.Prelude(BeginTrial);
    request.Parse("", statement);
    request.Bind();
    if (session.TakesOnlyTexts) request.DescribePortal("");  // such a server knows the columns only when the question runs
    request.Execute("");
    if (!alsoDescribe.empty()) {
        request.Parse("", alsoDescribe);
        request.DescribeStatement("");
    }
    if (isInside) request.Prelude(EndTrial);
    try {
        request.Run();
        session.LastRequestWasHarmless();
        return true;
    } catch (const EPgError& error) {
        if (error.IsFatal() || error.ErrorCode == "57014") throw;  // the program's own cancel or time limit
        if (isInside) UndoTrial(session);
        return false;
    }
}

WireReader ReadOnlyValue(RowBatch& rows) {
    std::span<const std::byte> row;
    if (!rows.Next(row)) RaiseUnexpectedResponse();
    WireReader reader(row), value;
    if (reader.ReadWord() != 1 || !reader.ReadValue(value) || rows.Next(row)) RaiseUnexpectedResponse();
    return value;
}
