#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "runtime/Sync.h"

// Calls handed to other threads: now, in their turn, or again and again.

// Where events are delivered: on the event thread, on the main thread, or on the thread that raised them. There is no main thread
// to hand an event to, so a synchronous one runs at once, too.
enum class TQsEventCallMode : std::uint8_t { ecAsynchronous, ecSynchronous, ecDirectly };

// Runs calls one after the other on a thread of its own, which starts with the first one. What they raise is dropped.
class TQsAsyncEventProcessor {
public:
    TQsAsyncEventProcessor() = default;
    ~TQsAsyncEventProcessor() = default;  // drops what has not begun; waits for a running call, unless that asks for it
    TQsAsyncEventProcessor(const TQsAsyncEventProcessor&) = delete;
    TQsAsyncEventProcessor& operator=(const TQsAsyncEventProcessor&) = delete;

    void Enqueue(std::function<void()> call);
    void Enqueue(Method method);  // nothing when it is waiting already
    // Afterwards the method neither runs nor will run, so its object may go; it may also remove itself.
    void Remove(Method method);

    bool Inherited() const { return forkMark_.Inherited(); }  // by a forked child, which does not have the thread

private:
    struct Call {
        Method Key;
        std::function<void()> Run;
    };
    struct State {
        std::mutex Mutex;
        std::condition_variable_any Changed;
        std::deque<Call> Waiting;
        Method Running;
        std::uint64_t Ended = 0;  // calls
    };
    void Enqueue(Call call);

    const ForkMark forkMark_;
    const std::shared_ptr<State> state_ = std::make_shared<State>();  // outlives this object when the thread destroys it
    std::optional<WorkerThread> thread_;
};

// The processor that a whole process shares: whoever needs it starts it, and nobody has to end it.
void InitAsyncEventProcessor();
void FreeAsyncEventProcessor();
void PostAsyncEvent(Method method);    // raises when there is no processor
void CancelAsyncEvent(Method method);  // see Remove

// An event with data of its own, delivered in any of the modes.
class TQsAsyncEvent {
public:
    virtual ~TQsAsyncEvent() = default;
    virtual void Execute() = 0;

    static void Post(std::unique_ptr<TQsAsyncEvent> event, TQsEventCallMode mode);
};

// Calls a function each time an interval has passed, on a thread of its own, until the function raises something. Every change
// begins the interval anew.
class TQsIntervalProcessor {
public:
    explicit TQsIntervalProcessor(int interval = 1000, std::function<void()> onInterval = {});

    bool GetEnabled() const;
    void SetEnabled(bool enabled);  // it is from the start
    int GetInterval() const;
    void SetInterval(int milliseconds);  // 0: never
    void SetOnInterval(std::function<void()> onInterval);

private:
    struct State {
        std::mutex Mutex;
        std::condition_variable_any Changed;
        std::uint64_t Changes = 0;
        bool Enabled = true;
        int Interval = 0;
        std::function<void()> OnInterval;
    };
    template <class T> void Set(T State::*member, T value);
    static void Run(State& state, const std::stop_token& stop);

    const std::shared_ptr<State> state_;
    WorkerThread thread_;
};
