#pragma once

#include "runtime/Sync.h"

// As long as this object lives, every wait of the calling thread ends at `deadline` at the latest, whatever its own time-out
// is: each Deadline takes the limit into account. A limit inside another one can only shorten the time.
class TimeLimit {
public:
    explicit TimeLimit(const Deadline& deadline);
    ~TimeLimit();
    TimeLimit(const TimeLimit&) = delete;
    TimeLimit& operator=(const TimeLimit&) = delete;

private:
    friend class Deadline;

    const Deadline deadline_;
    const TimeLimit* const outer_;
};

const std::function<void()>* GetSignalCheck();  // what SetSignalCheck has set on this thread

// SetSignalCheck until the scope is left.
class WithSignalCheck {
public:
    explicit WithSignalCheck(const std::function<void()>* check) : outer_(GetSignalCheck()) { SetSignalCheck(check); }
    ~WithSignalCheck() { SetSignalCheck(outer_); }
    WithSignalCheck(const WithSignalCheck&) = delete;
    WithSignalCheck& operator=(const WithSignalCheck&) = delete;

    const std::function<void()>* Outer() const { return outer_; }

private:
    const std::function<void()>* const outer_;
};

// For closing what may have lost its peer: the last words get little time, and no signal ends them halfway.
class Farewell {
    const TimeLimit limit_{Deadline(1000)};
    const WithSignalCheck none_{nullptr};
};

// For work that never has to wait, be it that the peer sends without pause or that it takes long to compute: looks now and then
// for what ends a wait. False when the TimeLimit of the thread is over.
bool CheckNowAndThen();
void RaiseWhenLate();  // the same between the steps of a computation; SocketException with the code EAGAIN
