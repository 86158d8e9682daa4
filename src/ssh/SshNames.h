#pragma once

#include <string_view>

#include "crypto/CipherFactory.h"

// What SSH calls the algorithms it negotiates; names of ciphers and MACs are beside CipherFactory, those of keys in
// pki/AlgorithmOids.h. Letters compare without regard to case. What is unknown raises EQsError.

std::string_view CompressionToSSHName(TQsCompressionAlgorithm algorithm);
TQsCompressionAlgorithm SSHNameToCompression(std::string_view name);
// keCurve25519Sha256 has two names, joined by a comma; either one leads back.
std::string_view KeyExchangeToSSHName(TQsKeyExchangeAlgorithm algorithm);
TQsKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name);

// The signatures offered for a host key of this kind, the preferred first, with commas between.
std::string_view HostKeyAlgorithmNames(TQsAsymmetricAlgorithm algorithm);
TQsHashAlgorithm SSHSignatureNameToHash(std::string_view name);  // haSHA1 for other names
// What a key signs with when nothing else was agreed; haNone for Ed25519, which takes the message itself.
TQsHashAlgorithm GetKeyHashAlgorithm(TQsAsymmetricAlgorithm algorithm, TQsECName curve);
