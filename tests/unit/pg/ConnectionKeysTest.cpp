/*
 * Reads connection strings into PgSettings through one shared builder, writes them back, and looks
 * at the transport that the settings yield. Two tests walk the table PgConnectionKeys itself, so a
 * key added there is checked for its switch and for a name of its own without a change here.
 */
#include "pg/session/ConnectionKeys.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "pg/protocol/Settings.h"

namespace {

const TConnectionStringBuilder builder({PgConnectionKeys});

TEST(ConnectionKeys, LeadToTheSettings) {
    // The keys are given under synonyms and without their spaces, the values in mixed case, as
    // users write them.
    const auto settings = builder.Read<PgSettings>(
        "Host=h;Port=0;User Name=u;SSL Chipher List=c;SSLMode=smverifyfull;Protocol Version=pv20;"
        "UseHttp=0;HttpAuthenticationType=atBearerToken;IPVersion=ivIPBoth;SSHPort=2222;Use SSH=False;Use Unicode=1");
    EXPECT_EQ(settings.Host, "h");
    EXPECT_EQ(settings.SSLOptions.Cipher, "c");
    EXPECT_EQ(settings.SSLMode, TSSLMode::smVerifyFull);
    EXPECT_EQ(settings.ProtocolVersion, TProtocolVersion::pv20);
    EXPECT_EQ(settings.HttpOptions.AuthenticationType, THttpAuthenticationType::atBearerToken);
    EXPECT_EQ(settings.IPVersion, TIPVersion::ivIPBoth);
    EXPECT_EQ(settings.SSHOptions.Port, 2222);
    EXPECT_TRUE(settings.TypeOptions.UseUnicode);
    // Main names come back, such as User ID for User Name, and 0 becomes False. Port=0 leaves no
    // trace, nor does 5432 in the test of the defaults.
    EXPECT_EQ(builder.GetConnectionString(settings),
              "Data Source=h;User ID=u;IP Version=ivIPBoth;SSL Cipher List=c;SSL Mode=smVerifyFull;"
              "Use Http=False;Http Authentication Type=atBearerToken;Use SSH=False;SSH Port=2222;Protocol=pv20;Use Unicode=True");
    EXPECT_THROW(builder.Read<PgSettings>("SSL Mode=require"), EConnectionStringError);
}

// Only the roads that protect a session have switches, which are among them.
TEST(ConnectionKeys, NeedTheSwitchOfTheirRoad) {
    for (const auto& key : PgConnectionKeys) {
        // "SSH Port" gives "SSH", whereas "Use SSH" stays whole, as does a name without a space.
        const std::string road(key.Name.substr(0, key.Name.starts_with("Use ") ? key.Name.npos : key.Name.find(' ')));
        const std::map<std::string, std::string> switches{
            {"SSL", "SSL Mode"}, {"Ignore", "SSL Mode"}, {"Trust", "SSL Mode"},   {"Http", "Use Http"},
            {"SSH", "Use SSH"},  {"Use SSH", "Use SSH"}, {"Use SSL", "SSL Mode"}, {"Use Http", "Use Http"}};
        const auto found = switches.find(road);
        // Only the first switch is compared. A key whose road is not in the map must have none.
        EXPECT_EQ(key.Switches.empty() ? "" : key.Switches.front(), found == switches.end() ? "" : found->second) << key.Name;
    }
    EXPECT_EQ(builder.Read<PgSettings>("SSL Cert=x;UseSSL=False").SSLOptions.Cert, "x");
    // The older on/off key is written back as itself, not turned into an SSL Mode.
    EXPECT_EQ(builder.GetConnectionString(builder.Read<PgSettings>("UseSSL=True")), "Use SSL=True");
}

TEST(ConnectionKeys, Defaults) {
    const auto settings = builder.Read<PgSettings>("Port=5432");
    EXPECT_EQ(builder.GetConnectionString(settings), "");
    EXPECT_EQ(settings.GetTransport().Timeout, 15);
    EXPECT_EQ(settings.GetTransport().Port, 5432);
    EXPECT_EQ(settings.SSHOptions.Port, 22);
}

// Whatever the order of the keys, who asks for a check of the certificate gets it, and an explicit choice holds.
TEST(ConnectionKeys, ChecksOfTheCertificate) {
    const struct {
        const char* Keys;
        bool IgnoresValidity, IgnoresConstraints, Trusts;
        const char* ServerName;
    } cases[] = {
        {"", true, true, false, ""},
        {"SSL Mode=smRequire;Trust Server Certificate=True", true, true, true, ""},
        {"SSL Mode=smRequire;Ignore Server Certificate Validity=False", false, true, false, ""},
        {"SSL Mode=smVerifyCA", false, false, false, ""},
        {"SSL Mode=smVerifyFull;Trust Server Certificate=True", false, false, false, "h"},
        {"Ignore Server Certificate Constraints=True;SSL Mode=smVerifyFull", false, true, false, "h"},
    };
    // smVerifyCA clears both exemptions, and smVerifyFull also hands over the host "h" as the name
    // to check. Trust counts under smRequire but yields to the verifying modes, while an explicit
    // exemption for constraints survives smVerifyFull.
    for (const auto& [keys, ignoresValidity, ignoresConstraints, trusts, serverName] : cases) {
        const auto tls = builder.Read<PgSettings>(keys, {{"Host", "h"}}).GetTransport().SSLOptions;
        EXPECT_EQ(tls.IgnoreServerCertificateValidity, ignoresValidity) << keys;
        EXPECT_EQ(tls.IgnoreServerCertificateConstraints, ignoresConstraints) << keys;
        EXPECT_EQ(tls.TrustServerCertificate, trusts) << keys;
        EXPECT_EQ(tls.ServerName, serverName) << keys;
    }
}

TEST(ConnectionKeys, AreUnique) {
    std::set<std::string_view, LessNoCase> names;
    for (const auto& key : PgConnectionKeys) {
        EXPECT_TRUE(names.insert(key.Name).second) << key.Name;
        // Names and synonyms go into one set that ignores case, so a synonym cannot repeat the
        // name of another key either. Empty synonyms are passed over.
        for (const auto synonym : key.Synonyms) EXPECT_TRUE(synonym.empty() || names.insert(synonym).second) << synonym;
    }
}

}  // namespace
