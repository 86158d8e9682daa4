#include "tls/SecureConnection.h"

#include <netinet/tcp.h>

#include "unit/net/Peer.h"
#include "unit/tls/Engines.h"

namespace {

// The first three belong to TLS 1.3, the rest to older versions. The older ones all need an RSA
// certificate, which is why our servers here are given the RSA pair rather than the EC one.
const std::vector suites{
    caAES_128_GCM_SHA256,        caAES_256_GCM_SHA384,   caCHACHA20_POLY1305_SHA256, caECDHE_RSA_AES_256_GCM_SHA384,
    caECDHE_RSA_AES_128_CBC_SHA, caRSA_3DES_168_CBC_SHA, caRSA_RC4_128_SHA};

// Reads until at least size bytes have come or Receive returns 0. The last block is not cut, so
// more than size may be returned, and callers that compare the whole text also notice surplus
// bytes that came along.
std::string ReadText(TSecureConnection& connection, std::size_t size) {
    std::string text;
    std::byte data[1000];
    while (text.size() < size) {
        const std::size_t count = connection.Receive(data);
        if (count == 0) break;
        text += AsText(std::span(data).first(count));
    }
    return text;
}

// Without a connection to try it out: openssl takes a rest after each.
void ConnectWhenListening(TVkVioTcp& tcp) {
    // A program just started may not listen yet. After 1000 pauses of 10 milliseconds, ten seconds
    // or more, the failure is passed on.
    for (int tries = 0;; ++tries) {
        try {
            return tcp.Connect();
        } catch (const SocketException&) {
            if (tries == 1000) throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
}

}  // namespace

// The key files that EngineTest makes once per suite lie in folder_, so commands change to that
// directory before they name rsa.crt or ec.crt.
class PeerTest : public EngineTest {};

// Servers that others have written.
TEST_F(PeerTest, Servers) {
    Write("status", {"\x30\x03\x0A\x01\x06", 5});  // what an authority says that does not want to tell
    // With exec the server takes the place of the shell, so the child process is the server
    // itself. The port is appended to this text, so the option that takes it has to stay last.
    // SECLEVEL=0 lets openssl speak the old versions.
    const std::string openssl =
        "exec openssl s_server -quiet -rev -client_renegotiation -cert rsa.crt -key rsa.key -status_file status "
        "-cipher ALL:@SECLEVEL=0 -accept ";
    const std::string gnutls =
        "exec gnutls-serv --quiet --echo --x509certfile rsa.crt --x509keyfile rsa.key --priority "
        "NORMAL:+RSA:+3DES-CBC:+ARCFOUR-128:+SHA1:+VERS-ALL:%COMPAT --port ";
    struct Row {
        std::string Server, Arguments;
        TQsSSLProtocols Protocols;
        TQsSSLProtocol Agreed;
        TQsSSLCipherAlgorithm OnlySuite = caNone;
    };
    const Row rows[] = {
        {openssl, "", {spTls1, spTls11, spTls12}, spTls12},
        {openssl, "", {spTls12, spTls13}, spTls13},
        {openssl, " -groups P-256", {spTls13}, spTls13},  // wants another hello
        {openssl, " -groups P-521 -ciphersuites TLS_AES_256_GCM_SHA384", {spTls12, spTls13}, spTls13},
        {openssl, " -ciphersuites TLS_CHACHA20_POLY1305_SHA256", {spTls13}, spTls13},
        {openssl, " -no_renegotiation", {spTls12}, spTls12},
        {openssl, " -tls1_1", {spTls1, spTls11, spTls12}, spTls11},
        {openssl, " -tls1", {spTls1, spTls11, spTls12, spTls13}, spTls1},
        {gnutls, "", {spTls12, spTls13}, spTls13},
        {gnutls, "", {spTls1}, spTls1, caRSA_RC4_128_SHA},
        {gnutls, "", {spTls11, spTls12}, spTls12, caRSA_3DES_168_CBC_SHA},
        {gnutls, " --recordsize 600", {spTls13}, spTls13},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.Server.substr(5, 8) + row.Arguments);
        const int port = FreePort();
        const Process server(
            {"sh", "-c",
             "cd '" + folder_.string() + "' && " + row.Server + std::to_string(port) + row.Arguments + " 2>/dev/null"});
        auto options = Options(row.Protocols, row.OnlySuite == caNone ? suites : std::vector{row.OnlySuite});
        options.ClientHelloExtensions.Set(TTLSExtensionType::etCertificateStatusRequest, [](ByteBuffer& body) {
            body.AppendBE<std::uint8_t>(1);  // as the authority's protocol has it
            body.AppendBE<std::uint32_t>(0);
        });
        // With either limit in force, the 5001 bytes of the answer take at least five records and
        // have to be put together again.
        options.RecordSizeLimit = 1000;                                  // gnutls knows both,
        options.MaxFragmentLength = TQsMaxFragmentLengthType::mfl_2_10;  // openssl only this
        TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
        ConnectWhenListening(tcp);
        TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
        connection.Handshake();
        EXPECT_EQ(connection.GetSessionInfo().Protocol, row.Agreed);
        // Equal letters read the same backwards, so one expectation fits both openssl, which
        // reverses each line, and gnutls, which returns it as it was.
        const std::string text(5000, 'x');
        connection.Send(AsBytes(text + "\n"));
        EXPECT_EQ(ReadText(connection, text.size() + 1), text + "\n");
        // The server with -no_renegotiation refuses, and the connection has to go on with its old
        // keys.
        if (row.Arguments.empty() || row.Arguments == " -no_renegotiation") {  // openssl takes a second for it
            connection.Renegotiate();
            connection.Send(AsBytes("again\n"));
            // Only the length is compared, as openssl answers "niaga" and gnutls "again".
            EXPECT_EQ(ReadText(connection, 6).size(), 6);
        }
        connection.Shutdown();
    }
}

// What the other servers do not speak any more, and one that fills its records.
TEST_F(PeerTest, OldVersionsAndFiniteFields) {
    // selfserv takes its certificate from a database, under the nickname rsa, so the key pair goes
    // there by way of a PKCS #12 file. The password x only protects that file between the two
    // steps. With && the first failure stops the rest.
    Run("mkdir nss && certutil -N -d nss --empty-password && openssl pkcs12 -export -name rsa -in rsa.crt -inkey rsa.key "
        "-passout pass:x -out rsa.p12 && pk12util -i rsa.p12 -d nss -W x");
    const int port = FreePort(), tls13Port = FreePort();
    const auto command = [](int at, const std::string& versions) {
        return std::vector<std::string>{"sh", "-c",
                                        "cd '" + folder_.string() + "' && exec selfserv -n rsa -d nss -V " + versions + " -p " +
                                            std::to_string(at) + " 2>/dev/null"};
    };
    // The option for suites travels in the same string as the versions. Its four hexadecimal
    // numbers are the four suites that the rows below use before TLS 1.3.
    const Process server(command(port, "ssl3:tls1.2 -c :0005:000a:0033:009e"));
    const Process tls13Server(command(tls13Port, "tls1.3:tls1.3"));  // never both
    constexpr std::pair<TQsSSLProtocol, TQsSSLCipherAlgorithm> rows[] = {
        {spSsl3, caRSA_RC4_128_SHA},         {spSsl3, caRSA_3DES_168_CBC_SHA},        {spSsl3, caDHE_RSA_AES_128_CBC_SHA},
        {spTls1, caDHE_RSA_AES_128_CBC_SHA}, {spTls12, caDHE_RSA_AES_128_GCM_SHA256}, {spTls13, caAES_128_GCM_SHA256}};
    for (const auto& [version, suite] : rows) {
        SCOPED_TRACE(std::string(TCipherSuites::Find(suite)->Name) + " in version " + std::to_string(static_cast<int>(version)));
        TVkVioTcp tcp("127.0.0.1", version == spTls13 ? tls13Port : port, TIPVersion::ivIPv4);
        ConnectWhenListening(tcp);
        // One version and one suite are offered, so a completed handshake already proves that this
        // pair was agreed on.
        auto options = Options({version}, {suite});
        options.RecordSizeLimit = 512;  // then this server puts the ends of long messages and the next ones into one record
        TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
        connection.Handshake();
        connection.Send(AsBytes("GET / HTTP/1.0\r\n\r\n"));
        EXPECT_NE(ReadText(connection, 1000).find("GET / HTTP/1.0"), std::string::npos);  // it shows what it was asked
    }
}

// Each connection goes on with the session of the one before, also when that has changed its keys.
TEST_F(PeerTest, SessionsOfServers) {
    // Four ways to resume: a ticket or a number the server remembers in TLS 1.2, and in TLS 1.3 a
    // pre-shared key with and without a fresh key exchange.
    for (const std::string arguments : {"-tls1_2", "-tls1_2 -no_ticket", "-tls1_3", "-tls1_3 -allow_no_dhe_kex"}) {
        SCOPED_TRACE(arguments);
        const int port = FreePort();
        const Process server({"sh", "-c",
                              "cd '" + folder_.string() +
                                  "' && exec openssl s_server -quiet -rev -client_renegotiation -cert rsa.crt -key rsa.key " +
                                  arguments + " -accept " + std::to_string(port) + " 2>/dev/null"});
        auto options = Options({spTls12, spTls13}, suites);
        options.UseSecureSessionResumption = true;
        if (arguments.ends_with("kex")) {  // nor does the client want new keys for an old session
            // Written with the high byte first, 0x0100 becomes a length of one and the mode 0,
            // which is a pre-shared key alone.
            options.ClientHelloExtensions.Set(TTLSExtensionType::etPskKeyExchangeModes,
                                              [](ByteBuffer& body) { body.AppendBE<std::uint16_t>(0x0100); });
        }
        std::shared_ptr<const TQsSSLSessionInfo> session;
        // The first connection has no session to offer, the second and third resume, and the
        // fourth is new again because the suite of the session is no longer on offer.
        for (int i = 0; i < 4; ++i) {
            const bool isNew = i == 0 || i == 3;
            if (i == 3) options.CipherSuites = {caAES_256_GCM_SHA384, caECDHE_RSA_AES_128_CBC_SHA};  // others than before
            TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
            ConnectWhenListening(tcp);
            TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options), session);
            connection.Handshake();
            EXPECT_NE(connection.GetPeerCertificates().empty(), isNew);  // not shown again
            // The session saved below is thus one from after the change of keys.
            if (i == 0) connection.Renegotiate();
            connection.Send(AsBytes("abc\n"));
            EXPECT_EQ(ReadText(connection, 4), "cba\n");
            // Taken after the answer has been read: TLS 1.3 servers send their tickets after the
            // handshake, and it is reading that takes them in.
            session = std::make_shared<TQsSSLSessionInfo>(connection.GetSessionInfo());
            // The session keeps the certificates of the first handshake even when this one showed
            // none.
            EXPECT_FALSE(session->PeerCertificates.empty());
            connection.Shutdown();
        }
    }
}

// The server goes on with whoever it has met: others have to introduce themselves.
TEST_F(PeerTest, SessionsOfOtherClients) {
    for (const std::string arguments : {"-tls1_2", "-tls1_3"}) {
        const int port = FreePort();
        // -verify 1 asks the client for a certificate but does not insist, so the rows without one
        // complete their handshakes too.
        const Process server({"sh", "-c",
                              "cd '" + folder_.string() + "' && exec openssl s_server -quiet -rev -verify 1 -cert rsa.crt -key " +
                                  "rsa.key " + arguments + " -accept " + std::to_string(port) + " 2>/dev/null"});
        // Each call offers the session that the one before left here, so the order of the rows
        // below matters.
        std::shared_ptr<const TQsSSLSessionInfo> session;
        const auto goesOn = [&](std::optional<TQsOwnCertificate> own) {
            auto options = Options({spTls12, spTls13}, suites);
            options.UseSecureSessionResumption = true;
            options.OwnCertificate = std::move(own);
            options.ClientCertificates = {own_[1]};  // which suits none of the server's authorities
            TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
            ConnectWhenListening(tcp);
            TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options), session);
            connection.Handshake();
            connection.Send(AsBytes("abc\n"));
            EXPECT_EQ(ReadText(connection, 4), "cba\n");
            session = std::make_shared<TQsSSLSessionInfo>(connection.GetSessionInfo());
            connection.Shutdown();
            // No certificates from the server means that the session was resumed.
            return connection.GetPeerCertificates().empty();
        };
        // The first row has no session yet. The same certificate then resumes twice; another one
        // does not, nor does having none after it. Having none twice resumes, and returning to the
        // first certificate starts anew, since the last session was made without one.
        const std::pair<std::optional<TQsOwnCertificate>, bool> rows[] = {
            {own_[0], false},      {own_[0], true},      {own_[0], true}, {own_[1], false},
            {std::nullopt, false}, {std::nullopt, true}, {own_[0], false}};
        for (const auto& [own, isResumed] : rows) EXPECT_EQ(goesOn(own), isResumed) << arguments;
    }
}

// Our own server, with a client that others have written.
TEST_F(PeerTest, Clients) {
    // Words in these arguments also steer the test: "-cert" makes our server ask for a
    // certificate, and "SHA1" says that none is to be expected.
    for (const std::string arguments :
         {"-tls1_2", "-tls1_3", "-tls1_3 -groups P-384:P-256", "-tls1_2 -cipher AES256-SHA256", "-tls1_1 -cipher ALL:@SECLEVEL=0",
          "-tls1_3 -cert ec.crt -key ec.key", "-tls1_2 -cert rsa.crt -key rsa.key",
          "-tls1_2 -cert rsa.crt -key rsa.key -cipher ALL:@SECLEVEL=0 -client_sigalgs RSA+SHA1"}) {  // not good enough
        SCOPED_TRACE(arguments);
        auto options = ServerOptions(Options({spTls1, spTls11, spTls12, spTls13}, suites), false);
        options.CipherSuites.push_back(caRSA_AES_256_CBC_SHA256);
        options.SessionTicketCount = 1;
        options.RequestClientCertificate = arguments.find("-cert") != std::string::npos;
        // Port 0 lets the system choose. Listening begins before the client starts, so the client
        // needs no second try.
        TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
        listener.SetBindAddress("127.0.0.1");
        listener.Bind();
        listener.Listen(1);
        // -ign_eof keeps the client from leaving when echo closes its input, so that it is still
        // there for the answer.
        Process client({"sh", "-c",
                        "cd '" + folder_.string() + "' && echo question | openssl s_client -quiet -ign_eof -connect 127.0.0.1:" +
                            std::to_string(listener.GetLocalPort()) + " " + arguments + " 2>/dev/null"});
        const auto tcp = listener.Accept();
        TSecureConnection connection(*tcp, std::make_shared<TQsSecurityOptions>(options));
        connection.Handshake();
        // With SHA-1 signatures as its only choice the client ends up showing no certificate, and
        // the handshake still has to succeed.
        EXPECT_EQ(connection.GetPeerCertificates().empty(),
                  !options.RequestClientCertificate || arguments.find("SHA1") != std::string::npos);
        EXPECT_EQ(ReadText(connection, 9), "question\n");
        connection.Send(AsBytes("answer\n"));
        EXPECT_EQ(client.ReadLine(), "answer");
        connection.Shutdown();
    }
}

// The second time they bring what they were given. Tickets are ours alone, or made with the keys of a group of servers, or
// only the number of a session.
TEST_F(PeerTest, ClientsThatComeAgain) {
    enum { Usual, OwnKeys, OwnForm };
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    // Usual sets no callbacks, OwnKeys supplies the key and finds it again by name, and OwnForm
    // keeps the session itself and hands out only its number.
    for (const int kind : {Usual, OwnKeys, OwnForm}) {
        auto options = ServerOptions(Options({spTls12, spTls13}, suites), false);
        options.SessionTicketCount = 1;
        const TTicketKey key{{std::byte{'k'}}, {{std::byte{'v'}}}};
        std::vector<TSessionTicket> kept;
        int asked = 0;
        if (kind == OwnKeys) {
            options.OnGetTicketKeys = [&] { return key; };
            options.OnFindTicketKey = [&](auto name) {
                ++asked;
                return std::ranges::equal(name, key.Name) ? std::optional(key) : std::nullopt;
            };
        } else if (kind == OwnForm) {
            options.OnEncodeSessionTicket = [&](const auto& ticket) {
                kept.push_back(ticket);
                // The number is the count after adding, so the first ticket is the byte 1, and
                // decoding takes one off to find kept[0].
                return Bytes{static_cast<std::byte>(kept.size())};
            };
            options.OnDecodeSessionTicket = [&](auto ticket) {
                ++asked;
                return std::optional(kept.at(std::to_integer<std::size_t>(ticket[0]) - 1));
            };
        }
        for (const std::string arguments :
             {"-tls1_2", "-tls1_3", "-tls1_2 -cert rsa.crt -key rsa.key", "-tls1_3 -cert rsa.crt -key rsa.key"}) {
            options.RequestClientCertificate = arguments.find("-cert") != std::string::npos;
            // The first run writes session.pem and the second reads it, so their order counts;
            // each set of arguments overwrites the file.
            for (const std::string session : {"-sess_out", "-sess_in"}) {
                Process client({"sh", "-c",
                                "cd '" + folder_.string() + "' && echo question | openssl s_client -ign_eof -connect 127.0.0.1:" +
                                    std::to_string(listener.GetLocalPort()) + " " + arguments + " " + session +
                                    " session.pem 2>&1"});
                const auto tcp = listener.Accept();
                TSecureConnection connection(*tcp, std::make_shared<TQsSecurityOptions>(options));
                connection.Handshake();
                EXPECT_EQ(ReadText(connection, 9), "question\n");
                // The expectation is the same for both runs: unlike a client, the server still
                // knows the other end's certificates when the session is resumed.
                EXPECT_EQ(connection.GetPeerCertificates().empty(), !options.RequestClientCertificate);
                connection.Shutdown();
                // Closing makes the client print "closed", the line that the loop below waits for.
                tcp->Close();
                bool isReused = false;
                std::string line;
                for (int lines = 0; lines < 300 && line != "closed"; ++lines) {  // by then it has written its file
                    line = client.ReadLine();
                    isReused = isReused || line.starts_with("Reused, ");
                }
                EXPECT_EQ(isReused, session == "-sess_in") << arguments << " " << kind;
            }
        }
        // Each of the four sets of arguments comes back once with a ticket, and a first visit
        // brings none, so the callback is asked four times. With the usual tickets it is not even
        // set.
        EXPECT_EQ(asked, kind == Usual ? 0 : 4);
    }
}

// What callers add to a hello, and read from the other one.
TEST_F(PeerTest, NamesOfProtocols) {
    constexpr auto alpn = TTLSExtensionType::etApplicationLayerProtocolNegotiation;
    // The names are captured by value, since the callback is called after this function has
    // returned and its argument is gone.
    const auto write = [](std::vector<std::string> names) {
        return [names](ByteBuffer& body) { AppendProtocolNames(body, names); };
    };
    const auto read = [](const TTLSHelloExtensions& extensions) {
        auto body = extensions.Read(alpn);
        return ReadProtocolNames(body);
    };
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    for (const std::string version : {"-tls1_2", "-tls1_3"}) {
        const int port = FreePort();
        const Process server({"sh", "-c",
                              "cd '" + folder_.string() + "' && exec openssl s_server -quiet -alpn second,third -cert rsa.crt " +
                                  "-key rsa.key " + version + " -accept " + std::to_string(port) + " 2>/dev/null"});
        auto options = Options({spTls12, spTls13}, suites);
        options.ClientHelloExtensions.Set(alpn, write({"first", "second"}));
        TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
        ConnectWhenListening(tcp);
        TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
        connection.Handshake();
        EXPECT_EQ(read(connection.GetPeerExtensions()), std::vector<std::string>{"second"});

        options = ServerOptions(Options({spTls12, spTls13}, suites), false);
        // Returning false breaks off the handshake, here when the client names no protocol.
        // Otherwise the last name of the client's list is the answer, so "first,last" gives
        // "last".
        options.OnCheckNegotiation = [&](const auto&, const auto& client, auto& answer) {
            if (!client.Has(alpn)) return false;
            answer.Set(alpn, write({read(client).back()}));
            return true;
        };
        for (const std::string arguments : {" -alpn first,last", ""}) {
            Process client({"sh", "-c",
                            "exec openssl s_client -ign_eof -connect 127.0.0.1:" + std::to_string(listener.GetLocalPort()) + " " +
                                version + arguments + " 2>&1"});
            const auto accepted = listener.Accept();
            TSecureConnection ours(*accepted, std::make_shared<TQsSecurityOptions>(options));
            if (arguments.empty()) {
                EXPECT_THROW(ours.Handshake(), EQsAlertError);
                continue;
            }
            ours.Handshake();
            std::string line;
            for (int lines = 0; lines < 300 && !line.starts_with("ALPN"); ++lines) line = client.ReadLine();
            EXPECT_EQ(line, "ALPN protocol: last");
        }
    }
}

// A server may insist on a certificate.
TEST_F(PeerTest, ClientsWithoutACertificate) {
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    auto options = ServerOptions(Options({spTls12, spTls13}, suites), false);
    options.RequestClientCertificate = true;
    // A client without a certificate leaves the chain empty, and the error inserted then is what
    // makes the handshake fail.
    options.Certificates.OnCertificateValidation = [](auto chain, auto& errors) {
        if (chain.empty()) errors.Insert(TQsCertificateStatus::csOtherError);
    };
    for (const std::string version : {"-tls1_2", "-tls1_3"}) {
        for (const std::string certificate : {"", " -cert ec.crt -key ec.key"}) {
            const Process client({"sh", "-c",
                                  "cd '" + folder_.string() + "' && exec openssl s_client -ign_eof -connect 127.0.0.1:" +
                                      std::to_string(listener.GetLocalPort()) + " " + version + certificate + " 2>&1"});
            const auto tcp = listener.Accept();
            TSecureConnection connection(*tcp, std::make_shared<TQsSecurityOptions>(options));
            if (certificate.empty()) {
                EXPECT_THROW(connection.Handshake(), EQsAlertError);
            } else {
                connection.Handshake();
            }
        }
    }
}

// A server that asks who we are, again and again: openssl does it for the line "c", and changes keys for "K".
TEST_F(PeerTest, CertificatesAfterTheHandshake) {
    // Its subject is not among the authorities in ec.crt. It stands first in the client's list, so
    // the client has to pass over it and take own_[1].
    const auto other = MakeOwnCertificate("other", "rsa:2048", "Other");
    for (const bool hasCertificate : {true, false}) {
        const int port = FreePort();
        // stdbuf -oL makes openssl hand over each line at once; in a pipe its output would
        // otherwise wait for a full buffer, and the reading below with it. Without -quiet the
        // server obeys command letters and reports what it does.
        Process server({"sh", "-c",
                        "cd '" + folder_.string() +
                            "' && exec stdbuf -oL openssl s_server -verify 1 -CAfile ec.crt -cert rsa.crt -key rsa.key -accept " +
                            std::to_string(port) + " 2>&1"});
        // Gives up after 300 lines and returns what it has, so callers that depend on the line
        // have to check the end of the text.
        const auto readUntil = [&](const std::string& last) {
            std::string text;
            for (int lines = 0; lines < 300 && !text.ends_with(last + '\n'); ++lines) text += server.ReadLine() + '\n';
            return text;
        };
        auto options = Options({spTls13}, suites);
        // A TLS 1.3 server may ask later only if the client has announced this in its hello.
        options.PostHandshakeAuth = true;
        // The server names the authorities of its file.
        if (hasCertificate) options.ClientCertificates = {other, own_[1]};
        TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
        ConnectWhenListening(tcp);
        TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
        connection.Handshake();
        // Its arrival shows that the server is through with the handshake and can take commands.
        connection.Send(AsBytes("ready\n"));
        readUntil("ready");
        for (const std::string command : {"c", "K", "c"}) {
            server.WriteLine(command);
            readUntil("SSL_do_handshake -> 1");  // it has asked
            // The server's request is not data for the caller, so the answer is no even when it
            // has arrived.
            EXPECT_FALSE(connection.WaitForData(0));
            // What the server prints about a certificate comes before this line, so reading up to
            // it covers the whole answer to the command.
            connection.Send(AsBytes("after " + command + "\n"));
            auto text = readUntil("after " + command);
            EXPECT_TRUE(text.ends_with("after " + command + "\n")) << text;
            std::erase(text, ' ');  // "CN = localhost" or "CN=localhost"
            // Only "c" asks for a certificate. The second one, after the change of keys by "K",
            // has to be answered like the first.
            EXPECT_EQ(text.find("depth=0CN=localhost\nverifyreturn:1") != std::string::npos, hasCertificate && command == "c")
                << text;
        }
    }
}

// What a listener for notifications does: it looks now and then, then waits for as long as it takes.
TEST_F(PeerTest, AServerThatIsSilentForAWhile) {
    const int port = FreePort();
    Process server({"sh", "-c",
                    "cd '" + folder_.string() + "' && exec openssl s_server -quiet -cert rsa.crt -key rsa.key -accept " +
                        std::to_string(port) + " 2>/dev/null"});
    TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
    ConnectWhenListening(tcp);
    TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(Options({spTls12, spTls13}, suites)));
    connection.Handshake();
    // Set only after the handshake, and in seconds: the message below speaks of 1000 milliseconds.
    tcp.SetReceiveTimeout(1);
    EXPECT_FALSE(connection.WaitForData(0));
    EXPECT_FALSE(connection.WaitForData(100));
    std::byte data[100];
    try {
        connection.Receive(data);
        ADD_FAILURE() << "no time-out";
    } catch (const SocketException& error) {
        EXPECT_STREQ(error.what(), "The reading timed out after 1000 milliseconds");
        EXPECT_EQ(error.ErrorCode, 503);
    }
    // -1 waits without a limit of its own, and the time-out of the socket must not end it either.
    auto wait = std::async(std::launch::async, [&] { return connection.WaitForData(-1); });
    EXPECT_EQ(wait.wait_for(std::chrono::milliseconds(1500)), std::future_status::timeout);  // longer than the time-out
    // What is typed at the server goes to the client, and the time-out before must not have
    // spoiled the connection for it.
    server.WriteLine("late");
    EXPECT_TRUE(wait.get());
    EXPECT_EQ(ReadText(connection, 5), "late\n");
}

// It said that this is the end, so it need not hear our answer. When we notice makes no difference.
TEST_F(PeerTest, AServerThatIsGoneAfterItsGoodbye) {
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    for (const auto version : {spTls12, spTls13}) {
        const auto options = Options({version}, suites);
        // Each meeting has one server thread and one client. resets chooses how the server closes,
        // and talk is what the client does after the server is gone.
        const auto meet = [&](const std::string& lastWords, bool resets, auto talk) {
            std::jthread server([&] {
                const auto tcp = listener.Accept();
                // What is written in a row comes in one piece, the end of the handshake included.
                tcp->SetSocketOption(IPPROTO_TCP, TCP_CORK, 1);
                TSecureConnection connection(*tcp, std::make_shared<TQsSecurityOptions>(ServerOptions(options, false)));
                connection.Handshake();
                if (!lastWords.empty()) connection.Send(AsBytes(lastWords));
                connection.Shutdown();
                tcp->SetSocketOption(IPPROTO_TCP, TCP_CORK, 0);
                // With a linger time of zero switched on, closing sends a reset instead of the
                // usual end; with resets false the socket closes as usual.
                const linger none{resets, 0};
                setsockopt(tcp->GetSocket()->Handle(), SOL_SOCKET, SO_LINGER, &none, sizeof none);
                tcp->Close();
            });
            TVkVioTcp tcp("127.0.0.1", listener.GetLocalPort(), TIPVersion::ivIPv4);
            tcp.Connect();
            TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
            connection.Handshake();
            // Waits until the server has closed, so talk runs against a peer that is already gone.
            server.join();
            talk(connection);
            // The last words have to be readable in each case, even after a reset and after failed
            // sending; then the goodbye ends the reading, far short of 100 bytes.
            EXPECT_EQ(ReadText(connection, 100), lastWords);
        };
        meet("", false, [](auto&) {});
        meet("last words", true, [](auto&) {});
        meet("last words", true, [](auto& connection) {
            // The first sends may still succeed, as the system only takes the bytes; the loop goes
            // on until the socket reports the failure.
            const auto sendForEver = [&] {
                for (;;) connection.Send(AsBytes("x"));
            };
            EXPECT_THROW(sendForEver(), SocketException);
            EXPECT_THROW(sendForEver(), SocketException);
        });
    }
}

// It has yet to say something else, and refuses data between the wish for a new handshake and its end, as many do.
TEST_F(PeerTest, AServerThatIsBusyWhenWeWantNewKeys) {
    TVkVioTcp listener("", 0, TIPVersion::ivIPv4);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    const auto options = Options({spTls12}, suites);
    constexpr std::size_t count = 30;
    auto server = std::async(std::launch::async, [&] {
        const auto tcp = listener.Accept();
        auto own = ServerOptions(options, false);
        own.AllowRenegotiation = true;
        TSecureConnection connection(*tcp, std::make_shared<TQsSecurityOptions>(own));
        connection.Handshake();
        // Thirty bytes, 50 milliseconds apart, keep the server sending for about one and a half
        // seconds while the client's wish for a new handshake arrives.
        for (std::size_t i = 0; i < count; ++i) {
            connection.Send(AsBytes("x"));
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return ReadText(connection, 3);
    });
    TVkVioTcp tcp("127.0.0.1", listener.GetLocalPort(), TIPVersion::ivIPv4);
    tcp.Connect();
    TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(options));
    connection.Handshake();
    std::string text = ReadText(connection, 1);  // it has begun
    // Bytes that arrive during the new handshake have to be kept for the later reading, and "end"
    // has to wait until the handshake is done.
    connection.Renegotiate();
    connection.Send(AsBytes("end"));
    EXPECT_EQ(server.get(), "end");
    // Both sizes are unsigned, so without the check a text that is already longer would wrap the
    // difference to a huge number.
    if (text.size() < count) text += ReadText(connection, count - text.size());
    EXPECT_EQ(text, std::string(count, 'x'));
}

// One thread writes while another reads and starts a handshake on the same connection, which has
// to allow this.
TEST_F(PeerTest, LargeDataBothWaysAtOnce) {
    const int port = FreePort();
    const Process server({"sh", "-c",
                          "cd '" + folder_.string() +
                              "' && exec gnutls-serv --quiet --echo --x509certfile rsa.crt "
                              "--x509keyfile rsa.key --port " +
                              std::to_string(port) + " 2>/dev/null"});
    for (const auto version : {spTls12, spTls13}) {
        TVkVioTcp tcp("127.0.0.1", port, TIPVersion::ivIPv4);
        ConnectWhenListening(tcp);
        TSecureConnection connection(tcp, std::make_shared<TQsSecurityOptions>(Options({version}, suites)));
        connection.Handshake();
        std::string text(9990001, 'x');
        // Every 999th character is a line end, from the first to the last: the last index,
        // 9990000, is 999 times 10000.
        for (std::size_t i = 0; i < text.size(); i += 999) text[i] = '\n';
        // Nobody reads at first; what comes back must not keep the rest from being sent.
        connection.Send(AsBytes(text));
        EXPECT_TRUE(ReadText(connection, text.size()) == text);
        // Then another thread does, and a new handshake has to find its place between the data.
        std::jthread writer([&] {
            // This makes 1998 pieces of 5000 bytes and one of a single byte; std::min keeps that
            // last step from removing more than is left.
            for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(std::min<std::size_t>(rest.size(), 5000)))
                connection.Send(AsBytes(rest.substr(0, 5000)));
        });
        // Waits until the echo is flowing, so that the new handshake falls among data.
        std::string echo = ReadText(connection, 100000);
        connection.Renegotiate();
        // echo may already hold more than 100000 bytes, so the rest is counted from its true size.
        echo += ReadText(connection, text.size() - echo.size());
        EXPECT_TRUE(echo == text);
    }
}
