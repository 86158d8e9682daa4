#pragma once

#include "pki/Key.h"

// Keys as ASN.1, without a file around them.

// The SubjectPublicKeyInfo of certificates and of "PUBLIC KEY" files. Curves given by their numbers count when they are named
// ones. What cannot be read raises seWrongDataFormat, an algorithm that we do not have seInvalidPublicKeyAlgorithm.
TQsKey ImportPublicKeyInfo(std::span<const std::byte> der);
Bytes ExportPublicKeyInfo(const TQsKey& key);

// The PrivateKeyInfo of PKCS #8, not encrypted.
TQsKey ImportPrivateKeyInfo(std::span<const std::byte> der);

// The forms from before PKCS #8, one for each algorithm.
TQsKey ImportRsaPublicKey(std::span<const std::byte> der);
TQsKey ImportRsaPrivateKey(std::span<const std::byte> der);
TQsKey ImportDsaPrivateKey(std::span<const std::byte> der);
TQsKey ImportEcPrivateKey(std::span<const std::byte> der);
