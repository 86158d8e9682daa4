#pragma once

#include "crypto/cipher/AesHardware.h"
#include "crypto/cipher/SymmetricAlgorithm.h"

// AES with keys of 16, 24 or 32 bytes. By the instructions of the processor where it has them, by tables elsewhere.
class TCipher_Rijndael final : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_Rijndael", 16, 16, 32, 8, false, true};

    explicit TCipher_Rijndael(bool useHardware = HasAesInstructions()) : TSymmetricAlgorithm(Class), useHardware_(useHardware) {}

protected:
    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;
    void EncryptChained(std::span<std::byte> blocks) override;
    void XorKeyStream(std::span<std::byte> data) override;
    void StartFromIV(std::span<const std::byte> iv) override;
    void BeginMessage() override;
    void Authenticate(std::span<const std::byte> data) override;
    void FinishMessage(std::size_t dataSize) override;

private:
    using Block = std::array<std::byte, 16>;
    // Multiples of the hash key by the sixteen polynomials of four bits.
    struct GHashTable {
        std::array<std::array<std::uint64_t, 2>, 16> Values;
    };

    void InitGHash(const Block& hashKey);
    void GHash(const std::byte* data, std::size_t count);
    void GHashLengths(std::uint64_t aadSize, std::uint64_t dataSize);

    const bool useHardware_;
    Secret<AesKeys> keys_;
    Secret<GHashPowers> powers_;
    Secret<GHashTable> table_;
    Block sum_{};  // of GHASH
};
