#include "tls/SecureConnection.h"

#include <cerrno>

#include "net/Socket.h"

TSecureConnection::TSecureConnection(TVkVio& stream, std::shared_ptr<const TQsSecurityOptions> options,
                                     std::shared_ptr<const TQsSSLSessionInfo> resumed)
    : stream_(stream), controller_(std::move(options), std::move(resumed)) {}

// Keeps a failure for everybody who comes later.
template <class Action> auto TSecureConnection::Remember(Action action) {
    try {
        return action();
    } catch (...) {
        std::lock_guard guard(failureLock_);
        if (!failure_) failure_ = std::current_exception();
        hasFailed_ = true;
        throw;
    }
}

void TSecureConnection::RaiseFailure() {
    if (!hasFailed_) return;
    std::lock_guard guard(failureLock_);
    std::rethrow_exception(failure_);
}

void TSecureConnection::SendToStream(std::span<const std::byte> data) {
    if (stream_.Write(data) == data.size()) return;
    if (stream_.LastErrorCode() != 0) throw SocketException(stream_.LastError(), stream_.LastErrorCode());
    throw EQsError(TQsErrorCode::seCannotWriteSocketData);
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
            } catch (const SocketException&) {  // who has said goodbye may be gone
                if (!controller_.IsClosedByPeer()) throw;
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

// A time-out is no failure: nothing that has arrived is lost.
void TSecureConnection::ReadStream(const Deadline& deadline) {
    const std::size_t count = deadline.Left() == 0 ? 0 : stream_.ReadNoWait(controller_.InputRoom());
    controller_.AddInput(count);
    if (count > 0) return;
    if (deadline.Left() == 0 || stream_.IsTimeout()) {
        const int milliseconds = ToMilliseconds(stream_.GetReceiveTimeout());
        throw SocketException("The reading timed out after " + std::to_string(milliseconds) + " milliseconds", EAGAIN);
    }
    Remember([this] {
        if (stream_.LastErrorCode() != 0) throw SocketException(stream_.LastError(), stream_.LastErrorCode());
        throw EQsError(TQsErrorCode::seConnectionClosed);
    });
}

void TSecureConnection::Handshake() {
    const Deadline deadline = AfterSeconds(stream_.GetReceiveTimeout());
    Remember([this] {
        controller_.Start();
        Flush();
    });
    for (;;) {
        const bool needsMore = !Advance();
        if (!controller_.IsHandshaking()) return;
        if (!needsMore) Remember([] { throw EQsError(TQsErrorCode::seConnectionClosed); });  // the peer has said goodbye
        ReadStream(deadline);
    }
}

void TSecureConnection::Renegotiate() {
    RaiseFailure();
    const Deadline deadline = AfterSeconds(stream_.GetReceiveTimeout());
    Remember([this] {
        controller_.Renegotiate();
        Flush();
    });
    while (controller_.IsRenegotiating()) {
        if (controller_.HasData()) {
            const std::size_t size = early_.size();
            early_.resize(size + TRecordLayer::MaxFragment);
            early_.resize(size + controller_.Take(std::span(early_).subspan(size)));
        } else if (!Advance()) {
            if (controller_.IsRenegotiating()) ReadStream(deadline);
        } else if (controller_.IsClosedByPeer()) {
            return;
        }
    }
}

std::size_t TSecureConnection::Receive(std::span<std::byte> to) {
    const Deadline deadline = AfterSeconds(stream_.GetReceiveTimeout());
    RaiseFailure();
    if (!early_.empty()) {
        const std::size_t count = std::min(to.size(), early_.size());
        std::copy_n(early_.begin(), count, to.begin());
        early_.erase(early_.begin(), early_.begin() + static_cast<std::ptrdiff_t>(count));
        return count;
    }
    while (!controller_.HasData() && !Advance()) ReadStream(deadline);
    std::size_t count = controller_.Take(to);
    try {  // more of it may be there already
        while (count > 0 && count < to.size() && controller_.HasRecord() && Advance())
            count += controller_.Take(to.subspan(count));
    } catch (...) {  // the next read tells
    }
    return count;
}

void TSecureConnection::Send(std::span<const std::byte> data) {
    RaiseFailure();
    Remember([&] { controller_.Write(data, [this](auto records) { SendToStream(records); }); });
}

bool TSecureConnection::WaitForData(int milliseconds) {
    const Deadline deadline(milliseconds);
    const Deadline noLimit(-1);
    try {
        while (!hasFailed_ && early_.empty() && !controller_.HasData() && !Advance()) {
            if (!stream_.WaitForData(deadline.Left())) return false;
            ReadStream(noLimit);
        }
    } catch (...) {
        if (!hasFailed_) throw;  // the next read tells
    }
    return true;
}

void TSecureConnection::Shutdown() {
    if (hasFailed_) return;
    try {
        controller_.Shutdown([this](auto alert) { stream_.WriteNoWait(alert); });
    } catch (...) {  // it was only a courtesy
    }
}
