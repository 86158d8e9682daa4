#include "net/Proxy.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <fstream>
#include <thread>

#include "Peer.h"
#include "net/Tcp.h"
#include "runtime/Error.h"

using enum TVkSocksVersion;

namespace {

std::string Hex(std::string_view text) { return BytesToHex(AsBytes(text)); }

std::string Greeting(const std::string& host, int port, TProxyOptions proxy) {
    proxy.Hostname = "127.0.0.1";
    TVkVioTcp vio(host, port, TIPVersion::ivIPv4, proxy, "tester");
    vio.SetTimeout(Patience.count());
    try {
        vio.Connect();
    } catch (const SocketException& failure) {
        EXPECT_FALSE(vio.GetConnected());
        return failure.what();
    }
    std::string text(5, '\0');
    vio.Read(std::as_writable_bytes(std::span(text)));
    return text;
}

}  // namespace

TEST(Proxy, ReachesTheTargetThroughARealSocksProxy) {
    if (!IsInstalled("microsocks")) GTEST_SKIP() << "microsocks is not installed";
    int port = FreePort();
    Process open({"microsocks", "-i", "127.0.0.1", "-p", std::to_string(port)});
    WaitUntilListening(port);
    for (bool resolveHere : {false, true}) {
        Peer peer({"send:" + Hex("hello")});
        EXPECT_EQ(Greeting("localhost", peer.Port, {.Port = port, .SocksVersion = svSocks5, .ResolveDNS = resolveHere}), "hello");
    }
    EXPECT_EQ(Greeting("127.0.0.1", FreePort(), {.Port = port, .SocksVersion = svSocks5}), "Socks access denided [5]");

    int guardedPort = FreePort();
    Process guarded({"microsocks", "-i", "127.0.0.1", "-p", std::to_string(guardedPort), "-u", "me", "-P", "secret"});
    WaitUntilListening(guardedPort);
    Peer peer({"send:" + Hex("hello")});
    TProxyOptions proxy{.Port = guardedPort, .Username = "me", .Password = "wrong", .SocksVersion = svSocks5};
    EXPECT_EQ(Greeting("127.0.0.1", peer.Port, proxy), "Socks access denided");
    proxy.Password = "secret";
    EXPECT_EQ(Greeting("127.0.0.1", peer.Port, proxy), "hello");
}

TEST(Proxy, ReachesTheTargetThroughARealHttpProxy) {
    if (!IsInstalled("tinyproxy")) GTEST_SKIP() << "tinyproxy is not installed";
    int port = FreePort();
    auto settings = std::filesystem::temp_directory_path() / ("tinyproxy-" + std::to_string(getpid()) + ".conf");
    std::ofstream(settings) << "Port " << port << "\nListen 127.0.0.1\nBasicAuth me secret\nMaxClients 10\n";
    Process program({"tinyproxy", "-d", "-c", settings});
    WaitUntilListening(port);
    Peer peer({"send:" + Hex("hello")});
    EXPECT_TRUE(Greeting("127.0.0.1", peer.Port, {.Port = port}).starts_with("HTTP error: 407 "));
    EXPECT_EQ(Greeting("127.0.0.1", peer.Port, {.Port = port, .Username = "me", .Password = "secret"}), "hello");
    // The environment knows the same proxy, and that it speaks no Socks.
    setenv("all_proxy", ("http://me:s%65cret@127.0.0.1:" + std::to_string(port)).c_str(), 1);
    Peer second({"send:" + Hex("hello")});
    EXPECT_EQ(Greeting("127.0.0.1", second.Port, {.SocksVersion = svSocks5, .UseSystemSettings = true}), "hello");
    unsetenv("all_proxy");
    std::filesystem::remove(settings);
}

// What goes over the wire, and replies cut up, glued to the first bytes of the target, or refused.
TEST(Proxy, SpeaksToTheByte) {
    struct Case {
        TProxyOptions proxy;
        std::vector<std::string> actions;
        std::vector<std::string> sent;
        std::string result = "hello";
    };
    const std::string hello = Hex("hello");
    const TProxyOptions v4{.Username = "me", .SocksVersion = svSocks4}, v5{.SocksVersion = svSocks5, .ResolveDNS = false}, http;
    const std::string connect = Hex("CONNECT db.test:5432 HTTP/1.0\r\nUser-Agent: tester\r\n\r\n");
    const TProxyOptions login{.Username = "me", .Password = "secret"};
    const std::string connectWithLogin =
        Hex("CONNECT db.test:5432 HTTP/1.1\r\nHost: db.test:5432\r\nUser-Agent: tester\r\n"
            "Proxy-Authorization: Basic bWU6c2VjcmV0\r\n\r\n");
    const std::string connectSize = "recv:" + std::to_string(connect.size() / 2);
    const std::string request5 =
        "05010003"
        "07" +
        Hex("db.test") + "1538";
    const Case cases[] = {
        {v5,
         {"recv:3", "send:0500", "recv:14",
          "send:05000001"
          "00000000"
          "0000" +
              hello},
         {"050100", request5}},
        {v5,
         {"recv:3", "trickle:0500", "recv:14",
          "trickle:05000003"
          "026162"
          "0000" +
              hello},
         {"050100", request5}},
        {v5, {"recv:3", "send:0500", "recv:14", "send:05000004" + std::string(36, '0') + hello}, {}},
        {v5, {"recv:3", "send:05ff"}, {}, "Socks access denided"},
        {v5, {"recv:3", "send:0500", "recv:14", "send:05050001000000000000"}, {}, "Socks access denided [5]"},
        {v5, {"recv:3", "send:0500", "recv:14", "send:05000002000000000000"}, {}, "Unknown Socks address type [2]"},
        {v5, {"recv:3"}, {}, "The proxy has closed the connection"},
        {http, {connectSize, "trickle:" + Hex("HTTP/1.1 200 OK\r\nA: b\r\n\r\nhello")}, {connect}},
        {login,
         {"recv:" + std::to_string(connectWithLogin.size() / 2), "send:" + Hex("HTTP/1.1 200 OK\r\n\r\nhello")},
         {connectWithLogin}},
        {http, {connectSize, "send:" + Hex("HTTP/1.0 200\r\n\r\nhello")}, {}},
        {http, {connectSize, "send:" + Hex("HTTP/1.1 403 No\r\nA: b\r\n\r\n")}, {}, "HTTP error: 403 No\r\nA: b"},
        {http, {connectSize, "send:" + Hex("SSH-2.0-server of another kind\r\n\r\n")}, {}, "Unknown HTTP version: SSH-2.0-s"},
        {http,
         {connectSize, "send:" + Hex("HTTP/1.1 200 " + std::string(2000, 'x') + "\r\n\r\n")},
         {},
         "HTTP response is too large"},
    };
    for (const Case& test : cases) {
        Peer peer(test.actions);
        TProxyOptions proxy = test.proxy;
        proxy.Port = peer.Port;
        EXPECT_EQ(Greeting("db.test", 5432, proxy), test.result) << test.actions.back();
        for (const auto& line : test.sent) EXPECT_EQ(peer.ReadLine(), line);
    }
    for (auto [reply, result] : {std::pair{"005a000000000000", "hello"}, std::pair{"005b000000000000", "Socks access denided"}}) {
        Peer peer({"recv:11", "send:" + (reply + hello)});
        TProxyOptions proxy = v4;
        proxy.Port = peer.Port;
        EXPECT_EQ(Greeting("127.0.0.1", 5432, proxy), result);
        EXPECT_EQ(peer.ReadLine(),
                  "0401"
                  "1538"
                  "7f000001" +
                      Hex("me") + "00");
    }
}

TEST(Proxy, ASlowAnswerEndsWithTheConnectOrWhenItIsClosed) {
    std::vector<std::string> actions{"recv:1"};
    for (int i = 0; i < 60; ++i) actions.insert(actions.end(), {"send:" + Hex("H"), "sleep:0.5"});
    for (const bool closes : {false, true}) {
        const Peer peer(actions);
        TVkVioTcp vio("db.test", 5432, TIPVersion::ivIPv4, {.Hostname = "127.0.0.1", .Port = peer.Port});
        vio.SetConnectionTimeout(closes ? 0 : 1);
        auto failure = std::async(std::launch::async, [&]() -> std::string {
            try {
                vio.Connect();
            } catch (const SocketException& error) {
                return error.what();
            }
            return "no failure";
        });
        if (closes) {
            while (!vio.GetConnected()) std::this_thread::yield();  // to the proxy
            vio.Close();
        }
        EXPECT_TRUE(failure.get().find(closes ? "Socket was aborted" : "Connection timed out") != std::string::npos);
    }
}

TEST(Proxy, RefusesTextThatWouldSplitTheRequest) {
    Peer peer({"recv:1"});
    TProxyOptions proxy{.Hostname = "127.0.0.1", .Port = peer.Port};
    TVkVioTcp vio("db.test\r\nX: y", 5432, TIPVersion::ivIPv4, proxy);
    EXPECT_THROW(vio.Connect(), ArgumentException);
    EXPECT_EQ(peer.ReadLine(), "");
}

// Many clients take the reply for ten bytes, or know no names there.
TEST(Proxy, AnswersWithAnAddressWhateverItWasAskedFor) {
    for (const auto& [host, address] : {std::pair{"db.test", "00000000"}, std::pair{"127.0.0.9", "7f000009"}}) {
        Peer client(
            {"send:050100", "recv:2", "send:05010003" + Hex(char(std::strlen(host)) + std::string(host)) + "1538", "recv:10"});
        TVkVioTcp vio("127.0.0.1", client.Port, TIPVersion::ivIPv4);
        vio.Connect();
        WriteSocksReply(vio, ReadSocksRequest(vio));
        EXPECT_EQ(client.ReadLine(), "0500");
        EXPECT_EQ(client.ReadLine(), "05000001" + std::string(address) + "1538");
    }
}

// The client side above is proven against real proxies; here it proves the server side.
TEST(Proxy, AnswersItsOwnClients) {
    for (auto version : {svSocks4, svSocks5}) {
        TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
        listener.SetBindAddress("127.0.0.1");
        listener.Bind();
        listener.Listen(1);
        std::string host = version == svSocks4 ? "127.0.0.9" : "name.only.the.proxy.knows";
        std::thread server([&] {
            auto vio = listener.Accept();
            SocksRequest request = ReadSocksRequest(*vio);
            EXPECT_EQ(request.Host, host);
            EXPECT_EQ(request.Port, 5432);
            WriteSocksReply(*vio, request);
            vio->Write(AsBytes("hello"));
        });
        TProxyOptions proxy{.Port = listener.GetLocalPort(), .Username = "me", .SocksVersion = version, .ResolveDNS = false};
        EXPECT_EQ(Greeting(host, 5432, proxy), "hello");
        server.join();
    }
}
