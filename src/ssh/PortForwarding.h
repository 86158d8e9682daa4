#pragma once

#include <list>

#include "net/TcpServer.h"
#include "ssh/Ssh2Connection.h"

class TQsSSHClient;

// Carries bytes between a socket and a channel until both directions have ended, or stop is asked.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop);

// The connections of one forwarded port, or of one client, each on threads of its own.
class TListRWFlows {
public:
    ~TListRWFlows() { Clear(); }

    // False when there are too many already.
    bool Start(std::function<void(std::stop_token stop)> carry);
    void Clear();  // ends them all and waits for it

private:
    static constexpr std::size_t maxFlows = 32;

    std::mutex lock_;  // never held while waiting for a thread
    std::list<WorkerThread> flows_;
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

    // On threads of the forwarding.
    std::function<void(const std::string&peer)> OnSocketConnect, OnSocketDisconnect;
    std::function<void(const std::exception& error)> OnError;
};

// A port that is forwarded as long as this object lives. The client connects when it is not connected.
class TQsSSHPortForwarding {
public:
    TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings);  // raises when nobody can listen
    ~TQsSSHPortForwarding();

    int GetPort() const { return port_; }  // the one that is listened on

private:
    void Accept(std::shared_ptr<TVkVioTcp> socket);
    void Carry(TVkVioTcp& socket, std::stop_token stop);

    const TQsSSHForwarding settings_;
    const int timeout_;  // milliseconds
    const std::shared_ptr<TSsh2Connection> connection_;
    int port_ = 0;
    TListRWFlows flows_;
    std::unique_ptr<TQsTCPServerThread> server_;
    std::optional<std::stop_callback<std::function<void()>>> ended_;  // of the connection
};
