#pragma once

#include <functional>
#include <string>

#include "pki/CertificateChain.h"
#include "tls/HelloExtensions.h"
#include "tls/SessionTicket.h"
#include "tls/Signatures.h"

// Which certificates a peer may have.
struct TQsCertificateRules {
    const TrustAnchors* Anchors = nullptr;  // nullptr: those of this machine
    ChainOptions Chain;
    // These forgive.
    bool IgnoreServerCertificateConstraints = false;
    bool IgnoreServerCertificateInsecurity = false;
    bool IgnoreServerCertificateValidity = false;
    bool TrustSelfSignedCertificate = false;
    bool TrustServerCertificate = false;           // no check at all
    std::function<bool()> OnNeedCertificateCheck;  // the same, decided for each peer
    // The last word: may add to what is wrong with the certificates of the peer, its own first, or forgive it. A server hears of
    // a client that has none, and refuses it by adding something.
    std::function<void(std::span<const TQsCertificate::Ptr> chain, TQsCertificateStatusSet& errors)> OnCertificateValidation;

    bool AllowAny() const;  // so a peer might as well have none
};

// How one end of a connection speaks TLS. It does not change while connections use it.
struct TQsSecurityOptions {
    TQsSSLConnectionEnd ConnectionEnd = TQsSSLConnectionEnd::ceClient;
    TQsSSLProtocols Protocols;
    // A client's preferred first. It offers those without a certificate only to servers that may have any.
    std::vector<TQsSSLCipherAlgorithm> CipherSuites;
    std::vector<TQsKExNamedGroupType> NamedGroups;  // empty: the usual ones
    // A TLS 1.3 client sends a share for each of these; a server that wants another group costs a round trip. Empty: the first.
    std::vector<TQsKExNamedGroupType> KeyShareGroups;
    // The host that a client wants: it is asked for, and the certificate must be made for it. Empty: the one that
    // ClientHelloExtensions name, or any.
    std::string ServerName;
    std::string AnnouncedName;  // is asked for when nothing else says which host, and not compared with the certificate
    TQsCertificateRules Certificates;
    // The one to show; a server must have it, a client is free to.
    std::optional<TQsOwnCertificate> OwnCertificate;
    // Without OwnCertificate, a client shows the first of these that an authority named by the server has issued.
    std::vector<TQsOwnCertificate> ClientCertificates;
    // Instead of both, a client chooses when the server asks. The names may be none; then any authority will do. A session that
    // is resumed goes on with what was chosen for it, without a question.
    std::function<std::optional<TQsOwnCertificate>(std::span<const TQsDistinguishedName> authorities)> OnCertificateRequest;
    std::size_t MinDHEKeyLength = 1024;  // bits
    // No cipher bears everything: then new keys are due. Before TLS 1.3 that takes a new handshake, which servers ask for, and
    // clients only when they are told to.
    std::uint64_t RecordsPerKey = 1 << 24;
    bool UseClientInitiatedRenegotiation = false;
    TQsCompression Compression = TQsCompression::csNone;  // nothing ever is compressed, so csRequired fails
    TQsExtendedMasterSecretMode ExtendedMasterSecretMode = TQsExtendedMasterSecretMode::emsmAllow;
    // A client does without these only for servers that stumble over them.
    bool UseSecureRenegotiation = true;
    bool UseSignatureAlgorithmsExtension = true;
    // What a client's hello carries besides the extensions of this engine, such as the names of protocols. Signature algorithms
    // and modes for resuming TLS 1.3 take the place of the engine's own.
    TTLSHelloExtensions ClientHelloExtensions;
    std::uint16_t RecordSizeLimit = 0;  // of what the peer puts into one record; 0: as much as it likes
    // A client's wish for short records in both directions. Servers that know RecordSizeLimit go by that one.
    std::optional<TQsMaxFragmentLengthType> MaxFragmentLength;
    // A client asks for tickets, with which later connections go on. TLS 1.3 gives them without being asked.
    bool UseSecureSessionResumption = false;
    // A client lets the server ask for its certificate at any time after the handshake. TLS 1.3 alone knows that.
    bool PostHandshakeAuth = false;
    // No empty record after a handshake that ends with a CBC cipher. It protects old versions, and confuses old servers.
    bool DisableInsertEmptyFragment = false;

    // Of servers alone.
    bool RequestClientCertificate = false;
    std::vector<TQsDistinguishedName> CertificateAuthorities;  // told to clients that have to choose a certificate
    bool AllowRenegotiation = false;                           // when the client wants it
    // Judges what has been agreed on, and may answer extensions of the client. False refuses.
    std::function<bool(const TQsSSLSessionInfo& session, const TTLSHelloExtensions& client, TTLSHelloExtensions& answer)>
        OnCheckNegotiation;
    int SessionTicketCount = 0;
    std::uint32_t NewSessionTicketLifetime = 600;  // seconds
    // Tickets that other servers shall know as well: with common keys, or in a form of their own.
    std::function<TTicketKey()> OnGetTicketKeys;
    std::function<std::optional<TTicketKey>(std::span<const std::byte> name)> OnFindTicketKey;
    std::function<Bytes(const TSessionTicket& ticket)> OnEncodeSessionTicket;
    std::function<std::optional<TSessionTicket>(std::span<const std::byte> ticket)> OnDecodeSessionTicket;
};

// Raises an alert with the worst that is wrong with the certificates of the peer, its own first. A client may have none.
void CheckPeerCertificates(std::span<const TQsCertificate::Ptr> certificates, const TQsSecurityOptions& options);
