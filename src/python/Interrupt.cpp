#include "python/Interrupt.h"

#include <unistd.h>

#include <csignal>

#include "net/Socket.h"

namespace {

bool IsMainThread() {
    thread_local const bool answer = gettid() == getpid();
    return answer;
}

// Whether SIGINT has arrived and will raise KeyboardInterrupt as soon as Python code runs again.
bool IsInterruptPending() {
    if (!PyOS_InterruptOccurred()) return false;  // forgets it, too
    PyErr_SetInterrupt();
    const PyRef signals(PyImport_ImportModule("_signal"));
    const PyRef handler(signals ? PyObject_CallMethod(signals.Get(), "getsignal", "i", SIGINT) : nullptr);
    const PyRef usual(signals ? PyObject_GetAttrString(signals.Get(), "default_int_handler") : nullptr);
    PyErr_Clear();
    return handler && handler.Get() == usual.Get();
}

}  // namespace

Interruptible::Interruptible(TPgSQLConnection& session, WithoutPython& unlocked)
    : session_(session), unlocked_(unlocked), check_([this] { Check(); }) {
    if (IsMainThread()) SetSignalCheck(&check_);
}

Interruptible::~Interruptible() { SetSignalCheck(nullptr); }

void Interruptible::Check() {
    if (isCancelled_) return;
    {
        const WithPython locked(unlocked_);
        isCancelled_ = IsInterruptPending();
    }
    if (!isCancelled_) return;
    SetSignalCheck(nullptr);  // for the connection that carries the request
    try {
        session_.CancelQuery();
    } catch (const std::exception&) {
        isCancelled_ = false;  // the next Ctrl-C tries again
    }
    SetSignalCheck(&check_);
}
