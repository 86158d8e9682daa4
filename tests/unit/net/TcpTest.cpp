/*
 * Checks the TCP stream against a scripted peer on loopback, over the kernel's own sockets. A test
 * gives the peer its steps, such as "recv:1" or "send:2a" with bytes in hex, connects and then
 * judges counts, error codes and elapsed time. A count of 0 has several meanings, so it is often
 * paired with LastErrorCode or IsTimeout. Comparisons with Patience catch hangs, while
 * ExpectOneSecondSince also demands that nothing ends early.
 */
#include "net/Tcp.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/time.h>

#include <chrono>
#include <future>
#include <thread>

#include "Peer.h"
#include "net/AsyncReceiver.h"
#include "net/Socket.h"
#include "runtime/Error.h"
#include "unit/runtime/ForkProbe.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

std::unique_ptr<TVkVioTcp> ConnectTo(int port, int timeout = Patience.count()) {
    auto vio = std::make_unique<TVkVioTcp>("127.0.0.1", port, TIPVersion::ivIPv4);
    vio->SetTimeout(timeout);
    vio->Connect();
    return vio;
}

// 251 is prime and shares no factor with the usual block sizes, so a block that is lost or moved
// shows: byte 2048 is 40 here, where a period of 256 would give 0 again.
Bytes Pattern(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = std::byte(i % 251);
    return bytes;
}

// What was to last a second. A busy machine may add to that, but nothing ends early.
void ExpectOneSecondSince(Clock::time_point start) {
    EXPECT_GE(Clock::now() - start, 1s);
    EXPECT_LT(Clock::now() - start, Patience);
}

// Interrupts every system call of this thread's process, as a profiler or a Python program with timers does.
class SignalStorm {
public:
    SignalStorm() {
        struct sigaction action {};
        // The default action of SIGALRM ends the process, so an empty handler stands in. With
        // sa_flags zero there is no SA_RESTART, and interrupted blocking calls come back with
        // EINTR.
        action.sa_handler = [](int) {};
        sigaction(SIGALRM, &action, &before_);
        itimerval often{{0, 3000}, {0, 3000}};
        setitimer(ITIMER_REAL, &often, nullptr);
    }
    ~SignalStorm() {
        itimerval never{};
        // The timer stops before the old handler returns; the other way round a last alarm could
        // meet the default action and end the test run.
        setitimer(ITIMER_REAL, &never, nullptr);
        sigaction(SIGALRM, &before_, nullptr);
    }

private:
    struct sigaction before_ {};
};

// Other exceptions pass through and fail the test. Success has a text of its own, so that one
// comparison covers both outcomes.
std::string FailureOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const SocketException& failure) {
        return failure.what();
    }
    return "no failure";
}

}  // namespace

TEST(Tcp, ReadsAreCompleteHoweverTheBytesArrive) {
    constexpr std::size_t total = 120000;
    Peer peer({"drip:" + std::to_string(total)});
    SignalStorm storm;
    auto vio = ConnectTo(peer.Port);
    // One byte more than will come: the sizes below add up to 109652, so the last read asks for
    // 10349 bytes and gets 10348.
    Bytes received(total + 1);
    std::size_t at = 0;
    for (std::size_t size : {1, 4, 2047, 2048, 10, 40000, 0, 32768, 32769, 5}) {
        ASSERT_EQ(vio->Read(std::span(received).subspan(at, size)), size);
        at += size;
    }
    EXPECT_EQ(vio->Read(std::span(received).subspan(at)), total - at);  // cut short by the end of the stream
    EXPECT_EQ(vio->LastErrorCode(), 0);
    received.pop_back();
    EXPECT_TRUE(received == Pattern(total));
}

TEST(Tcp, TellsTheEndATimeoutAndAResetApart) {
    std::byte one[1];
    {
        Peer peer({});
        auto vio = ConnectTo(peer.Port);
        EXPECT_TRUE(vio->WaitForData(-1));
        EXPECT_EQ(vio->ReadNoWait(one), 0u);
        EXPECT_EQ(vio->LastErrorCode(), 0);
        EXPECT_EQ(vio->LastError(), "");
    }
    {
        // The peer sends its byte after it has received one, so the first read must run into its
        // limit of one second.
        Peer peer({"recv:1", "send:2a", "sleep:60"});
        SignalStorm storm;
        auto vio = ConnectTo(peer.Port, 1);
        auto start = Clock::now();
        EXPECT_FALSE(vio->HasData());
        EXPECT_EQ(vio->ReadNoWait(one), 0u);
        EXPECT_TRUE(vio->IsTimeout());
        ExpectOneSecondSince(start);
        // The stream is still good. A write, perhaps of another thread, does not hide how the read has ended.
        vio->Write(one);
        EXPECT_TRUE(vio->IsTimeout());
        EXPECT_EQ(vio->ReadNoWait(one), 1u);
        EXPECT_EQ(one[0], std::byte(0x2a));
        EXPECT_FALSE(vio->IsTimeout());
    }
    {
        Peer peer({"recv:1", "reset"});
        auto vio = ConnectTo(peer.Port);
        vio->Write(one);
        EXPECT_EQ(vio->ReadNoWait(one), 0u);
        EXPECT_EQ(vio->LastErrorCode(), ECONNRESET);
        EXPECT_EQ(vio->LastError(),
                  "Error on data reading from the connection:\r\nConnection reset by peer.\r\nSocket Error Code: 104($68)");
        EXPECT_EQ(vio->Write(one), 0u);  // and no SIGPIPE
        EXPECT_EQ(vio->LastErrorCode(), EPIPE);
    }
}

// The peer answers while it is written to, and stops reading until its answers are taken.
TEST(Tcp, ALongWriteDoesNotBlockBothSides) {
    // Far more than the socket buffers of both sides hold. Write can finish only if it takes in
    // answers while it sends and keeps them for the later Read.
    constexpr std::size_t size = 30'000'000;
    Peer peer({"answer:" + std::to_string(size)});
    auto vio = ConnectTo(peer.Port);
    vio->SetSendTimeout(Patience.count());
    Bytes sent = Pattern(size), received(size);
    ASSERT_EQ(vio->Write(sent), size) << vio->LastError();
    EXPECT_TRUE(vio->HasData());
    ASSERT_EQ(vio->Read(received), size) << vio->LastError();
    EXPECT_TRUE(sent == received);
}

TEST(Tcp, ReadingAndWritingOnTwoThreadsKeepsTheOrder) {
    constexpr std::size_t size = 30'000'000;
    Peer peer({"answer:" + std::to_string(size)});
    auto vio = ConnectTo(peer.Port);
    Bytes sent = Pattern(size), received(size);
    // Writer and reader both take bytes off the socket here. A read that overtook answers already
    // kept by the write would give the right count in the wrong order, which the comparison at the
    // end notices.
    auto writer = std::async(std::launch::async, [&] { return vio->Write(sent); });
    std::this_thread::sleep_for(20ms);  // so that the write has begun to take in answers
    EXPECT_EQ(vio->Read(received), size);
    EXPECT_EQ(writer.get(), size);
    EXPECT_TRUE(sent == received);
}

TEST(Tcp, AWriteNobodyTakesEndsInTime) {
    Peer peer({"sleep:60"});
    auto vio = ConnectTo(peer.Port);
    vio->SetSendTimeout(1);
    // Must exceed what the kernel buffers without a reader, or the write would succeed at once.
    Bytes much(30'000'000);
    auto start = Clock::now();
    EXPECT_LT(vio->Write(much), much.size());
    EXPECT_TRUE(vio->IsTimeout());
    ExpectOneSecondSince(start);
}

TEST(Tcp, ClosingWakesAReaderOfAnotherThread) {
    for (bool close : {false, true}) {
        Peer peer({"sleep:60"});
        auto vio = ConnectTo(peer.Port, 0);
        int closings = 0;
        vio->SetOnClose([&](TVkVio&) { ++closings; });
        auto reader = StartWaiting([&] {
            std::byte one[1];
            return vio->ReadNoWait(one);
        });
        // Either call has to wake the blocked read. Close runs two or three times in a round, yet
        // its handler is to count one.
        close ? vio->Close() : vio->Shutdown();
        EXPECT_EQ(reader.wait_for(Patience), std::future_status::ready);
        EXPECT_EQ(reader.get(), 0u);
        vio->Close();
        vio->Close();
        EXPECT_EQ(closings, 1);
        // On a closed stream waiting throws, whereas writing answers 0 and leaves the reason in
        // LastError.
        EXPECT_EQ(FailureOf([&] { vio->WaitForData(0); }), "Socket not connected");
        EXPECT_EQ(vio->Write(Bytes(1)), 0u);
        EXPECT_EQ(vio->LastError(), "Error on data writing to the connection: Invalid socket");
    }
}

TEST(Tcp, ConnectFailuresSayWhy) {
    const int freePort = FreePort();
    TVkVioTcp refused("127.0.0.1", freePort, TIPVersion::ivIPv4);
    std::string text = "Cannot connect to server on host '127.0.0.1':\r\nConnection refused.\r\nSocket Error Code: 111($6F)";
    EXPECT_EQ(FailureOf([&] { refused.Connect(); }), text);
    EXPECT_EQ(refused.LastError(), text);
    EXPECT_EQ(refused.LastErrorCode(), ECONNREFUSED);
    EXPECT_FALSE(refused.GetConnected());

    // Cut to 16 bits this would be the free port again, for example 65536 + 40000 = 105536 becomes
    // 40000, and the failure would speak of a refused connection instead of a wrong number.
    TVkVioTcp beyond("127.0.0.1", 65536 + freePort, TIPVersion::ivIPv4);
    EXPECT_EQ(FailureOf([&] { beyond.Connect(); }), "There is no port " + std::to_string(65536 + freePort));

    // A part above 255 makes a name of it, never another address.
    for (int timeout : {0, 5}) {
        TVkVioTcp unknown("300.1.1.1", freePort, TIPVersion::ivIPv4);
        unknown.SetTimeout(timeout);
        EXPECT_TRUE(FailureOf([&] { unknown.Connect(); }).starts_with("Unknown host '300.1.1.1'.\r\nSocket Error Code: "));
    }
}

TEST(Tcp, GatewaysMayHaveAnAddressOfTheOtherVersion) {
    for (const auto version : {TIPVersion::ivIPv4, TIPVersion::ivIPv6, TIPVersion::ivIPBoth}) {
        for (const bool isThere : {true, false}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(version) << isThere);
            const Peer peer({"end"});
            TVkVioTcp gateway("127.0.0.1", isThere ? peer.Port : FreePort(), version);
            gateway.SetIsGateway(true);
            gateway.SetTimeout(5);
            const std::string failure = FailureOf([&] { gateway.Connect(); });
            // A refusal proves that the address was tried although the version may ask for another
            // kind; a complaint about the version would contain neither text.
            EXPECT_NE(failure.find(isThere ? "no failure" : "Connection refused"), failure.npos) << failure;
        }
    }
}

TEST(Tcp, AConnectEndsAfterItsTimeoutOrWhenItIsClosed) {
    Peer deaf({"full"});
    SignalStorm storm;
    TVkVioTcp vio("127.0.0.1", deaf.Port, TIPVersion::ivIPv4);
    vio.SetConnectionTimeout(1);
    auto start = Clock::now();
    EXPECT_EQ(FailureOf([&] { vio.Connect(); }), "Cannot connect to server on host '127.0.0.1': Connection timed out");
    ExpectOneSecondSince(start);

    // The same object connects again after its failure. With the limit of one second gone, Close
    // is to end the attempt, and the text tells that apart from a timeout.
    vio.SetConnectionTimeout(0);
    auto failure = StartWaiting([&] { return FailureOf([&] { vio.Connect(); }); });
    vio.Close();
    EXPECT_EQ(failure.wait_for(Patience), std::future_status::ready);
    EXPECT_EQ(failure.get(), "Socket was aborted");
}

TEST(Tcp, WorksWithManyOpenFiles) {
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    if (before.rlim_max < 1200) GTEST_SKIP() << "this user may not open 1200 files";
    const rlimit limit{std::max<rlim_t>(before.rlim_cur, 1200), before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &limit);
    // open hands out the lowest free number. Once 1100 is reached the lower ones are taken, and
    // the sockets made next lie above 1024, beyond what an fd_set of select can hold.
    std::vector<int> files;
    while (files.empty() || files.back() < 1100) files.push_back(open("/dev/null", O_RDONLY | O_CLOEXEC));
    Peer peer({"sleep:0.05", "send:2a"});
    auto vio = ConnectTo(peer.Port);
    EXPECT_GT(vio->GetSocket()->Handle(), 1024);
    EXPECT_TRUE(vio->WaitForData(10000));
    std::byte one[1];
    EXPECT_EQ(vio->ReadNoWait(one), 1u);
    for (int file : files) close(file);
    setrlimit(RLIMIT_NOFILE, &before);
}

TEST(Tcp, AForkedChildLeavesTheStreamToItsParent) {
    Peer peer({"recv:2"});
    auto vio = ConnectTo(peer.Port);
    if (pid_t child = fork(); child != 0) {
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    } else {
        // Failed expectations in the child would not reach the parent's report, so the outcome
        // travels as the exit code.
        bool silent = vio->Write(AsBytes("XX")) == 0 && vio->LastError() == "The connection belongs to the parent process";
        vio.reset();  // neither sends nor ends the stream
        // _exit leaves out the exit handlers and the rest of the test run, which the child has
        // inherited.
        _exit(silent ? 0 : 1);
    }
    EXPECT_EQ(vio->Write(AsBytes("ok")), 2u);
    // Hex of "ok". Had the child's bytes gone out, 5858 would stand here.
    EXPECT_EQ(peer.ReadLine(), "6f6b");
}

// Whoever closes all handles of the process closes ours, too, and the number goes to the next one who opens something.
TEST(Tcp, LeavesItsNumberToTheNextOwner) {
    Peer peer({"recv:1"});
    auto vio = ConnectTo(peer.Port);
    int theirs[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, theirs), 0);
    const int number = vio->GetSocket()->Handle();
    // dup2 closes our socket and puts theirs under its number in one step, while vio still
    // remembers that number.
    dup2(theirs[0], number);
    EXPECT_EQ(write(theirs[1], "x", 1), 1);

    std::byte memory[1];
    EXPECT_EQ(vio->Write(AsBytes("ours")), 0u);
    EXPECT_EQ(vio->LastErrorCode(), EBADF);
    vio->WaitForData(-1);
    EXPECT_EQ(vio->ReadNoWait(memory), 0u);
    EXPECT_EQ(vio->LastErrorCode(), EBADF);
    vio->Shutdown();
    vio.reset();

    EXPECT_EQ(recv(theirs[1], memory, 1, MSG_DONTWAIT), -1) << "neither written to nor ended";
    // The x sent earlier is still unread, so ReadNoWait has not taken it, and the number is still
    // open although vio has gone.
    EXPECT_EQ(recv(number, memory, 1, MSG_DONTWAIT), 1);
    for (int handle : {number, theirs[0], theirs[1]}) close(handle);
}

TEST(Tcp, ListensAndAccepts) {
    struct Case {
        const char* host;
        TIPVersion version;
        const char* text;
    };
    for (auto [host, version, text] : {Case{"127.0.0.1", TIPVersion::ivIPv4, "127.0.0.1"},
                                       Case{"::1", TIPVersion::ivIPBoth, "0000:0000:0000:0000:0000:0000:0000:0001"}}) {
        TVkVioTcp listener("", 0, version);
        listener.SetBindAddress(host);
        try {
            listener.Bind();
        } catch (const SocketException& failure) {
            ASSERT_EQ(failure.ErrorCode, EADDRNOTAVAIL);  // no IPv6 here
            continue;
        }
        EXPECT_EQ(FailureOf([&] { listener.Bind(); }), "Socket error");
        EXPECT_EQ(FailureOf([&] { listener.SetBindAddress("::"); }), "Cannot change host for the active connection");
        listener.Listen(1);
        TVkVioTcp client(host, listener.GetLocalPort(), version);
        client.Connect();
        auto server = listener.Accept();
        EXPECT_EQ(server->GetRemotePort(), client.GetLocalPort());
        EXPECT_EQ(server->GetRemoteAddress(), text);
        EXPECT_EQ(client.GetRemoteAddress(), text);
        EXPECT_EQ(server->GetSocketOption(SOL_SOCKET, SO_KEEPALIVE), 1);
        EXPECT_EQ(FailureOf([&] { server->GetSocketOption(SOL_SOCKET, -1); }),
                  "Error on retrieving socket options:\r\nProtocol not available.\r\nSocket Error Code: 92($5C)");

        auto waiting = StartWaiting([&] { return FailureOf([&] { listener.Accept(); }); });
        listener.Close();
        EXPECT_TRUE(waiting.get().starts_with("Error on accepting of incoming connection attempt:\r\n"));
    }
}

TEST(Tcp, ReceivesOnAThreadOfItsOwn) {
    Peer peer({"send:01", "recv:1", "send:02", "recv:1", "send:03", "recv:1"});
    auto vio = ConnectTo(peer.Port);
    std::string received;
    std::promise<void> ended;
    // Declared last and so destroyed first, before the text, the promise and the stream that its
    // callback uses. Returning true asks for further calls; the peer holds the next byte back
    // until the callback has written.
    const AsyncReceiver receiver(*vio, [&] {
        std::byte memory[10];
        const std::size_t count = vio->ReadNoWait(memory);
        received += AsText(std::span(memory).first(count));
        if (count > 0) {
            vio->Write(Bytes(1));
        } else {
            ended.set_value();
        }
        return count > 0;
    });
    EXPECT_EQ(ended.get_future().wait_for(Patience), std::future_status::ready);
    EXPECT_EQ(received, "\1\2\3");
}

TEST(Tcp, StopsReceivingFromAnyThread) {
    Peer peer({"recv:1", "send:01", "sleep:60"});
    auto vio = ConnectTo(peer.Port);
    std::promise<void> gone;
    std::unique_ptr<AsyncReceiver> receiver;
    receiver = std::make_unique<AsyncReceiver>(*vio, [&] {
        // The receiver is destroyed on its own thread here, which must not wait for itself.
        receiver.reset();
        gone.set_value();
        return false;
    });
    // The peer sends after this byte, so the callback cannot run before receiver has been
    // assigned.
    vio->Write(Bytes(1));
    EXPECT_EQ(gone.get_future().wait_for(Patience), std::future_status::ready);

    Peer silent({"sleep:60"});
    vio = ConnectTo(silent.Port);
    const auto start = std::chrono::steady_clock::now();
    // Nothing will arrive, so destruction itself has to wake the waiting thread.
    std::make_unique<AsyncReceiver>(*vio, [] { return true; }).reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
}

TEST(Tcp, FindsHostsInAForkedChild) {
    ExpectToWorkInForkedChildren([] {
        // fork copies just the calling thread, so a lookup in the child cannot count on helper
        // threads started by the parent.
        int error;
        ASSERT_TRUE(ResolveHost("localhost", TIPVersion::ivIPv4, error, {}));  // without a name server
    });
}
