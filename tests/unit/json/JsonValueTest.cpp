#include <gtest/gtest.h>

#include "json/JsonDeserializer.h"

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
}

TEST(JsonValue, RemembersWhereItWasRead) {
    constexpr std::string_view text = R"( {"a": [1, 2], "b":{}} )";
    const auto value = Read(text);
    const auto& [start, end] = static_cast<const TVkJSONArray&>(*value->FindPair("a")->Value).Source;
    EXPECT_EQ(text.substr(start, end - start), " [1, 2]");
    EXPECT_EQ(text.substr(value->Source.Start, value->Source.End), text.substr(0, text.size() - 1));
}
