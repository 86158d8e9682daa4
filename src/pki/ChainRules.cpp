#include "pki/ChainRules.h"

#include <algorithm>
#include <climits>
#include <set>

#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

using enum TQsGeneralName::Kind;

constexpr std::string_view AnyPolicy = "2.5.29.32.0";

// A common name can be anything. It is a host when it speaks for the one that is wanted, whatever it looks like; besides, one
// with a point counts as a host when it could match any, as a mask too.
bool IsHost(std::string_view name, std::string_view wanted) {
    if (HostMatches(wanted, name)) return true;
    const auto isOfHost = [](char c) {
        const char lower = LowerAscii(c);
        return (lower >= 'a' && lower <= 'z') || IsDigit(c) || std::string_view("-_.*?[]!").find(c) != std::string_view::npos;
    };
    return SplitHostName(name).size() > 1 && std::ranges::all_of(name, isOfHost);
}

// All names that speak of somebody: the subject with the addresses in it, the alternative names, and a host that is only given as
// common name.
std::vector<TQsGeneralName> GetNames(const TQsCertificate& certificate, bool isPeer, std::string_view host) {
    std::vector<TQsGeneralName> names = certificate.GetExtensions().SubjectAlternativeNames;
    const auto& subject = certificate.GetSubjectName();
    if (isPeer && std::ranges::find(names, DNSName, &TQsGeneralName::NameKind) == names.end()) {
        const std::string* name = subject.FindValue(TQsDistinguishedName::CommonName);
        if (name && IsHost(*name, host)) names.push_back({DNSName, *name});
    }
    if (!subject.GetNames().empty()) names.push_back({DirectoryName, std::string(AsText(subject.Encode()))});
    for (const auto& relative : subject.GetNames())
        for (const auto& attribute : relative)
            if (attribute.Oid == TQsDistinguishedName::EMail) names.push_back({Email, attribute.Value});
    return names;
}

// Whether a label of a limit is met by one of a name.
using LabelTest = bool (*)(std::string_view limit, std::string_view label);

// "example.com" stands for itself and all names below it, ".example.com" for those alone.
bool IsHostWithin(std::string_view host, std::string_view base, LabelTest matches) {
    const auto labels = SplitHostName(host), last = SplitHostName(base);
    return labels.size() >= last.size() + (base.starts_with('.') ? 1 : 0) &&
           std::equal(last.rbegin(), last.rend(), labels.rbegin(), matches);
}

// Where mail and links lead: "example.com" stands for that host alone, ".example.com" for all below it.
bool IsAtHost(std::string_view host, std::string_view base) {
    return base.starts_with('.') ? IsHostWithin(host, base, EqualsNoCase) : EqualsNoCase(host, base);
}

// The base may name a single address. Only its host is the same in upper and lower case.
bool IsMailWithin(std::string_view address, std::string_view base) {
    const auto hostOf = [](std::string_view text) { return text.substr(text.rfind('@') + 1); };
    const std::string_view host = hostOf(address), baseHost = hostOf(base);
    if (baseHost.size() == base.size()) return IsAtHost(host, base);
    address.remove_suffix(host.size());
    base.remove_suffix(baseHost.size());
    return address == base && EqualsNoCase(host, baseHost);
}

// Empty when the link names none.
std::string_view HostOfLink(std::string_view link) {
    const auto scheme = link.find("://");
    if (scheme == link.npos) return {};
    link.remove_prefix(scheme + 3);
    link = link.substr(0, link.find_first_of("/?#"));
    link.remove_prefix(link.rfind('@') + 1);
    return link.starts_with('[') ? std::string_view() : link.substr(0, link.find(':'));
}

// The base is an address and a mask.
bool IsAddressWithin(std::string_view address, std::string_view base) {
    if (base.size() != 2 * address.size()) return false;
    for (std::size_t i = 0; i < address.size(); ++i) {
        if (((address[i] ^ base[i]) & base[address.size() + i]) != 0) return false;
    }
    return true;
}

bool IsWithin(const TQsGeneralName& name, const TQsGeneralName& base, LabelTest matches) {
    if (name.NameKind == DNSName) return IsHostWithin(name.Value, base.Value, matches);
    if (name.NameKind == IPAddress) return IsAddressWithin(name.Value, base.Value);
    if (name.NameKind == Email) return IsMailWithin(name.Value, base.Value);
    if (name.NameKind == URI) return IsAtHost(HostOfLink(name.Value), base.Value);
    const auto getKey = [](const TQsGeneralName& directoryName) {
        return TQsDistinguishedName::Decode(AsBytes(directoryName.Value)).GetMatchKey();
    };
    const Bytes key = getKey(name), start = getKey(base);
    return key.size() >= start.size() && std::equal(start.begin(), start.end(), key.begin());
}

NameVerdict CheckName(const TQsGeneralName& name, const TQsCertificateExtensions::NameConstraints& constraints) {
    const auto isSameKind = [&](const TQsGeneralName& base) { return base.NameKind == name.NameKind; };
    const bool isLimited = std::ranges::any_of(constraints.Permitted, isSameKind);
    if (!isLimited && std::ranges::none_of(constraints.Excluded, isSameKind)) return NameVerdict::Allowed;
    constexpr TQsGeneralName::Kind known[] = {Email, DNSName, DirectoryName, URI, IPAddress};
    if (std::ranges::find(known, name.NameKind) == std::end(known)) return NameVerdict::Unknown;
    if (name.NameKind == URI && HostOfLink(name.Value).empty()) return NameVerdict::Unknown;

    const auto isIn = [&](const std::vector<TQsGeneralName>& bases, LabelTest matches) {
        return std::ranges::any_of(bases, [&](const auto& base) { return isSameKind(base) && IsWithin(name, base, matches); });
    };
    // A name with a "*" must not reach a host that is excluded.
    const bool isAllowed = (!isLimited || isIn(constraints.Permitted, EqualsNoCase)) && !isIn(constraints.Excluded, LabelMatches);
    return isAllowed ? NameVerdict::Allowed : NameVerdict::Forbidden;
}

// The policies that hold so far, as the next certificate will call them.
struct PolicySet {
    std::set<std::string> Named;
    bool Any = true;

    bool IsEmpty() const { return Named.empty() && !Any; }
    bool Contains(const std::string& policy) const { return Any || Named.contains(policy); }

    void Narrow(const std::vector<std::string>& policies, bool mayBeAny) {
        PolicySet kept{{}, false};
        for (const std::string& policy : policies) {
            if (policy != AnyPolicy) {
                if (Contains(policy)) kept.Named.insert(policy);
            } else if (mayBeAny) {
                kept.Named.insert(Named.begin(), Named.end());
                kept.Any = Any;
            }
        }
        *this = std::move(kept);
    }

    void Translate(const std::vector<TQsCertificateExtensions::PolicyMapping>& mappings, bool isAllowed) {
        const PolicySet before = *this;
        for (const auto& mapping : mappings) Named.erase(mapping.IssuerPolicy);
        if (!isAllowed) return;
        for (const auto& mapping : mappings) {
            if (before.Contains(mapping.IssuerPolicy)) Named.insert(mapping.SubjectPolicy);
        }
    }
};

}  // namespace

NameVerdict CheckNameConstraints(CertificateSpan chain, std::string_view host) {
    try {
        for (std::size_t issuer = 1; issuer < chain.size(); ++issuer) {
            const auto& constraints = chain[issuer]->GetExtensions().NamesAllowed;
            if (!constraints) continue;
            for (std::size_t i = 0; i < issuer; ++i) {
                if (i > 0 && chain[i]->GetIsSelfIssued()) continue;
                for (const TQsGeneralName& name : GetNames(*chain[i], i == 0, host)) {
                    const NameVerdict verdict = CheckName(name, *constraints);
                    if (verdict != NameVerdict::Allowed) return verdict;
                }
            }
        }
        return NameVerdict::Allowed;
    } catch (const EQsError&) {
        return NameVerdict::Unknown;  // a directory name that cannot be read
    }
}

// RFC 5280, section 6.1, without the tree: who accepts every policy only needs to know whether any is left.
bool CheckPolicies(CertificateSpan chain) {
    PolicySet policies;
    int explicitAfter = INT_MAX, mappingUntil = INT_MAX, anyUntil = INT_MAX;  // in certificates
    for (std::size_t i = chain.size() - 1; i-- > 0;) {
        const auto& extensions = chain[i]->GetExtensions();
        const bool isSelfIssued = chain[i]->GetIsSelfIssued(), isLast = i == 0;
        policies.Narrow(extensions.Policies, anyUntil > 0 || (!isLast && isSelfIssued));
        if (explicitAfter == 0 && policies.IsEmpty()) return false;

        if (!isLast) {
            for (const auto& mapping : extensions.PolicyMappings) {
                if (mapping.IssuerPolicy == AnyPolicy || mapping.SubjectPolicy == AnyPolicy) return false;
            }
            policies.Translate(extensions.PolicyMappings, mappingUntil > 0);
        }
        if (!isSelfIssued || isLast) {
            for (int* count : {&explicitAfter, &mappingUntil, &anyUntil}) *count = std::max(*count - 1, 0);
        }
        explicitAfter = std::min(explicitAfter, extensions.RequireExplicitPolicy.value_or(INT_MAX));
        mappingUntil = std::min(mappingUntil, extensions.InhibitPolicyMapping.value_or(INT_MAX));
        anyUntil = std::min(anyUntil, extensions.InhibitAnyPolicy.value_or(INT_MAX));
    }
    return explicitAfter > 0 || !policies.IsEmpty();
}
