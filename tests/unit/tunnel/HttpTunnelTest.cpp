/*
 * Opens one plan twice through a local HTTPS script, to show that forgiving the database's
 * certificate does not forgive the web server's, while the HTTP option of the same name does.
 */
#include <gtest/gtest.h>

#include "tls/ClientOptions.h"
#include "tunnel/Transports.h"
#include "unit/net/Peer.h"

// How a program judges its database says nothing about the web server on the way, and the other way round.
TEST(HttpTunnelTest, TheWebServerIsJudgedByItsOwnOptions) {
    // The process number keeps test programs that run side by side out of each other's files.
    const std::string folder = testing::TempDir() + "gateway_" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::string certificate = folder + "/crt", key = folder + "/key";
    const std::string make = "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=a -keyout " + key + " -out " + certificate;
    ASSERT_EQ(std::system((make + " 2>/dev/null").c_str()), 0);
    SupportProgram script("http_tunnel.py", {certificate, key});
    const Peer database({"sleep:60"});

    // Clears whatever errors it is handed, yet the first Open below still has to throw.
    const auto forgiving = std::make_shared<TQsSSLClientOptions>();
    forgiving->OnServerCertificateValidation = [](auto, auto& errors) { errors = {}; };
    TransportPlan plan{{.Host = "127.0.0.1",
                        .Port = database.Port,
                        .Timeout = Patience.count(),
                        .HttpOptions = {.Enabled = true, .Url = "https://127.0.0.1:" + script.ReadLine()},
                        .SSLOptions = {.CA = certificate, .TrustServerCertificate = true}},
                       AllTransports(forgiving)};
    EXPECT_THROW(plan.Open(false), Exception);
    // Nothing else changes between the two calls, so the different outcome comes from this option.
    plan.HttpOptions.TrustServerCertificate = true;
    EXPECT_NO_THROW(plan.Open(false));
    std::filesystem::remove_all(folder);
}
