#pragma once

#include <mutex>

#include "net/Socket.h"
#include "net/Vio.h"

// The byte stream over one socket.
class TVkVioSocket : public TVkVio {
public:
    int GetConnectionTimeout() const override { return connectionTimeout_; }
    void SetConnectionTimeout(int seconds) override { connectionTimeout_ = seconds; }
    int GetSendTimeout() const override { return sendTimeout_; }
    void SetSendTimeout(int seconds) override { sendTimeout_ = seconds; }
    int GetReceiveTimeout() const override { return receiveTimeout_; }
    void SetReceiveTimeout(int seconds) override { receiveTimeout_ = seconds; }

    bool GetConnected() const override { return GetSocket() != nullptr; }
    void Shutdown() override { Shutdown(SHUT_RDWR); }
    void Shutdown(int mode);

    // These raise SocketException on a socket that is not connected, Write apart.
    std::size_t ReadNoWait(std::span<std::byte> to) override;
    std::size_t WriteNoWait(std::span<const std::byte> from) override;
    std::size_t Write(std::span<const std::byte> from) override;
    std::size_t WriteBesideReader(std::span<const std::byte> from, bool waits) override;
    bool WaitForData(int milliseconds) override;
    void SetSocketOption(int level, int name, int value);
    int GetSocketOption(int level, int name);

    std::shared_ptr<Socket> GetSocket() const override;

protected:
    std::shared_ptr<Socket> Required() const;  // or raises "Socket not connected"
    void Adopt(std::shared_ptr<Socket> socket);
    void InternalClose() override { Adopt(nullptr); }

private:
    class Reading;

    std::size_t Written(const Transfer& transfer);  // keeps what went wrong
    bool WaitToWrite(const Socket& socket, const Deadline& deadline);
    bool TakeInEarly(const Socket& socket);

    std::atomic<int> connectionTimeout_ = 0;
    std::atomic<int> sendTimeout_ = 0;
    std::atomic<int> receiveTimeout_ = 30;
    std::atomic<std::size_t> answered_ = 0;  // bytes received since the last write

    mutable std::mutex socketLock_;  // the members below; never held while waiting
    std::shared_ptr<Socket> socket_;
    int readers_ = 0;
    ByteQueue early_;  // what arrived while a write was blocked
};
