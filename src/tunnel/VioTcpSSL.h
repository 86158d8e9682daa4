#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "net/Tcp.h"

// TLS over TCP by the system's OpenSSL library instead of our own. The server is asked for by its name. Its certificate is
// checked against the CA certificates, the name in it is not.
class TVkVioTcpSSL : public TVkVioTcp {
public:
    struct Settings {
        std::string KeyFile, CertFile;  // PEM; without a key file the certificate file has the key too
        std::string CAFile, CAPath;     // neither of them: those of the system
        std::string CipherList;
    };

    // Raises Exception when the library cannot be loaded.
    TVkVioTcpSSL(std::string host, int port, Settings settings, TIPVersion version, TProxyOptions proxy = {});
    ~TVkVioTcpSSL() override;

    void SetIsSecure(bool secure) override;  // only true: the whole handshake, over the open connection
    bool GetIsSecure() const override { return CurrentSession() != nullptr; }
    Bytes EndpointBinding() const override;
    Bytes GetPeerCertificate() const;  // as ASN.1

    std::size_t ReadNoWait(std::span<std::byte> to) override;
    std::size_t WriteNoWait(std::span<const std::byte> from) override;
    bool WaitForData(int milliseconds) override;

private:
    class Session;

    void InternalClose() override;
    std::shared_ptr<Session> CurrentSession() const;
    void Handshake(Session& session);
    bool Receive(Session& session);
    bool Send(Session& session);
    bool SendRecords(Session& session);

    const Settings settings_;
    mutable std::mutex sessionLock_;
    std::shared_ptr<Session> session_;  // shared with a reader that another thread closes under it
    std::mutex sendLock_;               // records leave in the order in which they were made
    std::mutex receiveLock_;            // and arrive in order; held while waiting for them
};
