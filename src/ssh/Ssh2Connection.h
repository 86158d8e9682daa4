#pragma once

#include <deque>
#include <map>

#include "runtime/AsyncEvents.h"
#include "ssh/KeyExchanger.h"
#include "ssh/Ssh2Channel.h"

// The client end of an SSH-2 connection (RFC 4253, 4254): one session with a server, and any number of channels through it.
//
// A thread of the connection takes in what the server sends, and calls the handlers of the parameters. They may wait for the
// server, too, and disconnect; only a connection that a shared_ptr owns may be destroyed by them.
class TSsh2Connection : public std::enable_shared_from_this<TSsh2Connection> {
public:
    explicit TSsh2Connection(TSshConnectionParameters parameters);
    ~TSsh2Connection();
    TSsh2Connection(const TSsh2Connection&) = delete;
    TSsh2Connection& operator=(const TSsh2Connection&) = delete;

    // Over a connected stream; once. The deadline is for everything together; closing the stream ends it, too.
    void Connect(std::unique_ptr<TVkVio> vio, const Deadline& deadline);
    // Tells the server. Afterwards no handler is called any more, but one that asks for this itself goes on. Not for two threads
    // at once.
    void Disconnect(const std::string& message = {});
    void Shutdown() { transport_->Close(); }                        // ends the stream: whoever waits for the server wakes up
    bool IsInherited() const { return transport_->IsInherited(); }  // by a forked child, which does the next and nothing else
    void CloseInherited() { transport_->CloseInherited(); }
    bool IsClosed() const;
    std::stop_token Ended() const { return end_.get_token(); }  // asks whoever needs the open connection to stop
    TQsSSHConnectionInfo Info() const;
    std::shared_ptr<Socket> GetSocket() const { return transport_->GetSocket(); }  // below everything; nullptr in a tunnel

    // The returned channels are still being opened: see WaitForOpen.
    std::shared_ptr<TSsh2Channel> OpenDirectTcpipChannel(const std::string& host, int port, const std::string& originatorHost,
                                                         int originatorPort);
    std::shared_ptr<TSsh2Channel> OpenSession();

    // The server listens on a port, and offers what connects to it through OnAcceptForwardedConnection. Returns the port, which
    // the server chooses when it is 0; nothing when it refuses or does not answer in time. `onError` travels with the offers.
    std::optional<int> RequestRemoteForwarding(const std::string& address, int port, const std::string& localHost, int localPort,
                                               int milliseconds, std::function<void(const std::exception&)> onError = {});
    void CancelRemoteForwarding(const std::string& address, int port);
    // The answers to such an offer.
    std::shared_ptr<TSsh2Channel> AcceptForwardedChannel(const TChannelRequest& request);
    void RefuseForwardedChannel(const TChannelRequest& request, std::uint32_t reason);

private:
    struct Forwarding {
        std::string Address;  // where the server listens, as Port
        int Port;
        std::string LocalHost;
        int LocalPort;
        std::function<void(const std::exception&)> OnError;
    };
    // A request that the server will answer. Answers come in the order of the requests, and name none.
    struct GlobalRequest {
        std::optional<Forwarding> Wanted;
        bool IsAnswered = false;  // guarded by the lock of those who wait
        bool Succeeded = false;
        bool IsAbandoned = false;  // nobody waits for the answer any more
    };

    void End();
    void RunKeyExchange();
    void CheckServerAlive();
    void PlanNewKeys();
    void RenewKeys();

    // On the thread that receives.
    bool ReceiveMessages(const Deadline& deadline);  // false: it was the end
    void DispatchReceived();
    void ProcessMessage(std::span<const std::byte> message);
    void ProcessKeyExchange(std::span<const std::byte> message);
    void ProcessChannelMessage(std::uint8_t number, TSSHDataReader reader);
    void ProcessChannelOpen(TSSHDataReader reader);
    void ProcessGlobalRequest(TSSHDataReader reader);
    void ProcessGlobalReply(bool succeeded, TSSHDataReader reader);
    void CloseAll(const std::string& reason);

    template <class... Accepted> std::shared_ptr<TSsh2Channel> AddChannel(const Accepted&... accepted);
    std::shared_ptr<TSsh2Channel> OpenChannel(std::string_view name, std::span<const std::byte> fields = {});
    void SendGlobalRequest(std::shared_ptr<GlobalRequest> request, std::string_view name, std::span<const std::byte> fields = {});
    void EndWait(GlobalRequest& request);

    TSshConnectionParameters parameters_;
    std::shared_ptr<SshTransport> transport_;  // shared with the channels
    Bytes sessionId_;
    std::atomic<bool> closed_ = true;
    std::atomic<bool> isLeaving_ = false;  // we have said goodbye, so that the end of the stream is no failure
    std::stop_source end_;

    std::mutex exchangeLock_;  // the next member, and what it does
    std::unique_ptr<TKeyExchanger> exchanger_;

    mutable std::mutex infoLock_;  // the next member, which only the thread that receives changes
    TQsSSHConnectionInfo info_;

    std::mutex channelLock_;  // the members below
    std::uint32_t lastChannelId_ = 0;
    std::map<std::uint32_t, std::weak_ptr<TSsh2Channel>> channels_;
    std::vector<Forwarding> forwardings_;

    std::mutex requestLock_;  // the members below; held while sending a request, for their order
    std::deque<std::shared_ptr<GlobalRequest>> globalRequests_;
    int keepAliveMisses_ = 0;

    std::unique_ptr<TQsIntervalProcessor> keepAlive_;
};
