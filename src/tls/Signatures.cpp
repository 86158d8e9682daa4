/*
 * Picks, writes and checks the signatures of a handshake. One table ties each scheme code to its
 * hash, key algorithm, padding and curve; FitsKey and IsAllowedIn13 read its rows to match a
 * scheme with a key, both when a scheme is chosen for a certificate and when a signature is
 * checked. Before TLS 1.2 no scheme is sent: the digest functions then work on MD5 and SHA-1 in a
 * form that follows from the key alone.
 */
#include "tls/Signatures.h"

#include <algorithm>

#include "crypto/hash/Hash.h"
#include "tls/MessageData.h"

namespace {

using enum TQsSSLSignatureScheme;
using enum TQsHashAlgorithm;
using enum TQsAsymmetricAlgorithm;
using enum TQsPaddingMode;
using enum TQsErrorCode;
using enum TQsAlertDescription;

// Fills the column where the curve is never compared: RSA keys have none, and the SHA-1 row is
// turned down before its curve is looked at.
constexpr auto anyCurve = TQsECName::secp256r1;

// The order is also that of DefaultSignatureSchemes, so moving a row changes what is preferred.
constexpr SignatureSchemeInfo schemes[] = {
    {ssRSA_PKCS1_SHA256, haSHA2_256, aaRSA, pmPKCS1, anyCurve},
    {ssRSA_PKCS1_SHA384, haSHA2_384, aaRSA, pmPKCS1, anyCurve},
    {ssRSA_PKCS1_SHA512, haSHA2_512, aaRSA, pmPKCS1, anyCurve},
    {ssECDSA_SECP256r1_SHA256, haSHA2_256, aaEC, pmNone, TQsECName::secp256r1},
    {ssECDSA_SECP384r1_SHA384, haSHA2_384, aaEC, pmNone, TQsECName::secp384r1},
    {ssECDSA_SECP521r1_SHA512, haSHA2_512, aaEC, pmNone, TQsECName::secp521r1},
    {ssRSA_PSS_RSAE_SHA256, haSHA2_256, aaRSA, pmPSS, anyCurve},
    {ssRSA_PSS_RSAE_SHA384, haSHA2_384, aaRSA, pmPSS, anyCurve},
    {ssRSA_PSS_RSAE_SHA512, haSHA2_512, aaRSA, pmPSS, anyCurve},
    {ssRSA_PSS_PSS_SHA256, haSHA2_256, aaRSA, pmPSS, anyCurve},
    {ssRSA_PSS_PSS_SHA384, haSHA2_384, aaRSA, pmPSS, anyCurve},
    {ssRSA_PSS_PSS_SHA512, haSHA2_512, aaRSA, pmPSS, anyCurve},
    {ssRSA_PKCS1_SHA1, haSHA1, aaRSA, pmPKCS1, anyCurve},
    {ssECDSA_SHA1, haSHA1, aaEC, pmNone, anyCurve},
    {ssEd25519, haNone, aaEC, pmNone, TQsECName::x25519},
};

constexpr auto schemeCodes = [] {
    std::array<TQsSSLSignatureScheme, std::size(schemes)> codes{};
    std::ranges::transform(schemes, codes.begin(), &SignatureSchemeInfo::Scheme);
    return codes;
}();

bool IsForPssKeys(TQsSSLSignatureScheme scheme) { return scheme >= ssRSA_PSS_PSS_SHA256 && scheme <= ssRSA_PSS_PSS_SHA512; }

// Ed25519 keys are the only ones that sign with their scheme, and the only thing they sign with.
bool FitsKey(const SignatureSchemeInfo& info, const TQsKey& key) {
    if (info.KeyAlgorithm != key.GetAlgorithm()) return false;
    const TEcKey* ec = key.GetEC();
    // The two sides must agree: an x25519 key with an ECDSA scheme fails, and so does a P-256 key
    // with ssEd25519. A P-256 key with ssECDSA_SECP384r1_SHA384 passes, as the exact curve is left
    // to the callers.
    return !ec || (ec->Curve == TQsECName::x25519) == (info.Scheme == ssEd25519);
}

bool IsAllowedIn13(const SignatureSchemeInfo& info, const TQsKey& key) {
    if (info.Hash == haSHA1 || info.Padding == pmPKCS1) return false;
    return !key.GetEC() || key.GetEC()->Curve == info.Curve;
}

// Before TLS 1.2 RSA signs MD5 and SHA-1 together, everything else SHA-1 alone.
std::span<const std::byte> SignedPart(std::span<const std::byte> digest, const TQsKey& key) {
    // The digest is 16 bytes of MD5 and 20 of SHA-1, so the last 20 are the SHA-1 part.
    return key.GetAlgorithm() == aaRSA ? digest : digest.last(20);
}
TQsSignatureScheme OldScheme(const TQsKey& key) { return {.Hash = key.GetAlgorithm() == aaRSA ? haNone : haSHA1}; }

}  // namespace

TQsSignatureScheme SignatureSchemeInfo::ToScheme() const {
    return Padding == pmPSS ? TQsSignatureScheme::PSS(Hash) : TQsSignatureScheme{.Hash = Hash, .Padding = Padding};
}

const SignatureSchemeInfo* FindSignatureScheme(TQsSSLSignatureScheme scheme) {
    const auto found = std::ranges::find(schemes, scheme, &SignatureSchemeInfo::Scheme);
    return found == std::end(schemes) ? nullptr : found;
}

std::span<const TQsSSLSignatureScheme> DefaultSignatureSchemes() { return schemeCodes; }

void TQsOwnCertificate::CheckKey() const {
    if (Chain.empty() || !Key.IsReady() || !Key.GetIsPrivate() || !Key.EqualsPublic(Chain.front()->GetKey()))
        throw EQsError(seCertificateMustBePrivate);
}

// Goes by the order of the accepted list, but a scheme for the key's own curve beats an earlier
// one for another. With a P-384 key and the SECP256r1 scheme listed before the SECP384r1 one, the
// second is returned; if only the first is listed, TLS 1.2 gets that and TLS 1.3 nothing.
std::optional<TQsSSLSignatureScheme> ChooseSignatureScheme(const TQsCertificate& certificate,
                                                           std::span<const TQsSSLSignatureScheme> accepted,
                                                           TQsSSLProtocol version) {
    const TQsKey& key = certificate.GetKey();
    const auto pssHash = certificate.GetPssHash();
    std::optional<TQsSSLSignatureScheme> otherCurve;
    for (const auto scheme : accepted) {
        const auto* info = FindSignatureScheme(scheme);
        if (!info || info->Hash == haSHA1 || !FitsKey(*info, key)) continue;
        // A certificate with a PSS hash entry needs the PSS_PSS schemes, and other RSA
        // certificates must not use them.
        if (key.GetAlgorithm() == aaRSA && pssHash.has_value() != IsForPssKeys(scheme)) continue;
        // A pssHash of haNone puts no limit on the hash.
        if (pssHash.value_or(haNone) != haNone && pssHash != info->Hash) continue;
        if (version == TQsSSLProtocol::spTls13 && !IsAllowedIn13(*info, key)) continue;
        if (!key.GetEC() || key.GetEC()->Curve == info->Curve) return scheme;
        if (!otherCurve) otherCurve = scheme;  // fine in TLS 1.2, where the code names only the hash
    }
    return otherCurve;
}

void AppendSignature(ByteBuffer& to, std::span<const std::byte> message, const TQsKey& key,
                     std::optional<TQsSSLSignatureScheme> scheme) {
    if (!scheme) return AppendDigestSignature(to, TMD5SHA1CryptoServiceProvider().ComputeHash(message), key);
    to.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(*scheme));
    // The scheme must be in the table, as the result of the search is used directly; what
    // ChooseSignatureScheme returns is in it.
    AppendVector(to, 2, key.Sign(message, FindSignatureScheme(*scheme)->ToScheme()));
}

void AppendDigestSignature(ByteBuffer& to, std::span<const std::byte> digest, const TQsKey& key) {
    // Ed25519 signs the message itself, so a finished digest is of no use to it.
    if (key.GetEC() && key.GetEC()->Curve == TQsECName::x25519) throw EQsAlertError(adUnsupportedCertificate, seCannotSignData);
    AppendVector(to, 2, key.SignHash(SignedPart(digest, key), OldScheme(key)));
}

void CheckSignature(TlsReader& from, std::span<const std::byte> message, const TQsKey& key, TQsSSLProtocol version) {
    // These versions send no scheme, so nothing may be read from the message before this branch.
    if (version < TQsSSLProtocol::spTls12)
        return CheckDigestSignature(from, TMD5SHA1CryptoServiceProvider().ComputeHash(message), key);
    const auto* info = FindSignatureScheme(static_cast<TQsSSLSignatureScheme>(from.ReadUInt16()));
    if (!info) throw EQsAlertError(adDecryptError, seInvalidSignatureSchemeAlgorithm);
    if (!FitsKey(*info, key)) throw EQsAlertError(adDecryptError, seCertificateNotCorrespondToRequiredSignatureAlgorithms);
    // In TLS 1.2, SHA-1, PKCS#1 and the scheme of another curve still pass; only TLS 1.3 asks for
    // more than FitsKey.
    if (version == TQsSSLProtocol::spTls13 && !IsAllowedIn13(*info, key))
        throw EQsAlertError(adInsufficientSecurity, seInvalidHashAlgorithm);
    if (!key.VerifySign(message, from.ReadVector16(), info->ToScheme()))
        throw EQsAlertError(adDecryptError, seHashVerificationNotCorrespond);
}

void CheckDigestSignature(TlsReader& from, std::span<const std::byte> digest, const TQsKey& key) {
    if (!key.VerifyHashSign(SignedPart(digest, key), from.ReadVector16(), OldScheme(key)))
        throw EQsAlertError(adDecryptError, seHashVerificationNotCorrespond);
}
