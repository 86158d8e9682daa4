#include "net/Vio.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "runtime/Error.h"

namespace {

constexpr std::size_t readBufferSize = 32768;
constexpr std::size_t directReadSize = 2048;  // from here on, reads go straight into the caller's memory

}  // namespace

void TVkVio::SetTimeout(int seconds) {
    SetReceiveTimeout(seconds);
    SetConnectionTimeout(seconds);
}

std::stop_token TVkVio::Reopen() {
    ClearError();
    buffered_ = {};
    std::lock_guard guard(lock_);
    closed_ = false;
    connecting_ = std::stop_source();
    return connecting_.get_token();
}

void TVkVio::Close() {
    if (!Inherited()) {
        std::unique_lock guard(lock_);
        std::stop_source connecting = connecting_;
        guard.unlock();
        connecting.request_stop();
    }
    if (closed_.exchange(true)) return;
    try {
        Shutdown();
    } catch (...) {  // nothing is left to be told to a peer that has gone
    }
    InternalClose();
    if (Inherited()) return;
    const auto onClose = SetOnClose(nullptr);
    try {
        if (onClose) calls_.Run([&] { onClose(*this); });
    } catch (...) {  // the stream is closed whatever the handler does
    }
}

std::size_t TVkVio::Read(std::span<std::byte> to) {
    std::size_t done = buffered_.Take(to);
    if (done < to.size() && to.size() - done < directReadSize) {
        if (buffered_.Receive(readBufferSize, [this](auto memory) { return ReadNoWait(memory); }) == 0) return done;
        done += buffered_.Take(to.subspan(done));
    }
    while (done < to.size()) {
        std::size_t count = ReadNoWait(to.subspan(done));
        if (count == 0) break;
        done += count;
    }
    return done;
}

std::size_t TVkVio::Write(std::span<const std::byte> from) {
    std::size_t done = 0;
    while (done < from.size()) {
        std::size_t count = WriteNoWait(from.subspan(done));
        if (count == 0) break;
        done += count;
    }
    return done;
}

void TVkVio::SetIsSecure(bool) { FailAssertion("The transport has no secure mode", "TVkVio.SetIsSecure"); }

std::string TVkVio::LastError() const {
    if (Inherited()) return "The connection belongs to the parent process";
    std::lock_guard guard(lock_);
    return lastError_;
}

void TVkVio::RaiseLastError(const char* otherwise) const {
    const std::string reason = LastError();
    throw SocketException(reason.empty() ? otherwise : reason, lastErrorCode_);
}

bool TVkVio::IsTimeout() const { return lastErrorCode_ == EAGAIN; }

void TVkVio::ClearError() {
    if (hasError_ && !Inherited()) SetError({}, 0);
}

void TVkVio::SetError(std::string text, int code) {
    if (Inherited()) return;
    std::lock_guard guard(lock_);
    hasError_ = !text.empty() || code != 0;
    lastError_ = std::move(text);
    lastErrorCode_ = code;
}

void TVkVio::Fail(const std::string& text, int code) {
    SetError(text, code);
    throw SocketException(text, code);
}

std::function<void(TVkVio&)> TVkVio::SetOnClose(std::function<void(TVkVio&)> handler) {
    std::lock_guard guard(lock_);
    return std::exchange(onClose_, std::move(handler));
}
