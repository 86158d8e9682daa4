/*
 * Stretches a password into a key by running an expensive Blowfish-based function many times.
 * BcryptPbkdf hashes the password once, then makes 32-byte parts one after another, each from the
 * salt with the part's number behind it. Within a part, Bcrypt is called once per round and its
 * outputs are XORed together. The parts are spread over the whole result, not laid down one behind
 * the other.
 */
#include "crypto/hash/BcryptPbkdf.h"

#include "crypto/QsError.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/hash/Hash.h"

namespace {

constexpr std::size_t PartSize = 32;
using Part = Secret<std::array<std::byte, PartSize>>;
using Digest = Secret<std::array<std::byte, 64>>;

Digest Sha512(std::span<const std::byte> data) {
    Digest digest;
    THash_SHA2_512().ComputeHash(data, digest);
    return digest;
}

Part Bcrypt(const Digest& password, const Digest& salt) {
    TCipher_BlowfishLE cipher;
    cipher.SetMode(TCipherMode::cmECB);
    // The salted expansion has to come first: the 128 plain ones below build on the state it
    // leaves.
    cipher.ExpandKeySalted(password, salt);
    for (int i = 0; i < 64; ++i) {
        cipher.ExpandKey(salt);
        cipher.ExpandKey(password);
    }
    // The text is read in big-endian words and written in little-endian ones.
    Part part;
    const auto text = AsBytes("OxychromaticBlowfishSwatDynamite");
    for (std::size_t i = 0; i < PartSize; i += 4) StoreLE<std::uint32_t>(&part[i], LoadBE<std::uint32_t>(&text[i]));
    for (int i = 0; i < 64; ++i) cipher.EncryptInPlace(part);
    return part;
}

}  // namespace

SecretBytes BcryptPbkdf(std::span<const std::byte> password, std::span<const std::byte> salt, unsigned rounds, std::size_t size) {
    constexpr std::size_t MaxSize = PartSize * PartSize;
    // This also keeps the number of parts between 1 and 32.
    if (rounds == 0 || password.empty() || salt.empty() || size == 0 || size > MaxSize)
        throw EQsError(TQsErrorCode::seUnsupportedBCryptParameters);

    const Digest key = Sha512(password);
    Bytes numberedSalt(salt.begin(), salt.end());
    numberedSalt.resize(salt.size() + 4);
    const std::size_t parts = (size + PartSize - 1) / PartSize;
    SecretBytes result(size);
    for (std::size_t part = 0; part < parts; ++part) {
        StoreBE<std::uint32_t>(&numberedSalt[salt.size()], static_cast<std::uint32_t>(part + 1));
        Part next = Bcrypt(key, Sha512(numberedSalt)), sum = next;
        for (unsigned round = 1; round < rounds; ++round) {
            // The next salt is the hash of the last output alone, not of the running sum.
            next = Bcrypt(key, Sha512(next));
            XorBytes(sum.data(), next);
        }
        // For 48 bytes there are 2 parts: the first fills places 0, 2 to 46, the second 1, 3 to
        // 47. As parts is size / 32 rounded up, i stays below 32.
        for (std::size_t i = 0; part + i * parts < size; ++i) result[part + i * parts] = sum[i];
    }
    return result;
}
