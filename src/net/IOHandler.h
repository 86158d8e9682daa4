#pragma once

#include <memory>

#include "net/Transport.h"
#include "net/Vio.h"

// One open connection of a handler, with everything below it. The destructor disconnects.
// Failures are exceptions, a time-out among them: SocketException with the code EAGAIN.
class TVkIOHandle {
public:
    virtual ~TVkIOHandle() = default;
    virtual void Shutdown() = 0;  // from any thread; wakes a blocked reader

    virtual std::size_t ReadNoWait(std::span<std::byte> to) = 0;  // waits for the first byte; 0 only at the end of the stream
    // Everything, or less when the connection is gone. Takes in what the peer sends meanwhile, as TVkVio::Write does.
    virtual std::size_t Write(std::span<const std::byte> from) = 0;
    virtual bool WaitForData(int milliseconds) = 0;  // below 0: without limit
    virtual int GetTimeout() const = 0;              // seconds, 0: none
    virtual void SetTimeout(int seconds) = 0;        // also for the transport below
    virtual void SetSendTimeout(int) {}              // the same for Write, which waits without limit otherwise

    virtual void SetIsSecure(bool) {}
    virtual bool GetIsSecure() const { return false; }
    virtual void Renegotiate();
    virtual Bytes EndpointBinding() const { return {}; }
    virtual std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const { return nullptr; }
    virtual std::shared_ptr<Socket> GetSocket() const { return nullptr; }
};

// The byte stream over a TVkIOHandle, so that a protocol runs over TLS or SSH exactly as over a plain socket.
class TVkVioHandler final : public TVkVio {
public:
    TVkVioHandler(TransportPlan plan, TVkIOHandler handler);
    ~TVkVioHandler() override;

    int GetReceiveTimeout() const override;
    void SetReceiveTimeout(int seconds) override;
    void SetSendTimeout(int seconds) override;  // of the open connection
    bool GetConnected() const override;
    void Connect() override;
    void Shutdown() override;

    std::size_t ReadNoWait(std::span<std::byte> to) override;
    std::size_t WriteNoWait(std::span<const std::byte> from) override;
    bool WaitForData(int milliseconds) override;

    // Raises also when bytes have been read ahead that nothing protected.
    void SetIsSecure(bool secure) override;
    bool GetIsSecure() const override { return Ask(&TVkIOHandle::GetIsSecure); }
    Bytes EndpointBinding() const override { return Ask(&TVkIOHandle::EndpointBinding); }
    std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const override { return Ask(&TVkIOHandle::GetSessionInfo); }
    std::shared_ptr<Socket> GetSocket() const override { return Ask(&TVkIOHandle::GetSocket); }
    void Renegotiate();

private:
    void InternalClose() override;
    std::shared_ptr<TVkIOHandle> Current() const;
    template <class Answer> Answer Ask(Answer (TVkIOHandle::*question)() const) const {
        const auto handle = Current();
        return handle ? (handle.get()->*question)() : Answer();
    }
    template <class Action> std::size_t Guarded(Action action);

    const TransportPlan plan_;
    const TVkIOHandler handler_;
    mutable std::mutex handleLock_;
    std::shared_ptr<TVkIOHandle> handle_;  // shared with a reader that another thread closes under it
    std::atomic<int> timeout_;             // of the next handle
    std::atomic<bool> wantsTls_ = false;   // the next handle, too
};
