#pragma once

#include "pki/Storage.h"
#include "runtime/HandlerCalls.h"
#include "ssh/PortForwarding.h"

// Everything that a client is told before it connects: how to reach the server, and in Parameters how to speak with it.
struct TQsSSHClientOptions {
    std::string HostName;  // empty: this machine
    int Port = 22;
    int Timeout = 30;  // seconds, for connecting and for each wait; 0: none
    TIPVersion IPVersion = TIPVersion::ivIPv4;
    std::string BindAddress;  // where the connection starts from
    bool TCPKeepAlive = true;
    int SocketReceiveBufferSize = 0;  // 0: as the system likes
    int SocketSendBufferSize = 0;
    TProxyOptions ProxyOptions;
    EventHandler<std::unique_ptr<TVkVio>()> CreateVio;  // another way to the server than TCP, connected

    TSshConnectionParameters Parameters;
    // Where keys are looked up that Parameters does not hold: the user's by PrivateKeyName or else by the name of the user, the
    // server's by HostKeyName or else by the name of the host.
    std::shared_ptr<const TQsStorage> KeyStorage;
    std::string PrivateKeyName;
    std::string HostKeyName;

    // On the thread that connects or disconnects; they may use the client. When the connection has ended, for whatever reason,
    // Parameters.OnDisconnected tells.
    EventHandler<void()> BeforeConnect, AfterConnect, BeforeDisconnect;

    bool operator==(const TQsSSHClientOptions&) const = default;
};

// "1G", "1.5M", "100K", or a number that counts in K as well; an empty text is 0. Others raise EConvertError.
std::uint64_t ParseRekeyLimit(std::string_view text);

// An SSH session that channels, shells and forwarded ports share. They connect it as needed, and must be gone before it. Any
// thread and any handler may use it, but no handler may destroy it.
class TQsSSHClient {
public:
    explicit TQsSSHClient(TQsSSHClientOptions options) { SetOptions(std::move(options)); }
    ~TQsSSHClient();
    TQsSSHClient(const TQsSSHClient&) = delete;
    TQsSSHClient& operator=(const TQsSSHClient&) = delete;

    TQsSSHClientOptions Options() const;
    // Blanks around the names of host and user and around the password are no part of them. While connected only the events and
    // the sizes of the socket's buffers may change, and count at once: else seClientOpened. Another KeyStorage disconnects first.
    void SetOptions(TQsSSHClientOptions options);
    int GetTimeout() const;  // milliseconds

    void Connect() { Connection(); }
    void Disconnect();  // also ends a Connect that another thread is in
    bool GetConnected() const { return OpenConnection() != nullptr; }
    std::shared_ptr<TSsh2Connection> Connection();  // connects when it is not connected

    // Through the passwd program of the server's shell. False when passwd has refused.
    bool ChangePassword(const std::string& newPassword);

private:
    // Goes when no lock is held: it waits for handlers, which may use this object.
    struct Session {
        ~Session();

        std::shared_ptr<TSsh2Connection> Connection;
        std::unique_ptr<TListRWFlows> Forwarded = std::make_unique<TListRWFlows>();  // connections that the server has sent
    };

    std::shared_ptr<TSsh2Connection> OpenConnection() const;
    void StopConnecting();
    std::unique_ptr<Session> TakeSession();
    void ApplyBufferSizes(const Socket& socket) const;
    std::unique_ptr<TVkVio> OpenVio(std::stop_token stop) const;
    std::unique_ptr<Session> Login(std::stop_token stop);
    TSshConnectionParameters MakeParameters() const;
    void AcceptForwardedConnection(Session& session, const TChannelRequest& request) const;

    std::recursive_mutex connectLock_;  // held while connecting, and by handlers of the options
    // The next members; never held while waiting. One for all clients, so that a forked child finds it free.
    std::mutex& lock_ = ProcessMutex<TQsSSHClient>();
    TQsSSHClientOptions options_;  // changed with both locks, so one is enough to read them
    std::unique_ptr<Session> session_;
    HandlerCalls calls_;      // also by sessions that a handler has replaced
    std::stop_source abort_;  // of the Connect under way
    bool isGoing_ = false;    // being destroyed
};
