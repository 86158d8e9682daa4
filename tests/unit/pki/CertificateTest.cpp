/*
 * Checks how distinguished names are compared and shown, what is read from certificates, who
 * signed them, how they are imported from PEM and DER, and which hosts they are issued for. Names
 * are built in memory, while certificates come as files through TestCertificates, picked by file
 * name. Where it can, a test takes the expected value from elsewhere: the expiry from openssl, the
 * authority key identifier from the root's own certificate. Errors are compared by code through
 * CodeOf, which gives seSuccess when nothing was thrown.
 */
#include "pki/Certificate.h"

#include <fstream>

#include "TestCertificates.h"
#include "crypto/QsError.h"
#include "pki/DistinguishedName.h"
#include "unit/crypto/CodeOf.h"

namespace {

// Encodes the attributes as DER and decodes them again, so the tests go through the real decoder.
// Every attribute gets a SET of its own, in the order given, and kind is the string type of all
// values in the name.
TQsDistinguishedName MakeName(std::initializer_list<std::pair<const char*, const char*>> attributes,
                              std::uint8_t kind = DerTag::Utf8String) {
    Bytes names;
    for (const auto& [oid, value] : attributes) {
        const Bytes name = Der(DerTag::Set, Der(DerTag::Sequence, {DerOid(oid), Der(kind, AsBytes(std::string_view(value)))}));
        names.insert(names.end(), name.begin(), name.end());
    }
    return TQsDistinguishedName::Decode(Der(DerTag::Sequence, names));
}

}  // namespace

TEST(DistinguishedName, ComparesAsPeopleReadIt) {
    const auto name = MakeName({{"2.5.4.10", "Acme  Inc"}, {"2.5.4.8", "Utah"}, {"2.5.4.3", "db"}});
    // The text keeps the order and both spaces of "Acme  Inc"; the looser rules below belong to
    // Equals alone.
    EXPECT_EQ(name.GetText(), "O=Acme  Inc; S=Utah; CN=db");
    EXPECT_EQ(name.GetDisplayText(), "db");
    EXPECT_EQ(name.GetValueByOId("2.5.4.8"), "Utah");
    EXPECT_EQ(CodeOf([&] { name.GetValueByOId("2.5.4.6"); }), TQsErrorCode::seDistinguishedNameNotFound);

    // Case, spaces at the ends, the length of a run of spaces and the string type make no
    // difference: "Acme  Inc" as UTF-8 equals " acme inc" as PrintableString.
    EXPECT_TRUE(
        name.Equals(MakeName({{"2.5.4.10", " acme inc"}, {"2.5.4.8", "UTAH"}, {"2.5.4.3", "DB "}}, DerTag::PrintableString)));
    EXPECT_FALSE(name.Equals(MakeName({{"2.5.4.8", "Utah"}, {"2.5.4.10", "Acme Inc"}, {"2.5.4.3", "db"}})));  // the order
    // A run of spaces shrinks but does not vanish, so "AcmeInc" stays another name.
    EXPECT_FALSE(name.Equals(MakeName({{"2.5.4.10", "AcmeInc"}, {"2.5.4.8", "Utah"}, {"2.5.4.3", "db"}})));
    // A value may contain whatever a joined text would use as separators. One attribute that looks
    // like two must not equal two, so attributes have to be compared one by one or with their
    // bounds kept.
    EXPECT_FALSE(MakeName({{"2.5.4.3", "a;2.5.4.3=1:b"}}).Equals(MakeName({{"2.5.4.3", "a"}, {"2.5.4.3", "b"}})));
    EXPECT_FALSE(MakeName({{"2.5.4.3", "db"}}).Equals(MakeName({{"2.5.4.10", "db"}})));
    // Without a common name the unit is shown rather than the organization, and a country if there
    // is nothing else.
    EXPECT_EQ(MakeName({{"2.5.4.10", "Acme"}, {"2.5.4.11", "Data"}}).GetDisplayText(), "Data");
    EXPECT_EQ(MakeName({{"2.5.4.6", "DE"}}).GetDisplayText(), "DE");
}

TEST(Certificate, SaysWhatOpenSSLSays) {
    const auto certificate = TestCertificates::Load("limited_names");
    EXPECT_EQ(certificate->GetSubjectName().GetText(), "O=Test; CN=limited_names");
    EXPECT_EQ(certificate->GetIssuerName().GetText(), "O=Test; CN=root");
    EXPECT_EQ(certificate->GetVersion(), 3);
    const auto& extensions = certificate->GetExtensions();
    EXPECT_TRUE(extensions.Constraints->IsCA);
    EXPECT_EQ(extensions.KeyUsages, TQsCertificateExtensions::kuKeyCertSign | TQsCertificateExtensions::kuCRLSign);
    EXPECT_EQ(extensions.NamesAllowed->Permitted.at(0).Value, "example.com");
    // The identifier that names the issuer's key has to be the very one the root gives for its own
    // key.
    EXPECT_EQ(extensions.AuthorityKeyId, TestCertificates::Load("root")->GetExtensions().SubjectKeyId);
    EXPECT_TRUE(extensions.UnknownCritical.empty());

    const auto server = TestCertificates::Load("revoked");
    EXPECT_EQ(server->GetExtensions().CRLDistributionPoints, std::vector<std::string>{"http://localhost:1/root.crl"});
    EXPECT_EQ(server->GetExtensions().ExtendedKeyUsages->Purposes, std::vector<std::string>{"1.3.6.1.5.5.7.3.1"});
    EXPECT_EQ(TestCertificates::Load("unknown_critical")->GetExtensions().UnknownCritical, std::vector<std::string>{"1.2.3.4"});
    // Zero is a real limit, a CA that may have no further CA below it, and must not be read as no
    // limit.
    EXPECT_EQ(TestCertificates::Load("short_path")->GetExtensions().Constraints->PathLength, 0);

    // The dates, as seconds, from the command that made them.
    const std::string command = "date -u +%s -d \"$(openssl x509 -noout -enddate -in '" +
                                TestCertificates::GetFileName("expired.crt") + "' | cut -d= -f2)\"";
    // The shell turns openssl's end date into seconds, so the expected value does not pass through
    // our own date parsing. If the command prints no number, fscanf does not return 1 and the test
    // fails there.
    FILE* output = popen(command.c_str(), "r");
    long long notAfter = 0;
    EXPECT_EQ(fscanf(output, "%lld", &notAfter), 1);
    pclose(output);
    EXPECT_EQ(TestCertificates::Load("expired")->GetNotAfter(), notAfter);
}

TEST(Certificate, KnowsItsIssuerByTheSignature) {
    const auto root = TestCertificates::Load("root"), other = TestCertificates::Load("other_root");
    for (const char* name : {"rsa2048", "signed_pss", "signed_sha1", "signed_md5"}) {
        EXPECT_TRUE(TestCertificates::Load(name)->IsSignedBy(root->GetKey())) << name;
        EXPECT_FALSE(TestCertificates::Load(name)->IsSignedBy(other->GetKey())) << name;
    }
    // The element type is std::string because "signed_" + key would not compile with two C
    // strings.
    for (const std::string key : {"p384", "p521", "ed25519", "rsapss"}) {
        const auto server = TestCertificates::Load("signed_" + key);
        EXPECT_TRUE(server->IsSignedBy(TestCertificates::Load("root_" + key)->GetKey())) << key;
        // A key that does not fit has to give false; an exception from IsSignedBy would fail the
        // test as well.
        EXPECT_FALSE(server->IsSignedBy(root->GetKey())) << key;
        EXPECT_FALSE(server->IsSignedBy(other->GetKey())) << key;
    }
    EXPECT_FALSE(TestCertificates::Load("changed_signature")->IsSignedBy(root->GetKey()));
    EXPECT_TRUE(root->GetIsSelfSigned());
    EXPECT_TRUE(TestCertificates::Load("self_signed")->GetIsSelfSigned());
    EXPECT_FALSE(TestCertificates::Load("rsa2048")->GetIsSelfSigned());
}

TEST(Certificate, ReadsFilesOfOneAndOfMany) {
    const auto chain = TestCertificates::LoadChain("through_intermediate");
    ASSERT_EQ(chain.size(), 2u);
    // The raw data of a certificate can be imported again and gives an equal one. Index 1 also
    // shows that the order of the file is kept.
    EXPECT_EQ(*TQsCertificate::Import(chain[1]->GetRawData()), *TestCertificates::Load("intermediate"));
    // Joined from files without a line end.
    std::ifstream file(TestCertificates::GetFileName("through_intermediate.chain.crt"));
    std::string text{std::istreambuf_iterator(file), {}};
    // Takes out the line feed between the END line of one certificate and the BEGIN line of the
    // next: +5 steps over the five hyphens that close the first.
    text.erase(text.find("-----\n-----") + 5, 1);
    EXPECT_EQ(TQsCertificate::ImportAll(AsBytes(text)).size(), 2u);

    // Two files that an editor has marked as UTF-8, one behind the other.
    const SecretBytes root = ReadFile(TestCertificates::GetFileName("root.crt"));
    // The mark is three bytes long. In the doubled text the second one stands in the middle, so
    // skipping it at the very start is not enough.
    const std::string marked = "\xEF\xBB\xBF" + std::string(AsText(root));
    EXPECT_EQ(TQsCertificate::ImportAll(AsBytes(marked + marked)).size(), 2u);

    EXPECT_EQ(CodeOf([] { TQsCertificate::ImportAll(AsBytes("no certificate")); }), TQsErrorCode::seNonCertificate);
    EXPECT_EQ(CodeOf([] { TQsCertificate::ImportAllFromFile(TestCertificates::GetFileName("root.key")); }),
              TQsErrorCode::seNonCertificate);
    EXPECT_EQ(
        CodeOf([] { TQsCertificate::ImportAll(AsBytes("-----BEGIN CERTIFICATE-----\nMAA=\n-----END CERTIFICATE-----\n")); }),
        TQsErrorCode::seWrongCertContext);
    Bytes longer = chain[0]->GetRawData();
    // One byte behind the end of the DER data is enough for a refusal, even a zero.
    longer.push_back(std::byte{0});
    EXPECT_EQ(CodeOf([&] { TQsCertificate::Import(longer); }), TQsErrorCode::seWrongCertContext);
    try {
        TQsCertificate::ImportAllFromFile("/missing/ca.pem");
        ADD_FAILURE();
    } catch (const EQsError& error) {
        EXPECT_STREQ(error.what(), "Cannot open the file \"/missing/ca.pem\": No such file or directory");
    }
}

TEST(HostName, MatchesLabelByLabel) {
    // The first row names std::tuple, from which the type of the bare braces below is deduced. The
    // star covers exactly one label, neither none nor two, a final dot of the host is ignored, and
    // "[" has no meaning as a pattern. Empty names match nothing, not even an empty host.
    for (const auto& [host, name, matches] : {std::tuple{"db.example.com", "db.example.com", true},
                                              {"DB.Example.com", "db.example.COM", true},
                                              {"db.example.com.", "db.example.com", true},
                                              {"db.example.com", "*.example.com", true},
                                              {"db1.example.com", "db?.example.com", true},
                                              {"example.com", "*.example.com", false},
                                              {"a.db.example.com", "*.example.com", false},
                                              {"db.example.com", "db.example.com.evil.org", false},
                                              {"db.example.com", "[.example.com", false},
                                              {"", "", false},
                                              {"db", "", false}}) {
        EXPECT_EQ(HostMatches(host, name), matches) << host << " " << name;
    }
    using namespace std::string_view_literals;
    // The sv suffix keeps the length. As a C string the name would end at the zero byte and equal
    // "localhost".
    EXPECT_FALSE(HostMatches("localhost", "localhost\0.example.com"sv));
    EXPECT_FALSE(HostMatches("localhost", "localhost\0"sv));
}

TEST(HostName, CommonNameCountsOnlyWithoutOthers) {
    EXPECT_TRUE(IsIssuedForHost(*TestCertificates::Load("common_name"), "localhost"));
    // This certificate names db.example.com, as the next line shows, and that leaves no room for
    // localhost.
    EXPECT_FALSE(IsIssuedForHost(*TestCertificates::Load("wrong_host"), "localhost"));
    EXPECT_TRUE(IsIssuedForHost(*TestCertificates::Load("wrong_host"), "db.example.com"));
    EXPECT_TRUE(IsIssuedForHost(*TestCertificates::Load("wildcard"), "db.example.com"));
    EXPECT_FALSE(IsIssuedForHost(*TestCertificates::Load("nul_name"), "localhost"));
    // Only the absence of an error is checked here: a kind of name we do not know must not stop
    // the search. The answer itself is left open.
    EXPECT_EQ(CodeOf([] { IsIssuedForHost(*TestCertificates::Load("unknown_name_kind"), "localhost"); }),
              TQsErrorCode::seSuccess);
}
