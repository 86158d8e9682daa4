/*
 * Keeps a cancellation state, its event and its callbacks under one mutex. Cancel moves each
 * callback from callbacks_ through pending_ into running_ and gives up the lock during the call,
 * so callbacks may use the token themselves. Unregister reads the same lists to drop a callback or
 * to wait for its end.
 */
#include "runtime/CancellationToken.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "runtime/Error.h"

using enum TQsCancellationTokenState;

bool TQsCancellationToken::GetIsCancellationRequested() const {
    std::lock_guard lock(mutex_);
    return state_ != ctsInited;
}

void TQsCancellationToken::ThrowIfCancellationRequested() const {
    if (GetIsCancellationRequested()) throw OperationCanceledException("Operation canceled");
}

void TQsCancellationToken::WaitForCancel(int milliseconds) {
    if (canceled_.Wait(milliseconds)) ThrowIfCancellationRequested();
}

void TQsCancellationToken::Cancel() {
    std::vector<std::exception_ptr> errors;
    std::unique_lock lock(mutex_);
    if (state_ != ctsInited) return;
    state_ = ctsNotifying;
    canceled_.Set();
    // The whole list is taken first: a callback that resets the token for its next use keeps nobody from being called.
    for (const Method& callback : std::exchange(callbacks_, {})) pending_.push_back(callback);
    while (!pending_.empty()) {
        // Copied, since the entry leaves pending_ next and the list may change while the lock is
        // off.
        const Call call{pending_.front(), std::this_thread::get_id()};
        pending_.erase(pending_.begin());
        running_.push_back(call);
        lock.unlock();
        try {
            call.Callback.Code(call.Callback.Data);
        } catch (...) {
            errors.push_back(std::current_exception());
        }
        lock.lock();
        // Looked up again, because running_ may have changed meanwhile: after a Reset a second
        // Cancel can run beside this one.
        running_.erase(std::find(running_.begin(), running_.end(), call));
        callEnded_.notify_all();
    }
    if (state_ == ctsNotifying) state_ = ctsCanceled;  // unless a callback or another thread has reset it
    lock.unlock();
    if (!errors.empty()) throw AggregateException(std::move(errors));
}

void TQsCancellationToken::Reset() {
    std::lock_guard lock(mutex_);
    state_ = ctsInited;
    callbacks_.clear();
    canceled_.Reset();
}

void TQsCancellationToken::Register(Method callback) {
    if (!callback.Code) return;
    {
        std::lock_guard lock(mutex_);
        if (state_ == ctsInited) {
            if (std::find(callbacks_.begin(), callbacks_.end(), callback) == callbacks_.end()) callbacks_.push_back(callback);
            return;
        }
    }
    callback.Code(callback.Data);
}

void TQsCancellationToken::Unregister(Method callback) {
    std::unique_lock lock(mutex_);
    std::erase(callbacks_, callback);
    std::erase(pending_, callback);
    // A callback that unregisters itself stands in running_ under its own thread. Waiting for that
    // entry would never end, so calls on this thread do not count.
    const auto runsElsewhere = [&](const Call& call) {
        return call.Callback == callback && call.Thread != std::this_thread::get_id();
    };
    callEnded_.wait(lock, [&] { return std::none_of(running_.begin(), running_.end(), runsElsewhere); });
}
