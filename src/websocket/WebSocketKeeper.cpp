#include <algorithm>
#include <chrono>

#include "crypto/Random.h"
#include "websocket/WebSocketClient.h"

// The heart-beat and the watch-dog of the client share a thread: one works while there is a connection, the other one while
// there is none.

using namespace std::chrono_literals;
using enum TQsWebSocketState;

void TQsWebSocketClient::KeepAlive(std::stop_token stop) {
    Lock lock(mutex_);
    const auto beats = [&] { return options_.HeartBeat.Enabled && state_ == sOpen; };
    while (changed_.wait(lock, stop, [&] { return IsLost() || beats(); }) && !stop.stop_requested()) {
        if (IsLost()) {
            Reconnect(lock, stop);
        } else {
            Beat(lock, stop);
        }
    }
}

// Until the connection is no longer open.
void TQsWebSocketClient::Beat(Lock& lock, const std::stop_token& stop) {
    using Clock = std::chrono::steady_clock;
    // A second is the least: the server needs some time to answer.
    const std::chrono::seconds interval(std::max(options_.HeartBeat.Interval, 1));
    const std::chrono::seconds timeout = std::chrono::seconds(options_.HeartBeat.Timeout) + 1s;
    const Connection connection = connection_;
    const auto isOver = [&] { return state_ != sOpen || connection_ != connection; };

    Clock::time_point nextPing = Clock::now() + interval;
    auto deadFrom = Clock::time_point::max();  // unless the first ping without an answer gets one
    std::uint64_t pongs = pongs_;
    while (!stop.stop_requested()) {
        const auto next = std::min(nextPing, deadFrom);
        changed_.wait_until(lock, stop, next, [&] { return isOver() || pongs != pongs_; });
        if (isOver()) return;
        // The answer may lie behind what the program has not read.
        if (std::exchange(pongs, pongs_) != pongs_ || unread_ >= MaxUnread) deadFrom = Clock::time_point::max();
        const auto now = Clock::now();
        if (now < next) continue;

        const bool isDead = now >= deadFrom;
        bool isSent = false;
        nextPing = now + interval;
        lock.unlock();
        try {
            if (isDead) {
                Fail(connection, nullptr);
            } else {
                isSent = TrySendFrame(TQsWebSocketFrameType::ftPing, {});
            }
        } catch (const std::exception&) {
            Report(std::current_exception());
        }
        lock.lock();
        if (isSent) deadFrom = std::min(deadFrom, now + timeout);
    }
}

// Until there is a connection again, the attempts are used up or somebody closes the client.
void TQsWebSocketClient::Reconnect(Lock& lock, const std::stop_token& stop) {
    const auto [enabled, attempts, interval] = options_.WatchDog;
    std::uint32_t random;
    DefaultRandom().Random(std::as_writable_bytes(std::span(&random, 1)));
    std::chrono::milliseconds delay =
        interval < 0 ? std::chrono::milliseconds(1 + random % 5000) : std::chrono::seconds(interval);
    for (int attempt = 1; IsLost(); ++attempt) {
        changed_.wait_for(lock, stop, delay, [&] { return !IsLost(); });
        if (!IsLost() || stop.stop_requested()) return;
        lock.unlock();
        std::exception_ptr error;
        try {
            Connect(stop, true);
        } catch (...) {
            error = std::current_exception();
        }
        lock.lock();
        if (!error || !isWanted_ || state_ == sOpen) return;
        const bool givesUp = attempt == attempts;
        if (givesUp) isWanted_ = false;
        lock.unlock();
        Report(error);
        try {
            if (givesUp) Tell<&TQsWebSocketClientOptions::OnConnectFail>();
        } catch (...) {
            Report(std::current_exception());
        }
        lock.lock();
        if (interval < 0 && delay < 2min) delay += delay / 2;
    }
}
