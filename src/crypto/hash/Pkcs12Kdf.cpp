/*
 * Derives key bytes from a password and salt by repeated hashing. The input is the salt and then
 * the password, both filled up to whole hash blocks. A part of the key is the hash of a block of
 * the purpose byte and this input, hashed again until the iterations are used up. The part then
 * changes the input for the next one, so parts can only be made in order.
 */
#include "crypto/hash/Pkcs12Kdf.h"

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

// The bytes again and again, up to a whole number of blocks.
void AppendFilled(SecretBytes& to, std::span<const std::byte> bytes, std::size_t blockSize) {
    // Rounds up: with blocks of 64, a salt of 8 bytes fills 64 and one of 65 fills 128. Empty
    // bytes give size 0, so the loop with its modulo by the length is not entered.
    const std::size_t size = (bytes.size() + blockSize - 1) / blockSize * blockSize;
    for (std::size_t i = 0; i < size; ++i) to.push_back(bytes[i % bytes.size()]);
}

// UTF-16 in big-endian order, with a zero character at the end.
SecretBytes EncodePassword(std::string_view password) {
    std::u16string text = DecodeUtf8(password);
    SecretBytes bytes(2 * text.size() + 2);
    for (std::size_t i = 0; i < text.size(); ++i) StoreBE<std::uint16_t>(&bytes[2 * i], text[i]);
    Wipe(std::as_writable_bytes(std::span(text)));
    return bytes;
}

}  // namespace

SecretBytes Pkcs12Kdf(TQsHashAlgorithm hash, Pkcs12KeyPurpose purpose, std::optional<std::string_view> password,
                      std::span<const std::byte> salt, unsigned iterations, std::size_t size) {
    // Zero would otherwise give the same key as one, since the first hash is made in any case.
    if (iterations == 0) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    const auto hasher = CipherFactory::CreateHash(hash);
    const std::size_t blockSize = hasher->BlockSize();
    const Bytes diversifier(blockSize, static_cast<std::byte>(purpose));
    SecretBytes input, result;
    AppendFilled(input, salt, blockSize);
    // An empty password still has its zero character and fills a block, while an absent one adds
    // nothing.
    if (password) AppendFilled(input, EncodePassword(*password), blockSize);

    while (result.size() < size) {
        hasher->Initialize();
        hasher->TransformBlock(diversifier);
        SecretBytes part(hasher->HashSize());
        std::ranges::copy(hasher->TransformFinalBlock(input), part.begin());
        // Starts at 1 because the hash over the input was the first iteration.
        for (unsigned i = 1; i < iterations; ++i) {
            hasher->Initialize();
            std::ranges::copy(hasher->TransformFinalBlock(part), part.begin());
        }
        result.insert(result.end(), part.begin(), part.end());

        // Every block of the input grows by the part, repeated to its length, and 1.
        for (std::size_t block = 0; block < input.size(); block += blockSize) {
            // The carry starts as the 1 to be added. Bytes go from last to first, as in a
            // big-endian number: 0xFF plus a part byte of 0x01 plus 1 is 0x101, which leaves 0x01
            // and carries 1. What is carried out of the first byte is dropped.
            unsigned carry = 1;
            for (std::size_t i = blockSize; i-- > 0;) {
                carry += std::to_integer<unsigned>(input[block + i]) + std::to_integer<unsigned>(part[i % part.size()]);
                input[block + i] = static_cast<std::byte>(carry);
                carry >>= 8;
            }
        }
    }
    result.resize(size);
    return result;
}
