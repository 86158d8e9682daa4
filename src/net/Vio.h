#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>

#include "net/ByteQueue.h"
#include "runtime/HandlerCalls.h"
#include "runtime/Sync.h"

class Socket;
struct TQsSSLSessionInfo;

// The byte stream under every network connection: plain TCP, TLS, a tunnel.
//
// One thread reads and one writes. Shutdown, Close and the last error may be used from any thread, and closing
// wakes a reader that waits. Time-outs are in seconds and cover the wait of one read or write as a whole.
class TVkVio {
public:
    TVkVio() = default;
    virtual ~TVkVio() = default;  // derived classes call Close in their own destructor, then WaitForOnClose
    TVkVio(const TVkVio&) = delete;
    TVkVio& operator=(const TVkVio&) = delete;

    // 0 means without limit. GetTimeout is the receive time-out, SetTimeout sets that and the one for connecting.
    virtual int GetTimeout() const { return GetReceiveTimeout(); }
    virtual void SetTimeout(int seconds);
    virtual int GetConnectionTimeout() const { return 0; }
    virtual void SetConnectionTimeout(int) {}
    virtual int GetSendTimeout() const { return 0; }
    virtual void SetSendTimeout(int) {}
    virtual int GetReceiveTimeout() const { return 0; }
    virtual void SetReceiveTimeout(int) {}

    virtual bool GetConnected() const { return !closed_; }
    virtual void Connect() = 0;  // raises SocketException; the last error stays readable
    virtual void Shutdown() {}   // ends the stream in both directions; a blocked reader returns
    void Close();                // any number of times; never raises; ends a Connect that another thread is in, too

    // What has arrived, straight from the transport: waits for the first byte, up to the receive time-out, and for no other.
    // 0 is the end of the stream when LastErrorCode() is 0, else a failure; IsTimeout() tells a time-out.
    // Raises SocketException when the stream is not open.
    // Do not mix with Read, which may hold bytes back in its buffer.
    virtual std::size_t ReadNoWait(std::span<std::byte> to) = 0;
    // One send: the number of bytes taken, or 0 with the last error set.
    virtual std::size_t WriteNoWait(std::span<const std::byte> from) = 0;

    // Fills `to` completely. Fewer bytes mean the end of the stream or a failure. Small reads are buffered.
    virtual std::size_t Read(std::span<std::byte> to);
    // Sends everything. Fewer bytes mean a failure. What the peer sends meanwhile is taken in and kept for the next read,
    // so a long write never blocks both sides; it also starts a new answer, which decides how a read waits.
    virtual std::size_t Write(std::span<const std::byte> from);
    // For a stream that another thread always reads: takes in nothing. Returns what the transport takes at once, perhaps nothing;
    // or waits until it takes something, and then 0 is a failure.
    virtual std::size_t WriteBesideReader(std::span<const std::byte> from, bool waits) { return waits ? WriteNoWait(from) : 0; }

    // Whether a read would return at once, waiting up to that many milliseconds for it; below 0 without limit.
    // The end of the stream counts as data.
    virtual bool WaitForData(int milliseconds) = 0;
    virtual bool HasData() { return WaitForData(0); }

    // Starts or ends TLS on the open connection, or says that Connect shall start it. A connection on which that fails is closed.
    // Streams that cannot raise an internal error.
    virtual void SetIsSecure(bool secure);
    virtual bool GetIsSecure() const { return false; }
    // Hash of the server's certificate, for binding a login to this TLS connection; empty when there is none.
    virtual Bytes EndpointBinding() const { return {}; }
    // What a later connection needs to resume this one's TLS session; nullptr when there is none. For the thread that reads.
    virtual std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const { return nullptr; }

    // The socket below everything, for its options and addresses; nullptr when there is none, as inside a tunnel. It stays open
    // while somebody holds it: else a blocked read could go on with another file that gets the same handle.
    virtual std::shared_ptr<Socket> GetSocket() const { return nullptr; }

    // The last failure. A read forgets it. A write that succeeds does not: the thread that reads may be about to ask for it.
    std::string LastError() const;
    int LastErrorCode() const { return lastErrorCode_; }  // an errno value, 0: none
    bool IsTimeout() const;
    [[noreturn]] void RaiseLastError(const char* otherwise) const;  // when there is none

    // Called once, by the call of Close that closes. Returns the handler that was set before.
    std::function<void(TVkVio&)> SetOnClose(std::function<void(TVkVio&)> handler);

protected:
    virtual void InternalClose() {}  // gives the resource back; Shutdown has run before

    void WaitForOnClose() { calls_.End(); }  // unless it is OnClose that destroys the stream

    // For Connect: the stream is open again and nothing is buffered. A stop is asked for when somebody closes it.
    std::stop_token Reopen();
    void ClearError();
    void SetError(std::string text, int code);
    [[noreturn]] void Fail(const std::string& text, int code);  // sets the last error and raises it
    bool Inherited() const { return forkMark_.Inherited(); }    // a forked child leaves the stream and its locks alone
    bool HasBuffered() const { return !buffered_.IsEmpty(); }

private:
    const ForkMark forkMark_;
    std::atomic<bool> closed_ = false;
    mutable std::mutex lock_;  // the members below, up to the read buffer
    std::string lastError_;
    std::atomic<int> lastErrorCode_ = 0;
    std::atomic<bool> hasError_ = false;  // also set for errors without a code
    std::function<void(TVkVio&)> onClose_;
    std::stop_source connecting_{std::nostopstate};
    const HandlerCalls calls_;

    ByteQueue buffered_;  // by a small Read
};
