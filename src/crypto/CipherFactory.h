#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "crypto/hash/Hmac.h"
#include "crypto/cipher/SymmetricAlgorithm.h"
#include "crypto/Algorithms.h"

// Algorithms by their enumeration, and their names in SSH, in key files and in certificates.
// Names compare without regard to case, object identifiers exactly. What is unknown raises EQsError.
namespace CipherFactory {

// With key and IV, ready to use.
std::unique_ptr<TSymmetricAlgorithm> CreateCipher(TQsSymmetricAlgorithm algorithm, std::span<const std::byte> key,
                                                  std::span<const std::byte> iv);
// Without a key.
std::unique_ptr<TSymmetricAlgorithm> CreateCipherEx(TQsSymmetricAlgorithmEx algorithm, TCipherMode mode);
std::unique_ptr<THashAlgorithm> CreateHash(TQsHashAlgorithm algorithm);
std::unique_ptr<THMAC> CreateHMAC(TQsHMACAlgorithm algorithm, std::span<const std::byte> key);

// In bytes.
std::size_t GetHashSize(TQsHashAlgorithm algorithm);  // 0 for haNone
std::size_t GetHMACSize(TQsHMACAlgorithm algorithm);
std::size_t GetCipherKeySize(TQsSymmetricAlgorithm algorithm);
std::size_t GetCipherBlockSize(TQsSymmetricAlgorithm algorithm);
std::size_t GetCipherIVSize(TQsSymmetricAlgorithm algorithm);

std::string_view CipherToSSHName(TQsSymmetricAlgorithm algorithm);
TQsSymmetricAlgorithm SSHNameToCipher(std::string_view name);
std::string_view HMACToSSHName(TQsHMACAlgorithm algorithm);
TQsHMACAlgorithm SSHNameToHMAC(std::string_view name);
std::string_view CompressionToSSHName(TQsCompressionAlgorithm algorithm);
TQsCompressionAlgorithm SSHNameToCompression(std::string_view name);
// keCurve25519Sha256 has two names, joined by a comma; either one leads back.
std::string_view KeyExchangeToSSHName(TQsKeyExchangeAlgorithm algorithm);
TQsKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name);

std::string_view PublicKeyAlgorithmToSSHName(TQsAsymmetricAlgorithm algorithm);
std::string PublicKeyToSSHName(TQsAsymmetricAlgorithm algorithm, TQsECName curve);
TQsAsymmetricAlgorithm SSHNameToPublicKeyAlgorithm(std::string_view name);
// The signatures offered for a host key of this kind, the preferred first, with commas between.
std::string_view HostKeyAlgorithmNames(TQsAsymmetricAlgorithm algorithm);
TQsHashAlgorithm SSHSignatureNameToHash(std::string_view name);  // haSHA1 for other names
// What a key signs with; haNone for Ed25519, which takes the message itself.
TQsHashAlgorithm GetKeyHashAlgorithm(TQsAsymmetricAlgorithm algorithm, TQsECName curve);

// Names in key files: "RSA", "SHA256"...
std::string_view PublicKeyAlgorithmToName(TQsAsymmetricAlgorithm algorithm);
TQsAsymmetricAlgorithm NameToPublicKeyAlgorithm(std::string_view name);
std::string_view HashAlgorithmToName(TQsHashAlgorithm algorithm);
TQsHashAlgorithm NameToHashAlgorithm(std::string_view name);

// An empty object identifier stands for haNone and saUnknown.
TQsHashAlgorithm OidToHashAlgorithm(std::string_view oid);
std::string_view HashAlgorithmToOid(TQsHashAlgorithm algorithm);
TQsSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid);
std::string_view SignatureAlgorithmToOid(TQsSignatureAlgorithm algorithm);   // not for saEC_...
TQsHashAlgorithm SignatureAlgorithmToHash(TQsSignatureAlgorithm algorithm);  // haNone when it names none
TQsSymmetricAlgorithm OidToCipher(std::string_view oid);
std::string_view CipherToOid(TQsSymmetricAlgorithm algorithm);

}  // namespace CipherFactory
