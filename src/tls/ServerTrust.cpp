/*
 * Judges the certificates that the other end of a connection has shown, and throws an alert if
 * something still stands against them. CheckPeerCertificates gathers statuses from its own look at
 * name and key usage and from VerifyChain, lets the caller's callback change them, drops what the
 * options forgive, and reports the first one left in the order of the failures table. A peer
 * without certificates and rules that accept any certificate are dealt with before that.
 */
#include <algorithm>

#include "pki/TrustStore.h"
#include "runtime/SecretText.h"
#include "runtime/Text.h"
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
bool MaySpeakTls(const TQsCertificateExtensions& extensions, std::string_view purpose) {
    // Both extensions are optional, and a certificate without them is not restricted. One that
    // lists key usages needs the digital signature bit among them.
    if (extensions.KeyUsages && !(*extensions.KeyUsages & TQsCertificateExtensions::kuDigitalSignature)) return false;
    return !extensions.ExtendedKeyUsages || extensions.ExtendedKeyUsages->Allows(purpose);
}

// Old roots do not say so. They are trusted by themselves, or else the chain is not.
bool IsAuthority(const TQsCertificate::Ptr& certificate) {
    const auto& constraints = certificate->GetExtensions().Constraints;
    return (constraints && constraints->IsCA) || certificate->GetIsSelfSigned();
}

// An explicit ServerName wins; otherwise the name comes from the server_name extension that the
// caller has set for the hello. Its body is a list of entries, each a kind byte and a name with a
// 16-bit length, and the last entry is the one returned. When the result is empty,
// CheckPeerCertificates compares no name.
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

bool TQsCertificateRules::AllowAny() const {
    return TrustServerCertificate || (OnNeedCertificateCheck && !OnNeedCertificateCheck());
}

void CheckPeerCertificates(std::span<const TQsCertificate::Ptr> certificates, const TQsSecurityOptions& options) {
    const TQsCertificateRules& rules = options.Certificates;
    // This goes before AllowAny, so the callback hears of a missing certificate even where any
    // would do.
    if (certificates.empty()) {
        TQsCertificateStatusSet errors;
        if (rules.OnCertificateValidation) rules.OnCertificateValidation({}, errors);
        if (!errors.IsEmpty()) throw EQsAlertError(TQsAlertDescription::adBadCertificate, seCertificateNotValid);
        return;
    }
    if (rules.AllowAny()) return;
    // ConnectionEnd is our own side: when we are the client, the peer is the server.
    const bool isServer = options.ConnectionEnd == TQsSSLConnectionEnd::ceClient;
    const TQsCertificate& own = *certificates.front();
    ChainOptions chain = rules.Chain;
    chain.Purpose = isServer ? TQsCertificateExtensions::ServerAuthentication : TQsCertificateExtensions::ClientAuthentication;
    chain.HostName = isServer ? GetExpectedHost(options) : "";
    std::string lists;  // that were asked for: a firewall must let them through
    if (chain.ObtainCRL) {
        // The function in rules.Chain is called, because chain.ObtainCRL is this wrapper by then
        // and would call itself without end.
        chain.ObtainCRL = [&](const std::string& url, const TQsCertificate& issuer) {
            if (IsCRLAddressRead(url)) AddToList(lists, ShowSetting(url));
            return rules.Chain.ObtainCRL(url, issuer);
        };
    }

    TQsCertificateStatusSet errors;
    if (!chain.HostName.empty() && !IsIssuedForHost(own, chain.HostName)) errors.Insert(csInvalidSubjectName);
    if (!MaySpeakTls(own.GetExtensions(), chain.Purpose)) errors.Insert(csInvalidKeyUsage);
    // Used by IsRefused below and once more on the final set, so that both go by the same options.
    const auto forgive = [&](TQsCertificateStatusSet& all) {
        if (rules.IgnoreServerCertificateValidity) {
            all.Remove(csOtherError);
            all.Remove(csExpired);
        }
        if (rules.IgnoreServerCertificateConstraints) {
            // A name would mean nothing if everybody with a certificate could issue one for it.
            const bool wantsName = !chain.HostName.empty() || rules.OnCertificateValidation;
            if (!wantsName || std::ranges::all_of(certificates.subspan(1), IsAuthority)) all.Remove(csInvalidBasicConstraints);
            all.Remove(csInvalidKeyUsage);
        }
        if (rules.IgnoreServerCertificateInsecurity) all.Remove(csInsecureSignature);
    };
    if (!rules.OnCertificateValidation) {  // which may forgive whatever it likes
        // The name and usage errors found so far are copied into known, so a chain is judged
        // together with them.
        chain.IsRefused = [&forgive, known = errors](TQsCertificateStatusSet found) {
            found |= known;
            forgive(found);
            return !found.IsEmpty();
        };
    }
    if (!rules.TrustSelfSignedCertificate || !own.GetIsSelfSigned()) {  // a trusted self-signed one needs no chain
        errors |= VerifyChain(certificates, rules.Anchors ? *rules.Anchors : SystemTrustStore(), chain);
    }
    if (rules.OnCertificateValidation) rules.OnCertificateValidation(certificates, errors);
    // What the callback adds can be dropped here too: csExpired goes again if
    // IgnoreServerCertificateValidity is set.
    forgive(errors);
    // With csUntrustedRoot and csExpired both left, the first is higher in the table and the error
    // is seCertNotTrusted.
    for (const auto& [status, code] : failures) {
        if (!errors.Contains(status)) continue;
        const bool isAboutLists = !lists.empty() && (status == csCRLNotFound || status == csCRLIsNotValid);
        throw EQsAlertError(TQsAlertDescription::adBadCertificate, code,
                            QsErrorMessage(code) + (isAboutLists ? ": " + lists : ""));
    }
}
