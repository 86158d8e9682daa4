/*
 * Turns DER or PEM bytes into certificates and answers which hosts they speak for. The constructor
 * decodes all fields at once and raises an error on bad input, while the public key and the
 * self-signed test wait for the first call and are then kept in atomics, so that threads can share
 * one object. Host names are compared label by label, first against the DNS names and otherwise
 * against the common name.
 */
#include "pki/Certificate.h"

#include <algorithm>

#include "crypto/Base64.h"
#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "pki/File.h"
#include "pki/KeyInfo.h"
#include "pki/Pem.h"
#include "runtime/Text.h"
#include "runtime/WildcardMask.h"

namespace {

bool NamesServers(DerReader purposes) {
    using Extensions = TQsCertificateExtensions;
    return Extensions::ExtendedKeyUsage::Read(purposes).Allows(Extensions::ServerAuthentication);
}

// What follows the certificate in a "TRUSTED CERTIFICATE": for which purposes its owner trusts or distrusts it.
bool IsTrustedForServers(DerReader settings) {
    // Without settings behind the certificate there is no restriction.
    if (settings.AtEnd()) return true;
    DerReader fields = settings.Enter();
    const auto trusted = fields.EnterOptional(DerTag::Sequence);
    const auto rejected = fields.EnterOptional(DerTag::ContextConstructed(0));
    // A missing list of trusted purposes trusts them all, and rejection wins: a certificate that
    // both lists name for servers is left out.
    return (!trusted || NamesServers(*trusted)) && !(rejected && NamesServers(*rejected));
}

}  // namespace

TQsCertificate::TQsCertificate(std::span<const std::byte> der) : signed_(der) { ReadContent(); }

void TQsCertificate::ReadContent() {
    DerReader content = signed_.EnterContent();
    // The stored number is one less than the version: 2 means version 3, and a missing field means
    // version 1.
    if (auto version = content.EnterOptional(DerTag::ContextConstructed(0))) version_ = 1 + version->ReadSmallInteger();
    if (version_ > 3) throw EQsError(TQsErrorCode::seWrongDataFormat);
    const auto serialNumber = content.Read(DerTag::Integer);
    serialNumber_.assign(serialNumber.begin(), serialNumber.end());
    signed_.CheckAlgorithm(content.ReadElement());
    issuer_ = TQsDistinguishedName::Decode(content.ReadElement());
    DerReader validity = content.Enter();
    notBefore_ = validity.ReadTime();
    notAfter_ = validity.ReadTime();
    validity.Finish();
    subject_ = TQsDistinguishedName::Decode(content.ReadElement());

    // Kept whole and undecoded for GetKey and GetPssHash. It is a view into signed_, so it must
    // not outlive this object.
    keyInfo_ = content.ReadElement();

    for (unsigned number = 1; number <= 2; ++number) {  // unique identifiers, which nobody uses
        if (content.NextIs(DerTag::Context(number))) content.Skip();
    }
    if (auto extensions = content.EnterOptional(DerTag::ContextConstructed(3))) {
        if (version_ != 3) throw EQsError(TQsErrorCode::seWrongDataFormat);
        extensions_ = TQsCertificateExtensions::Decode(extensions->Enter());
        extensions->Finish();
    }
    content.Finish();
}

// Without a lock: a child would wait for ever for a thread of its parent that was just working on it.
const TQsKey& TQsCertificate::GetKey() const {
    if (const auto* key = key_.load()) return *key;
    auto made = std::make_unique<TQsKey>();
    try {
        *made = ImportPublicKeyInfo(keyInfo_);
    } catch (const EQsError&) {
        // The certificate can still be read and shown. Nothing that needs its key will work.
    }
    // Two threads may both make a key. The first to store it wins; the other drops its own and
    // returns the stored one. A stored key is never replaced, so references to it hold as long as
    // the certificate does. One that failed to import is stored too and not tried again.
    const TQsKey* before = nullptr;
    return key_.compare_exchange_strong(before, made.get()) ? *made.release() : *before;
}

std::optional<TQsHashAlgorithm> TQsCertificate::GetPssHash() const {
    // The first Enter opens the key info, the second the algorithm in it.
    DerReader algorithm = DerReader(keyInfo_).Enter().Enter();
    if (algorithm.ReadOid() != PssOid) return std::nullopt;
    return algorithm.AtEnd() ? TQsHashAlgorithm::haNone : ReadPssParams(algorithm.Enter()).HashAlgorithm;
}

TQsCertificate::Ptr TQsCertificate::Import(std::span<const std::byte> data) {
    const auto certificates = ImportAll(data);
    if (certificates.size() != 1) throw EQsError(TQsErrorCode::seWrongCertContext);
    return certificates.front();
}

std::vector<TQsCertificate::Ptr> TQsCertificate::ImportAll(std::span<const std::byte> data) {
    std::vector<Ptr> certificates;
    const auto add = [&](std::span<const std::byte> der) { certificates.push_back(Ptr(new TQsCertificate(der))); };
    try {
        // The first byte decides: a SEQUENCE tag means a single DER certificate, anything else is
        // read as PEM text. Blocks with other labels, such as keys, are passed over.
        if (!data.empty() && data[0] == std::byte{DerTag::Sequence}) {
            add(data);
            return certificates;
        }
        for (const PemBlock& block : ReadPem(AsText(data))) {
            if (block.Label == "CERTIFICATE" || block.Label == "X509 CERTIFICATE") {
                add(TBase64::Decode(block.Body));
            } else if (block.Label == "TRUSTED CERTIFICATE") {
                const Bytes content = TBase64::Decode(block.Body);
                DerReader parts(content);
                const auto certificate = parts.ReadElement();
                // The reader now stands behind the certificate, where the settings begin.
                if (IsTrustedForServers(parts)) add(certificate);
            }
        }
    } catch (const EQsError&) {
        // One damaged certificate fails the whole bundle.
        throw EQsError(TQsErrorCode::seWrongCertContext);
    }
    // Outside the try block, so that this error code is not replaced by the one above. A bundle
    // whose certificates are all distrusted for servers ends here too.
    if (certificates.empty()) throw EQsError(TQsErrorCode::seNonCertificate);
    return certificates;
}

std::vector<TQsCertificate::Ptr> TQsCertificate::ImportAllFromFile(const std::string& fileName) {
    const SecretBytes data = ReadFile(fileName);
    return UseFile(fileName, [&] { return ImportAll(data); });
}

bool TQsCertificate::GetIsSelfSigned() const {
    // Threads may work this out twice, but they come to the same answer. Names are compared first,
    // which spares most certificates the costly signature check.
    if (isSelfSigned_ == Answer::Unknown) {
        isSelfSigned_ = GetIsSelfIssued() && IsSignedBy(GetKey()) ? Answer::Yes : Answer::No;
    }
    return isSelfSigned_ == Answer::Yes;
}

Bytes ComputeEndpointBinding(const TQsCertificate& certificate) {
    using enum TQsHashAlgorithm;
    TQsHashAlgorithm hash = certificate.GetSignatureScheme().Hash;
    if (hash == haNone) return {};
    // A SHA-1 signature thus gives a SHA-256 hash of the whole DER, while a SHA-384 one keeps
    // SHA-384.
    if (hash == haMD5 || hash == haSHA1) hash = haSHA2_256;
    return CipherFactory::CreateHash(hash)->ComputeHash(certificate.GetRawData());
}

bool IsIssuedForHost(const TQsCertificate& certificate, std::string_view hostName) {
    bool hasNames = false;
    for (const TQsGeneralName& name : certificate.GetExtensions().SubjectAlternativeNames) {
        if (name.NameKind != TQsGeneralName::Kind::DNSName) continue;
        if (HostMatches(hostName, name.Value)) return true;
        // One DNS name is enough to rule out the common name, even if it does not match. Names of
        // other kinds, such as addresses, do not count.
        hasNames = true;
    }
    return !hasNames && HostMatches(hostName, certificate.GetSubjectName().GetValueByOId(TQsDistinguishedName::CommonName));
}

std::vector<std::string_view> SplitHostName(std::string_view name) {
    auto labels = SplitText(name, ".");
    // "example.com." therefore equals "example.com". The labels are views into the name, which has
    // to outlive them.
    std::erase(labels, "");
    return labels;
}

bool LabelMatches(std::string_view label, std::string_view mask) {
    constexpr std::size_t maxSize = 63;  // of a label; more would take long
    // Plain labels are compared at any length; the limit below is for masks alone.
    if (mask.find_first_of("*?[") == mask.npos) return EqualsNoCase(label, mask);
    if (std::max(label.size(), mask.size()) > maxSize) return false;
    try {
        return MatchesMask(label, mask);
    } catch (const Exception&) {
        return false;  // not a mask
    }
}

bool HostMatches(std::string_view hostName, std::string_view certificateName) {
    const auto labels = SplitHostName(hostName);
    return !labels.empty() && std::ranges::equal(labels, SplitHostName(certificateName), LabelMatches);
}
