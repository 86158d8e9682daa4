#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "pg/protocol/Request.h"

class ProtocolState;

// Calls a function of the server by its OID, without SQL.
std::optional<Bytes> CallFunction(ProtocolState& protocol, std::uint32_t function, std::span<const FunctionArgument> arguments);
// The same where all arguments and the result are 32-bit integers; a NULL result is 0.
std::int32_t CallIntFunction(ProtocolState& protocol, std::uint32_t function, std::span<const std::int32_t> arguments);

// Large objects: each operation is one round trip, inside a transaction. Failures are those of the server.
class TPgSQLLargeObjectsAPI {
public:
    explicit TPgSQLLargeObjectsAPI(ProtocolState& protocol) : protocol_(protocol) {}

    std::uint32_t LOCreate(std::int32_t mode);                       // the OID of the new object
    std::int32_t LOOpen(std::uint32_t objectId, std::int32_t mode);  // -1 when there is no such object
    std::int32_t LOWrite(std::int32_t descriptor, std::span<const std::byte> from);
    std::size_t LORead(std::int32_t descriptor, std::span<std::byte> to);  // the number of bytes read
    std::int32_t LOSeek(std::int32_t descriptor, std::int32_t offset, std::int32_t whence);
    std::int32_t LOTell(std::int32_t descriptor);
    std::int32_t LOClose(std::int32_t descriptor);
    std::int32_t LOUnlink(std::uint32_t objectId);                          // -1 when there is no such object
    std::int32_t LOTruncate(std::int32_t descriptor, std::int32_t length);  // 0 from servers that cannot

private:
    enum Function { Create, Write, Read, Seek, Tell, Close, Truncate, FunctionCount };

    std::uint32_t Load(Function function);  // its OID; asks the server once for all of them
    std::int32_t Call(Function function, std::initializer_list<std::int32_t> arguments);
    std::int32_t CallFor(std::uint32_t objectId, const std::string& function);

    ProtocolState& protocol_;
    bool loaded_ = false;
    std::array<std::uint32_t, FunctionCount> functions_{};  // 0: the server does not have it
};
