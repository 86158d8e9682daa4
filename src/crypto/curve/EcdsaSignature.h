#pragma once

#include "crypto/curve/EcCryptography.h"
#include "crypto/math/BigInteger.h"

struct TEcdsaSignature {
    TBigInteger R, S;
};

// The number that is signed for a hash: as many of its leading bits as the order of the group has.
TBigInteger NumberOfHash(std::span<const std::byte> hash, std::size_t orderBits);

// Two INTEGERs in a SEQUENCE, or two mpints of SSH.
Bytes EncodeEcdsaSignature(const TEcdsaSignature& signature, TQsSignatureForm form);
// Raises seWrongDataFormat, or seUnexpectedEOP where SSH data is too short.
TEcdsaSignature DecodeEcdsaSignature(std::span<const std::byte> signature, TQsSignatureForm form);
