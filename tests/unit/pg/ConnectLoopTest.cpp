/*
 * Connects to servers that answer in odd ways and checks how each attempt ends. A forked process
 * on a loopback port sends prepared bytes, TryConnect points a TPgSQLProtocol at it, and the
 * outcome comes back as text for the tables to compare. TLS is replaced by a handle that passes
 * plain bytes and fails once encryption is to begin. The last test needs no socket: it replays a
 * login and a result with damaged bytes.
 */
#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "net/IOHandler.h"
#include "pg/session/Connection.h"
#include "unit/pg/ServerSession.h"

// Servers that behave in ways a healthy one does not.

namespace {

// Fills five bytes with the code, then overwrites the last four with a big-endian length that
// counts itself but not the code. Welcome has a body of 4 bytes, so its length says 8 and the
// message takes 9.
std::string Message(char code, std::string_view body) {
    std::string message(5, code);
    StoreBE<std::uint32_t>(message.data() + 1, static_cast<std::uint32_t>(body.size() + 4));
    return message.append(body);
}

using namespace std::string_literals;
// The suffix s keeps the zeros in the body; as a plain literal it would end at the first one.
const std::string Welcome = Message('R', "\0\0\0\0"s);
const std::string Key = Message('K', "\0\0\0\1\0\0\0\2"s);
const std::string Ready = Message('Z', "I");

constexpr const char* NoPlace = "could not fork new process for connection: Cannot allocate memory";

// A process of its own. For each connection it has a list of answers, one to each thing it receives, and then closes.
class ScriptedServer {
public:
    // The socket listens before the fork, so the parent knows the port at once and a client that
    // is faster than the child waits in the queue. Port 0 lets the system choose a free one, which
    // getsockname reads back.
    explicit ScriptedServer(const std::vector<std::vector<std::string>>& connections) {
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        listen(listener, 5);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        Port = ntohs(address.sin_port);
        process_ = fork();
        if (process_ == 0) Serve(listener, connections);
        close(listener);
    }
    // The child may still wait in accept when a client came less often than scripted, hence the
    // kill. Until waitpid collects it, its process id cannot pass to another process.
    ~ScriptedServer() {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }

    int Port;

private:
    [[noreturn]] static void Serve(int listener, const std::vector<std::vector<std::string>>& connections) {
        for (const auto& answers : connections) {
            const int client = accept(listener, nullptr, nullptr);
            char received[4096];
            for (const auto& answer : answers) {
                // Whatever one recv returns counts as one thing received. An empty answer sends
                // nothing, so that client meets only the close.
                if (recv(client, received, sizeof received, 0) <= 0) break;
                // Without the flag, a client that has already hung up would end this process by
                // SIGPIPE, and later connections would find nobody.
                send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
            }
            // Closing a socket with unread input can reset the connection and lose answers still
            // on their way. So only the sending side ends here, and the input is drained until the
            // client closes.
            shutdown(client, SHUT_WR);
            while (recv(client, received, sizeof received, 0) > 0) {
            }
            close(client);
        }
        // Leaves without the exit handlers and the buffered output that the child has inherited
        // from the test program.
        _exit(0);
    }

    pid_t process_;
};

// Stands in for TLS, up to the moment when it begins.
class ClearHandle final : public TVkIOHandle {
public:
    explicit ClearHandle(std::unique_ptr<TVkVio> vio) : vio_(std::move(vio)) {}
    void Shutdown() override { vio_->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override { return vio_->ReadNoWait(to); }
    std::size_t Write(std::span<const std::byte> from) override { return vio_->Write(from); }
    bool WaitForData(int milliseconds) override { return vio_->WaitForData(milliseconds); }
    int GetTimeout() const override { return vio_->GetTimeout(); }
    void SetTimeout(int seconds) override { vio_->SetTimeout(seconds); }
    // Plays a handshake that fails. A case that answers "S" but expects another error thus shows
    // that the client gave up before this call.
    void SetIsSecure(bool) override { throw Exception("The certificate is not trusted"); }

private:
    std::unique_ptr<TVkVio> vio_;
};

std::unique_ptr<TVkIOHandle> OpenClear(const TransportPlan& plan, std::stop_token stop) {
    return std::make_unique<ClearHandle>(plan.Open(false, stop));
}

std::string TryConnect(const std::vector<std::vector<std::string>>& connections, TSSLMode mode = TSSLMode::smDisable,
                       const std::string& database = "db") {
    // Declared first and so destroyed last: the protocol closes its connection while the server
    // still lives.
    const ScriptedServer server(connections);
    auto plan = std::make_shared<TransportPlan>();
    plan->Host = "127.0.0.1";
    plan->Port = server.Port;
    plan->Timeout = 5;
    plan->Handlers.Tls = OpenClear;
    PgSettings login;
    login.Username = "somebody";
    login.Database = database;
    login.ApplicationName = "test";
    login.SSLMode = mode;
    TPgSQLProtocol protocol;
    try {
        protocol.Connect(plan, login);
        return "connected";
    } catch (const std::exception& error) {
        return error.what();
    }
}

TEST(ConnectLoop, OddServers) {
    // The literal is split after the zero because an octal escape takes up to three digits: \015
    // would be a single character.
    const auto notice = Message('N', "SNOTICE\0Mhello\0\0"s), parameter = Message('S',
                                                                                  "server_version\0"
                                                                                  "15.1\0"s);
    const auto refused = Message('E', "SFATAL\0C42704\0Munrecognized parameter\0\0"s);
    struct Case {
        std::string_view Outcome;
        std::vector<std::vector<std::string>> Connections;
    };
    // Two connections in a row mean that the client tries again: "unrecognized parameter" is
    // forgiven once and reported the second time. Of the two false lengths, 0x3fffffff is refused
    // outright, while 0xfffe promises 65534 bytes, of which 8 arrive before the close. The key
    // message of 7 bytes leaves 3 for the key after the first 4.
    const Case cases[]{
        {"connected", {{Welcome + Key + Ready}}},
        {"connected", {{notice + parameter + Welcome + notice + Key + parameter + Ready}}},
        {"connected", {{Welcome + Ready}}},  // a pooler without cancel keys
        {"connected", {{Welcome + refused}, {Welcome + Key + Ready}}},
        {"unrecognized parameter", {{Welcome + refused}, {Welcome + refused}}},
        {"the database system is starting up", {{"EFATAL:  the database system is starting up\n\0"s}}},
        {"could not fork new process for connection: no memory", {{"Ecould not fork new process for connection: no memory\n"}}},
        {"Unknown auth method", {{Message('R', "\0\0\0\7"s)}}},
        {"Unknown auth method", {{Message('R', "\0\0\0\12OTHER\0\0"s)}}},
        {"Unexpected server response", {{"HTTP/1.1 400 Bad Request\r\n\r\n"}}},
        {"Unexpected server response", {{Message('R', "\0\0"s)}}},
        {"Unexpected server response", {{"R\x3f\xff\xff\xff\0\0\0\0"s}}},  // nobody waits for a gigabyte
        {"The server forcibly closed the connection", {{"R\0\0\xff\xfe\0\0\0\0"s}}},
        {"Invalid secret key length: 3", {{Welcome + Message('K', "\0\0\0\1\0\0\0"s) + Ready}}},
        {"The server forcibly closed the connection", {{""}}},
    };
    for (const auto& [outcome, connections] : cases) {
        EXPECT_EQ(TryConnect(connections), outcome) << testing::PrintToString(connections);
    }
    EXPECT_EQ(TryConnect({{""}}, TSSLMode::smDisable, ""),
              "The server forcibly closed the connection. Try to specify the database name in the connection settings.");
}

TEST(ConnectLoop, AskingForTls) {
    const std::string welcome = Welcome + Key + Ready;
    const auto demandsTls = Message('E', "SFATAL\0C28000\0Mno encryption\0\0"s);
    struct Case {
        TSSLMode Mode;
        std::string_view Outcome;
        std::vector<std::vector<std::string>> Connections;
    };
    // With "N" the first answer declines encryption and the second greets the login; smPrefer goes
    // on in the clear, smRequire does not. smAllow starts in the clear, so its first answer is
    // already the greeting. Its last case offers a third connection that would succeed, and the
    // outcome "no encryption" shows that it is not used.
    const Case cases[]{
        {TSSLMode::smPrefer, "connected", {{"N", welcome}}},
        {TSSLMode::smRequire, "SSL connection is not allowed", {{"N", welcome}}},
        {TSSLMode::smVerifyFull, "SSL connection is not allowed", {{"N", welcome}}},
        {TSSLMode::smAllow, "connected", {{welcome}}},
        {TSSLMode::smAllow, "no encryption", {{demandsTls}, {"N", demandsTls}, {"N", welcome}}},
        // A server that has no process for us says so, whatever we ask for.
        {TSSLMode::smDisable, NoPlace, {{"E" + std::string(NoPlace) + "\n\0"s}}},
        {TSSLMode::smPrefer, NoPlace, {{"E" + std::string(NoPlace) + "\n\0"s}}},
        {TSSLMode::smRequire, NoPlace, {{"E" + std::string(NoPlace) + "\n\0"s}}},
        // Put behind the answer by someone in the middle, to be taken for encrypted data.
        {TSSLMode::smRequire, "Unexpected server response", {{"S" + welcome}}},
    };
    for (const auto& [mode, outcome, connections] : cases) {
        EXPECT_EQ(TryConnect(connections, mode), outcome) << testing::PrintToString(connections);
    }
}

// So that whoever fails over to another server hears of it.
TEST(ConnectLoop, TlsThatFailsIsAFailedConnect) {
    // "S" agrees to TLS, then SetIsSecure of ClearHandle throws an Exception. The caller must get
    // an EPgError, and the handler the original text.
    const ScriptedServer server({{"S"}});
    TPgSQLConnection connection;
    connection.Settings.Host = "127.0.0.1";
    connection.Settings.Port = server.Port;
    connection.Settings.SSLMode = TSSLMode::smRequire;
    connection.Handlers.Tls = OpenClear;
    std::string told;
    connection.OnError = [&](const std::exception& failure, ErrorReaction&) { told = failure.what(); };
    EXPECT_THROW(connection.Connect(), EPgError);
    EXPECT_EQ(told, "The certificate is not trusted");
}

// Says what it was told to say, whatever it hears.
class Replay final : public TVkVio {
public:
    explicit Replay(std::string stream) : stream_(std::move(stream)) {}
    ~Replay() override { Close(); }
    void Connect() override {}
    std::size_t WriteNoWait(std::span<const std::byte> from) override { return from.size(); }
    std::size_t Write(std::span<const std::byte> from) override { return from.size(); }
    // Data is announced even at the end, where ReadNoWait returns 0. A reader that took this for
    // "not yet" would never finish.
    bool WaitForData(int) override { return true; }
    std::size_t ReadNoWait(std::span<std::byte> to) override {
        // Small portions split messages between reads. The login takes 53 bytes, so a full first
        // read ends 47 bytes into the 56 of the column description.
        const auto count = std::min({to.size(), stream_.size() - position_, std::size_t{100}});
        std::memcpy(to.data(), stream_.data() + position_, count);
        position_ += count;
        return count;
    }

private:
    const std::string stream_;
    std::size_t position_ = 0;
};

TEST(DamagedStream, EndsInAnErrorOrAResult) {
    const std::string description = "\0\2"s + "first\0\0\0\0\1\0\1\0\0\0\27\0\4\377\377\377\377\0\0"s +
                                    "second\0\0\0\0\1\0\2\0\0\0\31\377\377\377\377\377\377\0\0"s;
    const std::string row = Message('D',
                                    "\0\2\0\0\0\2"
                                    "42"
                                    "\377\377\377\377"s);
    const std::string answer =
        Message('T', description) + row + Message('N', "SNOTICE\0Mhello\0\0"s) + row + row + Message('C', "SELECT 3\0"s) + Ready;
    const auto login = Welcome +
                       Message('S',
                               "server_version\0"
                               "15.1\0"s) +
                       Key + Ready;

    // A fixed seed repeats the same damage in each run, so a failing round can be found again.
    std::srand(1);
    int results = 0, failures = 0;
    for (int round = 0; round < 20000; ++round) {
        std::string stream = login + answer;
        // Rounds get 0, 1, 2 or 3 hits in turn, all behind the login, which is why Connect stands
        // outside the try.
        for (int damage = round % 4; damage > 0; --damage) {
            stream[login.size() + static_cast<std::size_t>(std::rand()) % answer.size()] = static_cast<char>(std::rand());
        }
        auto plan = std::make_shared<TransportPlan>();
        plan->HttpOptions.Enabled = true;
        // The tunnel handler brings in the replay without a socket, and each call gets its own
        // copy, read from the start.
        plan->Handlers.HttpTunnel = [&](const TransportPlan&) { return std::make_unique<Replay>(stream); };
        TPgSQLProtocol protocol;
        protocol.Connect(plan, {});
        try {
            QueryText(protocol, "SELECT");
            ++results;
        } catch (const std::exception&) {
            ++failures;
        }
    }
    EXPECT_GE(results, 5000) << "every fourth stream is in order";
    EXPECT_GT(failures, 5000);
}

}  // namespace
