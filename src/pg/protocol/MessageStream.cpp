/*
 * Packs messages for the server and cuts its bytes into messages. Outgoing ones gather in out_
 * until Flush or FlushWhile sends them. Incoming bytes lie in buffer_ between position_ and end_,
 * and a message that does not fit there is gathered in long_. A ServerMessage only points into
 * these buffers, so it is valid until the next read. A lost connection is raised as a fatal
 * EPgError, whether it shows while reading or writing.
 */
#include "pg/protocol/MessageStream.h"

#include <algorithm>
#include <cstring>

#include "pg/protocol/EncodingNames.h"
#include "pg/values/PgError.h"
#include "runtime/OnExit.h"

namespace {

constexpr std::size_t KeptCapacity = 1 << 20;    // larger buffers are not kept for the next message
constexpr std::uint32_t MaxLength = 0x40000010;  // the server's own limit is 1 GB of content

}  // namespace

void ServerParameters::Set(std::string_view name, std::string_view value) {
    values_.insert_or_assign(std::string(name), value);
    if (!EqualsNoCase(name, "client_encoding")) return;
    const auto* encoding = FindClientEncoding(value);
    // An encoding that the driver does not have replaces the last one, too, so that text is not
    // decoded with one that no longer applies.
    encoding_ = encoding ? encoding : &Encoding::GetUnknown();
}

std::string_view ServerParameters::Get(std::string_view name) const {
    const auto found = values_.find(name);
    return found == values_.end() ? std::string_view() : found->second;
}

// What was received from or meant for the old stream must not reach the new one.
void TPgSQLNet::SetVio(std::unique_ptr<TVkVio> vio) {
    vio_ = std::move(vio);
    position_ = end_ = 0;
    out_.Clear();
}

TPgSQLNet::OpenMessage::OpenMessage(ByteBuffer& out, char code) : out_(out) {
    if (code != 0) out.AppendBE<char>(code);
    // The length counts its own four bytes but not the code, so the start is taken after the code.
    start_ = out.Size();
    out.Extend(4);
}

TPgSQLNet::OpenMessage TPgSQLNet::Message(char code) { return OpenMessage(out_, code); }

void TPgSQLNet::WriteString(std::string_view text) {
    const auto& encoding = Parameters.TextEncoding();
    if (encoding.IsUtf8()) {
        WriteCString(text);
    } else {
        WriteCString(encoding.Encode(text));
    }
}

void TPgSQLNet::WriteCString(std::string_view text) {
    // A zero ends a string in the protocol, so the server would take the rest of the text for the
    // next field.
    if (text.find('\0') != text.npos) {
        throw ArgumentException("A text that is sent to the server must not contain a zero character");
    }
    out_.Append(text);
    out_.AppendBE<char>(0);
}

bool TPgSQLNet::Flush(bool isSecret) {
    if (out_.IsEmpty()) return false;
    // FlushWhile may have sent the first bytes already; they are not sent twice.
    const auto from = std::exchange(written_, 0);
    // Runs when the write fails as well. Wiping comes first, while the bytes are still there.
    const OnExit clear([&] {
        if (isSecret) Wipe(out_.Data());
        if (out_.Size() > KeptCapacity) out_ = ByteBuffer();
        out_.Clear();
    });
    Write(out_.Data().subspan(from));
    return true;
}

void TPgSQLNet::Write(std::span<const std::byte> bytes) {
    std::size_t written = 0;
    try {
        written = vio_->Write(bytes);
    } catch (const SocketException&) {
        // Closed by another thread: told like any other loss.
    }
    if (written != bytes.size()) RaiseTransportError();
}

// Sends in parts of 1 MiB and asks after each whether to go on. If not, whole messages that have
// not begun are dropped and their codes returned; the rest of the one under way stays in out_ for
// the next flush. Each message in out_ needs a code byte, or the boundaries would be missed.
std::string TPgSQLNet::FlushWhile(const std::function<bool()>& isWanted) {
    constexpr std::size_t partSize = 1 << 20;
    while (out_.Size() - written_ > partSize) {
        Write(out_.Data().subspan(written_, partSize));
        written_ += partSize;
        if (isWanted()) continue;

        const auto* bytes = out_.Data().data();
        // A message at 0 with the length 4 ends at 0 + 1 + 4 = 5.
        const auto next = [&](std::size_t at) { return at + 1 + LoadBE<std::uint32_t>(bytes + at + 1); };
        std::size_t end = 0;
        while (end < written_) end = next(end);
        if (end == out_.Size()) continue;  // without its rest the server does not hear that it is to stop
        std::string dropped;
        for (auto at = end; at < out_.Size(); at = next(at)) dropped += static_cast<char>(bytes[at]);
        out_.Truncate(end);
        return dropped;
    }
    Flush();
    return {};
}

ServerMessage TPgSQLNet::ReadMessage() {
    if (long_.Size() > KeptCapacity) long_ = ByteBuffer();
    Require(RowBatch::HeaderSize);
    const auto* header = buffer_.get() + position_;
    const auto code = static_cast<char>(header[0]);
    const auto length = LoadBE<std::uint32_t>(header + 1);
    // Text after the 'E' begins with a letter, 0x41 or more, which as the first byte of a length
    // exceeds the limit.
    if (length > MaxLength && code == 'E') return ReadBareError();  // the "length" is text
    if (length < 4 || length > MaxLength) RaiseUnexpectedResponse();

    const std::size_t size = 1 + std::size_t{length};
    if (size > BufferSize) {
        if (!allowsLong_) RaiseUnexpectedResponse();
        return ReadLongMessage(size);
    }
    Require(size);
    // Taken after Require, which may move the contents of the buffer.
    const auto* body = buffer_.get() + position_ + RowBatch::HeaderSize;
    position_ += size;
    return {code, {body, size - RowBatch::HeaderSize}};
}

// Memory grows with what has arrived, never with what the length claims.
ServerMessage TPgSQLNet::ReadLongMessage(std::size_t size) {
    long_.Clear();
    long_.Append({buffer_.get() + position_, Available()});
    position_ = end_ = 0;
    while (long_.Size() < size) {
        const auto filled = long_.Size();
        // Asks for no more than has arrived so far, or one BufferSize if that is more, and never
        // goes beyond this message. Receive may bring less, so the unused room is cut off again.
        const auto room = long_.Extend(std::min(size - filled, std::max(filled, BufferSize)));
        long_.Truncate(filled + Receive(room));
    }
    return {static_cast<char>(long_.Data()[0]), long_.Data().subspan(RowBatch::HeaderSize)};
}

ServerMessage TPgSQLNet::ReadBareError() {
    const auto received = [this] { return AsText({buffer_.get() + position_ + 1, Available() - 1}); };
    try {
        while (received().find('\0') == std::string_view::npos && Available() < BufferSize) Require(Available() + 1);
    } catch (const EPgError&) {
        // The text ends with the connection.
    }
    const auto text = received();
    // Nothing that follows such a text can be read as messages, so all of it is dropped.
    position_ = end_;
    return {BareError, AsBytes(text.substr(0, text.find('\0')))};
}

char TPgSQLNet::PeekByte() {
    Require(1);
    return static_cast<char>(buffer_[position_]);
}

char TPgSQLNet::ReadByte() {
    Require(1);
    return static_cast<char>(buffer_[position_++]);
}

RowBatch TPgSQLNet::RowsFrom(const ServerMessage& first) const {
    const auto* start = first.Body.data() - RowBatch::HeaderSize;
    // The batch reaches to the end of what has arrived, so that following rows need no
    // ReadMessage. A long message stands alone.
    const auto* end = IsInBuffer(start) ? buffer_.get() + end_ : first.Body.data() + first.Body.size();
    return RowBatch({start, end});
}

void TPgSQLNet::Consume(const RowBatch& rows) {
    // The position may be just behind the last byte of the buffer, so the byte before it is
    // tested. Rows from long_ leave position_ alone.
    if (const auto* at = rows.Position(); IsInBuffer(at - 1)) position_ = static_cast<std::size_t>(at - buffer_.get());
}

bool TPgSQLNet::HasMessage() const {
    // The whole message has 1 + length bytes: with the length 4, five are enough, and 5 > 4.
    return Available() >= RowBatch::HeaderSize && Available() > std::size_t{LoadBE<std::uint32_t>(buffer_.get() + position_ + 1)};
}

bool TPgSQLNet::WouldWait() {
    while (!HasMessage()) {
        if (!vio_->HasData()) return true;
        if (Available() == BufferSize) return false;  // the start of a long message, with more of it to read
        // Does not block, because the stream has just said that it has data.
        Require(Available() + 1);
    }
    return false;
}

// The size must not exceed BufferSize. Pointers into the buffer are invalid afterwards, since
// unread bytes move to its front.
void TPgSQLNet::Fill(std::size_t size) {
    if (position_ != 0) {
        std::memmove(buffer_.get(), buffer_.get() + position_, Available());
        end_ -= position_;
        position_ = 0;
    }
    while (end_ < size) end_ += Receive({buffer_.get() + end_, BufferSize - end_});
}

std::size_t TPgSQLNet::Receive(std::span<std::byte> to) {
    try {
        // A count of 0 means that nothing more comes. So a return brings at least one byte, and
        // the loops of the callers advance.
        if (const auto count = vio_->ReadNoWait(to)) return count;
    } catch (const SocketException&) {
        // Closed by another thread: told like any other loss.
    }
    RaiseTransportError();
}

void TPgSQLNet::RaiseTransportError() const {
    const auto reason = vio_->LastError();
    throw EPgError(TPgSeverity::sFatal, vio_->LastErrorCode(), reason.empty() ? ServerClosedConnection : reason);
}
