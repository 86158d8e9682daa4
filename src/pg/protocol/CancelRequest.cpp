#include "pg/protocol/CancelRequest.h"

#include "net/Socket.h"
#include "net/Transport.h"
#include "net/Vio.h"
#include "pg/protocol/OpenStream.h"
#include "pg/protocol/PgError.h"
#include "runtime/TimeLimit.h"

CancelTarget::CancelTarget(std::shared_ptr<const TransportPlan> plan, TSSLMode mode, std::int32_t processId, Bytes key)
    : plan_(std::move(plan)), mode_(mode), processId_(processId), key_(std::move(key)) {}

void CancelTarget::SendCancelRequest() const {
    constexpr std::int32_t cancelRequestCode = 80877102;
    constexpr int patience = 5000;  // milliseconds
    if (key_.empty()) throw EPgError(TPgSeverity::sError, "The server does not support cancelling");
    const TimeLimit limit(AfterSeconds(plan_->Timeout));
    TPgSQLNet net = OpenStream(*plan_, mode_);
    {
        auto message = net.Message(0);
        net.Out().AppendBE<std::int32_t>(cancelRequestCode);
        net.Out().AppendBE<std::int32_t>(processId_);
        net.Out().Append(key_);
    }
    net.Flush();
    // The server closes when it has passed the request on. Without waiting for that, it could hit the next statement.
    net.Vio()->WaitForData(patience);
}
