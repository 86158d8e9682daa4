#include "ssh/ReceiveTurns.h"

#include <utility>

void ReceiveTurns::Start(std::function<bool(const Deadline& deadline)> receive) {
    const std::lock_guard lock(Lock);
    receive_ = std::move(receive);
}

void ReceiveTurns::Stop() {
    std::unique_lock lock(Lock);
    const Counted oneMore(waiting_);
    changed_.wait(lock, [this] { return IsFree() || IsReceiver(); });
    receive_ = nullptr;
    freed_.notify_all();
}

void ReceiveTurns::Mind(std::stop_token stop) {
    Event rest;
    std::unique_lock lock(Lock);
    while (receive_ && !stop.stop_requested()) {
        const unsigned before = count_;
        lock.unlock();
        rest.Wait(RestTime, stop);
        lock.lock();
        // A turn that ends wakes it once, and not again before it has rested.
        freed_.wait(lock, [&, now = count_] { return IsFree() || count_ != now || !receive_; });
        if (!IsFree() || count_ != before || !receive_) continue;
        Turn turn(*this, lock);
        while (waiting_ == 0 && receive_ && !stop.stop_requested()) turn.Receive(Deadline(-1));
    }
}

ReceiveTurns::Turn::Turn(ReceiveTurns& turns, std::unique_lock<std::mutex>& lock)
    : turns_(turns), lock_(lock), outer_(std::exchange(turns.receiver_, std::this_thread::get_id())) {
    ++turns_.count_;
}

ReceiveTurns::Turn::~Turn() {
    if (!lock_.owns_lock()) lock_.lock();
    turns_.receiver_ = outer_;
    turns_.freed_.notify_all();
    if (turns_.waiting_ > 0) turns_.changed_.notify_all();
}

// What another thread has changed meanwhile is noticed when the peer sends something, or else after a while.
void ReceiveTurns::Turn::Receive(const Deadline& deadline) {
    constexpr int longest = 5000;
    const int left = deadline.Left();
    const auto receive = turns_.receive_;  // which may stop itself
    lock_.unlock();
    const bool goesOn = receive(Deadline(left < 0 || left > longest ? longest : left));
    lock_.lock();
    if (!goesOn) turns_.receive_ = nullptr;
}
