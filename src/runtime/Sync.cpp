#include "runtime/Sync.h"

#include <pthread.h>
#include <signal.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <system_error>
#include <utility>

#include "runtime/Error.h"
#include "runtime/OnExit.h"
#include "runtime/TimeLimit.h"

Deadline::Deadline(int milliseconds) : limited_(milliseconds >= 0 && milliseconds != std::numeric_limits<int>::max()) {
    if (limited_) end_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}

namespace {

thread_local const TimeLimit* timeLimit = nullptr;
thread_local const std::function<void()>* signalCheck = nullptr;
thread_local std::chrono::steady_clock::time_point lastCheck;  // by CheckNowAndThen; none yet since the last SetSignalCheck

}  // namespace

TimeLimit::TimeLimit(const Deadline& deadline) : deadline_(deadline), outer_(std::exchange(timeLimit, this)) {}
TimeLimit::~TimeLimit() { timeLimit = outer_; }

int Deadline::Left() const {
    constexpr auto never = std::chrono::steady_clock::time_point::max();
    auto end = limited_ ? end_ : never;
    for (const auto* limit = timeLimit; limit; limit = limit->outer_) {
        if (limit->deadline_.limited_) end = std::min(end, limit->deadline_.end_);
    }
    if (end == never) return -1;
    // Rounded up, so that a loop around poll() neither ends early nor spins through the last millisecond.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()).count();
    return left > 0 ? static_cast<int>(left) : 0;
}

void SetSignalCheck(const std::function<void()>* check) {
    signalCheck = check;
    lastCheck = {};
}
const std::function<void()>* GetSignalCheck() { return signalCheck; }
bool HasSignalCheck() { return signalCheck != nullptr; }
void CheckSignals() {
    if (signalCheck) (*signalCheck)();
}

bool CheckNowAndThen() {
    using namespace std::chrono_literals;
    const auto now = std::chrono::steady_clock::now();
    if (lastCheck == decltype(lastCheck){}) lastCheck = now;
    if (now < lastCheck + 50ms) return true;
    lastCheck = now;
    CheckSignals();
    return Deadline(-1).Left() != 0;
}

void RaiseWhenLate() {
    if (!CheckNowAndThen()) throw SocketException("Connection timed out", EAGAIN);
}

void Event::Set() {
    // Notified under the lock: a waiter may destroy the event as soon as it wakes.
    std::lock_guard lock(mutex_);
    set_ = true;
    changed_->notify_all();
}

void Event::Reset() {
    std::lock_guard lock(mutex_);
    set_ = false;
}

bool Event::Wait(int milliseconds, std::stop_token stop) {
    std::stop_callback wake(stop, [this] {
        std::lock_guard lock(mutex_);
        changed_->notify_all();
    });
    std::unique_lock lock(mutex_);
    WaitUntil(*changed_, lock, Deadline(milliseconds), [&] { return set_ || stop.stop_requested(); });
    return set_;
}

void TQsSemaphore::Enter() {
    const std::lock_guard lock(mutex_);
    if (count_++ == 0) owner_ = std::this_thread::get_id();
}

void TQsSemaphore::Leave() {
    const std::lock_guard lock(mutex_);
    if (count_ > 0 && --count_ == 0) changed_->notify_all();
}

void TQsSemaphore::WaitForFree() {
    std::unique_lock lock(mutex_);
    if (owner_ != std::this_thread::get_id()) WaitUntil(*changed_, lock, Deadline(-1), [this] { return count_ == 0; });
}

namespace {

// How many forks lie between the first process and this one.
std::atomic<unsigned> generation = 0;
[[maybe_unused]] const int isCounting =
    pthread_atfork(nullptr, nullptr, [] { generation.fetch_add(1, std::memory_order_relaxed); });

// The finished flag of the WorkerThread that runs on this thread.
thread_local const std::atomic<bool>* currentWorker = nullptr;

}  // namespace

ForkMark::ForkMark() : generation_(generation.load(std::memory_order_relaxed)) {}

bool ForkMark::Inherited() const { return generation_ != generation.load(std::memory_order_relaxed); }

std::jthread StartThread(std::function<void(std::stop_token)> run) {
    // A new thread has the signal mask of the one that starts it.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const OnExit restore([&] { pthread_sigmask(SIG_SETMASK, &before, nullptr); });
    return std::jthread(std::move(run));
}

WorkerThread::WorkerThread(std::function<void(std::stop_token)> run)
    : finished_(std::make_shared<std::atomic<bool>>(false)),
      thread_(StartThread([run = std::move(run), finished = finished_](std::stop_token stop) mutable {
          currentWorker = finished.get();
          try {
              run(std::move(stop));
          } catch (...) {
          }
          run = nullptr;  // what it captured is gone before anybody is told that the thread has finished
          finished->store(true, std::memory_order_release);
      })) {}

WorkerThread::~WorkerThread() {
    if (thread_.IsInherited()) return;  // even letting go of it would touch the memory of a thread that does not exist here
    thread_->request_stop();
    if (IsCurrent()) thread_->detach();
}

void WorkerThread::RequestStop() {
    if (!thread_.IsInherited()) thread_->request_stop();
}

bool WorkerThread::IsFinished() const { return finished_->load(std::memory_order_acquire); }

bool WorkerThread::IsCurrent() const { return currentWorker == finished_.get(); }

std::unique_ptr<WorkerThread> StartIfPossible(std::function<void(std::stop_token)> run) {
    try {
        return std::make_unique<WorkerThread>(std::move(run));
    } catch (const std::system_error&) {
        return nullptr;
    }
}
