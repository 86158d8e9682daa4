#include "pg/protocol/Trial.h"

#include "pg/protocol/TextQuery.h"

void UndoTrial(SessionState& session) {
    QueryText(session, "ROLLBACK TO SAVEPOINT \"a trial of the driver\"; RELEASE SAVEPOINT \"a trial of the driver\"");
}

bool TryAsking(SessionState& session, ResultHandler& handler, const std::function<void(PgRequest&)>& add) {
    const bool isInside = session.TransactionStatus() == 'T';
    PgRequest request(session, handler);
    if (isInside) request.Prelude(BeginTrial);
    add(request);
    if (isInside) request.Prelude(EndTrial);
    try {
        request.Run();
        session.LeaveOut(1);
        return true;
    } catch (const EPgError& error) {
        if (error.IsFatal() || error.ErrorCode == "57014") throw;  // the program's own cancel or time limit
        if (isInside) UndoTrial(session);
        return false;
    }
}
