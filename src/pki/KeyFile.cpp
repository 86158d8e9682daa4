#include "pki/KeyFile.h"

#include <optional>

#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "pki/File.h"
#include "pki/OpenSshKey.h"
#include "pki/PasswordEncryption.h"
#include "pki/Pem.h"
#include "pki/PuttyKey.h"
#include "pki/SshKey.h"
#include "runtime/Text.h"

namespace {

using enum TQsErrorCode;

void CheckPassword(std::string_view password) {
    if (password.empty()) throw EQsError(sePasswordNotSpecified);
}

// A wrong password is not always noticed when the data is decrypted. Then what comes out is no ASN.1 either.
SecretBytes CheckDecrypted(SecretBytes key) {
    try {
        DerReader::EnterWhole(key);
    } catch (const EQsError&) {
        RaiseWrongPassword();
    }
    return key;
}

// EncryptedPrivateKeyInfo of PKCS #8.
TQsKey ImportEncryptedKeyInfo(std::span<const std::byte> der, std::string_view password) {
    DerReader info = DerReader::EnterWhole(der);
    const auto algorithm = info.ReadElement();
    const auto data = info.Read(DerTag::OctetString);
    info.Finish();
    CheckPassword(password);
    return ImportPrivateKeyInfo(CheckDecrypted(DecryptByPassword(algorithm, data, password)));
}

// The first two elements and the number of all tell the structures apart.
TQsKey ImportDer(std::span<const std::byte> der, std::string_view password) {
    DerReader content = DerReader::EnterWhole(der);
    const bool beginsWithNumber = content.NextIs(DerTag::Integer);
    content.Skip();
    if (!beginsWithNumber) {
        return content.NextIs(DerTag::OctetString) ? ImportEncryptedKeyInfo(der, password) : ImportPublicKeyInfo(der);
    }
    if (content.NextIs(DerTag::Sequence)) return ImportPrivateKeyInfo(der);
    if (content.NextIs(DerTag::OctetString)) return ImportEcPrivateKey(der);
    int numbers = 1;
    for (; !content.AtEnd(); ++numbers) content.Skip();
    return numbers == 2 ? ImportRsaPublicKey(der) : numbers == 6 ? ImportDsaPrivateKey(der) : ImportRsaPrivateKey(der);
}

bool IsDer(std::span<const std::byte> data) {
    return data.size() > 1 && data[0] == std::byte{DerTag::Sequence} &&
           (data[1] >= std::byte{0x80} || data.size() == 2 + std::to_integer<std::size_t>(data[1]));
}

// The lines in front of the content of old PEM keys: "DEK-Info: AES-256-CBC,2DF7...".
NameValues TakeHeaders(std::string_view& body) {
    NameValues headers;
    for (std::string_view rest = body; !rest.empty(); body = rest) {
        const std::string_view line = Trim(FetchToken(rest, "\n"));
        const std::size_t colon = line.find(':');
        if (colon != line.npos) {
            headers.emplace_back(Trim(line.substr(0, colon)), Trim(line.substr(colon + 1)));
        } else if (!line.empty()) {
            break;
        }
    }
    return headers;
}

std::optional<TQsKey> ImportPemBlock(const PemBlock& block, std::string_view password) {
    static constexpr std::pair<std::string_view, TQsKey (*)(std::span<const std::byte>)> Forms[] = {
        {"PRIVATE KEY", ImportPrivateKeyInfo},  {"RSA PRIVATE KEY", ImportRsaPrivateKey},
        {"EC PRIVATE KEY", ImportEcPrivateKey}, {"DSA PRIVATE KEY", ImportDsaPrivateKey},
        {"PUBLIC KEY", ImportPublicKeyInfo},    {"RSA PUBLIC KEY", ImportRsaPublicKey},
    };
    std::string_view body = block.Body;
    const NameValues headers = TakeHeaders(body);
    if (block.Label == "ENCRYPTED PRIVATE KEY") return ImportEncryptedKeyInfo(DecodeSecretBase64(body), password);
    if (block.Label == "OPENSSH PRIVATE KEY") return ImportOpenSSHPrivateKey(DecodeSecretBase64(body), password);
    for (const auto& [label, import] : Forms) {
        if (block.Label != label) continue;
        SecretBytes data = DecodeSecretBase64(body);
        if (const std::string* info = FindValue(headers, "DEK-Info")) {
            CheckPassword(password);
            data = CheckDecrypted(DecryptByDekInfo(*info, data, password));
        }
        return import(data);
    }
    return std::nullopt;  // parameters, certificates
}

}  // namespace

TQsKey ImportKey(std::span<const std::byte> data, std::string_view password) {
    if (IsDer(data)) return ImportDer(data, password);
    const std::string_view text = AsText(data);
    if (IsPuttyPrivateKey(text)) return ImportPuttyPrivateKey(text, password);
    if (IsSSHPublicKey(text)) return ImportSSHPublicKey(text);
    for (const PemBlock& block : ReadPem(text)) {
        if (auto key = ImportPemBlock(block, password)) return *std::move(key);
    }
    throw EQsError(seWrongDataFormat, "A key begins like \"ssh-ed25519 AAAA\" or \"-----BEGIN PRIVATE KEY-----\"");
}

TQsKey ImportKeyFromFile(const std::string& fileName, std::string_view password) {
    const SecretBytes data = ReadFile(fileName);
    return UseFile(fileName, [&] { return ImportKey(data, password); });
}
