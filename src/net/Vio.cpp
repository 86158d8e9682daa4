#include "net/Vio.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "runtime/Error.h"

namespace {

constexpr std::size_t readBufferSize = 32768;
constexpr std::size_t directReadSize = 2048;  // from here on, reads go straight into the caller's memory

}  // namespace

// Waits for data on a thread of its own while there is a callback to call.
class AsyncReceiver {
public:
    explicit AsyncReceiver(TVkVio& vio) : vio_(vio), thread_([this](std::stop_token stop) { Run(stop); }) {}

    // Keeps the callback until Clear. False when there is one already.
    bool Start(std::function<void()> callback, std::span<std::byte> to) {
        std::lock_guard guard(lock_);
        if (callback_) return false;
        callback_ = std::move(callback);
        to_ = to;
        wake_.Set();
        return true;
    }
    // Afterwards the callback neither runs on the thread nor is going to. Returns whether there was one.
    bool Clear() {
        std::lock_guard guard(lock_);
        wake_.Reset();
        return std::exchange(callback_, nullptr) != nullptr;
    }
    std::span<std::byte> Target() {
        std::lock_guard guard(lock_);
        return to_;
    }
    bool IsCurrent() const { return thread_.IsCurrent(); }
    void RequestStop() { thread_.RequestStop(); }
    void WaitForEnd() { ended_.Wait(); }

private:
    void Run(std::stop_token stop) {
        try {
            while (!stop.stop_requested() && !vio_.closed_) {
                if (!wake_.Wait(-1, stop) || !vio_.WaitForData(-1)) continue;
                std::lock_guard guard(lock_);
                // The callback may clear or replace itself while it runs.
                if (auto callback = callback_; callback && !vio_.closed_) callback();
            }
        } catch (...) {  // a broken stream ends like a closed one
        }
        vio_.Close();
        Clear();
        ended_.Set();
    }

    TVkVio& vio_;
    std::recursive_mutex lock_;  // held while the callback runs
    std::function<void()> callback_;
    std::span<std::byte> to_;
    Event wake_;
    Event ended_;
    WorkerThread thread_;  // last: it uses the others
};

TVkVio::TVkVio() = default;
TVkVio::~TVkVio() {
    // The thread does not exist in a forked child, and what it waited on cannot be destroyed there.
    if (Inherited()) (void)receiver_.release();
}

void TVkVio::SetTimeout(int seconds) {
    SetReceiveTimeout(seconds);
    SetConnectionTimeout(seconds);
}

void TVkVio::Reopen() {
    StopReceiver();
    receiver_.reset();
    ClearError();
    readPos_ = readEnd_ = 0;
    closed_ = false;
}

void TVkVio::Close() {
    if (!closed_.exchange(true)) {
        try {
            Shutdown();
        } catch (...) {  // nothing is left to be told to a peer that has gone
        }
        StopReceiver();
        InternalClose();
        if (Inherited()) return;
        std::function<void(TVkVio&)> onClose;
        {
            std::lock_guard guard(lock_);
            onClose = std::exchange(onClose_, nullptr);
        }
        try {
            if (onClose) onClose(*this);
        } catch (...) {  // the stream is closed whatever the handler does
        }
    }
    StopReceiver();
}

std::size_t TVkVio::TakeBuffered(std::span<std::byte> to) {
    std::size_t count = std::min(to.size(), Buffered());
    std::copy_n(readBuffer_.get() + readPos_, count, to.data());
    readPos_ += count;
    if (readPos_ == readEnd_) readPos_ = readEnd_ = 0;
    return count;
}

std::size_t TVkVio::Read(std::span<std::byte> to) {
    std::size_t done = TakeBuffered(to);
    if (done < to.size() && to.size() - done < directReadSize) {
        if (!readBuffer_) readBuffer_.reset(new std::byte[readBufferSize]);
        readEnd_ = ReadNoWait({readBuffer_.get(), readBufferSize});
        if (readEnd_ == 0) return done;
        done += TakeBuffered(to.subspan(done));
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

void TVkVio::SetOnClose(std::function<void(TVkVio&)> handler) {
    std::lock_guard guard(lock_);
    onClose_ = std::move(handler);
}

AsyncReceiver* TVkVio::Receiver(bool make) {
    std::lock_guard guard(lock_);
    if (!receiver_ && make) receiver_ = std::make_unique<AsyncReceiver>(*this);
    return receiver_.get();
}

// Nobody waits for the thread while holding a lock, and it does not wait for itself.
void TVkVio::StopReceiver() {
    if (Inherited()) return;
    if (AsyncReceiver* receiver = Receiver(false); receiver && !receiver->IsCurrent()) {
        receiver->RequestStop();
        receiver->WaitForEnd();
    }
}

void TVkVio::BeginReceive(std::span<std::byte> to, std::function<void()> arrived) {
    if (!Receiver(true)->Start(std::move(arrived), to)) throw Exception("Input/Output error");
}

std::size_t TVkVio::EndReceive() {
    AsyncReceiver* receiver = Receiver(false);
    if (!receiver || !receiver->Clear()) throw Exception("Input/Output error");
    std::size_t count = GetConnected() ? ReadNoWait(receiver->Target()) : 0;
    if (count == 0) {
        receiver->RequestStop();
        if (hasError_ && !closed_) throw SocketException(LastError(), LastErrorCode());
    }
    return count;
}

void TVkVio::SetOnAsyncReceive(std::function<void(TVkVio&)> handler) {
    std::lock_guard guard(lock_);
    onAsyncReceive_ = std::move(handler);
}

void TVkVio::SetAsyncNotify(bool notify) {
    if (!notify) {
        if (AsyncReceiver* receiver = Receiver(false)) receiver->Clear();
        return;
    }
    auto tell = [this] {
        std::function<void(TVkVio&)> handler;
        {
            std::lock_guard guard(lock_);
            handler = onAsyncReceive_;
        }
        if (handler) handler(*this);
    };
    Receiver(true)->Start(tell, {});
}

void TVkVio::WaitForReceiveEnd() {
    if (AsyncReceiver* receiver = Receiver(false)) receiver->WaitForEnd();
}
