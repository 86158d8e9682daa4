#include "ssh/Ssh2Channel.h"

#include <fmt/printf.h>

#include <cerrno>

#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "ssh/SshMessages.h"

using enum TQsErrorCode;

namespace {

// A window is filled up in steps of this size, each of them when all but a little of it has been used. A larger window than that
// never runs dry in between.
constexpr std::uint32_t grantSize = 1048576;
constexpr std::int64_t lowGrant = 16384;
// So many steps may lie unread before the server has to wait.
constexpr std::int64_t maxUnreadGrants = 4;
// Of a shell or command that has not ended by itself.
constexpr std::uint32_t cutOff = 255;
// The largest piece that we send, whatever the server would take.
constexpr std::uint32_t maxPiece = 131072;

}  // namespace

TSsh2Channel::TSsh2Channel(std::shared_ptr<SshTransport> transport, std::uint32_t localId, std::uint32_t windowSize)
    : transport_(std::move(transport)),
      localId_(localId),
      windowSize_(windowSize),
      receiver_(transport_->Receiver),
      localWindow_(windowSize) {}

TSsh2Channel::TSsh2Channel(std::shared_ptr<SshTransport> transport, const TChannelRequest& accepted, std::uint32_t localId,
                           std::uint32_t windowSize)
    : TSsh2Channel(std::move(transport), localId, windowSize) {
    open_ = true;
    remoteId_ = accepted.RemoteChannel;
    remoteWindow_ = accepted.WindowSize;
    remoteMaxPacket_ = accepted.MaxPacketSize;
}

TSsh2Channel::~TSsh2Channel() {
    try {
        CloseChannel();
    } catch (const std::exception&) {
        // The connection is lost, and with it the channel.
    }
}

void TSsh2Channel::WaitForOpen(const Deadline& deadline) {
    std::unique_lock lock(receiver_.Lock);
    if (!receiver_.WaitFor(lock, deadline, [this] { return open_ || closed_; })) throw EQsError(seConnectionTimeout);
    if (!open_) throw EQsError(seOpenChannelError, failure_.empty() ? QsErrorMessage(seOpenChannelError) : failure_);
}

// Reading.

bool TSsh2Channel::WaitForData(std::size_t count, int milliseconds) {
    std::unique_lock lock(receiver_.Lock);
    const auto isThere = [&] { return ended_ || received_.GetDataLength() >= count; };
    return isThere() || WaitForServer(lock, Deadline(milliseconds), isThere);
}

template <class Predicate>
bool TSsh2Channel::WaitForServer(std::unique_lock<std::mutex>& lock, const Deadline& deadline, Predicate isDone) {
    const Counted oneMore(hungry_);
    if (const auto grant = TakeGrant()) {
        lock.unlock();
        SendGrant(grant);
        lock.lock();
    }
    return receiver_.WaitFor(lock, deadline, isDone);
}

std::size_t TSsh2Channel::GetDataLength() const {
    const std::lock_guard lock(receiver_.Lock);
    return received_.GetDataLength();
}

std::size_t TSsh2Channel::ReadData(std::span<std::byte> to) {
    std::unique_lock lock(receiver_.Lock);
    const std::size_t count = received_.Read(to);
    if (count == 0 && ended_ && open_ && !failure_.empty()) throw SocketException(failure_, ECONNRESET);
    const auto grant = TakeGrant();
    lock.unlock();
    SendGrant(grant);
    return count;
}

// How much more the server may send. Nothing while there is enough to read, unless somebody waits for the server: it may be
// unable to go on before it has got rid of its data.
std::uint32_t TSsh2Channel::TakeGrant() {
    const std::uint32_t size = std::min(windowSize_, grantSize);
    if (localWindow_ > windowSize_ - size + lowGrant || !open_ || closed_) return 0;
    const auto unread = static_cast<std::int64_t>(received_.GetDataLength());
    if (readsAside_ ? unread > 0 : hungry_ == 0 && unread > maxUnreadGrants * size) return 0;
    localWindow_ += size;
    return size;
}

void TSsh2Channel::SendGrant(std::uint32_t size) {
    if (size > 0) SendUnlessClosed(TSSHDataStream(SSH_MSG_CHANNEL_WINDOW_ADJUST).WriteUInt32(remoteId_).WriteUInt32(size));
}

// Writing.

template <class Send> void TSsh2Channel::SendUnlessClosed(Send send) {
    const std::lock_guard lock(sendLock_);
    if (!hasSentClose_) send();
}

void TSsh2Channel::SendUnlessClosed(const TSSHDataStream& message) {
    SendUnlessClosed([&] { transport_->Send(message.Data()); });
}

std::size_t TSsh2Channel::SendData(std::span<const std::byte> data) {
    std::size_t sent = 0;
    std::unique_lock lock(receiver_.Lock);
    while (sent < data.size()) {
        const auto isTaken = [this] { return transport_->IsWritten(lastSent_) || closed_; };
        const auto canSend = [this] { return (remoteWindow_ > 0 && !transport_->IsExchangingKeys()) || closed_; };
        const Deadline deadline(timeout_);
        if (!receiver_.WaitFor(lock, deadline, isTaken) || (!canSend() && !WaitForServer(lock, deadline, canSend))) {
            if (sent > 0) return sent;
            throw EQsError(seTimeoutSession);
        }
        if (closed_) break;
        const auto piece =
            data.subspan(sent, static_cast<std::size_t>(std::min<std::int64_t>(
                                   {remoteMaxPacket_, maxPiece, remoteWindow_, static_cast<std::int64_t>(data.size() - sent)})));
        remoteWindow_ -= static_cast<std::int64_t>(piece.size());
        lock.unlock();
        std::byte head[9]{std::byte{SSH_MSG_CHANNEL_DATA}};
        StoreBE<std::uint32_t>(head + 1, remoteId_);
        StoreBE<std::uint32_t>(head + 5, static_cast<std::uint32_t>(piece.size()));
        std::optional<std::uint64_t> end;
        SendUnlessClosed([&] { end = transport_->SendData(head, piece); });
        lock.lock();
        if (!end) {  // a key exchange has come first, or the end
            remoteWindow_ += static_cast<std::int64_t>(piece.size());
            if (transport_->IsClosed()) break;
            continue;
        }
        lastSent_ = *end;
        const bool isInTime = receiver_.WaitFor(lock, deadline, isTaken);
        if (isInTime && !transport_->IsWritten(lastSent_)) break;
        sent += piece.size();
        if (!isInTime) return sent;  // the piece is on its way, and cannot be taken back
    }
    return sent;
}

void TSsh2Channel::SendEOF() {
    {
        const std::lock_guard lock(receiver_.Lock);
        if (!open_ || closed_) return;
    }
    SendUnlessClosed(TSSHDataStream(SSH_MSG_CHANNEL_EOF).WriteUInt32(remoteId_));
}

void TSsh2Channel::CloseChannel() {
    bool tells;
    {
        const std::lock_guard lock(receiver_.Lock);
        tells = open_ && !closed_;
        closed_ = ended_ = true;
        receiver_.Notify();
    }
    if (tells) {
        SendUnlessClosed([this] {
            transport_->Send(TSSHDataStream(SSH_MSG_CHANNEL_CLOSE).WriteUInt32(remoteId_).Data());
            hasSentClose_ = true;
        });
    }
    TellData();
    TellClosed();
}

void TSsh2Channel::SetOnClose(std::function<void()> handler) {
    {
        const std::lock_guard lock(receiver_.Lock);
        onClose_ = std::move(handler);
    }
    if (GetClosed()) TellClosed();
}

void TSsh2Channel::TellClosed() noexcept {
    std::function<void()> tell;
    {
        const std::lock_guard lock(receiver_.Lock);
        tell = std::exchange(onClose_, nullptr);
        if (!tell) return;
        tellingClosed_.Enter();
    }
    Notify(std::move(tell));
    tellingClosed_.Leave();
}

void TSsh2Channel::SetOnDataReceived(std::function<void()> handler) {
    {
        const std::lock_guard lock(receiver_.Lock);
        onData_ = std::move(handler);
    }
    TellData();
}

void TSsh2Channel::TellData() noexcept {
    std::unique_lock lock(receiver_.Lock);
    if (!ended_ && received_.GetDataLength() == 0) return;
    hasMoreToTell_ = true;
    if (!onData_ || std::exchange(isTellingData_, true)) return;
    tellingData_.Enter();
    while (onData_ && std::exchange(hasMoreToTell_, false)) {
        auto tell = onData_;
        lock.unlock();
        Notify(std::move(tell));
        lock.lock();
    }
    isTellingData_ = false;
    lock.unlock();
    tellingData_.Leave();
}

bool TSsh2Channel::GetClosed() const {
    const std::lock_guard lock(receiver_.Lock);
    return closed_;
}

// Requests of a session.

void TSsh2Channel::SendRequest(std::string_view name, Reply reply, std::span<const std::byte> fields) {
    TSSHDataStream request(SSH_MSG_CHANNEL_REQUEST);
    request.WriteUInt32(remoteId_).WriteString(name).WriteBoolean(reply != Reply::None).WriteBytes(fields);
    SendUnlessClosed([&] {
        if (reply != Reply::None) {
            const std::lock_guard lock(receiver_.Lock);
            asked_.push_back(reply);
        }
        transport_->Send(request.Data());
    });
}

void TSsh2Channel::SendEnv(std::string_view name, std::string_view value) {
    SendRequest("env", Reply::None, TSSHDataStream().WriteString(name).WriteString(value).Data());
}
void TSsh2Channel::SendBreak(std::uint32_t milliseconds) {
    SendRequest("break", Reply::Any, TSSHDataStream().WriteUInt32(milliseconds).Data());
}
void TSsh2Channel::SendKeepAlive() { SendRequest("keepalive@com", Reply::Any); }
void TSsh2Channel::SendPtyRequest(const TQsTerminalInfo& terminal) {
    TSSHDataStream fields;
    fields.WriteString(terminal.TerminalType).WriteUInt32(terminal.Cols).WriteUInt32(terminal.Rows);
    SendRequest("pty-req", Reply::None, fields.WriteUInt32(terminal.Width).WriteUInt32(terminal.Height).WriteString("").Data());
}
void TSsh2Channel::SendWindowChange(const TQsTerminalInfo& terminal) {
    TSSHDataStream fields;
    fields.WriteUInt32(terminal.Cols).WriteUInt32(terminal.Rows).WriteUInt32(terminal.Width).WriteUInt32(terminal.Height);
    SendRequest("window-change", Reply::None, fields.Data());
}
void TSsh2Channel::SendShellRequest() { SendRequest("shell", Reply::Success); }
void TSsh2Channel::SendExecRequest(std::string_view command) {
    SendRequest("exec", Reply::Success, TSSHDataStream().WriteString(command).Data());
}
void TSsh2Channel::SendSubsystemRequest(std::string_view name) {
    SendRequest("subsystem", Reply::Success, TSSHDataStream().WriteString(name).Data());
}

void TSsh2Channel::SendExitStatus(std::uint32_t status) {
    SendRequest("exit-status", Reply::None, TSSHDataStream().WriteUInt32(status).Data());
    const std::lock_guard lock(receiver_.Lock);
    if (exitStatus_.value_or(0) == 0) exitStatus_ = status;
}

std::uint32_t TSsh2Channel::GetExitStatus() {
    std::unique_lock lock(receiver_.Lock);
    if (ended_) receiver_.WaitFor(lock, Deadline(timeout_), [this] { return exitStatus_ || closed_; });
    return exitStatus_.value_or(closed_ ? cutOff : 0);
}

bool TSsh2Channel::WaitForExit() {
    std::unique_lock lock(receiver_.Lock);
    receiver_.WaitFor(lock, Deadline(-1), [this] { return exitStatus_ || closed_; });
    return (exitStatus_ || closed_) && !lost_;
}

// What the server sends.

void TSsh2Channel::HandleMessage(std::uint8_t messageNumber, TSSHDataReader reader) {
    bool isOpen;
    {
        const std::lock_guard lock(receiver_.Lock);
        isOpen = open_;
    }
    if (!isOpen) return TakeOpenReply(messageNumber, reader);

    switch (messageNumber) {
        case SSH_MSG_CHANNEL_WINDOW_ADJUST: {
            const std::lock_guard lock(receiver_.Lock);
            remoteWindow_ += reader.ReadUInt32();
            receiver_.Notify();
            break;
        }
        case SSH_MSG_CHANNEL_DATA:
            TakeData(reader.ReadString(), true);
            break;
        case SSH_MSG_CHANNEL_EXTENDED_DATA:  // what a command writes about its errors
            reader.ReadUInt32();
            TakeData(reader.ReadString(), false);
            break;
        case SSH_MSG_CHANNEL_EOF:  // the other direction stays open, and a session still tells how it has ended
            EndData();
            break;
        case SSH_MSG_CHANNEL_REQUEST:
            TakeRequest(reader);
            break;
        case SSH_MSG_CHANNEL_SUCCESS:
        case SSH_MSG_CHANNEL_FAILURE:
            TakeReply(messageNumber == SSH_MSG_CHANNEL_SUCCESS);
            break;
        case SSH_MSG_CHANNEL_OPEN_FAILURE:  // far too late, but the server does not know this channel
        case SSH_MSG_CHANNEL_CLOSE:
            CloseChannel();
            break;
        default:
            break;
    }
}

void TSsh2Channel::TakeOpenReply(std::uint8_t messageNumber, TSSHDataReader reader) {
    std::unique_lock lock(receiver_.Lock);
    if (!failure_.empty()) return;  // the first one counts
    if (messageNumber == SSH_MSG_CHANNEL_OPEN_CONFIRMATION) {
        remoteId_ = reader.ReadUInt32();
        remoteWindow_ = reader.ReadUInt32();
        remoteMaxPacket_ = reader.ReadUInt32();
        open_ = remoteMaxPacket_ > 0 && !closed_;
        if (remoteMaxPacket_ == 0) failure_ = "Opening channel failed - the server takes no data";
    } else if (messageNumber == SSH_MSG_CHANNEL_OPEN_FAILURE) {
        const std::uint32_t reason = reader.ReadUInt32();
        failure_ = reader.ReadText();
        if (failure_.empty()) {
            failure_ = reason == 1   ? "Opening channel is administratively prohibited"
                       : reason == 2 ? "Opening channel failed - connection failed"
                       : reason == 3 ? "Opening channel failed - unknown channel type"
                                     : fmt::sprintf("Opening channel failed with error code %d", reason);
        }
    } else {
        failure_ = fmt::sprintf("Opening channel failed; packet type = %d", messageNumber);
    }
    if (!open_) closed_ = ended_ = true;
    receiver_.Notify();
    const bool isUnwanted = messageNumber == SSH_MSG_CHANNEL_OPEN_CONFIRMATION && !open_;
    lock.unlock();
    if (isUnwanted) transport_->Send(TSSHDataStream(SSH_MSG_CHANNEL_CLOSE).WriteUInt32(remoteId_).Data());
}

void TSsh2Channel::TakeData(std::span<const std::byte> data, bool isWanted) {
    std::uint32_t grant;
    {
        const std::lock_guard lock(receiver_.Lock);
        localWindow_ -= static_cast<std::int64_t>(data.size());
        // Some servers overstep the window a little; one that ignores it would fill the memory.
        if (localWindow_ < -std::int64_t{windowSize_}) throw EQsError(seInvalidMessageLength);
        if (isWanted && !ended_) received_.Write(data);
        grant = TakeGrant();
    }
    receiver_.Notify();
    SendGrant(grant);
    if (isWanted) TellData();
}

void TSsh2Channel::TakeRequest(TSSHDataReader reader) {
    const std::string name = LowerAscii(reader.ReadText());
    const bool wantReply = reader.ReadBoolean();
    if (name == "exit-status" || name == "exit-signal") {
        const std::lock_guard lock(receiver_.Lock);
        exitStatus_ = name == "exit-status" ? reader.ReadUInt32() : cutOff;
        receiver_.Notify();
    }
    if (!wantReply) return;
    const auto answer = name.starts_with("keepalive@") ? SSH_MSG_CHANNEL_SUCCESS : SSH_MSG_CHANNEL_FAILURE;
    SendUnlessClosed(TSSHDataStream(answer).WriteUInt32(remoteId_));
}

void TSsh2Channel::TakeReply(bool succeeded) {
    {
        const std::lock_guard lock(receiver_.Lock);
        if (asked_.empty()) return;
        const Reply needed = asked_.front();
        asked_.pop_front();
        if (succeeded || needed != Reply::Success) return;
        if (!ended_) failure_ = "The server has refused the request";
    }
    CloseChannel();
}

void TSsh2Channel::EndData() {
    {
        const std::lock_guard lock(receiver_.Lock);
        ended_ = true;
        receiver_.Notify();
    }
    TellData();
}

void TSsh2Channel::ConnectionLost(const std::string& reason) {
    {
        const std::lock_guard lock(receiver_.Lock);
        if (!ended_) failure_ = reason;
        lost_ = !ended_ || (!closed_ && !exitStatus_);  // the status may come before the last data
        closed_ = true;
    }
    EndData();
    TellClosed();
}
