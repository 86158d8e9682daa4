#pragma once

#include <array>
#include <optional>

#include "crypto/ByteUtils.h"
#include "tls/SessionInfo.h"

// The tickets of our own servers. They hold the whole session, encrypted with keys that never leave this process, unless the
// options of a server have it otherwise.

struct TQsSecurityOptions;

struct TSessionTicket {
    TQsSSLSessionInfo Session;
    std::int64_t CreatedAt = 0;  // Unix time
    std::uint32_t AgeAdd = 0;
    Bytes Nonce;
};

struct TTicketKey {
    std::array<std::byte, 16> Name;
    Secret<std::array<std::byte, 16>> Value;
};

// No ticket lives longer than a week (RFC 8446, 4.6.1). It is empty when the client has more certificates than one can hold.
TQsNewSessionTicket CreateSessionTicket(const TQsSSLSessionInfo& session, std::uint8_t number, const TQsSecurityOptions& options);
// Nothing for a ticket that is not ours, was changed, or is too old.
std::optional<TSessionTicket> DecryptSessionTicket(std::span<const std::byte> ticket, const TQsSecurityOptions& options);

// Keys change with the first ticket after a day; tickets of the last ones stay good until the next change.
class TicketKeys {
public:
    TTicketKey Current(std::int64_t now);
    std::optional<TTicketKey> Find(std::span<const std::byte> name);

private:
    // All objects have one lock, for the members below.
    std::optional<TTicketKey> current_, previous_;
    std::int64_t changedAt_ = 0;
};
