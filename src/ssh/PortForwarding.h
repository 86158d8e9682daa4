#pragma once

#include <list>

#include "net/TcpServer.h"
#include "runtime/HandlerCalls.h"
#include "ssh/Ssh2Connection.h"

class TQsSSHClient;

// Carries bytes between a socket and a channel until both directions have ended, or stop is asked. Raises what has ended it too
// early.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop);

// The connections of one forwarded port, each on threads of its own.
class TListRWFlows {
public:
    explicit TListRWFlows(std::size_t most = SIZE_MAX) : most_(most) {}
    ~TListRWFlows() { Clear(); }

    // Where there are too many already, it waits a moment for one to end. If none does, the new one is dropped.
    void Start(std::function<void(std::stop_token stop)> carry);
    void StopWaiting() { waits_ = false; }  // drops such a new one at once
    void Clear();                           // ends them all and waits for it; not in a forked child

private:
    const std::size_t most_;
    std::atomic<bool> waits_ = true;
    std::mutex lock_;                              // never held while waiting for a thread
    LeftToParent<std::list<WorkerThread>> flows_;  // one may just begin or end while the process forks
};

// What leads from one port to another.
struct TQsSSHForwarding {
    enum class Direction {
        Local,    // listens here, and the server connects to DestHost
        Dynamic,  // the same, but each client names its target as to a SOCKS proxy
        Remote    // the server listens, and DestHost is reached from here
    };

    Direction Kind = Direction::Local;
    int SourcePort = 0;  // 0: any free one
    std::string DestHost;
    int DestPort = 0;
    bool GatewayPorts = false;  // listen for other machines, too
    TIPVersion IPVersion = TIPVersion::ivIPv4;

    // On other threads. They must not destroy the forwarding. `peer` is who connects to this machine, as "127.0.0.1:50000".
    EventHandler<void(const std::string&peer)> OnSocketConnect, OnSocketDisconnect;
    EventHandler<void(const std::exception& error)> OnError;
    EventHandler<void()> OnDisconnect;  // once, when nobody listens any more: the object goes, or the connection has ended

    bool operator==(const TQsSSHForwarding&) const = default;
};

// A port that is forwarded as long as this object lives. The client connects when it is not connected. What has come to a port of
// the server goes on until it or the client's connection ends.
class TQsSSHPortForwarding {
public:
    TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings);  // raises when nobody can listen
    ~TQsSSHPortForwarding();

    int GetPort() const { return port_; }  // the one that is listened on
    bool GetConnected() const;             // somebody still listens

    const TQsSSHForwarding& Options() const { return settings_; }
    void SetOptions(TQsSSHForwarding settings);  // only the events may change: else seClientOpened

private:
    void Listen();
    void ListenRemotely();
    void Accept(std::shared_ptr<TVkVioTcp> socket);
    void Carry(TVkVioTcp& socket, std::stop_token stop);
    void TellEnd();
    std::function<void(const std::exception&)> ErrorTeller() const;

    TQsSSHForwarding settings_;
    const int timeout_;  // milliseconds
    const std::shared_ptr<TSsh2Connection> connection_;
    int port_ = 0;
    std::atomic<bool> hasToldEnd_ = false;
    const HandlerCalls calls_;  // for connections that the server has sent, which may outlive this object
    static constexpr std::size_t maxFlows = 32;
    TListRWFlows flows_{maxFlows};
    std::vector<std::unique_ptr<TQsTCPServerThread>> servers_;        // one for each version of IP
    std::vector<std::string> remoteAddresses_;                        // where the server listens
    std::optional<std::stop_callback<std::function<void()>>> ended_;  // of the connection
};
