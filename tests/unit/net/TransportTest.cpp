#include "net/Transport.h"

#include <gtest/gtest.h>

#include "Peer.h"
#include "net/IOHandler.h"
#include "net/Tcp.h"
#include "runtime/Error.h"

namespace {

// A handler over TCP whose "secure" mode turns every bit around, so that a mix-up of the two modes shows.
class InvertingHandler : public TVkIOHandler {
public:
    explicit InvertingHandler(std::string& log, std::unique_ptr<TVkIOHandler> inner = nullptr) : log_(log) {
        log_ += inner ? "tls(ssh) " : "handler ";
    }
    std::unique_ptr<Handle> Connect(const TransportPlan& plan) override { return std::make_unique<Inverting>(plan); }

private:
    class Inverting : public Handle {
    public:
        explicit Inverting(const TransportPlan& plan) : vio_(plan.Host, plan.Port, plan.IPVersion) { vio_.Connect(); }
        void Shutdown() override { vio_.Shutdown(); }
        std::size_t ReadNoWait(std::span<std::byte> to) override {
            std::size_t count = vio_.ReadNoWait(to);
            if (count == 0 && vio_.LastErrorCode() != 0) throw SocketException(vio_.LastError(), vio_.LastErrorCode());
            if (secure_)
                for (auto& byte : to.first(count)) byte = ~byte;
            return count;
        }
        std::size_t Write(std::span<const std::byte> from) override { return vio_.Write(from); }
        bool WaitForData(int milliseconds) override { return vio_.WaitForData(milliseconds); }
        int GetTimeout() const override { return vio_.GetTimeout(); }
        void SetTimeout(int seconds) override { vio_.SetTimeout(seconds); }
        void SetIsSecure(bool secure) override { secure_ = secure; }
        bool GetIsSecure() const override { return secure_; }

    private:
        TVkVioTcp vio_;
        bool secure_ = false;
    };

    std::string& log_;
};

TransportPlan PlanTo(int port) {
    TransportPlan plan;
    plan.Host = "127.0.0.1";
    plan.Port = port;
    plan.Timeout = 1;
    return plan;
}

}  // namespace

TEST(Transport, NeverFallsBackWhenAHandlerIsMissing) {
    TransportPlan plain = PlanTo(1), ssh = plain, http = plain;
    ssh.SSHOptions.Enabled = true;
    http.HttpOptions.Enabled = true;
    EXPECT_THROW(plain.Open(true), NotSupportedException);
    EXPECT_THROW(ssh.Open(false), NotSupportedException);
    EXPECT_THROW(http.Open(false), NotSupportedException);
}

TEST(Transport, StartsTlsOnTheOpenStream) {
    std::string log;
    Peer peer({"recv:1", "send:53", "recv:1", "send:acac", "sleep:3"});
    TransportPlan plan = PlanTo(peer.Port);
    plan.SSHOptions.Enabled = true;
    plan.Handlers.Ssh = [&] { return std::make_unique<InvertingHandler>(log); };
    plan.Handlers.Tls = [&](auto inner) { return std::make_unique<InvertingHandler>(log, std::move(inner)); };
    auto vio = plan.Open(true);
    EXPECT_EQ(log, "handler tls(ssh) ");

    std::byte one[1];
    vio->Write(one);
    EXPECT_EQ(vio->ReadNoWait(one), 1u);
    EXPECT_EQ(one[0], std::byte('S'));
    vio->SetIsSecure(true);
    vio->Write(one);
    Bytes two(2);
    EXPECT_EQ(vio->Read(two), 2u);
    EXPECT_EQ(AsText(two), "SS");
    // The handler raises; the stream answers 0 and keeps the reason.
    EXPECT_EQ(vio->ReadNoWait(one), 0u);
    EXPECT_TRUE(vio->IsTimeout());
}

TEST(Transport, RefusesBytesThatCameBeforeTls) {
    std::string log;
    Peer peer({"send:5341", "sleep:3"});
    TransportPlan plan = PlanTo(peer.Port);
    plan.Handlers.Tls = [&](auto inner) { return std::make_unique<InvertingHandler>(log, std::move(inner)); };
    auto vio = plan.Open(true);
    std::byte one[1];
    ASSERT_TRUE(vio->WaitForData(1000));
    vio->Read(one);
    EXPECT_THROW(vio->SetIsSecure(true), SocketException);
    EXPECT_FALSE(vio->GetConnected());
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
             Case{"HTTPS_PROXY", "192.0.2.10:3128", ptHttps, {{"192.0.2.10", 3128}}},
             Case{"all_proxy", "socks5://192.0.2.7:1080", ptSocks, {{"192.0.2.7", 1080}}},
             Case{"all_proxy", "192.0.2.7", ptFtp, {{"192.0.2.7", 0}}},
             Case{"http_proxy", "proxy:none", ptHttp, {{"proxy", 0}}},
             Case{"http_proxy", "http://user:p@ss@proxy:3128/", ptHttp, {{"proxy", 3128}}},
             Case{"http_proxy", "http://[::1]:3128", ptHttp, {{"::1", 3128}}},
             Case{"http_proxy", "http://proxy:3128", ptHttps, std::nullopt},
         }) {
        for (const char* scheme : {"all", "http", "https", "ftp", "socks"}) unsetenv((std::string(scheme) + "_proxy").c_str());
        for (const char* scheme : {"ALL", "HTTP", "HTTPS", "FTP", "SOCKS"}) unsetenv((std::string(scheme) + "_PROXY").c_str());
        setenv(name, value, 1);
        EXPECT_EQ(TProxyOptions{.SystemProxyType = type}.GetSystemProxy(), found) << value;
        unsetenv(name);
    }
}
