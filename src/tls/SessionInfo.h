#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "pki/Certificate.h"
#include "tls/CipherSuites.h"

// What a server hands out so that a later connection can go on with the same secret. Only the server can read it.
struct TQsNewSessionTicket {
    std::int64_t ReceivedAt = 0;  // Unix time
    std::uint32_t Lifetime = 0;   // seconds
    std::uint32_t AgeAdd = 0;
    Bytes Nonce;
    Bytes Ticket;
};

// What two ends have agreed on. Kept, it lets a client resume the session.
struct TQsSSLSessionInfo {
    TQsSSLProtocol Protocol = TQsSSLProtocol::spSsl3;
    const TCipherSuiteInfo* Suite = nullptr;
    Bytes SessionId;
    SecretBytes MasterSecret;  // TLS 1.3: the resumption master secret
    bool ExtendedMasterSecret = false;
    std::vector<TQsCertificate::Ptr> PeerCertificates;  // its own first
    // Whom the server takes this client for: nobody in particular when it is nullptr. Nothing: it has not asked.
    std::optional<TQsCertificate::Ptr> ShownCertificate;
    std::vector<TQsDistinguishedName> Authorities;  // whose certificates it asked for
    std::vector<TQsNewSessionTicket> Tickets;
};
