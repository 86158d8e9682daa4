/*
 * Runs TLS clients and servers against each other in one process and checks what they agree on,
 * what they refuse and what happens when bytes change on the way. A typical test makes client
 * options, derives the server's from them, joins both in an Ends, and calls Handshake and then
 * Exchange to prove that data gets through. Callbacks given to these calls see the bytes in
 * transit and can count, measure or alter them. A refusal shows as an exception, which ends that
 * connection's part of the test.
 */
#include <random>

#include "tls/ServerHandshakeLayer.h"
#include "unit/crypto/CodeOf.h"
#include "unit/tls/Engines.h"

namespace {

// A selection across key exchanges, ciphers and hashes, not the full set:
// caRSA_AES_128_GCM_SHA256, for one, is used further down but is not listed here.
constexpr TQsSSLCipherAlgorithm allSuites[] = {
    caAnon_RC4_128_MD5,
    caAnon_3DES_168_CBC_SHA,
    caAnon_AES_128_CBC_SHA,
    caAnon_AES_256_CBC_SHA256,
    caRSA_RC4_128_SHA,
    caRSA_DES_56_CBC_SHA,
    caRSA_3DES_168_CBC_SHA,
    caRSA_AES_128_CBC_SHA,
    caRSA_AES_256_CBC_SHA256,
    caRSA_AES_256_GCM_SHA384,
    caDHE_RSA_DES_56_CBC_SHA,
    caDHE_RSA_AES_128_CBC_SHA,
    caDHE_RSA_AES_256_GCM_SHA384,
    caDHE_RSA_CHACHA20_POLY1305_SHA256,
    caECDHE_RSA_RC4_128_SHA,
    caECDHE_RSA_AES_256_CBC_SHA384,
    caECDHE_RSA_AES_128_GCM_SHA256,
    caECDHE_RSA_CHACHA20_POLY1305_SHA256,
    caECDHE_ECDSA_AES_128_CBC_SHA,
    caECDHE_ECDSA_AES_256_GCM_SHA384,
    caAES_128_GCM_SHA256,
    caAES_256_GCM_SHA384,
    caCHACHA20_POLY1305_SHA256,
};

}  // namespace

TEST_F(EngineTest, EverySuiteInEveryVersion) {
    for (const auto version : {spSsl3, spTls1, spTls11, spTls12, spTls13}) {
        for (const auto suite : allSuites) {
            // A suite added to the list must be known to Find, because the result is used at once
            // without a check for null.
            const auto* info = TCipherSuites::Find(suite);
            if (!info->IsAllowedIn(version)) continue;
            SCOPED_TRACE(std::string(info->Name) + " in version " + std::to_string(static_cast<int>(version)));
            const auto options = Options({version}, {suite});
            // The flag is true for suites that need an ECDSA certificate on the server. Other
            // tests pass false when they offer RSA suites.
            Ends ends(options, ServerOptions(options, info->KeyExchange == TQsSuiteKeyExchange::ECDHE_ECDSA));
            ends.Handshake();
            EXPECT_TRUE(ends.IsReady() && ends.Exchange());
            // Compares pointers: the session has to refer to the very table entry that Find
            // returned.
            EXPECT_EQ(ends.Client.GetSessionInfo().Suite, info);
        }
    }
}

TEST_F(EngineTest, TheBestCommonVersion) {
    // One suite for each age of the protocol: the first exists in TLS 1.3 alone, the GCM one needs
    // TLS 1.2, and the CBC one also serves 1.0 and 1.1. So a row that fails to agree does so
    // because of its versions, not for want of a suite.
    const std::vector suites{caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_CBC_SHA};
    struct Row {
        TQsSSLProtocols Client, Server;
        std::optional<TQsSSLProtocol> Agreed;
    };
    // The highest version in both sets must win: 1.0 to 1.2 against 1.2 and 1.3 gives 1.2. The
    // last two rows have no version in common, so they expect the handshake to throw.
    const Row rows[] = {{{spTls1, spTls11, spTls12}, {spTls12, spTls13}, spTls12},
                        {{spTls12, spTls13}, {spTls12, spTls13}, spTls13},
                        {{spTls1, spTls11, spTls12}, {spTls1}, spTls1},
                        {{spTls1, spTls12}, {spTls13}, std::nullopt},
                        {{spTls12, spTls13}, {spTls1, spTls11}, std::nullopt}};
    for (const auto& row : rows) {
        Ends ends(Options(row.Client, suites), ServerOptions(Options(row.Server, suites)));
        if (row.Agreed) {
            ends.Handshake();
            EXPECT_EQ(ends.Client.GetSessionInfo().Protocol, row.Agreed);
            EXPECT_TRUE(ends.Exchange());
        } else {
            EXPECT_THROW(ends.Handshake(), EQsError);
        }
    }
}

TEST_F(EngineTest, AnotherGroupThanTheFirst) {
    auto client = Options({spTls13}, {caAES_128_GCM_SHA256});
    auto server = ServerOptions(client);
    // The server takes a single group that is not the client's first. Unless the client has
    // already sent a share for it, the server must ask for a second hello before the two can
    // agree.
    for (const auto group : {TQsKExNamedGroupType::kex_secp256r1, TQsKExNamedGroupType::kex_ffDHE2048}) {
        server.NamedGroups = {group};
        Ends ends(client, server);
        ends.Handshake();
        EXPECT_TRUE(ends.IsReady() && ends.Exchange());
    }
    // The server still has the group of the last pass, ffDHE2048, so a client that knows x25519
    // alone shares no group with it.
    client.NamedGroups = {TQsKExNamedGroupType::kex_x25519};
    Ends ends(client, server);
    EXPECT_THROW(ends.Handshake(), EQsAlertError);
}

// With a share for each of several groups, the server need not ask for another.
TEST_F(EngineTest, SeveralKeyShares) {
    using enum TQsKExNamedGroupType;
    auto client = Options({spTls12, spTls13}, {caAES_128_GCM_SHA256});
    client.KeyShareGroups = {kex_x25519, kex_secp256r1, kex_ffDHE2048};
    auto server = ServerOptions(client);
    // The number is how often the client sends. Its hello and its final messages make 2; for
    // secp384r1 it sent no share, so a second hello makes 3.
    for (const auto& [group, flights] : {std::pair(kex_x25519, 2), {kex_secp256r1, 2}, {kex_ffDHE2048, 2}, {kex_secp384r1, 3}}) {
        server.NamedGroups = {group};
        int count = 0;
        Ends ends(client, server);
        // Called for each batch of bytes on the way; the negated flag adds 1 for the client's
        // batches and 0 for the server's.
        ends.Handshake([&](const Bytes&, bool fromServer) { count += !fromServer; });
        EXPECT_TRUE(ends.IsReady() && ends.Exchange());
        EXPECT_EQ(count, flights);
    }
}

TEST_F(EngineTest, ExtensionsOfTheCaller) {
    using enum TTLSExtensionType;
    struct Row {
        TTLSExtensionType Type;
        std::vector<std::uint16_t> Body;
        bool IsGood;
    };
    // Bodies are written as 16-bit words. For the signature algorithms, 2 is the length of the
    // list in bytes and the next word its one entry: 0x0403 is ECDSA with SHA-256, 0x0804 is
    // RSA-PSS, which an ECDSA key cannot produce. A record size limit may be 16385, which is 2^14
    // + 1, but no more. The extended master secret extension has to be empty, so a body of two
    // zero bytes is refused.
    const Row rows[] = {{etSignatureAlgorithms, {2, 0x0403}, true},  // as the server's key is
                        {etSignatureAlgorithms, {2, 0x0804}, false},
                        {etRecordSizeLimit, {16385}, true},
                        {etRecordSizeLimit, {16386}, false},
                        {etExtendedMasterSecret, {0}, false}};
    for (const auto& [type, words, isGood] : rows) {
        SCOPED_TRACE(ExtensionName(type));
        auto client = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
        const auto server = ServerOptions(client);
        // Turned off so that this extension is in the hello just where a row puts it there.
        client.ExtendedMasterSecretMode = TQsExtendedMasterSecretMode::emsmDisable;
        client.ClientHelloExtensions.Set(type, [&](ByteBuffer& body) {
            for (const auto word : words) body.AppendBE<std::uint16_t>(word);
        });
        Ends ends(client, server);
        if (isGood) {
            ends.Handshake();
            EXPECT_TRUE(ends.IsReady() && ends.Exchange());
        } else {
            EXPECT_THROW(ends.Handshake(), EQsAlertError);
        }
    }
}

// Servers for many hosts compare it with their names.
TEST_F(EngineTest, TheHostThatIsAskedFor) {
    struct Row {
        const char *Checked, *Announced, *Sent;
    };
    // The name to check is also the one sent, even if another is announced; the announced name
    // counts when the first is empty. A final dot is dropped. IP addresses are not sent at all,
    // including the short form 127.1 and an IPv6 address with a zone.
    for (const auto& [name, announced, sent] : {Row{"db.example.com", "localhost", "db.example.com"},
                                                {"db.example.com.", "", "db.example.com"},
                                                {"", "db.example.com", "db.example.com"},
                                                {"127.0.0.1", "", ""},
                                                {"::1", "", ""},
                                                {"", "127.1", ""},
                                                {"", "fe80::1%lo", ""}}) {
        auto client = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
        auto server = ServerOptions(client);
        client.ServerName = name;
        client.AnnouncedName = announced;
        std::string asked;
        server.OnCheckNegotiation = [&](const auto&, const auto& extensions, auto&) {
            // If the extension is absent, asked stays empty, which is what the rows with an empty
            // Sent expect.
            const auto* extension = extensions.Find(TTLSExtensionType::etServerName);
            if (extension) asked = AsText(std::span(extension->Body).subspan(5));  // behind two sizes and the kind
            return true;
        };
        Ends(client, server).Handshake();
        EXPECT_EQ(asked, sent);
    }
}

// Who asks for something that cannot be is told before anything is sent.
TEST_F(EngineTest, MistakesOfTheCaller) {
    // Each case pairs the expected code with the change that provokes it. The last two put in a
    // certificate entry that has no private key.
    const std::pair<TQsErrorCode, std::function<void(TQsSecurityOptions&)>> cases[] = {
        {TQsErrorCode::seDuplicateKExNamedGroup,
         [](auto& options) {
             options.NamedGroups = {TQsKExNamedGroupType::kex_x25519, TQsKExNamedGroupType::kex_x25519};
         }},
        {TQsErrorCode::seDuplicateKExNamedGroup,
         [](auto& options) {
             options.KeyShareGroups = {TQsKExNamedGroupType::kex_x25519, TQsKExNamedGroupType::kex_x25519};
         }},
        {TQsErrorCode::seCookiesInInitialClientHello,
         [](auto& options) { options.ClientHelloExtensions.Set(TTLSExtensionType::etCookie); }},
        {TQsErrorCode::seCertificateMustBePrivate, [](auto& options) { options.OwnCertificate.emplace(); }},
        {TQsErrorCode::seCertificateMustBePrivate, [](auto& options) { options.ClientCertificates.resize(1); }},
    };
    for (const auto& [code, change] : cases) {
        // Built anew for each case, so that one mistake cannot hide behind the one before.
        auto options = Options({spTls13}, {caAES_128_GCM_SHA256});
        change(options);
        // There is no server here: Start by itself has to throw.
        EXPECT_EQ(CodeOf([&] { TSecureController(std::make_shared<TQsSecurityOptions>(options)).Start(); }), code);
    }
}

// Servers do not use them unless they are told to. Before TLS 1.3 there are other ways.
TEST_F(EngineTest, ClientsThatKnowOnlyWeakCurves) {
    for (const auto group : {TQsKExNamedGroupType::kex_secp160r1, TQsKExNamedGroupType::kex_sect163k1}) {
        auto client = Options({spTls13}, {caAES_128_GCM_SHA256});
        client.NamedGroups = {group};
        auto server = ServerOptions(client, false);
        // The server's options were derived from the client's and would name the weak group too.
        // Cleared, the list leaves the server with its own defaults.
        server.NamedGroups.clear();
        EXPECT_THROW(Ends(client, server).Handshake(), EQsAlertError);
        // In TLS 1.2 a suite with RSA key exchange needs no group. The server therefore has to
        // pass over the ECDHE suite, although it stands first, and settle on the RSA one.
        client.Protocols = server.Protocols = {spTls12};
        client.CipherSuites = server.CipherSuites = {caECDHE_RSA_AES_128_GCM_SHA256, caRSA_AES_128_GCM_SHA256};
        Ends ends(client, server);
        ends.Handshake();
        EXPECT_TRUE(ends.Exchange());
        EXPECT_EQ(ends.Client.GetSessionInfo().Suite->Suite, caRSA_AES_128_GCM_SHA256);
    }
}

// The bytes on the way tell how long records are.
TEST_F(EngineTest, ShortRecords) {
    struct Row {
        std::optional<TQsMaxFragmentLengthType> MaxFragmentLength;
        std::uint16_t ClientLimit, ServerLimit;
        std::size_t ToServer, ToClient;  // the longest records
    };
    using enum TQsMaxFragmentLengthType;
    // A limit of 0 sets none. Row 2: the client asks for fragments of 2^9 = 512 bytes and sets no
    // record limit, so the server's 700 has no effect and 512 holds both ways. Row 4: once the
    // client gives a limit, its fragment length of 1024 no longer counts; it receives at most 2048
    // and may itself send full records of 16384. Row 5: each side keeps to the other's limit, 600
    // and 2048.
    constexpr Row rows[] = {{std::nullopt, 0, 0, 16384, 16384},
                            {mfl_2_9, 0, 700, 512, 512},
                            {mfl_2_12, 0, 0, 4096, 4096},
                            {mfl_2_10, 2048, 0, 16384, 2048},
                            {mfl_2_10, 2048, 600, 600, 2048}};
    for (const auto& row : rows) {
        auto client = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
        auto server = ServerOptions(client);
        client.MaxFragmentLength = row.MaxFragmentLength;
        client.RecordSizeLimit = row.ClientLimit;
        server.RecordSizeLimit = row.ServerLimit;
        Ends ends(client, server);
        ends.Handshake();
        std::size_t longest[2] = {};
        // 40000 bytes need more than two full records of 16384, so the longest record seen is a
        // full one in every row.
        ASSERT_TRUE(ends.Exchange(40000, [&](const Bytes& data, bool fromServer) {
            for (std::size_t at = 0; at < data.size();) {
                // Each record has a header of 5 bytes with its length in the last two. The walk
                // relies on every batch holding whole records.
                const std::size_t size = LoadBE<std::uint16_t>(&data[at + 3]);
                // With AES-GCM in TLS 1.2 a record carries 8 bytes of nonce and 16 of tag, so a
                // size of 536 means 512 bytes of data. The flag serves as index: 0 is towards the
                // server, 1 towards the client.
                longest[fromServer] = std::max(longest[fromServer], size - 24);  // nonce and tag
                at += 5 + size;
            }
        }));
        EXPECT_EQ(longest[0], row.ToServer);
        EXPECT_EQ(longest[1], row.ToClient);
    }
}

// A server that goes by the limit until the handshake is over.
TEST_F(EngineTest, RecordsAboveTheLimit) {
    constexpr std::size_t limit = 64;  // the shortest one
    for (const auto version : {spTls12, spTls13}) {
        auto options = Options({version}, {caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256});
        auto serverOptions = ServerOptions(options);
        serverOptions.RecordSizeLimit = TRecordLayer::MaxFragment;
        options.RecordSizeLimit = limit;
        TSecureController client(std::make_shared<TQsSecurityOptions>(options));
        // The server is put together from its record and handshake layers instead of a controller,
        // because the test has to reach the record layer's write limit later.
        TRecordLayer records;
        TServerHandshakeLayer server(serverOptions, records);
        // Hands the server's pending bytes to the client and returns what Process says. The output
        // must be cleared, or the next call would deliver the same records again.
        const auto answer = [&] {
            std::ranges::copy(records.Output().Data(), client.InputRoom().begin());
            client.AddInput(records.Output().Size());
            records.Output().Clear();
            return client.Process();
        };
        client.Start();
        // Each pass carries the client's bytes over, processes every complete record and brings
        // the answer back. As the answer comes last in the pass, the client also gets the messages
        // with which the server finishes, after which the loop ends.
        while (server.IsHandshaking()) {
            client.Flush([&](auto data) {
                std::ranges::copy(data, records.InputRoom().begin());
                records.AddInput(data.size());
            });
            while (const auto content = records.Next()) server.ProcessRecord(*content);
            answer();
        }
        // In TLS 1.3 the limit includes the byte for the inner content type: 63 bytes of data fit
        // into 64, while in TLS 1.2 all 64 do.
        const std::size_t fits = limit - (version == spTls13);  // there the type takes a byte
        // Lifts the limit agreed in the handshake; otherwise Write would split the longer data
        // below and the client would never see a record that is too long.
        records.SetWriteLimit(TRecordLayer::MaxFragment);
        records.Write(TQsContentType::ctApplicationData, Bytes(fits));
        EXPECT_TRUE(answer());
        Bytes data(limit);
        EXPECT_EQ(client.Take(data), fits);
        // One byte more than fits, 65 or 64 depending on the version, has to end the connection.
        records.Write(TQsContentType::ctApplicationData, Bytes(fits + 1));
        EXPECT_THROW(answer(), EQsAlertError);
    }
}

// All of them together are one message in far more than a hundred records.
TEST_F(EngineTest, AServerWithManyAuthorities) {
    auto client = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
    client.MaxFragmentLength = TQsMaxFragmentLengthType::mfl_2_9;
    auto server = ServerOptions(client);
    server.RequestClientCertificate = true;
    // The list has a 16-bit length, and each name in it a 2-byte length of its own. With 2600
    // entries a name may therefore take 23 bytes at most: 2600 * 25 = 65000 still fits, 2600 * 26
    // = 67600 does not. Keep this in mind when changing the test certificate's issuer. With
    // fragments of 512 bytes the client has to piece the message together from a great many
    // records.
    server.CertificateAuthorities.assign(2600, own_[0].Chain.front()->GetIssuerName());
    Ends ends(client, server);
    ends.Handshake();
    EXPECT_TRUE(ends.IsReady() && ends.Exchange());
}

TEST_F(EngineTest, AServerWithMoreCertificatesThanAnybodyNeeds) {
    auto client = Options({spTls12}, {caECDHE_RSA_AES_128_GCM_SHA256});
    // Assigning the whole struct puts every other certificate setting back to its default.
    client.Certificates = {.TrustSelfSignedCertificate = true};  // whatever comes with it
    auto server = ServerOptions(client, false);
    auto& chain = server.OwnCertificate->Chain;
    chain.assign(100, chain.front());
    Ends few(client, server);
    few.Handshake();
    EXPECT_TRUE(few.IsReady());
    chain.assign(1000, chain.front());
    // 100 certificates pass and 1000 do not; the bound lies somewhere between, and the test does
    // not pin it down.
    Ends many(client, server);
    EXPECT_THROW(many.Handshake(), EQsAlertError);
}

TEST_F(EngineTest, SessionsGoOn) {
    for (const auto version : {spTls12, spTls13}) {
        auto options = Options({version}, {caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256});
        options.UseSecureSessionResumption = true;
        auto server = ServerOptions(options);
        server.SessionTicketCount = 2;
        // More than the seven days (604800 seconds) expected below, so the shortened lifetime
        // cannot be mistaken for the configured one.
        server.NewSessionTicketLifetime = 1000000;
        Ends ends(options, server);
        ends.Handshake();
        const auto session = std::make_shared<const TQsSSLSessionInfo>(ends.Client.GetSessionInfo());
        ASSERT_FALSE(session->Tickets.empty());
        EXPECT_EQ(session->Tickets[0].Lifetime, 7 * 86400);  // no client takes more

        Ends again(options, server, session);
        again.Handshake();
        EXPECT_TRUE(again.IsReady() && again.Exchange());
        // A resumed handshake sends no certificate, so an empty list proves that the session was
        // really taken up and not replaced by a full handshake.
        EXPECT_TRUE(again.Client.GetPeerCertificates().empty());  // none came

        // A ticket that is not the server's costs nothing but the advantage.
        auto changed = std::make_shared<TQsSSLSessionInfo>(*session);
        // Alters one bit in a copy, so the original session stays intact. The ticket has to be
        // longer than 100 bytes for this.
        changed->Tickets[0].Ticket[100] ^= std::byte{1};
        Ends refused(options, server, changed);
        refused.Handshake();
        EXPECT_TRUE(refused.IsReady() && refused.Exchange());
        // The certificate is back: the server fell back to a full handshake instead of breaking
        // off.
        EXPECT_FALSE(refused.Client.GetPeerCertificates().empty());
    }
}

// A session that began with a weaker check, or for another name, is none for those who want more.
TEST_F(EngineTest, SessionsEndWhenTheServerIsNotGoodEnough) {
    // The flag tells whether the old session still satisfies the client after the change. The
    // first entry changes nothing and has to resume; the others refuse self-signed certificates,
    // expect another host name, or report an error from the callback.
    const std::pair<bool, std::function<void(TQsSecurityOptions&)>> changes[] = {
        {true, [](auto&) {}},
        {false, [](auto& options) { options.Certificates.TrustSelfSignedCertificate = false; }},
        {false, [](auto& options) { options.ServerName = "elsewhere"; }},
        {false,
         [](auto& options) {
             options.Certificates.OnCertificateValidation = [](auto, auto& errors) {
                 errors.Insert(TQsCertificateStatus::csOtherError);
             };
         }},
    };
    for (const auto version : {spTls12, spTls13}) {
        // Tells whether the first connection checked the certificate. The second one does so in
        // either case, so a session that began unchecked has to be judged when it is taken up
        // again.
        for (const bool isChecked : {false, true}) {
            for (const auto& [isEnough, change] : changes) {
                auto options = Options({version}, {caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256});
                options.UseSecureSessionResumption = true;
                options.Certificates.TrustServerCertificate = !isChecked;
                options.Certificates.TrustSelfSignedCertificate = true;
                options.ServerName = "localhost";
                auto server = ServerOptions(options);
                server.SessionTicketCount = 1;
                Ends ends(options, server);
                ends.Handshake();
                const auto session = std::make_shared<const TQsSSLSessionInfo>(ends.Client.GetSessionInfo());
                options.Certificates.TrustServerCertificate = false;
                // Comes after the line that turns checking on, so that the change has the last
                // word.
                change(options);
                Ends again(options, server, session);
                if (isEnough) {
                    again.Handshake();
                    EXPECT_TRUE(again.Exchange() && again.Client.GetPeerCertificates().empty());  // not shown again
                } else {
                    // A full handshake would be no way out, since the server would show the same
                    // certificate and it would fail the same demands.
                    EXPECT_THROW(again.Handshake(), EQsAlertError);
                }
            }
        }
    }
}

// Somebody on the way can lead a client from one service of a program to another, but not past its certificate.
TEST_F(EngineTest, SessionsStayWithTheirService) {
    const auto elsewhere = MakeOwnCertificate("elsewhere", "ec -pkeyopt ec_paramgen_curve:P-256", "elsewhere");
    for (const auto version : {spTls12, spTls13}) {
        auto options = Options({version}, {caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256});
        options.Certificates = {.TrustSelfSignedCertificate = true};
        options.UseSecureSessionResumption = true;
        options.ServerName = "localhost";
        auto server = ServerOptions(options);
        server.SessionTicketCount = 1;
        Ends ends(options, server);
        ends.Handshake();
        // The same options with another certificate play the second service. The client still
        // expects localhost, so neither the old session nor the certificate for elsewhere may get
        // it connected.
        server.OwnCertificate = elsewhere;
        Ends misled(options, server, std::make_shared<const TQsSSLSessionInfo>(ends.Client.GetSessionInfo()));
        EXPECT_THROW(misled.Handshake(), EQsAlertError);
    }
}

// A server that asks for certificates knows who comes back, and asks again when it would not let him in today.
TEST_F(EngineTest, ClientsComeBackAsWhoTheyAre) {
    for (const auto version : {spTls12, spTls13}) {
        // Runs once for a client without a certificate and once for one that has it: the server
        // must also remember that a client had none to show.
        for (const auto& own : {std::optional<TQsOwnCertificate>(), std::optional(own_[0])}) {
            int requests = 0;
            auto client = Options({version}, {caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256});
            client.UseSecureSessionResumption = true;
            auto curious = ServerOptions(client);
            curious.SessionTicketCount = 1;
            // Copied before the request is turned on, so this server differs from the curious one
            // in that point alone. The strict one is copied afterwards and does ask.
            const auto incurious = curious;
            curious.RequestClientCertificate = true;
            auto strict = curious;
            strict.Certificates.TrustServerCertificate = false;
            strict.Certificates.OnCertificateValidation = [](auto, auto& errors) {
                errors.Insert(TQsCertificateStatus::csExpired);
            };
            client.OnCertificateRequest = [&](auto) {
                ++requests;
                return own;
            };
            std::shared_ptr<const TQsSSLSessionInfo> session;
            // Offers the session of the previous connection and keeps the new one for the next. If
            // the handshake throws, the old session stays.
            const auto connect = [&](const TQsSecurityOptions& server) {
                Ends ends(client, server, session);
                ends.Handshake();
                ASSERT_TRUE(ends.Exchange());
                session = std::make_shared<const TQsSSLSessionInfo>(ends.Client.GetSessionInfo());
                // Holds for resumed connections as well: the client's certificate is known to the
                // server although it was not sent again.
                ASSERT_EQ(ends.Server.GetPeerCertificates().size(), server.RequestClientCertificate && own ? 1 : 0);
            };
            connect(incurious);
            // The first session comes from a server that did not ask, so the first curious
            // connection has to ask and requests becomes 1. The other two resume a session in
            // which the question was already answered, and the count stays there.
            for (int i = 0; i < 3; ++i) connect(curious);
            EXPECT_EQ(requests, 1);
            // The strict server rejects whatever it is shown. It does not settle for the
            // remembered answer but asks once more, hence 2 requests, and then refuses.
            EXPECT_THROW(connect(strict), EQsAlertError);
            EXPECT_EQ(requests, 2);
        }
    }
}

// Who is in the middle needs none either.
TEST_F(EngineTest, SuitesWithoutACertificateAreForThoseWhoTakeAny) {
    auto options = Options({spTls12}, {caAnon_AES_128_CBC_SHA, caECDHE_ECDSA_AES_128_GCM_SHA256});
    options.Certificates.TrustSelfSignedCertificate = options.UseSecureSessionResumption = true;
    auto server = ServerOptions(options);
    server.SessionTicketCount = 1;
    std::shared_ptr<const TQsSSLSessionInfo> session;
    // Takes options and server by reference, so each call sees the changes made since the last
    // one. It also offers the session that the last successful call left behind.
    const auto getSuite = [&] {
        Ends ends(options, server, session);
        ends.Handshake();
        EXPECT_TRUE(ends.Exchange());
        session = std::make_shared<const TQsSSLSessionInfo>(ends.Client.GetSessionInfo());
        return session->Suite->Suite;
    };
    EXPECT_EQ(getSuite(), caAnon_AES_128_CBC_SHA);
    // Once the client wants a certificate, the anonymous suite no longer counts, and neither does
    // the session made with it, although it is offered. The server has to go to the ECDSA suite.
    options.Certificates.TrustServerCertificate = false;
    EXPECT_EQ(getSuite(), caECDHE_ECDSA_AES_128_GCM_SHA256);
    server.CipherSuites = {caAnon_AES_128_CBC_SHA};
    EXPECT_THROW(getSuite(), EQsError);
    // Checking is still turned on, but the callback says that this connection needs none, and that
    // makes the anonymous suite usable again.
    options.Certificates.OnNeedCertificateCheck = [] { return false; };
    EXPECT_EQ(getSuite(), caAnon_AES_128_CBC_SHA);
}

TEST_F(EngineTest, ClientCertificatesAndNewKeys) {
    for (const auto version : {spSsl3, spTls1, spTls12, spTls13}) {
        // The anonymous suite stands first, but a server without a certificate may not ask the
        // client for one. Since the server is to ask, it has to pass over this suite; the count of
        // peer certificates below would show if it did not.
        auto client = Options({version}, {caAnon_AES_128_CBC_SHA, caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_CBC_SHA});
        auto server = ServerOptions(client);
        server.RequestClientCertificate = server.AllowRenegotiation = true;
        for (const auto& own : {std::optional<TQsOwnCertificate>(), std::optional(own_[0]), std::optional(own_[1])}) {
            client.OwnCertificate = own;
            Ends ends(client, server);
            ends.Handshake();
            ASSERT_TRUE(ends.IsReady() && ends.Exchange());
            EXPECT_EQ(ends.Server.GetPeerCertificates().size(), own ? 1 : 0);
            // Either end may start. TLS 1.3 has no renegotiation, so there the same call has to
            // make do with changing the keys.
            for (auto* end : {&ends.Client, &ends.Server}) {
                end->Renegotiate();
                ends.Run();
                EXPECT_TRUE(ends.IsReady() && ends.Exchange());
            }
        }
    }
}

TEST_F(EngineTest, KeysThatHaveServedLongEnough) {
    struct Row {
        TQsSSLProtocol Version;
        std::uint64_t ClientLimit, ServerLimit;
        bool MayClientRenegotiate;
        bool Changes;
    };
    constexpr std::uint64_t never = 1 << 24;
    // In TLS 1.3 one side's limit is enough to renew the keys of both directions. In TLS 1.2 a
    // client that reaches its limit can do something about it just where it may renegotiate, as
    // rows 4 and 5 show, while a server gets new keys even if the client may not start by itself.
    constexpr Row rows[] = {{spTls13, 10, 10, false, true},     {spTls13, 10, never, false, true},
                            {spTls13, never, 10, false, true},  {spTls12, 10, never, true, true},
                            {spTls12, 10, never, false, false}, {spTls12, never, 10, false, true}};
    for (const auto& row : rows) {
        auto client = Options({row.Version}, {caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256});
        client.UseClientInitiatedRenegotiation = row.MayClientRenegotiate;
        auto server = ServerOptions(client);
        server.AllowRenegotiation = row.MayClientRenegotiate;
        client.RecordsPerKey = row.ClientLimit;
        server.RecordsPerKey = row.ServerLimit;
        Ends ends(client, server);
        ends.Handshake();
        int changes[2] = {};
        // Makes at least 40 records in each direction. A limit of 10 allows for about 4 changes,
        // and the checks below ask for 3 to leave some room.
        for (int i = 0; i < 40; ++i) {
            ASSERT_TRUE(ends.Exchange(100, [&](const Bytes& data, bool fromServer) {
                // Walks the records by their lengths. A TLS 1.3 key update is a message of 5
                // bytes, with one byte of inner type and a tag of 16, so 22 in all; the 100 bytes
                // of data make longer records. In TLS 1.2 type 20 is the change of cipher spec,
                // sent once per direction in each handshake. The first handshake is not counted,
                // as this callback is given to Exchange alone.
                for (std::size_t at = 0; at < data.size(); at += 5 + LoadBE<std::uint16_t>(&data[at + 3])) {
                    // The only message of that size in one version, and a record of its own kind in the other.
                    changes[fromServer] +=
                        row.Version == spTls13 ? LoadBE<std::uint16_t>(&data[at + 3]) == 5 + 1 + 16 : data[at] == std::byte{20};
                }
            }));
        }
        EXPECT_EQ(changes[0] >= 3, row.Changes);
        EXPECT_EQ(changes[1] >= 3, row.Changes);
    }
}

// They are asked for when much has been read, too. A peer that goes on without is not listened to for ever.
TEST_F(EngineTest, APeerThatKeepsItsKeys) {
    for (const auto version : {spTls12, spTls13}) {
        auto options = Options({version}, {caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256});
        // Derived before the limits are set, so the short key life applies to the client alone.
        const auto server = ServerOptions(options);
        options.RecordsPerKey = 10;
        options.UseClientInitiatedRenegotiation = true;
        Ends ends(options, server);
        ends.Handshake();
        int read = 0;
        // Bytes go from server to client and never back: whatever the client sends to ask for new
        // keys does not arrive, and the server goes on with its old ones.
        const auto receive = [&] {
            for (; read < 100; ++read) {
                ends.Server.Write(AsBytes("x"), [&](auto data) {
                    std::ranges::copy(data, ends.Client.InputRoom().begin());
                    ends.Client.AddInput(data.size());
                });
                ends.Client.Process();
                std::byte data;
                // A failed ASSERT leaves just the lambda. Nothing is thrown then, so the
                // EXPECT_THROW below fails too.
                ASSERT_EQ(ends.Client.Take({&data, 1}), 1);
            }
        };
        EXPECT_THROW(receive(), EQsAlertError);
        // The client has to keep reading for a while after its limit of 10, as records may already
        // be under way when it asks, but gives up after no more than twice as many.
        EXPECT_GE(read, 15);
        EXPECT_LE(read, 20);
    }
}

// Who has waited long enough for the first one may wish again.
TEST_F(EngineTest, AServerThatAnswersAWishForNewKeysLate) {
    const auto options = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
    auto server = ServerOptions(options);
    server.AllowRenegotiation = true;
    Ends ends(options, server);
    ends.Handshake();
    // Run is not called between the two wishes, so the server has answered neither when the second
    // is made. WaitForAnswerNoMore is what permits the second.
    for (int i = 0; i < 2; ++i) {
        ends.Client.Renegotiate();
        ends.Client.WaitForAnswerNoMore();
    }
    ends.Run();
    EXPECT_TRUE(ends.Exchange());
}

TEST_F(EngineTest, ExtendedMasterSecrets) {
    using enum TQsExtendedMasterSecretMode;
    struct Row {
        TQsExtendedMasterSecretMode Client, Server;
        std::optional<bool> IsUsed;  // nothing: they do not agree
    };
    // It is used when neither side turns it off. If one side does, the other goes on without it
    // when it merely allows it, and refuses when it requires it.
    constexpr Row rows[] = {
        {emsmAllow, emsmAllow, true},   {emsmDisable, emsmAllow, false},          {emsmAllow, emsmDisable, false},
        {emsmRequire, emsmAllow, true}, {emsmRequire, emsmDisable, std::nullopt}, {emsmDisable, emsmRequire, std::nullopt}};
    for (const auto& row : rows) {
        auto client = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
        auto server = ServerOptions(client);
        server.AllowRenegotiation = true;
        client.ExtendedMasterSecretMode = row.Client;
        server.ExtendedMasterSecretMode = row.Server;
        Ends ends(client, server);
        if (row.IsUsed) {
            ends.Handshake();
            EXPECT_TRUE(ends.Exchange());
            EXPECT_EQ(ends.Client.GetSessionInfo().ExtendedMasterSecret, row.IsUsed);
            // Ends holds the options by pointer, so this reaches the client in the middle of its
            // connection and takes effect in the renegotiation.
            ends.ClientOptions->ExtendedMasterSecretMode = emsmDisable;  // which no later handshake may bring
            ends.Client.Renegotiate();
            // A connection that began with it must not lose it. For those that began without it
            // nothing is claimed, and the renegotiation is not carried out.
            if (*row.IsUsed) {
                EXPECT_THROW(ends.Run(), EQsAlertError);
            }
        } else {
            EXPECT_THROW(ends.Handshake(), EQsAlertError);
        }
    }
}

TEST_F(EngineTest, WhoseCertificateIsLookedAt) {
    auto options = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
    options.Certificates.TrustServerCertificate = false;
    for (const bool isNeeded : {true, false}) {
        // The callback can waive the check for one connection although the options demand it. The
        // same certificate is thus refused with true and accepted with false.
        options.Certificates.OnNeedCertificateCheck = [&] { return isNeeded; };
        Ends ends(options, ServerOptions(options));
        if (isNeeded) {
            EXPECT_THROW(ends.Handshake(), EQsAlertError);
        } else {
            ends.Handshake();
            EXPECT_TRUE(ends.Exchange());
        }
    }
}

TEST_F(EngineTest, CertificatesForTheServersAuthorities) {
    const auto name = [](const TQsOwnCertificate& own) { return own.Chain.front()->GetIssuerName(); };
    const auto first = MakeOwnCertificate("first", "rsa:2048", "First"),
               second = MakeOwnCertificate("second", "rsa:2048", "Second");
    struct Row {
        std::vector<TQsDistinguishedName> Authorities;
        const TQsOwnCertificate* Shown;
    };
    // The client's own order is first, second. In the first row the server names second before
    // first, and second is shown, so the server's order decides. With no matching authority, or
    // with an empty list, the client shows nothing and the handshake still succeeds.
    const Row rows[] = {{{name(own_[0]), name(second), name(first)}, &second},
                        {{name(first)}, &first},
                        {{name(own_[0])}, nullptr},
                        {{}, nullptr}};
    for (const auto version : {spSsl3, spTls11, spTls12, spTls13}) {
        for (const auto& row : rows) {
            auto client = Options({version}, {caAES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_CBC_SHA});
            auto server = ServerOptions(client);
            client.ClientCertificates = {first, second};
            server.RequestClientCertificate = true;
            server.CertificateAuthorities = row.Authorities;
            for (const bool isAsked : {false, true}) {  // or the program chooses
                if (isAsked) {
                    // The second pass has no certificates to choose from, so the callback alone
                    // decides. The change to client lasts, which is why the pass without the
                    // callback has to come first.
                    client.ClientCertificates.clear();
                    client.OnCertificateRequest = [&](auto authorities) {
                        EXPECT_EQ(authorities.size(), row.Authorities.size());
                        return row.Shown ? std::optional(*row.Shown) : std::nullopt;
                    };
                }
                Ends ends(client, server);
                ends.Handshake();
                ASSERT_TRUE(ends.IsReady() && ends.Exchange());
                const auto shown = ends.Server.GetPeerCertificates();
                ASSERT_EQ(shown.size(), row.Shown ? 1 : 0);
                if (row.Shown) {
                    // Compares the certificates themselves, since the count alone would not tell
                    // first from second.
                    EXPECT_EQ(shown[0]->GetRawData(), row.Shown->Chain[0]->GetRawData());
                }
            }
            // Returning an empty certificate is not the same as returning none: it is an error of
            // the caller and is reported as such, whatever the version.
            client.OnCertificateRequest = [](auto) { return TQsOwnCertificate(); };
            EXPECT_EQ(CodeOf([&] { Ends(client, server).Handshake(); }), TQsErrorCode::seCertificateMustBePrivate);
        }
    }
}

// Whatever is changed on the way, nobody may end up with a connection that carries something else than was sent.
TEST_F(EngineTest, SomebodyChangesTheHandshake) {
    // A fixed seed gives the same sequence in each run, so a failure can be repeated. The order in
    // which numbers are drawn is part of that: an additional draw shifts every later round.
    std::mt19937 random(1);
    for (const auto version : {spTls11, spTls12, spTls13}) {
        const auto options =
            Options({version}, {caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_CBC_SHA});
        const auto server = ServerOptions(options);
        for (int round = 0; round < 700; ++round) {
            // The number of batches, 0 to 4, that pass before one is changed. With 2 the counter
            // reads 2, 1, 0 and the third batch is hit; after that it is negative, so no other
            // batch is touched.
            int untouched = static_cast<int>(random() % 5);
            const auto change = [&](Bytes& data, bool) {
                if (untouched-- != 0) return;
                const std::size_t place = random() % data.size();
                switch (random() % 4) {
                    case 0:
                        data[place] ^= static_cast<std::byte>(1 << random() % 8);
                        break;
                    case 1:
                        // One time in 256 this draws the value that is already there, and the
                        // round then runs unchanged.
                        data[place] = static_cast<std::byte>(random());
                        break;
                    case 2:
                        data.erase(data.begin() + static_cast<std::ptrdiff_t>(place));
                        break;
                    case 3:
                        data.insert(data.begin() + static_cast<std::ptrdiff_t>(place), data.begin(), data.begin() + 9);
                        break;
                }
            };
            Ends ends(options, server);
            try {
                ends.Handshake(change);
                // Breaking off, by exception or by never getting ready, is a good end. What must
                // not happen is that both ends are ready and the data does not come through.
                EXPECT_TRUE(!ends.IsReady() || ends.Exchange());
            } catch (const Exception&) {
            }
        }
    }
}

TEST_F(EngineTest, SomebodyChangesTheData) {
    enum { Flip, Repeat, Drop, Swap, Cut };
    for (const auto version : {spSsl3, spTls1, spTls12, spTls13}) {
        for (const auto suite : {caAES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_GCM_SHA256, caECDHE_ECDSA_AES_128_CBC_SHA,
                                 caECDHE_ECDSA_CHACHA20_POLY1305_SHA256}) {
            if (!TCipherSuites::Find(suite)->IsAllowedIn(version)) continue;
            for (const int action : {Flip, Repeat, Drop, Swap, Cut}) {
                const auto options = Options({version}, {suite});
                Ends ends(options, ServerOptions(options));
                ends.Handshake();
                Bytes records[3];  // the same data in each: a wrong order cannot be seen from it
                for (auto& record : records)
                    ends.Server.Write(AsBytes("0123456789"), [&](auto data) { record.assign(data.begin(), data.end()); });
                // Each action leaves the first record as it was, so the client reads its 10 bytes
                // before it meets the damage.
                if (action == Flip) records[1][records[1].size() / 2] ^= std::byte{1};
                // The bytes are genuine, but the record's number goes into its protection. At the
                // second place the first record no longer passes; the same holds for a dropped or
                // swapped one.
                if (action == Repeat) records[1] = records[0];
                if (action == Drop) records[1] = records[2];
                if (action == Swap) std::swap(records[1], records[2]);
                // The header still gives the old length, so the client takes the first byte of the
                // next record as the missing one, and the check of the contents fails.
                if (action == Cut) records[1].erase(records[1].begin() + 20);
                const auto receive = [&] {
                    for (const auto& record : records) {
                        std::ranges::copy(record, ends.Client.InputRoom().begin());
                        ends.Client.AddInput(record.size());
                        std::byte data[100];
                        while (ends.Client.Process()) ends.ReadByClient.resize(ends.ReadByClient.size() + ends.Client.Take(data));
                    }
                };
                // The client must not skip the bad record and go on with the third, which would
                // give it 20 bytes instead of 10.
                EXPECT_THROW(receive(), EQsAlertError);
                EXPECT_EQ(ends.ReadByClient.size(), 10);
            }
        }
    }
}

// The first message of that kind in the clear.
static std::size_t FindMessage(const Bytes& data, TQsHandshakeType type) {
    // Steps from record to record and looks at the first message in each, so one that follows
    // another in the same record is not found. The condition makes sure that the header and the
    // type byte can be read. Without a match the result is data.size(), which callers must test
    // for.
    for (std::size_t at = 0; at + 5 < data.size(); at += 5 + LoadBE<std::uint16_t>(&data[at + 3]))
        if (data[at] == static_cast<std::byte>(TQsContentType::ctHandshake) && data[at + 5] == static_cast<std::byte>(type))
            return at;
    return data.size();
}

TEST_F(EngineTest, AServerThatKeepsItsKeyToItself) {
    const auto options = Options({spTls12}, {caECDHE_ECDSA_AES_128_GCM_SHA256});
    Ends ends(options, ServerOptions(options));
    const auto omit = [](Bytes& data, bool fromServer) {
        const std::size_t at = FindMessage(data, TQsHandshakeType::htServerKeyExchange);
        if (fromServer && at != data.size()) {
            const auto begin = data.begin() + static_cast<std::ptrdiff_t>(at);
            // Takes out the whole record, header included, which removes exactly one message as
            // long as it has the record to itself. The client then has no share from the server
            // and has to refuse.
            data.erase(begin, begin + 5 + LoadBE<std::uint16_t>(&data[at + 3]));
        }
    };
    EXPECT_THROW(ends.Handshake(omit), EQsAlertError);
}

// Without a signature anybody can choose the numbers: prime, generator and the server's share, each behind its length.
TEST_F(EngineTest, WeakDiffieHellmanNumbers) {
    // 5 bytes of record header, 4 of message header and 2 of length put the prime at 11, the
    // generator at 11 + 256 + 2 = 269 and the share at 269 + 1 + 2 = 272. This holds for a prime
    // and a share of 256 bytes and a generator of one byte.
    constexpr std::size_t prime = 5 + 4 + 2, generator = prime + 256 + 2, share = generator + 1 + 2;
    // Clearing 130 of the 256 bytes leaves a prime of at most 126 * 8 = 1008 bits. The shares
    // tried are 0, 1 and the prime itself, which is 0 again modulo the prime; with any of them the
    // common secret would be known beforehand, whatever the client's own number is.
    const std::function<void(std::span<std::byte>)> changes[] = {
        [](auto message) { message[prime + 255] &= std::byte{0xFE}; },                       // an even prime
        [](auto message) { std::ranges::fill(message.subspan(prime, 256), std::byte{0}); },  // none at all
        [](auto message) { std::ranges::fill(message.subspan(prime, 130), std::byte{0}); },  // a short one
        [](auto message) { message[generator] = std::byte{1}; },
        [](auto message) { std::ranges::fill(message.subspan(share, 256), std::byte{0}); },
        [](auto message) {
            std::ranges::fill(message.subspan(share, 256), std::byte{0});
            message[share + 255] = std::byte{1};
        },
        [](auto message) { std::ranges::copy(message.subspan(prime, 256), message.subspan(share).begin()); },
    };
    // With a signed suite the altered message would fail its signature, and the checks of the
    // numbers would not be put to the test.
    const auto options = Options({spTls12}, {caAnon_AES_128_CBC_SHA});
    for (const auto& change : changes) {
        Ends ends(options, ServerOptions(options));
        EXPECT_THROW(ends.Handshake([&](Bytes& data, bool fromServer) {
            const std::size_t at = FindMessage(data, TQsHandshakeType::htServerKeyExchange);
            if (fromServer && at != data.size()) change(std::span(data).subspan(at));
        }),
                     EQsAlertError);
    }
}

TEST_F(EngineTest, ServerHellosWithWrongExtensions) {
    using enum TQsErrorCode;
    // Each change is told where the record of the hello begins, and where it ends.
    using Change = std::function<void(Bytes & data, std::size_t begin, std::size_t end)>;
    const auto add = [](TTLSExtensionType type) -> Change {  // without content
        return [=](Bytes& data, std::size_t begin, std::size_t end) {
            // Three lengths enclose the new extension and grow by its 4 bytes: that of the record,
            // the lower two bytes of the message's three, and that of the extension block. The
            // last lies behind both headers, the version, the random, a session id of 32 bytes
            // with its length, the suite and the compression method, so at 79.
            constexpr std::size_t record = 3, message = 5 + 2, block = 5 + 4 + 2 + 32 + 33 + 2 + 1;
            for (const std::size_t length : {record, message, block})
                StoreBE<std::uint16_t>(&data[begin + length], LoadBE<std::uint16_t>(&data[begin + length]) + 4);
            // Two bytes of type and two of length. The length stays zero, and the type is written
            // over the first two.
            data.insert(data.begin() + static_cast<std::ptrdiff_t>(end), 4, std::byte{0});
            StoreBE<std::uint16_t>(&data[end], static_cast<std::uint16_t>(type));
        };
    };
    // The unchanged hello in the first row shows that the handshake works with these options, so
    // the codes of the other rows come from their changes.
    const std::pair<Change, TQsErrorCode> rows[] = {
        {[](auto&, auto, auto) {}, seSuccess},
        {add(TTLSExtensionType::etRenegotiationIndication), seRenegotiationDenied},
        {add(TTLSExtensionType::etCookie), seUnsupportedExtension},
        {add(TTLSExtensionType::etSignatureAlgorithms), seUnsupportedExtension},
        {[](auto& data, auto, auto end) {  // the server's value is 1
             // Counts on the key share being the last extension, so that the final 256 bytes of
             // the hello are the server's value.
             std::ranges::fill(std::span(data).subspan(end - 256, 255), std::byte{0});
             data[end - 1] = std::byte{1};
         },
         seWrongExtensionData},
    };
    auto options = Options({spTls13}, {caAES_128_GCM_SHA256});
    // With this group the server's value is 256 bytes long, which the last row depends on.
    options.NamedGroups = {TQsKExNamedGroupType::kex_ffDHE2048};
    for (const auto& [change, code] : rows) {
        Ends ends(options, ServerOptions(options));
        const auto handshake = [&] {
            ends.Handshake([&](Bytes& data, bool fromServer) {
                const std::size_t at = FindMessage(data, TQsHandshakeType::htServerHello);
                // The end is taken from the length of the record, so the hello has to fill its
                // record alone.
                if (fromServer && at != data.size()) change(data, at, at + 5 + LoadBE<std::uint16_t>(&data[at + 3]));
            });
        };
        EXPECT_EQ(CodeOf(handshake), code);
    }
}
