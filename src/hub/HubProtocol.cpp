#include "hub/HubProtocol.h"

#include <algorithm>
#include <span>
#include <utility>

#include "json/JsonDeserializer.h"
#include "runtime/Error.h"

using enum TVkJSONTag;

namespace {

enum MessageType {
    mtInvocation = 1,
    mtStreamItem = 2,
    mtCompletion = 3,
    mtStreamInvocation = 4,
    mtCancelInvocation = 5,
    mtPing = 6,
    mtClose = 7,
};

constexpr auto ErrorOrResult = "Expected either \"Error\" or \"Result\" to be provided, but not both";

std::string Finish(TJSONTextWriter& writer) {
    writer.WriteObjectEnd();
    std::string message = std::move(writer).GetText();
    TQsTextMessageFormatter::WriteRecordSeparator(message);
    return message;
}

[[noreturn]] void RaiseMissing(std::string_view name, const std::string& content = {}) {
    throw InvalidDataException("Missing required property '" + std::string(name) + "'. " + content);
}

// Reads a part of a message. When that fails, it is the message that makes no sense.
template <class Read> auto ReadJson(Read read) {
    try {
        return read();
    } catch (const InvalidDataException&) {
        throw;
    } catch (const Exception& error) {
        throw InvalidDataException("Error reading JSON: \r\n" + std::string(error.what()));
    }
}

// The members of one message, with their errors.
class Members {
public:
    // Passes over members with other names, whatever they hold. A handshake says what it is: there is nothing but members in it.
    Members(std::string_view text, std::span<const std::string_view> names, const std::string& handshake = {}) {
        TJSONTextReader reader(text);
        TVkJSONTag tag = ReadTag(reader);
        if (tag != jtObject) {
            throw InvalidDataException("Unexpected JSON token type '" + std::string(GetTokenString(tag)) +
                                       "'. Expected a JSON Object");
        }
        while ((tag = ReadTag(reader)) != jtObjectEnd) {
            if (tag == jtComma) continue;
            if (tag != jtString && !handshake.empty()) {
                throw InvalidDataException("Unexpected token '" + std::string(GetTokenString(tag)) + "' when reading handshake " +
                                           handshake);
            }
            std::string name = reader.ReadString();
            tag = ReadSeparatedTag(reader);
            if (std::ranges::find(names, name) == names.end()) {
                reader.SkipValue(tag);
            } else {
                object_.AddPair(std::move(name), TJSONDeserializer::FromReader(reader, tag));
            }
        }
    }

    // The last one of exactly that name; nullptr when there is none.
    const TVkJSONValue* Find(std::string_view name) const {
        const TVkJSONValue* found = nullptr;
        for (const auto& pair : object_.Pairs())
            if (pair.Name == name) found = pair.Value.get();
        return found;
    }
    // nullptr, or a value of the kind, else an error.
    const TVkJSONValue* Find(std::string_view name, TVkJSONTag tag) const {
        const TVkJSONValue* value = Find(name);
        if (value && value->Tag != tag) {
            throw InvalidDataException("Expected '" + std::string(name) + "' to be of type " + std::string(GetTokenString(tag)));
        }
        return value;
    }
    std::string Text(std::string_view name) const {
        const TVkJSONValue* value = Find(name, jtString);
        return value ? *value->Text() : "";
    }
    std::string RequireText(std::string_view name, const std::string& content = {}) const {
        std::string text = Text(name);
        if (text.empty()) RaiseMissing(name, content);
        return text;
    }
    std::optional<std::int32_t> Number(std::string_view name) const {
        const TVkJSONValue* value = Find(name, jtNumber);
        return value ? std::optional(ReadJson([&] { return ParseInt32(*value->Text()); })) : std::nullopt;
    }
    std::vector<std::string> Texts(std::string_view name) const {
        std::vector<std::string> texts;
        const TVkJSONValue* value = Find(name, jtArray);
        if (value && !ReadProperty(*value, texts)) {
            throw InvalidDataException("Expected '" + std::string(name) + "' to be of type jtString");
        }
        return texts;
    }
    std::map<std::string, std::string> Headers() const {
        std::map<std::string, std::string> headers;
        const TVkJSONValue* value = Find("headers", jtObject);
        if (!value) return headers;
        for (const auto& pair : static_cast<const TVkJSONObject&>(*value).Pairs()) {
            std::string name = UnescapeJSONString(pair.Name);
            if (pair.Value->Tag != jtString) {
                throw InvalidDataException("Expected header '" + name + "' to be of type jtString");
            }
            headers[std::move(name)] = *pair.Value->Text();
        }
        return headers;
    }

private:
    static TVkJSONTag ReadTag(TJSONTextReader& reader) {
        const TVkJSONTag tag = reader.ReadTag();
        if (tag == jtNone) throw InvalidDataException("Unexpected end when reading JSON");
        return tag;
    }
    // That of the value behind a name.
    static TVkJSONTag ReadSeparatedTag(TJSONTextReader& reader) {
        if (ReadTag(reader) != jtColon) throw JSONException("Invalid value separator");
        return ReadTag(reader);
    }

    TVkJSONObject object_;
};

std::vector<Variant> BindArguments(const TVkJSONArray& values, const IQsInvocationBinder::Parameters& parameters) {
    const auto& [types, isPacked] = parameters;
    const std::size_t count = values.Elements().size();
    if (count != types.size() || (isPacked && count != 1)) {
        throw InvalidDataException("Invocation provides " + std::to_string(count) + " argument(s) but target expects " +
                                   std::to_string(types.size()));
    }
    const auto bind = [&](const TVkJSONArray& from) {
        std::vector<Variant> arguments;
        for (const auto& value : from.Elements()) {
            const JsonType& type = types[isPacked ? 0 : arguments.size()];
            arguments.push_back(TObjectDeserializer::ValueToVariant(*value, type));
        }
        return arguments;
    };
    try {
        if (!isPacked) return bind(values);
        const auto packed = TJSONDeserializer::FromText(values.Elements()[0]->AsString());
        if (packed && packed->Tag == jtArray) return bind(static_cast<const TVkJSONArray&>(*packed));
    } catch (const Exception&) {
    }
    throw InvalidDataException(
        "Error binding arguments. Make sure that the types of the provided values match the types of the hub method being "
        "invoked");
}

template <class Message> TQsHubMessage ParseInvocation(const Members& members, IQsInvocationBinder& binder) {
    Message message;
    message.Headers = members.Headers();
    message.Target = members.RequireText("target");
    message.InvocationId = members.Text("invocationId");
    message.StreamIds = members.Texts("streamIds");
    const auto* arguments = static_cast<const TVkJSONArray*>(members.Find("arguments", jtArray));
    if (!arguments) RaiseMissing("arguments");
    try {
        if (const auto parameters = binder.GetParameterTypes(message.Target)) {
            message.Arguments = BindArguments(*arguments, *parameters);
            message.Packed = parameters->Packed;
        }
    } catch (const std::exception&) {
        return TQsInvocationBindingFailureMessage{
            {message.InvocationId, message.Headers}, message.Target, std::current_exception()};
    }
    return message;
}

std::optional<TQsHubMessage> ParseMessage(std::string_view text, IQsInvocationBinder& binder) {
    static constexpr std::string_view names[] = {"type", "invocationId", "target",  "error",    "streamIds",
                                                 "item", "result",       "headers", "arguments"};
    const Members members = ReadJson([&] { return Members(text, names); });
    const auto type = members.Number("type");
    if (!type) RaiseMissing("type");
    const auto invocation = [&] { return TQsHubInvocationMessage{members.RequireText("invocationId"), members.Headers()}; };
    switch (*type) {
        case mtInvocation:
            return ParseInvocation<TQsInvocationMessage>(members, binder);
        case mtStreamInvocation:
            members.RequireText("invocationId");
            return ParseInvocation<TQsStreamInvocationMessage>(members, binder);
        case mtStreamItem: {
            const TVkJSONValue* item = members.Find("item");
            if (!item) RaiseMissing("item");
            const auto head = invocation();
            try {
                const JsonType itemType = binder.GetStreamItemType(head.InvocationId);
                return TQsStreamItemMessage{head, TObjectDeserializer::ValueToVariant(*item, itemType)};
            } catch (const std::exception&) {
                return TQsStreamBindingFailureMessage{head.InvocationId, std::current_exception()};
            }
        }
        case mtCompletion: {
            TQsCompletionMessage message{invocation(), members.Text("error"), {}};
            const TVkJSONValue* result = members.Find("result");
            if (result && !message.Error.empty()) throw InvalidDataException(ErrorOrResult);
            if (result) {
                const JsonType type = binder.GetReturnType(message.InvocationId);
                message.Result = ReadJson([&] { return TObjectDeserializer::ValueToVariant(*result, type); });
            }
            return message;
        }
        case mtCancelInvocation:
            return TQsCancelInvocationMessage{invocation()};
        case mtPing:
            return TQsPingMessage{};
        case mtClose:
            return TQsCloseMessage{members.Text("error")};
        default:
            return std::nullopt;
    }
}

// Begins each message with its members in the usual order.
class MessageWriter {
public:
    std::string operator()(const TQsInvocationMessage& message) { return Invocation(mtInvocation, message); }
    std::string operator()(const TQsStreamInvocationMessage& message) { return Invocation(mtStreamInvocation, message); }
    std::string operator()(const TQsStreamItemMessage& message) {
        Begin(mtStreamItem, message);
        Value("item", message.Item);
        return Finish(writer_);
    }
    std::string operator()(const TQsCompletionMessage& message) {
        if (message.Result && !message.Error.empty()) throw ArgumentException(ErrorOrResult);
        Begin(mtCompletion, message);
        Text("error", message.Error);
        if (message.Result) Value("result", *message.Result);
        return Finish(writer_);
    }
    std::string operator()(const TQsCancelInvocationMessage& message) {
        Begin(mtCancelInvocation, message);
        return Finish(writer_);
    }
    std::string operator()(const TQsPingMessage&) {
        Begin(mtPing);
        return Finish(writer_);
    }
    std::string operator()(const TQsCloseMessage& message) {
        Begin(mtClose);
        Text("error", message.Error);
        return Finish(writer_);
    }
    std::string operator()(const TQsInvocationBindingFailureMessage&) { Refuse("TQsInvocationBindingFailureMessage"); }
    std::string operator()(const TQsStreamBindingFailureMessage&) { Refuse("TQsStreamBindingFailureMessage"); }

private:
    [[noreturn]] static void Refuse(const char* name) {
        throw InvalidOperationException(std::string("Unsupported message type: ") + name);
    }

    void Begin(MessageType type, const TQsHubInvocationMessage& message = {}) {
        writer_.WriteObjectBegin();
        writer_.WriteName("type");
        writer_.WriteInt(type);
        if (!message.Headers.empty()) {
            writer_.WriteName("headers");
            writer_.WriteObjectBegin();
            for (const auto& [name, value] : message.Headers) Text(name, value, true);
            writer_.WriteObjectEnd();
        }
        Text("invocationId", message.InvocationId);
    }
    void Text(std::string_view name, const std::string& text, bool writeEmpty = false) {
        if (text.empty() && !writeEmpty) return;
        writer_.WriteName(name);
        writer_.WriteString(text);
    }
    void Value(std::string_view name, const Variant& value) {
        writer_.WriteName(name);
        TObjectSerializer::WriteVariantTo(writer_, value);
    }

    std::string Invocation(MessageType type, const TQsInvocationMessage& message) {
        if (message.Target.empty()) throw ArgumentException("Target");
        Begin(type, message);
        Text("target", message.Target);
        writer_.WriteName("arguments");
        writer_.WriteArrayBegin();
        if (message.Packed) writer_.WriteArrayBegin();
        for (const Variant& argument : message.Arguments) TObjectSerializer::WriteVariantTo(writer_, argument);
        if (message.Packed) writer_.WriteArrayEnd();
        writer_.WriteArrayEnd();
        if (!message.StreamIds.empty()) {
            writer_.WriteName("streamIds");
            WriteProperty(writer_, message.StreamIds);
        }
        return Finish(writer_);
    }

    TJSONTextWriter writer_;
};

}  // namespace

std::optional<std::string_view> TQsTextMessageParser::TryParseMessage(std::string_view& input) {
    const std::size_t end = input.find(RecordSeparator);
    if (end == input.npos) return std::nullopt;
    return std::exchange(input, input.substr(end + 1)).substr(0, end);
}

std::string TQsHandshakeProtocol::WriteRequestMessage(const TQsHandshakeRequestMessage& message) {
    TJSONTextWriter writer;
    writer.WriteObjectBegin();
    writer.WriteName("protocol");
    writer.WriteString(message.Protocol);
    writer.WriteName("version");
    writer.WriteInt(message.Version);
    return Finish(writer);
}

std::string TQsHandshakeProtocol::WriteResponseMessage(const TQsHandshakeResponseMessage& message) {
    TJSONTextWriter writer;
    writer.WriteObjectBegin();
    if (!message.Error.empty()) {
        writer.WriteName("error");
        writer.WriteString(message.Error);
    }
    writer.WriteName("minorVersion");
    writer.WriteInt(message.MinorVersion);
    return Finish(writer);
}

std::optional<TQsHandshakeRequestMessage> TQsHandshakeProtocol::TryParseRequestMessage(std::string_view& input) {
    static constexpr std::string_view names[] = {"protocol", "version"};
    const auto text = TQsTextMessageParser::TryParseMessage(input);
    if (!text) return std::nullopt;
    const std::string content = "Message content: " + std::string(*text);
    const Members members(*text, names, "request JSON. " + content);
    std::string protocol = members.RequireText("protocol", content);
    const auto version = members.Number("version");
    if (!version) RaiseMissing("version", content);
    return TQsHandshakeRequestMessage{std::move(protocol), *version};
}

std::optional<TQsHandshakeResponseMessage> TQsHandshakeProtocol::TryParseResponseMessage(std::string_view& input) {
    static constexpr std::string_view names[] = {"type", "error", "minorVersion"};
    const auto text = TQsTextMessageParser::TryParseMessage(input);
    if (!text) return std::nullopt;
    const Members members(*text, names, "response JSON");
    if (members.Find("type")) throw InvalidDataException("Expected a handshake response from the server");
    return TQsHandshakeResponseMessage{members.Number("minorVersion").value_or(0), members.Text("error")};
}

std::string TQsJsonHubProtocol::WriteMessage(const TQsHubMessage& message) { return std::visit(MessageWriter(), message); }

std::optional<TQsHubMessage> TQsJsonHubProtocol::TryParseMessage(std::string_view& input, IQsInvocationBinder& binder) {
    while (const auto text = TQsTextMessageParser::TryParseMessage(input)) {
        if (auto message = ParseMessage(*text, binder)) return message;
    }
    return std::nullopt;
}
