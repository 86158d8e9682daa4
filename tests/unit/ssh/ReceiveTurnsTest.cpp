#include "ssh/ReceiveTurns.h"

#include <gtest/gtest.h>

#include <future>

// What a thread waits for may be true for a moment only, such as the right to send between two key exchanges.
TEST(ReceiveTurns, OneThreadReceivesAtATime) {
    ReceiveTurns turns;
    std::atomic<int> receivers = 0, most = 0;
    std::promise<void> begun, end;
    const auto ended = end.get_future().share();
    turns.Start([&](const Deadline&) {
        most = std::max<int>(most, ++receivers);
        if (receivers == 1) {
            begun.set_value();
            ended.wait();
        }
        --receivers;
        return false;
    });
    const auto first = std::async(std::launch::async, [&] {
        std::unique_lock lock(turns.Lock);
        turns.WaitFor(lock, Deadline(-1), [] { return false; });
    });
    begun.get_future().wait();
    {
        std::unique_lock lock(turns.Lock);
        int asked = 0;
        EXPECT_TRUE(turns.WaitFor(lock, Deadline(1000), [&] { return ++asked == 2; }));
    }
    end.set_value();
    first.wait();
    EXPECT_EQ(most, 1);
}
