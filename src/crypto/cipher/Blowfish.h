#pragma once

#include "crypto/cipher/SymmetricAlgorithm.h"

// P-array and S-boxes of Blowfish.
struct BlowfishState {
    std::array<std::uint32_t, 18> P;
    std::array<std::array<std::uint32_t, 256>, 4> S;
};

class TCipher_Blowfish : public TSymmetricAlgorithm {
public:
    static constexpr TCipherInfo Class{"TCipher_Blowfish", 8, 4, 56, 1};

    TCipher_Blowfish() : TCipher_Blowfish(Class, true) {}

protected:
    TCipher_Blowfish(const TCipherInfo& info, bool bigEndian) : TSymmetricAlgorithm(info), bigEndian_(bigEndian) {}

    void SetupKey(std::span<const std::byte> key) override;
    void EncryptBlocks(std::span<std::byte> blocks) override;
    void DecryptBlocks(std::span<std::byte> blocks) override;

    void LoadInitialState();
    // Mixes the key into the state; the salt, when there is one, into every block that fills it.
    void MixKey(std::span<const std::byte> key, std::span<const std::byte> salt);

private:
    const bool bigEndian_;
    Secret<BlowfishState> state_;
};

// The form that bcrypt works with: little-endian halves, and the two steps of its key expansion for any key that is not empty.
class TCipher_BlowfishLE final : public TCipher_Blowfish {
public:
    static constexpr TCipherInfo Class{"TCipher_BlowfishLE", 8, 4, 56, 1};

    TCipher_BlowfishLE() : TCipher_Blowfish(Class, false) {}

    void ExpandKey(std::span<const std::byte> key);
    // The salt is a whole number of 4-byte words. On a cipher without a key it begins with the initial state.
    void ExpandKeySalted(std::span<const std::byte> key, std::span<const std::byte> salt);
};
