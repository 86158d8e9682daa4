#pragma once

#include <deque>

#include "ssh/ReceiveBuffer.h"
#include "ssh/SshTransport.h"
#include "ssh/SshTypes.h"

class TSSHDataReader;
class TSSHDataStream;

// One channel of an SSH connection (RFC 4254): a byte stream in both directions with windows. One thread reads and one writes.
class TSsh2Channel {
public:
    // Opened by whoever creates it; a channel that the server opens is given what it has said.
    TSsh2Channel(std::shared_ptr<SshTransport> transport, std::uint32_t localId, std::uint32_t windowSize);
    TSsh2Channel(std::shared_ptr<SshTransport> transport, const TChannelRequest& accepted, std::uint32_t localId,
                 std::uint32_t windowSize);
    ~TSsh2Channel();  // closes
    TSsh2Channel(const TSsh2Channel&) = delete;
    TSsh2Channel& operator=(const TSsh2Channel&) = delete;

    // Raises seOpenChannelError with the server's reason, or seConnectionTimeout.
    void WaitForOpen(const Deadline& deadline);

    std::uint32_t GetLocalId() const { return localId_; }
    int GetTimeout() const { return timeout_; }
    void SetTimeout(int milliseconds) { timeout_ = milliseconds; }  // of each wait for the server; below 0: none

    // True when so many bytes can be read, or no more will come.
    bool WaitForData(std::size_t count, int milliseconds);
    std::size_t GetDataLength() const;
    // What has arrived, without waiting. Raises SocketException when everything has been read and the connection was lost, or the
    // server has refused what was asked of it.
    std::size_t ReadData(std::span<std::byte> to);

    // Waits until the server takes it. Less than everything: the channel is closed, or time is over; the rest has not been sent.
    // When time is over before anything was taken: seTimeoutSession.
    std::size_t SendData(std::span<const std::byte> data);
    // Says that another thread always reads, as for a forwarded connection. Then the server may send what that makes room for,
    // and no more: else a thread that waits to write takes in whatever it takes the server to go on.
    void ReadsAside() { readsAside_ = true; }
    void SendEOF();
    void CloseChannel();
    bool IsInherited() const { return transport_->IsInherited(); }  // by a forked child, which leaves it alone
    bool GetClosed() const;
    // Called once, by whatever closes the channel: perhaps the thread that receives, or this call when it is closed already.
    void SetOnClose(std::function<void()> handler);
    void WaitForCloseHandler() { tellingClosed_.WaitForFree(); }  // until it has been called, unless it asks for this itself
    // Called by the thread that receives when data have arrived, or the end, and by this call when they have already. What comes
    // while the handler runs is told afterwards.
    void SetOnDataReceived(std::function<void()> handler);
    void TellData() noexcept;  // once more, of what was not read, or of the end
    // Until that handler does not run any more, unless it asks for this itself.
    void WaitForDataHandler() { tellingData_.WaitForFree(); }

    // Requests of a session. The channel ends when the server refuses a shell, command or subsystem.
    void SendEnv(std::string_view name, std::string_view value);
    void SendBreak(std::uint32_t milliseconds);
    void SendKeepAlive();
    void SendPtyRequest(const TQsTerminalInfo& terminal);
    void SendWindowChange(const TQsTerminalInfo& terminal);
    void SendShellRequest();
    void SendExecRequest(std::string_view command);
    void SendSubsystemRequest(std::string_view name);
    void SendExitStatus(std::uint32_t status);  // how our end of the session has done
    // Of the shell or command: 0 while it runs, 255 when a signal has ended it, or the channel before it. Behind the end of the
    // data it waits for what the server says next.
    std::uint32_t GetExitStatus();

    // Of the shell or command, or else until the channel is closed. False: the connection was lost before everything was said.
    bool WaitForExit();

    // For the connection, on the receiving thread.
    void HandleMessage(std::uint8_t messageNumber, TSSHDataReader reader);
    void ConnectionLost(const std::string& reason);  // empty: it was closed in order

private:
    // Sends something of this channel, unless it would come behind our CLOSE: for that, servers end the whole connection.
    template <class Send> void SendUnlessClosed(Send send);
    void SendUnlessClosed(const TSSHDataStream& message);
    template <class Predicate> bool WaitForServer(std::unique_lock<std::mutex>& lock, const Deadline& deadline, Predicate isDone);
    std::uint32_t TakeGrant();
    void SendGrant(std::uint32_t size);
    enum class Reply { None, Any, Success };  // what a request needs
    void SendRequest(std::string_view name, Reply reply, std::span<const std::byte> fields = {});
    void TakeReply(bool succeeded);
    void TakeOpenReply(std::uint8_t messageNumber, TSSHDataReader reader);
    void TakeData(std::span<const std::byte> data, bool isWanted);
    void TakeRequest(TSSHDataReader reader);
    void EndData();
    void TellClosed() noexcept;

    const std::shared_ptr<SshTransport> transport_;
    const std::uint32_t localId_;
    const std::uint32_t windowSize_;  // of what we take
    std::atomic<int> timeout_ = 30000;

    SshReceiver& receiver_;  // its lock guards the members below, and is never held while sending
    bool open_ = false;
    bool closed_ = false;  // we have sent CLOSE, or nothing can be sent any more
    bool ended_ = false;   // no more data will come
    bool lost_ = false;    // the connection has ended before the data, or before telling how the session has ended
    std::string failure_;  // why the channel was not opened, or the connection lost
    std::uint32_t remoteId_ = 0;
    std::int64_t remoteWindow_ = 0;
    std::uint64_t lastSent_ = 0;  // up to there the transport has data of this channel
    std::uint32_t remoteMaxPacket_ = 0;
    TReceiveBuffer received_;
    std::int64_t localWindow_;
    std::optional<std::uint32_t> exitStatus_;
    std::deque<Reply> asked_;  // by requests that the server has not answered yet
    std::function<void()> onClose_, onData_;
    bool isTellingData_ = false;
    bool hasMoreToTell_ = false;

    TQsSemaphore tellingData_;    // taken while onData_ runs
    TQsSemaphore tellingClosed_;  // taken from when onClose_ is to be called until it has returned

    std::mutex sendLock_;  // the next member; held while sending
    bool hasSentClose_ = false;

    std::atomic<bool> readsAside_ = false;
    std::atomic<int> hungry_ = 0;  // threads that wait for the server, and would do so for ever if it had to wait for us
};
