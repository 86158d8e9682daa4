#pragma once

#include "crypto/cipher/SymmetricAlgorithm.h"

// RC2 (RFC 2268). The effective key length is the length of the key.
class TCipher_RC2 final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_RC2", 8, 1, 128, 1};

    TCipher_RC2() : TSymmetricAlgorithm(Class) {}

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;

private:
    Secret<std::array<std::uint16_t, 64>> keys_;
};

// The RC4 key stream, for cmECB. The chaining modes run over pieces of 32 bytes of it.
class TCipher_RC4 final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_RC4", 32, 5, 256, 1, true};

    TCipher_RC4() : TSymmetricAlgorithm(Class) {}

    void Reset() override;

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> data) override;
    void DecryptBlocks(std::span<std::byte> data) override { EncryptBlocks(data); }

private:
    Secret<std::array<std::uint8_t, 256>> state_, start_;
    std::uint8_t i_ = 0, j_ = 0;
};
