#pragma once

#include "tls/RecordCipher.h"

// The keys of SSL 3.0 and TLS 1.0 to 1.2: from the secret of the key exchange to those of both directions.

struct TKeyBlock {
    TRecordKeys Client, Server;
};

// The pseudo-random function of the version: as many bytes as asked for. `hash` counts from TLS 1.2 on.
SecretBytes PseudoRandom(TQsSSLProtocol version, TQsHashAlgorithm hash, std::span<const std::byte> secret, std::string_view label,
                         std::span<const std::byte> seed, std::size_t size);

// `randoms` are those of both hellos, the client's first. With the extended master secret the transcript takes their place.
SecretBytes DeriveMasterSecret(TQsSSLProtocol version, const TCipherSuiteInfo& suite, std::span<const std::byte> preMasterSecret,
                               std::span<const std::byte> randoms);
SecretBytes DeriveExtendedMasterSecret(TQsSSLProtocol version, const TCipherSuiteInfo& suite,
                                       std::span<const std::byte> preMasterSecret, std::span<const std::byte> transcriptHash);
TKeyBlock DeriveKeyBlock(TQsSSLProtocol version, const TCipherSuiteInfo& suite, std::span<const std::byte> masterSecret,
                         std::span<const std::byte> randoms);
