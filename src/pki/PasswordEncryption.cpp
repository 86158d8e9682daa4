/*
 * Derives a key and mostly an IV from a password, by the rules that an algorithm identifier or a
 * DEK-Info line names, and decrypts with them. DecryptByPassword looks the identifier up and hands
 * its parameters to the PBES2, PBES1 or PKCS #12 routine; DecryptByDekInfo does its own
 * derivation. Block ciphers all end in DecryptPadded, where the padding is the only sign of a
 * wrong password. Parameters are consumed in order from a DerReader, so the reads cannot be
 * rearranged.
 */
#include "pki/PasswordEncryption.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/hash/Pbkdf2.h"
#include "crypto/hash/Pkcs12Kdf.h"
#include "runtime/Text.h"

namespace {

using enum TQsErrorCode;
using enum TQsHashAlgorithm;
using enum TQsSymmetricAlgorithmEx;

constexpr std::string_view Pbes2Oid = "1.2.840.113549.1.5.13", Pbkdf2Oid = "1.2.840.113549.1.5.12", Rc2Oid = "1.2.840.113549.3.2";
constexpr int MaxIterations = 10'000'000;  // seconds of work

[[noreturn]] void RaiseUnsupported() { throw EQsError(seUnsupportedKeyEncryption); }

// One table for two lookups: PBES2 searches by Oid, DEK-Info by DekName. KeySize is in bytes, and
// for RC2 a PBES2 file may replace it.
struct NamedCipher {
    std::string_view Oid, DekName;
    TQsSymmetricAlgorithmEx Algorithm;
    std::size_t KeySize;
};
constexpr NamedCipher Ciphers[] = {
    {"2.16.840.1.101.3.4.1.2", "AES-128-CBC", sa_AES128, 16},
    {"2.16.840.1.101.3.4.1.22", "AES-192-CBC", sa_AES192, 24},
    {"2.16.840.1.101.3.4.1.42", "AES-256-CBC", sa_AES256, 32},
    {"1.2.840.113549.3.7", "DES-EDE3-CBC", sa_TripleDES, 24},
    {"1.3.14.3.2.7", "DES-CBC", sa_DES, 8},
    {Rc2Oid, "RC2-CBC", sa_RC2, 16},
};

// Hash, cipher and key size in one identifier.
struct FixedScheme {
    std::string_view Oid;
    TQsHashAlgorithm Hash;
    TQsSymmetricAlgorithmEx Algorithm;
    // In bytes. DecryptPkcs12 asks the KDF for this many; DecryptPbes1 takes 8 without looking
    // here.
    std::size_t KeySize;
};
constexpr FixedScheme Pbes1Schemes[] = {
    {"1.2.840.113549.1.5.1", haMD2, sa_DES, 8},   {"1.2.840.113549.1.5.3", haMD5, sa_DES, 8},
    {"1.2.840.113549.1.5.4", haMD2, sa_RC2, 8},   {"1.2.840.113549.1.5.6", haMD5, sa_RC2, 8},
    {"1.2.840.113549.1.5.10", haSHA1, sa_DES, 8}, {"1.2.840.113549.1.5.11", haSHA1, sa_RC2, 8},
};

// Triple DES with 16 bytes is the form with two keys. The sizes of 5 bytes are 40-bit keys.
constexpr FixedScheme Pkcs12Schemes[] = {
    {"1.2.840.113549.1.12.1.1", haSHA1, sa_RC4, 16},       {"1.2.840.113549.1.12.1.2", haSHA1, sa_RC4, 5},
    {"1.2.840.113549.1.12.1.3", haSHA1, sa_TripleDES, 24}, {"1.2.840.113549.1.12.1.4", haSHA1, sa_TripleDES, 16},
    {"1.2.840.113549.1.12.1.5", haSHA1, sa_RC2, 16},       {"1.2.840.113549.1.12.1.6", haSHA1, sa_RC2, 5},
};

// `column` selects the member to compare, so the same search serves Oid and DekName. The result
// points into the static table, or is null when no row fits.
template <class Row, std::size_t Count>
const Row* Find(const Row (&rows)[Count], std::string_view Row::*column, std::string_view name) {
    const Row* row = std::ranges::find(rows, name, column);
    return row == std::end(rows) ? nullptr : row;
}

// The count comes from the file. As it ends up between 1 and MaxIterations, callers can cast it to
// unsigned without a change of value.
int ReadIterations(DerReader& reader) {
    const int iterations = reader.ReadSmallInteger();
    if (iterations < 1 || iterations > MaxIterations) RaiseUnsupported();
    return iterations;
}

// CBC, with the padding that says how long it is.
SecretBytes DecryptPadded(TQsSymmetricAlgorithmEx algorithm, std::span<const std::byte> key, std::span<const std::byte> iv,
                          std::span<const std::byte> data) {
    const auto cipher = CipherFactory::CreateCipherEx(algorithm, TCipherMode::cmCBC);
    const std::size_t blockSize = cipher->Info().BlockSize;
    // Empty data must stop here, because content.back() below needs at least one byte. Whole
    // blocks are needed for CBC.
    if (iv.size() != blockSize || data.empty() || data.size() % blockSize != 0) throw EQsError(seWrongDataFormat);
    cipher->SetKey(key);
    cipher->SetIV(iv);
    SecretBytes content(data.begin(), data.end());
    cipher->DecryptInPlace(content);

    // With blocks of 8, content of 5 bytes ends in 3, 3, 3, and content of 8 bytes is followed by
    // a whole block of eights. So there is at least one byte to remove.
    const auto padding = std::to_integer<std::size_t>(content.back());
    // The range is tested first, so that last() cannot reach beyond the content, which is at least
    // one block long.
    const bool isSound =
        padding >= 1 && padding <= blockSize &&
        std::ranges::all_of(std::span(content).last(padding), [&](std::byte byte) { return byte == content.back(); });
    // Garbage that happens to end in 1 passes, which is about one wrong password in 256.
    if (!isSound) RaiseWrongPassword();
    content.resize(content.size() - padding);
    return content;
}

TQsHashAlgorithm ReadPrf(DerReader& parameters) {
    // PBKDF2 leaves the function out when it is the default, HMAC with SHA-1. The optional key
    // length must have been read before, or it would be taken for the function.
    if (parameters.AtEnd()) return haSHA1;
    DerReader prf = parameters.Enter();
    static constexpr std::pair<std::string_view, TQsHashAlgorithm> Known[] = {
        {"1.2.840.113549.2.7", haSHA1},      {"1.2.840.113549.2.8", haSHA2_224},  {"1.2.840.113549.2.9", haSHA2_256},
        {"1.2.840.113549.2.10", haSHA2_384}, {"1.2.840.113549.2.11", haSHA2_512},
    };
    const std::string oid = prf.ReadOid();
    for (const auto& [known, hash] : Known)
        if (oid == known) return hash;
    RaiseUnsupported();
}

SecretBytes DecryptPbes2(DerReader parameters, std::span<const std::byte> data, std::string_view password) {
    DerReader derivation = parameters.Enter(), encryption = parameters.Enter();
    if (derivation.ReadOid() != Pbkdf2Oid) RaiseUnsupported();
    const NamedCipher* cipher = Find(Ciphers, &NamedCipher::Oid, encryption.ReadOid());
    if (cipher == nullptr) RaiseUnsupported();
    std::size_t keySize = cipher->KeySize;

    DerReader pbkdf2 = derivation.Enter();
    const auto salt = pbkdf2.Read(DerTag::OctetString);
    const auto iterations = static_cast<unsigned>(ReadIterations(pbkdf2));
    // The key length is optional. Ciphers with a fixed size accept it only when it repeats the
    // size from the table, while RC2 takes its size from here.
    if (pbkdf2.NextIs(DerTag::Integer)) {
        const int size = pbkdf2.ReadSmallInteger();
        if (cipher->Algorithm != sa_RC2 && static_cast<std::size_t>(size) != keySize) throw EQsError(seWrongDataFormat);
        keySize = static_cast<std::size_t>(size);
    }
    const TQsHashAlgorithm hash = ReadPrf(pbkdf2);

    if (cipher->Algorithm == sa_RC2) {
        // The number stands for the effective bits of the key. Only keys that use all of theirs occur.
        encryption = encryption.Enter();
        // A missing number counts as 0, which fits no key size below and is refused. A key of 16
        // bytes, 128 bits, needs 58.
        const int version = encryption.NextIs(DerTag::Integer) ? encryption.ReadSmallInteger() : 0;
        if (version != (keySize == 5 ? 160 : keySize == 8 ? 120 : keySize == 16 ? 58 : -1)) RaiseUnsupported();
    }
    // For RC2 the IV follows the number inside the sequence entered above; for the others it is
    // the whole parameter.
    const auto iv = encryption.Read(DerTag::OctetString);
    return DecryptPadded(cipher->Algorithm, Pbkdf2(hash, AsBytes(password), salt, iterations, keySize), iv, data);
}

// One hash over and over; its first half is the key, its second the IV.
SecretBytes DecryptPbes1(const FixedScheme& scheme, DerReader parameters, std::span<const std::byte> data,
                         std::string_view password) {
    const auto salt = parameters.Read(DerTag::OctetString);
    const int iterations = ReadIterations(parameters);
    const auto hash = CipherFactory::CreateHash(scheme.Hash);
    // The first round covers the password and then the salt; later rounds cover only the previous
    // hash.
    hash->TransformBlock(AsBytes(password));
    hash->TransformFinalBlock(salt);
    SecretBytes derived(hash->Hash().begin(), hash->Hash().end());
    hash->Initialize();
    // Starts at 1 because the first round is done: a count of 1000 leaves 999 here.
    for (int i = 1; i < iterations; ++i) hash->ComputeHash(derived, derived);
    // MD2 and MD5 give exactly the 16 bytes used here. Of the 20 from SHA-1 the last four are
    // dropped.
    return DecryptPadded(scheme.Algorithm, std::span(derived).first(8), std::span(derived).subspan(8, 8), data);
}

SecretBytes DecryptPkcs12(const FixedScheme& scheme, DerReader parameters, std::span<const std::byte> data,
                          std::optional<std::string_view> password) {
    const auto salt = parameters.Read(DerTag::OctetString);
    const auto iterations = static_cast<unsigned>(ReadIterations(parameters));
    // The purpose goes into the derivation, so key and IV differ although password, salt and count
    // are the same.
    const SecretBytes key = Pkcs12Kdf(scheme.Hash, Pkcs12KeyPurpose::Encryption, password, salt, iterations, scheme.KeySize);
    if (scheme.Algorithm != sa_RC4) {
        // Triple DES and RC2 both have blocks of 8 bytes, hence the fixed IV size.
        return DecryptPadded(scheme.Algorithm, key, Pkcs12Kdf(scheme.Hash, Pkcs12KeyPurpose::IV, password, salt, iterations, 8),
                             data);
    }
    // RC4 has neither IV nor padding, so a wrong password is not noticed here and the result is
    // garbage.
    SecretBytes content(data.begin(), data.end());
    const auto cipher = CipherFactory::CreateCipherEx(sa_RC4, TCipherMode::cmECB);
    cipher->SetKey(key);
    cipher->DecryptInPlace(content);
    return content;
}

}  // namespace

// Shared with the OpenSSH import, so that a wrong password gives the same error for both.
void RaiseWrongPassword() { throw EQsError(seBadKeyData, "Could not import key from the data: the password is wrong"); }

SecretBytes DecryptByPassword(std::span<const std::byte> algorithm, std::span<const std::byte> data,
                              std::optional<std::string_view> password) {
    DerReader whole(algorithm);
    DerReader identifier = whole.Enter();
    const std::string oid = identifier.ReadOid();
    // For PBES2 and PBES1 no password counts as an empty one. Only the PKCS #12 schemes receive
    // the difference.
    if (oid == Pbes2Oid) return DecryptPbes2(identifier.Enter(), data, password.value_or(""));
    if (const FixedScheme* scheme = Find(Pbes1Schemes, &FixedScheme::Oid, oid)) {
        return DecryptPbes1(*scheme, identifier.Enter(), data, password.value_or(""));
    }
    if (const FixedScheme* scheme = Find(Pkcs12Schemes, &FixedScheme::Oid, oid)) {
        return DecryptPkcs12(*scheme, identifier.Enter(), data, password);
    }
    RaiseUnsupported();
}

SecretBytes DecryptByDekInfo(std::string_view info, std::span<const std::byte> data, std::string_view password) {
    // FetchToken takes the name off the front, so `info` holds only the IV afterwards.
    const NamedCipher* cipher = Find(Ciphers, &NamedCipher::DekName, UpperAscii(Trim(FetchToken(info, ","))));
    if (cipher == nullptr) RaiseUnsupported();
    info = Trim(info);
    Bytes iv(info.size() / 2);
    // Two digits make a byte, so 32 digits give the 16 of AES. At least 8 are needed because the
    // derivation below uses the first 8; DecryptPadded compares the full size with the block.
    if (iv.size() < 8 || DecodeHex(info, iv) != iv.size()) throw EQsError(seWrongDataFormat);

    // MD5 of what came before, the password and the first half of the IV, until there is enough.
    SecretBytes key;
    const auto hash = CipherFactory::CreateHash(haMD5);
    // MD5 gives 16 bytes a round. AES-256 needs two rounds for its 32; triple DES also runs two
    // and is then cut to 24.
    while (key.size() < cipher->KeySize) {
        hash->Initialize();
        // Only the last hash goes in, not the whole key so far. The first round has none.
        if (!key.empty()) hash->TransformBlock(std::span(key).last(hash->HashSize()));
        hash->TransformBlock(AsBytes(password));
        const auto part = hash->TransformFinalBlock(std::span(iv).first(8));
        key.insert(key.end(), part.begin(), part.end());
    }
    key.resize(cipher->KeySize);
    return DecryptPadded(cipher->Algorithm, key, iv, data);
}
