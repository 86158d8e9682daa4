/*
 * Takes SSH fields off the front of a byte view, and appends them to a growing buffer. Each read
 * ends in ReadBytes, the one place that checks the length; what it returns points into the
 * caller's data, which must outlive it. The writing methods return the stream, so that calls can
 * be chained.
 */
#include "crypto/SshData.h"

#include <algorithm>

#include "crypto/QsError.h"

std::uint8_t TSSHDataReader::PeekByte() const { return TSSHDataReader(*this).ReadByte(); }

std::span<const std::byte> TSSHDataReader::ReadBytes(std::size_t count) {
    if (count > rest_.size()) throw EQsError(TQsErrorCode::seUnexpectedEOP);
    const auto taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
}

std::span<const std::byte> TSSHDataReader::ReadString() {
    // Works on a copy: if the length says 10 and only 6 bytes follow, ReadBytes throws and this
    // reader still stands before the length.
    TSSHDataReader ahead = *this;
    const std::uint32_t size = ahead.ReadUInt32();
    const auto text = ahead.ReadBytes(size);
    *this = ahead;
    return text;
}

TBigInteger TSSHDataReader::ReadBitCountedBigInteger() {
    TSSHDataReader ahead = *this;
    // Rounded up to whole bytes: 1025 bits take 129. A 64-bit size_t keeps the + 7 from wrapping
    // for lengths near 2^32.
    const std::size_t bits = ahead.ReadUInt32();
    TBigInteger value(ahead.ReadBytes((bits + 7) / 8));
    *this = ahead;
    return value;
}

void TSSHDataReader::Finish() const {
    if (!rest_.empty()) throw EQsError(TQsErrorCode::seInvalidMessageLength);
}

TSSHDataStream& TSSHDataStream::WriteByte(std::uint8_t value) {
    data_.push_back(std::byte{value});
    return *this;
}

TSSHDataStream& TSSHDataStream::WriteUInt32(std::uint32_t value) {
    std::byte bytes[4];
    StoreBE<std::uint32_t>(bytes, value);
    return WriteBytes(bytes);
}

TSSHDataStream& TSSHDataStream::WriteUInt64(std::uint64_t value) {
    std::byte bytes[8];
    StoreBE<std::uint64_t>(bytes, value);
    return WriteBytes(bytes);
}

TSSHDataStream& TSSHDataStream::WriteBytes(std::span<const std::byte> bytes) {
    data_.insert(data_.end(), bytes.begin(), bytes.end());
    return *this;
}

TSSHDataStream& TSSHDataStream::WriteString(std::span<const std::byte> bytes) {
    return WriteUInt32(static_cast<std::uint32_t>(bytes.size())).WriteBytes(bytes);
}

// The bytes 00 00 80 become length 2 and 00 80; 00 7F becomes length 1 and 7F. Zero, given as
// zeros or as nothing, becomes length 0 alone.
TSSHDataStream& TSSHDataStream::WriteMPInt(std::span<const std::byte> magnitude) {
    const auto first = std::ranges::find_if(magnitude, [](std::byte digit) { return digit != std::byte{0}; });
    magnitude = magnitude.subspan(static_cast<std::size_t>(first - magnitude.begin()));
    // A top bit that is set would make the number negative.
    const bool needsZero = !magnitude.empty() && (magnitude[0] & std::byte{0x80}) != std::byte{0};
    WriteUInt32(static_cast<std::uint32_t>(magnitude.size() + (needsZero ? 1 : 0)));
    if (needsZero) WriteByte(0);
    return WriteBytes(magnitude);
}
