#pragma once

#include <array>
#include <mutex>
#include <optional>

#include "crypto/ByteUtils.h"
#include "tls/SessionInfo.h"

// The tickets of our own servers. They hold the whole session, encrypted with keys that never leave this process.

struct TOpenedTicket {
    TQsSSLSessionInfo Session;
    Bytes Nonce;
};

// AgeAdd and Nonce of the result are what the ticket says about itself.
// No ticket lives longer than a week (RFC 8446, 4.6.1).
TQsNewSessionTicket CreateSessionTicket(const TQsSSLSessionInfo& session, std::uint32_t lifetime, std::uint8_t number);
// Nothing for a ticket that is not ours, was changed, or is older than `lifetime` seconds.
std::optional<TOpenedTicket> DecryptSessionTicket(std::span<const std::byte> ticket, std::uint32_t lifetime);

// Keys change with the first ticket after a day; tickets of the last ones stay good until the next change.
class TicketKeys {
public:
    struct Key {
        std::array<std::byte, 16> Name;
        Secret<std::array<std::byte, 16>> Value;
    };

    Key Current(std::int64_t now);
    std::optional<Key> Find(std::span<const std::byte> name);

private:
    std::mutex mutex_;
    std::optional<Key> current_, previous_;
    std::int64_t changedAt_ = 0;
};
