#include "http/Tunnel.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <future>
#include <thread>

#include "HttpPeer.h"
#include "runtime/Error.h"

using namespace std::chrono_literals;

namespace {

// A tunnel to a peer of tests/support/net_peer.py.
std::unique_ptr<TVkVio> OpenTunnel(const HttpPeer& script, const Peer& peer, const std::string& behaviour = "") {
    const TransportPlan plan{{.Host = "127.0.0.1",
                              .Port = peer.Port,
                              .Timeout = Patience.count(),
                              .HttpOptions = {.Enabled = true, .Url = script.Url("/" + behaviour)}},
                             {.HttpTunnel = MakeHttpTunnel}};
    return plan.Open(false);
}

}  // namespace

TEST(HttpTunnel, ALongWriteDoesNotBlockBothSides) {
    constexpr std::size_t size = 12'000'000;
    const HttpPeer script("http_tunnel.py");
    const Peer peer({"answer:" + std::to_string(size)});
    const auto vio = OpenTunnel(script, peer);
    vio->SetTimeout(60);
    Bytes sent(size), received(size);
    for (std::size_t i = 0; i < size; ++i) sent[i] = static_cast<std::byte>(i * i >> 8);
    ASSERT_EQ(vio->Write(sent), size);
    EXPECT_EQ(vio->Read(received), size);
    EXPECT_TRUE(received == sent);
    EXPECT_EQ(vio->ReadNoWait(received), 0u);
    EXPECT_EQ(vio->LastErrorCode(), 0);
}

TEST(HttpTunnel, ATimeOutLosesNothing) {
    const HttpPeer script("http_tunnel.py");
    Peer peer({"recv:1", "line", "send:414243", "recv:1"});
    const auto vio = OpenTunnel(script, peer);
    std::byte one[1], three[3];
    EXPECT_FALSE(vio->HasData());
    EXPECT_FALSE(vio->WaitForData(50));
    vio->Write(one);
    vio->SetTimeout(1);
    EXPECT_EQ(vio->ReadNoWait(three), 0u);
    EXPECT_TRUE(vio->IsTimeout());
    peer.WriteLine("");
    EXPECT_TRUE(vio->WaitForData(10000));
    vio->SetTimeout(10);
    EXPECT_EQ(vio->Read(three), 3u);
    EXPECT_EQ(AsText(three), "ABC");
}

TEST(HttpTunnel, AReplyThatIsCutShortIsAnError) {
    const HttpPeer script("http_tunnel.py");
    for (std::size_t size = 0; size <= 6; ++size) {
        const Peer peer({"send:414243", "sleep:60"});
        const auto vio = OpenTunnel(script, peer, "r.1.cut" + std::to_string(size));
        std::byte three[3];
        const bool isWhole = size == 6;
        EXPECT_EQ(vio->ReadNoWait(three), isWhole ? 3u : 0u) << size;
        EXPECT_EQ(vio->LastErrorCode() != 0, !isWhole) << size;
        EXPECT_EQ(vio->Write(three), isWhole ? 3u : 0u) << size;
    }
}

TEST(HttpTunnel, AReplyThatNeverEndsTakesLittleMemory) {
    const auto peakMegabytes = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024;
    };
    const HttpPeer script("http_tunnel.py");
    const Peer peer({"send:414243", "sleep:60"});
    const auto before = peakMegabytes();
    const auto vio = OpenTunnel(script, peer, "endless");
    Bytes block(50'000'000);
    EXPECT_EQ(vio->Read(block), block.size());
    EXPECT_EQ(AsText(block).substr(0, 5), "ABC11");
    EXPECT_EQ(vio->Write(std::span(block).first(10)), 10u);
    std::this_thread::sleep_for(500ms);
    EXPECT_LT(peakMegabytes() - before, 200);
}

TEST(HttpTunnel, ClosingEndsEveryWait) {
    const HttpPeer script("http_tunnel.py");
    const Peer peer({"sleep:60"}), silent({"sleep:60"});
    const auto vio = OpenTunnel(script, peer);
    vio->SetTimeout(0);
    auto reader = StartWaiting([&] {
        std::byte one[1];
        return vio->ReadNoWait(one);
    });
    vio->Close();
    ASSERT_EQ(reader.wait_for(Patience), std::future_status::ready);
    EXPECT_EQ(reader.get(), 0u);

    // A web server that takes the requests and never answers.
    const TransportPlan plan{
        {.Host = "h", .HttpOptions = {.Enabled = true, .Url = "http://127.0.0.1:" + std::to_string(silent.Port)}}, {}};
    const auto opening = MakeHttpTunnel(plan);
    auto connect = StartWaiting([&] { EXPECT_THROW(opening->Connect(), SocketException); });
    opening->Close();
    EXPECT_EQ(connect.wait_for(Patience), std::future_status::ready);
}
