/*
 * Drives TLS for web connections against servers on the loopback address, mainly openssl s_server,
 * but also a Python program and silent peers. Tests reach them through a TransportPlan or a web
 * request fitted with AllTransports, and compare the error code or the server's status page with
 * what the TLS options call for. RevokedServer also supplies certificates, keys and a revocation
 * list as files, so it has to stay alive while a test reads them, even where another process does
 * the talking. A server must be listening before the first connection, so ports are waited for or
 * read from its output.
 */
#include "tunnel/SSLIOHandler.h"

#include <gtest/gtest.h>

#include "http/Request.h"
#include "net/Socket.h"
#include "pki/File.h"
#include "pki/KeyFile.h"
#include "tls/ClientOptions.h"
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
    const auto tls = std::make_shared<TQsSSLClientOptions>();
    tls->Protocols = {TQsSSLProtocol::spTls12, TQsSSLProtocol::spTls13};
    // Resumption is tried with a TLS 1.2 ticket, with a TLS 1.2 session that the server remembers
    // because tickets are off, and with TLS 1.3. Only the first run sets
    // UseSecureSessionResumption; the others have to resume without it.
    for (const std::string arguments : {"-tls1_2", "-tls1_2 -no_ticket", "-tls1_3"}) {
        SCOPED_TRACE(arguments);
        const int port = FreePort();
        const Process server({"sh", "-c",
                              enter + "exec openssl s_server -www -cert crt -key key -accept " + std::to_string(port) + " " +
                                  arguments + " >/dev/null 2>&1"});
        HttpRequestOptions options{
            .RequestUri = "https://127.0.0.1:" + std::to_string(port),
            .SSLOptions = {.TrustServerCertificate = true, .UseSecureSessionResumption = arguments == "-tls1_2"},
            .Handlers = AllTransports(tls)};
        // Each call makes a new request from the shared options and then stores its session there,
        // so the next call offers it. The first call has none to offer.
        const auto ask = [&] {
            TVkHttpWebRequest request(options);
            const auto response = request.GetResponse();
            options.SessionInfo = response->GetSessionInfo();
            return response->ReadAsString();
        };
        WaitUntilListening(port);
        EXPECT_NE(ask().find("New, TLSv1."), std::string::npos);
        for (int i = 0; i < 2; ++i) EXPECT_NE(ask().find("Reused, TLSv1."), std::string::npos);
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
        // One thread plays both sides: the kernel completes the connection from the listen queue
        // before Accept is called. StartTls is not called, so the plain listener serves the secure
        // case too.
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
    // Each case spoils one value and leaves the other usable: an empty host with port 1, then a
    // good host with port 0. The code must name the one that is wrong.
    for (const auto& [host, port, code] :
         {std::tuple("", 1, TQsErrorCode::seWrongHostname), std::tuple("127.0.0.1", 0, TQsErrorCode::seWrongPort)}) {
        const TransportPlan plan{{.Host = host, .Port = port}, AllTransports()};
        EXPECT_EQ(CodeOf([&] { TSSLIOHandler::Connect(plan, {}); }), code);
    }
}

namespace {

// A web server whose certificate comes from an authority of its own, which has revoked it. Its page tells how it was spoken to.
class RevokedServer {
public:
    // Makes the files first and starts the server last, because openssl reads them at its start.
    // The extension goes into the server's own certificate; left empty, it gives an extension file
    // without entries.
    explicit RevokedServer(const std::string& arguments, const std::string& extension = {}) {
        const std::string make = R"(cd ')" + folder_ + R"(' && {
            openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=Root -keyout ca.key -out ca.crt
            issue() {  # NAME ISSUER EXTENSION
                openssl req -newkey rsa:2048 -nodes -subj /CN=$1 -keyout $1.key -out csr
                echo $3 >extensions
                openssl x509 -req -in csr -CA $2.crt -CAkey $2.key -set_serial 7 -extfile extensions -out $1.crt
            }
            issue 127.0.0.1 ca ')" +
                                 extension + R"('
            issue middle ca basicConstraints=CA:TRUE
            issue me middle
            printf 'R\t401231235959Z\t200101000000Z\t07\tunknown\t/CN=127.0.0.1\n' >index
            printf '[ca]\ndefault_ca=a\n[a]\ndatabase=index\ndefault_md=sha256\ndefault_crl_days=9\n' >cnf
            openssl ca -config cnf -gencrl -cert ca.crt -keyfile ca.key -out crl
        } 2>/dev/null)";
        if (std::system(make.c_str()) != 0) throw std::runtime_error("openssl");
        // With -verify 1 the server asks for a client certificate but goes on without one, which
        // the test whose callback sends none relies on. It knows ca.crt alone, so middle has to
        // come from the client.
        process_.emplace(std::vector<std::string>{
            "sh", "-c",
            "cd '" + folder_ +
                "' && exec openssl s_server -www -verify 1 -CAfile ca.crt -cert 127.0.0.1.crt -key 127.0.0.1.key " + arguments +
                " -accept " + std::to_string(Port) + " >/dev/null 2>&1"});
        WaitUntilListening(Port);
    }
    ~RevokedServer() { std::filesystem::remove_all(folder_); }

    std::string File(const std::string& name) const { return folder_ + '/' + name; }
    const int Port = FreePort();

private:
    static std::string MakeFolder() {
        std::string name = testing::TempDir() + "tls_XXXXXX";
        return mkdtemp(name.data());
    }

    // Set before the constructor's body, which builds its commands from it. process_ is optional
    // because it can start only after those commands have made the certificates.
    const std::string folder_ = MakeFolder();
    std::optional<Process> process_;
};

}  // namespace

// One TLS 1.3 server meets many sets of client options. The revocation list is added only near the
// end, because from then on the server's certificate counts as revoked and the cases above that
// expect success would fail.
TEST(SSLIOHandlerTest, ProgramsChooseHowTheySpeakTls) {
    using enum TQsErrorCode;
    const RevokedServer server("-tls1_3");
    const auto storage = std::make_shared<TQsMemoryStorage>();
    storage->AddCertificate("root", TQsCertificate::ImportAllFromFile(server.File("ca.crt")).front());
    storage->AddCertificate("middle", TQsCertificate::ImportAllFromFile(server.File("middle.crt")).front());
    storage->AddCertificate("me", TQsCertificate::ImportAllFromFile(server.File("me.crt")).front());
    storage->AddKey("me", ImportKeyFromFile(server.File("me.key")));

    TQsSSLClientOptions good;
    good.Protocols = {TQsSSLProtocol::spTls12, TQsSSLProtocol::spTls13};
    good.CipherSuites = {TQsSSLCipherAlgorithm::caAES_128_GCM_SHA256};
    good.Storage = storage;
    good.TrustStorageCertificates = true;
    const auto open = [&](std::shared_ptr<const TQsSSLClientOptions> options) {
        const TransportPlan plan{{.Host = "127.0.0.1", .Port = server.Port, .SSLOptions = {.ServerName = "127.0.0.1"}},
                                 AllTransports(std::move(options))};
        auto stream = plan.Open(true);
        stream->SetIsSecure(true);
        return stream;
    };
    // Does the same over a web request. With one group name for all, a connection of an earlier
    // request might be taken again if the TLS options did not count.
    const auto ask = [&](std::shared_ptr<const TQsSSLClientOptions> options) {
        TVkHttpWebRequest request({.RequestUri = "https://127.0.0.1:" + std::to_string(server.Port),
                                   .Handlers = AllTransports(std::move(options)),
                                   .ConnectionGroupName = "choosy"});
        return request.GetResponse()->ReadAsString();
    };
    const std::string page = ask(std::make_shared<TQsSSLClientOptions>(good));
    EXPECT_NE(page.find("New, TLSv1.3, Cipher is TLS_AES_128_GCM_SHA256"), std::string::npos);
    EXPECT_NE(page.find("Subject: CN=me"), std::string::npos);              // the server named the authority
    EXPECT_NE(page.find("Verify return code: 0 (ok)"), std::string::npos);  // and was shown who is between
    auto shy = good;
    shy.OnCertificateRequest = [](auto) { return std::nullopt; };
    EXPECT_EQ(ask(std::make_shared<TQsSSLClientOptions>(shy)).find("Subject: CN=me"), std::string::npos);

    // Adds an error to a chain that is otherwise in order, so the resulting code can only stem
    // from the callback. The first certificate in the chain is the server's own.
    const auto refuse = [](auto chain, auto& errors) {
        if (chain.front()->GetSubjectName().GetText() == "CN=127.0.0.1") errors.Insert(TQsCertificateStatus::csInvalidPolicies);
    };
    // The old protocols case goes back to the defaults but keeps the storage, which is read before
    // the assignment overwrites the object it comes from. The defaults leave out TLS 1.3, so this
    // server answers with an alert.
    const std::tuple<const char*, TQsErrorCode, std::function<void(TQsSSLClientOptions&)>> cases[] = {
        {"as it is", seSuccess, [](auto&) {}},
        {"the only authority", seSuccess,
         [](auto& options) {
             options.TrustStorageCertificates = false;
             options.CACertificateName = "root";
         }},
        {"another authority", seCertNotTrusted,
         [](auto& options) {
             // This certificate is in the storage but has not issued the server's, so naming it as
             // the authority doesn't help.
             options.CACertificateName = "me";
             options.TrustStorageCertificates = false;
         }},
        {"an authority that is not there", seCertNotTrusted,
         [](auto& options) {
             options.TrustStorageCertificates = false;
             // A name without an entry has to end in distrust, not in falling back to what the
             // storage holds.
             options.CACertificateName = "rot";
         }},
        {"nobody vouches", seCertNotTrusted, [](auto& options) { options.TrustStorageCertificates = false; }},
        {"old protocols", seFailureAlert, [](auto& options) { options = {.CipherSuites = {}, .Storage = options.Storage}; }},
        {"a callback that refuses", seInvalidPolicies, [&](auto& options) { options.OnServerCertificateValidation = refuse; }},
        {"a certificate without a key", seCertificateMustBePrivate,
         [](auto& options) { options.ClientCertificateName = "root"; }},
        {"names without a storage", seStorageNoSet, [](auto& options) { options.Storage = nullptr; }},
        {"compression", seCompressionNotSupported, [](auto& options) { options.Compression = TQsCompression::csRequired; }},
    };
    for (const auto& [name, code, change] : cases) {
        SCOPED_TRACE(name);
        const auto options = std::make_shared<TQsSSLClientOptions>(good);
        change(*options);
        EXPECT_EQ(CodeOf([&] { open(options); }), code);
        EXPECT_EQ(CodeOf([&] { ask(options); }), code);  // the connection of the first request is not for them
    }
    EXPECT_EQ(CodeOf([&] { open(nullptr); }), seFailureAlert);  // the database's own way never changes

    const auto stream = open(std::make_shared<TQsSSLClientOptions>(good));
    stream->SetTimeout(1);
    EXPECT_EQ(stream->ReadNoWait({}), 0u);
    EXPECT_FALSE(stream->IsTimeout());  // who wants nothing has nothing to wait for
    stream->Close();

    // The options share this storage, so the next connection sees the list without new options.
    storage->AddCRL(TQsCRL::Import(ReadFile(server.File("crl"))));
    EXPECT_EQ(CodeOf([&] { open(std::make_shared<TQsSSLClientOptions>(good)); }), seCertificateIsRevoked);
    good.DisableCRLValidation = true;
    EXPECT_EQ(CodeOf([&] { open(std::make_shared<TQsSSLClientOptions>(good)); }), seSuccess);
}

// A failed handshake must not leave a plain stream behind: Connect succeeds, SetIsSecure throws,
// and the later Write has to throw too instead of sending its text unencrypted.
TEST(SSLIOHandlerTest, SendsNothingInTheClearWhenTlsFails) {
    const RevokedServer server("");  // of an authority that nobody here knows
    const TransportPlan plan{{.Host = "127.0.0.1", .Port = server.Port}, AllTransports()};
    const auto handle = TSSLIOHandler::Connect(plan, {});
    EXPECT_EQ(CodeOf([&] { handle->SetIsSecure(true); }), TQsErrorCode::seCertNotTrusted);
    EXPECT_THROW(handle->Write(AsBytes("secret")), SocketException);
}

// Three servers are asked for new keys: one allows renegotiation, one refuses it, and one speaks
// TLS 1.3, which has key updates instead. The data sent after each request has to pass unharmed.
TEST(SSLIOHandlerTest, WebConnectionsChangeTheirKeys) {
    const RevokedServer files("");
    for (const std::string arguments : {"-tls1_2 -client_renegotiation", "-tls1_2 -no_renegotiation", "-tls1_3"}) {
        SCOPED_TRACE(arguments);
        const int port = FreePort();
        const Process server({"sh", "-c",
                              "exec openssl s_server -quiet -rev -cert '" + files.File("me.crt") + "' -key '" +
                                  files.File("me.key") + "' " + arguments + " -accept " + std::to_string(port) + " 2>/dev/null"});
        WaitUntilListening(port);
        const auto options = std::make_shared<TQsSSLClientOptions>();
        options->Protocols = {TQsSSLProtocol::spTls12, TQsSSLProtocol::spTls13};
        TQsSecureConnection connection(
            {{.Host = "127.0.0.1", .Port = port, .Timeout = Patience.count(), .SSLOptions = {.TrustServerCertificate = true}},
             AllTransports(options)},
            true);
        EXPECT_EQ(CodeOf([&] { connection.Renegotiate(); }), TQsErrorCode::seConnectionNotSecure);
        connection.StartTls();
        for (int i = 0; i < 3; ++i) {
            connection.Renegotiate();
            connection.Write(AsBytes("abc\n"));
            std::byte answer[4];
            // The server sends the line back reversed, because of -rev. The answer may come in
            // pieces, so each read continues behind the bytes already there.
            for (std::size_t size = 0; size < 4;) size += connection.ReadNoWait(std::span(answer).subspan(size));
            EXPECT_EQ(AsText(answer), "cba\n");
        }
    }
}

// While nobody answers the hello, and while a revocation list does not come.
TEST(SSLIOHandlerTest, RequestsEndDuringTheHandshake) {
    // The first peer stalls the hello. The second stands behind the list address in the server's
    // certificate, so there the handshake gets as far as fetching the list.
    Peer silent({"sleep:60"}), withoutList({"sleep:60"});
    const RevokedServer server("", "crlDistributionPoints=URI:http://127.0.0.1:" + std::to_string(withoutList.Port));
    for (const int port : {silent.Port, server.Port}) {
        const auto start = std::chrono::steady_clock::now();
        TVkHttpWebRequest request({.RequestUri = "https://127.0.0.1:" + std::to_string(port),
                                   .SSLOptions = {.CA = server.File("ca.crt")},
                                   .Handlers = AllTransports()});
        std::stop_source stop;
        auto answer = StartWaiting([&] { return request.GetResponse(stop.get_token()); });
        std::this_thread::sleep_for(std::chrono::milliseconds(200));  // it has slept before, for the way to the server
        stop.request_stop();
        EXPECT_THROW(answer.get(), OperationCanceledException);

        TQsSecureConnection connection(
            {{.Host = "127.0.0.1", .Port = port, .SSLOptions = {.CA = server.File("ca.crt")}}, AllTransports()}, true);
        std::stop_source other;
        auto handshake = StartWaiting([&] { connection.StartTls(other.get_token()); });
        // Without a pause before it, the stop may reach StartTls before the handshake or in the
        // midst of it; both have to end in the same exception.
        other.request_stop();
        EXPECT_THROW(handshake.get(), OperationCanceledException);
        EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
    }
}

// A server that ends TLS, and then looks what becomes of the socket.
TEST(SSLIOHandlerTest, ProgramsMayKeepTheSocketAfterTls) {
    const RevokedServer files("");
    for (const bool keepsIt : {false, true}) {
        // unwrap exchanges the TLS close alerts and gives back the plain socket. The line from
        // stdin holds the check until the client has read the end. An empty recv then means that
        // the client closed its socket, a timeout that it is still open.
        Process server({PythonProgram, "-c", R"(
import socket, ssl, sys
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(*sys.argv[1:])
listener = socket.create_server(("127.0.0.1", 0))
print(listener.getsockname()[1], flush=True)
plain = context.wrap_socket(listener.accept()[0], server_side=True).unwrap()
sys.stdin.readline()  # until the client has heard of it
plain.settimeout(1)
try:
    print("closed" if plain.recv(1) == b"" else "data", flush=True)
except TimeoutError:
    print("open", flush=True)
)",
                        files.File("me.crt"), files.File("me.key")});
        const auto options = std::make_shared<TQsSSLClientOptions>();
        options->DisableCloseSocketOnShutdownAlert = keepsIt;
        const TransportPlan plan{
            {.Host = "127.0.0.1", .Port = std::stoi(server.ReadLine()), .SSLOptions = {.TrustServerCertificate = true}},
            AllTransports(options)};
        const auto stream = plan.Open(true);
        stream->SetIsSecure(true);
        std::byte data[1];
        EXPECT_EQ(stream->ReadNoWait(data), 0u);
        server.WriteLine("");
        EXPECT_EQ(server.ReadLine(), keepsIt ? "open" : "closed");
    }
}
