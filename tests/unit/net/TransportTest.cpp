/*
 * Checks how a plan becomes a stack of transports and which failures must end it instead of
 * letting a weaker connection through. The fake handlers open the layer below by calling back into
 * the plan, so one Open(true) runs down through the factories to a TCP stream. Inverted bytes show
 * which layer is in secure mode. The last two tests work on environment variables, which belong to
 * the whole process, and clear what they set.
 */
#include "net/Transport.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "Peer.h"
#include "net/IOHandler.h"
#include "net/Tcp.h"
#include "runtime/Error.h"
#include "runtime/TimeLimit.h"

namespace {

// A transport over TCP whose "secure" mode turns every bit around, so that a mix-up of the two modes shows.
class Inverting : public TVkIOHandle {
public:
    explicit Inverting(std::unique_ptr<TVkVio> vio) : vio_(std::move(vio)) {}
    void Shutdown() override { vio_->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override {
        std::size_t count = vio_->ReadNoWait(to);
        // The inner transport reports a failed read as 0 with an error code. Without the throw
        // that failure would pass for the end of the stream.
        if (count == 0 && vio_->LastErrorCode() != 0) throw SocketException(vio_->LastError(), vio_->LastErrorCode());
        if (secure_)
            for (auto& byte : to.first(count)) byte = ~byte;
        return count;
    }
    std::size_t Write(std::span<const std::byte> from) override { return vio_->Write(from); }
    bool WaitForData(int milliseconds) override { return vio_->WaitForData(milliseconds); }
    int GetTimeout() const override { return vio_->GetTimeout(); }
    void SetTimeout(int seconds) override { vio_->SetTimeout(seconds); }
    void SetIsSecure(bool secure) override { secure_ = secure; }
    bool GetIsSecure() const override { return secure_; }

private:
    const std::unique_ptr<TVkVio> vio_;
    bool secure_ = false;
};

// Open(false) leaves the TLS layer out; Open(true) would come back to this factory without end.
std::unique_ptr<TVkIOHandle> OpenTls(const TransportPlan& plan, std::stop_token stop) {
    return std::make_unique<Inverting>(plan.Open(false, stop));
}
std::unique_ptr<TVkIOHandle> OpenSsh(const TransportPlan& plan, std::stop_token stop) {
    return std::make_unique<Inverting>(plan.ToGateway().Open(false, stop));
}

// A tunnel that always has something to read.
struct Endless : TVkIOHandle {
    void Shutdown() override {}
    std::size_t ReadNoWait(std::span<std::byte> to) override { return to.size(); }
    std::size_t Write(std::span<const std::byte> from) override { return from.size(); }
    bool WaitForData(int) override { return true; }
    int GetTimeout() const override { return 0; }
    void SetTimeout(int) override {}
};

TransportPlan PlanTo(int port) {
    TransportPlan plan;
    plan.Host = "127.0.0.1";
    plan.Port = port;
    plan.Timeout = Patience.count();
    return plan;
}

}  // namespace

TEST(Transport, NobodyTalksOnBeyondTheTimeLimit) {
    TVkVioHandler vio({}, [](auto&&...) { return std::make_unique<Endless>(); });
    vio.Connect();
    std::byte block[10];
    // Not passed to vio: the limit applies by being alive in this scope. Endless itself knows no
    // timeout, so the one seen below stems from here.
    const TimeLimit limit(Deadline(100));
    const auto start = std::chrono::steady_clock::now();
    while (vio.ReadNoWait(block) > 0) ASSERT_LT(std::chrono::steady_clock::now() - start, Patience);
    EXPECT_TRUE(vio.IsTimeout());
}

TEST(Transport, NeverFallsBackWhenAHandlerIsMissing) {
    // A refused connect to port 1 would raise another type and fail the test, so the missing
    // handler has to be noticed before anything is dialled.
    TransportPlan plain = PlanTo(1), ssh = plain, http = plain;
    ssh.SSHOptions.Enabled = true;
    http.HttpOptions.Enabled = true;
    EXPECT_THROW(plain.Open(true), NotSupportedException);
    EXPECT_THROW(ssh.Open(false), NotSupportedException);
    EXPECT_THROW(http.Open(false), NotSupportedException);
}

TEST(Transport, StartsTlsOnTheOpenStream) {
    Peer peer({"recv:1", "send:53", "recv:1", "send:acac", "sleep:60"});
    // TLS over SSH over a tunnel: only the lowest of them knows how to reach anybody.
    TransportPlan plan = PlanTo(1);
    plan.HttpOptions.Enabled = true;
    plan.SSHOptions = {.Enabled = true, .Hostname = "127.0.0.1", .Port = peer.Port};
    plan.Handlers = {OpenSsh, OpenTls, [](const TransportPlan& lowest) {
                         return std::make_unique<TVkVioTcp>(lowest.Host, lowest.Port, lowest.IPVersion);
                     }};
    // Runs OpenTls, which leads to OpenSsh, whose gateway plan hands peer.Port to the lowest
    // handler. Port 1, the final target, is not dialled.
    auto vio = plan.Open(true);

    std::byte one[1];
    vio->Write(one);
    EXPECT_EQ(vio->ReadNoWait(one), 1u);
    EXPECT_EQ(one[0], std::byte('S'));
    // The peer's 0xac turned around is 0x53, an 'S'. Two Inverting layers are stacked here; were
    // both switched, they would cancel out and the raw bytes would come through.
    vio->SetIsSecure(true);
    vio->Write(one);
    Bytes two(2);
    EXPECT_EQ(vio->Read(two), 2u);
    EXPECT_EQ(AsText(two), "SS");
    // The handler raises; the stream answers 0 and keeps the reason.
    vio->SetTimeout(1);
    EXPECT_EQ(vio->ReadNoWait(one), 0u);
    EXPECT_TRUE(vio->IsTimeout());
}

TEST(Transport, RefusesBytesThatCameBeforeTls) {
    Peer peer({"send:5341", "sleep:60"});
    TransportPlan plan = PlanTo(peer.Port);
    plan.Handlers.Tls = OpenTls;
    auto vio = plan.Open(true);
    std::byte one[1];
    ASSERT_TRUE(vio->WaitForData(10000));
    // Takes the 53 and leaves the 41, which came in the clear and would otherwise be read as if
    // TLS had delivered it.
    vio->Read(one);
    EXPECT_THROW(vio->SetIsSecure(true), SocketException);
    EXPECT_FALSE(vio->GetConnected());
}

TEST(Transport, SendsNothingInTheClearThatWasToBeSecure) {
    struct Refusing : Inverting {
        using Inverting::Inverting;
        void SetIsSecure(bool) override { throw Exception("The certificate is not trusted"); }
    };
    Peer peer({"sleep:60"}), other({"sleep:60"});
    TransportPlan plan = PlanTo(peer.Port);
    plan.Handlers.Tls = [](const TransportPlan& to, std::stop_token stop) {
        return std::make_unique<Refusing>(to.Open(false, stop));
    };
    const auto refused = plan.Open(true);
    EXPECT_THROW(refused->SetIsSecure(true), Exception);
    // A failed start of TLS has to close the stream, so that a caller who goes on regardless sends
    // nothing.
    EXPECT_FALSE(refused->GetConnected());
    EXPECT_EQ(refused->Write(AsBytes("secret")), 0u);

    struct Deaf : Inverting {  // as tunnels without TLS are
        using Inverting::Inverting;
        // Ignores the request silently while GetIsSecure stays false, so a normal return is no
        // proof that the mode has changed.
        void SetIsSecure(bool) override {}
    };
    const TVkIOHandler openDeaf = [](const TransportPlan& to, std::stop_token stop) {
        return std::make_unique<Deaf>(to.Open(false, stop));
    };
    for (const bool isEarly : {false, true}) {
        Peer third({"sleep:60"});
        TVkVioHandler deaf(PlanTo(third.Port), openDeaf);
        if (isEarly) deaf.SetIsSecure(true);
        // Which of the two calls throws is left open: a request made early may already fail in
        // Connect, a late one in SetIsSecure.
        EXPECT_THROW((deaf.Connect(), deaf.SetIsSecure(true)), NotSupportedException);
        EXPECT_FALSE(deaf.GetConnected());
    }

    TVkVioHandler early(PlanTo(other.Port), OpenTls);
    early.SetIsSecure(true);
    early.Connect();
    EXPECT_TRUE(early.GetIsSecure());
}

TEST(Transport, ClosingEndsAConnectInsideAHandler) {
    Peer proxy({"sleep:60"});  // takes the request and never answers
    TransportPlan plan = PlanTo(1);
    plan.Timeout = 0;
    plan.ProxyOptions = {.Hostname = "127.0.0.1", .Port = proxy.Port};
    TVkVioHandler vio(plan, OpenTls);
    auto failure = StartWaiting([&] { EXPECT_THROW(vio.Connect(), SocketException); });
    // Connect has no finished transport yet, so Close has to reach the attempt inside the factory,
    // which passes its stop token on to Open.
    vio.Close();
    EXPECT_EQ(failure.wait_for(Patience), std::future_status::ready);
}

TEST(Transport, DoesNotBeginWhatWasStoppedBefore) {
    Peer deaf({"full"});
    TransportPlan plan = PlanTo(deaf.Port);
    plan.Timeout = 60;
    std::stop_source stop;
    stop.request_stop();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(plan.Open(false, stop.get_token()), SocketException);
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
}

TEST(Transport, AsksNoProxyForTheHostsOfNoProxy) {
    setenv("http_proxy", "proxy:3128", 1);
    const TProxyOptions environment{.UseSystemSettings = true, .SystemProxyType = TVkProxyType::ptHttp};
    for (const auto& [list, host, isStraight] : {
             std::tuple{"", "a.test", false},
             {"*", "a.test", true},
             {"b.test, A.test", "a.test", true},
             {".test", "b.a.Test", true},
             {"a.test", "ba.test", false},
             {"b.a.test", "a.test", false},
             {"127.0.0.1 ::1", "::1", true},
             {"10.0.0.0/9", "10.127.0.1", true},
             {"10.0.0.0/9", "10.128.0.1", false},
             {"fe80::/10", "febf::1", true},
             {"0.0.0.0/0", "::1", false},
             {"0.0.1", "127.0.0.1", false},
         }) {
        setenv("no_proxy", list, 1);
        EXPECT_EQ(environment.For(host).Hostname, isStraight ? "" : "proxy") << list << ' ' << host;
    }
    unsetenv("no_proxy");
    unsetenv("http_proxy");
}

TEST(Transport, FindsTheProxyOfTheEnvironment) {
    struct Case {
        const char* name;
        const char* value;
        TVkProxyType type;
        std::optional<ProxyAddress> found;
    };
    using enum TVkProxyType;
    for (const auto& [name, value, type, found] : {
             // A missing or unreadable port gives 0. The last @ ends the user part, so "p@ss"
             // stays whole and proxy is the host. The brackets around an IPv6 address are dropped.
             // A variable for http says nothing about https.
             Case{"HTTPS_PROXY", "192.0.2.10:3128", ptHttps, {{"192.0.2.10", 3128}}},
             Case{"all_proxy", "socks5://192.0.2.7:1080", ptSocks, {{"192.0.2.7", 1080}}},
             Case{"all_proxy", "192.0.2.7", ptFtp, {{"192.0.2.7", 0}}},
             Case{"http_proxy", "proxy:none", ptHttp, {{"proxy", 0}}},
             Case{"http_proxy", "http://user:p@ss@proxy:3128/", ptHttp, {{"proxy", 3128}}},
             Case{"http_proxy", "http://[::1]:3128", ptHttp, {{"::1", 3128}}},
             Case{"http_proxy", "http://proxy:3128", ptHttps, std::nullopt},
         }) {
        // Cleared in each round and in both spellings, since the machine may have its own; a
        // leftover all_proxy could answer the last row, which expects nothing.
        for (const char* scheme : {"all", "http", "https", "ftp", "socks"}) unsetenv((std::string(scheme) + "_proxy").c_str());
        for (const char* scheme : {"ALL", "HTTP", "HTTPS", "FTP", "SOCKS"}) unsetenv((std::string(scheme) + "_PROXY").c_str());
        setenv(name, value, 1);
        EXPECT_EQ(TProxyOptions{.SystemProxyType = type}.GetSystemProxy(), found) << value;
        unsetenv(name);
    }
}
