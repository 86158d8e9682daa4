#include "tls/SecureConnection.h"

#include <cerrno>

#include "net/Socket.h"
#include "runtime/CancellationToken.h"
#include "runtime/TimeLimit.h"

using namespace std::chrono_literals;

TSecureConnection::TSecureConnection(TVkVio& stream, std::shared_ptr<const TQsSecurityOptions> options,
                                     std::shared_ptr<const TQsSSLSessionInfo> resumed)
    : stream_(stream), controller_(std::move(options), std::move(resumed)) {}

// One thread reads at a time.
class TSecureConnection::ReadTurn {
public:
    // Waits until no other thread reads, or until nobody has to.
    template <class Predicate> ReadTurn(TSecureConnection& owner, const Deadline& deadline, Predicate isDone) : owner_(owner) {
        std::unique_lock lock(owner.turnLock_);
        WaitUntil(owner.turnChanged_, lock, deadline, [&] { return !owner.isReading_ || isDone(); });
        isMine_ = !owner.isReading_;
        owner.isReading_ = true;
    }
    ReadTurn(TSecureConnection& owner, const Deadline& deadline) : ReadTurn(owner, deadline, [] { return false; }) {}
    ~ReadTurn() {
        if (!isMine_) return;
        std::lock_guard guard(owner_.turnLock_);
        owner_.isReading_ = false;
        owner_.turnChanged_.notify_all();
    }
    ReadTurn(const ReadTurn&) = delete;
    ReadTurn& operator=(const ReadTurn&) = delete;

    explicit operator bool() const { return isMine_; }

private:
    TSecureConnection& owner_;
    bool isMine_;
};

// Keeps a failure for everybody who comes later. One of sending is only for those who send: the peer may have said something
// before it went.
template <class Action> auto TSecureConnection::Remember(Action action) {
    try {
        return action();
    } catch (...) {
        std::lock_guard guard(failureLock_);
        if (!failure_ && std::current_exception() != sendFailure_) failure_ = std::current_exception();
        hasFailed_ = failure_ != nullptr;
        throw;
    }
}

void TSecureConnection::RaiseFailure() {
    if (!hasFailed_) return;
    std::lock_guard guard(failureLock_);
    std::rethrow_exception(failure_);
}

// Nothing can follow half a record.
void TSecureConnection::SendToStream(std::span<const std::byte> data) {
    {
        std::lock_guard guard(failureLock_);
        if (sendFailure_) std::rethrow_exception(sendFailure_);
    }
    try {
        if (stream_.Write(data) == data.size()) return;
        if (stream_.LastErrorCode() != 0) throw SocketException(stream_.LastError(), stream_.LastErrorCode());
        throw EQsError(TQsErrorCode::seCannotWriteSocketData);
    } catch (...) {
        std::lock_guard guard(failureLock_);
        sendFailure_ = std::current_exception();
        throw;
    }
}

void TSecureConnection::Flush() {
    controller_.Flush([this](auto data) { SendToStream(data); });
}

// Processes what has arrived, and sends what has to be answered. False when more is needed.
bool TSecureConnection::Advance() {
    return Remember([this] {
        try {
            const bool isDone = controller_.Process();
            try {
                if (controller_.HasAnswer()) Flush();
            } catch (const SocketException&) {  // the peer has gone, but what it has said before may still come
            }
            if (controller_.HasAnswer()) {  // a writer may have waited for the end of a handshake
                std::lock_guard guard(turnLock_);
                turnChanged_.notify_all();
            }
            return isDone;
        } catch (...) {
            try {
                Flush();     // the alert
            } catch (...) {  // the first failure tells more
            }
            throw;
        }
    });
}

// False when time is over. That is no failure: nothing that has arrived is lost.
bool TSecureConnection::ReadStream(const Deadline& deadline) {
    const std::size_t count = deadline.Left() == 0 ? 0 : stream_.ReadNoWait(controller_.InputRoom());
    controller_.AddInput(count);
    if (count > 0) return true;
    if (deadline.Left() == 0 || stream_.IsTimeout()) return false;
    return Remember([this]() -> bool {
        if (stream_.LastErrorCode() != 0) throw SocketException(stream_.LastError(), stream_.LastErrorCode());
        throw EQsError(TQsErrorCode::seConnectionClosed);
    });
}

void TSecureConnection::RaiseTimeout() const {
    const int milliseconds = ToMilliseconds(stream_.GetReceiveTimeout());
    // Else it was a TimeLimit of the caller.
    if (milliseconds < 0) throw SocketException(QsErrorMessage(TQsErrorCode::seTimeoutSession), ReadingTimedOut);
    throw SocketException("The reading timed out after " + std::to_string(milliseconds) + " milliseconds", ReadingTimedOut);
}

// Goes on with the handshake that runs, unless another thread reads and does so. What it finds is kept for the next read.
// False when time is over first. A wish for a new handshake that nobody answers is given up when the server has been silent for a
// moment: while it speaks, it may be busy with what came before the wish, and many end the connection when data follow it.
bool TSecureConnection::FinishHandshake() {
    constexpr std::chrono::milliseconds patience = 1s;
    constexpr std::size_t mostOnTheWay = 32 * 1024 * 1024;  // who says more than that, or speaks for so long,
    constexpr std::chrono::seconds longestWork = 10s;       // has passed over the wish
    const Deadline deadline = AfterSeconds(stream_.GetReceiveTimeout());
    const TimeLimit limit(deadline);  // also for checking what the other side shows
    const auto begun = Clock::now();
    while (controller_.IsRenegotiating()) {
        const bool isWish = controller_.IsWishUnanswered();
        const auto silence = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - std::max(begun, heard_.load()));
        const Deadline answer(static_cast<int>(std::max(patience - silence, 0ms).count()));
        if (isWish && answer.Left() == 0) {
            controller_.WaitForAnswerNoMore();
            continue;
        }
        const auto isDone = [&] {
            return hasFailed_ || controller_.IsWishUnanswered() != isWish || !controller_.IsRenegotiating();
        };
        const ReadTurn turn(*this, isWish ? answer : deadline, isDone);
        RaiseFailure();
        if (!turn) {
            if (deadline.Left() == 0) return false;
        } else if (controller_.HasData()) {
            early_.Receive(TRecordLayer::MaxFragment, [this](auto memory) { return controller_.Take(memory); });
            if (early_.Data().size() < mostOnTheWay && Clock::now() - begun < longestWork) heard_ = Clock::now();
        } else if (!Advance()) {
            if (controller_.IsWishUnanswered() && !stream_.WaitForData(answer.Left())) continue;
            if (controller_.IsRenegotiating() && !ReadStream(deadline)) return false;
        } else if (controller_.IsClosedByPeer() && controller_.IsRenegotiating()) {
            throw EQsError(TQsErrorCode::seConnectionClosed);
        }
    }
    return true;
}

void TSecureConnection::Handshake(std::stop_token stop) {
    const auto handshake = [this] {
        Remember([this] {
            controller_.Start();
            Flush();
        });
        if (!FinishHandshake()) RaiseTimeout();
    };
    RunUntilStopped(stop, handshake, [this] { stream_.Shutdown(); });
}

void TSecureConnection::Renegotiate() {
    RaiseFailure();
    Remember([this] {
        controller_.Renegotiate();
        Flush();
    });
    if (!FinishHandshake()) RaiseTimeout();
}

std::size_t TSecureConnection::Receive(std::span<std::byte> to) {
    const Deadline deadline = AfterSeconds(stream_.GetReceiveTimeout());
    const ReadTurn turn(*this, deadline);
    if (!turn) RaiseTimeout();
    if (!early_.IsEmpty()) return early_.Take(to);
    RaiseFailure();
    while (!controller_.HasData() && !Advance())
        if (!ReadStream(deadline)) RaiseTimeout();
    std::size_t count = controller_.Take(to);
    try {  // more of it may be there already
        while (count > 0 && count < to.size() && controller_.HasRecord() && Advance())
            count += controller_.Take(to.subspan(count));
    } catch (...) {  // the next read tells
    }
    return count;
}

void TSecureConnection::Send(std::span<const std::byte> data) {
    for (;;) {
        RaiseFailure();
        if (controller_.IsClosedByPeer()) throw EQsError(TQsErrorCode::seConnectionClosed);
        data = Remember([&] { return controller_.Write(data, [this](auto records) { SendToStream(records); }); });
        if (data.empty()) return;
        if (!FinishHandshake()) throw SocketException(QsErrorMessage(TQsErrorCode::seTimeoutSession), EAGAIN);
    }
}

bool TSecureConnection::WaitForData(int milliseconds) {
    const Deadline deadline(milliseconds);
    const Deadline noLimit(-1);
    const ReadTurn turn(*this, deadline);
    if (!turn) return false;
    try {
        while (!hasFailed_ && early_.IsEmpty() && !controller_.HasData() && !Advance()) {
            if (!stream_.WaitForData(deadline.Left()) || !ReadStream(noLimit)) return false;
        }
    } catch (...) {
        if (!hasFailed_) throw;  // the next read tells
    }
    return true;
}

void TSecureConnection::Shutdown() {
    {
        std::lock_guard guard(failureLock_);
        if (failure_ || sendFailure_) return;
    }
    try {
        controller_.Shutdown([this](auto alert) { stream_.WriteNoWait(alert); });
    } catch (...) {  // it was only a courtesy
    }
}
