#pragma once

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

template <class> class SharedFunction;

// A function that can be compared. It is the same as its copies, and plain functions are the same as themselves. Of others nobody
// knows whether they do the same.
template <class R, class... Args> class SharedFunction<R(Args...)> {
    using Plain = R (*)(Args...);

public:
    SharedFunction() = default;
    SharedFunction(std::nullptr_t) {}
    template <class F>
    requires(!std::is_same_v<std::remove_cvref_t<F>, SharedFunction> && std::is_invocable_r_v<R, F&, Args...>)
        SharedFunction(F function)
        : function_(std::make_shared<const std::function<R(Args...)>>(std::move(function))) {}

    explicit operator bool() const { return function_ && *function_; }
    R operator()(Args... args) const { return (*function_)(std::forward<Args>(args)...); }

    bool operator==(const SharedFunction& other) const {
        if (!*this || !other) return !*this && !other;
        const auto plain = GetPlain();
        return function_ == other.function_ || (plain && plain == other.GetPlain());
    }

private:
    Plain GetPlain() const {
        const auto* plain = function_->template target<Plain>();
        return plain ? *plain : nullptr;
    }

    std::shared_ptr<const std::function<R(Args...)>> function_;
};
