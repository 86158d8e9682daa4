/*
 * Rewrites a PKCS #12 file as strict DER, checks its MAC, decrypts the parts and collects keys,
 * certificates and revocation lists; a second step puts them into a storage under free names. The
 * MAC check comes before any decryption because it also settles whether the password is empty or
 * absent, and the later steps use that answer. Readers and spans only point into the buffers, so
 * each buffer must live as long as its readers.
 */
#include "pki/Pkcs12.h"

#include <algorithm>
#include <array>

#include "crypto/ByteUtils.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/hash/Pkcs12Kdf.h"
#include "pki/AlgorithmOids.h"
#include "pki/KeyInfo.h"
#include "pki/PasswordEncryption.h"

namespace {

using enum TQsErrorCode;

constexpr std::string_view DataOid = "1.2.840.113549.1.7.1", EncryptedDataOid = "1.2.840.113549.1.7.6",
                           FriendlyNameOid = "1.2.840.113549.1.9.20", X509CertificateOid = "1.2.840.113549.1.9.22.1",
                           X509CrlOid = "1.2.840.113549.1.9.23.1";
constexpr std::string_view KeyBagOid = "1.2.840.113549.1.12.10.1.1", ShroudedKeyBagOid = "1.2.840.113549.1.12.10.1.2",
                           CertificateBagOid = "1.2.840.113549.1.12.10.1.3", CrlBagOid = "1.2.840.113549.1.12.10.1.4",
                           SafeContentsBagOid = "1.2.840.113549.1.12.10.1.6";
// The two depths limit recursion that the file controls: MaxDepth for bags inside bags, MaxNesting
// for elements in AppendAsDer.
constexpr int MaxIterations = 10'000'000, MaxDepth = 8, MaxNesting = 32;

void Append(SecretBytes& to, std::span<const std::byte> bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }

SecretBytes JoinPieces(DerReader pieces) {
    SecretBytes whole;
    while (!pieces.AtEnd()) Append(whole, pieces.Read(DerTag::OctetString));
    return whole;
}

// Takes one element off the front of `from` and appends its DER form to `to`. Inner elements are
// converted first by recursion, since the new length is known only afterwards.
void AppendAsDer(SecretBytes& to, std::span<const std::byte>& from, int depth) {
    // Tag and first length byte are both looked at below, so two bytes must be there.
    if (from.size() < 2 || depth == MaxNesting) throw EQsError(seWrongDataFormat);
    constexpr std::uint8_t constructed = 0x20;
    const auto tag = std::to_integer<std::uint8_t>(from[0]);
    // An element without inner elements is copied as it is, header included.
    if ((tag & constructed) == 0) {
        const auto element = DerReader(from).ReadElement();
        from = from.subspan(element.size());
        return Append(to, element);
    }

    SecretBytes content;
    if (from[1] == std::byte{0x80}) {
        constexpr std::array<std::byte, 2> end{};
        // With fewer than two bytes left the mark cannot match, and the next call raises for want
        // of data. So a missing mark does not run past the end.
        for (from = from.subspan(2); !std::ranges::equal(from.first(std::min(from.size(), end.size())), end);)
            AppendAsDer(content, from, depth + 1);
        from = from.subspan(end.size());
    } else {
        auto inner = DerReader(from).Read(tag);
        // Read gives a view into `from`, so the distance between the pointers is the size of the
        // header. A header of 4 bytes and 256 of content move `from` on by 260.
        from = from.subspan(static_cast<std::size_t>(inner.data() - from.data()) + inner.size());
        while (!inner.empty()) AppendAsDer(content, inner, depth + 1);
    }
    // The bytes 24 80 04 02 AA BB 04 01 CC 00 00 become 04 03 AA BB CC. Pieces within pieces have
    // been joined by the inner calls already.
    const bool isInPieces = tag == (DerTag::OctetString | constructed);
    if (isInPieces) content = JoinPieces(DerReader(content));
    Append(to, DerHeader(isInPieces ? DerTag::OctetString : tag, content.size()));
    Append(to, content);
}

// Browsers leave lengths open until a mark of two zeros, and cut bytes into pieces. DerReader knows neither.
SecretBytes ToDer(std::span<const std::byte> data) {
    SecretBytes der;
    AppendAsDer(der, data, 0);
    return der;
}

// The content of a ContentInfo that is not encrypted.
std::span<const std::byte> ReadData(DerReader contentInfo) {
    if (contentInfo.ReadOid() != DataOid) throw EQsError(seWrongPKCS12Context);
    return contentInfo.Enter(DerTag::ContextConstructed(0)).Read(DerTag::OctetString);
}

// None: the file was written without one, which is not the same as an empty one.
using Password = std::optional<std::string_view>;

// The readers are taken by value, so FindPassword can run this twice over the same MAC data.
bool IsMacRight(DerReader macData, std::span<const std::byte> content, Password password) {
    DerReader digestInfo = macData.Enter();
    const TQsHashAlgorithm hash = OidToHashAlgorithm(digestInfo.Enter().ReadOid());
    const auto expected = digestInfo.Read(DerTag::OctetString);
    const auto salt = macData.Read(DerTag::OctetString);
    // The count may be left out and is then 1.
    const int iterations = macData.AtEnd() ? 1 : macData.ReadSmallInteger();
    if (iterations > MaxIterations) throw EQsError(seUnsupportedKeyEncryption);

    const SecretBytes key = Pkcs12Kdf(hash, Pkcs12KeyPurpose::Mac, password, salt, static_cast<unsigned>(iterations),
                                      CipherFactory::GetHashSize(hash));
    return ConstantTimeCompare(THMAC(*CipherFactory::CreateHash(hash), key).ComputeHash(content), expected) == 0;
}

// Who gives no password may mean either.
Password FindPassword(DerReader macData, std::span<const std::byte> content, std::string_view given) {
    // An empty password is tried as such first and then as none. The form that fits is used for
    // all decryption that follows.
    if (IsMacRight(macData, content, given)) return given;
    if (given.empty() && IsMacRight(macData, content, std::nullopt)) return std::nullopt;
    throw EQsError(sePKCS12DataBroken, "PKCS #12 data is broken, or the password is wrong");
}

SecretBytes DecryptContent(DerReader encryptedData, Password password) {
    encryptedData.ReadSmallInteger();
    DerReader content = encryptedData.Enter();
    content.ReadOid();
    const auto algorithm = content.ReadElement();
    // The encrypted bytes stand either directly under the tag or as a row of octet strings that
    // must be joined before decryption.
    if (content.NextIs(DerTag::Context(0))) return DecryptByPassword(algorithm, content.Read(DerTag::Context(0)), password);
    return DecryptByPassword(algorithm, JoinPieces(content.Enter(DerTag::ContextConstructed(0))), password);
}

// The attributes are optional and stand behind the value, so the caller must have taken the value
// off `bag` before. Without a name the result is empty.
std::string ReadFriendlyName(DerReader& bag) {
    if (bag.AtEnd()) return {};
    for (DerReader attributes = bag.Enter(DerTag::Set); !attributes.AtEnd();) {
        DerReader attribute = attributes.Enter();
        if (attribute.ReadOid() == FriendlyNameOid) return attribute.Enter(DerTag::Set).ReadText();
    }
    return {};
}

// Adds what the bags hold to `items`. Unknown kinds of bag are passed over without an error, as
// are nested ones once `depth` has reached MaxDepth.
void ReadBags(TQsPKCS12Processor& items, DerReader bags, Password password, int depth) {
    while (!bags.AtEnd()) {
        DerReader bag = bags.Enter();
        const std::string kind = bag.ReadOid();
        DerReader value = bag.Enter(DerTag::ContextConstructed(0));
        const std::string name = ReadFriendlyName(bag);
        if (kind == KeyBagOid) {
            items.Keys.push_back({name, ImportPrivateKeyInfo(value.ReadElement())});
        } else if (kind == ShroudedKeyBagOid) {
            DerReader info = value.Enter();
            const auto algorithm = info.ReadElement();
            items.Keys.push_back(
                {name, ImportPrivateKeyInfo(DecryptByPassword(algorithm, info.Read(DerTag::OctetString), password))});
        } else if (kind == CertificateBagOid || kind == CrlBagOid) {
            DerReader typed = value.Enter();
            const std::string type = typed.ReadOid();
            const auto content = typed.Enter(DerTag::ContextConstructed(0)).Read(DerTag::OctetString);
            // Certificates and lists of other types are skipped.
            if (type == X509CertificateOid) items.Certificates.push_back({name, TQsCertificate::Import(content)});
            if (type == X509CrlOid) items.CRLs.push_back(TQsCRL::Import(content));
        } else if (kind == SafeContentsBagOid && depth < MaxDepth) {
            ReadBags(items, value.Enter(), password, depth + 1);
        }
    }
}

// The name, with a number behind it when somebody else has it.
template <class IsTaken> std::string FreeName(std::string_view name, std::string_view standIn, IsTaken isTaken) {
    const std::string base(name.empty() ? standIn : name);
    std::string result = base;
    // When "key" is taken, "key2" is tried, then "key3".
    for (int number = 2; isTaken(result); ++number) result = base + std::to_string(number);
    return result;
}

}  // namespace

TQsPKCS12Processor TQsPKCS12Processor::Import(std::span<const std::byte> data, std::string_view givenPassword) {
    SecretBytes der;
    std::span<const std::byte> content;
    // Declared outside the try because the MAC data is read from it later. It points into `der`,
    // as `content` does.
    DerReader pfx({});
    try {
        der = ToDer(data);
        DerReader whole(der);
        pfx = whole.Enter();
        if (pfx.ReadSmallInteger() != 3) throw EQsError(seWrongPKCS12Context);
        content = ReadData(pfx.Enter());
    } catch (const EQsError&) {
        // Whatever fails up to here means that this is not a PKCS #12 file, so the exact error is
        // dropped. Later errors keep their own codes.
        throw EQsError(seWrongPKCS12Context);
    }
    if (pfx.AtEnd()) throw EQsError(sePKCS12DataBroken);  // nothing would show that it was changed
    const Password password = FindPassword(pfx.Enter(), content, givenPassword);

    TQsPKCS12Processor items;
    // The first ToDer did not look inside this octet string, and the MAC had to be computed over
    // its bytes unchanged. So they are converted only now.
    const SecretBytes list = ToDer(content);
    for (DerReader safes = DerReader(list).Enter(); !safes.AtEnd();) {
        // `kind` is a copy that can read the identifier ahead, while `safe` stays at the start for
        // ReadData, which reads it again.
        DerReader safe = safes.Enter(), kind = safe;
        const bool isEncrypted = kind.ReadOid() == EncryptedDataOid;
        // What is not encrypted must be plain data, or ReadData raises.
        const SecretBytes bags =
            ToDer(isEncrypted ? DecryptContent(kind.Enter(DerTag::ContextConstructed(0)).Enter(), password) : ReadData(safe));
        ReadBags(items, DerReader(bags).Enter(), password, 0);
    }
    return items;
}

void ImportPKCS12Items(TQsStorage& storage, const TQsPKCS12Processor& items) {
    for (const auto& [name, key] : items.Keys) {
        // A key that the storage has already is skipped, whatever its name.
        if (storage.FindPrivateKeyOf(key)) continue;
        // The storage is asked again for each item, so names given earlier in this loop count as
        // taken.
        storage.AddKey(FreeName(name, "key", [&](const auto& taken) { return storage.FindPrivateKey(taken).has_value(); }), key);
    }
    for (const auto& [name, certificate] : items.Certificates) {
        // Compares the certificates themselves, not the pointers, so a second import adds none
        // twice.
        const auto isSame = [&](const TQsCertificate::Ptr& other) { return *other == *certificate; };
        if (std::ranges::any_of(storage.GetCertificates(), isSame)) continue;
        storage.AddCertificate(
            FreeName(name, "cert", [&](const auto& taken) { return storage.FindCertificate(taken) != nullptr; }), certificate);
    }
    for (const TQsCRL::Ptr& crl : items.CRLs) storage.AddCRL(crl);
}
