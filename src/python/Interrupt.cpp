#include "python/Interrupt.h"

#include <pthread.h>
#include <unistd.h>

#include <csignal>

namespace {

// Found out once for each thread: two calls of the system would be a good part of what a short statement costs us.
thread_local bool isMainThread = gettid() == getpid();

// A thread that forks is the main one of the child.
[[maybe_unused]] const int forkHandler = pthread_atfork(nullptr, nullptr, [] { isMainThread = true; });

// Whether Ctrl-C is Python's own matter, and not that of a handler of the program's. Only the first interpreter has signals.
bool HasUsualHandler() {
    static constinit LibraryObject usual("_signal", "default_int_handler"), getHandler("_signal", "getsignal");
    if (PyInterpreterState_Get() != PyInterpreterState_Main()) return false;
    return Check(PyObject_CallOneArg(getHandler.Get(), Check(PyLong_FromLong(SIGINT)).Get())).Get() == usual.Get();
}

}  // namespace

Interruptible::Interruptible() : isListening_(isMainThread && !IsInterpreterEnding() && HasUsualHandler()) {}

Interruptible::~Interruptible() {
    if (interrupts_ > 0) PyErr_SetInterrupt();
}

std::unique_lock<std::recursive_timed_mutex> Interruptible::TakeConnection(TPgSQLConnection& connection) {
    std::unique_lock lock(connection.Mutex, std::defer_lock);
    if (IsInterpreterEnding()) {
        // Who has the session may have been ended with it.
        if (!lock.try_lock()) throw Exception("The connection is in use by a thread that has ended with the program");
    } else if (HasSignalCheck()) {
        while (!lock.try_lock_for(std::chrono::milliseconds(100))) CheckSignals();
    } else {
        lock.lock();
    }
    connection_ = &connection;
    return lock;
}

void Interruptible::Check() {
    const int patience = connection_ ? 1 : 0;
    if (interrupts_ <= patience) {
        const WithPython locked(unlocked_);
        if (!PyOS_InterruptOccurred()) return;  // forgets it, too
        ++interrupts_;
    }
    if (interrupts_ <= patience) {
        try {
            return connection_->CancelQuery();  // waits, and so may come here again
        } catch (const std::exception&) {
            if (interrupts_ <= patience) return;  // the server cannot be reached: the next Ctrl-C gives up
        }
    }
    throw OperationCanceledException("The wait was interrupted");
}
