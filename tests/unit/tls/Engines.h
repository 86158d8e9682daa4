/*
 * Runs a TLS client and a TLS server against each other in memory, so that a test can watch or
 * alter the bytes on their way. The key pairs are made once per suite with the openssl program,
 * and the option builders turn one set of options into those of either end. What an end writes is
 * gathered in a buffer for its direction, shown to the optional callback and fed to the other end,
 * whose decrypted data is collected for comparison. Handshake comes before any exchange, as it is
 * what starts the client.
 */
#pragma once

#include <functional>

#include "pki/KeyFile.h"
#include "tls/SecureController.h"
#include "unit/pki/ProgramTest.h"

using enum TQsSSLProtocol;
using enum TQsSSLCipherAlgorithm;

// Both ends of a connection in one process, without threads or sockets, and whoever is in the middle.
class EngineTest : public ProgramTest {
protected:
    // What passes from one end to the other: may change it.
    using Middle = std::function<void(Bytes& data, bool fromServer)>;

    static void SetUpTestSuite() {
        ProgramTest::SetUpTestSuite();
        for (const auto& [name, kind] : {std::pair("rsa", "rsa:2048"), {"ec", "ec -pkeyopt ec_paramgen_curve:P-256"}}) {
            // The std::string makes this compare text, not pointers, and the result is the index:
            // "rsa" gives false and lands in own_[0], "ec" gives true and lands in own_[1].
            own_[name == std::string("ec")] = MakeOwnCertificate(name, kind);
        }
    }
    static TQsOwnCertificate MakeOwnCertificate(const std::string& file, const std::string& kind,
                                                const std::string& subject = "localhost") {
        Run("openssl req -x509 -nodes -days 30 -subj /CN=" + subject + " -newkey " + kind + " -keyout " + file + ".key -out " +
            file + ".crt");
        // Both files stay in folder_, where the commands of other tests find them by name, as
        // rsa.crt and rsa.key.
        return {TQsCertificate::ImportAllFromFile(folder_ / (file + ".crt")), ImportKeyFromFile(folder_ / (file + ".key"))};
    }

    static TQsSecurityOptions Options(TQsSSLProtocols protocols, std::vector<TQsSSLCipherAlgorithm> suites) {
        TQsSecurityOptions options;
        options.Protocols = protocols;
        options.CipherSuites = std::move(suites);
        // The certificates made above sign themselves, so no authority could vouch for them.
        options.Certificates.TrustServerCertificate = true;
        return options;
    }
    static TQsSecurityOptions ServerOptions(TQsSecurityOptions options, bool withEcKey = true) {
        options.ConnectionEnd = TQsSSLConnectionEnd::ceServer;
        options.OwnCertificate = own_[withEcKey];
        return options;
    }

    struct Ends {
        Ends(const TQsSecurityOptions& client, const TQsSecurityOptions& server,
             std::shared_ptr<const TQsSSLSessionInfo> resumed = {})
            : ClientOptions(std::make_shared<TQsSecurityOptions>(client)),
              Client(ClientOptions, std::move(resumed)),
              Server(std::make_shared<TQsSecurityOptions>(server)) {}

        // Passes bytes on until neither end has more to say, and returns what each end has read.
        void Run(const Middle& middle = {}) {
            for (bool goesOn = true; goesOn;) {
                goesOn = Pass(Client, Server, ReadByServer, middle, false);
                // Pass stands before the ||: the other way round, a round in which the client had
                // sent something would skip the server's turn.
                goesOn = Pass(Server, Client, ReadByClient, middle, true) || goesOn;
            }
        }
        void Handshake(const Middle& middle = {}) {
            Client.Start();
            Run(middle);
        }
        bool IsReady() const { return !Client.IsHandshaking() && !Server.IsHandshaking(); }
        // Whether data goes through in both directions.
        bool Exchange(std::size_t size = 40000, const Middle& middle = {}) {
            ReadByClient.clear();
            ReadByServer.clear();
            const Bytes question(size, std::byte{'q'}), answer(size + 1, std::byte{'a'});
            std::span<const std::byte> toAsk = question, toAnswer = answer;
            // Write returns what it has not taken yet, and that rest is offered again once Run has
            // carried the bytes across. After nine rounds the loop gives up and the comparison
            // fails.
            for (int tries = 0; tries < 9 && !(toAsk.empty() && toAnswer.empty()); ++tries) {  // new handshakes take their time
                toAsk = Client.Write(toAsk, [this](auto data) { Add(toServer_, data); });
                toAnswer = Server.Write(toAnswer, [this](auto data) { Add(toClient_, data); });
                Run(middle);
            }
            return ReadByServer == question && ReadByClient == answer;
        }

        // Declared before Client, which is built from it: members are initialised in the order of
        // their declaration.
        const std::shared_ptr<TQsSecurityOptions> ClientOptions;
        TSecureController Client, Server;
        Bytes ReadByClient, ReadByServer;

    private:
        static void Add(Bytes& to, std::span<const std::byte> data) { to.insert(to.end(), data.begin(), data.end()); }

        bool Pass(TSecureController& from, TSecureController& to, Bytes& read, const Middle& middle, bool fromServer) {
            Bytes& data = fromServer ? toClient_ : toServer_;
            from.Flush([&](auto output) { Add(data, output); });
            if (data.empty()) return false;
            // The callback may resize the buffer, so the view of it is made only afterwards. If it
            // empties the buffer, true is still returned and Run goes another round.
            if (middle) middle(data, fromServer);
            for (std::span<const std::byte> rest = data; !rest.empty();) {
                const auto room = to.InputRoom();
                // Input goes in as far as there is room, and is processed before more is added.
                const auto piece = rest.first(std::min(rest.size(), room.size()));
                std::ranges::copy(piece, room.begin());
                to.AddInput(piece.size());
                rest = rest.subspan(piece.size());
                while (to.Process() && to.HasData()) {
                    std::byte block[16384];
                    Add(read, std::span(block).first(to.Take(block)));
                }
            }
            data.clear();
            return true;
        }

        Bytes toServer_, toClient_;
    };

    inline static TQsOwnCertificate own_[2];  // RSA, EC
};
