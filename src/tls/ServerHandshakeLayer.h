#pragma once

#include "tls/HandshakeLayer.h"
#include "tls/HelloExtensions.h"
#include "tls/KeyExchange.h"

// The server's side of a handshake, from SSL 3.0 to TLS 1.3.
class TServerHandshakeLayer final : public THandshakeLayer {
public:
    TServerHandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records);

    void StartHandshake() override {}  // the client begins
    void Renegotiate() override;

private:
    // The client's hello as it came, and what follows from it.
    struct ClientHello {
        std::uint16_t LegacyVersion = 0;
        Bytes SessionId;
        std::vector<TQsSSLCipherAlgorithm> Suites;
        std::vector<TQsKExNamedGroupType> Groups;
        std::vector<TQsSSLSignatureScheme> Schemes;
    };

    void ProcessMessage(TQsHandshakeType type, TlsReader body) override;
    void AfterMessage(TQsHandshakeType type) override;
    bool IsChangeCipherSpecExpected() const override;
    bool IsExpected(TQsHandshakeType type) const;

    void ReadClientHello(TlsReader body);
    void ChooseVersion();
    void ChooseSuite();
    bool CanUse(const TCipherSuiteInfo& suite) const;
    bool Accepts(TQsKExNamedGroupType group) const;
    std::optional<TQsKExNamedGroupType> FindGroup(bool isCurve) const;
    void ChooseKeyShare();
    void TryResume();
    bool TakesBack(const TQsSSLSessionInfo& session);
    std::optional<std::uint16_t> FindPreSharedKey(std::span<const std::byte> hello);
    void ReadClientKeyExchange(TlsReader body);

    void SendServerHello(const TTLSHelloExtensions& extensions, bool asksForRetry);
    void AddSizeLimit(TTLSHelloExtensions& extensions) const;
    void SendFlight();
    void SendTls13Flight();
    void SendServerKeyExchange();
    void SendCertificateRequest();
    bool GivesTicket() const;  // before TLS 1.3
    void SendTickets();
    void Finish();

    ClientHello hello_;
    TTLSHelloExtensions answer_;  // of the caller, to the client's extensions
    std::optional<TKeyExchange> keyExchange_;
    TQsKExNamedGroupType group_{};
    Bytes clientShare_;
    SecretBytes preMasterSecret_;
    bool isRetryAsked_ = false;
    bool isHelloWanted_ = false;  // we have asked for a new handshake
    bool isIgnored_ = false;      // a hello that asks for one where that is not allowed
    std::uint8_t ticketNumber_ = 0;
};
