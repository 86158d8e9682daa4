#include "pg/session/ConnectionKeys.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "net/ConnectionOptions.h"
#include "pg/session/PropertyIds.h"
#include "pg/protocol/Protocol.h"

namespace {

template <class Enum> std::int64_t Ordinal(Enum member) { return static_cast<std::int64_t>(member); }

TEST(ConnectionKeys, LeadToTheSettingsOfTheConnection) {
    std::map<Prop, Variant> values;
    TConnectionStringBuilder builder(
        {TransportConnectionKeys, PgConnectionKeys}, [&](Prop id) { return values[id]; },
        [&](Prop id, const Variant& value) { values[id] = value; });
    builder.ApplyDefaults();
    EXPECT_EQ(builder.GetConnectionString(), "");
    EXPECT_EQ(values[Prop::prConnectionTimeout].ToInt64(), 15);
    EXPECT_EQ(values[Prop::prIPVersion].ToInt64(), Ordinal(TIPVersion::ivIPv4));
    EXPECT_EQ(values[PgProp::prProtocolVersion].ToInt64(), Ordinal(TProtocolVersion::pvAuto));

    builder.SetConnectionString(
        "Host=h;Port=0;User Name=u;SSL Chipher List=c;SSLMode=smverifyfull;Protocol Version=pv20;"
        "HttpAuthenticationType=atBearerToken;IPVersion=ivIPBoth");
    EXPECT_EQ(values[Prop::prSSLCipherList].ToText(), "c");
    EXPECT_EQ(values[PgProp::prSSLMode].ToInt64(), Ordinal(TSSLMode::smVerifyFull));
    EXPECT_EQ(values[PgProp::prProtocolVersion].ToInt64(), Ordinal(TProtocolVersion::pv20));
    EXPECT_EQ(values[Prop::prHttpAuthenticationType].ToInt64(), Ordinal(THttpAuthenticationType::atBearerToken));
    EXPECT_EQ(values[Prop::prIPVersion].ToInt64(), Ordinal(TIPVersion::ivIPBoth));
    EXPECT_EQ(builder.GetConnectionString(),
              "Data Source=h;User ID=u;IP Version=ivIPBoth;SSL Cipher List=c;SSL Mode=smVerifyFull;"
              "Http Authentication Type=atBearerToken;Protocol=pv20");
    EXPECT_THROW(builder.SetConnectionString("SSL Mode=require"), EConnectionStringError);
}

TEST(ConnectionKeys, AreUnique) {
    std::set<std::string_view, LessNoCase> names;
    std::set<Prop> ids;
    for (const auto table : {TransportConnectionKeys, PgConnectionKeys}) {
        for (const auto& key : table) {
            EXPECT_TRUE(ids.insert(key.Id).second) << key.Name;
            EXPECT_TRUE(names.insert(key.Name).second) << key.Name;
            for (const auto synonym : key.Synonyms) EXPECT_TRUE(synonym.empty() || names.insert(synonym).second) << synonym;
        }
    }
}

}  // namespace
