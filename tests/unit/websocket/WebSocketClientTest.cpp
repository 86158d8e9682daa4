/*
 * Runs the WebSocket client against server.py, which listens on three ports: a plain and a TLS
 * one, where the path picks the behaviour, and one that misbehaves as its query string tells it,
 * down to the raw bytes of frames. One Server is shared by the suite, from its first test to its
 * last. Errors come back in two ways: thrown by the call, which ErrorOf turns into text, or handed
 * to OnAsyncError. Events may arrive on other threads, so tests go through promises, atomics and
 * Eventually before they look at results.
 */
#include "unit/runtime/ErrorOf.h"
#include "websocket/WebSocketClient.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <future>
#include <sstream>

#include "tls/ClientOptions.h"
#include "tunnel/Transports.h"
#include "unit/net/Peer.h"
#include "unit/runtime/HandlerProbe.h"

using namespace std::chrono_literals;
using enum TQsWebSocketState;
using enum TQsWebSocketMessageType;
using enum TQsWebSocketCloseStatus;

namespace {

class Server {
public:
    // The server prints its three ports on one line, and reading it also waits until it has them.
    // The ports' initial 0 can't overwrite them, as members are set before the constructor's body
    // runs.
    Server() { std::istringstream(process_.ReadLine()) >> goodPort_ >> securePort_ >> badPort_; }
    ~Server() { std::filesystem::remove_all(folder_); }

    std::string Good(const std::string& path) const { return "ws://127.0.0.1:" + std::to_string(goodPort_) + path; }
    std::string Secure(const std::string& path) const { return "wss://localhost:" + std::to_string(securePort_) + path; }
    std::string Bad(const std::string& options) const { return "ws://127.0.0.1:" + std::to_string(badPort_) + "/?" + options; }
    std::string Certificate() const { return folder_ / "server.crt"; }

private:
    static std::filesystem::path MakeFolder() {
        std::string name = std::filesystem::temp_directory_path() / "websocket_XXXXXX";
        return mkdtemp(name.data());
    }

    // Has to come before process_, whose command line contains the certificate's path in this
    // folder.
    const std::filesystem::path folder_ = MakeFolder();
    Process process_{{"/usr/bin/python3", TESTS_FOLDER "/unit/websocket/server.py", Certificate()}};
    int goodPort_ = 0, securePort_ = 0, badPort_ = 0;
};

class WebSocketClient : public testing::Test {
protected:
    static void SetUpTestSuite() { server_ = std::make_unique<Server>(); }
    static void TearDownTestSuite() { server_.reset(); }
    static inline std::unique_ptr<Server> server_;
};

std::string TextOf(const TQsWebSocketClient::Message& message) { return std::string(AsText(message.Data)); }

// Tries up to 3000 times, 10 ms apart, so for about 30 seconds, and then asks once more. The
// condition therefore runs twice even when it holds at the first try, and must bear repeating.
template <class Condition> bool Eventually(Condition condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
    return condition();
}

}  // namespace

TEST_F(WebSocketClient, ExchangesMessagesOfEverySize) {
    TQsWebSocketClient client({.RequestUri = server_->Good("/echo")});
    client.Connect();
    EXPECT_EQ(client.GetState(), sOpen);
    client.SendText("Grüße");
    const auto text = client.ReceiveBytes();
    EXPECT_EQ(TextOf(text), "Grüße");
    EXPECT_EQ(text.MessageType, mtText);

    // The sizes lie at the borders of the frame's length field: up to 125 fits into seven bits,
    // 126 to 65535 takes 16 more bits, and from 65536 on it takes 64.
    for (std::size_t size : {0, 1, 125, 126, 65535, 65536, 5'000'000}) {
        Bytes data(size);
        // i * 7 repeats after 256 bytes; adding i / 251 shifts the pattern as it goes on, so
        // swapped or repeated pieces would show.
        for (std::size_t i = 0; i < size; ++i) data[i] = static_cast<std::byte>(i * 7 + i / 251);
        client.Send(data);
        const auto answer = client.ReceiveBytes();
        EXPECT_EQ(answer.MessageType, mtBinary);
        EXPECT_TRUE(answer.Data == data) << size;
    }
    client.Ping(AsBytes("are you there"));

    std::byte three[3];
    client.SendText("abcde");
    auto part = client.Receive(three);
    EXPECT_EQ(AsText(three), "abc");
    EXPECT_FALSE(part.EndOfMessage);
    part = client.Receive(three);
    EXPECT_EQ(part.Count, 2u);
    EXPECT_TRUE(part.EndOfMessage);

    client.Close(csEndpointUnavailable, "bye");
    EXPECT_EQ(client.GetState(), sClosed);
    EXPECT_EQ(client.GetCloseStatus(), csEndpointUnavailable);
    EXPECT_EQ(ErrorOf([&] { client.SendText("x"); }), "The operation is not allowed when the client is closed");
    client.Connect();
    client.SendText("again");
    EXPECT_EQ(TextOf(client.ReceiveBytes()), "again");
}

TEST_F(WebSocketClient, SpeaksTls) {
    TQsWebSocketClientOptions options{.RequestUri = server_->Secure("/echo"), .Handlers = AllTransports()};
    EXPECT_NE(ErrorOf([&] { TQsWebSocketClient(options).Connect(); }), "no error");  // nobody vouches for the server
    options.SSLOptions.CA = server_->Certificate();
    auto tls = std::make_shared<TQsSSLClientOptions>();
    tls->Protocols = {TQsSSLProtocol::spTls13};
    options.Handlers = AllTransports(tls);
    TQsWebSocketClient client(options);
    client.Connect();
    EXPECT_TRUE(client.GetIsSecure());
    // Writing and reading go on at the same time, 4,000,000 bytes each way. One thread that sent
    // it all first could fill the buffers while the echo waits to be read.
    std::thread writer([&] {
        for (int i = 0; i < 200; ++i) client.Send(Bytes(20'000, static_cast<std::byte>(i)));
    });
    for (int i = 0; i < 200; ++i) EXPECT_TRUE(client.ReceiveBytes().Data == Bytes(20'000, static_cast<std::byte>(i)));
    writer.join();
    client.Ping();
    client.Close();
    EXPECT_EQ(client.GetState(), sClosed);

    options.RequestUri = server_->Secure("/idle");
    TQsWebSocketClient stuck(options);
    stuck.Connect();
    stuck.SetReadWriteTimeout(1);
    // The server doesn't read at /idle, so the sends fill the buffers until one has waited for 1
    // second and throws; nothing else ends the loop.
    EXPECT_THROW(for (;;) stuck.Send(Bytes(100'000)), SocketException);
}

TEST_F(WebSocketClient, SendsFramesAsAsked) {
    TQsWebSocketClient client({.RequestUri = server_->Bad("report=1"), .MaxFragmentSize = 1000});
    client.Connect();
    const auto frames = [&](int count) {
        std::string all;
        while (count-- > 0) all += TextOf(client.ReceiveBytes()) + ';';
        return all;
    };
    // 2500 bytes at 1000 a frame make 1000, 1000 and 500. The first frame has type 2, binary, the
    // others type 0, continuation, and only the last is final.
    client.Send(Bytes(2500));  // type, final, size
    EXPECT_EQ(frames(3), "2 0 1000;0 0 1000;0 1 500;");
    // Leaves a text message open. Until it ends, a binary one is refused but a ping may come in
    // between; the empty final piece then goes out as a continuation of size 0.
    client.Send(AsBytes("a"), mtText, false);
    EXPECT_EQ(ErrorOf([&] { client.Send({}, mtBinary); }), "The MessageType argument is not equal to the previous value");
    client.SendPing(AsBytes("12"));
    client.Send({}, mtText, true);
    EXPECT_EQ(frames(3), "1 0 1;9 1 2;0 1 0;");
    EXPECT_EQ(ErrorOf([&] { client.SendPing(Bytes(126)); }), "Invalid input argument: Data");
    EXPECT_EQ(ErrorOf([&] { client.Send({}, mtClose); }), "Use the Close method to send the close message");
    client.Abort();
    EXPECT_EQ(client.GetState(), sAborted);
}

TEST_F(WebSocketClient, TellsTheServerWhatItWants) {
    TQsWebSocketClient client({.RequestUri = server_->Good("/headers"),
                               .Origin = "http://here",
                               .SubProtocols = "talk, chat",
                               .Cookies = "a=1; b=2",
                               .RequestHeaders = {{"X-More", "x"}}});
    client.Connect();
    EXPECT_EQ(client.GetSubProtocol(), "chat");
    const std::string headers = TextOf(client.ReceiveBytes());
    for (const char* header : {"Origin: http://here\n", "X-More: x\n", "Cookie: a=1;", "Sec-WebSocket-Version: 13\n"}) {
        EXPECT_NE(headers.find(header), std::string::npos) << headers;
    }
}

TEST_F(WebSocketClient, HandsFramesToItsEvents) {
    std::string log;
    std::promise<void> ended;
    TQsWebSocketClient client({
        .RequestUri = server_->Good("/pings"),
        .BeforeConnect = [&] { log += "before;"; },
        .AfterDisconnect = [&] { ended.set_value(); },
        .OnMessage = [&](std::span<const std::byte> data, TQsWebSocketMessageType type,
                         bool end) { log += (type == mtClose ? "close" : std::string(AsText(data))) + (end ? ".;" : ";"); },
        .OnControlMessage = [&](TQsWebSocketControlMessageType) { log += "ping;"; },
    });
    client.Connect();
    ASSERT_EQ(ended.get_future().wait_for(Patience), std::future_status::ready);
    // The marks stand in the order of the events, with a dot for a final piece. The last piece of
    // the text is empty, so "three;" is followed by ".;" on its own.
    EXPECT_EQ(log, "before;ping;one ;ping;two ;ping;three;.;close.;");
    EXPECT_EQ(client.GetState(), sClosed);
    EXPECT_EQ(client.GetCloseStatus(), csUnknown);  // 4321 is the server's own
    EXPECT_EQ(client.GetCloseStatusDescription(), "enough");
}

TEST_F(WebSocketClient, RefusesOtherServers) {
    const std::pair<std::string, std::string> cases[] = {
        {"status=200+OK", "WebSocket protocol is not used by the server"},
        {"Upgrade=none", "\"Upgrade\" header field is not found"},
        {"Upgrade=h2c", "\"Upgrade\" header field is incorrect"},
        {"Sec-WebSocket-Accept=none", "\"Sec-WebSocket-Accept\" header field is not found"},
        {"Sec-WebSocket-Accept=x", "\"Sec-WebSocket-Accept\" header field is incorrect"},
        {"Sec-WebSocket-Protocol=chat", "\"Sec-WebSocket-Protocol\" header field is incorrect"},
    };
    // Each option spoils one part of the answer to the upgrade. The protocol chat is wrong here
    // because the client asked for none. A failed Connect leaves the client aborted, and so Close
    // is refused.
    for (const auto& [options, error] : cases) {
        TQsWebSocketClient client({.RequestUri = server_->Bad(options)});
        EXPECT_EQ(ErrorOf([&] { client.Connect(); }), error) << options;
        EXPECT_EQ(client.GetState(), sAborted);
        EXPECT_EQ(ErrorOf([&] { client.Close(); }), "The operation is not allowed when the client is closed");
    }
}

// Frames of a server that breaks the protocol end the connection.
TEST_F(WebSocketClient, RefusesBadFrames) {
    // The first byte holds the final bit, three reserved bits and the type, the second the mask
    // bit and the length. So c1, a1 and 99 each set one reserved bit; 897e007e is a ping with a
    // 16-bit length of 126, one more than a control frame may have; 827f0000000100000000 announces
    // 4294967296 bytes.
    const std::pair<const char*, const char*> cases[] = {
        {"818100000000", "The client detects a masked frame from the server"},
        {"8300", "Protocol error: frame type is invalid"},
        {"8000", "Protocol error: frame type is invalid"},      // goes on with nothing
        {"01008200", "Protocol error: frame type is invalid"},  // begins before the last one has ended
        {"0900", "Protocol error: frame type is invalid"},      // a ping in pieces
        {"897e007e", "Protocol error: frame type is invalid"},  // a long ping
        {"c10161", "Protocol error: the frame needs an extension that the client does not have"},
        {"a10161", "Protocol error: the frame needs an extension that the client does not have"},
        {"9900", "Protocol error: the frame needs an extension that the client does not have"},
        {"827f0000000100000000", "Protocol error: the frame is too large"},
        {"827fffffffffffffffff", "Protocol error: the frame is too large"},
    };
    for (const auto& [bytes, expected] : cases) {
        std::promise<std::string> error;
        TQsWebSocketClient client(
            {.RequestUri = server_->Bad(std::string("then=") + bytes), .OnAsyncError = [&](std::exception_ptr raised) {
                 error.set_value(ErrorOf([&] { std::rethrow_exception(raised); }));
             }});
        client.Connect();
        auto result = error.get_future();
        ASSERT_EQ(result.wait_for(Patience), std::future_status::ready) << bytes;
        EXPECT_EQ(result.get(), expected);
        // The event may come before the state changes, so the state is waited for. No close frame
        // has come, hence the abnormal status.
        EXPECT_TRUE(Eventually([&] { return client.GetState() == sAborted; }));
        EXPECT_EQ(client.GetCloseStatus(), csAbnormalClosure);
        EXPECT_EQ(ErrorOf([&] { client.ReceiveBytes(); }), "There is no enough data to read");
    }
}

TEST_F(WebSocketClient, ClosesInOrderWhileTheServerStillSpeaks) {
    std::atomic<bool> failed = false;
    // The server answers the close with a ping, the text a, and then a close frame with 03e8,
    // which is 1000, normal closure. The text has come before that frame, so it has to be readable
    // even after Close has returned.
    TQsWebSocketClient client(
        {.RequestUri = server_->Bad("answer=8900810161880203e8"), .OnAsyncError = [&](std::exception_ptr) { failed = true; }});
    client.Connect();
    client.Close();
    EXPECT_EQ(client.GetState(), sClosed);
    EXPECT_EQ(client.GetCloseStatus(), csNormalClosure);
    EXPECT_EQ(TextOf(client.ReceiveBytes()), "a");
    EXPECT_FALSE(failed);
}

TEST_F(WebSocketClient, AgreesWithServersThatGiveNoReason) {
    TQsWebSocketClient client({.RequestUri = server_->Good("/leave")});
    client.Connect();
    EXPECT_EQ(client.ReceiveBytes().MessageType, mtClose);
    EXPECT_TRUE(Eventually([&] { return client.GetState() == sClosed; }));
    EXPECT_EQ(client.GetCloseStatus(), csEmpty);
    // The server may note the end a little later, so new clients ask until it has. 1005 is the
    // code that stands for a close frame without a status: the client has answered the empty close
    // with an empty one.
    EXPECT_TRUE(Eventually([] {
        TQsWebSocketClient other({.RequestUri = server_->Good("/ends")});
        other.Connect();
        return TextOf(other.ReceiveBytes()) == "[1005]";
    }));
}

// Whoever is faster: in the end the connection is closed, as asked, and the server's reason is known.
TEST_F(WebSocketClient, ClosesWhatTheServerHasClosed) {
    for (int round = 0; round < 100; ++round) {
        TQsWebSocketClient client({.RequestUri = server_->Bad("then=880603e961776179")});
        client.Connect();
        // Every third round waits a little longer than the one before it, from 0 to 1980
        // microseconds, so that Close meets the server's frame at different moments.
        if (round % 3 == 0) std::this_thread::sleep_for(std::chrono::microseconds(round * 20));
        EXPECT_EQ(ErrorOf([&] { client.Close(); }), "no error");
        EXPECT_EQ(client.GetState(), sClosed);
        EXPECT_EQ(ErrorOf([&] { client.Close(); }), "no error");
        EXPECT_EQ(client.GetCloseStatus(), csEndpointUnavailable);
        EXPECT_EQ(client.GetCloseStatusDescription(), "away");
    }
}

TEST_F(WebSocketClient, EndsInItsOwnEvents) {
    // The rounds end the client from OnMessage, OnAsyncError, OnControlMessage and, by Abort and
    // then by Close, AfterDisconnect.
    for (int event = 0; event < 5; ++event) {
        std::promise<void> ended;
        std::unique_ptr<TQsWebSocketClient> client;
        // The function has to live until it returns, though it belongs to the client.
        const auto end = [&client, &ended, kept = std::string(100, 'x')](auto&&...) {
            client.reset();
            // 100 characters don't fit into the string's own buffer, so kept owns heap memory,
            // which would be gone by now if destroying the client had destroyed the running
            // function.
            if (kept == std::string(100, 'x')) ended.set_value();
        };
        TQsWebSocketClientOptions options{.RequestUri = event == 1 ? server_->Bad("then=8300") : server_->Good("/echo")};
        if (event == 0) options.OnMessage = end;
        if (event == 1) options.OnAsyncError = end;
        if (event == 2) options.OnControlMessage = end;
        if (event >= 3) options.AfterDisconnect = end;
        client = std::make_unique<TQsWebSocketClient>(options);
        client->Connect();
        if (event == 0) client->SendText("x");
        if (event == 2) client->SendPing();
        if (event == 3) client->Abort();
        if (event == 4) client->Close();
        ASSERT_EQ(ended.get_future().wait_for(Patience), std::future_status::ready) << event;
    }
}

TEST_F(WebSocketClient, WaitsForEventsThatConnectAgain) {
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecDirectly}) {
        for (const bool isLost : {true, false}) {
            HandlerProbe event;
            // A raw pointer, because a unique_ptr that is being reset is already empty while its
            // object is still being destroyed, and the event may use the client just then.
            TQsWebSocketClient* used = nullptr;
            const auto comeBack = event.Watch([&used] {
                if (used->GetState() == sOpen) used->Close();
                used->Connect();
            });
            TQsWebSocketClientOptions options{.RequestUri = server_->Good(isLost ? "/drop" : "/echo"), .EventsCallMode = mode};
            if (isLost) {
                options.AfterDisconnect = comeBack;
            } else {
                options.OnMessage = comeBack;
            }
            auto client = std::make_unique<TQsWebSocketClient>(options);
            used = client.get();
            client->Connect();
            client->SendText("x");
            event.DestroyDuring(client);
        }
    }
}

// It is just answering a ping when it goes.
TEST_F(WebSocketClient, EndsWhileTheServerSpeaks) {
    for (int round = 0; round < 200; ++round) {
        TQsWebSocketClient client({.RequestUri = server_->Bad("then=810161&flood=8900")});
        client.Connect();
        EXPECT_EQ(TextOf(client.ReceiveBytes()), "a");
    }
}

TEST_F(WebSocketClient, ChangesItsOptionsWhileClosed) {
    TQsWebSocketClient client({});
    client.ConnectTo(server_->Good("/echo"));
    EXPECT_EQ(ErrorOf([&] { client.SetOptions({}); }), "Changing an option is not allowed when the client is open");
    client.SendText("x");
    EXPECT_EQ(AsText(client.ReceiveBytes().Data), "x");
    client.Close();
    client.SetOptions({});
    EXPECT_THROW(client.Connect(), WebSocketException);  // where to?
}

// Nothing that has come before is lost, or told twice.
TEST_F(WebSocketClient, ChangesItsEventsAtAnyTime) {
    TQsWebSocketClient client({.RequestUri = server_->Good("/echo"), .Handlers = AllTransports()});
    client.Connect();
    // Sets a changed copy of the options. An open client accepts this for events and the timeout,
    // though it refuses options with another address.
    const auto change = [&](auto&& set) {
        auto options = client.GetOptions();
        set(options);
        client.SetOptions(std::move(options));
    };
    std::string received;
    // ReceiveBytes takes a; b has been sent but not read when the event is set, so it has to go
    // there, followed by c, which makes bc.
    for (int round = 0; round < 50; ++round) {
        client.SendText("a");
        client.SendText("b");
        EXPECT_EQ(TextOf(client.ReceiveBytes()), "a");
        std::promise<void> ended;
        change([&](auto& options) {
            options.OnMessage = [&](auto data, auto...) {
                received += AsText(data);
                if (!received.ends_with('c')) return;
                // The handler takes itself away while it runs, so the next round's ReceiveBytes
                // gets the messages again. ended is used afterwards, which needs the running
                // function to stay alive.
                change([](auto& inside) { inside.OnMessage = nullptr; });
                ended.set_value();
            };
        });
        client.SendText("c");
        ASSERT_EQ(ended.get_future().wait_for(Patience), std::future_status::ready);
        EXPECT_EQ(std::exchange(received, ""), "bc");
    }
    change([](auto& options) { options.ReadWriteTimeout = 1; });
    EXPECT_EQ(ErrorOf([&] { client.ReceiveBytes(); }), "There is no enough data to read");
}

// They wait for the program as messages do, and the server with them.
TEST_F(WebSocketClient, PongsDoNotPileUp) {
    constexpr std::size_t tooMuch = 200 * 1024 * 1024;
    const std::size_t before = mallinfo2().uordblks;
    std::atomic<bool> isTold = false;
    std::promise<void> released;
    // The handler blocks on a shared future, since std::function needs something copyable. isTold
    // shows that it is holding up the first pong.
    TQsWebSocketClient client(
        {.RequestUri = server_->Bad("flood=8a00"), .OnControlMessage = [&, wait = released.get_future().share()](auto) {
             isTold = true;
             wait.wait();
         }});
    client.Connect();
    EXPECT_TRUE(Eventually([&] { return isTold.load(); }));
    std::size_t last = 0, used = 1;
    // Ends when the memory has not changed for half a second, or when the limit is passed. The two
    // start values differ so that the loop runs at all.
    while (used != last && used < tooMuch) {
        std::this_thread::sleep_for(500ms);
        last = std::exchange(used, mallinfo2().uordblks - before);
    }
    // Has to come before the client is destroyed, as its handler is still waiting for this.
    released.set_value();
    EXPECT_LT(used, tooMuch);
}

// Each piece is empty, but the memory for them is not.
TEST_F(WebSocketClient, EndsMessagesWithoutEnd) {
    // An unfinished empty binary frame is followed by empty continuations without end. The limit
    // therefore has to count more than the payload, and the timeout of 600 keeps out of the way.
    TQsWebSocketClient client({.RequestUri = server_->Bad("then=0200&flood=0000"), .ReadWriteTimeout = 600});
    client.Connect();
    EXPECT_EQ(ErrorOf([&] { client.ReceiveBytes(); }), "The message is too large");
}

TEST_F(WebSocketClient, FollowsTheServerToAnotherAddress) {
    TQsWebSocketClient client({.RequestUri = server_->Bad("status=302+Found&Location=/?report=1")});
    client.Connect();
    client.SendText("abc");
    EXPECT_EQ(TextOf(client.ReceiveBytes()), "1 1 3");
}

TEST_F(WebSocketClient, WaitsNoLongerThanAsked) {
    TQsWebSocketClient client({.RequestUri = server_->Bad("")});
    client.Connect();
    client.SetReadWriteTimeout(1);
    std::byte some[10];
    EXPECT_EQ(client.Receive(some).Count, 0u);
    EXPECT_EQ(ErrorOf([&] { client.ReceiveBytes(10); }), "There is no enough data to read");
    EXPECT_EQ(ErrorOf([&] { client.Ping(); }), "Timeout expired, server has not responded");
    client.Close();  // without an answer
    EXPECT_EQ(client.GetState(), sAborted);

    const auto start = std::chrono::steady_clock::now();  // of a server that goes on answering, a byte now and then
    // The timeout has to hold for the answer as a whole: counted for each read, it would start
    // again with every byte and not run out.
    TQsWebSocketClient slow({.RequestUri = server_->Bad("trickle=0.2"), .ReadWriteTimeout = 1});
    EXPECT_THROW(slow.Connect(), SocketException);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 15s);
}

TEST_F(WebSocketClient, ChangesItsTimeoutWhileOpen) {
    TQsWebSocketClient client({.RequestUri = server_->Good("/idle")});
    client.Connect();
    const auto start = std::chrono::steady_clock::now();
    client.SetReadWriteTimeout(1);
    std::byte some[10];
    EXPECT_EQ(client.Receive(some).Count, 0u);
    EXPECT_THROW(for (;;) client.Send(Bytes(100'000)), SocketException);
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
}

TEST_F(WebSocketClient, HeartBeatDropsASilentServerAndTheWatchDogComesBack) {
    std::atomic<int> connects = 0, disconnects = 0;
    // This server doesn't answer pings, so the heartbeat drops the connection, and the watchdog
    // connects again without a pause, as its interval is 0.
    TQsWebSocketClient client({.RequestUri = server_->Bad(""),
                               .HeartBeat = {.Enabled = true, .Interval = 1, .Timeout = 1},
                               .WatchDog = {.Enabled = true, .Interval = 0},
                               .AfterConnect = [&] { ++connects; },
                               .AfterDisconnect = [&] { ++disconnects; }});
    client.Connect();
    EXPECT_TRUE(Eventually([&] { return connects >= 2; }));
    EXPECT_TRUE(Eventually([&] { return disconnects >= 1; }));  // told by another thread
    client.Abort();
    const int before = connects;
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(connects, before);  // the user has ended it
}

TEST_F(WebSocketClient, HeartBeatIsPatientDuringALongWrite) {
    // The 23.5 given as late is above the heartbeat's Timeout of 20, so a heartbeat that ran out
    // during the write would drop the connection. ReadWriteTimeout is far longer, so it does not
    // end the write first.
    TQsWebSocketClient client({.RequestUri = server_->Bad("report=1&late=23.5"),
                               .ReadWriteTimeout = 600,
                               .HeartBeat = {.Enabled = true, .Interval = 2, .Timeout = 20}});
    client.Connect();
    client.Send(Bytes(15'000'000));
    EXPECT_EQ(TextOf(client.ReceiveBytes()), "2 1 15000000");
}

TEST_F(WebSocketClient, WatchDogConnectsAgainUntilItGivesUp) {
    auto server = std::make_unique<Server>();
    std::atomic<int> connects = 0, errors = 0;
    std::promise<void> gaveUp;
    TQsWebSocketClient client({.RequestUri = server->Good("/drop"),
                               .WatchDog = {.Enabled = true, .Attempts = 3, .Interval = 0},
                               .AfterConnect = [&] { ++connects; },
                               .OnConnectFail = [&] { gaveUp.set_value(); },
                               .OnAsyncError = [&](std::exception_ptr) { ++errors; }});
    client.Connect();
    client.Close();
    client.Connect();  // nothing was lost so far
    client.SendText("go");
    // The first is the user's Connect, the second the one after Close, and the third the
    // watchdog's, once the text has made the server drop the connection. A Close by the user
    // counts as no loss.
    EXPECT_TRUE(Eventually([&] { return connects == 3; }));
    errors = 0;  // of the lost connection
    server.reset();
    ASSERT_EQ(gaveUp.get_future().wait_for(Patience), std::future_status::ready);
    EXPECT_GE(errors, 3);
}

TEST_F(WebSocketClient, WatchDogStaysAwayWhenTheUserClosesMeanwhile) {
    std::atomic<int> attempts = 0, connects = 0;
    std::promise<void> returns, closed;
    TQsWebSocketClient client({.RequestUri = server_->Good("/drop"),
                               .WatchDog = {.Enabled = true, .Interval = 0},
                               .BeforeConnect =
                                   [&] {
                                       // Attempt 1 is the user's Connect, attempt 2 the
                                       // watchdog's. The second stops here until closed is set,
                                       // which gives the test time to call Close. A promise can be
                                       // set once, so other attempts return early.
                                       if (++attempts != 2) return;
                                       returns.set_value();
                                       closed.get_future().wait();
                                   },
                               .AfterConnect = [&] { ++connects; }});
    client.Connect();
    client.SendText("go");
    ASSERT_EQ(returns.get_future().wait_for(Patience), std::future_status::ready);
    // Has to return while the watchdog's attempt still waits in BeforeConnect, since closed is set
    // only afterwards; waiting for that attempt would hang.
    EXPECT_EQ(ErrorOf([&] { client.Close(); }), "no error");
    closed.set_value();
    EXPECT_TRUE(Eventually([&] { return client.GetState() != sConnecting; }));
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(client.GetState(), sAborted);
    EXPECT_EQ(connects, 1);
    EXPECT_EQ(attempts, 2);
}

TEST_F(WebSocketClient, EndsWhileThreadsUseIt) {
    for (int round = 0; round < 20; ++round) {
        auto client = std::make_unique<TQsWebSocketClient>(
            TQsWebSocketClientOptions{.RequestUri = server_->Good("/echo"), .HeartBeat = {.Enabled = true}});
        client->Connect();
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i) {
            // Each loop ends with the exception that a call throws once the client has ended, and
            // ErrorOf swallows it. The four threads may receive each other's messages, so the
            // content isn't compared.
            threads.emplace_back([&] {
                ErrorOf([&] {
                    for (;;) {
                        client->Send(Bytes(3000));
                        client->ReceiveBytes();
                    }
                });
            });
        }
        std::this_thread::sleep_for(5ms);
        if (round % 2) {
            client->Abort();
        } else {
            ErrorOf([&] { client->Close(); });
        }
        for (auto& thread : threads) thread.join();
    }
}

TEST_F(WebSocketClient, AForkedChildLeavesItToItsParent) {
    const auto make = [] {
        return std::make_unique<TQsWebSocketClient>(
            TQsWebSocketClientOptions{.RequestUri = server_->Good("/echo"), .HeartBeat = {.Enabled = true}});
    };
    const auto echo = [](TQsWebSocketClient& client) {
        client.SendText("hello");
        return TextOf(client.ReceiveBytes());
    };
    // The first client is connected before the fork and belongs to the parent; unused has no
    // connection yet, so the child may open one with it.
    auto client = make(), unused = make();
    client->Connect();
    EXPECT_EQ(echo(*client), "hello");
    if (const pid_t child = fork(); child != 0) {
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    } else {
        // Ends the child if it hangs, so that waitpid returns and the status isn't 0.
        alarm(60);
        const bool silent = ErrorOf([&] { client->SendText("x"); }) == "The connection belongs to the parent process";
        client.reset();  // waits for no thread that is not here
        ErrorOf([&] { unused->Connect(); });
        // _exit skips the rest of the test program and the destructors of static objects, so the
        // child doesn't tear down the shared server.
        _exit(silent && echo(*unused) == "hello" ? 0 : 1);
    }
    // The parent's connection has to work as before, so the child must not have sent anything on
    // it, not even a close.
    EXPECT_EQ(echo(*client), "hello");
}
