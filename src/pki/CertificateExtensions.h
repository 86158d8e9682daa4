#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "crypto/Der.h"

struct TQsGeneralName {
    enum class Kind { Other, Email, DNSName, X400, DirectoryName, EdiParty, URI, IPAddress, RegisteredId } NameKind;
    std::string Value;  // the text of the kinds that have one; otherwise the bytes as they are encoded
};

// What a certificate says beyond name and key. Absent parts are empty.
struct TQsCertificateExtensions {
    struct BasicConstraints {
        bool IsCA = false;
        std::optional<int> PathLength;
    };
    enum KeyUsage : std::uint32_t {  // as bits
        kuDigitalSignature = 1,
        kuNonRepudiation = 2,
        kuKeyEncipherment = 4,
        kuDataEncipherment = 8,
        kuKeyAgreement = 16,
        kuKeyCertSign = 32,
        kuCRLSign = 64,
        kuEncipherOnly = 128,
        kuDecipherOnly = 256
    };
    struct ExtendedKeyUsage {
        std::vector<std::string> Purposes;  // object identifiers, such as those below

        static ExtendedKeyUsage Read(DerReader purposes);
        bool Allows(std::string_view purpose) const;  // by its own name, or with all others
    };
    static constexpr std::string_view ServerAuthentication = "1.3.6.1.5.5.7.3.1", ClientAuthentication = "1.3.6.1.5.5.7.3.2",
                                      AnyPurpose = "2.5.29.37.0";
    struct NameConstraints {
        std::vector<TQsGeneralName> Permitted, Excluded;
    };
    struct PolicyMapping {
        std::string IssuerPolicy, SubjectPolicy;
    };

    std::optional<BasicConstraints> Constraints;
    std::optional<std::uint32_t> KeyUsages;
    std::optional<ExtendedKeyUsage> ExtendedKeyUsages;
    std::vector<TQsGeneralName> SubjectAlternativeNames;
    std::optional<NameConstraints> NamesAllowed;
    std::vector<std::string> Policies;  // object identifiers
    std::vector<PolicyMapping> PolicyMappings;
    // After how many more certificates each of them holds.
    std::optional<int> RequireExplicitPolicy, InhibitPolicyMapping, InhibitAnyPolicy;
    std::vector<std::string> CRLDistributionPoints;  // the first URLs; other kinds of places are left out
    Bytes SubjectKeyId, AuthorityKeyId;
    std::vector<std::string> UnknownCritical;  // object identifiers

    // The content of the extensions of a certificate. One that comes twice or cannot be read: seWrongDataFormat.
    static TQsCertificateExtensions Decode(DerReader extensions);
};

std::vector<TQsGeneralName> ReadGeneralNames(DerReader names);
// The URLs of a DistributionPointName.
std::vector<std::string> ReadDistributionPointName(DerReader name);
