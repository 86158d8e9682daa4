#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "runtime/Variant.h"

// The messages of the SignalR hub protocol. Most belong to an invocation.
struct TQsHubInvocationMessage {
    std::string InvocationId;
    std::map<std::string, std::string> Headers = {};
};

// Calls a method of the other side. With an invocation id it answers with a completion.
struct TQsInvocationMessage : TQsHubInvocationMessage {
    std::string Target;  // never empty
    std::vector<Variant> Arguments;
    bool Packed = false;  // the arguments are the elements of one array
    std::vector<std::string> StreamIds = {};
};
// The same for a method that answers with stream items before the completion.
struct TQsStreamInvocationMessage : TQsInvocationMessage {};
struct TQsCancelInvocationMessage : TQsHubInvocationMessage {};

struct TQsStreamItemMessage : TQsHubInvocationMessage {
    Variant Item;
};
struct TQsCompletionMessage : TQsHubInvocationMessage {
    std::string Error;
    std::optional<Variant> Result;  // not together with an error
};

struct TQsPingMessage {};
struct TQsCloseMessage {
    std::string Error;
};

// What came did not fit what the binder expects. The other messages are not affected.
struct TQsInvocationBindingFailureMessage : TQsHubInvocationMessage {
    std::string Target;
    std::exception_ptr BindingFailure;
};
struct TQsStreamBindingFailureMessage {
    std::string Id;
    std::exception_ptr BindingFailure;
};

using TQsHubMessage = std::variant<TQsInvocationMessage, TQsStreamItemMessage, TQsCompletionMessage, TQsStreamInvocationMessage,
                                   TQsCancelInvocationMessage, TQsPingMessage, TQsCloseMessage,
                                   TQsInvocationBindingFailureMessage, TQsStreamBindingFailureMessage>;

// For people: invocations, completions and stream items with their contents, the others by name.
std::string ToString(const TQsHubMessage& message);

// Up to three handlers that are told of something. What they raise is dropped.
class TQsInvocationCaller {
public:
    using Handler = std::function<void(TQsInvocationCaller& sender, void* data)>;
    Handler Handler1, Handler2, Handler3;

    void CallHandler1(void* data) { Call(Handler1, data); }
    void CallHandler2(void* data) { Call(Handler2, data); }
    void CallHandler3(void* data) { Call(Handler3, data); }

private:
    void Call(const Handler& handler, void* data);
};

// The first message of each side.
struct TQsHandshakeRequestMessage {
    std::string Protocol;
    std::int32_t Version = 0;
};
struct TQsHandshakeResponseMessage {
    std::int32_t MinorVersion = 0;
    std::string Error;
};
