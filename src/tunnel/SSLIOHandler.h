#pragma once

#include "net/IOHandler.h"

// TLS between the session and whatever transport is below: TCP, an SSH tunnel, an HTTP tunnel.
class TSSLIOHandler final : public TVkIOHandler {
public:
    std::string_view HandlerType() const override { return "ssl"; }
    // Reads the certificates and keys that the options name, so that a wrong file is told before anything is sent.
    std::unique_ptr<Handle> Connect(const TransportPlan& plan, std::stop_token stop) override;
};
