#include "ssh/ClientChannel.h"

#include "crypto/QsError.h"

void TQsSSHCustomChannel::End() {
    isGoing_ = true;
    Disconnect();
    if (const auto channel = Channel()) channel->WaitForCloseHandler();  // else it would not be called any more
    calls_.End();
    Disconnect();  // what a handler was just connecting
}

void TQsSSHCustomChannel::Connect() {
    if (!GetConnected()) Begin([this](TSsh2Channel& channel) { Prepare(channel); }, false);
}

std::shared_ptr<TSsh2Channel> TQsSSHCustomChannel::Begin(FunctionRef<void(TSsh2Channel&)> prepare, bool replaces) {
    Disconnect();
    if (isGoing_) throw EQsError(TQsErrorCode::seConnectionClosed);
    // Meanwhile a handler may connect, such as OnDisconnect.
    const auto last = Last();
    if (!replaces && GetConnected()) return last;
    OnConnect();
    const auto connection = client_.Connection();
    const auto channel = Open(*connection);
    std::shared_ptr<TSsh2Channel> replaced;
    {
        const std::lock_guard lock(lock_);
        if (!replaces && channel_ != last) return channel_;
        replaced = std::exchange(channel_, channel);
    }
    if (replaced) {
        replaced->SetOnClose(nullptr);
        replaced->CloseChannel();
    }
    if (isGoing_) throw EQsError(TQsErrorCode::seConnectionClosed);  // End may have missed it
    channel->SetTimeout(timeout_);
    channel->WaitForOpen(Deadline(timeout_));
    channel->SetOnClose([this, calls = calls_] { calls.Run([this] { OnDisconnect(); }); });
    if (EventsCallMode == TQsEventCallMode::ecAsynchronous && OnAsyncReceive) {
        StartAnnouncer(channel);
    } else {
        channel->SetOnDataReceived([this, from = channel.get(), mode = EventsCallMode, calls = calls_] {
            calls.Run([=, this] {
                const auto present = Last();
                if (present.get() != from) return;
                if (mode != TQsEventCallMode::ecAsynchronous) return TellOfData();
                if (OnAsyncReceive) StartAnnouncer(present);
            });
        });
    }
    prepare(*channel);
    return channel;
}

std::shared_ptr<TSsh2Channel> TQsSSHCustomChannel::Last() const {
    const std::lock_guard lock(lock_);
    return channel_;
}

std::shared_ptr<TSsh2Channel> TQsSSHCustomChannel::Channel() const {
    auto last = Last();
    return last && !last->IsInherited() ? last : nullptr;
}

void TQsSSHCustomChannel::Disconnect() {
    const auto channel = Last();  // OnDisconnect may destroy this object
    if (!channel) return;
    if (channel->IsInherited()) {
        new std::shared_ptr(std::move(channel_));  // never destroyed here
        calls_ = {};
        return;
    }
    channel->SetOnDataReceived(nullptr);
    const bool waits = !calls_.IsWithin();  // two handlers could wait for each other
    std::list<WorkerThread> ended;          // waited for once the channel is closed
    {
        const std::lock_guard lock(lock_);
        for (auto& announcer : announcers_) announcer.RequestStop();
        if (waits) ended.swap(announcers_);
    }
    channel->CloseChannel();
    if (waits) channel->WaitForDataHandler();
}

void TQsSSHCustomChannel::TellOfData() const {
    const EventHandler receive = OnAsyncReceive;  // which may destroy this object
    const EventHandler tell = OnAsyncError;
    try {
        receive();
    } catch (const std::exception& error) {
        tell(error);
    }
}

// From now on a thread waits for data by itself, which is quicker than to be told of them. What arrives while the handler runs is
// told once more.
void TQsSSHCustomChannel::StartAnnouncer(std::shared_ptr<TSsh2Channel> channel) {
    channel->SetOnDataReceived(nullptr);
    const std::lock_guard lock(lock_);
    announcers_.remove_if([](const WorkerThread& known) { return known.IsFinished(); });
    announcers_.emplace_back([this, channel, calls = calls_](std::stop_token stop) {
        std::uint64_t seen = 0;
        for (bool hasEnded = false; !hasEnded;) {
            channel->WaitForNews(seen);
            hasEnded = channel->WaitForData(SIZE_MAX, 0);
            if (stop.stop_requested()) return;
            calls.Run([&] {
                if (Last() == channel) TellOfData();
            });
        }
    });
}

void TQsSSHCustomChannel::SetTimeout(int seconds) {
    timeout_ = ToMilliseconds(seconds);
    if (const auto channel = Channel()) channel->SetTimeout(timeout_);
}

bool TQsSSHCustomChannel::WaitForData(std::size_t count, int milliseconds) {
    const auto channel = Channel();
    return channel && channel->WaitForData(count, milliseconds);
}

std::size_t TQsSSHCustomChannel::InDataLength() const {
    const auto channel = Channel();
    return channel ? channel->GetDataLength() : 0;
}

std::size_t TQsSSHCustomChannel::Read(std::span<std::byte> to, std::size_t least, int milliseconds) {
    const auto channel = Channel();
    if (!channel || to.empty()) return 0;
    channel->WaitForData(least, milliseconds);
    return channel->ReadData(to);
}

std::size_t TQsSSHCustomChannel::ReadToStream(std::ostream& to) {
    WaitForData(1, timeout_);
    const std::string text = ReadString();
    WriteToStream(to, text);
    return text.size();
}

std::size_t TQsSSHCustomChannel::Skip(std::size_t count) {
    if (count == 0) return 0;
    WaitForData(1, timeout_);
    Bytes unwanted(std::min(count, InDataLength()));
    return Read(unwanted, 0, 0);
}

std::string TQsSSHCustomChannel::ReadString() {
    const auto channel = Channel();
    return channel ? ReadString(*channel) : "";
}

std::string TQsSSHCustomChannel::ReadString(TSsh2Channel& from) {
    std::string text(from.GetDataLength(), '\0');
    text.resize(from.ReadData(std::as_writable_bytes(std::span(text))));
    return text;
}

std::size_t TQsSSHCustomChannel::Write(std::span<const std::byte> from) {
    const auto channel = Channel();
    return channel ? channel->SendData(from) : 0;
}

void TQsSSHCustomChannel::WriteString(std::string_view text) {
    if (Write(AsBytes(text)) != text.size()) throw EQsError(TQsErrorCode::seCannotSendData);
}

void TQsSSHCustomChannel::SendEOF() {
    if (const auto channel = Channel()) channel->SendEOF();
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
