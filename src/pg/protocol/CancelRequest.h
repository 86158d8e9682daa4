#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "runtime/Bytes.h"
#include "runtime/TimeLimit.h"

struct TransportPlan;

// Ends what a session is doing, from any thread and without touching the session.
class CancelTarget {
public:
    // The key is worth as much as the session, so it is encrypted if the session is.
    CancelTarget(std::shared_ptr<const TransportPlan> plan, bool isSecure, std::int32_t processId, Bytes key);
    void SendCancelRequest() const;  // connects, asks, disconnects. Raises when the server is not reached
    // The same for somebody who wants the statement under way to end: a CancelWatch hears of it.
    void Cancel() const;

    std::int32_t GetProcessID() const { return processId_; }

private:
    friend class CancelWatch;

    std::shared_ptr<const TransportPlan> plan_;
    bool isSecure_;
    std::int32_t processId_;
    Bytes key_;
    mutable std::atomic<std::uint32_t> wishes_ = 0;
};

// Lives while a statement runs, on the thread that runs it. A server that is still taking in values does not hear a request to
// cancel. So whoever sends them has to ask here, and the request is made again each second until the statement has ended.
class CancelWatch {
public:
    explicit CancelWatch(std::shared_ptr<const CancelTarget> target);

    bool IsCancelled() const { return target_ && target_->wishes_ != before_; }

private:
    void Repeat();

    const std::shared_ptr<const CancelTarget> target_;
    const std::uint32_t before_;
    std::chrono::steady_clock::time_point next_{};  // none yet
    const std::function<void()> check_{[this] { Repeat(); }};
    const WithSignalCheck checks_{&check_};
};
