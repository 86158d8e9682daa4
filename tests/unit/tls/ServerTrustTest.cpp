/*
 * Puts stored certificate chains through CheckPeerCertificates and compares the resulting code
 * with the expected one. The first test sets the verdict beside that of the openssl command, the
 * second also records which revocation lists are asked for, and the third shows what is still
 * refused when constraints are ignored. The options hold the anchors by pointer, so each
 * certificate set is built before the loop and has to outlive the checks.
 */
#include "pki/TrustStore.h"
#include "tls/SecurityOptions.h"
#include "unit/crypto/CodeOf.h"
#include "unit/pki/TestCertificates.h"

using enum TQsErrorCode;

// Who passes for a server. OpenSSL has the same opinion, but where a row says otherwise.
TEST(ServerTrust, TakesServersAlone) {
    struct Row {
        std::string Name, Host;
        TQsErrorCode Expected = seSuccess;
        // True where OpenSSL comes to the opposite verdict: it refuses any_purpose, which passes
        // here, and accepts short_common_name, which does not.
        bool IsOpenSSLOfAnotherMind = false;
    };
    const Row rows[] = {
        {"p256", "localhost"},
        {"no_purpose", "localhost"},
        {"below_for_both", "localhost"},
        {"any_purpose", "localhost", seSuccess, true},  // it asks for the very purpose
        {"for_clients", "localhost", seCertKeyUsageNotValid},
        {"only_for_clients", "localhost", seCertKeyUsageNotValid},
        {"below_issues_to_clients", "localhost", seCertKeyUsageNotValid},
        {"far_below_issues_to_clients", "localhost", seCertKeyUsageNotValid},
        {"client", "postgres", seCertKeyUsageNotValid},
        {"allowed_name", "db.example.com"},
        {"allowed_name", "DB.Example.com."},
        {"allowed_common_name", "db.example.com"},
        {"forbidden_common_name", "db.example.org", seInvalidSubjectName},
        {"masked_common_name", "db.example.org", seInvalidSubjectName},
        {"short_common_name", "localhost", seInvalidSubjectName, true},  // it takes names with a point alone for hosts
    };
    const CertificateSet root(std::vector{TestCertificates::Load("root")});
    for (const Row& row : rows) {
        SCOPED_TRACE(row.Name + " " + row.Host);
        TQsSecurityOptions options;
        options.ServerName = row.Host;
        options.Certificates.Anchors = &root;
        EXPECT_EQ(CodeOf([&] { CheckPeerCertificates(TestCertificates::LoadChain(row.Name), options); }), row.Expected);

        std::string host = row.Host;
        // The check above gets the name with its final point, openssl the same name without it.
        if (host.ends_with('.')) host.pop_back();
        // The command runs in the certificate folder, so the files need no path, and its exit
        // status is what counts.
        const std::string command = "cd '" + TestCertificates::GetFileName("") + "' && openssl verify -purpose sslserver " +
                                    "-verify_hostname " + host + " -CAfile root.crt -untrusted " + row.Name + ".chain.crt " +
                                    row.Name + ".crt >/dev/null 2>&1";
        // For any_purpose this is true != true, so openssl has to fail; for p256 it is true !=
        // false, so it has to succeed.
        EXPECT_EQ(std::system(command.c_str()) == 0, (row.Expected == seSuccess) != row.IsOpenSSLOfAnotherMind);
    }
}

// Addresses that strangers name are left alone, whatever is forgiven.
TEST(ServerTrust, AsksOnlyWhereAuthoritiesSay) {
    const CertificateSet roots(std::vector{TestCertificates::Load("root"), TestCertificates::Load("plain_root")});
    const std::string site = "http://localhost:1/", fromRoot = site + "root.crl";
    struct Row {
        std::string Name, Host;
        // Compared as a whole and in order, so a list asked for twice fails the row just like one
        // left out.
        std::vector<std::string> Asked;
        TQsErrorCode Expected = seSuccess;
        // The callback alone can turn the verdict: list_of_stranger with an empty host passes when
        // forgiving, but ends in seCertCANotValid once a callback is there too.
        bool IsForgiving = false, HasCallback = false;
    };
    const Row rows[] = {
        {"with_crl", "localhost", {fromRoot}},
        {"with_crl", "elsewhere", {}, seInvalidSubjectName},  // which no list would change
        {"revoked", "localhost", {fromRoot}, seCertificateIsRevoked},
        {"revoked", "", {fromRoot}, seCertificateIsRevoked, true},
        {"list_of_stranger", "localhost", {}, seCertKeyUsageNotValid},
        {"list_of_stranger", "", {}, seSuccess, true},
        {"list_of_stranger", "", {}, seCertCANotValid, true, true},
        {"list_of_plain_root", "", {site + "plain_root.crl"}, seSuccess, true},  // the user trusts it as it is
        {"list_of_lost_authority", "localhost", {site + "lost.crl"}, seCertificateIsRevoked},
        {"list_of_lost_authority", "", {site + "lost.crl"}, seCertificateIsRevoked, true, true},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.Name + " " + row.Host);
        std::vector<std::string> asked;
        TQsSecurityOptions options;
        options.ServerName = row.Host;
        auto& rules = options.Certificates;
        rules.Anchors = &roots;
        rules.IgnoreServerCertificateConstraints = rules.IgnoreServerCertificateValidity = row.IsForgiving;
        if (row.HasCallback) rules.OnCertificateValidation = [](auto, auto&) {};
        // Nothing is fetched over the network: the stem of root.crl is root, and the stored list
        // of that name is the answer.
        rules.Chain.ObtainCRL = [&](const std::string& url, const TQsCertificate&) {
            asked.push_back(url);
            return TestCertificates::LoadCRL(std::filesystem::path(url).stem());
        };
        EXPECT_EQ(CodeOf([&] { CheckPeerCertificates(TestCertificates::LoadChain(row.Name), options); }), row.Expected);
        EXPECT_EQ(asked, row.Asked);
    }
}

// Whoever forgives what an authority allows still wants one.
TEST(ServerTrust, ForgivesNobodyWhoIsNoAuthority) {
    const CertificateSet root(std::vector{TestCertificates::Load("root")});
    TQsSecurityOptions options;
    options.Certificates.Anchors = &root;
    // With this set for_clients passes, which the first test refuses with seCertKeyUsageNotValid.
    // It holds for the whole loop, where the host alone changes.
    options.Certificates.IgnoreServerCertificateConstraints = true;
    // The first entry has to name std::tuple, as the braced ones after it take their type from it.
    for (const auto& [name, host, expected] : {std::tuple("issued_by_server", "localhost", seCertCANotValid),
                                               {"issued_by_server", "", seSuccess},  // he could as well show his own
                                               {"path_too_long", "localhost", seSuccess},
                                               {"for_clients", "localhost", seSuccess}}) {
        options.ServerName = host;
        EXPECT_EQ(CodeOf([&] { CheckPeerCertificates(TestCertificates::LoadChain(name), options); }), expected) << name << host;
    }
}
