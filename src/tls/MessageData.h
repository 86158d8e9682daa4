#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "crypto/QsError.h"
#include "runtime/Bytes.h"

// The numbers and vectors that messages of TLS are made of.

// Reads a message, or one vector inside it. Whatever would leave it raises seInvalidMessage.
class TlsReader {
public:
    explicit TlsReader(std::span<const std::byte> data) : rest_(data) {}

    std::uint8_t ReadUInt8() { return LoadBE<std::uint8_t>(Take(1).data()); }
    std::uint16_t ReadUInt16() { return LoadBE<std::uint16_t>(Take(2).data()); }
    std::uint32_t ReadUInt24() {
        const std::uint32_t high = ReadUInt8();
        return high << 16 | ReadUInt16();
    }
    std::uint32_t ReadUInt32() { return LoadBE<std::uint32_t>(Take(4).data()); }
    std::span<const std::byte> Take(std::size_t count) {
        if (count > rest_.size()) throw EQsError(TQsErrorCode::seInvalidMessage);
        const auto taken = rest_.first(count);
        rest_ = rest_.subspan(count);
        return taken;
    }
    // With a length of one, two or three bytes in front.
    std::span<const std::byte> ReadVector8() { return Take(ReadUInt8()); }
    std::span<const std::byte> ReadVector16() { return Take(ReadUInt16()); }
    std::span<const std::byte> ReadVector24() { return Take(ReadUInt24()); }

    bool AtEnd() const { return rest_.empty(); }
    std::span<const std::byte> Rest() const { return rest_; }
    void Finish() const {  // nothing may be left over
        if (!rest_.empty()) throw EQsError(TQsErrorCode::seInvalidMessage);
    }

private:
    std::span<const std::byte> rest_;
};

// Writes the length of everything that is appended while this object lives in front of it.
class TlsVector {
public:
    TlsVector(ByteBuffer& to, std::size_t lengthSize) : to_(to), start_(to.Size()), lengthSize_(lengthSize) {
        to.Extend(lengthSize);
    }
    ~TlsVector() {
        std::size_t length = to_.Size() - start_ - lengthSize_;
        for (std::size_t i = lengthSize_; i-- > 0; length >>= 8) to_.Data()[start_ + i] = static_cast<std::byte>(length);
    }
    TlsVector(const TlsVector&) = delete;
    TlsVector& operator=(const TlsVector&) = delete;

private:
    ByteBuffer& to_;
    const std::size_t start_;
    const std::size_t lengthSize_;
};

inline void AppendVector(ByteBuffer& to, std::size_t lengthSize, std::span<const std::byte> data) {
    const TlsVector vector(to, lengthSize);
    to.Append(data);
}
