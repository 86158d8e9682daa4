#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "hub/HubMessages.h"
#include "json/ObjectSerializer.h"

// Every message is text that ends with this byte.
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

namespace TQsHandshakeProtocol {

std::string WriteRequestMessage(const TQsHandshakeRequestMessage& message);
std::string WriteResponseMessage(const TQsHandshakeResponseMessage& message);
std::optional<TQsHandshakeRequestMessage> TryParseRequestMessage(std::string_view& input);
std::optional<TQsHandshakeResponseMessage> TryParseResponseMessage(std::string_view& input);

}  // namespace TQsHandshakeProtocol

enum class TQsTransferFormat { tfBinary, tfText };

// The hub protocol "json", version 1.
namespace TQsJsonHubProtocol {

inline constexpr std::string_view Name = "json";
inline constexpr std::int32_t Version = 1;
inline constexpr auto TransferFormat = TQsTransferFormat::tfText;
inline bool IsVersionSupported(std::int32_t version) { return version == Version; }

std::string WriteMessage(const TQsHubMessage& message);
// Passes over messages of unknown types.
std::optional<TQsHubMessage> TryParseMessage(std::string_view& input, IQsInvocationBinder& binder);

}  // namespace TQsJsonHubProtocol
