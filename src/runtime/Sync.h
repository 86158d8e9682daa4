#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <thread>
#include <tuple>
#include <utility>

// What is left of a time-out, for loops around poll() and condition variables. Below 0 and 2147483647 mean without limit.
class Deadline {
public:
    explicit Deadline(int milliseconds);
    int Left() const;  // -1 without limit, 0 when over: just what poll() takes

private:
    std::chrono::steady_clock::time_point end_;
    bool limited_;
};

// What the calling thread does now and then while it waits, such as looking for Ctrl-C. `check` may raise, which ends the wait,
// and must live until another one takes its place. nullptr: nothing to do.
void SetSignalCheck(const std::function<void()>* check);
bool HasSignalCheck();
void CheckSignals();

// Waits for a condition that other threads change under the mutex of `lock`. False when time is over first.
// Signals are looked at without the mutex.
template <class Lock, class Condition, class Predicate>
bool WaitUntil(Condition& changed, Lock& lock, const Deadline& deadline, Predicate isDone) {
    constexpr int checkTime = 100;  // a condition is not interrupted by signals
    while (!isDone()) {
        const int left = deadline.Left();
        if (left == 0) return false;
        const bool checks = HasSignalCheck();
        if (left < 0 && !checks) {
            changed.wait(lock);
            continue;
        }
        changed.wait_for(lock, std::chrono::milliseconds(checks && (left < 0 || left > checkTime) ? checkTime : left));
        if (checks && !isDone()) {
            lock.unlock();
            CheckSignals();
            lock.lock();
        }
    }
    return true;
}

// Tells a child process that this object was inherited by fork.
class ForkMark {
public:
    ForkMark();
    bool Inherited() const;  // one comparison, no system call

private:
    unsigned generation_;
};

// Something that only the process that has made it destroys. A forked child leaves it as it is: the end of a std::jthread, and
// also that of a condition variable, would wait there for threads that only the parent has.
template <class T> class LeftToParent {
public:
    template <class... Args> explicit LeftToParent(Args&&... args) : value_(std::forward<Args>(args)...) {}
    ~LeftToParent() {
        if (!IsInherited()) value_.~T();
    }
    LeftToParent(const LeftToParent&) = delete;
    LeftToParent& operator=(const LeftToParent&) = delete;

    bool IsInherited() const { return forkMark_.Inherited(); }
    T& operator*() { return value_; }
    T* operator->() { return &value_; }

private:
    const ForkMark forkMark_;
    union {
        T value_;
    };
};

// Stays set until Reset.
class Event {
public:
    explicit Event(bool set = false) : set_(set) {}
    void Set();
    void Reset();
    // True when set; 0 only looks; false when time is over or stop is asked.
    bool Wait(int milliseconds = -1, std::stop_token stop = {});

private:
    std::mutex mutex_;
    LeftToParent<std::condition_variable> changed_;
    bool set_;
};

// Marks something as in use, for those who must wait until it no longer is.
class TQsSemaphore {
public:
    void Enter();        // never waits
    void Leave();        // nothing when nobody has entered
    void WaitForFree();  // returns at once on the thread that entered first

private:
    std::mutex mutex_;
    LeftToParent<std::condition_variable> changed_;
    int count_ = 0;
    std::thread::id owner_;
};

// Raises a count by one as long as this object lives: a thread that waits, for instance.
class Counted {
public:
    explicit Counted(std::atomic<int>& count) : count_(count) { ++count_; }
    ~Counted() { --count_; }
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

private:
    std::atomic<int>& count_;
};

// The mutex of something that a whole process shares, one for each type `Owner`. A fork waits until it is free, so that no
// child inherits it locked by a thread that the child does not have. No thread holds two of these mutexes at once.
//
// The mutexes are ready before there are threads: a child would wait for ever for a thread that was just making one.
template <class Owner> constinit inline std::mutex processMutex;
template <class Owner> inline const int isLockedByFork = pthread_atfork([] { processMutex<Owner>.lock(); },
                                                                        [] { processMutex<Owner>.unlock(); },
                                                                        [] { processMutex<Owner>.unlock(); });
template <class Owner> std::mutex& ProcessMutex() {
    std::ignore = isLockedByFork<Owner>;
    return processMutex<Owner>;
}

// What a process makes when it first needs it, and keeps:
//
//     static std::atomic<CrlCache*> cache;
//     return MakeOnce(cache, [] { return std::make_unique<CrlCache>(); });
//
// Threads that come at the same time make one each, and all use the first. So no forked child waits for a thread of its parent
// that was just making the object. A static variable of a function would make it wait: none has an initialiser that runs.
template <class T, class Make> T& MakeOnce(std::atomic<T*>& place, Make make) {
    if (T* const found = place) return *found;
    std::unique_ptr<T> made = make();
    T* first = nullptr;
    return place.compare_exchange_strong(first, made.get()) ? *made.release() : *first;
}

// How every thread of the driver begins. It takes no signals: a program that blocks or handles one means its own threads.
std::jthread StartThread(std::function<void(std::stop_token)> run);

// A thread that starts at once. The destructor asks the thread to stop and joins it, or only lets go of it when called on the
// thread itself or in a forked child.
class WorkerThread {
public:
    explicit WorkerThread(std::function<void(std::stop_token)> run);  // an exception that escapes `run` ends the thread silently
    ~WorkerThread();
    WorkerThread(const WorkerThread&) = delete;
    WorkerThread& operator=(const WorkerThread&) = delete;

    void RequestStop();
    bool IsFinished() const;
    bool IsCurrent() const;  // called on the thread itself

private:
    std::shared_ptr<std::atomic<bool>> finished_;  // outlives this object when the thread destroys it
    LeftToParent<std::jthread> thread_;
};

// For work that can be left undone: nullptr where no more threads may be made, as in some containers.
std::unique_ptr<WorkerThread> StartIfPossible(std::function<void(std::stop_token)> run);

// A callback that can be compared, and so removed again. Callbacks that are only called are std::functions.
struct Method {
    void (*Code)(void*) = nullptr;
    void* Data = nullptr;
    bool operator==(const Method&) const = default;
};
// MakeMethod<&TVkVio::Close>(vio)
template <auto Member, class T> Method MakeMethod(T& object) {
    return {[](void* data) { (static_cast<T*>(data)->*Member)(); }, &object};
}
