/*
 * Decodes the extensions of a certificate into one plain structure. Decode walks the list, looks
 * up each identifier in the table Kinds and hands the content to the reader found there, which
 * fills its own fields of the result. Nothing is judged here beyond the format: critical
 * extensions without a reader are collected, and the chain check decides what they mean. The
 * readers for names, distribution points and key purposes can also be used on their own.
 */
#include "pki/CertificateExtensions.h"

#include <algorithm>
#include <set>

#include "crypto/QsError.h"

namespace {

using Extensions = TQsCertificateExtensions;

[[noreturn]] void RaiseWrongFormat() { throw EQsError(TQsErrorCode::seWrongDataFormat); }

// An INTEGER with a context tag, of which only small values make sense.
std::optional<int> ReadOptionalCount(DerReader& reader, unsigned number) {
    if (!reader.NextIs(DerTag::Context(number))) return std::nullopt;
    const TBigInteger count = reader.ReadInteger(DerTag::Context(number));
    // 31 bits keep the number within a positive int, at most 2147483647; larger or negative ones
    // are errors and are not cut off.
    if (count.IsNegative() || count.BitCount() > 31) RaiseWrongFormat();
    return count.IsZero() ? 0 : static_cast<int>(count.GetLimbs()[0]);
}

void ReadBasicConstraints(DerReader content, Extensions& to) {
    DerReader fields = content.Enter();
    // Set even when the sequence is empty: CheckIssuer tells a missing extension, which it
    // forgives in old roots, from one that does not name an authority.
    to.Constraints.emplace();
    // The flag may be left out, so the next element can already be the path length.
    if (fields.NextIs(DerTag::Boolean)) to.Constraints->IsCA = fields.ReadBoolean();
    if (!fields.AtEnd()) to.Constraints->PathLength = fields.ReadSmallInteger();
    fields.Finish();
}

void ReadKeyUsage(DerReader content, Extensions& to) { to.KeyUsages = content.ReadFlags(); }

void ReadExtendedKeyUsage(DerReader content, Extensions& to) {
    to.ExtendedKeyUsages = Extensions::ExtendedKeyUsage::Read(content.Enter());
}

void ReadSubjectAlternativeNames(DerReader content, Extensions& to) {
    to.SubjectAlternativeNames = ReadGeneralNames(content.Enter());
}

std::vector<TQsGeneralName> ReadSubtrees(DerReader subtrees) {
    std::vector<TQsGeneralName> names;
    while (!subtrees.AtEnd()) {
        const auto subtree = ReadGeneralNames(subtrees.Enter());
        // A maximum has tag 0x81 and would pass for a second name, hence the count. A minimum has
        // 0x80, which ReadGeneralNames itself refuses. An empty subtree fails here as well.
        if (subtree.size() != 1) RaiseWrongFormat();  // a minimum or a maximum, which nobody may use
        names.push_back(subtree[0]);
    }
    return names;
}

void ReadNameConstraints(DerReader content, Extensions& to) {
    DerReader fields = content.Enter();
    to.NamesAllowed.emplace();
    if (auto permitted = fields.EnterOptional(DerTag::ContextConstructed(0)))
        to.NamesAllowed->Permitted = ReadSubtrees(*permitted);
    if (auto excluded = fields.EnterOptional(DerTag::ContextConstructed(1))) to.NamesAllowed->Excluded = ReadSubtrees(*excluded);
    fields.Finish();
}

void ReadPolicies(DerReader content, Extensions& to) {
    // Just the identifier of each policy is taken; qualifiers behind it are left unread.
    DerReader policies = content.Enter();
    while (!policies.AtEnd()) to.Policies.push_back(policies.Enter().ReadOid());
}

void ReadPolicyMappings(DerReader content, Extensions& to) {
    DerReader mappings = content.Enter();
    while (!mappings.AtEnd()) {
        DerReader mapping = mappings.Enter();
        // The issuer's policy comes first, then the subject's that it is mapped to.
        std::string issuerPolicy = mapping.ReadOid();
        to.PolicyMappings.push_back({std::move(issuerPolicy), mapping.ReadOid()});
    }
}

void ReadPolicyConstraints(DerReader content, Extensions& to) {
    DerReader fields = content.Enter();
    // The fields are optional but ordered by tag, so 0 has to be tried before 1. A missing one
    // stays empty, which is not the same as a count of 0.
    to.RequireExplicitPolicy = ReadOptionalCount(fields, 0);
    to.InhibitPolicyMapping = ReadOptionalCount(fields, 1);
    fields.Finish();
}

void ReadInhibitAnyPolicy(DerReader content, Extensions& to) { to.InhibitAnyPolicy = content.ReadSmallInteger(); }

// A point that is only about some reasons, or whose list somebody else signs, is as good as none. Honest certificates name a few;
// each is an address that we may have to ask.
void ReadDistributionPoints(DerReader content, Extensions& to) {
    constexpr std::size_t maxCount = 16;
    DerReader points = content.Enter();
    while (!points.AtEnd()) {
        DerReader point = points.Enter();
        auto name = point.EnterOptional(DerTag::ContextConstructed(0));
        // Reasons or a foreign signer would still stand behind the name here.
        if (!name || !point.AtEnd()) continue;
        for (std::string& url : ReadDistributionPointName(*name)) to.CRLDistributionPoints.push_back(std::move(url));
    }
    // Cut by addresses, not by points, as one point can bring several: of 20 the first 16 stay.
    if (to.CRLDistributionPoints.size() > maxCount) to.CRLDistributionPoints.resize(maxCount);
}

void ReadSubjectKeyId(DerReader content, Extensions& to) { to.SubjectKeyId = ToBytes(content.Read(DerTag::OctetString)); }

void ReadAuthorityKeyId(DerReader content, Extensions& to) {
    DerReader fields = content.Enter();
    // An issuer name and serial number may follow and are ignored. Without a key identifier the
    // field stays empty, and the chain search then goes by the name alone.
    if (fields.NextIs(DerTag::Context(0))) to.AuthorityKeyId = ToBytes(fields.Read(DerTag::Context(0)));
}

struct Kind {
    std::string_view Oid;
    void (*Read)(DerReader content, Extensions& to);
};
// An entry here makes an extension count as known, so that it no longer lands in UnknownCritical.
// Add one only together with code that enforces what it reads.
constexpr Kind Kinds[] = {
    {"2.5.29.14", ReadSubjectKeyId},      {"2.5.29.15", ReadKeyUsage},         {"2.5.29.17", ReadSubjectAlternativeNames},
    {"2.5.29.19", ReadBasicConstraints},  {"2.5.29.30", ReadNameConstraints},  {"2.5.29.31", ReadDistributionPoints},
    {"2.5.29.32", ReadPolicies},          {"2.5.29.33", ReadPolicyMappings},   {"2.5.29.35", ReadAuthorityKeyId},
    {"2.5.29.36", ReadPolicyConstraints}, {"2.5.29.37", ReadExtendedKeyUsage}, {"2.5.29.54", ReadInhibitAnyPolicy},
};

}  // namespace

std::vector<TQsGeneralName> ReadGeneralNames(DerReader names) {
    using enum TQsGeneralName::Kind;
    // By the number of the tag. Only names that are texts are one plain element.
    constexpr std::uint8_t tags[] = {0xA0, 0x81, 0x82, 0xA3, 0xA4, 0xA5, 0x86, 0x87, 0x88};
    std::vector<TQsGeneralName> result;
    while (!names.AtEnd()) {
        // The index becomes the kind: a DNS name has tag 0x82, found at index 2. Table and
        // enumeration must therefore keep the same order. The value is the raw content, which for
        // addresses and directory names is no text.
        unsigned number = 0;
        while (number < std::size(tags) && !names.NextIs(tags[number])) ++number;
        if (number == std::size(tags)) RaiseWrongFormat();
        result.push_back({static_cast<TQsGeneralName::Kind>(number), std::string(AsText(names.Read(tags[number])))});
    }
    return result;
}

std::vector<std::string> ReadDistributionPointName(DerReader name) {
    std::vector<std::string> urls;
    // A name relative to the issuer's is not read and gives no addresses.
    if (auto fullName = name.EnterOptional(DerTag::ContextConstructed(0))) {
        for (TQsGeneralName& part : ReadGeneralNames(*fullName)) {
            if (part.NameKind == TQsGeneralName::Kind::URI) urls.push_back(std::move(part.Value));
        }
    }
    return urls;
}

Extensions::ExtendedKeyUsage Extensions::ExtendedKeyUsage::Read(DerReader purposes) {
    ExtendedKeyUsage usage;
    while (!purposes.AtEnd()) usage.Purposes.push_back(purposes.ReadOid());
    return usage;
}

// An empty list allows nothing. Callers have to treat a missing extension, which sets no limit, on
// their own.
bool Extensions::ExtendedKeyUsage::Allows(std::string_view purpose) const {
    return std::ranges::any_of(Purposes, [&](const auto& named) { return named == purpose || named == AnyPurpose; });
}

TQsCertificateExtensions TQsCertificateExtensions::Decode(DerReader extensions) {
    TQsCertificateExtensions result;
    std::set<std::string> seen;
    while (!extensions.AtEnd()) {
        DerReader extension = extensions.Enter();
        const std::string oid = extension.ReadOid();
        // The flag is left out when false, so it is read only if it is there.
        const bool isCritical = extension.NextIs(DerTag::Boolean) && extension.ReadBoolean();
        const DerReader content(extension.Read(DerTag::OctetString));
        extension.Finish();
        // Without this, a repeated extension could overwrite the first or add to its lists.
        if (!seen.insert(oid).second) RaiseWrongFormat();

        const Kind* kind = std::begin(Kinds);
        while (kind != std::end(Kinds) && kind->Oid != oid) ++kind;
        // Not an error yet, so that the certificate can still be read and shown; CheckCertificate
        // reports it as csUnknownCriticalExtension. Unknown ones that are not critical are
        // dropped.
        if (kind == std::end(Kinds)) {
            if (isCritical) result.UnknownCritical.push_back(oid);
            continue;
        }
        kind->Read(content, result);
    }
    return result;
}
