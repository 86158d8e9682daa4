#pragma once

#include <cstdint>
#include <memory>

#include "pg/protocol/Settings.h"
#include "runtime/Bytes.h"

struct TransportPlan;

// Ends what a session is doing, from any thread and without touching the session.
class CancelTarget {
public:
    CancelTarget(std::shared_ptr<const TransportPlan> plan, TSSLMode mode, std::int32_t processId, Bytes key);
    void SendCancelRequest() const;  // connects, asks, disconnects. Raises when the server is not reached

    std::int32_t GetProcessID() const { return processId_; }

private:
    std::shared_ptr<const TransportPlan> plan_;
    TSSLMode mode_;
    std::int32_t processId_;
    Bytes key_;
};
