#pragma once

#include "tls/RecordCipher.h"

// The keys of TLS 1.3 (RFC 8446, section 7). One secret goes through three stages, and every other key is derived from it:
//   Tls13KeySchedule keys(hash, preSharedKey);   early: binders
//   keys.Advance(sharedSecret);                  handshake: its traffic secrets
//   keys.Advance();                              master: application traffic, resumption
class Tls13KeySchedule {
public:
    explicit Tls13KeySchedule(TQsHashAlgorithm hash, std::span<const std::byte> preSharedKey = {});

    void Advance(std::span<const std::byte> input = {});
    SecretBytes Derive(std::string_view label, std::span<const std::byte> transcriptHash) const;
    SecretBytes DeriveEmpty(std::string_view label) const;  // with the hash of nothing

private:
    SecretBytes Extract(std::span<const std::byte> salt, std::span<const std::byte> input) const;

    TQsHashAlgorithm hash_;
    SecretBytes secret_;
};

SecretBytes ExpandLabel(TQsHashAlgorithm hash, std::span<const std::byte> secret, std::string_view label,
                        std::span<const std::byte> context, std::size_t size);

// What follows from a traffic secret.
TRecordKeys DeriveTrafficKeys(const TCipherSuiteInfo& suite, std::span<const std::byte> trafficSecret);
SecretBytes NextTrafficSecret(TQsHashAlgorithm hash, std::span<const std::byte> trafficSecret);
// The body of a Finished message; with a binder key also a binder.
Bytes ComputeFinishedMac(TQsHashAlgorithm hash, std::span<const std::byte> trafficSecret,
                         std::span<const std::byte> transcriptHash);
