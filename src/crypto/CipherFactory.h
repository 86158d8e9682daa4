#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

#include "crypto/Algorithms.h"
#include "crypto/cipher/SymmetricAlgorithm.h"
#include "crypto/hash/Hmac.h"

// Ciphers, hashes and MACs by their enumeration. What is unknown raises EQsError.
namespace CipherFactory {

// With key and IV, ready to use. saChacha20Poly1305 gives the form of SSH, which needs two of them,
// each with half of the key material.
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

}  // namespace CipherFactory

// What hashes are called: "SHA256", or as in certificates, where an empty object identifier stands for haNone. Letters compare
// without regard to case.
TQsHashAlgorithm OidToHashAlgorithm(std::string_view oid);
std::string_view HashAlgorithmToOid(TQsHashAlgorithm algorithm);
std::string_view HashAlgorithmToName(TQsHashAlgorithm algorithm);
TQsHashAlgorithm NameToHashAlgorithm(std::string_view name);

// What SSH calls ciphers and MACs, in the same way.
std::string_view CipherToSSHName(TQsSymmetricAlgorithm algorithm);
TQsSymmetricAlgorithm SSHNameToCipher(std::string_view name);
std::string_view HMACToSSHName(TQsHMACAlgorithm algorithm);
TQsHMACAlgorithm SSHNameToHMAC(std::string_view name);
