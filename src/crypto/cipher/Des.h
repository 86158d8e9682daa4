#pragma once

#include "crypto/cipher/SymmetricAlgorithm.h"

// One key schedule of DES: sixteen round keys of eight 6-bit pieces.
using DesSchedule = std::array<std::array<std::uint8_t, 8>, 16>;

class TCipher_1DES final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_1DES", 8, 8, 8, 8};

    TCipher_1DES() : TSymmetricAlgorithm(Class) {}

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;

private:
    Secret<DesSchedule> schedule_;
};

// Triple DES: encrypts with the first, decrypts with the second and encrypts with the third key.
// A key of 16 bytes uses the first again as the third.
class TCipher_3DES final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_3DES", 8, 16, 24, 8};

    TCipher_3DES() : TSymmetricAlgorithm(Class) {}

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;

private:
    Secret<std::array<DesSchedule, 3>> schedules_;
};

// What crypt(3) makes of a key: a block of zeros, encrypted 25 times. The salt, six bits for each of the first four pieces of a
// half, has these bits and those of the last four change places, so that hardware made for DES is of no use.
std::array<std::byte, 8> SaltedDesHash(std::span<const std::byte> key, std::span<const std::uint8_t, 4> salt);
