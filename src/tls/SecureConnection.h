#pragma once

#include <stop_token>

#include "net/Vio.h"
#include "tls/SecureController.h"

// TLS over an open byte stream. Failures are exceptions: EQsError for what is wrong with the peer, SocketException for the
// stream, with the code ReadingTimedOut for a read or handshake that took too long. After a time-out reading goes on where it
// ended, and after a failure of sending with what the peer had sent before; after any other one the connection is of no use, and
// says again why.
//
// Either end may want a new handshake at any time. Data waits until it is over, whichever thread sends them.
class TSecureConnection {
public:
    static constexpr int ReadingTimedOut = 503;

    // The stream stays with its owner and must live longer. Its receive time-out is that of every read and handshake here.
    TSecureConnection(TVkVio& stream, std::shared_ptr<const TQsSecurityOptions> options,
                      std::shared_ptr<const TQsSSLSessionInfo> resumed = nullptr);

    void Handshake(std::stop_token stop = {});  // which ends the stream: OperationCanceledException
    void Renegotiate();
    const TQsSSLSessionInfo& GetSessionInfo() const { return controller_.GetSessionInfo(); }
    std::span<const TQsCertificate::Ptr> GetPeerCertificates() const { return controller_.GetPeerCertificates(); }
    const TTLSHelloExtensions& GetPeerExtensions() const { return controller_.GetPeerExtensions(); }

    std::size_t Receive(std::span<std::byte> to);  // at least one byte; 0 when the peer has ended the connection
    bool HasDataAfterEnd() const { return controller_.IsClosedByPeer() && controller_.HasInputLeft(); }
    void Send(std::span<const std::byte> data);
    // Whether Receive would return at once; below 0 without limit. An end or a failure counts as data.
    bool WaitForData(int milliseconds);
    void Shutdown();  // from any thread: tells the peer that this is the end

private:
    using Clock = std::chrono::steady_clock;
    class ReadTurn;

    bool FinishHandshake();
    bool ReadStream(const Deadline& deadline);
    [[noreturn]] void RaiseTimeout() const;
    bool Advance();
    void Flush();
    void SendToStream(std::span<const std::byte> data);
    void RaiseFailure();
    template <class Action> auto Remember(Action action);

    TVkVio& stream_;
    TSecureController controller_;
    ByteQueue early_;                         // what was read while a new handshake ran
    std::atomic<Clock::time_point> heard_{};  // when the last of it came
    std::mutex turnLock_;
    std::condition_variable turnChanged_;
    bool isReading_ = false;  // some thread; it alone uses the stream's input and what was read early
    std::atomic<bool> hasFailed_ = false;
    std::mutex failureLock_;
    std::exception_ptr failure_, sendFailure_;
};
