#pragma once

#include "tls/HandshakeLayer.h"
#include "tls/HelloExtensions.h"
#include "tls/KeyExchange.h"

// The client's side of a handshake, from SSL 3.0 to TLS 1.3.
class TClientHandshakeLayer final : public THandshakeLayer {
public:
    // `resumed` is the session of an earlier connection to the same server, which the client asks to go on with.
    TClientHandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records,
                          std::shared_ptr<const TQsSSLSessionInfo> resumed = nullptr);

    void StartHandshake() override;
    void Renegotiate() override;

private:
    void ProcessMessage(TQsHandshakeType type, TlsReader body) override;
    void AfterMessage(TQsHandshakeType type) override;
    bool IsChangeCipherSpecExpected() const override;
    bool IsExpected(TQsHandshakeType type) const;

    // The hello.
    void CheckResumed();
    bool IsStillSameClient() const;
    const TQsOwnCertificate* FindOwnCertificate(std::span<const TQsDistinguishedName> authorities) const;
    bool Offers(TQsSSLProtocol version) const;
    std::vector<TQsSSLCipherAlgorithm> OfferedSuites() const;
    std::vector<TQsKExNamedGroupType> OfferedGroups() const;
    void PrepareExtensions();
    void OfferTicket();
    void CompleteBinder();

    // The server's answer.
    void ReadServerHello(TlsReader body);
    void AcceptVersion(TQsSSLProtocol version, TQsSSLCipherAlgorithm suite);
    void CheckDowngrade() const;
    void CheckOffered(const TTLSHelloExtensions& received, bool wantsRetry = false) const;
    void ApplySizeLimits(const TTLSHelloExtensions& received);
    void Retry();
    void ReadKeyShare();
    void ReadServerKeyExchange(TlsReader body);
    void CheckSchemeOffered(TlsReader signature) const;
    void ReadCertificateRequest(TlsReader body);
    void ChooseCertificate(std::span<const TQsDistinguishedName> authorities);
    void ReadNewSessionTicket(TlsReader body);
    void SendClientFlight();
    void SendClientKeyExchange();
    void SendOwnCertificate();
    void SendTls13Answer();
    void FinishTls13();
    void AnswerPostHandshakeRequest();

    std::shared_ptr<const TQsSSLSessionInfo> resumed_;
    TTLSHelloExtensions sent_;
    Bytes sentSessionId_;
    std::uint16_t sentVersion_ = 0;
    std::vector<TQsKExNamedGroupType> keyShareGroups_;
    std::vector<TKeyExchange> keyShares_;      // of TLS 1.3, one for each group
    std::optional<TKeyExchange> keyExchange_;  // of the versions before
    Bytes serverPublicValue_;
    bool isRetried_ = false;       // the server wanted another hello
    bool isVersionFixed_ = false;  // renegotiations keep what the first handshake has settled
    bool certificateRequested_ = false;
    const TQsOwnCertificate* ownCertificate_ = nullptr;   // to be shown
    std::optional<TQsOwnCertificate> chosenCertificate_;  // by the caller, for this request
    std::vector<TQsSSLSignatureScheme> acceptedSchemes_;  // of our certificate
    Transcript wholeHandshake_;                           // what later answers to a certificate request begin with
};
