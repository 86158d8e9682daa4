/*
 * Carries the messages of SSH over one byte stream, after both sides have introduced themselves by
 * a line of text. Senders encode into wire_ under sendLock_, so packets leave in the order in
 * which they were numbered and protected. What the stream does not take at once is left to
 * WriteRest on a thread of its own. The receiving side fills received_ and takes whole packets out
 * of it. StartKeyExchange makes Send keep its messages until SendNewKeys has switched the
 * protection and encodes them.
 */
#include "ssh/SshTransport.h"

#include <fmt/printf.h>

#include <cerrno>

#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "net/Socket.h"
#include "runtime/Text.h"
#include "ssh/SshMessages.h"

void RaiseDisconnected(TSSHDataReader message) {
    message.ReadUInt32();  // a number for the reason
    const auto code = TQsErrorCode::seConnectionClosedWithMessage;
    throw EQsError(code, fmt::sprintf(QsErrorMessage(code), std::string(message.ReadText())));
}

SshTransport::SshTransport(std::unique_ptr<TVkVio> vio, int msgIgnoreRate)
    : vio_(std::move(vio)), msgIgnoreRate_(msgIgnoreRate) {}

SshTransport::~SshTransport() { Close(); }

void SshTransport::Close() {
    closed_ = true;
    vio_->Shutdown();
    // WriteRest tests closed_ and begins to wait under this lock, so the wake-up cannot fall
    // between the two and be lost. Whoever calls Close must not hold the lock already.
    const std::lock_guard lock(sendLock_);
    hasRest_.notify_one();
}

bool SshTransport::ReadMore(const Deadline& deadline) {
    constexpr std::size_t usualRoom = 64 * 1024;
    constexpr int second = 1000;
    const int left = deadline.Left();
    // The stream counts in seconds.
    if (left >= 0 && left < second && !vio_->WaitForData(left)) return false;
    // Rounded up to whole seconds: 1500 ms become 2. A time below one second has been waited for
    // above, to the millisecond.
    vio_->SetReceiveTimeout(left < 0 ? 0 : std::max(1, (left + second - 1) / second));
    // Missing lets one read bring the rest of a large packet. Making room may move the data, which
    // ends the life of a message returned before.
    const auto count = vio_->ReadNoWait(received_.Room(std::max(usualRoom, incoming_.Missing())));
    if (count == 0) {
        // The time-out is asked for first, since it alone is no failure; without an error either,
        // the stream has ended.
        if (vio_->IsTimeout()) return false;
        if (vio_->LastErrorCode() != 0) throw SocketException(vio_->LastError(), vio_->LastErrorCode());
        throw EQsError(TQsErrorCode::seSocketClosed);
    }
    received_.Received(count);
    return true;
}

void SshTransport::MustReadMore() {
    // A server that never falls silent does not get more time.
    if (deadline_.Left() == 0 || !ReadMore(deadline_)) RaiseSocketError("Error on data reading from the connection", EAGAIN);
}

std::span<const std::byte> SshTransport::Receive() {
    for (;;) {
        const auto message = NextMessage();
        if (!message) {
            MustReadMore();
            continue;
        }
        TSSHDataReader reader(*message);
        switch (reader.ReadByte()) {
            case SSH_MSG_IGNORE:
            case SSH_MSG_DEBUG:
            case SSH_MSG_UNIMPLEMENTED:
                if (isStrict_ && awaitsNewKeys_) return *message;  // the exchange refuses it
                break;
            case SSH_MSG_DISCONNECT:
                // This does not return, so nothing falls through to the default.
                RaiseDisconnected(reader);
            default:
                return *message;
        }
    }
}

// Sending.

void SshTransport::Encode(std::span<const std::byte> head, std::span<const std::byte> body) {
    // Packets from before may still be in wire_, so only its growth counts: from 100 bytes to 148
    // adds 48.
    const std::size_t before = wire_.Size();
    outgoing_.Encode(head, body, DefaultRandom(), wire_);
    // None is added while keys are exchanged, nor before the first keys are in use. The remainder
    // below is 0 to 100, so a rate of 100 always hits; a rate of 0 must be ruled out here, because
    // the remainder 0 would hit it.
    if (msgIgnoreRate_ > 0 && encrypted_ && !exchanging_) {
        std::byte dice[1];
        DefaultRandom().Random(dice);
        if (std::to_integer<int>(dice[0]) % 101 <= msgIgnoreRate_) {
            TSSHDataStream ignore(SSH_MSG_IGNORE);
            ignore.WriteUInt32(static_cast<std::uint32_t>(body.size())).WriteBytes(body);
            outgoing_.Encode(ignore.Data(), {}, DefaultRandom(), wire_);
        }
    }
    bytesSent_ += wire_.Size() - before;
}

// Called with sendLock_ held. While the writer is busy the new bytes just stay in wire_, for
// writing them here would let them overtake those it has taken.
void SshTransport::Write() {
    if (writing_) return;
    const std::size_t count = vio_->WriteBesideReader(wire_.Data(), false);
    // If 600 of 1000 bytes were taken, the other 400 move to the front and go out before anything
    // encoded later.
    const auto rest = wire_.Data().subspan(count);
    std::ranges::copy(rest, wire_.Data().begin());
    wire_.Truncate(rest.size());
    bytesWritten_ += count;
    if (wire_.IsEmpty()) return;
    if (!writer_) writer_ = StartIfPossible([this](std::stop_token) { WriteRest(); });
    if (!writer_) {  // then everybody waits
        if (!WriteAll(wire_.Data())) {
            // Close would lock sendLock_, which this thread holds, so its work is done here
            // without it.
            closed_ = true;
            vio_->Shutdown();
        }
        wire_.Clear();
        return;
    }
    writing_ = true;
    hasRest_.notify_one();
}

void SshTransport::WriteRest() {
    ByteBuffer taken;
    std::unique_lock lock(sendLock_);
    while (!closed_) {
        if (wire_.IsEmpty()) {
            writing_ = false;
            hasRest_.wait(lock);
            continue;
        }
        // The writer takes the whole buffer and leaves an empty one, so others can go on encoding
        // while it waits for the peer. writing_ stays true meanwhile, and the next round finds
        // what they have added.
        std::swap(taken, wire_);
        backlog_ = 0;
        lock.unlock();
        if (!WriteAll(taken.Data())) Close();
        taken.Clear();
        {
            // Those who wait test their condition under Receiver.Lock; taking it here keeps the
            // notice from slipping in between their test and their wait. sendLock_ is free at this
            // point, so the two are not held together.
            const std::lock_guard waiting(Receiver.Lock);
            Receiver.Notify();
        }
        lock.lock();
    }
}

// Counts each piece as it goes, so IsWritten can become true before the whole is out. An exception
// becomes false, as none may leave the writer's thread.
bool SshTransport::WriteAll(std::span<const std::byte> rest) {
    try {
        while (!rest.empty()) {
            const std::size_t count = vio_->WriteBesideReader(rest, true);
            if (count == 0) return false;  // the other side has got half a packet: nothing can follow
            bytesWritten_ += count;
            rest = rest.subspan(count);
        }
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void SshTransport::Send(std::span<const std::byte> message) {
    const std::lock_guard lock(sendLock_);
    if (closed_) return;
    if (exchanging_) {
        held_.emplace_back(message.begin(), message.end());
    } else {
        Encode(message);
        Write();
    }
    constexpr std::size_t packetSize = 64;  // without a message in it
    // A message of 36 bytes counts as 100, so IsStuck turns true with the 10486th that waits. The
    // fixed part makes even tiny messages add up.
    if (exchanging_ || writing_) backlog_ += packetSize + message.size();
}

void SshTransport::SendAtOnce(std::span<const std::byte> message) {
    const std::lock_guard lock(sendLock_);
    if (closed_) return;
    Encode(message);
    Write();
}

std::optional<std::uint64_t> SshTransport::SendData(std::span<const std::byte> head, std::span<const std::byte> data) {
    std::uint64_t end;
    {
        const std::lock_guard lock(sendLock_);
        if (closed_ || exchanging_) return std::nullopt;
        Encode(head, data);
        Write();
        // Read under the lock, so that it is the end of this message and not of another thread's.
        end = bytesSent_;
    }
    // sendLock_ is released by now, so the function may call StartKeyExchange. The limit is tested
    // again under renewLock_, since it may have been changed meanwhile. The function must not call
    // SetRekeyLimit, which would lock renewLock_ a second time.
    if (end >= renewAt_) {
        const std::lock_guard lock(renewLock_);
        if (renewKeys_ && end >= renewAt_) renewKeys_();
    }
    return end;
}

void SshTransport::SetRekeyLimit(std::uint64_t end, std::function<void()> renew) {
    const std::lock_guard lock(renewLock_);
    renewKeys_ = std::move(renew);
    renewAt_ = end;
}

void SshTransport::StartKeyExchange(std::span<const std::byte> kexInit) {
    const std::lock_guard lock(sendLock_);
    if (closed_) return;
    // Set before encoding, so that no IGNORE follows the KEXINIT.
    exchanging_ = awaitsNewKeys_ = true;
    Encode(kexInit);
    Write();
}

void SshTransport::SendNewKeys(std::unique_ptr<PacketProtection> outgoing) {
    const std::lock_guard lock(sendLock_);
    if (closed_) return;
    constexpr std::byte newKeys[]{std::byte{SSH_MSG_NEWKEYS}};
    // NEWKEYS itself still goes out under the old protection, and exchanging_ is still true, so no
    // IGNORE can get between it and the switch. The kept messages follow under the new keys, in
    // the order they were sent.
    Encode(newKeys);
    outgoing_.SetProtection(std::move(outgoing), isStrict_);
    exchanging_ = false;
    encrypted_ = true;
    for (const Bytes& message : std::exchange(held_, {})) Encode(message);
    Write();
    // If the writer is busy, it resets this when it takes wire_.
    if (!writing_) backlog_ = 0;
}

void SshTransport::BeStrict() {
    // The count includes the message being handled, so 1 means that nothing came before it; an
    // IGNORE ahead of it would make 2.
    if (incoming_.Count() != 1) throw EQsError(TQsErrorCode::seUnexpectedPacketType);
    isStrict_ = true;
}

// Identification.

namespace {

// Whether this line is the one; the others are greetings. Raises when it names a protocol other than ours.
bool IsServerVersion(std::string_view line) {
    constexpr std::size_t prefix = 4;
    if (line.size() < 7 || !StartsWithNoCase(line, "ssh-")) return false;
    const auto end = line.find('-', prefix);
    const auto point = line.find('.', prefix);
    // Without a point the position is npos, which is greater than any end, so this covers it too.
    // "SSH-2.0-x" has its point at 5 and its end at 7; "SSH-1.99-x" passes below by its version,
    // "SSH-1.5-x" does not.
    if (end == line.npos || point > end)
        throw EQsError(TQsErrorCode::seInvalidServerVersion,
                       fmt::sprintf(QsErrorMessage(TQsErrorCode::seInvalidServerVersion), std::string(line)));
    const auto major = line.substr(prefix, point - prefix);
    const auto version = line.substr(prefix, end - prefix);
    if (major != "2" && version != "1.99")
        throw EQsError(TQsErrorCode::seNotCompatibleServerVersion,
                       fmt::sprintf(QsErrorMessage(TQsErrorCode::seNotCompatibleServerVersion), 2));
    return true;
}

}  // namespace

std::string SshTransport::ExchangeIdentification(const std::string& ownLine) {
    constexpr int maxLines = 1024;
    constexpr std::size_t maxLength = 8192;

    const std::string sent = ownLine + "\r\n";
    if (vio_->Write(AsBytes(sent)) != sent.size()) throw SocketException(vio_->LastError(), vio_->LastErrorCode());

    for (int lines = 0; lines < maxLines; ++lines) {
        std::size_t end;
        while ((end = AsText(received_.Data()).find('\n')) == std::string_view::npos) {
            if (received_.Data().size() > maxLength) break;
            MustReadMore();
        }
        // Also true for npos, with which the inner loop is left when a line grows too long.
        if (end > maxLength) break;
        std::string line(AsText(received_.Data()).substr(0, end));
        // Only the line is taken; packets that came along with it stay for NextMessage.
        received_.Consume(end + 1);
        if (line.ends_with('\r')) line.pop_back();
        if (IsServerVersion(line)) return line;
    }
    throw EQsError(TQsErrorCode::seInvalidServerVersion,
                   fmt::sprintf(QsErrorMessage(TQsErrorCode::seInvalidServerVersion), "too many lines"));
}
