/*
 * Checks the background processor for posted events and the timer TQsIntervalProcessor. Methods
 * and event objects are posted from the test thread, and Event objects make the threads meet at
 * known points, so that most checks do not hang on timing. InitAsyncEventProcessor has to come
 * before the first post and FreeAsyncEventProcessor ends each test that called it.
 */
#include "runtime/AsyncEvents.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "runtime/Error.h"

using namespace std::chrono_literals;

namespace {

struct Listener {
    std::function<void()> OnCall = [] {};
    // Atomic, since the processor's thread counts while the test thread may read.
    std::atomic<int> Calls = 0;

    void Call() {
        ++Calls;
        OnCall();
    }
    // Each call makes a new Method for the same object and function; cancelling relies on such
    // copies being recognised as the same callback.
    Method Callback() { return MakeMethod<&Listener::Call>(*this); }
};

}  // namespace

TEST(AsyncEvents, EachMethodWaitsOnceAndCanBeCancelled) {
    Listener first, second;
    // Posting before the processor is set up is refused.
    EXPECT_THROW(PostAsyncEvent(first.Callback()), Exception);
    InitAsyncEventProcessor();
    Event begun, goOn;
    // Holds the processor inside the first callback, so that what is posted for second stays
    // queued until goOn is set. The exception at the end must not stop the processor, as second
    // has yet to run.
    first.OnCall = [&] {
        begun.Set();
        goOn.Wait();
        throw Exception("which nobody hears");
    };
    Event ended;
    second.OnCall = [&] {
        CancelAsyncEvent(second.Callback());  // by itself: does not wait
        ended.Set();
    };
    PostAsyncEvent(first.Callback());
    begun.Wait();
    PostAsyncEvent(second.Callback());
    CancelAsyncEvent(second.Callback());
    // One post was taken back and three follow while the first callback still runs; they merge
    // into one waiting entry, so second is called once.
    for (int i = 0; i < 3; ++i) PostAsyncEvent(second.Callback());

    std::atomic<bool> isCancelled = false;
    WorkerThread canceller([&](std::stop_token) {
        CancelAsyncEvent(first.Callback());
        isCancelled = true;
    });
    // Gives the canceller time to reach its call. Had CancelAsyncEvent not waited for the running
    // callback, isCancelled would be true by now.
    std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(isCancelled);  // it still runs
    goOn.Set();
    EXPECT_TRUE(ended.Wait(10000));
    FreeAsyncEventProcessor();
    EXPECT_EQ(first.Calls, 1);
    EXPECT_EQ(second.Calls, 1);
}

TEST(AsyncEvents, RunWhereTheyAreWanted) {
    struct Told : TQsAsyncEvent {
        std::thread::id& Thread;
        Event& Gone;
        Told(std::thread::id& thread, Event& gone) : Thread(thread), Gone(gone) {}
        // Set on destruction, not in Execute, so that the wait below also proves that the
        // processor lets go of the event.
        ~Told() override { Gone.Set(); }
        void Execute() override { Thread = std::this_thread::get_id(); }
    };
    InitAsyncEventProcessor();
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecSynchronous, TQsEventCallMode::ecDirectly}) {
        std::thread::id thread;
        Event gone;
        TQsAsyncEvent::Post(std::make_unique<Told>(thread, gone), mode);
        // A wait of 0 ms suffices for the other two modes, as the event must have run and been
        // destroyed when Post returns.
        EXPECT_TRUE(gone.Wait(mode == TQsEventCallMode::ecAsynchronous ? 10000 : 0));
        EXPECT_EQ(thread == std::this_thread::get_id(), mode != TQsEventCallMode::ecAsynchronous);
    }
    // A child process has a processor of its own.
    const pid_t child = fork();
    if (child == 0) {
        Event called;
        PostAsyncEvent(MakeMethod<&Event::Set>(called));
        // Leaves without the exit handlers and test report inherited from the parent; the exit
        // code alone carries the result.
        _exit(called.Wait(10000) ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    FreeAsyncEventProcessor();
}

TEST(AsyncEvents, AnIntervalBeginsAnewWithEachChange) {
    std::atomic<int> calls = 0;
    Event third, called;
    // Declared after the counter and the events that its callback uses, so it is destroyed before
    // them.
    TQsIntervalProcessor processor(20, [&] {
        if (++calls == 3) third.Set();
    });
    EXPECT_TRUE(third.Wait(10000));
    processor.SetInterval(0);
    const int before = calls;
    std::this_thread::sleep_for(100ms);
    EXPECT_LE(calls, before + 1);  // one may have been on its way

    const auto start = std::chrono::steady_clock::now();
    processor.SetOnInterval([&] { called.Set(); });
    processor.SetInterval(1000);
    // The second change restarts the wait. Were the 1000 ms still running, the call would come too
    // early for the 2000 ms checked below.
    processor.SetInterval(2000);
    EXPECT_TRUE(called.Wait(10000));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2000ms);
}
