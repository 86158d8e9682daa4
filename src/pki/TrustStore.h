#pragma once

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "pki/CertificateChain.h"

// Certificates that somebody decided to trust, in memory: those of a CA file, for instance.
class CertificateSet : public TrustAnchors {
public:
    explicit CertificateSet(std::span<const TQsCertificate::Ptr> certificates);

    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;
    std::size_t GetCount() const { return certificates_.size(); }

private:
    std::unordered_multimap<std::string, TQsCertificate::Ptr> certificates_;  // by the match key of the subject
};

// A folder of certificates under their hashed names, as "openssl rehash" makes it, or the bundle "ca-bundle.trust.crt" in a
// folder without any. What cannot be read is left out.
CertificateSet LoadTrustStore(const std::string& folder);

// What this machine trusts: /etc/ssl/certs, read once when it is first asked for.
const CertificateSet& SystemTrustStore();
