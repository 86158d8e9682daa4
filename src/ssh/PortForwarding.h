#pragma once

#include <list>

#include "net/TcpServer.h"
#include "ssh/Ssh2Connection.h"

class TQsSSHClient;

// Carries bytes between a socket and a channel until both directions have ended, or stop is asked. `isLeaving` becomes true with
// the end of the first one. Raises what has ended it too early.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop, std::atomic<bool>& isLeaving);

// The connections of one forwarded port, each on threads of its own.
class TListRWFlows {
public:
    ~TListRWFlows() { Clear(); }

    // False when there are too many already. Those that are leaving do not count: their other end may take its time.
    using Carry = std::function<void(std::stop_token stop, std::atomic<bool>& isLeaving)>;
    bool Start(Carry carry);
    void Clear();  // ends them all and waits for it

private:
    static constexpr int maxFlows = 32;

    struct Flow {
        explicit Flow(Carry carry)
            : Thread([carry = std::move(carry), isLeaving = IsLeaving](std::stop_token stop) { carry(stop, *isLeaving); }) {}

        // The thread may run a handler that ends all flows, its own as well. Then it outlives this object.
        const std::shared_ptr<std::atomic<bool>> IsLeaving = std::make_shared<std::atomic<bool>>(false);
        WorkerThread Thread;
    };

    std::mutex lock_;  // never held while waiting for a thread
    std::list<Flow> flows_;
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

    // On other threads. They must not destroy the forwarding.
    std::function<void(const std::string&peer)> OnSocketConnect, OnSocketDisconnect;  // of those who connect to this machine
    std::function<void(const std::exception& error)> OnError;
    std::function<void()> OnDisconnect;  // once, when nobody listens any more: the object goes, or the connection has ended
};

// A port that is forwarded as long as this object lives. The client connects when it is not connected. What has come to a port of
// the server goes on until it or the client's connection ends.
class TQsSSHPortForwarding {
public:
    TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings);  // raises when nobody can listen
    ~TQsSSHPortForwarding();

    int GetPort() const { return port_; }  // the one that is listened on
    bool GetConnected() const;             // somebody still listens

private:
    void Accept(std::shared_ptr<TVkVioTcp> socket);
    void Carry(TVkVioTcp& socket, std::stop_token stop, std::atomic<bool>& isLeaving);
    void TellEnd();
    std::function<void(const std::exception&)> ErrorTeller() const;

    const TQsSSHForwarding settings_;
    const int timeout_;  // milliseconds
    const std::shared_ptr<TSsh2Connection> connection_;
    int port_ = 0;
    std::atomic<bool> hasToldEnd_ = false;
    // Connections that the server has sent may outlive this object.
    struct Life {
        std::atomic<bool> IsOver = false;
        TQsSemaphore Telling;  // taken while OnError runs for them
    };
    const std::shared_ptr<Life> life_ = std::make_shared<Life>();
    TListRWFlows flows_;
    std::unique_ptr<TQsTCPServerThread> server_;
    std::optional<std::stop_callback<std::function<void()>>> ended_;  // of the connection
};
