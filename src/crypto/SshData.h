#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/math/BigInteger.h"
#include "runtime/Bytes.h"

// Reads the data types of SSH (RFC 4251) in place: messages, public keys, signatures, key files. A read that needs more bytes
// than are left raises seUnexpectedEOP and consumes nothing.
class TSSHDataReader {
public:
    explicit TSSHDataReader(std::span<const std::byte> data) : rest_(data) {}

    std::uint8_t PeekByte() const;
    std::uint8_t ReadByte() { return static_cast<std::uint8_t>(ReadBytes(1)[0]); }
    bool ReadBoolean() { return ReadByte() != 0; }
    std::uint32_t ReadUInt32() { return LoadBE<std::uint32_t>(ReadBytes(4).data()); }
    std::uint64_t ReadUInt64() { return LoadBE<std::uint64_t>(ReadBytes(8).data()); }

    std::span<const std::byte> ReadBytes(std::size_t count);
    std::span<const std::byte> ReadString();
    std::string_view ReadText() { return AsText(ReadString()); }
    TBigInteger ReadMPInt() { return TBigInteger(ReadString()); }  // never negative: a top bit that is set counts as a digit
    TBigInteger ReadBitCountedBigInteger();                        // its length is in bits

    std::size_t GetRest() const { return rest_.size(); }
    std::span<const std::byte> ReadToEnd() { return ReadBytes(GetRest()); }
    void Finish() const;  // bytes that are left raise seInvalidMessageLength

private:
    std::span<const std::byte> rest_;
};

// Writes the same types. The bytes may be secrets: the memory is wiped.
class TSSHDataStream {
public:
    TSSHDataStream() = default;
    explicit TSSHDataStream(std::uint8_t messageNumber) { WriteByte(messageNumber); }

    TSSHDataStream& WriteByte(std::uint8_t value);
    TSSHDataStream& WriteBoolean(bool value) { return WriteByte(value ? 1 : 0); }
    TSSHDataStream& WriteUInt32(std::uint32_t value);
    TSSHDataStream& WriteUInt64(std::uint64_t value);
    TSSHDataStream& WriteBytes(std::span<const std::byte> bytes);
    TSSHDataStream& WriteString(std::span<const std::byte> bytes);
    TSSHDataStream& WriteString(std::string_view text) { return WriteString(AsBytes(text)); }
    TSSHDataStream& WriteMPInt(std::span<const std::byte> magnitude);  // big-endian; zeros in front are left out
    TSSHDataStream& WriteBigInteger(const TBigInteger& value) { return WriteMPInt(value.GetBytes()); }

    void Clear() { data_.clear(); }
    std::span<const std::byte> Data() const { return data_; }
    Bytes ToBytes() const { return ::ToBytes(data_); }

private:
    SecretBytes data_;
};
