#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>

#include "runtime/Sync.h"

// Runs functions one after the other on a thread of its own, which starts with the first one. What they raise is dropped.
class EventQueue {
public:
    EventQueue() = default;
    ~EventQueue();  // what has not begun is dropped; a running function is waited for, unless it asks for this itself
    EventQueue(const EventQueue&) = delete;
    EventQueue& operator=(const EventQueue&) = delete;

    void Post(std::function<void()> event);

private:
    struct State {
        std::mutex Mutex;
        std::condition_variable_any Changed;
        std::deque<std::function<void()>> Events;
    };
    const std::shared_ptr<State> state_ = std::make_shared<State>();  // outlives this object when the thread destroys it
    std::optional<WorkerThread> thread_;
};
