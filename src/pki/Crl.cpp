/*
 * Turns an encoded revocation list into sorted serial numbers, together with the issuer, dates and
 * scope that decide what the list may be used for. Import finds the encoding and runs the
 * constructor, which reads the fields in the order they are encoded and refuses a list that it
 * could only understand in part. Reading proves nothing about who wrote the list. A caller asks
 * IsValid about issuer and time and Covers about the certificate; only then does the answer of
 * Contains mean anything.
 */
#include "pki/Crl.h"

#include <algorithm>

#include "crypto/Base64.h"
#include "crypto/QsError.h"
#include "pki/Pem.h"
#include "runtime/Text.h"
#include "runtime/TimeLimit.h"

namespace {

void Check(bool condition) {
    if (!condition) throw EQsError(TQsErrorCode::seWrongDataFormat);
}

// Some authorities write more zeros in front than others.
std::string_view TrimNumber(std::span<const std::byte> number) {
    // For a number of nothing but zeros the search gives npos, which substr would answer with an
    // exception; min turns that into an empty result. 00 00 4F becomes 4F.
    const std::string_view text = AsText(number);
    return text.substr(std::min(text.find_first_not_of('\0'), text.size()));
}

// Calls read(oid, content) for each extension, which says whether it knows it. An unknown critical one could change
// everything that the list says.
template <class Function> void ForEachExtension(DerReader extensions, Function read) {
    while (!extensions.AtEnd()) {
        DerReader extension = extensions.Enter();
        const std::string oid = extension.ReadOid();
        // The flag may be left out, and then the extension is not critical.
        const bool isCritical = extension.NextIs(DerTag::Boolean) && extension.ReadBoolean();
        const bool isKnown = read(oid, DerReader(extension.Read(DerTag::OctetString)));
        Check(isKnown || !isCritical);
    }
}

}  // namespace

TQsCRL::TQsCRL(std::span<const std::byte> der) : signed_(der) {
    DerReader content = signed_.EnterContent();
    // The version is optional and counted from zero: 1 stands for version 2, and no other number
    // is taken.
    if (content.NextIs(DerTag::Integer)) Check(content.ReadSmallInteger() == 1);
    signed_.CheckAlgorithm(content.ReadElement());
    issuer_ = TQsDistinguishedName::Decode(content.ReadElement());
    thisUpdate_ = content.ReadTime();
    if (content.NextIs(DerTag::UtcTime) || content.NextIs(DerTag::GeneralizedTime)) nextUpdate_ = content.ReadTime();
    // Without this sequence revoked_ stays empty, and Contains is false for every number.
    if (auto entries = content.EnterOptional(DerTag::Sequence)) ReadRevoked(*entries);
    if (auto extensions = content.EnterOptional(DerTag::ContextConstructed(0))) ReadExtensions(extensions->Enter());
    content.Finish();
}

// What comes by plain HTTP may be anybody's, and long.
void TQsCRL::ReadRevoked(DerReader entries) {
    while (!entries.AtEnd()) {
        RaiseWhenLate();
        DerReader entry = entries.Enter();
        revoked_.push_back(TrimNumber(entry.Read(DerTag::Integer)));
        entry.ReadTime();
        if (auto extensions = entry.EnterOptional(DerTag::Sequence)) {
            // The reason and the date change nothing. The critical one that names another issuer is refused like all others.
            ForEachExtension(*extensions, [](std::string_view, DerReader) { return false; });
        }
        entry.Finish();
    }
    // Contains does a binary search and relies on this order.
    std::ranges::sort(revoked_);
}

void TQsCRL::ReadExtensions(DerReader extensions) {
    ForEachExtension(extensions, [this](std::string_view oid, DerReader content) {
        Check(oid != "2.5.29.27");  // the list only names the changes since another one
        if (oid == "2.5.29.28") ReadScope(content.Enter());
        // Every other extension gives false, which skips it when it is not critical and refuses
        // the list when it is.
        return oid == "2.5.29.28" || oid == "2.5.29.20" || oid == "2.5.29.35";  // the last two: its number and its issuer's key
    });
}

void TQsCRL::ReadScope(DerReader content) {
    // If the point names no URL, pointUrls_ stays empty while isForOnePoint_ is set: IsAt is then
    // false for every address, so the list covers nothing rather than everything.
    if (content.NextIs(DerTag::ContextConstructed(0))) {
        constexpr std::size_t maxSize = 64 << 10;  // nobody needs as many names for one point
        const auto name = content.Read(DerTag::ContextConstructed(0));
        Check(name.size() <= maxSize);
        isForOnePoint_ = true;
        pointUrls_ = ReadDistributionPointName(DerReader(name));
    }
    // Looks only at the next element and takes nothing when the tag is another one. The flags must
    // therefore be asked for by rising tag number, as below.
    const auto readFlag = [&](unsigned number) {
        if (!content.NextIs(DerTag::Context(number))) return false;
        const auto value = content.Read(DerTag::Context(number));
        Check(value.size() == 1);
        return value[0] != std::byte{0};
    };
    onlyForUsers_ = readFlag(1);
    onlyForAuthorities_ = readFlag(2);
    Check(!content.NextIs(DerTag::Context(3)));  // only some reasons
    Check(!readFlag(4));                         // other issuers
    Check(!readFlag(5));                         // another kind of certificate
    content.Finish();
}

TQsCRL::Ptr TQsCRL::Import(std::span<const std::byte> data) {
    try {
        if (!data.empty() && data[0] == std::byte{DerTag::Sequence}) return Ptr(new TQsCRL(data));
        const auto blocks = ReadPem(AsText(data));
        Check(blocks.size() == 1 && blocks[0].Label == "X509 CRL");
        return Ptr(new TQsCRL(TBase64::Decode(blocks[0].Body)));
    } catch (const EQsError&) {
        // Whatever went wrong in reading, the caller sees one code. Exceptions other than EQsError
        // pass through.
        throw EQsError(TQsErrorCode::seWrongCRLContext);
    }
}

bool TQsCRL::IsValid(const TQsCertificate& issuer, std::int64_t time) const {
    using Extensions = TQsCertificateExtensions;
    using enum TQsHashAlgorithm;
    const TQsHashAlgorithm hash = signed_.GetScheme().Hash;
    // Both dates still belong to the valid time. An issuer without key usages may sign lists; one
    // that has them needs the bit for it. Lists signed with the old MD hashes are refused because
    // collisions can be made for them. The signature comes last, so the comparisons before it can
    // spare that work.
    return issuer_.Equals(issuer.GetSubjectName()) && thisUpdate_ <= time && (nextUpdate_ == 0 || time <= nextUpdate_) &&
           (issuer.GetExtensions().KeyUsages.value_or(Extensions::kuCRLSign) & Extensions::kuCRLSign) != 0 && hash != haMD2 &&
           hash != haMD4 && hash != haMD5 && signed_.IsSignedBy(issuer.GetKey());
}

bool TQsCRL::Covers(const TQsCertificate& certificate) const {
    const TQsCertificateExtensions& extensions = certificate.GetExtensions();
    // A certificate without basic constraints counts as a user's.
    const bool isAuthority = extensions.Constraints && extensions.Constraints->IsCA;
    if (isAuthority ? onlyForUsers_ : onlyForAuthorities_) return false;
    // A list for one point needs a URL that the certificate names too, so a certificate without
    // URLs is not covered by it.
    return !isForOnePoint_ ||
           std::ranges::any_of(extensions.CRLDistributionPoints, [this](const auto& url) { return IsAt(url); });
}

bool TQsCRL::IsAt(const std::string& url) const {
    return !isForOnePoint_ || std::ranges::find(pointUrls_, url) != pointUrls_.end();
}

bool TQsCRL::Contains(std::span<const std::byte> serialNumber) const {
    // The number is trimmed like those in revoked_, or a different count of leading zeros would
    // hide a revoked certificate.
    return std::ranges::binary_search(revoked_, TrimNumber(serialNumber));
}

bool IsCRLAddressRead(std::string_view url) { return EqualsNoCase(url.substr(0, url.find(':')), "http"); }
