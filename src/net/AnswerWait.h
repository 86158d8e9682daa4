#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

// How to wait for a short answer: look at the socket for a moment, or go to sleep at once.
//
// Looking saves falling asleep and waking up. How long these take depends on the machine and on what else it does, and a reader
// that looks may also keep a core from the server. So both ways are tried in turns, and the faster one is kept for a while,
// twice as long each time it wins again. The first answers of a connection say little: the server process has just been
// started, often on our own core, and fills its caches. We sleep then, to let it work.
class AnswerWait {
public:
    using Duration = std::chrono::steady_clock::duration;

    bool Looks() const { return looks_ && pause_ == 0; }

    // How long an answer took to come.
    void Add(Duration time) {
        using namespace std::chrono_literals;
        pause_ -= pause_ > 0;
        taken_[looks_] += std::min<Duration>(time, 250us);  // a longer query says nothing about waiting
        if (--left_ > 0) return;
        left_ = trialLength;
        if (std::exchange(isNew_, false)) {  // then we look for a while before the trials begin
            looks_ = true;
            left_ *= trialCount;
            return;
        }
        // After the trials one way is kept, then they begin anew.
        if (++trial_ < trialCount) {
            looks_ = !looks_;
        } else if (trial_ == trialCount) {
            Choose(taken_[true] < taken_[false]);
        } else {
            trial_ = 0;
            taken_ = {};
        }
    }

    // We looked for the answer, but it came later. The next answers probably will, too.
    void HasMissed() { pause_ = trialLength; }

    // Another program has got the core while we looked, for a whole time slice.
    void LostCore() {
        trial_ = trialCount;
        Choose(false);
    }

private:
    void Choose(bool looks) {
        kept_ = looks == looked_ ? std::min(kept_ * 2, longestKept) : firstKept;
        looks_ = looked_ = looks;
        left_ = kept_;
    }

    static constexpr int firstAnswers = 100, trialLength = 16, trialCount = 4, firstKept = 1000, longestKept = 16'000;

    std::array<Duration, 2> taken_{};
    bool looks_ = false;
    bool looked_ = true;  // what the last trials said
    int kept_ = firstKept / 2;
    int trial_ = trialCount;
    int left_ = firstAnswers;
    bool isNew_ = true;
    int pause_ = 0;  // so many answers are not looked for
};
