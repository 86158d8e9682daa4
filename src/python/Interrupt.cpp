#include "python/Interrupt.h"

#include <pthread.h>
#include <unistd.h>

#include <csignal>

#include "runtime/TimeLimit.h"

namespace {

// Found out once for each thread: two calls of the system would be a good part of what a short statement costs us.
thread_local bool isMainThread = gettid() == getpid();

// A thread that forks is the main one of the child.
[[maybe_unused]] const int forkHandler = pthread_atfork(nullptr, nullptr, [] { isMainThread = true; });

// Whether SIGINT has arrived since the last call, for Python's own handler. Any handler is called only when the wait has ended.
bool TakeInterrupt() {
    if (!PyOS_InterruptOccurred()) return false;  // forgets it, too
    const PyRef signals(PyImport_ImportModule("_signal"));
    const PyRef handler(signals ? PyObject_CallMethod(signals.Get(), "getsignal", "i", SIGINT) : nullptr);
    const PyRef usual(signals ? PyObject_GetAttrString(signals.Get(), "default_int_handler") : nullptr);
    PyErr_Clear();
    if (handler && handler.Get() == usual.Get()) return true;
    PyErr_SetInterrupt();
    return false;
}

}  // namespace

Interruptible::Interruptible() : check_([this] { Check(); }), outerCheck_(GetSignalCheck()) {
    SetSignalCheck(isMainThread ? &check_ : nullptr);
}

Interruptible::~Interruptible() {
    SetSignalCheck(outerCheck_);
    if (interrupts_ > 0) PyErr_SetInterrupt();
}

std::unique_lock<std::recursive_timed_mutex> Interruptible::TakeSession(TPgSQLConnection& session) {
    std::unique_lock lock(session.Mutex, std::defer_lock);
    if (HasSignalCheck()) {
        while (!lock.try_lock_for(std::chrono::milliseconds(100))) CheckSignals();
    } else {
        lock.lock();
    }
    session_ = &session;
    return lock;
}

void Interruptible::Check() {
    const int patience = session_ ? 1 : 0;
    if (interrupts_ <= patience) {
        const WithPython locked(unlocked_);
        if (!TakeInterrupt()) return;
        ++interrupts_;
    }
    if (interrupts_ <= patience) {
        try {
            return session_->CancelQuery();  // waits, and so may come here again
        } catch (const std::exception&) {
            if (interrupts_ <= patience) return;  // the server cannot be reached: the next Ctrl-C gives up
        }
    }
    throw OperationCanceledException("The wait was interrupted");
}
