#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "hub/HubMessages.h"
#include "json/ObjectSerializer.h"

// Every message of a text protocol ends with this byte.
inline constexpr char RecordSeparator = '\x1e';

// The types of what the other side sends. An object of the application knows them.
class IQsInvocationBinder {
public:
    struct Parameters {
        std::vector<JsonType> Types;
        bool Packed = false;  // one parameter, an array with elements of the first type
    };

    virtual ~IQsInvocationBinder() = default;
    virtual std::optional<Parameters> GetParameterTypes(std::string_view target) = 0;  // nothing for an unknown method
    virtual JsonType GetReturnType(std::string_view invocationId) = 0;
    virtual JsonType GetStreamItemType(std::string_view invocationId) = 0;
};

// All TryParse operations take the next whole message from the front of the input. Without one they return nothing and leave
// the input. A message that makes no sense raises InvalidDataException, and is gone as well.

// What all text protocols do with their messages, the handshake included.
namespace TQsTextMessageParser {
std::optional<std::string_view> TryParseMessage(std::string_view& input);  // without the separator
}
namespace TQsTextMessageFormatter {
inline void WriteRecordSeparator(std::string& message) { message += RecordSeparator; }
}  // namespace TQsTextMessageFormatter

namespace TQsHandshakeProtocol {

std::string WriteRequestMessage(const TQsHandshakeRequestMessage& message);
std::string WriteResponseMessage(const TQsHandshakeResponseMessage& message);
std::optional<TQsHandshakeRequestMessage> TryParseRequestMessage(std::string_view& input);
std::optional<TQsHandshakeResponseMessage> TryParseResponseMessage(std::string_view& input);

}  // namespace TQsHandshakeProtocol

enum class TQsTransferFormat { tfBinary, tfText };
inline std::string_view ToString(TQsTransferFormat format) { return format == TQsTransferFormat::tfText ? "Text" : "Binary"; }

// How both sides write their messages after the handshake has settled on its name and version. Programs that speak several
// protocols keep them as such, beside that of TQsJsonHubProtocol.
struct TQsHubProtocol {
    std::string_view Name;
    std::int32_t Version;
    TQsTransferFormat TransferFormat;
    std::function<std::string(const TQsHubMessage& message)> WriteMessage;
    std::function<std::optional<TQsHubMessage>(std::string_view& input, IQsInvocationBinder& binder)> TryParseMessage;

    bool IsVersionSupported(std::int32_t version) const { return version == Version; }
};

// The hub protocol "json", version 1.
namespace TQsJsonHubProtocol {

inline constexpr std::string_view Name = "json";
inline constexpr std::int32_t Version = 1;
inline constexpr auto TransferFormat = TQsTransferFormat::tfText;
inline bool IsVersionSupported(std::int32_t version) { return version == Version; }

std::string WriteMessage(const TQsHubMessage& message);
// Passes over messages of unknown types.
std::optional<TQsHubMessage> TryParseMessage(std::string_view& input, IQsInvocationBinder& binder);

inline TQsHubProtocol GetProtocol() { return {Name, Version, TransferFormat, WriteMessage, TryParseMessage}; }

}  // namespace TQsJsonHubProtocol
