#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "crypto/ByteUtils.h"

enum class TCipherMode : std::uint8_t { cmECB, cmCBC, cmCTR, cmGCM };

// What a cipher is, all sizes in bytes. A key is MinKey, MinKey + KeyStep, ... up to MaxKey long.
struct TCipherInfo {
    const char* Name;
    std::size_t BlockSize;
    std::size_t MinKey;
    std::size_t MaxKey;
    std::size_t KeyStep;
    bool IsStream = false;  // takes any length in cmECB and needs no IV
    bool HasGcm = false;
};

// A cipher with its key and the state of its chaining mode. Works in place and goes on where the last call ended,
// so that a stream may come in pieces (of whole blocks, except the last). Never pads.
//   SetMode, SetKey, SetIV, then EncryptInPlace or DecryptInPlace.
// cmGCM is the authenticated mode, one message a call: SetIV and SetAAD before it; GetTag after encrypting, SetExpectedTag
// before decrypting. It takes a new IV after the key and after every message it has encrypted, and refuses to run without.
class TSymmetricAlgorithm {
public:
    static constexpr std::size_t TagSize = 16;

    TSymmetricAlgorithm(const TSymmetricAlgorithm&) = delete;
    TSymmetricAlgorithm& operator=(const TSymmetricAlgorithm&) = delete;
    virtual ~TSymmetricAlgorithm() = default;

    const TCipherInfo& Info() const { return info_; }
    TCipherMode GetMode() const { return mode_; }
    void SetMode(TCipherMode mode);  // cmCBC from the start

    // Takes a new key and sets the IV to zero. A key of the wrong length leaves the cipher without one.
    void SetKey(std::span<const std::byte> key);
    // An IV shorter than the block is followed by zero bytes.
    void SetIV(std::span<const std::byte> iv);
    void ClearIV();
    // The same with random bytes, as many as the last key had, or else the longest, and as the block has.
    SecretBytes GenerateKey();
    Bytes GenerateIV();
    // cmCBC goes on as after SetIV, and a stream cipher with the beginning of its key stream.
    virtual void Reset();

    void EncryptInPlace(std::span<std::byte> data);
    // In cmGCM a message that does not match its tag raises "Encrypted data is corrupt" and stays encrypted.
    void DecryptInPlace(std::span<std::byte> data);

    // Authenticated with the following messages, not encrypted.
    void SetAAD(std::span<const std::byte> data);
    void SetExpectedTag(std::span<const std::byte> tag);
    std::array<std::byte, TagSize> GetTag() const;
    // The next nonce of AES-GCM in SSH: counts bytes 4 to 11 of the IV up by one.
    void IncrementInvocationCounter();

    // The tag over data that is already encrypted, in cmGCM, and of ChaCha20-Poly1305 also as in SSH: there encrypting or
    // decrypting then begins at block 1, as it does after SetIV and one IncrementCounter.
    virtual std::array<std::byte, TagSize> ComputeTag(std::span<const std::byte> ciphertext);
    virtual void IncrementCounter();  // passes over one block of cmCTR

protected:
    static constexpr std::size_t MaxBlockSize = 64;

    explicit TSymmetricAlgorithm(const TCipherInfo& info) : info_(info) {}

    virtual void SetupKey(std::span<const std::byte> key) = 0;
    // Whole blocks, each on its own; stream ciphers take any length.
    virtual void EncryptBlocks(std::span<std::byte> blocks) = 0;
    virtual void DecryptBlocks(std::span<std::byte> blocks) = 0;
    // The modes over these two. Ciphers that know a faster way have their own.
    virtual void EncryptChained(std::span<std::byte> blocks);
    virtual void DecryptChained(std::span<std::byte> blocks);
    virtual void XorKeyStream(std::span<std::byte> data);
    virtual void StartFromIV(std::span<const std::byte> iv);
    // Ciphers with HasGcm: set the counter and absorb the additional data; absorb a whole ciphertext; write tag_.
    virtual void BeginMessage() {}
    virtual void Authenticate(std::span<const std::byte> /*ciphertext*/) {}
    virtual void FinishMessage(std::size_t /*dataSize*/) {}

    bool HasKey() const { return hasKey_; }
    void CheckKeySet() const;
    void MarkKeySet() { hasKey_ = true; }
    void NextCounter();

    Secret<std::array<std::byte, MaxBlockSize>> iv_;        // as set; the nonce of cmGCM
    Secret<std::array<std::byte, MaxBlockSize>> register_;  // previous ciphertext block of cmCBC, counter of cmCTR and cmGCM
    std::array<std::byte, TagSize> tag_{};
    Bytes aad_;

private:
    std::size_t WholeBlocks(std::size_t size) const;
    void CheckBlocks(std::span<const std::byte> data) const;
    void CheckNonceSet() const;
    template <bool Encrypts> void CryptWithoutTag(std::span<std::byte> data);
    void XorLastPiece(std::span<std::byte> data);

    const TCipherInfo& info_;
    TCipherMode mode_ = TCipherMode::cmCBC;
    bool hasKey_ = false;
    bool hasNonce_ = false;  // one that no message was encrypted with
    std::size_t keySize_ = info_.MaxKey;
    Bytes expectedTag_;
};
