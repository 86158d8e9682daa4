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
bool MaySpeakTls(const TQsCertificateExtensions& extensions, bool isServer) {
    if (extensions.KeyUsages && !(*extensions.KeyUsages & TQsCertificateExtensions::kuDigitalSignature)) return false;
    const auto& extended = extensions.ExtendedKeyUsages;
    const auto purpose =
        isServer ? TQsCertificateExtensions::ServerAuthentication : TQsCertificateExtensions::ClientAuthentication;
    return !extended || !extended->Critical || std::ranges::find(extended->Purposes, purpose) != extended->Purposes.end();
}

std::string GetExpectedHost(const TQsSecurityOptions& options) {
    std::string host = options.ServerName;
    if (!host.empty() || !options.ClientHelloExtensions.Has(TTLSExtensionType::etServerName)) return host;
    auto body = options.ClientHelloExtensions.Read(TTLSExtensionType::etServerName);
    for (TlsReader names(body.ReadVector16()); !names.AtEnd();) {
        names.ReadUInt8();  // there is only one kind
        host = AsText(names.ReadVector16());
    }
    return host;
}

}  // namespace

void CheckPeerCertificates(std::span<const TQsCertificate::Ptr> certificates, const TQsSecurityOptions& options) {
    const TQsCertificateRules& rules = options.Certificates;
    if (rules.TrustServerCertificate || (rules.OnNeedCertificateCheck && !rules.OnNeedCertificateCheck())) return;
    const bool isServer = options.ConnectionEnd == TQsSSLConnectionEnd::ceClient;
    const TQsCertificate& own = *certificates.front();
    TQsCertificateStatusSet errors;
    if (!rules.TrustSelfSignedCertificate || !own.GetIsSelfSigned()) {  // a trusted self-signed one needs no chain
        errors = VerifyChain(certificates, rules.Anchors ? *rules.Anchors : SystemTrustStore(), rules.Chain);
    }
    const std::string host = isServer ? GetExpectedHost(options) : "";
    if (!host.empty() && !IsIssuedForHost(own, host)) errors.Insert(csInvalidSubjectName);
    if (!MaySpeakTls(own.GetExtensions(), isServer)) errors.Insert(csInvalidKeyUsage);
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
}
