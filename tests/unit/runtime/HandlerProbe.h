#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>

// Watches whether a handler still runs when its object has gone.
class HandlerProbe {
public:
    // The action as a handler, which takes its time at the end.
    template <class Action> auto Watch(Action action) {
        return [this, action](auto&&...) {
            ++begun_;
            try {
                action();
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                action();
            } catch (const std::exception&) {  // that the object is going, for instance
            }
            ++ended_;
        };
    }

    template <class T> void DestroyDuring(std::unique_ptr<T>& object) {
        while (begun_ == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        object.reset();
        EXPECT_EQ(ended_, begun_);
        const int all = begun_;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(begun_, all);
    }

private:
    std::atomic<int> begun_ = 0, ended_ = 0;
};
