/*
 * Derives keys with HMAC: HkdfExtract makes one from salt and secret, and HkdfExpand chains HMACs
 * under such a key until there are enough bytes.
 */
#include "crypto/hash/Hkdf.h"

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"

SecretBytes HkdfExtract(TQsHashAlgorithm hash, std::span<const std::byte> salt, std::span<const std::byte> secret) {
    SecretBytes key(CipherFactory::GetHashSize(hash));
    // The salt is the HMAC key and the secret is the message, not the other way round.
    THMAC(*CipherFactory::CreateHash(hash), salt).ComputeHash(secret, key);
    return key;
}

SecretBytes HkdfExpand(TQsHashAlgorithm hash, std::span<const std::byte> key, std::span<const std::byte> info, std::size_t size) {
    THMAC mac(*CipherFactory::CreateHash(hash), key);
    // The part number is one byte, so this limit keeps it from wrapping to 0.
    if (size > 255 * mac.HashSize()) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    SecretBytes result;
    result.reserve(size + mac.HashSize());
    for (std::byte number{1}; result.size() < size; number = static_cast<std::byte>(std::to_integer<int>(number) + 1)) {
        // Each part stands at the beginning of the message for the next one.
        if (!result.empty()) mac.TransformBlock(std::span(result).last(mac.HashSize()));
        mac.TransformBlock(info);
        const auto part = mac.TransformFinalBlock({&number, 1});
        result.insert(result.end(), part.begin(), part.end());
        mac.Initialize();
    }
    // 42 bytes with SHA-256 take two parts, 64 bytes, cut here.
    result.resize(size);
    return result;
}
