#include "ssh/ClientChannel.h"

#include "crypto/QsError.h"

TQsSSHCustomChannel::~TQsSSHCustomChannel() { Disconnect(); }

void TQsSSHCustomChannel::Connect() {
    if (GetConnected()) return;
    Disconnect();
    const auto connection = client_.Connection();
    channel_ = Open(*connection);
    channel_->SetTimeout(timeout_);
    channel_->WaitForOpen(Deadline(timeout_));
    if (OnAsyncReceive) {
        const std::lock_guard lock(announcerLock_);
        announcer_ = std::make_unique<WorkerThread>(Announcer());
    }
    Prepare(*channel_);
}

void TQsSSHCustomChannel::Disconnect() {
    if (!channel_) return;
    std::unique_ptr<WorkerThread> announcer;
    {
        const std::lock_guard lock(announcerLock_);
        if (announcer_) announcer_->RequestStop();
        // The handler itself may disconnect. Then the next Disconnect, or the destructor, waits for it.
        if (announcer_ && !announcer_->IsCurrent()) announcer = std::move(announcer_);
    }
    channel_->CloseChannel();
}

// Data that arrive while the handler runs are told once more. The handler may destroy this object.
std::function<void(std::stop_token)> TQsSSHCustomChannel::Announcer() const {
    return [channel = channel_, receive = OnAsyncReceive, tell = OnAsyncError](std::stop_token stop) {
        std::uint64_t seen = 0;
        for (bool hasEnded = false; !hasEnded;) {
            channel->WaitForNews(seen);
            hasEnded = channel->WaitForData(SIZE_MAX, 0);
            if (stop.stop_requested()) return;
            try {
                receive();
            } catch (const std::exception& error) {
                if (tell) tell(error);
            }
        }
    };
}

void TQsSSHCustomChannel::SetTimeout(int seconds) {
    timeout_ = ToMilliseconds(seconds);
    if (channel_) channel_->SetTimeout(timeout_);
}

bool TQsSSHCustomChannel::WaitForData(std::size_t count, int milliseconds) {
    return channel_ && channel_->WaitForData(count, milliseconds);
}

std::size_t TQsSSHCustomChannel::Read(std::span<std::byte> to) {
    WaitForData(to.size(), timeout_);
    return channel_ ? channel_->ReadData(to) : 0;
}

std::size_t TQsSSHCustomChannel::ReadNoWait(std::span<std::byte> to) {
    WaitForData(1, timeout_);
    return channel_ ? channel_->ReadData(to) : 0;
}

std::string TQsSSHCustomChannel::ReadString() {
    std::string text(InDataLength(), '\0');
    if (channel_) text.resize(channel_->ReadData(std::as_writable_bytes(std::span(text))));
    return text;
}

std::size_t TQsSSHCustomChannel::Write(std::span<const std::byte> from) { return channel_ ? channel_->SendData(from) : 0; }

void TQsSSHCustomChannel::WriteString(std::string_view text) {
    if (Write(AsBytes(text)) != text.size()) throw EQsError(TQsErrorCode::seCannotSendData);
}

std::shared_ptr<TSsh2Channel> TQsSSHChannel::Open(TSsh2Connection& connection) {
    return connection.OpenDirectTcpipChannel(destHost_, destPort_, "localhost", 4000);
}
