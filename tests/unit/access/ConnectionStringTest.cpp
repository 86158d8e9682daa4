#include "access/ConnectionString.h"

#include <gtest/gtest.h>

#include <random>

namespace {

enum class Colour { coRed, coGreen, coBlue };
constexpr std::string_view colours[] = {"coRed", "coGreen", "coBlue"};

struct Settings : ConnectionSettings {
    int Level = 1;
    Colour Shade = Colour::coRed;
    bool Fast = false;
    Colour Safety = Colour::coRed;
    bool IsArmoured = false;
    std::string Armour;

    bool operator==(const Settings&) const = default;
};

constexpr TConnectionStringParam Changed(TConnectionStringParam key, void (*change)(TConnectionStringParam&)) {
    change(key);
    return key;
}

constexpr TConnectionStringParam ownKeys[] = {
    Changed(ConnectionKey<&Settings::Shade>("Colour"),
            [](auto& key) {
                key.Members = colours;
                key.MemberPrefix = "co";
            }),
    ConnectionKey<&Settings::Level>("Level"),
};
constexpr std::string_view switches[] = {"Armoured", "Fast"};
constexpr TConnectionStringParam serverKeys[] = {
    ConnectionKey<&Settings::Host>("Data Source", {"Server", "Host"}),
    Changed(ConnectionKey<&Settings::Password>("Password", {"PWD"}), [](auto& key) { key.Secret = true; }),
    Changed(ConnectionKey<&Settings::Port>("Port"), [](auto& key) { key.ImplicitDefault = "5432"; }),
    ConnectionKey<&Settings::Fast>("Fast"),
    Changed(ConnectionKey<&Settings::Safety>("Safety"),
            [](auto& key) {
                key.Members = colours;
                key.OnlyMembers = true;
            }),
    Changed(ConnectionKey<&Settings::Armour>("Armour", {"Plate"}), [](auto& key) { key.Switches = switches; }),
    ConnectionKey<&Settings::IsArmoured>("Armoured", {"IsArmoured"}),
};

class ConnectionStringTest : public testing::Test {
protected:
    // The value of a key, as it is written; or the message of the failure.
    std::string Read(const char* key, std::string_view text, const ConnectionPairs& arguments = {}) const {
        try {
            const auto settings = builder.Read<Settings>(text, arguments);
            const auto* param = builder.ParamByName(key);
            return std::string(param->Get(*param, settings));
        } catch (const EConnectionStringError& error) {
            return error.what();
        }
    }

    const TConnectionStringBuilder builder = TConnectionStringBuilder({ownKeys, serverKeys});
};

TEST_F(ConnectionStringTest, AppliesPairs) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"  Port = 5433 ; Data Source=h ", "Port", "5433"},
        {";;PORT=1;", "Port", "1"},
        {"Host=a;Server=b", "Host", "b"},
        {"Server= \" a;b=\"\"c\"\" \" ", "Host", " a;b=\"c\" "},
        {"Server=\"a,Port=5\"", "Host", "a,Port=5"},
        {"Server=http://a/?port=1&host=b,c", "Host", "http://a/?port=1&host=b,c"},
        {"Server=a/b.php?port=1", "Host", "a/b.php?port=1"},
        {"Server=http://a:b=c@d/e=f", "Host", "http://a:b=c@d/e=f"},
        {"Password=MyPassword:1,a=b&c==;Port=5", "Password", "MyPassword:1,a=b&c=="},
        {"Password=a.b:5432/?DBHost=c&d=e", "Password", "a.b:5432/?DBHost=c&d=e"},  // such tokens are passwords, too
        {"Password=\"secret;Armour=1\"", "Password", "secret;Armour=1"},
        {"Server=a/*b\"c;Port=5", "Host", "a/*b\"c"},
        {"Server=--x", "Host", "--x"},
        {"Colour=coblue", "Colour", "Blue"},
        {"Colour=Green", "Colour", "Green"},
        {"Colour=pink", "Colour", "Red"},
        {"Fast=2.5", "Fast", "True"},
        {"Fast=FALSE", "Fast", "False"},
    };
    for (const auto& [text, key, value] : cases) EXPECT_EQ(Read(key, text), value) << text;
}

TEST_F(ConnectionStringTest, RefusesWhatItCannotRead) {
    const std::string how = ". A connection is written like Server=localhost;Port=5432;Database=shop;User=me;Password=...";
    const std::string noPair = "A piece of the connection string is no pair of name and value" + how;
    const std::string noSeparator =
        "Connection parameters must be separated by semicolons, and each value with an equal sign must stand in double quotes of "
        "its own" +
        how;
    const std::string unknown = "Connection parameter name is unknown: ";
    const std::pair<const char*, std::string> cases[] = {
        {"Port=1;=5", "Connection parameter name missing"},
        {"port=1;PORT=2", "Connection parameter can't be added twice: PORT"},
        {"Port=1;Foo=1", unknown + "Foo" + how},
        {"postgresql://me:secret@here/db?a=b", unknown + "postgresql" + how},
        {"postgresql://me:secret@here/db", noPair},
        {"dbname=shop host=here", unknown + "dbname" + how},
        {"host=here dbname=shop", noSeparator},
        {"Server=here password = secret", noSeparator},
        {"Server=here,Level=5", noSeparator},
        {"Colour=Blue Data  Source=here", noSeparator},
        {"Server=\"a;Port=5",
         "A value in the connection string begins with a double quote. Write one at its end, too, and each quote in "
         "between twice"},
        {"Server=here&pwd:secret", noSeparator},
        {"Server=here,Pasword=secret", noSeparator},
        {"Server=/shop?armoured=1", noSeparator},
        {"Password=secretFast=1", noSeparator},
        {"Password=secret|Armour: 1", noSeparator},
        {"Server=\"here;Armour=1\"", noSeparator},
        {"Passwordsecret==", noPair},
        {"Armour=a;Plate=b", "Connection parameter can't be added twice: Plate"},
        {"Password=secret|Server=here", noSeparator},
        {"Password:secret=", noPair},
        {"Password secret=", noPair},
        {"Password=a;b;b;Port=1", noPair},
        {"Password=a;b=c", "The name behind Password is unknown. A value with a semicolon must stand in double quotes"},
        {"Password='a;b'", noPair},
        {"Port=abc", "Invalid connection parameter or value:\r\n  Port=abc\r\n\"abc\" is an invalid integer"},
        {"Fast=yes", "Invalid connection parameter or value:\r\n  Fast=yes\r\n\"yes\" is not a valid boolean."},
        {"Safety=pink", "Invalid connection parameter or value:\r\n  Safety=pink\r\n\"pink\" is none of coRed, coGreen, coBlue"},
        {"Safety=", "Invalid connection parameter or value:\r\n  Safety=\r\n\"\" is none of coRed, coGreen, coBlue"},
    };
    for (const auto& [text, message] : cases) EXPECT_EQ(Read("Port", text), message);
}

TEST_F(ConnectionStringTest, TakesArgumentsVerbatim) {
    const ConnectionPairs arguments{{"password", " x/*y;\"z=1 "}, {"port", " 5433 "}, {"colour", " Blue "}};
    EXPECT_EQ(Read("Password", "Server=h", arguments), " x/*y;\"z=1 ");
    EXPECT_EQ(Read("Port", "Server=h", arguments), "5433");
    EXPECT_EQ(Read("Colour", "Server=h", arguments), "Blue");
    EXPECT_EQ(Read("Server", "", {{"server", "a=b c=d"}}), "a=b c=d");
    EXPECT_EQ(Read("Port", "Port=1", {{"PORT", "2"}}), "Connection parameter can't be added twice: PORT");
    EXPECT_TRUE(Read("Colour", "", {{"colour", "Blue;Armour=1"}}).starts_with("Connection parameters must be separated"));
}

// Silence would leave a session without the protection that somebody had in mind.
TEST_F(ConnectionStringTest, NeedsTheSwitchOfASetting) {
    const std::string missing = "Armour has no effect without Armoured. Set Armoured as well, to False if it is meant to be off";
    const std::tuple<const char*, ConnectionPairs, std::string> cases[] = {
        {"Armour=steel", {}, missing},
        {"Port=1", {{"plate", "steel"}}, missing},
        {"Armour=steel", {{"ISARMOURED", "False"}}, "steel"},
        {"Armoured=True", {{"plate", "steel"}}, "steel"},
        {"Armour=steel;Fast=True", {}, "steel"},
        {"Fast=0;Armour=steel", {}, "steel"},
        {"Armour=", {}, ""},  // which asks for nothing
    };
    for (const auto& [text, arguments, outcome] : cases) EXPECT_EQ(Read("Armour", text, arguments), outcome) << text;

    // What is written can be read.
    for (const char* text : {"Armoured=False;Armour=steel", "Armour=steel;Armoured=True", "Fast=True;Armour=steel"}) {
        const auto settings = builder.Read<Settings>(text);
        EXPECT_EQ(builder.GetConnectionString(settings), text);
        EXPECT_EQ(builder.Read<Settings>(builder.GetConnectionString(settings)), settings);
    }
}

TEST_F(ConnectionStringTest, DropsOnlyTheUnknownPairsItIsToldTo) {
    const TConnectionStringBuilder tolerant(
        {serverKeys}, [](std::string_view name, std::string_view value) { return name == "DSN" && value.empty(); });
    EXPECT_EQ(tolerant.Read<Settings>("DSN=;Port=1").Port, 1);
    EXPECT_THROW(tolerant.Read<Settings>("DSN=x"), EConnectionStringError);
}

TEST_F(ConnectionStringTest, WritesWhatDiffersFromTheDefaults) {
    EXPECT_EQ(builder.GetConnectionString(Settings()), "");
    const auto settings = builder.Read<Settings>("Server=\"a;b\";Port=5432;Level=2;Colour=coBlue;Fast=False");
    EXPECT_EQ(builder.GetConnectionString(settings), "Colour=Blue;Level=2;Data Source=\"a;b\"");
}

TEST_F(ConnectionStringTest, ReadsBackWhatItWrites) {
    std::mt19937 random(1);
    const std::string_view alphabet = "ab \";=/*'\\-\n\t\x01";
    for (int round = 0; round < 5000; ++round) {
        std::string value;
        for (auto length = random() % 10; length > 0; --length) value += alphabet[random() % alphabet.size()];
        const auto settings = builder.Read<Settings>("Fast=1", {{"Server", value}, {"Port", "5433"}});
        const SecretText text = builder.GetConnectionString(settings);
        ASSERT_EQ(builder.Read<Settings>(text), settings) << std::string_view(text);
    }
}

TEST_F(ConnectionStringTest, HidesSecrets) {
    EXPECT_EQ(builder.HideSecrets("Server=h; pwd=\"a;b\" ;Foo=bar"), "Server=h;pwd=***;Foo=***");
    EXPECT_EQ(builder.HideSecrets("=secret"), "***");
    // Also where nobody expects them.
    const std::pair<const char*, const char*> cases[] = {
        {"https://me:secret@here:80/tunnel", "https://***@here:80/tunnel"},
        {"http://secret@here", "http://***@here"},
        {"http://here/tunnel.php?secret", "http://here/tunnel.php?***"},
        {"me:se@cr/et@here", "***@here"},
        {"-----BEGIN PRIVATE KEY-----", "***"},
        {"MC4CAQAwBQYDK2VwBCIEIJ1hsZ3v/VpguoRK9JLsLMREScVpezJpGXA7rAMcrn9g", "***"},
        // These are none.
        {"me@here", nullptr},
        {"/home/Somebody/of/a/Company/with/a/very/long/name/and/2/folders/more/client", nullptr},
        {"certificates/production/databaseservers/applicationuser/clientkeys/first", nullptr},
        {"../keys/3f79bb7b435b05321651daefd374cdc681dc06faa65e374e38337b88ca046dea.pem", nullptr},
    };
    for (const auto& [value, shown] : cases) EXPECT_EQ(ShowSetting(value), shown ? shown : value);
    EXPECT_EQ(builder.HideSecrets("Server=me:secret@here"), "Server=***@here");
}

}  // namespace
