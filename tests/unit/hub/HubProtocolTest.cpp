#include "hub/HubProtocol.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

namespace {

class TPoint : public JsonProperties<TPoint> {
public:
    std::int32_t X = 0, Y = 0;
    static constexpr std::tuple Properties{Property{"x", &TPoint::X}, Property{"y", &TPoint::Y}};
};

class Binder : public IQsInvocationBinder {
public:
    std::optional<Parameters> GetParameterTypes(std::string_view target) override {
        const auto found = methods_.find(target);
        return found == methods_.end() ? std::nullopt : std::optional(found->second);
    }
    JsonType GetReturnType(std::string_view id) override {
        return id == "where" ? JsonType::Of<TPoint>() : JsonType{VarType::Int32};
    }
    JsonType GetStreamItemType(std::string_view) override { return JsonType::Of<TPoint>(); }

private:
    const std::map<std::string, Parameters, std::less<>> methods_ = {
        {"Send", {{{VarType::Int32}, {VarType::Text}}, false}},
        {"Move", {{JsonType::Of<TPoint>()}, false}},
        {"Sum", {{{VarType::Double}}, true}},
    };
};

// What the message says, and what it looks like when it is sent on.
std::string Read(std::string text) {
    Binder binder;
    text += RecordSeparator;
    std::string_view input = text;
    try {
        const auto message = TQsJsonHubProtocol::TryParseMessage(input, binder);
        EXPECT_EQ(input, "");
        if (!message) return "nothing";
        const auto* failure = std::get_if<TQsInvocationBindingFailureMessage>(&*message);
        if (failure) std::rethrow_exception(failure->BindingFailure);
        const auto* itemFailure = std::get_if<TQsStreamBindingFailureMessage>(&*message);
        if (itemFailure) return ToString(*message) + ' ' + itemFailure->Id;
        std::string written = TQsJsonHubProtocol::WriteMessage(*message);
        EXPECT_EQ(written.back(), RecordSeparator);
        written.pop_back();
        return written;
    } catch (const InvalidDataException& error) {
        return error.what();
    }
}

}  // namespace

// Literal texts of the public protocol, every kind of message both ways.
TEST(HubProtocol, MessagesComeBackAsTheyWere) {
    for (
        const char* text : {
            R"({"type":1,"target":"Send","arguments":[42,"Test \"Message\"\u001e"]})",
            R"({"type":1,"headers":{"Foo":"Bar"},"invocationId":"123","target":"Send","arguments":[42,"a"],"streamIds":["1","2"]})",
            R"({"type":1,"target":"Sum","arguments":[[1.5,2]]})",
            R"({"type":2,"invocationId":"123","item":{"x":1,"y":-2}})",
            R"({"type":3,"invocationId":"123"})",
            R"({"type":3,"invocationId":"123","result":42})",
            R"({"type":3,"invocationId":"123","result":null})",
            R"({"type":3,"invocationId":"123","error":"It didn't work!"})",
            R"({"type":4,"invocationId":"123","target":"Move","arguments":[{"x":5,"y":6}]})",
            R"({"type":5,"headers":{"a":"\u0001"},"invocationId":"123"})",
            R"({"type":5,"headers":{"a/\"b\"\u001e":"x"},"invocationId":"123"})",
            R"({"type":6})",
            R"({"type":7})",
            R"({"type":7,"error":"Connection closed because of an error!"})",
        }) {
        EXPECT_EQ(Read(text), text);
    }
}

// Whatever newer servers add means nothing, and need not make sense.
TEST(HubProtocol, PassesOverUnknownMembers) {
    for (const char* extra : {"{}", "[[],{\"a\":[1,{}]}]", "\"},\"", "-1.5", "null", "true", R"({"$ref":"1"})",
                              R"([{"$date":5}])", R"({"$oid":{"$oid":""}})", R"({"type":7})"}) {
        EXPECT_EQ(Read(R"({"type":5,"extra":)" + std::string(extra) + R"(,"invocationId":"1"})"),
                  R"({"type":5,"invocationId":"1"})");
        EXPECT_EQ(Read(R"({"$ref":)" + std::string(extra) + R"(,"type":6})"), R"({"type":6})");
        EXPECT_EQ(Read(R"({"type":6,"extra":)" + std::string(extra) + "}"), R"({"type":6})");
    }
}

// Servers write names as they write texts.
TEST(HubProtocol, UnderstandsEscapedNames) {
    EXPECT_EQ(Read(R"({"t\u0079pe":2,"invocationId":"1","it\u0065m":{"\u0078":1,"y":2}})"),
              R"({"type":2,"invocationId":"1","item":{"x":1,"y":2}})");
}

TEST(HubProtocol, SaysWhatIsWrongWithAMessage) {
    constexpr auto binding =
        "Error binding arguments. Make sure that the types of the provided values match the types of the hub method being "
        "invoked";
    const std::pair<const char*, const char*> cases[] = {
        {R"({"more":{"a":[1]},"invocationId":"1"})", "Missing required property 'type'. "},
        {R"({"type":"1"})", "Expected 'type' to be of type jtNumber"},
        {R"({"type":1.5})", "Error reading JSON: \r\n\"1.5\" is an invalid integer"},
        {R"({"type":99})", "nothing"},
        {R"([1])", "Unexpected JSON token type 'jtArray'. Expected a JSON Object"},
        {"", "Unexpected end when reading JSON"},
        {R"({"type":1)", "Unexpected end when reading JSON"},
        {R"({"type")", "Unexpected end when reading JSON"},
        {R"({"type" 1})", "Error reading JSON: \r\nInvalid value separator"},
        {R"({"type":1,"arguments":[]})", "Missing required property 'target'. "},
        {R"({"type":4,"target":"Send","arguments":[]})", "Missing required property 'invocationId'. "},
        {R"({"type":1,"target":"Send","arguments":[1]})", "Invocation provides 1 argument(s) but target expects 2"},
        {R"({"type":1,"target":"Send","arguments":["a",1]})", binding},
        {R"({"type":1,"target":"Sum","arguments":[1]})", binding},
        {R"({"type":1,"target":"Unknown","arguments":[1]})", R"({"type":1,"target":"Unknown","arguments":[]})"},
        {R"({"type":2,"invocationId":"7","item":1})", "StreamBindingFailure 7"},
        {R"({"type":3,"invocationId":"1","error":"a","result":1})",
         "Expected either \"Error\" or \"Result\" to be provided, but not both"},
        {R"({"type":3,"invocationId":"where","result":{"x":"a"}})",
         "Error reading JSON: \r\nData mismatch for property TPoint.x"},
        {R"({"type":5,"headers":{"a":1},"invocationId":"1"})", "Expected header 'a' to be of type jtString"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(Read(text), expected) << text;

    EXPECT_THROW(TQsJsonHubProtocol::WriteMessage(TQsInvocationMessage()), ArgumentException);
    EXPECT_THROW(TQsJsonHubProtocol::WriteMessage(TQsStreamBindingFailureMessage()), InvalidOperationException);
    for (const double number : {std::nan(""), HUGE_VAL, -HUGE_VAL}) {
        EXPECT_THROW(TQsJsonHubProtocol::WriteMessage(TQsInvocationMessage{{}, "Sum", {Variant(number)}}), JSONException);
    }
}

TEST(HubProtocol, TakesOneMessageAfterTheOther) {
    Binder binder;
    const std::string text = "{\"type\":99}\x1e{\"type\":6}\x1e{\x1e{\"type\":7}\x1e{\"type\":6}";
    std::string_view input = text;
    EXPECT_TRUE(std::holds_alternative<TQsPingMessage>(TQsJsonHubProtocol::TryParseMessage(input, binder).value()));
    EXPECT_THROW(TQsJsonHubProtocol::TryParseMessage(input, binder), InvalidDataException);
    EXPECT_TRUE(std::holds_alternative<TQsCloseMessage>(TQsJsonHubProtocol::TryParseMessage(input, binder).value()));
    EXPECT_FALSE(TQsJsonHubProtocol::TryParseMessage(input, binder));
    EXPECT_EQ(input, "{\"type\":6}");
}

TEST(HubProtocol, ShakesHands) {
    using namespace TQsHandshakeProtocol;
    const std::string request = WriteRequestMessage({"json", 1}), refusal = WriteResponseMessage({1, "no \"x\""});
    EXPECT_EQ(request, "{\"protocol\":\"json\",\"version\":1}\x1e");
    EXPECT_EQ(refusal, "{\"error\":\"no \\\"x\\\"\",\"minorVersion\":1}\x1e");

    std::string_view input = request;
    EXPECT_EQ(TryParseRequestMessage(input)->Protocol, "json");
    input = refusal;
    EXPECT_EQ(TryParseResponseMessage(input)->Error, "no \"x\"");
    input = "{}\x1e{\"type\":6}\x1e{\"version\":1}\x1e{";
    EXPECT_EQ(TryParseResponseMessage(input)->Error, "");
    EXPECT_THROW(TryParseResponseMessage(input), InvalidDataException);
    EXPECT_THROW(TryParseRequestMessage(input), InvalidDataException);
    EXPECT_FALSE(TryParseRequestMessage(input));
    input = "{\"protocol\" \"json\"}\x1e";
    EXPECT_THROW(TryParseRequestMessage(input), JSONException);

    const std::pair<std::string, std::string> wrong[] = {
        {"{\"version\":1}", "Missing required property 'protocol'. Message content: {\"version\":1}"},
        {"{\"protocol\":\"json\"}", "Missing required property 'version'. Message content: {\"protocol\":\"json\"}"},
        {"{[]}", "Unexpected token 'jtArray' when reading handshake request JSON. Message content: {[]}"},
    };
    for (const auto& [text, expected] : wrong) {
        const std::string message = text + RecordSeparator;
        input = message;
        try {
            TryParseRequestMessage(input);
            ADD_FAILURE() << text;
        } catch (const InvalidDataException& error) {
            EXPECT_EQ(error.what(), expected);
        }
    }
}

TEST(HubProtocol, DescribesMessages) {
    EXPECT_EQ(
        ToString(TQsInvocationMessage{{"1"}, "Send", {Variant(""), Variant(std::int32_t{1}), Variant()}, false, {"a", "b"}}),
        R"(InvocationMessage { InvocationId: "1", Target: "Send", Arguments: [ , 1, <null> ], StreamIds: [ a, b ] })");
    EXPECT_EQ(ToString(TQsCompletionMessage{{"1"}, "", {}}), R"(Completion { InvocationId: "1", Error: <null> })");
    EXPECT_EQ(ToString(TQsCompletionMessage{{"1"}, "", Variant(New<TPoint>())}),
              R"(Completion { InvocationId: "1", Error: <null>, Result: {"x":0,"y":0} })");
    EXPECT_EQ(ToString(TQsStreamItemMessage{{"1"}, Variant("x")}), R"(StreamItem { InvocationId: "1", Item: x })");
}
