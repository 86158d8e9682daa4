#pragma once

#include "pg/values/PgError.h"
#include "runtime/Bytes.h"

// Reads the fields of one server message. Never leaves the message: reading past its end throws EPgError.
class WireReader {
public:
    WireReader() = default;
    explicit WireReader(std::span<const std::byte> message) : rest_(message) {}

    template <class T> T Read() { return LoadBE<T>(ReadBytes(sizeof(T)).data()); }
    std::uint8_t ReadByte() { return Read<std::uint8_t>(); }
    std::int16_t ReadInt16() { return Read<std::int16_t>(); }
    std::uint16_t ReadWord() { return Read<std::uint16_t>(); }
    std::int32_t ReadInt32() { return Read<std::int32_t>(); }
    std::uint32_t ReadUInt32() { return Read<std::uint32_t>(); }

    // Texts and bytes are views into the message, in the encoding of the session.
    std::span<const std::byte> ReadBytes(std::size_t size) {
        if (size > rest_.size()) [[unlikely]]
            RaiseUnexpectedResponse();
        const auto bytes = rest_.first(size);
        rest_ = rest_.subspan(size);
        return bytes;
    }
    std::string_view ReadText(std::size_t size) { return AsText(ReadBytes(size)); }
    // Up to the zero byte, which is consumed.
    std::string_view ReadCString() {
        const auto size = AsText(rest_).find('\0');
        if (size == std::string_view::npos) RaiseUnexpectedResponse();
        return ReadText(size + 1).substr(0, size);
    }

    // The next value of a data row or composite value, with a reader of its own: its length word, then its bytes. False for NULL.
    bool ReadValue(WireReader& value) {
        const auto size = ReadInt32();
        if (size < 0) return false;
        value = WireReader(ReadBytes(static_cast<std::size_t>(size)));
        return true;
    }

    std::size_t Left() const { return rest_.size(); }
    std::span<const std::byte> Rest() const { return rest_; }  // does not consume

private:
    std::span<const std::byte> rest_;
};
