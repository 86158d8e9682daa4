/*
 * Checks a set of enum values, at compile time and at run time, up to the value 63.
 */
#include "runtime/EnumSet.h"

#include <gtest/gtest.h>

namespace {

enum class Status { First, Second, Last = 63 };

}  // namespace

TEST(EnumSet, HoldsSixtyFourMembersInOrder) {
    constexpr EnumSet<Status> all{Status::Last, Status::First};
    static_assert(all.Min() == Status::First && all.Max() == Status::Last && !all.Contains(Status::Second));

    EnumSet<Status> set = all;
    set.Remove(Status::First);
    // Second was never in the set, so removing it must change nothing.
    set.Remove(Status::Second);
    EXPECT_EQ(set, (EnumSet<Status>{Status::Last}));
    EXPECT_EQ(set.Min(), Status::Last);
    set.Remove(Status::Last);
    EXPECT_TRUE(set.IsEmpty());
}
