#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "net/Vio.h"
#include "pg/protocol/WireReader.h"
#include "runtime/Bytes.h"
#include "runtime/Encoding.h"
#include "runtime/Text.h"

// One message of the server. The body lies in the receive buffer: it is valid until the next read.
struct ServerMessage {
    char Code;
    std::span<const std::byte> Body;
};

// Data rows that have arrived and lie one behind the other in the receive buffer.
// A row starts with the 16-bit column count; WireReader::ReadValue reads the columns.
class RowBatch {
public:
    explicit RowBatch(std::span<const std::byte> received) : at_(received.data()), end_(at_ + received.size()) {}

    bool Next(std::span<const std::byte>& row) {
        if (end_ - at_ < HeaderSize || *at_ != std::byte{'D'}) return false;
        const auto length = LoadBE<std::uint32_t>(at_ + 1);  // counts itself, not the code
        if (length < 4 || length >= static_cast<std::size_t>(end_ - at_)) return false;
        row = {at_ + HeaderSize, length - 4};
        at_ += 1 + length;
        return true;
    }

    const std::byte* Position() const { return at_; }

    static constexpr int HeaderSize = 5;

private:
    const std::byte* at_;
    const std::byte* end_;
};

// What the server has reported last of a session, names without case. The encoding of texts follows its client_encoding.
class ServerParameters {
public:
    void Set(std::string_view name, std::string_view value);
    std::string_view Get(std::string_view name) const;  // empty when it never did
    const auto& GetAll() const { return values_; }
    const Encoding& TextEncoding() const { return *encoding_; }
    std::string Decode(std::string_view text) const { return encoding_->Decode(AsBytes(text)); }

private:
    std::map<std::string, std::string, LessNoCase> values_;
    const Encoding* encoding_ = &Encoding::GetEncoding(65001);  // UTF-8
};

// The messages that go to and come from the server, over any transport.
// Outgoing ones collect in a buffer and leave in one write; incoming ones are read in blocks of 64 KB.
class TPgSQLNet {
public:
    class OpenMessage;

    void SetVio(std::unique_ptr<TVkVio> vio);  // closes the previous one; nothing of it stays buffered
    TVkVio* Vio() const { return vio_.get(); }
    std::unique_ptr<TVkVio> TakeVio() { return std::move(vio_); }

    ServerParameters Parameters;  // whose encoding the texts have

    // Opens a message; its length is written when the returned guard goes out of scope. `code` 0 writes no code byte.
    [[nodiscard]] OpenMessage Message(char code);
    ByteBuffer& Out() { return out_; }
    void WriteString(std::string_view text);   // encoded, then a zero byte; a text with a zero byte inside raises
    void WriteCString(std::string_view text);  // the same, always UTF-8: for start-up and passwords
    bool Flush(bool isSecret = false);         // one write; false when nothing was waiting. A failure raises EPgError
    // Flush for what may take long: between two megabytes it asks whether to go on. If not, the messages behind the one that is
    // under way are dropped, and their codes returned. The server waits for the rest of that one: it stays in Out.
    std::string FlushWhile(const std::function<bool()>& isWanted);

    ServerMessage ReadMessage();
    char PeekByte();  // the first one of the next message
    char ReadByte();  // the bare answer to an SSL request
    // Messages of more than 64 KB, which no login needs.
    void AllowLongMessages() { allowsLong_ = true; }
    // The data row just read, and those that have arrived behind it. Give the batch back to Consume.
    RowBatch RowsFrom(const ServerMessage& first) const;
    void Consume(const RowBatch& rows);

    bool HasBuffered() const { return position_ < end_; }
    bool WouldWait();  // no whole message has arrived. Reads what is there, so earlier bodies are invalid afterwards

    // A server that cannot even start a session answers with 'E' and a bare text. ReadMessage gives that answer this code.
    static constexpr char BareError = 'e';

private:
    std::size_t Available() const { return end_ - position_; }
    bool HasMessage() const;
    bool IsInBuffer(const std::byte* at) const { return at >= buffer_.get() && at < buffer_.get() + end_; }
    void Require(std::size_t size) {  // that many bytes in the buffer
        if (Available() < size) Fill(size);
    }
    void Fill(std::size_t size);
    ServerMessage ReadLongMessage(std::size_t size);
    ServerMessage ReadBareError();
    std::size_t Receive(std::span<std::byte> to);
    void Write(std::span<const std::byte> bytes);
    [[noreturn]] void RaiseTransportError() const;

    std::unique_ptr<TVkVio> vio_;
    ByteBuffer out_;
    std::size_t written_ = 0;  // of out_, when FlushWhile has stopped
    static constexpr std::size_t BufferSize = 65536;
    std::unique_ptr<std::byte[]> buffer_ = std::make_unique_for_overwrite<std::byte[]>(BufferSize);
    std::size_t position_ = 0;
    std::size_t end_ = 0;
    bool allowsLong_ = false;
    ByteBuffer long_;  // the last message that did not fit into the buffer
};

// Patches the length word of its message at the end of the scope.
class TPgSQLNet::OpenMessage {
public:
    OpenMessage(ByteBuffer& out, char code);
    ~OpenMessage() { StoreBE<std::uint32_t>(out_.Data().data() + start_, static_cast<std::uint32_t>(out_.Size() - start_)); }
    OpenMessage(const OpenMessage&) = delete;
    OpenMessage& operator=(const OpenMessage&) = delete;

private:
    ByteBuffer& out_;
    std::size_t start_;
};
