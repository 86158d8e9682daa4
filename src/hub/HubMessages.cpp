#include "hub/HubMessages.h"

#include <fmt/printf.h>

#include "json/ObjectSerializer.h"

namespace {

std::string TextOf(const Variant& value) {
    if (value.IsNull()) return "<null>";
    if (value.Type() != VarType::Object) return value.ToText();
    TJSONTextWriter writer;
    TObjectSerializer::WriteVariantTo(writer, value);
    return writer.GetText();
}
std::string TextOf(const std::string& text) { return text; }

template <class T> std::string Join(const std::vector<T>& items) {
    std::string text;
    for (const T& item : items) {
        if (&item != &items.front()) text += ", ";  // also behind an empty one
        text += TextOf(item);
    }
    return text;
}

std::string Describe(const TQsInvocationMessage& message, const char* name) {
    return fmt::sprintf("%s { InvocationId: \"%s\", Target: \"%s\", Arguments: [ %s ], StreamIds: [ %s ] }", name,
                        message.InvocationId, message.Target, Join(message.Arguments), Join(message.StreamIds));
}

struct Describer {
    std::string operator()(const TQsInvocationMessage& message) const { return Describe(message, "InvocationMessage"); }
    std::string operator()(const TQsStreamInvocationMessage& message) const { return Describe(message, "StreamInvocation"); }
    std::string operator()(const TQsStreamItemMessage& message) const {
        return fmt::sprintf("StreamItem { InvocationId: \"%s\", Item: %s }", message.InvocationId, TextOf(message.Item));
    }
    std::string operator()(const TQsCompletionMessage& message) const {
        return fmt::sprintf("Completion { InvocationId: \"%s\", Error: %s%s }", message.InvocationId,
                            message.Error.empty() ? "<null>" : '"' + message.Error + '"',
                            message.Result ? ", Result: " + TextOf(*message.Result) : "");
    }
    std::string operator()(const TQsCancelInvocationMessage&) const { return "CancelInvocation"; }
    std::string operator()(const TQsPingMessage&) const { return "Ping"; }
    std::string operator()(const TQsCloseMessage&) const { return "Close"; }
    std::string operator()(const TQsInvocationBindingFailureMessage&) const { return "InvocationBindingFailure"; }
    std::string operator()(const TQsStreamBindingFailureMessage&) const { return "StreamBindingFailure"; }
};

}  // namespace

std::string ToString(const TQsHubMessage& message) { return std::visit(Describer(), message); }

void TQsInvocationCaller::Call(const Handler& handler, void* data) {
    try {
        if (handler) handler(*this, data);
    } catch (...) {
    }
}
