/*
 * Declares CAST-128, whose single schedule of masks and rotations serves both directions;
 * decryption takes the rounds backwards.
 */
#pragma once

#include "crypto/cipher/SymmetricAlgorithm.h"

// CAST-128 (RFC 2144).
class TCipher_Cast128 final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_Cast128", 8, 5, 16, 1};

    TCipher_Cast128() : TSymmetricAlgorithm(Class) {}

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;

private:
    std::uint32_t Mix(int round, std::uint32_t half) const;

    Secret<std::array<std::uint32_t, 32>> keys_;  // sixteen to mask, sixteen to rotate by
    // Follows from the key: 12 for up to 10 bytes, otherwise 16.
    int rounds_ = 16;
};
