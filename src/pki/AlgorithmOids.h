#pragma once

#include <string>
#include <string_view>

#include "crypto/CipherFactory.h"

// What certificates and key files call keys, signatures and ciphers; hashes are beside CipherFactory. Letters compare without
// regard to case. What is unknown raises EQsError.

TQsSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid);         // an empty one stands for saUnknown
std::string_view SignatureAlgorithmToOid(TQsSignatureAlgorithm algorithm);   // not for saEC_...
TQsHashAlgorithm SignatureAlgorithmToHash(TQsSignatureAlgorithm algorithm);  // haNone when it names none
TQsSymmetricAlgorithm OidToCipher(std::string_view oid);
std::string_view CipherToOid(TQsSymmetricAlgorithm algorithm);

// "RSA"...
std::string_view PublicKeyAlgorithmToName(TQsAsymmetricAlgorithm algorithm);
TQsAsymmetricAlgorithm NameToPublicKeyAlgorithm(std::string_view name);

// "ssh-rsa", "ecdsa-sha2-nistp256"... in the keys of SSH; without the curve just "ecdsa".
std::string PublicKeyToSSHName(TQsAsymmetricAlgorithm algorithm, TQsECName curve);
std::string_view PublicKeyAlgorithmToSSHName(TQsAsymmetricAlgorithm algorithm);
TQsAsymmetricAlgorithm SSHNameToPublicKeyAlgorithm(std::string_view name);
