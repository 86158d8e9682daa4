/*
 * Checks that an event handler can be replaced, cleared or destroyed while it is being called, and
 * how handlers compare.
 */
#include "runtime/EventHandler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

TEST(EventHandler, MayChangeWhileItIsCalled) {
    std::atomic<int> calls = 0;
    EventHandler<void(int)> event;
    std::jthread caller([&](std::stop_token stop) {
        while (!stop.stop_requested()) event(1);
    });
    // The loop goes on until the other thread has really called handlers, so replacing and calling
    // overlap.
    while (calls < 1000) {
        event = [&calls, payload = std::make_shared<int>(2)](int count) { calls += count * *payload; };
        event = nullptr;
        event = [&calls](int count) { calls += count; };
    }
    event = nullptr;
    EXPECT_FALSE(event);
    // Assigning an empty jthread requests the stop and joins, so no call can still change the
    // count read next.
    caller = {};
    const int before = calls;
    event(1);
    EXPECT_EQ(calls, before);
}

TEST(EventHandler, OutlivesTheObjectThatHasIt) {
    struct Owner {
        EventHandler<std::string(std::string)> OnName;
    };
    std::optional<Owner> owner(std::in_place);
    EXPECT_EQ(owner->OnName("nobody"), "");
    // The handler destroys its own event and then reads its captured suffix, so the call itself
    // must keep the function alive.
    owner->OnName = [&owner, suffix = std::string("a text that is not kept inside the function")](std::string name) {
        owner.reset();
        return name + suffix;
    };
    EXPECT_EQ(owner->OnName("still "), "still a text that is not kept inside the function");
}

TEST(EventHandler, IsTheSameAsItsCopies) {
    struct Options {
        int Port = 0;
        EventHandler<void()> OnEnd;
        bool operator==(const Options&) const = default;
    };
    const Options options{.Port = 1, .OnEnd = [] {}};
    Options other = options;
    EXPECT_EQ(other, options);
    // Both lambdas do nothing, yet they differ: only a copy of the same handler is equal.
    other.OnEnd = [] {};
    EXPECT_NE(other, options);
    other.OnEnd = options.OnEnd;
    EXPECT_EQ(other, options);
    EXPECT_EQ(EventHandler<void()>(std::function<void()>()), nullptr);
}
