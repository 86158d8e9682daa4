#pragma once

#include <algorithm>
#include <array>
#include <chrono>

// How to wait for a short answer: look at the socket for a moment, or go to sleep at once.
//
// Looking saves falling asleep and waking up. How long these take depends on the machine and on what else it does, and a reader
// that looks may also keep a core from the server. So both ways are tried in turns, and the faster one is kept for a while: a
// long one when it is the same as before.
class AnswerWait {
public:
    using Duration = std::chrono::steady_clock::duration;

    bool Looks() const { return looks_; }

    // How long an answer took to come.
    void Add(Duration time) {
        using namespace std::chrono_literals;
        taken_[looks_] += std::min<Duration>(time, 100us);  // a longer query says nothing about waiting
        if (--left_ > 0) return;
        left_ = trialLength;
        if (++trial_ < trialCount) {
            looks_ = !looks_;
        } else if (trial_ == trialCount) {
            looks_ = taken_[true] < taken_[false];
            left_ = looks_ == looked_ ? confirmedLength : keptLength;
            looked_ = looks_;
        } else {
            trial_ = 0;
            taken_ = {};
        }
    }

private:
    static constexpr int trialLength = 16, trialCount = 4, keptLength = 1000, confirmedLength = 10'000;

    std::array<Duration, 2> taken_{};
    bool looks_ = true;
    bool looked_ = false;  // what the last trials said
    int trial_ = 0;
    int left_ = trialLength;
};
