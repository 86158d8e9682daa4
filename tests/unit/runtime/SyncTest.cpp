/*
 * Tests waiting, worker threads and forking, mostly by letting one thread set or hold back what
 * another waits for. Events fix the order of the steps, and what a worker writes to plain
 * variables is read only after its end or an event has made it visible. Events and variables that
 * a worker uses are declared before it, since destroying a WorkerThread asks it to stop and waits
 * for its end.
 */
#include "runtime/Sync.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <limits>
#include <optional>
#include <stdexcept>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(SyncTest, DeadlineGivesWhatPollTakes) {
    EXPECT_EQ(Deadline(-1).Left(), -1);
    EXPECT_EQ(Deadline(std::numeric_limits<int>::max()).Left(), -1);
    EXPECT_EQ(Deadline(0).Left(), 0);
    EXPECT_GT(Deadline(std::numeric_limits<int>::max() - 1).Left(), std::numeric_limits<int>::max() - 10000);

    const Deadline deadline(30);
    const auto start = Clock::now();
    // Zero means that the time is up, so a last fraction of a millisecond must not be reported as
    // zero, or the loop would end before the 30 ms are over.
    while (const int left = deadline.Left()) {
        ASSERT_LE(left, 30);
        std::this_thread::sleep_for(std::chrono::milliseconds(left));
    }
    EXPECT_GE(Clock::now() - start, 30ms);
}

TEST(SyncTest, EventStaysSetUntilReset) {
    Event event;
    EXPECT_FALSE(event.Wait(0));
    const auto start = Clock::now();
    EXPECT_FALSE(event.Wait(20));
    EXPECT_GE(Clock::now() - start, 20ms);

    std::jthread setter([&] {
        std::this_thread::sleep_for(10ms);
        event.Set();
    });
    EXPECT_TRUE(event.Wait());
    EXPECT_TRUE(event.Wait(0));
    event.Reset();
    EXPECT_FALSE(event.Wait(0));
}

// The event may go as soon as its waiter wakes, although Set has not returned yet.
TEST(SyncTest, AWaiterMayDestroyTheEvent) {
    for (int i = 0; i < 2000; ++i) {
        auto event = std::make_unique<Event>();
        // Set may still be running when the event is gone, as setter is joined only at the end of
        // the round; many rounds make it likely to meet that moment.
        std::jthread setter([&event = *event] { event.Set(); });
        event->Wait();
        event.reset();
    }
}

TEST(SyncTest, WorkerStopsWhenItsOwnerGoes) {
    bool ended = false;
    {
        Event started, never;
        WorkerThread worker([&](std::stop_token stop) {
            started.Set();
            // Nobody sets this event, so a wait without a limit can end only through the stop
            // request from the destructor of worker. The next wait finds that request already made
            // and need not last its minute.
            EXPECT_FALSE(never.Wait(-1, stop));
            EXPECT_FALSE(never.Wait(60000, stop));
            ended = true;
        });
        started.Wait();
        EXPECT_FALSE(worker.IsFinished());
        EXPECT_FALSE(worker.IsCurrent());
    }
    EXPECT_TRUE(ended);
}

TEST(SyncTest, WorkerSwallowsExceptions) {
    // An exception that leaves a bare std::thread ends the program; here it only finishes the
    // worker.
    WorkerThread worker([](std::stop_token) { throw std::runtime_error("nobody hears this"); });
    while (!worker.IsFinished()) std::this_thread::yield();
}

TEST(SyncTest, WorkerMayBeDestroyedOnItsOwnThread) {
    for (int i = 0; i < 200; ++i) {
        Event ready, gone;
        std::optional<WorkerThread> worker;
        bool wasCurrent = false;
        worker.emplace([&](std::stop_token stop) {
            // The thread may run before emplace has returned, and worker must not be read until
            // then.
            ready.Wait();  // until it is there
            wasCurrent = worker->IsCurrent();
            // A thread cannot join itself, so the destructor has to let it go on. The token keeps
            // the stop state alive, and waiting for gone keeps the captured locals until the
            // thread has used them.
            worker.reset();
            EXPECT_TRUE(stop.stop_requested());
            gone.Set();
        });
        ready.Set();
        gone.Wait();
        EXPECT_TRUE(wasCurrent);
    }
}

// A program that blocks or handles a signal does so on its own threads.
TEST(SyncTest, ThreadsTakeNoSignals) {
    sigset_t before, after, inside;
    pthread_sigmask(SIG_SETMASK, nullptr, &before);
    // The temporary is destroyed at the end of this line, which waits for the thread, so inside is
    // filled before it is read.
    WorkerThread([&](std::stop_token) { pthread_sigmask(SIG_SETMASK, nullptr, &inside); });
    pthread_sigmask(SIG_SETMASK, nullptr, &after);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP, SIGALRM, SIGCHLD, SIGUSR1, SIGPROF, SIGRTMAX}) {
        EXPECT_EQ(sigismember(&inside, signal), 1) << signal;
        EXPECT_EQ(sigismember(&before, signal), sigismember(&after, signal)) << signal;
    }
}

// The thread of the parent does not exist in the child: ending there must neither wait for it nor touch its memory. The same goes
// for what it waits for.
TEST(SyncTest, ForkedChildLetsGoOfTheWorker) {
    Event started;
    auto never = std::make_unique<Event>();
    auto worker = std::make_unique<WorkerThread>([&](std::stop_token stop) {
        started.Set();
        never->Wait(-1, stop);
    });
    started.Wait();
    std::this_thread::sleep_for(50ms);  // until it waits
    const ForkMark mark;
    const pid_t child = fork();
    ASSERT_NE(child, -1);
    if (child == 0) {
        // Ends the child if it hangs, which the parent then sees as a signal.
        alarm(60);
        bool good = mark.Inherited() && !ForkMark().Inherited();
        worker->RequestStop();
        worker.reset();
        never.reset();
        bool ran = true;
#ifndef __SANITIZE_THREAD__  // which allows no new threads here
        ran = false;
        WorkerThread([&](std::stop_token) { ran = true; });
#endif
        // Leaves without exit handlers and without running the remaining tests a second time; the
        // status carries the verdict to the parent.
        _exit(good && ran ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status)) << "signal " << WTERMSIG(status);
    EXPECT_EQ(WEXITSTATUS(status), 0);
    EXPECT_FALSE(mark.Inherited());
}

TEST(SyncTest, MethodsAreFoundAgain) {
    struct Counter {
        int Value = 0;
        void Up() { ++Value; }
        void Down() { --Value; }
    } a, b;
    const Method up = MakeMethod<&Counter::Up>(a);
    up.Code(up.Data);
    EXPECT_EQ(a.Value, 1);
    EXPECT_TRUE(up == MakeMethod<&Counter::Up>(a));
    EXPECT_FALSE(up == MakeMethod<&Counter::Up>(b));
    EXPECT_FALSE(up == MakeMethod<&Counter::Down>(a));
}

TEST(SyncTest, ASemaphoreIsFreeOnceEverybodyHasLeft) {
    TQsSemaphore semaphore;
    // Must not take the count below zero: from -1 the two Enter calls would only reach 1, and the
    // first Leave below would free it too early.
    semaphore.Leave();  // nobody had entered
    semaphore.Enter();
    semaphore.Enter();
    semaphore.WaitForFree();  // for its own thread it is
    std::atomic<bool> isFree = false;
    WorkerThread other([&](std::stop_token) {
        semaphore.WaitForFree();
        isFree = true;
    });
    semaphore.Leave();
    std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(isFree);
    semaphore.Leave();
    while (!other.IsFinished()) std::this_thread::yield();
    EXPECT_TRUE(isFree);
}
