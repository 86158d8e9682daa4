#pragma once

#include <exception>
#include <utility>

// Runs a function when its scope is left by an exception. That is several times faster than catching the exception and raising
// it again. What the function itself raises is lost.
template <class F> class OnFailure {
public:
    explicit OnFailure(F run) : run_(std::move(run)) {}
    ~OnFailure() {
        if (std::uncaught_exceptions() <= before_) return;
        try {
            run_();
        } catch (const std::exception&) {
            // The first failure is the one to be told.
        }
    }
    OnFailure(const OnFailure&) = delete;
    OnFailure& operator=(const OnFailure&) = delete;

private:
    const F run_;
    const int before_ = std::uncaught_exceptions();
};
