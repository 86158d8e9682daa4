#pragma once

#include <algorithm>

#include "runtime/Sync.h"

// The thread that takes in what an SSH server sends, and those who wait for something of it.
class SshReceiver {
public:
    // Guards everything that is waited for.
    std::mutex Lock;
    void Notify() { changed_.notify_all(); }  // some of it has changed

    // `receive` waits for the peer until the deadline at the longest, and takes in what it sends; false when nothing more will
    // come. It is called without the lock.
    void Start(std::function<bool(const Deadline& deadline)> receive) {
        receive_ = receive;
        thread_ = StartIfPossible([this, receive = std::move(receive)](std::stop_token stop) {
            id_ = std::this_thread::get_id();
            while (!stop.stop_requested() && receive(Deadline(-1))) {
            }
        });
        isAlone_ = !thread_;
    }
    void Stop() { thread_.reset(); }  // waits for the thread, unless it asks for this itself

    // Waits until isDone, which is asked under the lock. False when time is over first. A handler on the thread itself receives
    // on: else what it waits for would never come. So does everybody where no thread can be made, one at a time.
    template <class Predicate> bool WaitFor(std::unique_lock<std::mutex>& lock, const Deadline& deadline, Predicate isDone) {
        constexpr int longest = 100;  // milliseconds: other threads may change something, too
        const auto self = std::this_thread::get_id();
        const auto mayReceive = [&] { return id_ == self || (isAlone_ && id_ == std::thread::id()); };
        for (int left = -1;;) {
            if (!WaitUntil(changed_, lock, deadline, [&] { return isDone() || mayReceive(); })) return false;
            if (isDone()) return true;
            if (left == 0) return false;
            left = deadline.Left();
            const auto outer = id_.exchange(self);
            lock.unlock();
            receive_(Deadline(left < 0 ? longest : std::min(left, longest)));
            lock.lock();
            id_ = outer;
            Notify();  // another one may go on
        }
    }

private:
    std::condition_variable changed_;
    std::function<bool(const Deadline& deadline)> receive_;
    std::atomic<std::thread::id> id_;
    std::unique_ptr<WorkerThread> thread_;
    std::atomic<bool> isAlone_ = false;
};
