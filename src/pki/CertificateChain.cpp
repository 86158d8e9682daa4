#include "pki/CertificateChain.h"

#include <algorithm>
#include <ctime>
#include <optional>

#include "crypto/QsError.h"
#include "pki/ChainRules.h"

namespace {

using enum TQsCertificateStatus;
using enum TQsHashAlgorithm;
using Extensions = TQsCertificateExtensions;
using StatusSet = TQsCertificateStatusSet;
using Chain = std::vector<TQsCertificate::Ptr>;

// What a peer may make us do before it has proved anything.
constexpr std::size_t MaxChainLength = 16, MaxNameComparisons = 1 << 20;
constexpr int MaxSignatures = 64;

void CheckSignatureKind(const TQsCertificate& certificate, StatusSet& errors) {
    const TQsHashAlgorithm hash = certificate.GetSignatureScheme().Hash;
    if (hash == haMD2 || hash == haMD4 || hash == haMD5) errors.Insert(csForbiddenSignature);
    if (hash == haSHA1) errors.Insert(csInsecureSignature);
}

void CheckCertificate(const TQsCertificate& certificate, std::int64_t time, StatusSet& errors) {
    if (time < certificate.GetNotBefore() || time > certificate.GetNotAfter()) errors.Insert(csExpired);
    if (!certificate.GetExtensions().UnknownCritical.empty()) errors.Insert(csUnknownCriticalExtension);
    const TQsKey& key = certificate.GetKey();
    if (key.IsReady() && key.GetAlgorithm() != TQsAsymmetricAlgorithm::aaEC && key.GetBitCount() < 1024) {
        errors.Insert(csInsecureSignature);
    }
}

// `authoritiesBelow` counts those between the issuer and the peer's own certificate.
void CheckIssuer(const TQsCertificate& issuer, int authoritiesBelow, std::string_view purpose, StatusSet& errors) {
    const Extensions& extensions = issuer.GetExtensions();
    const bool isOldRoot = issuer.GetVersion() < 3 && issuer.GetIsSelfSigned();  // from before there were extensions
    if (!extensions.Constraints) {
        if (!isOldRoot) errors.Insert(csInvalidBasicConstraints);
    } else if (!extensions.Constraints->IsCA ||
               authoritiesBelow > extensions.Constraints->PathLength.value_or(authoritiesBelow)) {
        errors.Insert(csInvalidBasicConstraints);
    }
    if (extensions.KeyUsages && !(*extensions.KeyUsages & Extensions::kuKeyCertSign)) errors.Insert(csInvalidKeyUsage);
    if (extensions.ExtendedKeyUsages && !extensions.ExtendedKeyUsages->Allows(purpose)) errors.Insert(csInvalidKeyUsage);
}

// A chain whose signatures are right and whose root is trusted. Revocation is looked up later, for the chosen chain alone.
StatusSet Judge(const Chain& chain, const ChainOptions& options, std::int64_t time, std::size_t& nameComparisonsLeft) {
    StatusSet errors;
    int authorities = 0;
    for (std::size_t i = 0; i < chain.size(); ++i) {
        const bool isRoot = i + 1 == chain.size();
        CheckCertificate(*chain[i], time, errors);
        if (!isRoot) CheckSignatureKind(*chain[i], errors);
        if (i == 0) continue;
        CheckIssuer(*chain[i], authorities, options.Purpose, errors);
        if (!chain[i]->GetIsSelfIssued()) ++authorities;
    }
    const NameVerdict names = CheckNameConstraints(chain, options.HostName, nameComparisonsLeft);
    if (names == NameVerdict::Forbidden) errors.Insert(csInvalidSubjectName);
    if (names == NameVerdict::Unknown) errors.Insert(csUnknownCriticalExtension);
    if (!CheckPolicies(chain)) errors.Insert(csInvalidPolicies);
    return errors;
}

bool IsLessBad(StatusSet a, StatusSet b) {
    while (!a.IsEmpty() && !b.IsEmpty() && a.Max() == b.Max()) {
        a.Remove(a.Max());
        b.Remove(b.Max());
    }
    return !b.IsEmpty() && (a.IsEmpty() || a.Max() < b.Max());
}

// Looks for the best way from the peer's certificate to a root that we trust. There can be several: authorities sign each
// other, and renew their certificates under the same name.
class ChainSearch {
public:
    ChainSearch(CertificateSpan peer, const TrustAnchors& anchors, const ChainOptions& options, std::int64_t time)
        : peer_(peer), anchors_(anchors), options_(options), time_(time), chain_{peer.front()} {}

    void Run() {
        const TQsCertificate& last = *chain_.back();
        // Those we trust come first, which also ends the chain below a root that the peer has signed by an older one.
        for (const auto& anchor : anchors_.FindBySubject(last.GetIssuerName())) {
            if (!IsNext(anchor)) continue;
            chain_.push_back(anchor);
            if (anchor->GetIsSelfSigned()) {
                Finish();
            } else {
                Run();
            }
            chain_.pop_back();
        }
        for (const auto& certificate : peer_.subspan(1)) {
            if (!IsNext(certificate)) continue;
            chain_.push_back(certificate);
            Run();
            chain_.pop_back();
        }
    }

    // The chain has come to its end.
    void Finish() {
        const StatusSet errors = Judge(chain_, options_, time_, nameComparisonsLeft_);
        if (errors_ && !IsLessBad(errors, *errors_)) return;
        errors_ = errors;
        best_ = chain_;
    }

    const std::optional<StatusSet>& GetErrors() const { return errors_; }  // none: no chain
    const Chain& GetBest() const { return best_; }
    bool HasSeenWrongSignature() const { return hasSeenWrongSignature_; }

private:
    bool IsNext(const TQsCertificate::Ptr& issuer) {
        const TQsCertificate& last = *chain_.back();
        if (errors_ && errors_->IsEmpty()) return false;  // nothing better can come
        if (chain_.size() == MaxChainLength || !issuer->GetSubjectName().Equals(last.GetIssuerName())) return false;
        const Bytes &wanted = last.GetExtensions().AuthorityKeyId, &id = issuer->GetExtensions().SubjectKeyId;
        if (!wanted.empty() && !id.empty() && wanted != id) return false;  // another one of that name
        if (std::ranges::any_of(chain_, [&](const auto& used) { return *used == *issuer; })) return false;
        if (signaturesLeft_ == 0) return false;
        --signaturesLeft_;
        if (last.IsSignedBy(issuer->GetKey())) return true;
        hasSeenWrongSignature_ = true;
        return false;
    }

    const CertificateSpan peer_;
    const TrustAnchors& anchors_;
    const ChainOptions& options_;
    const std::int64_t time_;
    int signaturesLeft_ = MaxSignatures;
    std::size_t nameComparisonsLeft_ = MaxNameComparisons;
    bool hasSeenWrongSignature_ = false;
    Chain chain_, best_;
    std::optional<StatusSet> errors_;
};

std::int64_t GetTime(const ChainOptions& options) { return options.Time != 0 ? options.Time : std::time(nullptr); }

// Whoever has a certificate can sign others with it, and name any address in them. A root is ours.
bool IsAuthority(const TQsCertificate& certificate, const ChainOptions& options) {
    if (certificate.GetIsSelfSigned()) return true;
    StatusSet errors;
    CheckIssuer(certificate, 0, options.Purpose, errors);
    return !errors.Contains(csInvalidBasicConstraints);
}

// One list that speaks for the certificate is enough: several addresses are several ways to the same list.
StatusSet CheckRevocation(const TQsCertificate& certificate, const TQsCertificate& issuer, std::span<const TQsCRL::Ptr> known,
                          const ChainOptions& options, bool mayAsk) {
    const auto ask = [&](const TQsCRL& list) -> std::optional<StatusSet> {
        // Some authorities make a list when it is asked for, so it is judged by the time after that.
        if (!list.IsValid(issuer, GetTime(options)) || !list.Covers(certificate)) return std::nullopt;
        return list.Contains(certificate.GetSerialNumber()) ? StatusSet{csCertificateIsRevoked} : StatusSet{};
    };
    bool isKnown = false;
    for (const auto& list : known) {
        const auto answer = ask(*list);
        if (answer && !answer->IsEmpty()) return *answer;
        isKnown |= answer.has_value();
    }
    if (isKnown || !options.ObtainCRL || !mayAsk) return {};
    StatusSet errors;
    bool isMissing = false;
    for (const std::string& url : certificate.GetExtensions().CRLDistributionPoints) {
        try {
            const TQsCRL::Ptr list = options.ObtainCRL(url, issuer);
            if (!list) {
                isMissing |= IsCRLAddressRead(url);  // the others are no addresses to us, though the program may know them
                continue;
            }
            if (const auto answer = ask(*list)) return *answer;
        } catch (const EQsError& error) {
            if (error.ErrorCode != TQsErrorCode::seWrongCRLContext) throw;
        }
        errors.Insert(csCRLIsNotValid);
    }
    if (isMissing && errors.IsEmpty()) errors.Insert(csCRLNotFound);
    return errors;
}

}  // namespace

TQsCertificateStatusSet VerifyChain(std::span<const TQsCertificate::Ptr> peerCertificates, const TrustAnchors& anchors,
                                    const ChainOptions& options) {
    if (peerCertificates.empty()) throw EQsError(TQsErrorCode::seCertificateNotExists);
    const std::int64_t time = GetTime(options);
    const TQsCertificate::Ptr& own = peerCertificates.front();
    ChainSearch search(peerCertificates, anchors, options, time);

    if (own->GetIsSelfSigned()) {
        const auto trusted = anchors.FindBySubject(own->GetSubjectName());
        if (std::ranges::none_of(trusted, [&](const auto& anchor) { return *anchor == *own; }))
            return {csOtherError, csUntrustedRoot};
        search.Finish();
        return *search.GetErrors();
    }

    search.Run();
    StatusSet errors;
    if (!search.GetErrors()) {
        CheckCertificate(*own, time, errors);
        errors.Insert(csUntrustedRoot);
        if (search.HasSeenWrongSignature()) errors.Insert(csInvalidSignature);
        return errors;
    }
    errors = *search.GetErrors();
    const Chain& chain = search.GetBest();
    const auto known = anchors.GetCRLs();
    // From the root down: the addresses of lists come from authorities that have been found good.
    bool mayAsk = true;
    for (std::size_t i = chain.size() - 1; i-- > 0;) {
        mayAsk = mayAsk && IsAuthority(*chain[i + 1], options) && !errors.Contains(csCertificateIsRevoked) &&
                 !(options.IsRefused && options.IsRefused(errors));
        errors |= CheckRevocation(*chain[i], *chain[i + 1], known, options, mayAsk);
    }
    return errors;
}
