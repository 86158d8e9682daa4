#pragma once

#include <memory>

#include "crypto/hash/HashAlgorithm.h"
#include "tls/CipherSuites.h"

// The keys of one direction.
struct TRecordKeys {
    SecretBytes MacKey, Key, IV;
};

// What a record holds.
struct TRecordContent {
    TQsContentType Type;
    std::span<std::byte> Data;
};

// The protection of one direction, from one change of keys to the next.
class RecordCipher {
public:
    static constexpr std::size_t HeaderSize = 5;

    RecordCipher(const TCipherSuiteInfo& suite, TQsSSLProtocol version, const TRecordKeys& keys);

    // Appends a whole record that carries the fragment.
    void Protect(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to);
    // Decrypts a whole record in place. One that somebody has touched raises the alert bad_record_mac.
    TRecordContent Unprotect(std::span<std::byte> record);

    bool IsTls13() const { return version_ == TQsSSLProtocol::spTls13; }
    std::uint64_t Sequence() const { return sequence_; }  // records so far

private:
    std::array<std::byte, 13> MacHeader(TQsContentType type, std::size_t length) const;
    std::array<std::byte, 12> Nonce(std::span<const std::byte> explicitPart) const;
    std::span<const std::byte> ComputeMac(TQsContentType type, std::span<const std::byte> data);

    void ProtectAead(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to);
    void ProtectWithMac(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to);
    TRecordContent UnprotectAead(std::span<std::byte> record);
    TRecordContent UnprotectWithMac(std::span<std::byte> record);
    TRecordContent CheckMac(TQsContentType type, std::span<std::byte> data);

    const TCipherSuiteInfo& suite_;
    const TQsSSLProtocol version_;
    const std::unique_ptr<TSymmetricAlgorithm> cipher_;
    const SecretBytes macKey_;
    std::unique_ptr<THashAlgorithm> mac_;
    const SecretBytes iv_;  // the part of the nonce that is not sent
    std::uint64_t firstNonce_ = 0;
    std::uint64_t sequence_ = 0;
};
