#include "tunnel/SSLIOHandler.h"

#include <gtest/gtest.h>

#include "http/Request.h"
#include "net/Socket.h"
#include "tunnel/Transports.h"
#include "unit/crypto/CodeOf.h"
#include "unit/net/Peer.h"

// The server's own page tells whether it knew the session: from a ticket, or from its memory.
TEST(SSLIOHandlerTest, WebRequestsResumeSessions) {
    const std::string folder = testing::TempDir() + "https_" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::string enter = "cd '" + folder + "' && ";
    const std::string make = enter + "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=a -keyout key -out crt 2>/dev/null";
    ASSERT_EQ(std::system(make.c_str()), 0);
    for (const bool hasTickets : {true, false}) {
        SCOPED_TRACE(hasTickets);
        const int port = FreePort();
        const Process server({"sh", "-c",
                              enter + "exec openssl s_server -www -tls1_2 -cert crt -key key -accept " + std::to_string(port) +
                                  (hasTickets ? "" : " -no_ticket") + " >/dev/null 2>&1"});
        HttpRequestOptions options{.RequestUri = "https://127.0.0.1:" + std::to_string(port),
                                   .SSLOptions = {.TrustServerCertificate = true, .UseSecureSessionResumption = hasTickets},
                                   .Handlers = AllTransports()};
        const auto ask = [&] {
            TVkHttpWebRequest request(options);
            const auto response = request.GetResponse();
            options.SessionInfo = response->GetSessionInfo();
            return response->ReadAsString();
        };
        WaitUntilListening(port);
        EXPECT_NE(ask().find("New, TLSv1.2"), std::string::npos);
        for (int i = 0; i < 2; ++i) EXPECT_NE(ask().find("Reused, TLSv1.2"), std::string::npos);
    }
    std::filesystem::remove_all(folder);
}

// Also with the handler between them and the network.
TEST(SSLIOHandlerTest, WebConnectionsKnowBothEnds) {
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    for (const bool isSecure : {false, true}) {
        SCOPED_TRACE(isSecure);
        const TransportPlan plan{{.Host = "127.0.0.1", .Port = listener.GetLocalPort(), .BindAddress = "127.0.0.2"},
                                 AllTransports()};
        const TQsSecureConnection connection(plan, isSecure);
        const auto peer = listener.Accept();
        const int socket = connection.GetSocket()->Handle();
        EXPECT_EQ(peer->GetRemoteAddress(), "127.0.0.2");
        EXPECT_EQ(SocketAddress::LocalOf(socket)->Text(), "127.0.0.2");
        EXPECT_EQ(SocketAddress::LocalOf(socket)->Port(), peer->GetRemotePort());
        EXPECT_EQ(SocketAddress::RemoteOf(socket)->Text(), "127.0.0.1");
        EXPECT_EQ(SocketAddress::RemoteOf(socket)->Port(), listener.GetLocalPort());
    }
}

TEST(SSLIOHandlerTest, SaysWhenItIsNotToldWhereToGo) {
    for (const auto& [host, port, code] :
         {std::tuple("", 1, TQsErrorCode::seWrongHostname), std::tuple("127.0.0.1", 0, TQsErrorCode::seWrongPort)}) {
        const TransportPlan plan{{.Host = host, .Port = port}, AllTransports()};
        EXPECT_EQ(CodeOf([&] { TSSLIOHandler::Connect(plan, {}); }), code);
    }
}
