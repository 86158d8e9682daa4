/*
 * Reads the plain header, decrypts the private section when a cipher is named, and builds a key
 * that must match the public one stored in front. One reader runs through the whole file, so the
 * fields have to be taken in file order: cipher, KDF, KDF options, number of keys, public key,
 * encrypted section, tag. A wrong password shows either when the cipher refuses the data or when
 * the two check numbers of the decrypted section differ.
 */
#include "pki/OpenSshKey.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/hash/BcryptPbkdf.h"
#include "pki/PasswordEncryption.h"
#include "pki/SshKey.h"

namespace {

using enum TQsErrorCode;
using enum TQsSymmetricAlgorithm;

// The length is given because the final zero belongs to the mark: 14 letters and the zero make 15.
// Without it the view would end before the zero.
constexpr std::string_view Magic("openssh-key-v1\0", 15);
constexpr std::uint32_t MaxRounds = 10'000;  // a minute of work

struct NamedCipher {
    std::string_view Name;
    TQsSymmetricAlgorithm Algorithm;
};
constexpr NamedCipher Ciphers[] = {
    {"aes256-ctr", saAES256_ctr},
    {"aes192-ctr", saAES192_ctr},
    {"aes128-ctr", saAES128_ctr},
    {"aes256-cbc", saAES256_cbc},
    {"aes192-cbc", saAES192_cbc},
    {"aes128-cbc", saAES128_cbc},
    {"aes256-gcm@openssh.com", saAES256_gcm},
    {"aes128-gcm@openssh.com", saAES128_gcm},
    {"3des-cbc", saTripleDES_cbc},
    {"chacha20-poly1305@openssh.com", saChacha20Poly1305},
};

// Gives key and IV in one piece, so `size` is the sum of both. The options hold the salt and then
// the rounds.
SecretBytes DeriveKey(std::string_view kdf, std::span<const std::byte> options, std::string_view password, std::size_t size) {
    if (kdf != "bcrypt") throw EQsError(seUnsupportedKeyEncryption);
    TSSHDataReader reader(options);
    const auto salt = reader.ReadString();
    const std::uint32_t rounds = reader.ReadUInt32();
    reader.Finish();
    // The rounds come from the file, so they are checked before the slow work starts.
    if (salt.empty() || rounds == 0 || rounds > MaxRounds) throw EQsError(seUnsupportedBCryptParameters);
    return BcryptPbkdf(AsBytes(password), salt, rounds, size);
}

// ChaCha20 has the form of SSH packets here, as if this were the first one and had no length.
bool DecryptChaCha(std::span<const std::byte> key, std::span<std::byte> data, std::span<const std::byte> tag) {
    TCipher_Chacha20Poly1305 cipher;
    cipher.PlainPoly1305 = true;
    cipher.SetKey(key);
    cipher.SetIV(Bytes(12));
    // The tag covers the encrypted bytes, so it has to be computed before DecryptInPlace
    // overwrites them. On a mismatch the data stays encrypted.
    if (ConstantTimeCompare(cipher.ComputeTag(data), tag) != 0) return false;
    cipher.DecryptInPlace(data);
    return true;
}

// `tag` is what authenticated ciphers have written behind the data. False when it does not fit.
bool Decrypt(TQsSymmetricAlgorithm algorithm, std::span<const std::byte> key, std::span<const std::byte> iv,
             std::span<std::byte> data, std::span<const std::byte> tag) {
    if (algorithm == saChacha20Poly1305) return DecryptChaCha(key, data, tag);
    const auto cipher = CipherFactory::CreateCipher(algorithm, key, iv);
    // Must be set before decryption, because a mismatch comes out of DecryptInPlace as an
    // exception. Any EQsError from there turns into false, and the caller reports a wrong
    // password.
    cipher->SetExpectedTag(tag);
    try {
        cipher->DecryptInPlace(data);
    } catch (const EQsError&) {
        return false;
    }
    return true;
}

SecretBytes DecryptSection(TSSHDataReader& reader, std::string_view cipherName, std::string_view kdf,
                           std::span<const std::byte> kdfOptions, std::string_view password) {
    const auto encrypted = reader.ReadString();
    // The tag stands behind the section and is not counted in its length, so it is whatever is
    // left.
    const auto tag = reader.ReadToEnd();
    SecretBytes section(encrypted.begin(), encrypted.end());
    // Without a cipher the password is ignored, even when one was given.
    if (cipherName == "none") return section;

    const auto* cipher = std::ranges::find(Ciphers, cipherName, &NamedCipher::Name);
    if (cipher == std::end(Ciphers)) throw EQsError(seUnsupportedKeyEncryption);
    if (password.empty()) throw EQsError(sePasswordNotSpecified);
    const bool isChaCha = cipher->Algorithm == saChacha20Poly1305;
    const std::size_t keySize = CipherFactory::GetCipherKeySize(cipher->Algorithm);
    // The second key is not passed on to the cipher, but its 32 bytes must still be asked for:
    // bcrypt's KDF spreads its blocks over the whole output, so a shorter request would change the
    // first key too.
    const std::size_t ivSize = isChaCha ? 32 : CipherFactory::GetCipherIVSize(cipher->Algorithm);  // its second key
    const SecretBytes derived = DeriveKey(kdf, kdfOptions, password, keySize + ivSize);
    // For aes256-ctr 48 bytes are derived: the first 32 are the key, the last 16 the IV.
    const auto key = std::span(derived).first(keySize), iv = std::span(derived).subspan(keySize);
    if (!Decrypt(cipher->Algorithm, key, iv, section, tag)) RaiseWrongPassword();
    return section;
}

TQsKey ReadPrivateKey(TSSHDataReader& reader) {
    const std::string_view name = reader.ReadText();
    if (name == "ssh-rsa") {
        TRsaPrivateKey key;
        // The list follows the order of the file, with InverseOfQ before the primes. Another order
        // would still read without error but fill the wrong numbers.
        for (TBigInteger* number : {&key.Public.Modulus, &key.Public.Exponent, &key.Exponent, &key.InverseOfQ, &key.P, &key.Q}) {
            *number = reader.ReadMPInt();
        }
        return CompleteRsaKey(std::move(key));
    }
    if (name == "ssh-dss") {
        TDsaPrivateKey key;
        for (TBigInteger* number : {&key.Public.P, &key.Public.Q, &key.Public.G, &key.Public.Y, &key.X})
            *number = reader.ReadMPInt();
        return TQsKey(std::move(key));
    }
    TEcKey key;
    key.Curve = CurveBySSHKeyName(name);
    // Skipping this for the other curves would make the curve name pass for the point.
    if (key.Curve != TQsECName::x25519) reader.ReadText();  // the curve once more
    const auto point = reader.ReadString();
    auto value = reader.ReadString();
    // A value of 64 bytes keeps its first 32. The minimum keeps first() within a shorter value.
    if (key.Curve == TQsECName::x25519) value = value.first(std::min<std::size_t>(value.size(), 32));  // the point follows
    key.PublicPoint.assign(point.begin(), point.end());
    key.PrivateValue.assign(value.begin(), value.end());
    return TQsKey(std::move(key));
}

// Two equal numbers in front show that the password was right; 1, 2, 3... fill the last block.
TQsKey ReadPrivateSection(std::span<const std::byte> data) {
    TSSHDataReader reader(data);
    // Ciphers without a tag decrypt to garbage under a wrong password, and this stops it before it
    // is parsed as a key. Which of the two is read first does not matter.
    if (reader.ReadUInt32() != reader.ReadUInt32()) RaiseWrongPassword();
    TQsKey key = ReadPrivateKey(reader);
    reader.ReadString();  // a comment
    // Three bytes left over must be 1, 2, 3. No padding at all is accepted too.
    for (std::uint8_t number = 1; reader.GetRest() > 0; ++number) {
        if (reader.ReadByte() != number) throw EQsError(seWrongDataFormat);
    }
    return key;
}

}  // namespace

TQsKey ImportOpenSSHPrivateKey(std::span<const std::byte> data, std::string_view password) {
    if (!AsText(data).starts_with(Magic)) throw EQsError(seWrongDataFormat);
    TSSHDataReader reader(data.subspan(Magic.size()));
    const std::string_view cipherName = reader.ReadText(), kdf = reader.ReadText();
    const auto kdfOptions = reader.ReadString();
    // The number of keys: files with more than one are refused.
    if (reader.ReadUInt32() != 1) throw EQsError(seWrongDataFormat);
    const TQsKey publicKey = ImportSSHPublicKeyBlob(reader.ReadString());
    // The decrypted section is a temporary that lives until the end of this statement, long enough
    // for the reader inside ReadPrivateSection.
    const TQsKey key = ReadPrivateSection(DecryptSection(reader, cipherName, kdf, kdfOptions, password));
    // The public key in front is not encrypted, so this shows whether both halves belong together.
    if (!key.EqualsPublic(publicKey)) throw EQsError(seBrokenKey);
    return key;
}
