#pragma once

#include <optional>

#include "crypto/Random.h"
#include "ssh/PacketProtection.h"

// Bytes that have arrived and wait to be taken apart, in one piece of memory.
class TDataPacket {
public:
    std::span<std::byte> Data() { return {memory_.get() + start_, end_ - start_}; }
    void Consume(std::size_t count) { start_ += count; }

    std::span<std::byte> Room(std::size_t least);  // behind the data, which may move
    void Received(std::size_t count) { end_ += count; }

private:
    static constexpr std::size_t initialSize = 264192;  // two packets of the largest size

    std::size_t size_ = initialSize;
    std::unique_ptr<std::byte[]> memory_ = std::make_unique_for_overwrite<std::byte[]>(initialSize);
    std::size_t start_ = 0;
    std::size_t end_ = 0;
};

// The packets of one direction: how they are protected, and their number.
class TSsh2Packet {
public:
    static constexpr std::size_t MaxSize = 133120;

    void SetProtection(std::unique_ptr<PacketProtection> protection, bool countsAnew) {
        protection_ = std::move(protection);
        if (countsAnew) count_ = 0;
    }

    // Appends a packet whose payload is in two pieces.
    void Encode(std::span<const std::byte> head, std::span<const std::byte> body, IQsRandom& random, ByteBuffer& wire);

    // The payload of the next packet, decrypted in place; nothing when it has not arrived as a whole. After a failure nothing
    // more can be decoded.
    std::optional<std::span<const std::byte>> TryDecode(TDataPacket& received);
    std::size_t Missing() const { return missing_; }  // what TryDecode lacked
    std::uint64_t Count() const { return count_; }    // of the packets so far

private:
    // The protection knows the number of a packet by its last 32 bits.
    std::uint32_t Number() const { return static_cast<std::uint32_t>(count_); }

    std::unique_ptr<PacketProtection> protection_ = MakeClearProtection();
    std::uint64_t count_ = 0;
    std::size_t openedLength_ = 0;  // of the packet that is arriving; 0: not known yet
    std::size_t missing_ = 0;
};
