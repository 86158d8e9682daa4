/*
 * Runs a listening server thread against loopback clients and checks which callbacks run, in which
 * order and how often. The callbacks leave marks in locals of the test, read once an event or the
 * end of a thread has made them final. The later tests close transports that were not connected at
 * all, since closing alone decides who is told.
 */
#include "net/TcpServer.h"

#include <gtest/gtest.h>

#include "runtime/Error.h"
#include "unit/runtime/HandlerProbe.h"

namespace {

// The servers here are bound to port 0, so the system picks the number and the client asks the
// listener for it. Connect can succeed before anybody accepts, because the system completes
// connections into the listener's queue.
std::unique_ptr<TVkVioTcp> ConnectTo(TQsTCPServerThread& server) {
    auto client = std::make_unique<TVkVioTcp>("127.0.0.1", server.Listener().GetLocalPort(), TIPVersion::ivIPv4);
    client->SetTimeout(10);
    client->Connect();
    return client;
}

}  // namespace

TEST(TcpServer, EndsAfterItsLastConnection) {
    std::string told;
    Event ended;
    TQsTCPServerThread server({.OnStart = [&](auto&) { told += "start "; },
                               .OnEnd =
                                   [&](auto&) {
                                       told += "end";
                                       // Set after the last append, so that whoever has waited for
                                       // it reads a finished text.
                                       ended.Set();
                                   },
                               .OnAccept =
                                   [&](auto& from, auto accepted) {
                                       told += "accept ";
                                       // The count already includes the connection being offered:
                                       // the first one meets 1 and is dropped by the throw, which
                                       // lands in OnError as "busy "; the second meets 2 and gets
                                       // its greeting.
                                       if (from.AcceptedCount() == 1) throw Exception("busy");
                                       accepted->Write(AsBytes("hello"));
                                   },
                               .OnError = [&](auto&, const std::exception& error) { told += error.what() + std::string(" "); }},
                              "127.0.0.1", 0, TIPVersion::ivIPv4, 0, true, 3, 2);
    const auto first = ConnectTo(server), second = ConnectTo(server);
    EXPECT_FALSE(second->WaitForData(50));  // nobody is accepted yet
    server.StartAccepting();
    std::byte greeting[5];
    EXPECT_EQ(second->Read(greeting), 5u);
    EXPECT_EQ(first->Read(greeting), 0u);  // it was closed
    ASSERT_TRUE(ended.Wait(10000));
    EXPECT_EQ(told, "start accept busy accept end");
    EXPECT_THROW(ConnectTo(server), SocketException);
}

TEST(TcpServer, EndsWithItsOwner) {
    std::atomic<int> ends = 0;
    for (const bool starts : {true, false}) {
        TQsTCPServerThread server({.OnEnd = [&](auto&) { ++ends; }}, "127.0.0.1", 0, TIPVersion::ivIPv4);
        if (starts) server.StartAccepting();
        if (starts) ConnectTo(server);
        // The constructor already binds, so the port is taken in the round without StartAccepting,
        // too.
        EXPECT_THROW(TQsTCPServerThread({}, "127.0.0.1", server.Listener().GetLocalPort(), TIPVersion::ivIPv4), SocketException);
    }
    EXPECT_EQ(ends, 1);
}

TEST(TcpServer, AConnectionTellsOfItsEndBesideTheTransport) {
    std::string told;
    const auto vio = std::make_shared<TVkVioTcp>("127.0.0.1", 1, TIPVersion::ivIPv4);
    vio->SetOnClose([&](TVkVio&) { told += "transport "; });
    { const TQsTCPConnection gone(vio); }
    EXPECT_EQ(told, "");  // the transport lives on
    TQsTCPConnection connection(vio);
    // The throw must keep neither the transport's own handler from running nor Close from
    // returning, and a second Close adds nothing to the text.
    connection.OnClose = [&](auto&) {
        told += "connection ";
        throw Exception("which keeps nobody from being told");
    };
    connection->Close();
    connection->Close();
    EXPECT_EQ(told, "connection transport ");
}

// Another one may have been made for the same transport.
TEST(TcpServer, AConnectionWaitsForItsHandler) {
    const auto vio = std::make_shared<TVkVioTcp>("127.0.0.1", 1, TIPVersion::ivIPv4);
    HandlerProbe handler;
    bool isTold = false;
    auto connection = std::make_unique<TQsTCPConnection>(vio), gone = std::make_unique<TQsTCPConnection>(vio);
    TQsTCPConnection last(vio);
    last.OnClose = [&](auto&) { isTold = true; };
    // Takes the connection itself and not the unique_ptr, which this thread resets meanwhile.
    // Destruction has to wait until the handler has returned, or the handler would use a dead
    // object.
    connection->OnClose = handler.Watch([&used = *connection] { EXPECT_FALSE(used->GetConnected()); });
    gone->OnClose = [](auto&) { ADD_FAILURE() << "it has gone"; };
    gone.reset();
    {
        const WorkerThread closer([&](std::stop_token) { vio->Close(); });
        handler.DestroyDuring(connection);
    }
    EXPECT_TRUE(isTold);
}

TEST(TcpServer, ATransportWaitsForItsHandler) {
    auto vio = std::make_unique<TVkVioTcp>("127.0.0.1", 1, TIPVersion::ivIPv4);
    HandlerProbe handler;
    vio->SetOnClose(handler.Watch([&used = *vio] { EXPECT_FALSE(used.GetConnected()); }));
    const WorkerThread closer([&used = *vio](std::stop_token) { used.Close(); });
    handler.DestroyDuring(vio);
}
