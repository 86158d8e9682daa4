#pragma once

#include <memory>

#include "pki/Storage.h"
#include "tls/SecurityOptions.h"

// How the connections of a C++ program speak TLS, be it a stream, an HTTP request or a WebSocket:
//
//     const auto tls = std::make_shared<TQsSSLClientOptions>();
//     tls->Protocols = {TQsSSLProtocol::spTls12, TQsSSLProtocol::spTls13};
//     TVkHttpWebRequest request({.RequestUri = "https://example.org", .Handlers = AllTransports(tls)});
//
// The TSSLOptions of a connection still count: files, switches that forgive, the server's name. Requests share connections only
// when they have the same object of options, which must not change any more.
struct TQsSSLClientOptions {
    TQsSSLProtocols Protocols = {TQsSSLProtocol::spTls11, TQsSSLProtocol::spTls12};
    std::vector<TQsSSLCipherAlgorithm> CipherSuites;  // the preferred first; empty: the usual ones
    TQsCompression Compression = TQsCompression::csNone;
    std::vector<TQsKExNamedGroupType> NamedGroups;  // empty: the usual ones
    std::vector<TQsKExNamedGroupType> KeyShareGroups;
    std::size_t MinDHEKeyLength = 1024;  // bits
    TTLSHelloExtensions ClientHelloExtensions;
    bool UseExtendedMasterSecret = true;
    bool UseSecureRenegotiation = true;
    bool UseSignatureAlgorithmsExtension = true;
    bool UseClientInitiatedRenegotiation = false;
    bool DisableInsertEmptyFragment = false;
    bool DisableCloseSocketOnShutdownAlert = false;  // the socket is open until its owner closes it

    // Keys, certificates and revocation lists, for the members below.
    std::shared_ptr<const TQsStorage> Storage;
    std::string ClientCertificateName;      // empty: one that suits the server, if there is any
    std::string CACertificateName;          // the only authority that counts; empty: those of this machine
    bool TrustStorageCertificates = false;  // as well

    // Chooses instead, when the server asks for a certificate.
    decltype(TQsSecurityOptions::OnCertificateRequest) OnCertificateRequest;

    bool DisableCRLValidation = false;  // revoked certificates are taken, too
    bool AllowLoadCRLByHttp = true;
    decltype(ChainOptions::ObtainCRL) OnObtainCRL;  // asked first; nullptr from it: try the other ways
    decltype(TQsCertificateRules::OnCertificateValidation) OnServerCertificateValidation;
};
