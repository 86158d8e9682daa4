#pragma once

#include <atomic>

#include "runtime/FunctionRef.h"
#include "tls/HelloExtensions.h"
#include "tls/KeySchedule.h"
#include "tls/MessageData.h"
#include "tls/RecordLayer.h"
#include "tls/SecurityOptions.h"
#include "tls/SessionInfo.h"
#include "tls/Tls13KeySchedule.h"
#include "tls/Transcript.h"

// What client and server have in common: messages cut out of records and the other way round, alerts, keys, certificates.
//
// Every failure is an exception. The owner then has the peer told by SendAlert, and uses the connection no more.
class THandshakeLayer {
public:
    THandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records);
    virtual ~THandshakeLayer() = default;

    virtual void StartHandshake() = 0;
    virtual void Renegotiate() = 0;  // in TLS 1.3 new keys, before it a new handshake
    // Everything but application data.
    void ProcessRecord(const TRecordContent& content);

    bool IsHandshaking() const { return handshaking_; }
    bool IsHelloSent() const { return hello_ == Hello::Sent; }  // a client's, which waits for the answer
    // Data may go out as if there had been no hello. The answer may still come.
    void WaitForHelloNoMore() {
        auto sent = Hello::Sent;
        hello_.compare_exchange_strong(sent, Hello::Ignored);
    }
    bool IsClosedByPeer() const { return closedByPeer_; }
    const TQsSSLSessionInfo& GetSessionInfo() const { return session_; }
    std::span<const TQsCertificate::Ptr> GetPeerCertificates() const { return peerCertificates_; }
    const TTLSHelloExtensions& GetPeerExtensions() const { return peerExtensions_; }

    void SendCloseNotify();
    void SendAlert(TQsAlertDescription description);

protected:
    // First the message is judged and read, then it joins the transcript, then comes what follows from it.
    virtual void ProcessMessage(TQsHandshakeType type, TlsReader body) = 0;
    virtual void AfterMessage(TQsHandshakeType type) = 0;
    virtual bool IsChangeCipherSpecExpected() const = 0;

    bool IsServer() const { return options_.ConnectionEnd == TQsSSLConnectionEnd::ceServer; }
    bool IsTls13() const { return session_.Protocol == TQsSSLProtocol::spTls13; }
    std::span<std::byte> ClientRandom() { return std::span(randoms_).first(32); }
    std::span<std::byte> ServerRandom() { return std::span(randoms_).last(32); }
    std::span<const std::byte> ServerRandom() const { return std::span(randoms_).last(32); }
    void DrawRandom(std::span<std::byte> random);

    // A message as a whole. WriteMessage only builds it, so that it can still be completed.
    void WriteMessage(TQsHandshakeType type, FunctionRef<void(ByteBuffer&)> writeBody);
    void SendMessage();
    void SendMessage(TQsHandshakeType type, FunctionRef<void(ByteBuffer&)> writeBody) {
        WriteMessage(type, writeBody);
        SendMessage();
    }
    void SendCertificate(const TQsOwnCertificate* certificate);
    void SendCertificateVerify(const TQsOwnCertificate& certificate, std::span<const TQsSSLSignatureScheme> accepted);
    void SendFinished();
    void SendChangeCipherSpec();
    void ReadCertificates(TlsReader body);
    void ReadCertificateVerify(TlsReader body);
    void ReadFinished(TlsReader body);

    // Before TLS 1.3.
    void ChooseExtendedMasterSecret();
    void SetMasterSecret(std::span<const std::byte> preMasterSecret);
    Bytes SignedKeyExchange(std::span<const std::byte> parameters) const;  // with the randoms in front
    // Ties a new handshake to the one before, whose verify data the peer repeats: nobody can put his own in front (RFC 5746).
    void CheckRenegotiationInfo(bool isRenegotiation, std::span<const std::byte> verifyData);

    // TLS 1.3.
    void ChooseHandshakeKeys(std::span<const std::byte> sharedSecret);
    void DeriveApplicationSecrets();  // which wait until the handshake is done with its own
    void InstallWriteKeys();
    void InstallReadKeys();
    void SendKeyUpdate(bool request);
    void ReadKeyUpdate(TlsReader body);

    // The groups of the options, or the usual ones with the preferred first.
    std::span<const TQsKExNamedGroupType> NamedGroups() const;
    // What the peer takes in one record, and what both ends put into one.
    void ApplyRecordSizeLimit(TlsReader body);
    void ApplyMaxFragmentLength(TlsReader body);
    void EndHandshake();  // forgets what only the handshake needed

    const TQsSecurityOptions& options_;
    TRecordLayer& records_;
    TQsSSLSessionInfo session_;
    Transcript transcript_;
    ByteBuffer message_;
    TQsHandshakeType lastMessage_ = TQsHandshakeType::htNothing;  // received
    enum class Hello : std::uint8_t { None, Sent, Ignored };      // what a client has sent and is not answered
    std::atomic<Hello> hello_ = Hello::None;
    std::atomic<bool> handshaking_ = true;
    bool finishedSent_ = false;
    bool abbreviated_ = false;
    bool isSecureRenegotiation_ = false;

    TTLSHelloExtensions peerExtensions_;  // of its last hello
    std::vector<TQsCertificate::Ptr> peerCertificates_;
    Bytes requestContext_;                       // of the certificate request that is being answered
    Bytes clientVerifyData_, serverVerifyData_;  // of the last handshake: a new one refers to them

    std::optional<Tls13KeySchedule> schedule_;
    SecretBytes ownTrafficSecret_, peerTrafficSecret_;
    SecretBytes ownApplicationSecret_, peerApplicationSecret_;

private:
    void ProcessHandshake(std::span<const std::byte> data);
    void ProcessOneMessage(std::span<const std::byte> message);
    void ProcessChangeCipherSpec(std::span<const std::byte> data);
    void ProcessAlert(std::span<const std::byte> data);
    const TKeyBlock& PendingKeys();
    Bytes FinishedData(bool ofServer) const;
    Bytes CertificateVerifyContent(bool ofServer) const;

    std::array<std::byte, 64> randoms_{};
    std::optional<TKeyBlock> pendingKeys_;
    ByteBuffer partialMessage_;
    std::size_t unreadInRecord_ = 0;  // behind the message that is being processed
    bool closeNotifySent_ = false;
    std::atomic<bool> closedByPeer_ = false;
};
