#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "runtime/Sync.h"

// Whoever waits for a peer receives by itself, one thread at a time, so that no answer has to pass from thread to thread. A
// thread of its own only minds the connection while nobody waits.
class ReceiveTurns {
public:
    // Guards everything that is waited for.
    std::mutex Lock;
    void Notify() { changed_.notify_all(); }  // some of it has changed

    // `receive` waits for the peer until the deadline at the longest, and takes in what it sends; false when nothing more will
    // come. It is called without the lock and raises only what the signals of its thread do.
    void Start(std::function<bool(const Deadline& deadline)> receive);
    void Stop();  // returns when it is not running any more, but for the thread that asks

    // Waits until isDone, which is asked under the lock. False when time is over first, or receiving has stopped. With a deadline
    // of 0 it still takes in what has arrived. Each answer of isDone counts by itself: the next one may be another. What receives
    // may wait in its turn, and then receives on.
    template <class Predicate> bool WaitFor(std::unique_lock<std::mutex>& lock, const Deadline& deadline, Predicate isDone) {
        bool done = isDone();
        if (done) return true;
        if (!IsReceiver()) {
            const Counted oneMore(waiting_);
            const auto isDoneOrFree = [&] { return (done = isDone()) || IsFree(); };
            if (!WaitUntil(changed_, lock, deadline, isDoneOrFree)) return false;
        }
        if (!done && receive_) {
            Turn turn(*this, lock);
            do turn.Receive(deadline);
            while (!(done = isDone()) && receive_ && deadline.Left() != 0);
        }
        return done;
    }

    // The same for what no message of the peer decides: receiving is left to others, which would not notice it.
    template <class Predicate> bool WaitAside(std::unique_lock<std::mutex>& lock, const Deadline& deadline, Predicate isDone) {
        return WaitUntil(changed_, lock, deadline, isDone);
    }

    // For the thread that receives while no other does. Returns when nothing more will come.
    void Mind(std::stop_token stop);
    std::atomic<int> RestTime = 100;  // milliseconds before it takes over from those who may wait again soon

private:
    class Turn {
    public:
        Turn(ReceiveTurns& turns, std::unique_lock<std::mutex>& lock);
        ~Turn();
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        void Receive(const Deadline& deadline);

    private:
        ReceiveTurns& turns_;
        std::unique_lock<std::mutex>& lock_;
        const std::thread::id outer_;
    };

    bool IsFree() const { return receiver_ == std::thread::id(); }
    bool IsReceiver() const { return receiver_ == std::this_thread::get_id(); }

    std::condition_variable changed_, freed_;
    std::function<bool(const Deadline& deadline)> receive_;  // empty before the start and after the end
    std::thread::id receiver_;
    unsigned count_ = 0;            // of the turns so far
    std::atomic<int> waiting_ = 0;  // threads that wait while another one receives
};
