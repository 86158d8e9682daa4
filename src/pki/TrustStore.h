#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pki/CertificateChain.h"

// Certificates that somebody decided to trust, in memory: those of a CA file, for instance.
class CertificateSet : public TrustAnchors {
public:
    explicit CertificateSet(std::span<const TQsCertificate::Ptr> certificates);

    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;

private:
    std::multimap<Bytes, TQsCertificate::Ptr> certificates_;  // by the match key of the subject
};

// A folder of certificates under hashed names, as "openssl rehash" makes them. A file is read when its subject is first asked
// for, and then kept; one that cannot be read is left out. Without hashed names one file with all of them counts, which is called
// "ca-bundle.trust.crt" or "ca-certificates.crt". Any thread may use it.
class CertificateFolder : public TrustAnchors {
public:
    explicit CertificateFolder(std::string folder) : folder_(std::move(folder)) {}

    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;

private:
    std::vector<TQsCertificate::Ptr> Load(const TQsDistinguishedName& subject) const;
    std::vector<TQsCertificate::Ptr> LoadBundle() const;
    bool HasHashedNames() const;

    const std::string folder_;
    // All folders have one lock, for the members below.
    mutable std::map<Bytes, std::vector<TQsCertificate::Ptr>> found_;
    mutable std::optional<CertificateSet> bundle_;
};

// What this machine trusts: /etc/ssl/certs, as it was when first asked.
const CertificateFolder& SystemTrustStore();
