/*
 * Checks how an aggregate exception builds its message from inner ones, and that a failed
 * VK_ASSERT throws an Exception that can be caught.
 */
#include "runtime/Error.h"

#include <gtest/gtest.h>

TEST(Error, AggregateJoinsTheMessages) {
    const auto message = [](std::vector<std::exception_ptr> inner) {
        return std::string(AggregateException(std::move(inner)).what());
    };
    const auto a = std::make_exception_ptr(Exception("a")), b = std::make_exception_ptr(std::out_of_range("b"));
    const auto empty = std::make_exception_ptr(Exception("")), number = std::make_exception_ptr(1);
    EXPECT_EQ(message({a, b}), "a\r\nb");
    EXPECT_EQ(message({empty, b}), "b");
    // An inner exception that is no std::exception, or a null pointer, adds neither text nor a
    // separator.
    EXPECT_EQ(message({number, nullptr, a}), "a");
    EXPECT_EQ(message({}), "");
}

TEST(Error, AssertionsCanBeCaught) {
    VK_ASSERT(true, "Invalid VType", "MemData");
    try {
        VK_ASSERT(1 > 2, "Invalid VType", "MemData");
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.what(), "Invalid VType (MemData)");
    }
}
