#pragma once

#include <functional>

#include "pg/session/Connection.h"
#include "python/Boundary.h"
#include "runtime/TimeLimit.h"

// Gives the interpreter lock back, and lets Ctrl-C end whatever the main thread waits for meanwhile. The first Ctrl-C asks the
// server to cancel its work, when there is some; the second one gives up the wait and the session. Python's own handler then
// raises KeyboardInterrupt. A program with a handler of its own decides for itself, after the wait: Python tells it once.
//
// No Python code runs while this object lives, nor does anything that could start the collector: it might use the very session
// that is busy.
class Interruptible {
public:
    Interruptible();
    ~Interruptible();
    Interruptible(const Interruptible&) = delete;
    Interruptible& operator=(const Interruptible&) = delete;

    WithoutPython& Unlocked() { return unlocked_; }

    // Locks the session for this thread. Before that, Ctrl-C finds nothing to cancel.
    std::unique_lock<std::recursive_timed_mutex> TakeConnection(TPgSQLConnection& connection);

private:
    void Check();

    const bool isListening_;  // found out before the interpreter lock is given back
    WithoutPython unlocked_;
    TPgSQLConnection* connection_ = nullptr;  // once it has been taken
    int interrupts_ = 0;
    const std::function<void()> check_{[this] { Check(); }};
    const WithSignalCheck checks_{isListening_ ? &check_ : nullptr};
};
