#include "net/IOHandler.h"

#include <cerrno>

#include "runtime/Error.h"
#include "runtime/OnFailure.h"
#include "runtime/TimeLimit.h"

// Who asks for encryption gets it or an error.
static void StartTls(TVkIOHandle& handle) {
    handle.SetIsSecure(true);
    if (!handle.GetIsSecure()) throw NotSupportedException("TLS encryption is not supported by this connection");
}

void TVkIOHandle::Renegotiate() { throw Exception("The TVkIOHandler.Renegotiate procedure must be overriden"); }

TVkVioHandler::TVkVioHandler(TransportPlan plan, TVkIOHandler handler)
    : plan_(std::move(plan)), handler_(std::move(handler)), timeout_(plan_.Timeout) {
    VK_ASSERT(handler_, "IOHandler", "TVkVioHandler");
}

TVkVioHandler::~TVkVioHandler() {
    Close();
    WaitForOnClose();
}

std::shared_ptr<TVkIOHandle> TVkVioHandler::Current() const {
    if (Inherited()) return nullptr;
    std::lock_guard guard(handleLock_);
    return handle_;
}

int TVkVioHandler::GetReceiveTimeout() const {
    auto handle = Current();
    return handle ? handle->GetTimeout() : timeout_.load();
}

void TVkVioHandler::SetReceiveTimeout(int seconds) {
    timeout_ = seconds;
    if (auto handle = Current()) handle->SetTimeout(seconds);
}

void TVkVioHandler::SetSendTimeout(int seconds) {
    if (auto handle = Current()) handle->SetSendTimeout(seconds);
}

bool TVkVioHandler::GetConnected() const { return Current() != nullptr; }

void TVkVioHandler::Connect() {
    InternalClose();
    const std::stop_token stop = Reopen();
    std::shared_ptr<TVkIOHandle> handle;
    try {
        handle = handler_(plan_, stop);
    } catch (const SocketException& failure) {
        SetError(failure.what(), failure.ErrorCode);
        throw;
    }
    handle->SetTimeout(timeout_);
    if (wantsTls_) {
        const std::stop_callback abort(stop, [&] { handle->Shutdown(); });
        StartTls(*handle);  // before anybody can write
    }
    std::lock_guard guard(handleLock_);
    if (stop.stop_requested()) throw SocketException("Socket was aborted", ECANCELED);
    handle_ = std::move(handle);
}

void TVkVioHandler::Shutdown() {
    if (auto handle = Current()) handle->Shutdown();
}

void TVkVioHandler::InternalClose() {
    std::unique_lock guard(handleLock_, std::defer_lock);
    if (!Inherited()) guard.lock();
    const auto closed = std::move(handle_);  // disconnects outside the lock
    if (guard) guard.unlock();
}

// A handler raises; a stream answers 0 and keeps the reason.
template <class Action> std::size_t TVkVioHandler::Guarded(Action action) {
    auto handle = Current();
    if (!handle) return 0;
    try {
        return action(*handle);
    } catch (const SocketException& failure) {
        SetError(failure.what(), failure.ErrorCode != 0 ? failure.ErrorCode : EIO);
    } catch (const Exception& failure) {
        SetError(failure.what(), EIO);
    }
    return 0;
}

std::size_t TVkVioHandler::ReadNoWait(std::span<std::byte> to) {
    return Guarded([&](auto& handle) {
        ClearError();
        RaiseWhenLate();  // what comes through a tunnel may be here already, again and again
        return handle.ReadNoWait(to);
    });
}

std::size_t TVkVioHandler::WriteNoWait(std::span<const std::byte> from) {
    return Guarded([&](auto& handle) {
        const std::size_t count = handle.Write(from);
        if (count == 0) ClearError();
        return count;
    });
}

bool TVkVioHandler::WaitForData(int milliseconds) {
    auto handle = Current();
    return handle && (HasBuffered() || handle->WaitForData(milliseconds));
}

void TVkVioHandler::SetIsSecure(bool secure) {
    const auto handle = Current();
    if (!secure) {
        if (handle) handle->SetIsSecure(false);
        wantsTls_ = false;
        return;
    }
    wantsTls_ = true;
    if (!handle) return;
    const OnFailure closing([this] { Close(); });  // what comes next is not for everybody's eyes
    if (HasBuffered()) throw SocketException("Unexpected data before the start of the secure connection", 0);
    StartTls(*handle);
}

void TVkVioHandler::Renegotiate() {
    if (auto handle = Current()) handle->Renegotiate();
}
