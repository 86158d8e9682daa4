#include "access/ConnectionString.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

constexpr std::string_view colours[] = {"coRed", "coGreen", "coBlue"};
constexpr TConnectionStringParam ownKeys[] = {
    {.Name = "Level",
     .Id = Prop{50},
     .Type = ConnectionKeyType::Integer,
     .Default = "1",
     .Priority = TConnectionStringParamPriority::ppLow},
    {.Name = "Colour",
     .Id = Prop{51},
     .Type = ConnectionKeyType::Enumeration,
     .Default = "coRed",
     .Members = colours,
     .MemberPrefix = "co"},
};
constexpr TConnectionStringParam serverKeys[] = {
    {.Name = "Data Source", .Synonyms = {"Server", "Host"}, .Id = Prop{3}},
    {.Name = "Password", .Synonyms = {"PWD"}, .Id = Prop{2}, .Secret = true},
    {.Name = "Port", .Id = Prop{25}, .Type = ConnectionKeyType::Integer, .Default = "5432", .ImplicitDefault = "0"},
    {.Name = "Fast", .Id = Prop{7}, .Type = ConnectionKeyType::Boolean, .Default = "False"},
    {.Name = "Safety",
     .Id = Prop{8},
     .Type = ConnectionKeyType::Enumeration,
     .Default = "coRed",
     .Members = colours,
     .OnlyMembers = true},
};

class ConnectionStringTest : public testing::Test {
protected:
    ConnectionStringTest() { builder.ApplyDefaults(); }

    std::string Text(int id) const { return values.at(Prop{id}).ToText(); }

    // The message of the failure; empty when there is none.
    std::string Failure(std::string_view text, const NameValues& arguments = {}) {
        try {
            builder.SetConnectionString(text, arguments);
            return {};
        } catch (const EConnectionStringError& error) {
            return error.what();
        }
    }

    std::map<Prop, Variant> values;
    TConnectionStringBuilder builder{{ownKeys, serverKeys},
                                     [this](Prop id) { return values[id]; },
                                     [this](Prop id, const Variant& value) { values[id] = value; }};
};

TEST_F(ConnectionStringTest, AppliesPairs) {
    const std::tuple<const char*, int, const char*> cases[] = {
        {"  Port = 5433 ; Data Source=h ", 25, "5433"},
        {";;PORT=1;", 25, "1"},
        {"Host=a;Server=b", 3, "b"},
        {"Server=\" a;b=\"\"c\"\" \"", 3, "a;b=\"c\""},
        {"Server=a/*;*/b", 3, "a/*;*/b"},
        {"Server=--x", 3, "--x"},
        {"Colour=coblue", 51, "2"},
        {"Colour=Green", 51, "1"},
        {"Colour=pink", 51, "0"},
        {"Fast=2.5", 7, "True"},
        {"Fast=FALSE", 7, "False"},
    };
    for (const auto& [text, id, value] : cases) {
        EXPECT_EQ(Failure(text), "") << text;
        EXPECT_EQ(Text(id), value) << text;
    }
}

TEST_F(ConnectionStringTest, RefusesTheWholeTextAndKeepsTheSettings) {
    const std::pair<const char*, const char*> cases[] = {
        {"Port=1;=5", "Connection parameter name missing"},
        {"port=1;PORT=2", "Connection parameter can't be added twice: PORT"},
        {"Port=1;Foo=1", "Connection parameter name is unknown: Foo"},
        {"postgresql://me:secret@here/db?a=b", "Connection parameter name is unknown: postgresql"},
        {"Server=here password = secret", "Connection parameters must be separated by semicolons"},
        {"Password='a;b'", "Connection parameter name is unknown: b'"},
        {"Port=abc", "Invalid connection parameter or value:\r\n  Port=abc\r\n\"abc\" is an invalid integer"},
        {"Fast=yes", "Invalid connection parameter or value:\r\n  Fast=yes\r\n\"yes\" is not a valid boolean."},
        {"Safety=pink", "Invalid connection parameter or value:\r\n  Safety=pink\r\n\"pink\" is not one of its values"},
        {"Safety=", "Invalid connection parameter or value:\r\n  Safety=\r\n\"\" is not one of its values"},
    };
    builder.SetConnectionString("", {{"Server", " \"x\";Port=9 "}, {"Colour", "Blue"}});
    const auto before = builder.GetConnectionString();
    for (const auto& [text, message] : cases) {
        EXPECT_EQ(Failure(text), message);
        EXPECT_EQ(Text(3), " \"x\";Port=9 ") << text;
        EXPECT_EQ(builder.GetConnectionString(), before) << text;
    }
}

TEST_F(ConnectionStringTest, TakesArgumentsVerbatim) {
    EXPECT_EQ(Failure("Server=h", {{"password", " x/*y;\"z=1 "}, {"port", " 5433 "}, {"colour", " Blue "}}), "");
    EXPECT_EQ(Text(2), " x/*y;\"z=1 ");
    EXPECT_EQ(Text(25), "5433");
    EXPECT_EQ(Text(51), "2");
    EXPECT_EQ(Failure("Port=1", {{"PORT", "2"}}), "Connection parameter can't be added twice: PORT");
}

TEST_F(ConnectionStringTest, DropsOnlyTheUnknownPairsItIsToldTo) {
    builder.ProcessUnknownParam = [](std::string_view name, std::string_view value) { return name == "DSN" && value.empty(); };
    EXPECT_EQ(Failure("DSN="), "");
    EXPECT_EQ(Failure("DSN=x"), "Connection parameter name is unknown: DSN");
}

TEST_F(ConnectionStringTest, WritesWhatDiffersFromTheDefaults) {
    EXPECT_EQ(builder.GetConnectionString(), "");
    builder.SetConnectionString("Server=\"a;b\";Port=0;Level=2;Colour=coBlue;Fast=False");
    EXPECT_EQ(builder.GetConnectionString(), "Colour=Blue;Level=2;Data Source=\"a;b\"");
}

TEST_F(ConnectionStringTest, ReadsBackWhatItWrites) {
    std::mt19937 random(1);
    const std::string_view alphabet = "ab \";=/*'\\-\n\t\x01";
    for (int round = 0; round < 5000; ++round) {
        std::string value;
        for (auto length = random() % 10; length > 0; --length) value += alphabet[random() % alphabet.size()];
        value = Trim(value);
        builder.SetConnectionString("Fast=1", {{"Server", value}, {"Port", "5433"}});
        const std::string text = builder.GetConnectionString();
        builder.SetConnectionString("Server=other");
        builder.SetConnectionString(text);
        ASSERT_EQ(Text(3), value) << text;
        ASSERT_EQ(Text(25), "5433") << text;
        ASSERT_EQ(builder.GetConnectionString(), text);
    }
}

TEST_F(ConnectionStringTest, HidesSecrets) {
    EXPECT_EQ(builder.HideSecrets("Server=h; pwd=\"a;b\" ;Foo=bar"), "Server=h;pwd=***;Foo=***");
    EXPECT_EQ(builder.HideSecrets("=secret"), "***");
}

}  // namespace
