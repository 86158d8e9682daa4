#pragma once

#include <utility>

// Runs a function when its scope is left, be it by an exception or not.
template <class F> class OnExit {
public:
    explicit OnExit(F run) : run_(std::move(run)) {}
    ~OnExit() { run_(); }
    OnExit(const OnExit&) = delete;
    OnExit& operator=(const OnExit&) = delete;

private:
    const F run_;
};
