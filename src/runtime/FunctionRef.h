#pragma once

#include <memory>
#include <type_traits>
#include <utility>

template <class> class FunctionRef;

// Refers to a function for the time of one call, such as a lambda written as its argument. Owns and copies nothing: functions
// that are kept for later are std::functions.
template <class R, class... Args> class FunctionRef<R(Args...)> {
public:
    template <class F>
    requires(!std::is_same_v<std::remove_cvref_t<F>, FunctionRef> && std::is_invocable_r_v<R, F&, Args...>)
        FunctionRef(F&& function)
        : function_(std::addressof(function)), call_([](const void* known, Args... args) -> R {
              auto& called = *static_cast<std::remove_reference_t<F>*>(const_cast<void*>(known));
              return called(std::forward<Args>(args)...);
          }) {}

    R operator()(Args... args) const { return call_(function_, std::forward<Args>(args)...); }

private:
    const void* function_;
    R (*call_)(const void* function, Args... args);
};
