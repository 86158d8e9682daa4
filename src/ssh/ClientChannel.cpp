#include "ssh/ClientChannel.h"

#include "crypto/QsError.h"

TQsSSHCustomChannel::~TQsSSHCustomChannel() {
    Disconnect();
    if (!channel_) return;
    channel_->SetOnDataReceived(nullptr);  // another thread may be telling of something
    channel_->SetOnClose(nullptr);
}

void TQsSSHCustomChannel::Connect() {
    if (GetConnected()) return;
    Disconnect();
    if (OnConnect) OnConnect();
    const auto connection = client_.Connection();
    channel_ = Open(*connection);
    channel_->SetTimeout(timeout_);
    channel_->WaitForOpen(Deadline(timeout_));
    channel_->SetOnClose(OnDisconnect);
    if (OnAsyncReceive) Announce();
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
    const auto channel = channel_;  // OnDisconnect may destroy this object
    channel->SetOnDataReceived(nullptr);
    channel->CloseChannel();
}

// Data that arrive while the handler runs are told once more. The handler may destroy this object.
void TQsSSHCustomChannel::Announce() {
    const auto announce = [receive = OnAsyncReceive, tell = OnAsyncError] {
        try {
            receive();
        } catch (const std::exception& error) {
            if (tell) tell(error);
        }
    };
    if (EventsCallMode != TQsEventCallMode::ecAsynchronous) return channel_->SetOnDataReceived(announce);
    const std::lock_guard lock(announcerLock_);
    announcer_ = std::make_unique<WorkerThread>([announce, channel = channel_](std::stop_token stop) {
        std::uint64_t seen = 0;
        for (bool hasEnded = false; !hasEnded;) {
            channel->WaitForNews(seen);
            hasEnded = channel->WaitForData(SIZE_MAX, 0);
            if (stop.stop_requested()) return;
            announce();
        }
    });
}

void TQsSSHCustomChannel::SetTimeout(int seconds) {
    timeout_ = ToMilliseconds(seconds);
    if (channel_) channel_->SetTimeout(timeout_);
}

bool TQsSSHCustomChannel::WaitForData(std::size_t count, int milliseconds) {
    return channel_ && channel_->WaitForData(count, milliseconds);
}

std::size_t TQsSSHCustomChannel::Read(std::span<std::byte> to) {
    if (to.empty()) return 0;
    WaitForData(to.size(), timeout_);
    return channel_ ? channel_->ReadData(to) : 0;
}

std::size_t TQsSSHCustomChannel::ReadNoWait(std::span<std::byte> to) {
    if (to.empty()) return 0;
    WaitForData(1, timeout_);
    return channel_ ? channel_->ReadData(to) : 0;
}

std::size_t TQsSSHCustomChannel::ReadAvailable(std::span<std::byte> to) {
    if (to.empty()) return 0;
    WaitForData(1, -1);
    return channel_ ? channel_->ReadData(to) : 0;
}

std::size_t TQsSSHCustomChannel::ReadToStream(std::ostream& to) {
    WaitForData(1, timeout_);
    const std::string text = ReadString();
    to.write(text.data(), static_cast<std::streamsize>(text.size()));
    return text.size();
}

std::size_t TQsSSHCustomChannel::Skip(std::size_t count) {
    if (count == 0) return 0;
    WaitForData(1, timeout_);
    Bytes unwanted(std::min(count, InDataLength()));
    return channel_ ? channel_->ReadData(unwanted) : 0;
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

void TQsSSHCustomChannel::SendEOF() {
    if (channel_) channel_->SendEOF();
}

std::iostream& TQsSSHChannel::GetStream() {
    if (!stream_) stream_ = std::make_unique<TQsSSHStream>(*this);
    return *stream_;
}

std::streamsize TQsSSHStream::xsgetn(char* to, std::streamsize size) {
    const std::span wanted(to, static_cast<std::size_t>(size));
    const std::size_t kept = gptr() != egptr() && size > 0 ? 1 : 0;
    if (kept > 0) wanted[0] = std::char_traits<char>::to_char_type(sbumpc());
    return static_cast<std::streamsize>(kept + channel_.Read(std::as_writable_bytes(wanted.subspan(kept))));
}

TQsSSHStream::int_type TQsSSHStream::underflow() {
    if (channel_.ReadNoWait(std::as_writable_bytes(std::span(&next_, 1))) == 0) return traits_type::eof();
    setg(&next_, &next_, &next_ + 1);
    return traits_type::to_int_type(next_);
}

std::streamsize TQsSSHStream::xsputn(const char* from, std::streamsize size) {
    return static_cast<std::streamsize>(channel_.Write(std::as_bytes(std::span(from, static_cast<std::size_t>(size)))));
}

TQsSSHStream::int_type TQsSSHStream::overflow(int_type c) {
    const char single = traits_type::to_char_type(c);
    return xsputn(&single, 1) == 1 ? c : traits_type::eof();
}

std::shared_ptr<TSsh2Channel> TQsSSHChannel::Open(TSsh2Connection& connection) {
    return connection.OpenDirectTcpipChannel(destHost_, destPort_, "localhost", 4000);
}
