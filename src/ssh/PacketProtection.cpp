#include "ssh/PacketProtection.h"

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/cipher/ChaCha20Poly1305.h"

namespace {

constexpr std::size_t lengthSize = 4;

void CheckMac(std::span<const std::byte> computed, std::span<const std::byte> received) {
    if (ConstantTimeCompare(computed, received) != 0) throw EQsError(TQsErrorCode::seHashVerificationNotCorrespond);
}

class ClearProtection final : public PacketProtection {
public:
    ClearProtection() : PacketProtection(8, false, lengthSize, 0) {}

    void Seal(std::uint32_t, std::span<std::byte>, std::span<std::byte>) override {}
    std::uint32_t OpenLength(std::uint32_t, std::span<std::byte> head) override { return LoadBE<std::uint32_t>(head.data()); }
    void Open(std::uint32_t, std::span<std::byte>, std::span<const std::byte>) override {}
};

// A cipher beside an HMAC, which is taken of the clear packet.
class MacThenEncrypt : public PacketProtection {
public:
    MacThenEncrypt(std::unique_ptr<TSymmetricAlgorithm> cipher, std::unique_ptr<THMAC> mac, bool lengthInClear = false)
        : PacketProtection(cipher->Info().BlockSize, lengthInClear, lengthInClear ? lengthSize : cipher->Info().BlockSize,
                           mac->HashSize()),
          cipher_(std::move(cipher)),
          mac_(std::move(mac)) {}

    void Seal(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<std::byte> mac) override {
        std::ranges::copy(ComputeMac(sequenceNumber, packet), mac.begin());
        cipher_->EncryptInPlace(packet);
    }
    std::uint32_t OpenLength(std::uint32_t, std::span<std::byte> head) override {
        cipher_->DecryptInPlace(head);
        return LoadBE<std::uint32_t>(head.data());
    }
    void Open(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<const std::byte> mac) override {
        cipher_->DecryptInPlace(packet.subspan(HeadSize));
        CheckMac(ComputeMac(sequenceNumber, packet), mac);
    }

protected:
    std::span<const std::byte> ComputeMac(std::uint32_t sequenceNumber, std::span<const std::byte> packet) {
        std::byte number[4];
        StoreBE<std::uint32_t>(number, sequenceNumber);
        mac_->Initialize();
        mac_->TransformBlock(number);
        return mac_->TransformFinalBlock(packet);
    }

    const std::unique_ptr<TSymmetricAlgorithm> cipher_;
    const std::unique_ptr<THMAC> mac_;
};

// The same with an HMAC of the encrypted packet: nothing is decrypted before it is known to be genuine.
class EncryptThenMac final : public MacThenEncrypt {
public:
    EncryptThenMac(std::unique_ptr<TSymmetricAlgorithm> cipher, std::unique_ptr<THMAC> mac)
        : MacThenEncrypt(std::move(cipher), std::move(mac), true) {}

    void Seal(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<std::byte> mac) override {
        cipher_->EncryptInPlace(packet.subspan(lengthSize));
        std::ranges::copy(ComputeMac(sequenceNumber, packet), mac.begin());
    }
    std::uint32_t OpenLength(std::uint32_t, std::span<std::byte> head) override { return LoadBE<std::uint32_t>(head.data()); }
    void Open(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<const std::byte> mac) override {
        CheckMac(ComputeMac(sequenceNumber, packet), mac);
        cipher_->DecryptInPlace(packet.subspan(lengthSize));
    }
};

// AES-GCM (RFC 5647): the length is authenticated, not encrypted.
class GcmProtection final : public PacketProtection {
public:
    explicit GcmProtection(std::unique_ptr<TSymmetricAlgorithm> cipher)
        : PacketProtection(cipher->Info().BlockSize, true, lengthSize, TSymmetricAlgorithm::TagSize),
          cipher_(std::move(cipher)) {}

    void Seal(std::uint32_t, std::span<std::byte> packet, std::span<std::byte> mac) override {
        cipher_->SetAAD(packet.first(lengthSize));
        cipher_->EncryptInPlace(packet.subspan(lengthSize));
        std::ranges::copy(cipher_->GetTag(), mac.begin());
        cipher_->IncrementInvocationCounter();
    }
    std::uint32_t OpenLength(std::uint32_t, std::span<std::byte> head) override { return LoadBE<std::uint32_t>(head.data()); }
    void Open(std::uint32_t, std::span<std::byte> packet, std::span<const std::byte> mac) override {
        cipher_->SetAAD(packet.first(lengthSize));
        cipher_->SetExpectedTag(mac);
        try {
            cipher_->DecryptInPlace(packet.subspan(lengthSize));
        } catch (const EQsError&) {
            throw EQsError(TQsErrorCode::seHashVerificationNotCorrespond);
        }
        cipher_->IncrementInvocationCounter();
    }

private:
    const std::unique_ptr<TSymmetricAlgorithm> cipher_;
};

// ChaCha20 and Poly1305 in the form of SSH: one key for the length, one for the rest, and the number of the packet as nonce.
class ChaChaProtection final : public PacketProtection {
public:
    explicit ChaChaProtection(std::span<const std::byte> key)
        : PacketProtection(16, true, lengthSize, TSymmetricAlgorithm::TagSize) {
        packetCipher_.SetKey(key.first(32));
        packetCipher_.PlainPoly1305 = true;
        lengthCipher_.SetKey(key.subspan(32));
    }

    void Seal(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<std::byte> mac) override {
        lengthCipher_.SetIV(Nonce(sequenceNumber));
        lengthCipher_.EncryptInPlace(packet.first(lengthSize));
        packetCipher_.SetIV(Nonce(sequenceNumber));
        packetCipher_.IncrementCounter();  // the first block of the key stream authenticates
        packetCipher_.EncryptInPlace(packet.subspan(lengthSize));
        packetCipher_.SetIV(Nonce(sequenceNumber));
        std::ranges::copy(packetCipher_.ComputeTag(packet), mac.begin());
    }
    std::uint32_t OpenLength(std::uint32_t sequenceNumber, std::span<std::byte> head) override {
        std::array<std::byte, lengthSize> length;  // the tag is taken of the encrypted one
        std::ranges::copy(head, length.begin());
        lengthCipher_.SetIV(Nonce(sequenceNumber));
        lengthCipher_.DecryptInPlace(length);
        return LoadBE<std::uint32_t>(length.data());
    }
    void Open(std::uint32_t sequenceNumber, std::span<std::byte> packet, std::span<const std::byte> mac) override {
        packetCipher_.SetIV(Nonce(sequenceNumber));
        CheckMac(packetCipher_.ComputeTag(packet), mac);
        packetCipher_.DecryptInPlace(packet.subspan(lengthSize));
    }

private:
    static std::array<std::byte, 12> Nonce(std::uint32_t sequenceNumber) {
        std::array<std::byte, 12> nonce{};
        StoreBE<std::uint32_t>(&nonce[8], sequenceNumber);
        return nonce;
    }

    TCipher_Chacha20Poly1305 packetCipher_, lengthCipher_;
};

bool IsEncryptThenMac(TQsHMACAlgorithm mac) {
    using enum TQsHMACAlgorithm;
    return mac == hmacSHA2_256_etm || mac == hmacSHA2_512_etm || mac == hmacSHA2_224_etm || mac == hmacSHA2_384_etm ||
           mac == hmacSHA1_etm;
}

}  // namespace

std::unique_ptr<PacketProtection> MakeClearProtection() { return std::make_unique<ClearProtection>(); }

bool AuthenticatesItself(TQsSymmetricAlgorithm cipher) {
    using enum TQsSymmetricAlgorithm;
    return cipher == saAES128_gcm || cipher == saAES256_gcm || cipher == saChacha20Poly1305;
}

std::unique_ptr<PacketProtection> MakeProtection(TQsSymmetricAlgorithm cipher, TQsHMACAlgorithm mac, const SshKeySource& keys) {
    if (cipher == TQsSymmetricAlgorithm::saChacha20Poly1305)
        return std::make_unique<ChaChaProtection>(keys(SshKeyPurpose::Cipher, 64));
    auto keyed = CipherFactory::CreateCipher(cipher, keys(SshKeyPurpose::Cipher, CipherFactory::GetCipherKeySize(cipher)),
                                             keys(SshKeyPurpose::IV, CipherFactory::GetCipherIVSize(cipher)));
    if (keyed->GetMode() == TCipherMode::cmGCM) return std::make_unique<GcmProtection>(std::move(keyed));
    auto keyedMac = CipherFactory::CreateHMAC(mac, keys(SshKeyPurpose::Mac, CipherFactory::GetHMACSize(mac)));
    if (IsEncryptThenMac(mac)) return std::make_unique<EncryptThenMac>(std::move(keyed), std::move(keyedMac));
    return std::make_unique<MacThenEncrypt>(std::move(keyed), std::move(keyedMac));
}
