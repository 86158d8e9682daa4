#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

// Forks again and again while another thread does something, and does the same in each child. None may hang: a lock that a thread
// of the parent has taken stays taken in the child for ever.
template <class Action> void ExpectToWorkInForkedChildren(Action action) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer's own allocator may be locked in a forked child";
#endif
    std::atomic<bool> isOver = false;
    std::jthread other([&] {
        while (!isOver) action();
    });
    int status = 0;
    for (int i = 0; i < 50 && status == 0; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);  // ends it when it hangs
            action();
            _exit(0);
        }
        waitpid(child, &status, 0);
    }
    EXPECT_EQ(status, 0);
    isOver = true;
}
