#pragma once

#include <optional>
#include <vector>

#include "pki/Certificate.h"
#include "tls/CipherSuites.h"

// How TLS signs what it says: the schemes of TLS 1.2 and 1.3, and the fixed form of the versions before.

struct SignatureSchemeInfo {
    TQsSSLSignatureScheme Scheme;
    TQsHashAlgorithm Hash;
    TQsAsymmetricAlgorithm KeyAlgorithm;
    TQsPaddingMode Padding;
    TQsECName Curve;  // of EC keys; TLS 1.3 insists on it

    TQsSignatureScheme ToScheme() const;
};

// nullptr for codes that nobody here knows.
const SignatureSchemeInfo* FindSignatureScheme(TQsSSLSignatureScheme scheme);
// What a client offers: everything, the preferred first.
std::span<const TQsSSLSignatureScheme> DefaultSignatureSchemes();

// An own certificate with what it needs to be of use.
struct TQsOwnCertificate {
    std::vector<TQsCertificate::Ptr> Chain;  // the own one first
    TQsKey Key;                              // private

    // Raises seCertificateMustBePrivate unless the key is that of the certificate.
    void CheckKey() const;
};

// The first of the peer's schemes that this certificate can sign with. SHA-1 is not among them.
std::optional<TQsSSLSignatureScheme> ChooseSignatureScheme(const TQsCertificate& certificate,
                                                           std::span<const TQsSSLSignatureScheme> accepted,
                                                           TQsSSLProtocol version);

// Signatures with the scheme in front, as TLS 1.2 and 1.3 write them, and those of the versions before without one.
void AppendSignature(ByteBuffer& to, std::span<const std::byte> message, const TQsKey& key,
                     std::optional<TQsSSLSignatureScheme> scheme);
// Raises an alert unless such a signature follows and is right.
void CheckSignature(class TlsReader& from, std::span<const std::byte> message, const TQsKey& key, TQsSSLProtocol version);
// The same for the digest itself, MD5 and SHA-1 together, which SSL 3.0 makes in its own way.
void AppendDigestSignature(ByteBuffer& to, std::span<const std::byte> digest, const TQsKey& key);
void CheckDigestSignature(class TlsReader& from, std::span<const std::byte> digest, const TQsKey& key);
