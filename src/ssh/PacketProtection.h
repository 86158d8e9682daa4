#pragma once

#include <functional>
#include <memory>

#include "crypto/Algorithms.h"
#include "runtime/Bytes.h"

// How the packets of one direction are encrypted and authenticated. A packet is its length, the length of the padding, the
// payload and the padding; MacSize bytes follow it.
class PacketProtection {
public:
    virtual ~PacketProtection() = default;

    const std::size_t BlockSize;  // the padding fills it up
    const bool LengthInClear;     // the length does not count as part of the blocks
    const std::size_t HeadSize;   // so many bytes tell the length
    const std::size_t MacSize;

    virtual void Seal(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<std::byte> mac) = 0;
    // Once for each packet, before Open. Changes the head where it is decrypted for good.
    virtual std::uint32_t OpenLength(std::uint32_t sequenceNumber, std::span<std::byte> head) = 0;
    // Raises seHashVerificationNotCorrespond for a packet that is not what the other side has sent.
    virtual void Open(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<const std::byte> mac) = 0;

protected:
    PacketProtection(std::size_t blockSize, bool lengthInClear, std::size_t headSize, std::size_t macSize)
        : BlockSize(blockSize), LengthInClear(lengthInClear), HeadSize(headSize), MacSize(macSize) {}
};

// Before the first keys.
std::unique_ptr<PacketProtection> MakeClearProtection();

// Derives one of the keys of RFC 4253, section 7.2.
enum class SshKeyPurpose { IV, Cipher, Mac };
using SshKeySource = std::function<SecretBytes(SshKeyPurpose purpose, std::size_t size)>;

// Such ciphers leave the MAC out.
bool AuthenticatesItself(TQsSymmetricAlgorithm cipher);
std::unique_ptr<PacketProtection> MakeProtection(TQsSymmetricAlgorithm cipher, TQsHMACAlgorithm mac, const SshKeySource& keys);
