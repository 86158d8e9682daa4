/*
 * Makes an SSH channel usable like a socket that can be connected again, while its handlers may
 * disconnect or destroy the object. Begin opens a channel and puts it into channel_ under lock_;
 * the other methods work on their own shared_ptr, so a channel lives on while another thread
 * replaces it. News of data reaches TellOfData either directly or through the queue events_, and
 * every handler of a channel runs by way of calls_. A derived class must call End before its own
 * members go. TQsSSHStream builds a standard stream on the same reads and writes.
 */
#include "ssh/ClientChannel.h"

#include "crypto/QsError.h"

void TQsSSHCustomChannel::End() {
    // Set before the channel is looked up, whereas Begin stores its channel before it tests the
    // flag. So at least one of the two notices the other, and no channel is left open.
    isGoing_ = true;
    Disconnect();
    if (const auto channel = Channel()) channel->WaitForCloseHandler();  // else it would not be called any more
    calls_.End();
    events_->Remove(Telling());
    Disconnect();  // what a handler was just connecting
}

void TQsSSHCustomChannel::Connect() {
    if (!GetConnected()) Begin([this](TSsh2Channel& channel) { Prepare(channel); }, false);
}

std::shared_ptr<TSsh2Channel> TQsSSHCustomChannel::Begin(FunctionRef<void(TSsh2Channel&)> prepare, bool replaces) {
    const auto previous = Last();
    if (replaces || !GetConnected()) Disconnect(previous);  // and not what another thread has just begun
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
        // Another thread has stored its channel since `last` was read. That one counts, and the
        // one opened here is given up.
        if (!replaces && channel_ != last) return channel_;
        replaced = std::exchange(channel_, channel);
    }
    if (replaced) {
        // Without its handlers the old channel can close without OnDisconnect being called for an
        // object that already has a new one.
        replaced->SetOnClose(nullptr);
        replaced->SetOnDataReceived(nullptr);
        replaced->CloseChannel();
    }
    if (isGoing_) throw EQsError(TQsErrorCode::seConnectionClosed);  // End may have missed it
    channel->SetTimeout(timeout_);
    channel->WaitForOpen(Deadline(timeout_));
    // Both functions hold a copy of calls_, so they can ask it without touching this object.
    // `this` is used only inside Run.
    channel->SetOnClose([this, calls = calls_] { calls.Run([this] { OnDisconnect(); }); });
    channel->SetOnDataReceived([this, mode = EventsCallMode, calls = calls_] {
        calls.Run([=, this] {
            if (mode != TQsEventCallMode::ecAsynchronous) return TellOfData();
            if (OnAsyncReceive) events_->Enqueue(Telling());
        });
    });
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

void TQsSSHCustomChannel::Disconnect(std::shared_ptr<TSsh2Channel> channel) {
    if (!channel) return;
    if (channel->IsInherited()) {
        // In a forked child only the thread that called fork lives on, so no handler of the
        // parent's could ever finish here. The helpers are therefore replaced, not waited for.
        new std::shared_ptr(std::move(channel_));  // never destroyed here
        calls_ = {};
        events_ = std::make_shared<TQsAsyncEventProcessor>();
        return;
    }
    channel->SetOnDataReceived(nullptr);
    const auto events = events_;  // OnDisconnect may destroy this object
    const Method telling = Telling();
    // Has to be asked before CloseChannel. From there on only local variables are used, as the
    // object may be gone.
    const bool waits = !calls_.IsWithin();  // two handlers could wait for each other
    channel->CloseChannel();
    if (!waits) return;
    // The data handler may still put a call into the queue, so it must have ended before the queue
    // is cleared.
    channel->WaitForDataHandler();
    events->Remove(telling);
}

void TQsSSHCustomChannel::TellOfData() {
    calls_.Run([this] {
        const EventHandler receive = OnAsyncReceive;  // which may destroy this object
        const EventHandler tell = OnAsyncError;
        try {
            receive();
        } catch (const std::exception& error) {
            tell(error);
        }
    });
}

void TQsSSHCustomChannel::SetTimeout(int seconds) {
    // Kept for channels opened later, too; the present one takes it over at once.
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
    // The result does not matter, since whatever has come is handed over. With least = 1, room for
    // 100 bytes and 30 there, 30 are returned without waiting for more.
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
    // The buffer is no larger than what has arrived: Skip(1000) with 300 bytes there takes 300 and
    // returns that number.
    Bytes unwanted(std::min(count, InDataLength()));
    return Read(unwanted, 0, 0);
}

std::string TQsSSHCustomChannel::ReadString() {
    const auto channel = Channel();
    return channel ? ReadString(*channel) : "";
}

std::string TQsSSHCustomChannel::ReadString(TSsh2Channel& from) {
    std::string text(from.GetDataLength(), '\0');
    // Cuts the text to what ReadData really delivered.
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
    // Made at the first call and then kept. It goes through this object, not through one
    // TSsh2Channel, so it also works after a new Connect.
    if (!stream_) stream_ = std::make_unique<TQsSSHStream>(*this);
    return *stream_;
}

std::streamsize TQsSSHStream::xsgetn(char* to, std::streamsize size) {
    const std::span wanted(to, static_cast<std::size_t>(size));
    // A character that underflow has fetched has left the channel already and must come out first.
    // After a peek at "abc", reading 3 takes the a from next_ and asks the channel for 2.
    const std::size_t kept = gptr() != egptr() && size > 0 ? 1 : 0;
    if (kept > 0) wanted[0] = std::char_traits<char>::to_char_type(sbumpc());
    return static_cast<std::streamsize>(kept + channel_.Read(std::as_writable_bytes(wanted.subspan(kept))));
}

TQsSSHStream::int_type TQsSSHStream::underflow() {
    // Zero bytes mean that the channel has ended or the time is over; the stream takes both for
    // the end of the file.
    if (channel_.ReadNoWait(std::as_writable_bytes(std::span(&next_, 1))) == 0) return traits_type::eof();
    setg(&next_, &next_, &next_ + 1);
    // The conversion keeps a byte of 0xFF apart from eof.
    return traits_type::to_int_type(next_);
}

std::streamsize TQsSSHStream::xsputn(const char* from, std::streamsize size) {
    return static_cast<std::streamsize>(channel_.Write(std::as_bytes(std::span(from, static_cast<std::size_t>(size)))));
}

// The stream has no put area, so each single character comes here and is sent at once; nothing
// waits for a flush.
TQsSSHStream::int_type TQsSSHStream::overflow(int_type c) {
    const char single = traits_type::to_char_type(c);
    return xsputn(&single, 1) == 1 ? c : traits_type::eof();
}

// Called by Begin for each new connection, always with the same destination.
std::shared_ptr<TSsh2Channel> TQsSSHChannel::Open(TSsh2Connection& connection) {
    return connection.OpenDirectTcpipChannel(destHost_, destPort_, "localhost", 4000);
}
