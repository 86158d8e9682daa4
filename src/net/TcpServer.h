#pragma once

#include "net/Tcp.h"
#include "runtime/EventHandler.h"
#include "runtime/HandlerCalls.h"

class TQsTCPServerThread;

// On the thread of the server.
struct TQsTCPServerEvents {
    using Event = EventHandler<void(TQsTCPServerThread& server)>;
    Event OnBeforeBind;  // on the thread that makes the server, which may still change its Listener()
    Event OnStart;
    Event OnEnd;  // always the last one, also after a failure
    // Without it each connection is closed at once.
    EventHandler<void(TQsTCPServerThread& server, std::unique_ptr<TVkVioTcp> accepted)> OnAccept;
    EventHandler<void(TQsTCPServerThread& server, bool& stop)> OnCheckStop;  // before each connection
    // About a connection that could not be accepted, or a handler that has raised. The server goes on.
    EventHandler<void(TQsTCPServerThread& server, const std::exception& error)> OnError;
};

// Listens on a port and hands over who connects, from StartAccepting until this object goes. No event may destroy it.
class TQsTCPServerThread {
public:
    // An empty host is every address of this machine, port 0 any free one. The time-out, in seconds, is that of the listener's
    // socket. It ends by itself after so many connections; 0: never. Raises when nobody can listen there.
    TQsTCPServerThread(TQsTCPServerEvents events, const std::string& host, int port, TIPVersion version, int timeout = 0,
                       bool keepAlive = true, int backlog = SOMAXCONN, int maxConnections = 0);
    ~TQsTCPServerThread();

    void StartAccepting() { started_.Set(); }
    void Terminate();  // soon after, nobody is accepted any more

    TVkVioTcp& Listener() { return listener_; }
    int AcceptedCount() const { return acceptedCount_; }
    bool Finished() const { return thread_ && thread_->IsFinished(); }

private:
    void Execute(const std::stop_token& stop);
    bool CheckStop();
    void AcceptNext(const std::stop_token& stop);

    const TQsTCPServerEvents events_;
    const int maxConnections_;
    TVkVioTcp listener_;
    Event started_;
    std::atomic<int> acceptedCount_ = 0;
    std::optional<WorkerThread> thread_;
};

// A TCP transport with an event of its own for its end, beside the one that it may already have.
class TQsTCPConnection final {
public:
    TQsTCPConnection(std::string host, int port, TIPVersion version);
    // The transport lives on with whoever else keeps it.
    explicit TQsTCPConnection(std::shared_ptr<TVkVioTcp> vio);
    ~TQsTCPConnection();
    TQsTCPConnection(const TQsTCPConnection&) = delete;
    TQsTCPConnection& operator=(const TQsTCPConnection&) = delete;

    TVkVioTcp* operator->() const { return vio_.get(); }

    // On the thread that closes the transport. It may destroy this connection.
    EventHandler<void(TQsTCPConnection& connection)> OnClose;

private:
    const std::shared_ptr<TVkVioTcp> vio_;
    const HandlerCalls calls_;
};
