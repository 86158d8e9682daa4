/*
 * Lists the threads that are inside a handler call, so that End can turn later calls away and wait
 * for the running ones. All copies share one State, whose Lock guards Threads and IsOver.
 */
#include "runtime/HandlerCalls.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "runtime/OnExit.h"
#include "runtime/Sync.h"

struct HandlerCalls::State {
    const ForkMark Mark;
    std::mutex Lock;
    std::condition_variable Changed;
    std::vector<std::thread::id> Threads;  // one for each call
    bool IsOver = false;
};

HandlerCalls::HandlerCalls() : state_(std::make_shared<State>()) {}

void HandlerCalls::Run(FunctionRef<void()> handler) const {
    const auto state = state_;  // the handler may destroy this object
    {
        const std::lock_guard lock(state->Lock);
        if (state->IsOver) return;
        state->Threads.push_back(std::this_thread::get_id());
    }
    // Works on the local state, as state_ may be gone by now. Only one entry goes, so an outer
    // call on this thread stays listed.
    const OnExit leave([&] {
        const std::lock_guard lock(state->Lock);
        state->Threads.erase(std::ranges::find(state->Threads, std::this_thread::get_id()));
        state->Changed.notify_all();
    });
    handler();
}

bool HandlerCalls::IsWithin() const {
    const std::lock_guard lock(state_->Lock);
    return std::ranges::count(state_->Threads, std::this_thread::get_id()) > 0;
}

void HandlerCalls::End() const {
    if (state_->Mark.Inherited()) return;
    std::unique_lock lock(state_->Lock);
    state_->IsOver = true;
    state_->Changed.wait(lock, [&threads = state_->Threads] {
        // The caller's own calls cannot finish while it waits, so they do not count: with two
        // entries, both of this thread, the wait ends at once.
        return std::ranges::count(threads, std::this_thread::get_id()) == std::ssize(threads);
    });
}
