/*
 * Turns a ".ppk" text into a key in one forward pass. PuttyReader hands out the fields in file
 * order, so the calls in ImportPuttyPrivateKey must follow that order: the derivation settings of
 * version 3 stand between the public and the private lines, and the keys are therefore derived
 * between these two reads. The private part is then decrypted in place and checked against the
 * MAC. MakeKey joins it with the public part once the MAC has matched.
 */
#include "pki/PuttyKey.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "crypto/hash/Argon2.h"
#include "crypto/hash/Hash.h"
#include "pki/PasswordEncryption.h"
#include "pki/Pem.h"
#include "pki/SshKey.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

using enum TQsErrorCode;

constexpr std::string_view FirstField = "PuTTY-User-Key-File-";
constexpr std::uint64_t MaxWork = 50'000'000;  // kilobytes to go through: half a minute

// "Name: value" lines in a fixed order. Some values are the number of the Base64 lines that follow.
class PuttyReader {
public:
    explicit PuttyReader(std::string_view text) : rest_(text) {}

    // Cuts one line off the text and returns what stands behind ": ", so "Encryption: none" gives
    // "none". Another name than the expected one raises seWrongDataFormat, which also holds for a
    // field that is missing or out of order.
    std::string_view Take(std::string_view name) {
        std::string_view line = TakeLine();
        if (FetchToken(line, ": ") != name) throw EQsError(seWrongDataFormat);
        return line;
    }
    std::uint32_t TakeNumber(std::string_view name) {
        const auto number = TryParseDecimal<std::uint32_t>(Take(name));
        if (!number) throw EQsError(seWrongDataFormat);
        return *number;
    }
    Bytes TakeHex(std::string_view name) {
        const std::string_view hex = Take(name);
        Bytes bytes(hex.size() / 2);
        // An odd number of digits fails here too: 5 digits give room for 2 bytes, and 2 * 2 is not
        // 5.
        if (DecodeHex(hex, bytes) * 2 != hex.size()) throw EQsError(seWrongDataFormat);
        return bytes;
    }
    SecretBytes TakeBase64(std::string_view name) {
        std::uint32_t count = TakeNumber(name);
        // The lines are skipped one by one, then the stretch between the old and the new position
        // is decoded in one piece, line ends included. A count larger than what is left stops at
        // the end of the text.
        const std::string_view from = rest_;
        while (count-- > 0 && !rest_.empty()) TakeLine();
        return DecodeSecretBase64(from.substr(0, from.size() - rest_.size()));
    }

private:
    std::string_view TakeLine() {
        const std::string_view line = FetchToken(rest_, "\n");
        return line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
    }

    std::string_view rest_;
};

// For an unencrypted file of version 3 these stay empty.
struct PuttyKeys {
    SecretBytes Cipher, IV, Mac;
};

// Version 2: SHA-1 of the password with something in front of it.
PuttyKeys DeriveKeys2(std::string_view password) {
    const auto hash = [&](std::string_view salt) {
        THash_SHA1 sha1;
        sha1.TransformBlock(AsBytes(salt));
        const auto digest = sha1.TransformFinalBlock(AsBytes(password));
        return SecretBytes(digest.begin(), digest.end());
    };
    // One SHA-1 digest has 20 bytes, so 12 bytes of a second one fill up the 32 that AES-256
    // needs. The length 4 is given because the literals contain zero bytes, at which a string_view
    // made without it would end.
    PuttyKeys keys{hash(std::string_view("\0\0\0\0", 4)), SecretBytes(16), hash("putty-private-key-file-mac-key")};
    const SecretBytes second = hash(std::string_view("\0\0\0\1", 4));
    keys.Cipher.insert(keys.Cipher.end(), second.begin(), second.begin() + 12);
    return keys;
}

PuttyKeys DeriveKeys3(PuttyReader& reader, std::string_view password) {
    static constexpr std::pair<std::string_view, Argon2Type> types[] = {
        {"Argon2id", Argon2Type::Argon2id}, {"Argon2i", Argon2Type::Argon2i}, {"Argon2d", Argon2Type::Argon2d}};
    const auto* type = std::ranges::find(types, reader.Take("Key-Derivation"), &std::pair<std::string_view, Argon2Type>::first);
    if (type == std::end(types)) throw EQsError(seUnsupportedKeyEncryption);
    Argon2Parameters parameters{.Type = type->second};
    parameters.Memory = reader.TakeNumber("Argon2-Memory");
    parameters.Passes = reader.TakeNumber("Argon2-Passes");
    parameters.Lanes = reader.TakeNumber("Argon2-Parallelism");
    // These numbers come from the file, so they are checked before Argon2 starts. The product is
    // taken in 64 bits, as two 32-bit numbers can overflow: 1048576 kilobytes with 47 passes make
    // 49283072 and go through, 48 passes make 50331648 and are refused.
    if (std::uint64_t{parameters.Memory} * parameters.Passes > MaxWork) throw EQsError(seUnsupportedKeyEncryption);
    // The 80 bytes are split into 32 for the cipher key, 16 for the IV and 32 for the MAC key.
    const SecretBytes derived = Argon2(parameters, AsBytes(password), reader.TakeHex("Argon2-Salt"), 80);
    return {{derived.begin(), derived.begin() + 32},
            {derived.begin() + 32, derived.begin() + 48},
            {derived.begin() + 48, derived.end()}};
}

// The private part has no algorithm name of its own, so the public key decides how it is read.
// What stands behind the numbers is not looked at, since an encrypted part is filled up to a
// multiple of 16 bytes.
TQsKey MakeKey(const TQsKey& publicKey, std::span<const std::byte> privatePart) {
    TSSHDataReader reader(privatePart);
    if (const TRsaPublicKey* rsa = publicKey.GetRsaPublic()) {
        TRsaPrivateKey key{.Public = *rsa};
        for (TBigInteger* number : {&key.Exponent, &key.P, &key.Q, &key.InverseOfQ}) *number = reader.ReadMPInt();
        return CompleteRsaKey(std::move(key));
    }
    if (const TDsaPublicKey* dsa = publicKey.GetDsaPublic()) return TQsKey(TDsaPrivateKey{*dsa, reader.ReadMPInt()});
    const auto value = reader.ReadString();
    TEcKey key = *publicKey.GetEC();
    key.PrivateValue.assign(value.begin(), value.end());
    if (key.Curve == TQsECName::x25519 && value.size() < 32) key.PrivateValue.resize(32);  // zeros at the end are left out
    return TQsKey(std::move(key));
}

}  // namespace

bool IsPuttyPrivateKey(std::string_view text) { return text.starts_with(FirstField); }

TQsKey ImportPuttyPrivateKey(std::string_view text, std::string_view password) {
    const bool isVersion3 = text.starts_with("PuTTY-User-Key-File-3");
    PuttyReader reader(text);
    // Take compares the whole name, so a file of another version ends here with seWrongDataFormat.
    const std::string_view algorithm = reader.Take(isVersion3 ? "PuTTY-User-Key-File-3" : "PuTTY-User-Key-File-2");
    const std::string_view encryption = reader.Take("Encryption"), comment = reader.Take("Comment");
    const SecretBytes publicPart = reader.TakeBase64("Public-Lines");

    PuttyKeys keys;
    const bool isEncrypted = encryption != "none";
    if (isEncrypted) {
        if (encryption != "aes256-cbc") throw EQsError(seUnsupportedKeyEncryption);
        if (password.empty()) throw EQsError(sePasswordNotSpecified);
        keys = isVersion3 ? DeriveKeys3(reader, password) : DeriveKeys2(password);
    } else if (!isVersion3) {
        // Without encryption version 2 still has a derived MAC key, for which no password is
        // needed.
        keys = DeriveKeys2({});
    }
    SecretBytes privatePart = reader.TakeBase64("Private-Lines");
    const Bytes mac = reader.TakeHex("Private-MAC");
    if (isEncrypted) {
        if (privatePart.size() % 16 != 0) throw EQsError(seWrongDataFormat);
        CipherFactory::CreateCipher(TQsSymmetricAlgorithm::saAES256_cbc, keys.Cipher, keys.IV)->DecryptInPlace(privatePart);
    }

    TSSHDataStream whole;
    // The MAC covers the decrypted private part, so decryption has to come first. The fields must
    // be written in this order.
    whole.WriteString(algorithm).WriteString(encryption).WriteString(comment).WriteString(publicPart).WriteString(privatePart);
    const auto hmac =
        CipherFactory::CreateHMAC(isVersion3 ? TQsHMACAlgorithm::hmacSHA2_256 : TQsHMACAlgorithm::hmacSHA1, keys.Mac);
    if (ConstantTimeCompare(hmac->TransformFinalBlock(whole.Data()), mac) != 0) {
        // With a password a mismatch can come from a wrong one, without it the file itself does
        // not fit.
        if (isEncrypted) RaiseWrongPassword();
        throw EQsError(seWrongDataFormat);
    }
    return MakeKey(ImportSSHPublicKeyBlob(publicPart), privatePart);
}
