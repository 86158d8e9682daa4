#pragma once

#include "crypto/cipher/SymmetricAlgorithm.h"

// Poly1305 with a key for one message.
class Poly1305 {
public:
    void Start(std::span<const std::byte, 32> key);
    // Whole blocks of 16 bytes, except at the end: there a short one is either filled with zero bytes or closed by a 1.
    enum class LastBlock { FillWithZeros, Close };
    void Absorb(std::span<const std::byte> data, LastBlock last);
    void Finish(std::byte* tag);

private:
    void AbsorbBlock(const std::byte* block, std::uint64_t bitAbove);

    std::array<std::uint64_t, 3> sum_{};
    std::array<std::uint64_t, 2> factor_{}, addend_{};
};

// ChaCha20 and Poly1305. In cmGCM the authenticated cipher of RFC 8439, as in TLS. In cmCTR, the mode it begins with,
// the key stream alone, with ComputeTag beside it: what SSH builds its packets from.
class TCipher_Chacha20Poly1305 final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_Chacha20Poly1305", 64, 32, 32, 32, false, true};

    TCipher_Chacha20Poly1305();

    // The tag is the Poly1305 of the data alone, without padding, additional data and lengths: the form of SSH.
    bool PlainPoly1305 = false;

    std::array<std::byte, TagSize> ComputeTag(std::span<const std::byte> ciphertext) override;
    void IncrementCounter() override { ++counter_; }

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> data) override { XorKeyStream(data); }
    void DecryptBlocks(std::span<std::byte> data) override { XorKeyStream(data); }
    void XorKeyStream(std::span<std::byte> data) override;
    void StartFromIV(std::span<const std::byte> iv) override;
    void BeginMessage() override;
    void Authenticate(std::span<const std::byte> ciphertext) override;
    void FinishMessage(std::size_t dataSize) override;

private:
    Secret<std::array<std::uint32_t, 8>> key_;
    std::uint32_t counter_ = 0;
    Secret<Poly1305> poly_;
};
