#pragma once

#include "pg/values/PgError.h"
#include "runtime/Bytes.h"

// Reads the fields of one server message. Never leaves the message: reading past
// its end throws EPgError, and Field() hands out a reader bounded to one value.
class WireReader {
public:
    WireReader() = default;
    explicit WireReader(std::span<const std::byte> message) : rest_(message) {}

    std::uint8_t ReadByte() { return LoadBE<std::uint8_t>(Take(1).data()); }
    std::int16_t ReadInt16() { return LoadBE<std::int16_t>(Take(2).data()); }
    std::uint16_t ReadWord() { return LoadBE<std::uint16_t>(Take(2).data()); }
    std::int32_t ReadInt32() { return LoadBE<std::int32_t>(Take(4).data()); }
    std::uint32_t ReadUInt32() { return LoadBE<std::uint32_t>(Take(4).data()); }

    // Texts and bytes are views into the message, in the encoding of the session.
    std::string_view ReadCString();  // up to the zero byte, which is consumed
    std::string_view ReadText(std::size_t size) { return AsText(Take(size)); }
    std::span<const std::byte> ReadBytes(std::size_t size) { return Take(size); }
    WireReader Field(std::size_t size) { return WireReader(Take(size)); }

    // The next value of a data row or composite value: its length word, then its bytes. False for NULL.
    bool ReadValue(WireReader& value) {
        const auto size = ReadInt32();
        if (size < 0) return false;
        value = Field(static_cast<std::size_t>(size));
        return true;
    }

    std::size_t Left() const { return rest_.size(); }
    bool AtEnd() const { return rest_.empty(); }
    std::span<const std::byte> Rest() const { return rest_; }  // does not consume
    void Skip(std::size_t size) { Take(size); }

private:
    std::span<const std::byte> Take(std::size_t size) {
        if (size > rest_.size()) [[unlikely]]
            RaiseUnexpectedResponse();
        const auto taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }

    std::span<const std::byte> rest_;
};

inline std::string_view WireReader::ReadCString() {
    const auto end = AsText(rest_).find('\0');
    if (end == std::string_view::npos) RaiseUnexpectedResponse();
    const auto text = ReadText(end);
    Skip(1);
    return text;
}
