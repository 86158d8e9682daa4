#include "net/VioSocket.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>

#include "runtime/Error.h"
#include "runtime/TimeLimit.h"

namespace {

// A peer that takes nothing while another thread reads: look again after this many milliseconds whether
// that thread has gone.
constexpr int readerCheckTime = 20;

[[noreturn]] void ThrowNotConnected() { throw SocketException("Socket not connected", 0); }

}  // namespace

// Holds the socket for a read. While one exists, a blocked write leaves it to this thread to take in what the peer sends.
class TVkVioSocket::Reading {
public:
    explicit Reading(TVkVioSocket& vio) : vio_(vio) {
        vio.ClearError();
        if (!vio.Inherited()) {
            std::lock_guard guard(vio.socketLock_);
            socket_ = vio.socket_;
            if (socket_) ++vio.readers_;
            hasEarly_ = !vio.early_.IsEmpty();
        }
        if (!socket_) ThrowNotConnected();
    }
    ~Reading() {
        std::lock_guard guard(vio_.socketLock_);
        --vio_.readers_;
    }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

    Socket* operator->() const { return socket_.get(); }
    bool HasEarly() const { return hasEarly_; }  // nothing is added while this object exists

private:
    TVkVioSocket& vio_;
    std::shared_ptr<Socket> socket_;
    bool hasEarly_ = false;
};

std::shared_ptr<Socket> TVkVioSocket::GetSocket() const {
    if (Inherited()) return nullptr;  // before any lock: a thread of the parent may have held it
    std::lock_guard guard(socketLock_);
    return socket_;
}

std::shared_ptr<Socket> TVkVioSocket::Required() const {
    auto socket = GetSocket();
    if (!socket) ThrowNotConnected();
    return socket;
}

void TVkVioSocket::Adopt(std::shared_ptr<Socket> socket) {
    std::unique_lock guard(socketLock_, std::defer_lock);
    if (!Inherited()) guard.lock();
    socket_ = std::move(socket);
    early_ = {};
    answered_ = 0;
}

void TVkVioSocket::Shutdown(int mode) {
    if (auto socket = GetSocket()) socket->Shutdown(mode);
}

void TVkVioSocket::SetSocketOption(int level, int name, int value) { Required()->SetOption(level, name, value); }

int TVkVioSocket::GetSocketOption(int level, int name) {
    int value = 0;
    socklen_t size = sizeof value;
    if (getsockopt(Required()->Handle(), level, name, &value, &size) != 0) {
        const int error = errno;
        Fail(DescribeSocketError("Error on retrieving socket options", error), error);
    }
    return value;
}

std::size_t TVkVioSocket::ReadNoWait(std::span<std::byte> to) {
    Reading socket(*this);
    if (socket.HasEarly()) {
        std::lock_guard guard(socketLock_);
        return early_.Take(to);
    }
    Transfer transfer = socket->Read(to, answered_, AfterSeconds(receiveTimeout_));
    answered_ += transfer.Count;
    if (transfer.Error != 0) {
        SetError(DescribeSocketError("Error on data reading from the connection", transfer.Error), transfer.Error);
    }
    return transfer.Count;
}

bool TVkVioSocket::WaitForData(int milliseconds) {
    Reading socket(*this);
    if (socket.HasEarly() || HasBuffered()) return true;
    return socket->Wait(POLLIN, Deadline(milliseconds)) != 0 && GetConnected();
}

std::size_t TVkVioSocket::Write(std::span<const std::byte> from) {
    if (GetSocket()) return TVkVio::Write(from);
    SetError("Error on data writing to the connection: Invalid socket", 0);
    return 0;
}

std::size_t TVkVioSocket::WriteNoWait(std::span<const std::byte> from) {
    auto socket = Required();
    answered_ = 0;
    Transfer transfer = socket->TryWrite(from);
    if (transfer.Error == EAGAIN) {
        Deadline deadline = AfterSeconds(sendTimeout_);
        while (transfer.Error == EAGAIN && WaitToWrite(*socket, deadline)) transfer = socket->TryWrite(from);
    }
    return Written(transfer);
}

std::size_t TVkVioSocket::Written(const Transfer& transfer) {
    if (transfer.Error != 0) {
        SetError(DescribeSocketError("Error on data writing to the connection", transfer.Error), transfer.Error);
    }
    return transfer.Count;
}

std::size_t TVkVioSocket::WriteBesideReader(std::span<const std::byte> from, bool waits) {
    const auto socket = GetSocket();
    if (!socket) return 0;
    answered_ = 0;
    Transfer transfer = socket->TryWrite(from);
    while (waits && transfer.Error == EAGAIN && socket->Wait(POLLOUT, Deadline(-1))) transfer = socket->TryWrite(from);
    return transfer.Error == EAGAIN ? 0 : Written(transfer);
}

// A peer that is busy answering does not read, and if nobody reads its answers it never will: so take them in.
bool TVkVioSocket::WaitToWrite(const Socket& socket, const Deadline& deadline) {
    while (CheckNowAndThen() && deadline.Left() != 0) {
        short ready = socket.Wait(POLLIN | POLLOUT, deadline);
        if (ready == 0) return false;
        if (ready & ~POLLIN) return true;  // also after a failure: the next send tells it
        if (TakeInEarly(socket)) continue;
        if (socket.Wait(POLLOUT, Deadline(readerCheckTime))) return true;
    }
    return false;
}

// False when another thread reads, and when there is nothing more to come.
bool TVkVioSocket::TakeInEarly(const Socket& socket) {
    constexpr std::size_t blockSize = 64 * 1024;
    std::lock_guard guard(socketLock_);
    if (readers_ > 0 || socket_.get() != &socket) return false;
    return early_.Receive(blockSize, [&](auto memory) { return socket.TryRead(memory).Count; }) > 0;
}
