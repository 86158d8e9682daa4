#include "net/AnswerWait.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

// How many of so many answers were looked for, on a machine where they take this long either way.
int CountLooks(AnswerWait& wait, int answers, AnswerWait::Duration whenLooking, AnswerWait::Duration whenSleeping) {
    int looks = 0;
    for (int i = 0; i < answers; ++i) {
        looks += wait.Looks();
        wait.Add(wait.Looks() ? whenLooking : whenSleeping);
    }
    return looks;
}

}  // namespace

TEST(AnswerWait, KeepsTheFasterWayAndNoticesWhenItChanges) {
    AnswerWait wait;
    EXPECT_GT(CountLooks(wait, 100'000, 35us, 80us), 99'000);
    EXPECT_LT(CountLooks(wait, 100'000, 90us, 60us), 30'000);
    EXPECT_LT(CountLooks(wait, 100'000, 90us, 60us), 1'000);
    EXPECT_GT(CountLooks(wait, 100'000, 35us, 80us), 70'000);
    // Looking gains nothing while the server works for long.
    CountLooks(wait, 20'000, 5ms, 5ms);
    EXPECT_LT(CountLooks(wait, 100'000, 5ms, 5ms), 1'000);
}

TEST(AnswerWait, SleepsWhenSomebodyElseNeedsTheCore) {
    AnswerWait wait;
    EXPECT_EQ(CountLooks(wait, 100, 35us, 80us), 0);  // the server has just been started
    ASSERT_TRUE(wait.Looks());
    wait.LostCore();
    EXPECT_EQ(CountLooks(wait, 900, 35us, 80us), 0);
}
