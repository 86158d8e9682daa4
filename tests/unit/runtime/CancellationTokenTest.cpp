/*
 * Checks TQsCancellationToken: callbacks registered with it run when Cancel is called, a wait ends
 * with an exception, and Reset makes the token usable again. Listener counts its calls and runs a
 * body that each test can choose, such as one that throws or uses the token itself. The last tests
 * add a second thread to check that waiters wake up and that Unregister waits for a callback in
 * progress.
 */
#include "runtime/CancellationToken.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "runtime/Error.h"

namespace {

struct Listener {
    // Does nothing by default, since calling an empty std::function would throw.
    std::function<void()> OnCancel = [] {};
    std::atomic<int> Calls = 0;

    void Call() {
        ++Calls;
        OnCancel();
    }
    Method Callback() { return MakeMethod<&Listener::Call>(*this); }
};

}  // namespace

TEST(CancellationTokenTest, CallsEachCallbackOnce) {
    TQsCancellationToken token;
    Listener early, removed, late;
    token.Register(early.Callback());
    // A callback registered twice is still called once.
    token.Register(early.Callback());
    token.Register(removed.Callback());
    // An empty method is accepted and must not be called by Cancel.
    token.Register({});
    token.Unregister(removed.Callback());
    token.ThrowIfCancellationRequested();

    token.Cancel();
    token.Cancel();
    EXPECT_EQ(early.Calls, 1);
    EXPECT_EQ(removed.Calls, 0);
    EXPECT_TRUE(token.GetIsCancellationRequested());
    // On a token that is already cancelled, Register makes the call itself, before it returns.
    token.Register(late.Callback());
    EXPECT_EQ(late.Calls, 1);

    token.Reset();
    EXPECT_FALSE(token.GetIsCancellationRequested());
    // The earlier call used up the registration, so late has to register again for the next round;
    // early does not and stays at 1.
    token.Register(late.Callback());
    token.Cancel();
    EXPECT_EQ(early.Calls, 1);
    EXPECT_EQ(late.Calls, 2);
}

TEST(CancellationTokenTest, ReportsAllFailuresTogether) {
    TQsCancellationToken token;
    Listener a, empty, b, last;
    a.OnCancel = [] { throw Exception("a"); };
    empty.OnCancel = [] { throw Exception(""); };
    b.OnCancel = [] { throw OperationCanceledException("b"); };
    // A throwing callback must not keep the later ones from running. The messages are joined in
    // the order of registration, and the exceptions keep their types.
    for (Listener* listener : {&a, &b, &last}) token.Register(listener->Callback());
    try {
        token.Cancel();
        FAIL();
    } catch (const AggregateException& error) {
        EXPECT_STREQ(error.what(), "a\r\nb");
        ASSERT_EQ(error.InnerExceptions.size(), 2u);
        EXPECT_THROW(std::rethrow_exception(error.InnerExceptions[1]), OperationCanceledException);
    }
    EXPECT_EQ(last.Calls, 1);

    token.Reset();
    for (Listener* listener : {&empty, &b}) token.Register(listener->Callback());
    try {
        token.Cancel();
        FAIL();
    } catch (const AggregateException& error) {
        // The empty message adds neither a blank line nor a separator.
        EXPECT_STREQ(error.what(), "b");
    }
}

TEST(CancellationTokenTest, CallbacksMayUseTheToken) {
    TQsCancellationToken token;
    Listener first, second, third;
    // Runs inside Cancel. Unregistering itself must not wait for its own end, second is taken out
    // before its turn, and third, registered while the token counts as cancelled, is still called.
    // Holding a plain lock during callbacks would block here.
    first.OnCancel = [&] {
        token.Unregister(first.Callback());
        token.Unregister(second.Callback());
        EXPECT_TRUE(token.GetIsCancellationRequested());
        token.Register(third.Callback());
    };
    token.Register(first.Callback());
    token.Register(second.Callback());
    token.Cancel();
    EXPECT_EQ(first.Calls, 1);
    EXPECT_EQ(second.Calls, 0);
    EXPECT_EQ(third.Calls, 1);
}

TEST(CancellationTokenTest, WakesWaiters) {
    TQsCancellationToken token;
    // The time runs out without a cancellation, which is no error: the call simply returns.
    token.WaitForCancel(1);
    std::jthread canceller([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        token.Cancel();
    });
    // -1 waits without a limit; 0 just looks at the state, which is cancelled by then.
    EXPECT_THROW(token.WaitForCancel(-1), OperationCanceledException);
    EXPECT_THROW(token.WaitForCancel(0), OperationCanceledException);
    // The waiter may wake before Cancel has returned in the other thread, so that thread must end
    // before Reset.
    canceller.join();
    token.Reset();
    token.WaitForCancel(1);
}

// What a callback works on may be destroyed right after Unregister, also while the token is being cancelled.
TEST(CancellationTokenTest, UnregisterWaitsForARunningCallback) {
    TQsCancellationToken token;
    Event running;
    auto listener = std::make_unique<Listener>();
    std::atomic<bool> ended = false;
    listener->OnCancel = [&] {
        running.Set();
        // Long enough for Unregister to be called while the callback is still at work; if it did
        // not wait, ended would still be false.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ended = true;
    };
    token.Register(listener->Callback());
    // Declared last, so its destructor joins the thread before the token and the flags that it
    // uses go away.
    std::jthread canceller([&] { token.Cancel(); });
    running.Wait();
    token.Unregister(listener->Callback());
    EXPECT_TRUE(ended);
    listener.reset();
}
