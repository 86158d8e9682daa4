#include "pg/protocol/CancelRequest.h"

#include "net/Socket.h"
#include "net/Transport.h"
#include "pg/protocol/OpenStream.h"
#include "pg/values/PgError.h"

CancelTarget::CancelTarget(std::shared_ptr<const TransportPlan> plan, bool isSecure, std::int32_t processId, Bytes key)
    : plan_(std::move(plan)), isSecure_(isSecure), processId_(processId), key_(std::move(key)) {}

void CancelTarget::SendCancelRequest() const {
    constexpr std::int32_t cancelRequestCode = 80877102;
    constexpr int patience = 5000;  // milliseconds
    if (key_.empty()) throw EPgError(TPgSeverity::sError, "The server does not support cancelling");
    const TimeLimit limit(AfterSeconds(plan_->Timeout));
    TPgSQLNet net = OpenStream(*plan_, isSecure_ ? TSSLMode::smRequire : TSSLMode::smDisable);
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

void CancelTarget::Cancel() const {
    ++wishes_;
    SendCancelRequest();
}

CancelWatch::CancelWatch(std::shared_ptr<const CancelTarget> target)
    : target_(std::move(target)), before_(target_ ? target_->wishes_.load() : 0) {}

void CancelWatch::Repeat() {
    constexpr std::chrono::seconds repeatTime(1);
    const auto* outerCheck = checks_.Outer();
    if (outerCheck) (*outerCheck)();
    if (!IsCancelled()) return;
    const auto now = std::chrono::steady_clock::now();
    if (next_ == decltype(next_){}) next_ = now + repeatTime;  // whoever wished it has just asked
    if (now < next_) return;
    next_ = now + repeatTime;
    const WithSignalCheck notThisOne(outerCheck);
    try {
        target_->SendCancelRequest();
    } catch (const OperationCanceledException&) {
        throw;
    } catch (const std::exception&) {
        // The server cannot be reached now. The next time it may.
    }
}
