#pragma once

#include <functional>
#include <span>
#include <vector>

#include "pki/Certificate.h"
#include "pki/Crl.h"
#include "runtime/EnumSet.h"

// What can be wrong with a certificate, the worst last.
enum class TQsCertificateStatus : std::uint8_t {
    csValid,
    csOtherError,
    csExpired,
    csInsecureSignature,
    csForbiddenSignature,
    csInvalidPolicies,
    csUnknownCriticalExtension,
    csCRLNotFound,
    csCRLIsNotValid,
    csCertificateIsRevoked,
    csInvalidBasicConstraints,
    csInvalidKeyUsage,
    csIssuerNotEqualSubject,
    csInvalidSubjectName,
    csUntrustedRoot,
    csInvalidSignature
};
using TQsCertificateStatusSet = EnumSet<TQsCertificateStatus>;

// Whom we trust, and how certificates are looked up there.
class TrustAnchors {
public:
    virtual ~TrustAnchors() = default;
    virtual std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const = 0;
    virtual std::vector<TQsCRL::Ptr> GetCRLs() const { return {}; }  // what is known to be revoked
};

struct ChainOptions {
    std::int64_t Time = 0;  // at which certificates have to be valid, Unix time; 0: now
    // The revocation list behind a distribution point, nullptr when it cannot be had. It is asked for what the lists of the
    // anchors do not tell; without this function those lists are all there is.
    std::function<TQsCRL::Ptr(const std::string& url, const TQsCertificate& issuer)> ObtainCRL;
    // Whether a peer with such errors is refused in any case: then no list is asked for any more.
    std::function<bool(TQsCertificateStatusSet errors)> IsRefused;
    // What the peer's certificate is used for, and the host that it is to speak for, if any: all authorities above it have to be
    // allowed to vouch for that. Whether the certificate itself is made for them is another question.
    std::string_view Purpose = TQsCertificateExtensions::ServerAuthentication;
    std::string HostName;
};

// Judges what a peer has sent, its own certificate first. The chain from there is built of the peer's certificates in any order
// and ends at a self-signed anchor; nothing that the peer brings along can become one. A self-signed certificate of the peer's is
// trusted only when it is itself among the anchors. Empty: everything is in order. No certificate at all: seCertificateNotExists.
TQsCertificateStatusSet VerifyChain(std::span<const TQsCertificate::Ptr> peerCertificates, const TrustAnchors& anchors,
                                    const ChainOptions& options = {});
