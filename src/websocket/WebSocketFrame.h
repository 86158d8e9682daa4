#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "net/ByteQueue.h"
#include "runtime/Error.h"

class WebSocketException : public Exception {
public:
    using Exception::Exception;
};

enum class TQsWebSocketFrameType : std::uint8_t {
    ftContinue = 0,
    ftText = 1,
    ftBinary = 2,
    ftClose = 8,
    ftPing = 9,
    ftPong = 10
};
constexpr bool IsControlFrame(TQsWebSocketFrameType type) { return type >= TQsWebSocketFrameType::ftClose; }

struct WebSocketFrame {
    TQsWebSocketFrameType Type{};
    bool IsFinal = true;
    Bytes Payload;
};

// Appends one frame of a client. The mask hides the payload from proxies; it is new and random for each frame.
void AppendFrame(ByteBuffer& to, TQsWebSocketFrameType type, bool isFinal, std::span<const std::byte> payload,
                 std::span<const std::byte, 4> mask);

// Cuts what a server sends into frames. Anything that breaks the protocol raises WebSocketException.
class WebSocketFrameReader {
public:
    static constexpr std::uint64_t MaxPayload = 256 * 1024 * 1024;

    ByteQueue Received;                    // from the server
    std::optional<WebSocketFrame> Next();  // nothing before all its bytes are there

private:
    bool isInMessage_ = false;
};
