#include "pki/ChainRules.h"

#include <algorithm>
#include <climits>
#include <set>

#include "crypto/QsError.h"
#include "runtime/Text.h"
#include "runtime/TimeLimit.h"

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

// Empty when the link names none.
std::string_view HostOfLink(std::string_view link) {
    const auto scheme = link.find("://");
    if (scheme == link.npos) return {};
    link.remove_prefix(scheme + 3);
    link = link.substr(0, link.find_first_of("/?#"));
    link.remove_prefix(link.rfind('@') + 1);
    return link.starts_with('[') ? std::string_view() : link.substr(0, link.find(':'));
}

// A name or a limit for names, taken apart once: a stranger may bring thousands of both, and each is compared with each.
struct ComparedName {
    ComparedName(TQsGeneralName::Kind kind, std::string_view value) : NameKind(kind), Value(value), Host(value) {
        if (kind == DirectoryName) Key = TQsDistinguishedName::Decode(AsBytes(value)).GetMatchKey();
        if (kind == Email) Host.remove_prefix(value.rfind('@') + 1);
        if (kind == Email || kind == DNSName || kind == URI) Labels = SplitHostName(Host);
    }
    std::string_view User() const { return Value.substr(0, Value.size() - Host.size()); }  // of an address, with its "@"

    TQsGeneralName::Kind NameKind;
    std::string_view Value, Host;
    std::vector<std::string_view> Labels;  // of the host
    Bytes Key;                             // of a directory name
};

// Whether a label of a limit is met by one of a name.
using LabelTest = bool (*)(std::string_view limit, std::string_view label);

// "example.com" stands for itself and all names below it, ".example.com" for those alone.
bool IsHostWithin(const ComparedName& name, const ComparedName& base, LabelTest matches) {
    return name.Labels.size() >= base.Labels.size() + (base.Host.starts_with('.') ? 1 : 0) &&
           std::equal(base.Labels.rbegin(), base.Labels.rend(), name.Labels.rbegin(), matches);
}

// Where mail and links lead: "example.com" stands for that host alone, ".example.com" for all below it.
bool IsAtHost(const ComparedName& name, const ComparedName& base) {
    return base.Host.starts_with('.') ? IsHostWithin(name, base, EqualsNoCase) : EqualsNoCase(name.Host, base.Host);
}

// The base is an address and a mask.
bool IsAddressWithin(std::string_view address, std::string_view base) {
    if (base.size() != 2 * address.size()) return false;
    for (std::size_t i = 0; i < address.size(); ++i) {
        if (((address[i] ^ base[i]) & base[address.size() + i]) != 0) return false;
    }
    return true;
}

bool IsWithin(const ComparedName& name, const ComparedName& base, LabelTest matches) {
    if (name.NameKind == DNSName) return IsHostWithin(name, base, matches);
    if (name.NameKind == IPAddress) return IsAddressWithin(name.Value, base.Value);
    if (name.NameKind == DirectoryName) {
        return name.Key.size() >= base.Key.size() && std::equal(base.Key.begin(), base.Key.end(), name.Key.begin());
    }
    // The base may name a single address. Only its host is the same in upper and lower case.
    if (!base.User().empty()) return name.User() == base.User() && EqualsNoCase(name.Host, base.Host);
    return IsAtHost(name, base);
}

// What one authority allows.
class NameLimits {
public:
    explicit NameLimits(const TQsCertificateExtensions::NameConstraints& constraints)
        : permitted_(Prepare(constraints.Permitted)), excluded_(Prepare(constraints.Excluded)) {}

    std::size_t Count() const { return permitted_.size() + excluded_.size(); }

    NameVerdict Check(const TQsGeneralName& general) const {
        const auto isSameKind = [&](const ComparedName& base) { return base.NameKind == general.NameKind; };
        const bool isLimited = std::ranges::any_of(permitted_, isSameKind);
        if (!isLimited && std::ranges::none_of(excluded_, isSameKind)) return NameVerdict::Allowed;
        constexpr TQsGeneralName::Kind known[] = {Email, DNSName, DirectoryName, URI, IPAddress};
        if (std::ranges::find(known, general.NameKind) == std::end(known)) return NameVerdict::Unknown;
        const ComparedName name(general.NameKind, general.NameKind == URI ? HostOfLink(general.Value) : general.Value);
        if (name.NameKind == URI && name.Host.empty()) return NameVerdict::Unknown;

        const auto isIn = [&](const std::vector<ComparedName>& bases, LabelTest matches) {
            return std::ranges::any_of(bases,
                                       [&](const auto& base) { return isSameKind(base) && IsWithin(name, base, matches); });
        };
        // A name with a "*" must not reach a host that is excluded.
        const bool isAllowed = (!isLimited || isIn(permitted_, EqualsNoCase)) && !isIn(excluded_, LabelMatches);
        return isAllowed ? NameVerdict::Allowed : NameVerdict::Forbidden;
    }

private:
    static std::vector<ComparedName> Prepare(const std::vector<TQsGeneralName>& bases) {
        std::vector<ComparedName> prepared;
        for (const TQsGeneralName& base : bases) prepared.emplace_back(base.NameKind, base.Value);
        return prepared;
    }

    std::vector<ComparedName> permitted_, excluded_;
};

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

NameVerdict CheckNameConstraints(CertificateSpan chain, std::string_view host, std::size_t& comparisonsLeft) {
    try {
        for (std::size_t issuer = 1; issuer < chain.size(); ++issuer) {
            const auto& constraints = chain[issuer]->GetExtensions().NamesAllowed;
            if (!constraints) continue;
            const NameLimits limits(*constraints);
            if (limits.Count() == 0) continue;
            for (std::size_t i = 0; i < issuer; ++i) {
                if (i > 0 && chain[i]->GetIsSelfIssued()) continue;
                const auto names = GetNames(*chain[i], i == 0, host);
                const std::size_t comparisons = names.size() * limits.Count();
                if (comparisons > comparisonsLeft) return NameVerdict::Unknown;
                comparisonsLeft -= comparisons;
                for (const TQsGeneralName& name : names) {
                    RaiseWhenLate();
                    const NameVerdict verdict = limits.Check(name);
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
        RaiseWhenLate();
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
