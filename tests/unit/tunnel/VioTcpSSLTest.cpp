/*
 * Tests TLS streams built on the OpenSSL library against a PostgreSQL server and openssl s_server.
 * LogIn puts an OpenSSLStream into an OpenSSLHandle and hands that to the protocol as its TLS
 * transport; other tests use the stream bare, with StartTls doing PostgreSQL's opening exchange by
 * hand. The order is Connect, the plain request if the server wants one, then SetIsSecure(true)
 * for the handshake. The trusted certificate comes from the environment, and its key is expected
 * beside it with the extension .key.
 */
#include "tunnel/VioTcpSSL.h"

#include "net/IOHandler.h"
#include "pki/Certificate.h"
#include "tunnel/OpenSSL.h"
#include "unit/net/Peer.h"
#include "unit/pg/ServerSession.h"

namespace {

class OpenSSLStream : public TVkVioTcpSSL {
public:
    using TVkVioTcpSSL::TVkVioTcpSSL;
    Bytes EndpointBinding() const override {
        Bytes binding = TVkVioTcpSSL::EndpointBinding();
        // One flipped bit is enough to make the binding name another certificate; at throws if the
        // binding is empty.
        if (IsBindingWrong) binding.at(0) ^= std::byte{1};
        return binding;
    }
    bool IsBindingWrong = false;
};

// Puts the stream under a PostgreSQL session.
class OpenSSLHandle : public TVkIOHandle {
public:
    explicit OpenSSLHandle(std::unique_ptr<TVkVio> stream) : stream_(std::move(stream)) {}
    void Shutdown() override { stream_->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override { return stream_->ReadNoWait(to); }
    std::size_t Write(std::span<const std::byte> from) override { return stream_->Write(from); }
    bool WaitForData(int milliseconds) override { return stream_->WaitForData(milliseconds); }
    int GetTimeout() const override { return stream_->GetTimeout(); }
    void SetTimeout(int seconds) override { stream_->SetTimeout(seconds); }
    void SetIsSecure(bool secure) override { stream_->SetIsSecure(secure); }
    bool GetIsSecure() const override { return stream_->GetIsSecure(); }
    Bytes EndpointBinding() const override { return stream_->EndpointBinding(); }

private:
    std::unique_ptr<TVkVio> stream_;
};

class VioTcpSSLTest : public ServerTest {
protected:
    static std::unique_ptr<TPgSQLProtocol> LogIn(const TVkVioTcpSSL::Settings& settings, bool isBindingWrong = false,
                                                 int port = 0) {
        auto plan = Plan();
        if (port != 0) plan->Port = port;
        // Captures by value, because the plan holds the function beyond this scope. The flag is
        // set before the stream is handed over, so it is in place when the login asks for the
        // binding.
        plan->Handlers.Tls = [=](const TransportPlan& way, std::stop_token) {
            auto stream = std::make_unique<OpenSSLStream>(way.Host, way.Port, settings, way.IPVersion);
            stream->IsBindingWrong = isBindingWrong;
            stream->Connect();
            return std::make_unique<OpenSSLHandle>(std::move(stream));
        };
        auto login = Login();
        login.SSLMode = TSSLMode::smRequire;
        auto protocol = std::make_unique<TPgSQLProtocol>();
        protocol->Connect(plan, login);
        return protocol;
    }

    static std::string ErrorOf(const TVkVioTcpSSL::Settings& settings, bool isBindingWrong = false) {
        try {
            LogIn(settings, isBindingWrong);
        } catch (const std::exception& error) {
            return error.what();
        }
        return "";
    }

    static void StartTls(TVkVioTcpSSL& stream) {
        stream.Connect();
        // The request is its own length, 8, followed by PostgreSQL's code for asking for TLS. The
        // size is passed along because the text holds zero bytes, at which a plain literal would
        // end.
        const std::string request("\0\0\0\x08\x04\xd2\x16\x2f", 8);
        ASSERT_EQ(stream.Write(AsBytes(request)), request.size());
        std::byte answer;
        // Just one byte is read, S for yes; what follows belongs to the handshake.
        ASSERT_EQ(stream.ReadNoWait({&answer, 1}), 1u);
        ASSERT_EQ(answer, std::byte{'S'});
        EXPECT_THROW(stream.SetIsSecure(false), EAssertionFailed);
        stream.SetIsSecure(true);
    }

    const TVkVioTcpSSL::Settings trusting_{.CAFile = ReadEnvironment("PGSSLROOTCERT")};
};

}  // namespace

// Has to come first: the library stays once it is loaded.
TEST(OpenSSLTest, SaysWhenThereIsNoLibrary) {
    // The constructor already needs the library, so nothing is connected to port 1. The name is
    // set back at the end, or later tests would look for the missing library as well.
    OpenSSL::SetLibraryName("libmissing.so");
    try {
        TVkVioTcpSSL("localhost", 1, {}, TIPVersion::ivIPv4);
        ADD_FAILURE();
    } catch (const Exception& error) {
        EXPECT_TRUE(std::string_view(error.what()).starts_with("OpenSSL client library couldn't be loaded."));
        EXPECT_NE(std::string_view(error.what()).find("libmissing.so"), std::string_view::npos);
    }
    OpenSSL::SetLibraryName({});
}

// The server lets nobody in whose binding names another certificate than its own.
TEST_F(VioTcpSSLTest, BindsTheLoginToTheConnection) {
    const auto protocol = LogIn(trusting_);
    EXPECT_EQ(QueryValue(*protocol, "SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()"), "t");
    EXPECT_EQ(ErrorOf(trusting_, true), "Authentication failed");
}

TEST_F(VioTcpSSLTest, CarriesMuchBothWays) {
    const auto protocol = LogIn(trusting_);
    // The first query has the server build the 20,000,000 characters, the second carries them in
    // its own text. Equal hashes show that the large write arrived whole.
    EXPECT_EQ(QueryValue(*protocol, "SELECT md5(repeat('0123456789', 2000000))"), QueryValue(
                                                                                      *protocol, "SELECT md5('" + [] {
                                                                                          std::string text;
                                                                                          for (int i = 0; i < 2000000; ++i)
                                                                                              text += "0123456789";
                                                                                          return text;
                                                                                      }() + "')"));
    // The size is the digits plus the commas: 9 + 180 + 2700 + 36000 + 450000 + 5400000 up to
    // 999999, then 7 * 2000001, and 2999999 commas, which makes 22888895.
    const std::string text = QueryValue(*protocol, "SELECT string_agg(i::text, ',') FROM generate_series(1, 3000000) i");
    EXPECT_EQ(text.size(), 22888895u);
    EXPECT_TRUE(text.ends_with(",2999999,3000000"));
}

// After an answer that is long enough the server wants a new one, and the next question waits for its end.
TEST_F(VioTcpSSLTest, SendsAfterNewHandshakes) {
    const auto key = std::filesystem::path(trusting_.CAFile).replace_extension(".key").string();
    // The program is given the server's port and prints its own, to which LogIn then goes, so the
    // stream's TLS ends there.
    SupportProgram terminator("tls_terminator.py", {std::to_string(Plan()->Port), trusting_.CAFile, key, "100000"});
    const auto protocol = LogIn(trusting_, false, std::stoi(terminator.ReadLine()));
    for (int i = 0; i < 20; ++i) EXPECT_EQ(QueryValue(*protocol, "SELECT repeat('x', 300000)").size(), 300000u);
}

TEST_F(VioTcpSSLTest, RefusesServersItDoesNotTrust) {
    // Without a CAFile nobody vouches for the server, so the handshake itself fails; the missing
    // files fail in the calls that the messages name.
    EXPECT_TRUE(ErrorOf({}).starts_with("SSL_do_handshake = -1\r\n")) << ErrorOf({});
    EXPECT_NE(ErrorOf({.CAFile = "/missing/ca.pem"}).find("SSL_CTX_load_verify_locations failure"), std::string::npos);
    EXPECT_NE(
        ErrorOf({.CertFile = "/missing/client.pem", .CAFile = trusting_.CAFile}).find("SSL_CTX_use_certificate_file failure"),
        std::string::npos);
}

// Whatever suites the program lists.
TEST_F(VioTcpSSLTest, WantsACertificateAndEncryption) {
    // aNULL suites have no certificate and eNULL suites no encryption; level 0 keeps OpenSSL from
    // dropping them by itself. The server has nothing else to offer, and is held to TLS 1.2
    // because these lists don't govern TLS 1.3. The client also lists a proper suite, so its list
    // is not empty without the bad ones.
    for (const std::string suites : {"aNULL:@SECLEVEL=0", "eNULL:@SECLEVEL=0"}) {
        const int port = FreePort();
        const Process server({"openssl", "s_server", "-quiet", "-tls1_2", "-cert", trusting_.CAFile, "-key",
                              std::filesystem::path(trusting_.CAFile).replace_extension(".key").string(), "-cipher", suites,
                              "-accept", std::to_string(port)});
        WaitUntilListening(port);
        auto settings = trusting_;
        settings.CipherList = suites + ":ECDHE-RSA-AES128-GCM-SHA256";
        TVkVioTcpSSL stream("127.0.0.1", port, settings, TIPVersion::ivIPv4);
        stream.Connect();
        EXPECT_THROW(stream.SetIsSecure(true), Exception) << suites;
    }
}

TEST_F(VioTcpSSLTest, SaysWhichHostItWants) {
    const auto key = std::filesystem::path(trusting_.CAFile).replace_extension(".key").string();
    for (const std::string name : {"localhost", "elsewhere"}) {
        const int port = FreePort();
        // With -servername_fatal the server breaks off when the hello names another host than its
        // own, so the handshake succeeds just where that name is localhost.
        const Process server({"openssl", "s_server", "-quiet", "-cert", trusting_.CAFile, "-key", key, "-cert2", trusting_.CAFile,
                              "-key2", key, "-servername", name, "-servername_fatal", "-accept", std::to_string(port)});
        WaitUntilListening(port);
        TVkVioTcpSSL stream("localhost", port, trusting_, TIPVersion::ivIPv4);
        stream.Connect();
        if (name == "localhost") {
            stream.SetIsSecure(true);
        } else {
            EXPECT_THROW(stream.SetIsSecure(true), Exception);
        }
    }
}

TEST_F(VioTcpSSLTest, WaitsForDataBehindTheTls) {
    TVkVioTcpSSL stream(Plan()->Host, Plan()->Port, trusting_, TIPVersion::ivIPv4);
    StartTls(stream);
    const auto certificates = TQsCertificate::ImportAllFromFile(trusting_.CAFile);
    EXPECT_EQ(stream.GetPeerCertificate(), certificates.at(0)->GetRawData());
    // Tickets have come by now, but nothing for us.
    EXPECT_FALSE(stream.WaitForData(50));
    ASSERT_EQ(stream.Write(AsBytes(std::string("\0\0\0\x08\0\x99\0\0", 8))), 8u);  // an unknown protocol
    EXPECT_TRUE(stream.WaitForData(5000));
    EXPECT_TRUE(stream.HasData());
    std::array<std::byte, 1000> error;
    // This read takes the server's whole message; the 0 bytes with error code 0 after it are the
    // orderly end.
    EXPECT_GT(stream.Read(error), 0u);
    EXPECT_EQ(stream.Read(error), 0u);
    EXPECT_EQ(stream.LastErrorCode(), 0);
}

// Somebody on the way closes the connection, or makes the server give up.
TEST_F(VioTcpSSLTest, OnlyTheServerEndsTheStream) {
    for (const bool isCut : {true, false}) {
        TVkVioTcpSSL stream(Plan()->Host, Plan()->Port, trusting_, TIPVersion::ivIPv4);
        StartTls(stream);
        const auto line = stream.GetSocket();
        // Either the local reading side is shut, so the stream ends without a TLS close alert, or
        // three bytes posing as an encrypted record go to the server, which can't decrypt them.
        // void gives both branches the same type.
        isCut ? line->Shutdown(SHUT_RD) : void(line->TryWrite(AsBytes(std::string_view("\x17\x03\x03\0\x03not", 8))));
        EXPECT_TRUE(stream.WaitForData(5000));
        // The second read shows that the error stays and doesn't turn into a normal end.
        for (int i = 0; i < 2; ++i) {
            std::byte next;
            EXPECT_EQ(stream.Read({&next, 1}), 0u);
            EXPECT_NE(stream.LastErrorCode(), 0) << isCut;
        }
    }
}
