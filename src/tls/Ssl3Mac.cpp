#include "tls/Ssl3Mac.h"

std::span<const std::byte> Ssl3Mac(THashAlgorithm& hash, std::span<const std::byte> secret,
                                   std::initializer_list<std::span<const std::byte>> data) {
    const auto absorbSecret = [&](int pad) {
        hash.TransformBlock(secret);
        hash.TransformBlock(Bytes(hash.HashSize() == 16 ? 48 : 40, static_cast<std::byte>(pad)));  // MD5 or SHA-1
    };
    absorbSecret(0x36);
    for (const auto part : data) hash.TransformBlock(part);
    hash.TransformFinalBlock();
    const SecretBytes inner(hash.Hash().begin(), hash.Hash().end());
    hash.Initialize();
    absorbSecret(0x5C);
    return hash.TransformFinalBlock(inner);
}
