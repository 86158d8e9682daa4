#pragma once

#include <functional>

#include "pg/session/Connection.h"
#include "python/Boundary.h"

// Lets Ctrl-C end the statement that the main thread waits for, instead of waiting for its end. Python's own handler raises
// KeyboardInterrupt; a program that has set another one decides for itself, after the statement.
class Interruptible {
public:
    Interruptible(TPgSQLConnection& session, WithoutPython& unlocked);
    ~Interruptible();
    Interruptible(const Interruptible&) = delete;
    Interruptible& operator=(const Interruptible&) = delete;

private:
    void Check();

    TPgSQLConnection& session_;
    WithoutPython& unlocked_;
    bool isCancelled_ = false;
    const std::function<void()> check_;
};
