#include <gtest/gtest.h>

#include <sstream>

#include "json/JsonDeserializer.h"
#include "json/JsonSerializer.h"

namespace {

std::unique_ptr<TVkJSONObject> Read(std::string_view text) {
    return std::unique_ptr<TVkJSONObject>(static_cast<TVkJSONObject*>(TJSONDeserializer::FromText(text).release()));
}

}  // namespace

TEST(JsonValue, KnowsItsPath) {
    const auto root = Read(R"({"a":[1,{"b":{"$regex":"x","$options":"i"}},3],"c":{"d":4}})");
    const TVkJSONValue* options = root->FindValueByPath("A.1.b.OPTIONS");
    ASSERT_TRUE(options);
    EXPECT_EQ(options->AsString(), "i");
    EXPECT_EQ(options->Path(), "a.1.b.options");
    EXPECT_EQ(root->FindValueByPath("D")->AsString(), "4");  // a member of that name, wherever it is
    EXPECT_EQ(root->FindValueByPath("options"), nullptr);

    auto& array = static_cast<TVkJSONArray&>(*root->FindPair("a")->Value);
    const TVkJSONValue* last = array.Elements()[2].get();
    array.RemoveElement(*array.Elements()[0]);
    EXPECT_EQ(last->Path(), "a.1");
    root->RemovePair(*root->FindPair("a"));
    EXPECT_EQ(root->FindPair("c")->Value->Path(), "c");

    TVkJSONObject around;
    int context = 0;
    around.SetObjectContext(&context);
    const auto& inside = *around.AddPair("root", root->Clone()).Value;
    EXPECT_EQ(static_cast<const TVkJSONObject&>(inside).FindValueByPath("root.c.d")->Path(), "root.c.d");
    EXPECT_EQ(static_cast<const TVkJSONObject&>(inside).FindValueByPath("d")->ObjectContext(), &context);
    EXPECT_THROW(around.AddPair("x", nullptr), JSONException);
}

TEST(JsonValue, IsCopiedAssignedAndCompared) {
    constexpr std::string_view text =
        R"({"a":[1,"x",{"$code":"f","$scope":{"n":1.5}}],"b":{"$binary":"AAEC","$type":"3"},"c":{"$numberLong":"5"}})";
    const auto value = Read(text);
    const auto member = value->FindPair("a")->Value->Clone();
    EXPECT_EQ(member->Parent(), nullptr);
    EXPECT_EQ(member->Path(), "a");
    const auto copy = value->Clone();
    EXPECT_EQ(copy->AsString(), text);
    EXPECT_TRUE(copy->IsEqual(*value));

    EXPECT_TRUE(Read(R"({"x":1})")->IsEqual(*Read(R"({"x":2})")));  // the shape alone
    EXPECT_FALSE(Read(R"({"x":1,"y":2})")->IsEqual(*Read(R"({"y":2,"x":1})")));
    EXPECT_FALSE(Read(R"({"x":[1]})")->IsEqual(*Read(R"({"x":[1,2]})")));

    const auto target = Read(R"({"a":1,"b":2,"c":[1,2]})");
    target->Assign(*Read(R"({"a":5,"d":6,"c":[7]})"));
    EXPECT_EQ(target->AsString(), R"({"a":5,"b":2,"c":[7,2]})");
    EXPECT_THROW(target->Assign(*Read(R"({"a":"text"})")), InvalidOperationException);
    const auto texts = Read(R"({"a":"x","b":"y"})");  // which take numbers
    texts->Assign(*Read(R"({"a":-1.5e3,"b":{"$numberDecimal":"1.50"}})"));
    EXPECT_EQ(texts->AsString(), R"({"a":"-1.5e3","b":"1.50"})");
}

TEST(JsonValue, MembersStayWhereTheyAre) {
    const auto object = Read(R"({"a":1,"b":2,"c":3})");
    TVkJSONPair* const last = object->FindPair("c");
    for (int i = 0; i < 100; ++i) object->AddPair("more", std::make_unique<TVkJSONNull>());
    object->RemovePair(*object->FindPair("a"));
    EXPECT_EQ(object->FindPair("c"), last);

    last->Value = std::make_unique<TVkJSONString>("new");
    EXPECT_EQ(last->Value->Parent(), object.get());
    EXPECT_EQ(last->Value->Path(), "c");
    last->Name = "d";
    EXPECT_EQ(object->FindValueByPath("D"), last->Value.get());
    EXPECT_THROW(last->Value = nullptr, JSONException);
}

TEST(JsonValue, RemembersWhereItWasRead) {
    constexpr std::string_view text = R"( {"a": [1, 2], "b":{}} )";
    const auto value = Read(text);
    const auto& [start, end] = static_cast<const TVkJSONArray&>(*value->FindPair("a")->Value).Source;
    EXPECT_EQ(text.substr(start, end - start), " [1, 2]");
    EXPECT_EQ(text.substr(value->Source.Start, value->Source.End), text.substr(0, text.size() - 1));

    const std::string bson(AsText(TJSONSerializer::ToBinary(*value)));
    for (const bool isBinary : {false, true}) {
        std::istringstream stream("12345" + (isBinary ? bson : std::string(text)));
        stream.seekg(5);
        const auto read = isBinary ? TJSONDeserializer::FromBinaryStream(stream) : TJSONDeserializer::FromStream(stream);
        const auto& source = static_cast<const TVkJSONObject&>(*read).Source;
        EXPECT_EQ(source.Start, 5);
        EXPECT_EQ(source.End, static_cast<std::int64_t>(4 + (isBinary ? bson.size() + 1 : text.size())));
        EXPECT_EQ(read->Size, isBinary ? static_cast<std::int32_t>(bson.size()) : 0);
    }
}
