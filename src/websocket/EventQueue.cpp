/*
 * Queues functions for one thread, started by the first Post, which runs them without the lock so
 * that they may post more themselves.
 */
#include "websocket/EventQueue.h"

EventQueue::~EventQueue() = default;

void EventQueue::Post(std::function<void()> event) {
    const std::lock_guard lock(state_->Mutex);
    state_->Events.push_back(std::move(event));
    state_->Changed.notify_one();
    if (thread_) return;
    thread_.emplace([state = state_](std::stop_token stop) {
        std::unique_lock lock(state->Mutex);
        // After a stop request the wait still returns true while events are queued, hence the
        // second test.
        while (state->Changed.wait(lock, stop, [&] { return !state->Events.empty(); }) && !stop.stop_requested()) {
            const auto next = std::move(state->Events.front());
            state->Events.pop_front();
            lock.unlock();
            try {
                next();
            } catch (...) {
            }
            lock.lock();
        }
    });
}
