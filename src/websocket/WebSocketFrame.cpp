#include "websocket/WebSocketFrame.h"

using enum TQsWebSocketFrameType;

namespace {

constexpr std::uint8_t FinalBit = 0x80, MaskBit = 0x80;
constexpr std::uint8_t ExtensionBits = 0x70;            // which say that the payload is compressed, for instance
constexpr std::uint8_t Length16 = 126, Length64 = 127;  // in place of short lengths: the length follows

}  // namespace

void AppendFrame(ByteBuffer& to, TQsWebSocketFrameType type, bool isFinal, std::span<const std::byte> payload,
                 std::span<const std::byte, 4> mask) {
    to.AppendBE<std::uint8_t>((isFinal ? FinalBit : 0) | static_cast<std::uint8_t>(type));
    if (payload.size() < Length16) {
        to.AppendBE<std::uint8_t>(MaskBit | static_cast<std::uint8_t>(payload.size()));
    } else if (payload.size() <= 0xFFFF) {
        to.AppendBE<std::uint8_t>(MaskBit | Length16);
        to.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(payload.size()));
    } else {
        to.AppendBE<std::uint8_t>(MaskBit | Length64);
        to.AppendBE<std::uint64_t>(payload.size());
    }
    to.Append(mask);
    const std::span<std::byte> masked = to.Extend(payload.size());
    for (std::size_t i = 0; i < payload.size(); ++i) masked[i] = payload[i] ^ mask[i % 4];
}

std::optional<WebSocketFrame> WebSocketFrameReader::Next() {
    const std::span<const std::byte> rest = Received.Data();
    if (rest.size() < 2) return std::nullopt;
    const auto first = static_cast<std::uint8_t>(rest[0]), second = static_cast<std::uint8_t>(rest[1]);
    if (second & MaskBit) throw WebSocketException("The client detects a masked frame from the server");
    if (first & ExtensionBits)
        throw WebSocketException("Protocol error: the frame needs an extension that the client does not have");

    const std::size_t lengthSize = second == Length16 ? 2 : second == Length64 ? 8 : 0;
    const std::size_t headSize = 2 + lengthSize;
    if (rest.size() < headSize) return std::nullopt;
    const std::uint64_t size = lengthSize == 2   ? LoadBE<std::uint16_t>(&rest[2])
                               : lengthSize == 8 ? LoadBE<std::uint64_t>(&rest[2])
                                                 : second;
    if (size > MaxPayload) throw WebSocketException("Protocol error: the frame is too large");

    // Control frames are short and may stand between the frames of a message.
    const auto type = static_cast<TQsWebSocketFrameType>(first & 0x0F);
    const bool isFinal = first & FinalBit;
    const bool isValid = type == ftClose || type == ftPing || type == ftPong ? isFinal && lengthSize == 0
                         : type == ftContinue                                ? isInMessage_
                                              : !isInMessage_ && (type == ftText || type == ftBinary);
    if (!isValid) throw WebSocketException("Protocol error: frame type is invalid");
    if (rest.size() - headSize < size) return std::nullopt;

    const auto payload = rest.subspan(headSize, size);
    WebSocketFrame frame{type, isFinal, ToBytes(payload)};
    Received.Drop(headSize + payload.size());
    if (!IsControlFrame(type)) isInMessage_ = !isFinal;
    return frame;
}
