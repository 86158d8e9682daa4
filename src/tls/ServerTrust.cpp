#include "pki/TrustStore.h"
#include "tls/SecurityOptions.h"

using enum TQsCertificateStatus;
using enum TQsErrorCode;

namespace {

// The worst first.
constexpr std::pair<TQsCertificateStatus, TQsErrorCode> failures[] = {
    {csInvalidSignature, seCertSignatureNotValid},
    {csUntrustedRoot, seCertNotTrusted},
    {csInvalidSubjectName, seInvalidSubjectName},
    {csIssuerNotEqualSubject, seIssuerNotEqualSubject},
    {csInvalidKeyUsage, seCertKeyUsageNotValid},
    {csInvalidBasicConstraints, seCertCANotValid},
    {csCertificateIsRevoked, seCertificateIsRevoked},
    {csCRLIsNotValid, seCRLIsNotValid},
    {csCRLNotFound, seCRLNotFound},
    {csUnknownCriticalExtension, seUnknownCriticalExtension},
    {csInvalidPolicies, seInvalidPolicies},
    {csForbiddenSignature, seForbiddenSignature},
    {csInsecureSignature, seInsecureSignature},
    {csExpired, seCertNotValidityPeriod},
    {csOtherError, seCertificateNotValid},
};

// What TLS asks of a certificate, besides a good chain.
bool MaySpeakTls(const TQsCertificateExtensions& extensions, TQsSSLConnectionEnd end) {
    if (extensions.KeyUsages && !(*extensions.KeyUsages & TQsCertificateExtensions::kuDigitalSignature)) return false;
    const auto& extended = extensions.ExtendedKeyUsages;
    const auto purpose = end == TQsSSLConnectionEnd::ceServer ? TQsCertificateExtensions::ServerAuthentication
                                                              : TQsCertificateExtensions::ClientAuthentication;
    return !extended || !extended->Critical || std::ranges::find(extended->Purposes, purpose) != extended->Purposes.end();
}

}  // namespace

bool CheckPeerCertificates(std::span<const TQsCertificate::Ptr> certificates, TQsSSLConnectionEnd peer, std::string_view hostName,
                           const TQsCertificateRules& rules) {
    if (rules.TrustServerCertificate || (rules.OnNeedCertificateCheck && !rules.OnNeedCertificateCheck())) return false;
    const TQsCertificate& own = *certificates.front();
    TQsCertificateStatusSet errors;
    if (!rules.TrustSelfSignedCertificate || !own.GetIsSelfSigned()) {  // a trusted self-signed one needs no chain
        errors = VerifyChain(certificates, rules.Anchors ? *rules.Anchors : SystemTrustStore(), rules.Chain);
    }
    if (!hostName.empty() && !IsIssuedForHost(own, hostName)) errors.Insert(csInvalidSubjectName);
    if (!MaySpeakTls(own.GetExtensions(), peer)) errors.Insert(csInvalidKeyUsage);
    if (rules.OnCertificateValidation) rules.OnCertificateValidation(certificates, errors);

    if (rules.IgnoreServerCertificateValidity) {
        errors.Remove(csOtherError);
        errors.Remove(csExpired);
    }
    if (rules.IgnoreServerCertificateConstraints) {
        errors.Remove(csInvalidBasicConstraints);
        errors.Remove(csInvalidKeyUsage);
    }
    if (rules.IgnoreServerCertificateInsecurity) errors.Remove(csInsecureSignature);
    for (const auto& [status, code] : failures)
        if (errors.Contains(status)) throw EQsAlertError(TQsAlertDescription::adBadCertificate, code);
    return true;
}
