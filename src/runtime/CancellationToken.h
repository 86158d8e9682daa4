#pragma once

#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

#include "runtime/Error.h"
#include "runtime/Sync.h"

enum class TQsCancellationTokenState { ctsInited, ctsNotifying, ctsCanceled };

// Lets one thread end the waits and operations of others. Every thread that may wait holds the token by a shared_ptr.
class TQsCancellationToken {
public:
    bool CanBeCanceled() const { return true; }
    bool GetIsCancellationRequested() const;
    void ThrowIfCancellationRequested() const;  // OperationCanceledException
    // Returns when the time is over; throws as soon as cancellation is requested. -1 waits without limit.
    void WaitForCancel(int milliseconds);

    // Calls every callback once, in the order of registration. What they throw comes out together, as one AggregateException.
    void Cancel();
    // Back to the start, without callbacks.
    void Reset();

    // No callback runs under a lock of the token. After the cancellation Register itself calls the callback, at once.
    void Register(Method callback);
    // Afterwards the callback neither runs nor will run, so its object may go; a callback may also remove itself.
    // Not to be called while holding a lock that the callback needs.
    void Unregister(Method callback);

private:
    struct Call {
        Method Callback;
        std::thread::id Thread;
        bool operator==(const Call&) const = default;
    };

    mutable std::mutex mutex_;
    TQsCancellationTokenState state_ = TQsCancellationTokenState::ctsInited;
    std::vector<Method> callbacks_;
    std::vector<Method> pending_;  // still to be called by Cancel
    std::vector<Call> running_;    // by Cancel
    std::condition_variable callEnded_;
    Event canceled_;  // set while cancellation is requested
};

// For waits that end with their stream: a stop calls `abort`, and raises OperationCanceledException whatever `action` says then.
template <class Action, class Abort> void RunUntilStopped(const std::stop_token& stop, Action action, Abort abort) {
    try {
        const std::stop_callback callback(stop, abort);
        action();
    } catch (...) {
        if (!stop.stop_requested()) throw;
    }
    if (stop.stop_requested()) throw OperationCanceledException("Operation canceled");
}
