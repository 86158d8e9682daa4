#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>

template <class> class EventHandler;

// An event that the program may set at any time, while other threads call it:
//
//     EventHandler<void(const std::exception& error)> OnError;
//
// A call takes the function that is set when it begins, and holds no lock while that runs: the function may set the event anew,
// or destroy the object that has it. Once an event has been cleared, a call that began before may still run, and no later one
// does.
//
// A copy has the function of that moment, so options can hold events. An object whose options may change in part takes that part
// over, and refuses the rest:
//
//     auto allowed = options_;
//     Changeable(allowed) = Changeable(options);  // std::tie of the events
//     if (allowed != options) throw ...
//     Changeable(options_) = Changeable(options);
template <class R, class... Args> class EventHandler<R(Args...)> {
public:
    EventHandler() = default;
    template <class F>
    requires(!std::is_same_v<std::remove_cvref_t<F>, EventHandler> && std::is_constructible_v<std::function<R(Args...)>, F>)
        EventHandler(F&& function) {
        if (std::function<R(Args...)> given(std::forward<F>(function)); given)
            function_ = std::make_shared<const std::function<R(Args...)>>(std::move(given));
    }
    EventHandler(const EventHandler& other) : function_(other.Current()) {}
    EventHandler& operator=(const EventHandler& other) {
        auto function = other.Current();  // then the previous one, which goes without the lock
        const std::lock_guard lock(lock_);
        function_.swap(function);
        return *this;
    }

    explicit operator bool() const { return Current() != nullptr; }
    // Copies of one are the same, and a plain function is the same as itself. Of others nobody knows whether they do the same.
    bool operator==(const EventHandler& other) const {
        using Plain = R (*)(Args...);
        const auto one = Current(), two = other.Current();
        const auto* plain = one ? one->template target<Plain>() : nullptr;
        const auto* otherPlain = two ? two->template target<Plain>() : nullptr;
        return one == two || (plain && otherPlain && *plain == *otherPlain);
    }

    // Returns an empty value when nothing is set.
    R operator()(Args... args) const {
        const auto function = Current();
        return function ? (*function)(std::forward<Args>(args)...) : R();
    }

private:
    std::shared_ptr<const std::function<R(Args...)>> Current() const {
        const std::lock_guard lock(lock_);
        return function_;
    }

    mutable std::mutex lock_;  // never held while a function runs or goes
    std::shared_ptr<const std::function<R(Args...)>> function_;
};
