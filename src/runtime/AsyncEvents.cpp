#include "runtime/AsyncEvents.h"

#include <algorithm>
#include <utility>

#include "runtime/Error.h"

void TQsAsyncEventProcessor::Enqueue(std::function<void()> call) { Enqueue(Call{{}, std::move(call)}); }

void TQsAsyncEventProcessor::Enqueue(Method method) {
    if (method.Code) Enqueue(Call{method, [method] { method.Code(method.Data); }});
}

void TQsAsyncEventProcessor::Enqueue(Call call) {
    const std::lock_guard lock(state_->Mutex);
    const bool isMethod = call.Key != Method();
    if (isMethod && std::ranges::find(state_->Waiting, call.Key, &Call::Key) != state_->Waiting.end()) return;
    state_->Waiting.push_back(std::move(call));
    state_->Changed.notify_all();
    if (thread_) return;
    thread_.emplace([state = state_](std::stop_token stop) {
        std::unique_lock lock(state->Mutex);
        while (state->Changed.wait(lock, stop, [&] { return !state->Waiting.empty(); }) && !stop.stop_requested()) {
            {
                const Call next = std::move(state->Waiting.front());
                state->Waiting.pop_front();
                state->Running = next.Key;
                lock.unlock();
                try {
                    next.Run();
                } catch (...) {
                }
            }
            lock.lock();
            state->Running = {};
            ++state->Ended;
            state->Changed.notify_all();
        }
    });
}

void TQsAsyncEventProcessor::Remove(Method method) {
    if (!method.Code) return;
    const auto state = state_;
    std::unique_lock lock(state->Mutex);
    std::erase_if(state->Waiting, [&](const Call& call) { return call.Key == method; });
    if (state->Running != method || thread_->IsCurrent()) return;
    state->Changed.wait(lock, [&, ended = state->Ended] { return state->Ended != ended; });
}

namespace {

constinit std::shared_ptr<TQsAsyncEventProcessor> shared;

std::mutex& SharedMutex() { return ProcessMutex<TQsAsyncEventProcessor>(); }

std::shared_ptr<TQsAsyncEventProcessor> GetShared() {
    const std::lock_guard lock(SharedMutex());
    if (shared && shared->Inherited()) shared = std::make_shared<TQsAsyncEventProcessor>();
    return shared;
}

std::shared_ptr<TQsAsyncEventProcessor> NeedShared() {
    auto processor = GetShared();
    if (!processor) throw Exception("Async event processor must be started");
    return processor;
}

}  // namespace

void InitAsyncEventProcessor() {
    const std::lock_guard lock(SharedMutex());
    if (!shared) shared = std::make_shared<TQsAsyncEventProcessor>();
}

void FreeAsyncEventProcessor() {
    std::shared_ptr<TQsAsyncEventProcessor> ended;  // outside the lock, which a running call may need
    const std::lock_guard lock(SharedMutex());
    ended.swap(shared);
}

void PostAsyncEvent(Method method) { NeedShared()->Enqueue(method); }

void CancelAsyncEvent(Method method) {
    if (const auto processor = GetShared()) processor->Remove(method);
}

void TQsAsyncEvent::Post(std::unique_ptr<TQsAsyncEvent> event, TQsEventCallMode mode) {
    switch (mode) {
        case TQsEventCallMode::ecAsynchronous:
            return NeedShared()->Enqueue([event = std::shared_ptr<TQsAsyncEvent>(std::move(event))] { event->Execute(); });
        case TQsEventCallMode::ecSynchronous:
        case TQsEventCallMode::ecDirectly:
            return event->Execute();
    }
    FailAssertion("Invalid call mode", "AsyncEvents");
}

TQsIntervalProcessor::TQsIntervalProcessor(int interval, std::function<void()> onInterval)
    : state_(std::make_shared<State>()), thread_([state = state_](std::stop_token stop) { Run(*state, stop); }) {
    const std::lock_guard lock(state_->Mutex);
    state_->Interval = interval;
    state_->OnInterval = std::move(onInterval);
    ++state_->Changes;
    state_->Changed.notify_all();
}

void TQsIntervalProcessor::Run(State& state, const std::stop_token& stop) {
    std::unique_lock lock(state.Mutex);
    while (!stop.stop_requested()) {
        const auto isChanged = [&, changes = state.Changes] { return state.Changes != changes; };
        if (state.Interval <= 0 || !state.Enabled || !state.OnInterval) {
            state.Changed.wait(lock, stop, isChanged);
            continue;
        }
        const std::chrono::milliseconds interval(state.Interval);
        if (state.Changed.wait_for(lock, stop, interval, isChanged) || stop.stop_requested()) continue;
        const auto onInterval = state.OnInterval;
        lock.unlock();
        onInterval();
        lock.lock();
    }
}

template <class T> void TQsIntervalProcessor::Set(T State::*member, T value) {
    const std::lock_guard lock(state_->Mutex);
    (*state_).*member = std::move(value);
    ++state_->Changes;
    state_->Changed.notify_all();
}
void TQsIntervalProcessor::SetEnabled(bool enabled) { Set(&State::Enabled, enabled); }
void TQsIntervalProcessor::SetInterval(int milliseconds) { Set(&State::Interval, milliseconds); }
void TQsIntervalProcessor::SetOnInterval(std::function<void()> onInterval) { Set(&State::OnInterval, std::move(onInterval)); }

bool TQsIntervalProcessor::GetEnabled() const {
    const std::lock_guard lock(state_->Mutex);
    return state_->Enabled;
}
int TQsIntervalProcessor::GetInterval() const {
    const std::lock_guard lock(state_->Mutex);
    return state_->Interval;
}
