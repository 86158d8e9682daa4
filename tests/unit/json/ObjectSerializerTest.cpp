#include "json/ObjectSerializer.h"

#include <gtest/gtest.h>

#include "json/JsonDeserializer.h"

namespace {

enum class TColor : std::uint8_t { clRed, clGreen };

class TAddress : public JsonProperties<TAddress> {
public:
    std::string Street;
    static constexpr std::tuple Properties{Property{"Street", &TAddress::Street}};
};

class TPerson : public JsonProperties<TPerson> {
public:
    std::int32_t Id = 0;
    std::string Name;
    Ref<TAddress> Address;
    static constexpr std::tuple Properties{Property{"Id", &TPerson::Id}, Property{"Name", &TPerson::Name},
                                           Property{"Address", &TPerson::Address}};
};

class TCustomer : public JsonProperties<TCustomer, TPerson> {
public:
    std::uint64_t Number = 0;
    double Balance = 0;
    bool Active = false;
    TColor Color{};
    DateTime Since;
    IntegerNullable Age;
    StringNullable Note;
    DateTimeNullable Left;
    std::vector<std::int32_t> Marks;
    std::vector<DateTime> Visits;
    std::vector<std::string> Tags;
    std::vector<Ref<TAddress>> Others;
    static constexpr std::tuple Properties{
        Property{"Number", &TCustomer::Number}, Property{"Balance", &TCustomer::Balance}, Property{"Active", &TCustomer::Active},
        Property{"Color", &TCustomer::Color},   Property{"Since", &TCustomer::Since},     Property{"Age", &TCustomer::Age},
        Property{"Note", &TCustomer::Note},     Property{"Left", &TCustomer::Left},       Property{"Marks", &TCustomer::Marks},
        Property{"Visits", &TCustomer::Visits}, Property{"Tags", &TCustomer::Tags},       Property{"Others", &TCustomer::Others}};
};

}  // namespace

TEST(ObjectSerializer, ObjectsComeBackEqual) {
    EXPECT_EQ(
        TObjectSerializer::ObjectToText(TCustomer()),
        R"({"Id":0,"Name":"","Address":null,"Number":0,"Balance":0,"Active":false,"Color":0,"Since":"1899-12-30T00:00:00.000",)"
        R"("Age":null,"Note":null,"Left":null,"Marks":[],"Visits":[],"Tags":[],"Others":[]})");

    constexpr std::string_view full =
        R"({"Id":-7,"Name":"A \"b\"","Address":{"Street":"Main"},"Number":18446744073709551615,"Balance":0.30000000000000004,)"
        R"("Active":true,"Color":1,"Since":"2020-01-02T03:04:05.678","Age":5,"Note":"","Left":"1850-06-07T18:00:00.001",)"
        R"("Marks":[1,-2,3],"Visits":[43832.5],"Tags":["x","y"],"Others":[{"Street":"1"},{"Street":"2"}]})";
    const auto customer = TObjectDeserializer::TextToObject<TCustomer>(full);
    EXPECT_EQ(TObjectSerializer::ObjectToText(*customer), full);
    EXPECT_EQ(customer->Address->Street, "Main");
    EXPECT_EQ(customer->Others.size(), 2u);
    EXPECT_EQ(TObjectSerializer::ListToText(std::vector{customer, customer}),
              "[" + std::string(full) + "," + std::string(full) + "]");
    EXPECT_EQ(TObjectDeserializer::TextToList<TCustomer>("[" + std::string(full) + "]").at(0)->Marks.at(2), 3);
}

TEST(ObjectSerializer, RefusesDatesThatWouldBecomeOthers) {
    constexpr double firstDay = 1 - DayOf1899;
    EXPECT_EQ(DateTimeToJSONText({firstDay}), "0001-01-01T00:00:00.000");
    EXPECT_THROW(DateTimeToJSONText({firstDay - 1}), JSONException);
    const DateTime lastDay = EncodeDateTime({9999, 12, 31});
    EXPECT_EQ(DateTimeToJSONText(lastDay), "9999-12-31T00:00:00.000");
    EXPECT_THROW(DateTimeToJSONText({lastDay.Days + 1}), JSONException);
}

TEST(ObjectSerializer, TellsWhichValueDoesNotFit) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"unknown":{"Id":1},"ID":2,"since":"2020-01-02 03:04","Age":null})", ""},
        {R"({"Name":{"$oid":"00FF0102030405060708090A"},"Since":"2020-01-02T03:04:05.12Z"})", ""},
        {R"({"Name":null})", "Data mismatch for property TCustomer.Name"},
        {R"({"Name":5})", "Data mismatch for property TCustomer.Name"},
        {R"({"Address":{"Street":1}})", "Data mismatch for property TAddress.Street"},
        {R"({"Marks":["a"]})", "Data mismatch for property TCustomer.Marks"},
        {R"({"Active":1})", "Data mismatch for property TCustomer.Active"},
        {R"({"Id":1.5})", "\"1.5\" is an invalid integer"},
        {"[]", "JSON is not an object declaration"},
        {"", "JSON is not an object declaration"},
    };
    for (const auto& [text, expected] : cases) {
        std::string error;
        try {
            TObjectDeserializer::TextToObject<TCustomer>(text);
        } catch (const Exception& raised) {
            error = raised.what();
        }
        EXPECT_EQ(error, expected) << text;
    }
    EXPECT_THROW(TObjectDeserializer::TextToObject<TCustomer>(R"({"Id":2147483648})"), ERangeError);
    EXPECT_THROW(TObjectDeserializer::TextToList<TAddress>("[1]"), JSONException);
}

TEST(ObjectSerializer, ConvertsVariants) {
    const std::tuple<std::string_view, JsonType, std::string_view> cases[] = {
        {"null", {VarType::Bool}, "null"},
        {"5", {VarType::Int32}, "5"},
        {"5.0", {VarType::Int32}, "5"},
        {"5.5", {VarType::Int32}, "Unexpected JSON token type 'TVkJSONNumber'. Expected a TVkJSONInt32 type"},
        {"4294967295", {VarType::UInt32}, "4294967295"},
        {R"({"$numberLong":"5"})", {VarType::Int64}, R"({"$numberLong":"5"})"},
        {R"({"$numberLong":"18446744073709551615"})", {VarType::UInt64}, R"({"$numberLong":"18446744073709551615"})"},
        {R"({"$numberLong":"18446744073709551615"})",
         {VarType::Int64},
         "Unexpected JSON token type 'TVkJSONNumber'. Expected a TVkJSONInt64 type"},
        {"1e3", {VarType::Double}, "1000"},
        {"true", {VarType::Bool}, "true"},
        {"\"2020-01-02T03:04:05\"", {VarType::DateTime}, "\"2020-01-02T03:04:05.000\""},
        {"\"today\"", {VarType::DateTime}, "Unexpected JSON token type 'TVkJSONString'. Expected a TVkJSONDateTime type"},
        {"[1,2]", {VarType::Text}, "\"[1,2]\""},
        {"\"a\\\"b\"", {}, "\"a\\\"b\""},
        {R"({"street":"x"})", JsonType::Of<TAddress>(), R"({"Street":"x"})"},
        {"1", JsonType::Of<TAddress>(), "Unexpected JSON token type 'TVkJSONNumber'. Expected a TVkJSONObject type"},
    };
    for (const auto& [text, type, expected] : cases) {
        TJSONTextWriter writer;
        try {
            TObjectSerializer::WriteVariantTo(writer,
                                              TObjectDeserializer::ValueToVariant(*TJSONDeserializer::FromText(text), type));
        } catch (const InvalidDataException& error) {
            writer.WriteRaw(error.what());
        }
        EXPECT_EQ(writer.GetText(), expected) << text;
    }
}
