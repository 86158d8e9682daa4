#pragma once

#include <memory>

#include "runtime/FunctionRef.h"

// The handlers of an object that run, on whatever threads:
//
//     vio.SetOnClose([this, calls = calls_](TVkVio&) { calls.Run([this] { OnClose(); }); });
//
//     ~Connection() { calls_.End(); }
//
// It is the most derived class that ends them, for they use whatever it has. Copies are one: a call keeps its own, as the handler
// may destroy the object.
class HandlerCalls {
public:
    HandlerCalls();

    void Run(FunctionRef<void()> handler) const;  // not after End
    bool IsWithin() const;                        // one of them is what runs here
    // Returns when none runs, but for one that asks for this itself, or in a forked child at once: it does not have the threads.
    void End() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};
