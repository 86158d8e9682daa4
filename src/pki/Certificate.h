#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "pki/DistinguishedName.h"
#include "pki/Key.h"

// What a certificate says beyond name and key. Absent parts are empty.
struct TQsCertificateExtensions {
    struct BasicConstraints {
        bool IsCA = false;
        std::optional<int> PathLength;
    };
    struct GeneralName {
        enum class Kind { Other, Email, DNSName, X400, DirectoryName, EdiParty, URI, IPAddress, RegisteredId } NameKind;
        std::string Value;  // the text; raw bytes for kinds that have none
    };
    enum KeyUsage : std::uint32_t {  // as bits
        kuDigitalSignature = 1, kuNonRepudiation = 2, kuKeyEncipherment = 4, kuDataEncipherment = 8, kuKeyAgreement = 16,
        kuKeyCertSign = 32, kuCRLSign = 64, kuEncipherOnly = 128, kuDecipherOnly = 256
    };
    struct ExtendedKeyUsage {
        bool Critical = false;
        std::vector<std::string> Purposes;  // object identifiers
    };

    std::optional<BasicConstraints> Constraints;
    std::optional<std::uint32_t> KeyUsages;
    std::optional<ExtendedKeyUsage> ExtendedKeyUsages;
    std::vector<GeneralName> SubjectAlternativeNames;
    std::vector<std::string> Policies;
    std::vector<std::string> CRLDistributionPoints;  // URLs
    Bytes SubjectKeyId, AuthorityKeyId;
    std::vector<std::string> UnknownCritical;  // object identifiers
};

// An X.509 certificate. It never changes; everybody who needs it shares it.
class TQsCertificate {
public:
    using Ptr = std::shared_ptr<const TQsCertificate>;

    // One certificate, DER or PEM. Anything else: seWrongCertContext.
    static Ptr Import(std::span<const std::byte> data);
    // All of a PEM bundle, or the one of a DER file. None: seNonCertificate.
    static std::vector<Ptr> ImportAll(std::span<const std::byte> data);
    static std::vector<Ptr> ImportAllFromFile(const std::string& fileName);

    const Bytes& GetRawData() const { return der_; }
    const TQsKey& GetKey() const { return key_; }  // the public key
    const TQsDistinguishedName& GetSubjectName() const { return subject_; }
    const TQsDistinguishedName& GetIssuerName() const { return issuer_; }
    const Bytes& GetSerialNumber() const { return serialNumber_; }
    std::int64_t GetNotBefore() const { return notBefore_; }  // Unix time, both inclusive
    std::int64_t GetNotAfter() const { return notAfter_; }
    const TQsCertificateExtensions& GetExtensions() const { return extensions_; }
    // How the issuer signed it, saUnknown for a kind that cannot be checked.
    TQsSignatureAlgorithm GetSignatureAlgorithm() const { return signatureAlgorithm_; }
    const TQsSignatureScheme& GetSignatureScheme() const { return signatureScheme_; }

    bool GetIsSelfSigned() const { return isSelfSigned_; }          // subject and issuer are equal, and the signature is its own
    bool IsSignedBy(const TQsKey& issuerKey) const;
    bool operator==(const TQsCertificate& other) const { return der_ == other.der_; }

private:
    TQsCertificate() = default;

    Bytes der_;
    std::size_t signedOffset_ = 0, signedSize_ = 0;  // the part of der_ that the signature covers
    Bytes signature_;
    TQsSignatureAlgorithm signatureAlgorithm_ = TQsSignatureAlgorithm::saUnknown;
    TQsSignatureScheme signatureScheme_;
    TQsKey key_;
    TQsDistinguishedName subject_, issuer_;
    Bytes serialNumber_;
    std::int64_t notBefore_ = 0, notAfter_ = 0;
    TQsCertificateExtensions extensions_;
    bool isSelfSigned_ = false;
};
