/*
 * Runs the SSH client against a real sshd and against scripted peers that refuse, delay, stall or
 * flood. Shells, channels, subsystems and port forwardings share one client, which connects when
 * the first of them needs it and may connect again after it was cut. Several tests therefore end
 * the connection from a handler, another thread or a forked child and then see whether the client
 * still works or has let go. Objects that handlers use are declared before the client or shell
 * that calls them, so that they outlive it.
 */
#include "ssh/SSHClient.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>

#include <future>
#include <latch>
#include <thread>

#include "SshServer.h"
#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"
#include "ssh/SSHShell.h"
#include "unit/crypto/CodeOf.h"
#include "unit/runtime/HandlerProbe.h"

namespace {

// Random content lets a comparison notice blocks that were lost, repeated or swapped, which zeros
// would hide.
Bytes RandomBytes(std::size_t size) {
    Bytes bytes(size);
    DefaultRandom().Random(bytes);
    return bytes;
}

// Sends everything through a command that returns it, while another thread reads.
Bytes Echo(TQsSSHClient& client, std::span<const std::byte> data) {
    TQsSSHShell shell(client);
    // Without a terminal type the command gets no terminal, which would turn "\n" into "\r\n" and
    // spoil binary data.
    shell.TerminalInfo.TerminalType.clear();
    shell.StartCommand("cat");
    Bytes echo(data.size());
    // Writing needs its own thread: cat returns data while it still reads, so with nobody reading
    // here both directions could fill up and stall. The writer is declared after the shell and so
    // goes before the shell it uses.
    const WorkerThread writer([&](std::stop_token) { shell.Write(data); });
    std::size_t count = 0;
    while (count < echo.size()) {
        const std::size_t read = shell.ReadNoWait(std::span(echo).subspan(count));
        // Zero means that the stream has ended. What is missing then makes the result shorter than
        // the input, so the caller's comparison fails instead of this loop running on.
        if (read == 0) break;
        count += read;
    }
    echo.resize(count);
    return echo;
}

std::string RunCommand(TQsSSHClient& client, std::string_view command) {
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    return shell.ExecuteCommand(command);
}

// tests/support/ssh_peer.py, and how to log in there.
class SshPeer : public SupportProgram {
public:
    explicit SshPeer(std::vector<std::string> settings) : SupportProgram("ssh_peer.py", std::move(settings)) {
        Options.HostName = "127.0.0.1";
        // The program's first line of output is its port. Reading it here also waits until the
        // program has started.
        Options.Port = std::stoi(ReadLine());
        Options.Parameters.User = "me";
        std::ranges::copy(AsBytes("secret"), std::back_inserter(Options.Parameters.Password));
        // Accepts whatever key the peer shows, so that logging in does not depend on a stored one.
        Options.Parameters.OnServerKeyValidate = [](const TQsKey&) { return true; };
    }

    TQsSSHClientOptions Options;
};

// Returns a socket that is already connected. A refused connection leaves here as an exception, on
// which the test for closed ports relies.
std::unique_ptr<TVkVioTcp> ConnectTo(int port) {
    auto socket = std::make_unique<TVkVioTcp>("127.0.0.1", port, TIPVersion::ivIPv4);
    socket->SetTimeout(10);
    socket->Connect();
    return socket;
}

}  // namespace

// Hardened servers often know no MAC of ours.
TEST(SSHClient, NeedsNoMacBesideACipherThatAuthenticates) {
    const SshServer server({"MACs umac-128-etm@openssh.com"});
    const auto data = RandomBytes(1000);
    auto options = server.Options();
    for (const char* cipher : {"aes256-gcm@openssh.com", "chacha20-poly1305@openssh.com"}) {
        options.Parameters.CiphersClient.SetAsString(cipher);
        options.Parameters.CiphersServer = options.Parameters.CiphersClient;
        TQsSSHClient client(options);
        EXPECT_EQ(Echo(client, data), data) << cipher;
    }
    // Counter mode encrypts without authenticating, so it needs a MAC that both sides know.
    // CiphersServer still holds the last cipher of the loop, so it is the direction from the
    // client that fails.
    options.Parameters.CiphersClient.SetAsString("aes256-ctr");
    TQsSSHClient client(options);
    EXPECT_THROW(client.Connect(), EQsError);
}

// Each algorithm beside the usual ones of the other kinds.
TEST(SSHClient, SpeaksEveryAlgorithmOfOpenSSH) {
    // With the plus sign sshd adds to its default lists instead of replacing them, so one server
    // serves the whole test.
    const SshServer server({"Ciphers +aes128-cbc,aes192-cbc,aes256-cbc,3des-cbc", "MACs +hmac-md5",
                            "KexAlgorithms +diffie-hellman-group1-sha1,diffie-hellman-group14-sha1,"
                            "diffie-hellman-group14-sha256,diffie-hellman-group16-sha512,diffie-hellman-group18-sha512,"
                            "diffie-hellman-group-exchange-sha1,diffie-hellman-group-exchange-sha256"});
    const auto data = RandomBytes(100000);
    const auto check = [&](const char* what, auto change) {
        SCOPED_TRACE(what);
        // Works on a fresh copy, so that one kind of algorithm differs from the defaults at a
        // time. The catch below lets the remaining algorithms run after one has failed.
        auto options = server.Options();
        change(options.Parameters);
        try {
            TQsSSHClient client(options);
            EXPECT_EQ(Echo(client, data), data);
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
    };
    for (const char* cipher : {"aes128-ctr", "aes192-ctr", "aes256-ctr", "aes128-gcm@openssh.com", "aes256-gcm@openssh.com",
                               "chacha20-poly1305@openssh.com", "aes128-cbc", "aes192-cbc", "aes256-cbc", "3des-cbc"}) {
        check(cipher, [&](TSshConnectionParameters& parameters) {
            // A list with a single name leaves nothing to fall back on, so a successful echo shows
            // that this very cipher was used.
            parameters.CiphersClient.SetAsString(cipher);
            parameters.CiphersServer = parameters.CiphersClient;
        });
    }
    for (const char* mac : {"hmac-sha2-256", "hmac-sha2-512", "hmac-sha1", "hmac-md5", "hmac-sha2-256-etm@openssh.com",
                            "hmac-sha2-512-etm@openssh.com", "hmac-sha1-etm@openssh.com"}) {
        check(mac, [&](TSshConnectionParameters& parameters) { parameters.HMACAlgorithms.SetAsString(mac); });
    }
    for (const char* method :
         {"curve25519-sha256", "ecdh-sha2-nistp256", "ecdh-sha2-nistp384", "ecdh-sha2-nistp521", "diffie-hellman-group1-sha1",
          "diffie-hellman-group14-sha1", "diffie-hellman-group14-sha256", "diffie-hellman-group16-sha512",
          "diffie-hellman-group18-sha512", "diffie-hellman-group-exchange-sha1", "diffie-hellman-group-exchange-sha256"}) {
        check(method, [&](TSshConnectionParameters& parameters) { parameters.KeyExchangeAlgorithms.SetAsString(method); });
    }
}

// Those that only old servers want.
TEST(SSHClient, SpeaksOldCiphers) {
    const SshServer target;
    // Current OpenSSH no longer has these ciphers, so a scripted peer takes its place.
    for (const std::string cipher : {"blowfish-cbc", "cast128-cbc"}) {
        SCOPED_TRACE(cipher);
        SshPeer peer({"ciphers=" + cipher});
        peer.Options.Parameters.CiphersClient.SetAsString(cipher);
        peer.Options.Parameters.CiphersServer.SetAsString(cipher);
        TQsSSHClient client(peer.Options);
        // The channel leads through the peer to the real sshd. Its greeting arrives readable only
        // if what was encrypted in both directions was understood.
        TQsSSHChannel channel(client, "127.0.0.1", target.Port);
        channel.Connect();
        std::array<std::byte, 7> greeting;
        EXPECT_EQ(channel.Read(greeting), greeting.size());
        EXPECT_EQ(AsText(greeting), "SSH-2.0");
    }
}

TEST(SSHClient, LogsInStepByStep) {
    struct Case {
        const char* Steps;
        TQsSSHAuthentication Method;
        const char* Password;
        const char* Code;  // the answer to questions; nullptr: nobody is asked
        bool Succeeds;
    };
    using enum TQsSSHAuthentication;
    // The stored password may also answer the server's question: in the third row "secret" is
    // enough though nobody is asked. In the second row "another" is refused, and the prompt's
    // "secret" still succeeds. A right code does not make up for a wrong password where the
    // password is a step of its own, as in the last row.
    const Case cases[] = {
        {"publickey,keyboard-interactive", atPublicKey, "", "secret", true},
        {"publickey,keyboard-interactive", atPublicKey, "another", "secret", true},
        {"publickey,keyboard-interactive", atPublicKey, "secret", nullptr, true},
        {"publickey,keyboard-interactive", atPublicKey, "", "wrong", false},
        {"publickey,keyboard-interactive", atPublicKey, "", nullptr, false},
        {"publickey,password", atPublicKey, "secret", nullptr, true},
        {"publickey,password,keyboard-interactive", atPublicKey, "secret", "secret", true},
        {"password,keyboard-interactive", atPassword, "secret", "secret", true},
        {"password,keyboard-interactive", atPassword, "wrong", "secret", false},
    };
    const SshPeer peer({});
    for (const auto& [steps, method, password, code, succeeds] : cases) {
        SCOPED_TRACE(std::string(steps) + " " + password + " " + (code ? code : "-"));
        auto options = peer.Options;
        auto& parameters = options.Parameters;
        // The user name carries the steps that the peer shall demand, so one peer serves the whole
        // table.
        parameters.User = steps;
        parameters.Authentication = method;
        parameters.PrivateKey = TQsKey::GenerateEC(TQsECName::secp256r1);
        const auto bytes = AsBytes(password);
        parameters.Password.assign(bytes.begin(), bytes.end());
        if (code) {
            parameters.OnAuthenticationPrompt = [code](const auto&, const auto&, const auto& prompts) {
                // The protocol wants exactly one answer for each prompt, hence the size taken from
                // the prompts.
                return std::vector<SecretText>(prompts.size(), SecretText(code));
            };
        }
        TQsSSHClient client(options);
        if (succeeds) {
            EXPECT_NO_THROW(client.Connect());
        } else {
            // Compares the code and not just the fact of an exception, so that a broken connection
            // does not pass for a refused login.
            EXPECT_EQ(CodeOf([&] { client.Connect(); }), TQsErrorCode::seAuthenticationFailed);
        }
    }
}

TEST(SSHClient, RunsCommands) {
    // sshd drops variables that AcceptEnv does not name, so FRUIT would not reach the command
    // otherwise.
    const SshServer server({"AcceptEnv FRUIT"});
    TQsSSHClient client(server.Options());
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    EXPECT_EQ(shell.ExecuteCommand("echo hello; exit 3"), "hello\n");
    EXPECT_EQ(shell.GetExitStatus(), 3u);
    // More errors than the window holds.
    EXPECT_EQ(shell.ExecuteCommand("head -c 3000000 /dev/zero >&2; echo done"), "done\n");
    EXPECT_EQ(shell.GetExitStatus(), 0u);
    // Its output ends long before the command.
    shell.SetTimeout(2);
    // The silence of 3 seconds is longer than the timeout set above. Waiting for the exit status
    // after the output has ended must not fail because of it.
    EXPECT_EQ(shell.ExecuteCommand("echo begun; exec >/dev/null 2>&1; sleep 3; exit 7"), "begun\n");
    EXPECT_EQ(shell.GetExitStatus(), 7u);
    shell.SetTimeout(Patience.count());
    shell.StartCommand("exec >/dev/null 2>&1; sleep 0.2; exit 8");
    // A command without output gives 0 bytes, which is the end, and its status must still arrive
    // afterwards.
    EXPECT_EQ(shell.Skip(1), 0u);
    EXPECT_EQ(shell.GetExitStatus(), 8u);
    EXPECT_EQ(shell.ExecuteCommand("echo half; kill -KILL $$"), "half\n");
    // A command killed by a signal has no exit status of its own, and 255 stands for that.
    EXPECT_EQ(shell.GetExitStatus(), 255u);
    // Spaces around name and value are cut off: with the one after "apple" kept, the command would
    // print "an apple ." instead. The entry without a name must not disturb the others.
    shell.Environment = {{" FRUIT", "an apple "}, {"", "nothing"}};
    EXPECT_EQ(shell.ExecuteCommand("echo $FRUIT."), "an apple.\n");

    std::array<std::byte, 3> some;
    std::ostringstream rest;
    shell.StartCommand("echo 0123456789");
    // The ten digits and the line end make 11 bytes. Waiting for all of them makes the counts
    // below exact: 4 skipped, 3 read and 4 for the stream.
    EXPECT_TRUE(shell.WaitForData(11, 10000));
    EXPECT_EQ(shell.Skip(4), 4u);
    EXPECT_EQ(shell.ReadAvailable(some), 3u);
    EXPECT_EQ(shell.ReadToStream(rest), 4u);
    EXPECT_EQ(std::string(AsText(some)) + rest.str(), "456789\n");
    EXPECT_EQ(shell.Skip(1), 0u);  // the end

    // How it has ended is known before its last output, which nobody waits for.
    auto cut = StartWaiting([&] { return shell.ExecuteCommand("echo begun; sleep 30 & exit 9"); });
    while (shell.GetExitStatus() != 9) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // The background sleep has inherited the output and keeps it open after the shell has exited
    // with 9. Disconnecting ends the wait, and the caller must get an exception and not a cut
    // output that looks whole.
    client.Disconnect();
    EXPECT_THROW(cut.get(), EQsError);

    const SshPeer other({});
    TQsSSHClient otherClient(other.Options);
    TQsSSHShell refused(otherClient);
    // A refused command is an error of its channel alone, so the same connection serves the next
    // command.
    EXPECT_THROW(refused.ExecuteCommand("anything"), SocketException);
    EXPECT_TRUE(otherClient.GetConnected());
    // This channel ends without an exit status. The output received so far is returned, and 255
    // tells that no status came, as after the kill above.
    EXPECT_EQ(refused.ExecuteCommand("cut"), "half of the out");
    EXPECT_EQ(refused.GetExitStatus(), 255u);
}

TEST(SSHClient, CarriesDataWhileBothSidesRenewTheirKeys) {
    const SshServer server({"RekeyLimit 1M"});
    auto options = server.Options();
    // The limits differ, so that the two sides start renewals at moments of their own. 0.7M is
    // about 734,000 bytes, which the 30,000,000 bytes below pass some 40 times in each direction.
    options.Parameters.RekeyLimit = ParseRekeyLimit("0.7M");
    options.Parameters.MsgIgnoreRate = 10;
    TQsSSHClient client(options);
    const auto data = RandomBytes(30'000'000);
    std::vector<std::jthread> others;
    for (int i = 0; i < 3; ++i)
        others.emplace_back([&] { EXPECT_EQ(Echo(client, std::span(data).first(3'000'000)).size(), 3'000'000u); });
    // Reads the connection's description while renewals may be replacing it, and must not see it
    // empty or half written. This thread is declared after the client, so it is stopped and joined
    // before the client goes.
    const std::jthread reader([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            EXPECT_EQ(client.Connection()->Info().HostKeyAlgorithm, "rsa-sha2-256");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    // EXPECT_TRUE instead of EXPECT_EQ, which would print both blocks of 30 MB on a mismatch.
    EXPECT_TRUE(Echo(client, data) == data);
}

// The server may send no more than a few windows to a reader that does not read; but one that writes meanwhile must not block it.
TEST(SSHClient, HoldsBackWhatNobodyReads) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    shell.StartCommand("head -c 30000000 /dev/zero; cat");
    std::size_t before = 0;
    // Waits until something has arrived and the amount has then stayed the same for 200 ms, which
    // shows that the server has been made to stop.
    do {
        before = shell.InDataLength();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
    } while (before == 0 || shell.InDataLength() > before);
    EXPECT_LT(before, 7'000'000u);

    // The remote head is still stuck with its remaining zeros, so cat reads nothing yet. Write can
    // therefore finish only if the client takes in the held-back output while it writes.
    const Bytes input(10'000'000);
    EXPECT_EQ(shell.Write(input), input.size());  // "cat" reads it after it has got rid of the zeros
    shell.WriteString("end");
    std::string output;
    // Neither the zeros nor the input contain these letters, so they mark the true end even if
    // they arrive in pieces.
    while (!output.ends_with("end")) {
        ASSERT_TRUE(shell.WaitForData(1, 20000));
        output += shell.ReadString();
    }
    // 30,000,000 zeros from head, 10,000,000 returned by cat and the 3 letters.
    EXPECT_EQ(output.size(), 40'000'003u);
}

TEST(SSHClient, ForwardsPorts) {
    // Lets the server listen on IPv6 as well, and on the address that the client asks for.
    const SshServer server({"AddressFamily any", "GatewayPorts clientspecified"});
    TQsSSHClient client(server.Options());
    const auto talk = [](int port, std::string_view greeting) {
        std::string line(greeting.size(), '\0');
        EXPECT_EQ(ConnectTo(port)->Read(std::as_writable_bytes(std::span(line))), line.size());
        EXPECT_EQ(line, greeting);
    };
    // The server's own greeting tells that its port was reached.
    TQsSSHForwarding settings;
    settings.DestHost = "127.0.0.1";
    settings.DestPort = server.Port;
    std::vector<std::string> peers, opened, closed;
    std::mutex lock;
    // Makes a handler that appends to the given list. The lock is needed because handlers may run
    // on other threads than this one.
    const auto note = [&](std::vector<std::string>& list) {
        return [&](const std::string& peer) {
            const std::lock_guard guard(lock);
            list.push_back(peer);
        };
    };
    settings.OnSocketConnect = note(opened);
    settings.OnSocketDisconnect = note(closed);
    settings.IPVersion = TIPVersion::ivIPBoth;
    for (const bool isForAll : {false, true}) {
        settings.GatewayPorts = isForAll;
        const TQsSSHPortForwarding local(client, settings);
        for (const std::string host : {"127.0.0.1", "::1"}) {
            TVkVioTcp socket(host, local.GetPort(), TIPVersion::ivIPBoth);
            socket.SetTimeout(10);
            socket.Connect();
            std::array<std::byte, 7> line;
            EXPECT_EQ(socket.Read(line), line.size());
            const auto port = std::to_string(socket.GetLocalPort());
            // The handlers report IPv6 addresses in full length and in brackets, so the expected
            // text is spelled out that way.
            peers.push_back(host == "::1" ? "[0000:0000:0000:0000:0000:0000:0000:0001]:" + port : host + ":" + port);
        }
    }
    // Connections are opened one after another, so their order is known. Their ends may be noticed
    // in another order, hence the sorting below. The forwarding of each pass is gone by now, so
    // both lists are complete.
    EXPECT_EQ(opened, peers);
    std::ranges::sort(closed);
    std::ranges::sort(peers);
    EXPECT_EQ(closed, peers);
    settings.IPVersion = TIPVersion::ivIPv4;

    settings.Kind = TQsSSHForwarding::Direction::Remote;
    {
        const TQsSSHPortForwarding remote(client, settings);
        // The server has chosen the port. Without a valid one the conversations below would mean
        // nothing.
        ASSERT_GT(remote.GetPort(), 0);
        talk(remote.GetPort(), "SSH-2.0-OpenSSH");
        // The same port by another protocol leads elsewhere, and is no way around the first one.
        auto others = settings;
        others.SourcePort = remote.GetPort();
        // Nobody listens on port 1. If connections for the first forwarding were taken to this
        // destination, the greeting would not come.
        others.DestPort = 1;
        others.IPVersion = TIPVersion::ivIPv6;
        try {
            const TQsSSHPortForwarding second(client, others);
            talk(remote.GetPort(), "SSH-2.0-OpenSSH");
        } catch (const Exception&) {  // a machine without IPv6
        }
        // Asked once more after the second forwarding has gone, because giving up its port must
        // not take the first one along.
        talk(remote.GetPort(), "SSH-2.0-OpenSSH");
    }

    settings.Kind = TQsSSHForwarding::Direction::Dynamic;
    // Acts as a SOCKS proxy: the destination comes from the client's request, here the server's
    // port, and not from DestHost and DestPort.
    const TQsSSHPortForwarding dynamic(client, settings);
    for (const auto version : {TVkSocksVersion::svSocks4, TVkSocksVersion::svSocks5}) {
        TProxyOptions proxy;
        proxy.Hostname = "127.0.0.1";
        proxy.Port = dynamic.GetPort();
        proxy.SocksVersion = version;
        TVkVioTcp socket("127.0.0.1", server.Port, TIPVersion::ivIPv4, proxy);
        socket.SetTimeout(10);
        socket.Connect();
        std::array<std::byte, 7> line;
        EXPECT_EQ(socket.Read(line), line.size());
        EXPECT_EQ(AsText(line), "SSH-2.0");
    }

    settings.DestPort = 1;  // nobody listens there
    settings.Kind = TQsSSHForwarding::Direction::Local;
    std::promise<std::string> failure;
    settings.OnError = [&](const std::exception& error) { failure.set_value(error.what()); };
    const TQsSSHPortForwarding wrong(client, settings);
    std::array<std::byte, 1> nothing;
    // The local port accepts before the server has tried the destination. A failure therefore
    // cannot show as a refused connection, but as one that ends without data, with the reason
    // going to OnError.
    EXPECT_EQ(ConnectTo(wrong.GetPort())->ReadNoWait(nothing), 0u);
    EXPECT_EQ(failure.get_future().get(), "Connection refused");
}

TEST(SSHClient, ServersListenOnBothVersionsOfIP) {
    for (const std::string who : {"no", "clientspecified"}) {  // decides about the address
        const SshServer server({"AddressFamily any", "GatewayPorts " + who});
        TQsSSHClient client(server.Options());
        const auto reachesBoth = [&] {
            // Made anew in each call, so that a repeated attempt gets another port from the
            // server.
            const TQsSSHPortForwarding remote(client, {.Kind = TQsSSHForwarding::Direction::Remote,
                                                       .DestHost = "127.0.0.1",
                                                       .DestPort = server.Port,
                                                       .IPVersion = TIPVersion::ivIPBoth});
            return std::ranges::all_of(std::array{"127.0.0.1", "::1"}, [&](const char* host) {
                TVkVioTcp socket(host, remote.GetPort(), TIPVersion::ivIPBoth);
                socket.SetTimeout(10);
                std::array<std::byte, 7> line;
                try {
                    socket.Connect();
                    return socket.Read(line) == line.size();
                } catch (const SocketException&) {
                    return false;
                }
            });
        };
        // The port that is free for one version may be another program's for the other one.
        EXPECT_TRUE(reachesBoth() || reachesBoth() || reachesBoth()) << who;
    }
}

// Either side may have said everything long before the other one.
TEST(SSHClient, ForwardsWhatComesAfterTheEndOfTheOtherDirection) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    const auto data = RandomBytes(300000);
    for (const auto kind : {TQsSSHForwarding::Direction::Local, TQsSSHForwarding::Direction::Remote}) {
        for (const bool targetEndsFirst : {true, false}) {
            // The message names the kind and which side ends first, as the same checks run four
            // times.
            SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << targetEndsFirst);
            // One byte more never comes: it waits for the end.
            Peer target(targetEndsFirst ? std::vector<std::string>{"send:616263", "end", "recv:300001"}
                                        : std::vector<std::string>{"recv:300001", "send:616263"});
            TQsSSHForwarding settings;
            settings.Kind = kind;
            settings.DestHost = "127.0.0.1";
            settings.DestPort = target.Port;
            const TQsSSHPortForwarding forwarding(client, settings);
            const auto socket = ConnectTo(forwarding.GetPort());
            const auto expectAnswer = [&] {
                std::string answer(4, '\0');
                // Asks for a fourth byte, so that Read goes on to the end of the stream. The
                // answer equals "abc" only if the end is passed on, too.
                answer.resize(socket->Read(std::as_writable_bytes(std::span(answer))));
                EXPECT_EQ(answer, "abc");
            };
            // With the target ending first, the answer and its end are read before anything is
            // sent. The 300,000 bytes then travel while the opposite direction is already closed.
            if (targetEndsFirst) expectAnswer();
            EXPECT_EQ(socket->Write(data), data.size());
            // Ends the sending direction alone, so the answer can still be read from the same
            // socket.
            socket->Shutdown(SHUT_WR);
            // Compared inside EXPECT_TRUE, since a mismatch would otherwise print 600,000
            // hexadecimal digits twice.
            EXPECT_TRUE(target.ReadLine() == BytesToHex(data));
            if (!targetEndsFirst) expectAnswer();
        }
    }
}

// Some targets never end a connection that their client has left.
TEST(SSHClient, MakesRoomForNewForwardedConnections) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    std::vector<std::unique_ptr<TVkVioTcp>> kept;
    TQsTCPServerThread target({.OnAccept =
                                   [&](auto&, auto accepted) {
                                       accepted->Write(AsBytes("hello"));
                                       // Holding on to the accepted connections keeps the target
                                       // from ending them, so it is left to the forwarding to free
                                       // their places.
                                       kept.push_back(std::move(accepted));
                                   }},
                              "127.0.0.1", 0, TIPVersion::ivIPv4);
    target.StartAccepting();
    TQsSSHForwarding settings;
    settings.DestHost = "127.0.0.1";
    settings.DestPort = target.Listener().GetLocalPort();
    std::atomic<int> ends = 0;
    settings.OnDisconnect = [&] { ++ends; };
    // The greeting comes from the target, so reading it proves that the connection was passed on
    // and not merely accepted by the listening port.
    const auto isServed = [](TVkVioTcp& socket) {
        std::array<std::byte, 5> greeting;
        return socket.Read(greeting) == greeting.size();
    };
    for (const auto kind : {TQsSSHForwarding::Direction::Local, TQsSSHForwarding::Direction::Remote}) {
        SCOPED_TRACE(static_cast<int>(kind));
        settings.Kind = kind;
        ends = 0;
        const TQsSSHPortForwarding first(client, settings), second(client, settings);
        // A local port serves 32 connections at once, as the checks below show. 40 in a row
        // succeed only if the places of clients that have left become free, although the target
        // keeps its side open.
        for (int i = 0; i < 40; ++i) ASSERT_TRUE(isServed(*ConnectTo(first.GetPort()))) << i;
        {
            std::vector<std::unique_ptr<TVkVioTcp>> pool;  // whose connections are left all at once, and made anew below
            for (int i = 0; i < 32; ++i) ASSERT_TRUE(isServed(*pool.emplace_back(ConnectTo(first.GetPort())))) << i;
        }
        // Those that stay are counted, for each port by itself; also when they have said everything and wait. Ports of the server
        // are its own matter.
        std::vector<std::unique_ptr<TVkVioTcp>> clients;
        for (const auto* forwarding : {&first, &second}) {
            for (int i = 0; i < 32; ++i) {
                ASSERT_TRUE(isServed(*clients.emplace_back(ConnectTo(forwarding->GetPort())))) << i;
                // Every other client says that it has nothing more to send but still waits for
                // answers. If these were taken for clients that have left, their places would be
                // given away.
                if (i % 2 == 0) clients.back()->Shutdown(SHUT_WR);
            }
            // Gives the forwarding time to notice the ends just sent, which would otherwise make
            // the next check pass too easily.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            // This is the 33rd connection. A local port turns it away, while a port on the server
            // takes it. The second forwarding starts its own count, or its first connection would
            // fail already.
            EXPECT_EQ(isServed(*ConnectTo(forwarding->GetPort())), kind == TQsSSHForwarding::Direction::Remote);
        }
        EXPECT_TRUE(first.GetConnected());
        // Full or not, a forwarding stays open and tells of no end until the client disconnects.
        EXPECT_EQ(ends, 0);
        client.Disconnect();
        // The ends may be told by other threads, so this waits up to 10 seconds, 200 times 50 ms,
        // for both of them.
        for (int i = 0; i < 200 && (ends < 2 || first.GetConnected()); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(ends, 2);
        EXPECT_FALSE(first.GetConnected());
    }
}

// Whoever does not take the answers has to wait before he may say more, as without the forwarding.
TEST(SSHClient, KeepsNothingForForwardedClientsThatDoNotRead) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    constexpr std::size_t size = 200'000'000;
    const Peer echo({"answer:" + std::to_string(size)});
    const TQsSSHPortForwarding forwarding(client, {.DestHost = "127.0.0.1", .DestPort = echo.Port});
    const auto visitor = ConnectTo(forwarding.GetPort());
    const Socket& socket = *visitor->GetSocket();
    const Bytes data(1'000'000);
    // The loop below stops once the socket has taken nothing for 2 seconds, or after everything
    // was sent, which would mean that the client had stored it.
    std::size_t sent = 0;
    while (sent < size && socket.Wait(POLLOUT, Deadline(2000))) sent += socket.TryWrite(data).Count;
    EXPECT_LT(sent, size / 2);  // the system's own buffers hold a few megabytes at each end
    Bytes answer(sent);
    // The visitor now reads at last, and what was held back must arrive completely: as many bytes
    // as it has sent.
    EXPECT_EQ(visitor->Read(answer), sent);
}

TEST(SSHClient, TellsWhatEndsAForwardedConnection) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    // On Linux, connecting a TCP socket to AF_UNSPEC drops its connection with a reset instead of
    // an orderly end, so the other side sees ECONNRESET.
    const auto reset = [](TVkVioTcp& socket) {
        const sockaddr nowhere{.sa_family = AF_UNSPEC, .sa_data = {}};
        EXPECT_EQ(connect(socket.GetSocket()->Handle(), &nowhere, sizeof nowhere), 0);
    };
    TQsTCPServerThread resetting({.OnAccept = [&](auto&, auto accepted) { reset(*accepted); }}, "127.0.0.1", 0,
                                 TIPVersion::ivIPv4);
    resetting.StartAccepting();
    // Waits for one byte that nobody sends, so the connection can end by the visitor's reset
    // alone.
    const Peer target({"recv:1"});
    struct Case {
        TQsSSHForwarding::Direction Kind;
        int Port;
        int Expected;
    };
    // The three ways to fail: the visitor resets, the destination refuses, and the destination
    // resets after it has accepted.
    for (const auto& [kind, port, expected] :
         {Case{TQsSSHForwarding::Direction::Local, target.Port, ECONNRESET},
          Case{TQsSSHForwarding::Direction::Remote, 1, ECONNREFUSED},
          Case{TQsSSHForwarding::Direction::Remote, resetting.Listener().GetLocalPort(), ECONNRESET}}) {
        SCOPED_TRACE(expected);
        TQsSSHForwarding settings;
        settings.Kind = kind;
        settings.DestHost = "127.0.0.1";
        settings.DestPort = port;
        std::promise<int> failure;
        settings.OnError = [&](const std::exception& error) {
            const auto* lost = dynamic_cast<const SocketException*>(&error);
            // An error without a system code becomes 0, which no row expects, so it shows up as a
            // mismatch.
            failure.set_value(lost ? lost->ErrorCode : 0);
            // Thrown after the result is stored. An exception from a handler must not end the
            // forwarding, which is checked at the end of the pass.
            throw Exception("a handler's own trouble");
        };
        const TQsSSHPortForwarding forwarding(client, settings);
        const auto socket = ConnectTo(forwarding.GetPort());
        if (kind == TQsSSHForwarding::Direction::Local) reset(*socket);
        auto told = failure.get_future();
        ASSERT_EQ(told.wait_for(Patience), std::future_status::ready);
        EXPECT_EQ(told.get(), expected);
        EXPECT_TRUE(forwarding.GetConnected());
    }
}

// Those that are called by the threads that receive, too.
TEST(SSHClient, LetsHandlersUseIt) {
    const SshServer server;
    for (const bool disconnects : {true, false}) {
        for (const std::string event : {"error", "disconnected", "channel", "data", "direct data", "forwarding"}) {
            SCOPED_TRACE(event + (disconnects ? " disconnects" : " connects and runs a command"));
            std::promise<void> done;
            std::atomic<bool> isTold = false;
            TQsSSHClient* user = nullptr;
            const auto handle = [&] {
                // What the handler does may raise further events, which would call it again. The
                // exchange lets one call through, as a promise can be fulfilled once.
                if (isTold.exchange(true)) return;
                disconnects ? user->Disconnect() : void(RunCommand(*user, "true"));
                // Set after the client's work has returned. If the handler blocked the thread that
                // it depends on, the wait below would run out.
                done.set_value();
                throw Exception("a handler's own trouble");
            };
            auto options = server.Options();
            if (event == "error") options.Parameters.OnError = [&](const auto&) { handle(); };
            if (event == "disconnected") options.Parameters.OnDisconnected = handle;
            TQsSSHClient client(options);
            // The handlers go into the options before the client exists, so they reach it through
            // this pointer.
            user = &client;
            TQsSSHForwarding settings;
            settings.DestHost = "127.0.0.1";
            if (event == "forwarding") settings.OnDisconnect = handle;
            const TQsSSHPortForwarding forwarding(client, settings);
            TQsSSHShell shell(client);
            if (event == "channel") shell.OnDisconnect = handle;
            if (event.ends_with("data")) shell.OnAsyncReceive = handle;
            if (event == "direct data") shell.EventsCallMode = TQsEventCallMode::ecDirectly;
            // The parent of the command is the server process of this connection. Killing it sets
            // off the different events by one cause. The command prints nothing, so the data
            // handlers are called because of the end.
            shell.StartCommand("sleep 0.1; kill -KILL $PPID");
            ASSERT_EQ(done.get_future().wait_for(Patience), std::future_status::ready);
            // After either action the client must be able to run a command, if need be over a new
            // connection.
            EXPECT_EQ(RunCommand(client, "echo still"), "still\n");
        }
    }
}

TEST(SSHClient, TellsWhatItDoes) {
    const SshServer server;
    auto options = server.Options();
    // Logging in still succeeds, so blanks around the user name are cut off.
    options.Parameters.User = " " + options.Parameters.User + "\t";
    std::vector<std::string> events;
    const auto tell = [&](const char* event) { return [&events, event] { events.emplace_back(event); }; };
    options.AfterConnect = tell("connected");
    options.Parameters.OnDisconnected = tell("disconnected");
    TQsSSHClient* user = nullptr;
    // Options may still be replaced at this point, because the connection does not exist yet.
    options.BeforeConnect = [&] {
        events.emplace_back("connecting");
        user->SetOptions(user->Options());  // the last chance
    };
    // Called while the connection still works, so a handler can run a last command over it.
    options.BeforeDisconnect = [&] {
        events.emplace_back("disconnecting");
        TQsSSHShell shell(*user);
        shell.TerminalInfo.TerminalType.clear();
        EXPECT_EQ(shell.ExecuteCommand("echo bye"), "bye\n");
    };
    TQsSSHClient client(options);
    user = &client;
    {
        // The channel connects the client itself. That is why "opening" comes before "connecting"
        // in the expected list.
        TQsSSHChannel channel(client, "127.0.0.1", server.Port);
        channel.OnConnect = tell("opening");
        channel.OnDisconnect = tell("closed");
        channel.Connect();
        // Reading into an empty buffer returns 0 at once. This 0 does not mean the end, as the
        // stream below still delivers the greeting.
        EXPECT_EQ(channel.Read({}), 0u);
        EXPECT_EQ(channel.ReadNoWait({}), 0u);
        std::string line;
        std::iostream& stream = channel.GetStream();
        std::getline(stream, line);
        EXPECT_EQ(line.substr(0, 8), "SSH-2.0-");
        // No SSH client begins like this, so sshd closes the connection. The loop then reads
        // whatever is left, and the stream must stop with eof.
        stream << "nonsense\r\n" << std::flush;
        while (std::getline(stream, line)) {
        }
        EXPECT_TRUE(stream.eof());
    }
    {
        TQsSSHShell shell(client);
        shell.TerminalInfo.TerminalType.clear();
        // Connecting without a command starts a login shell that reads its commands from the
        // input.
        shell.Connect();
        shell.WriteString("echo so far; cat; echo end");
        // The end of input also completes the line, which has no line break. The shell has read it
        // whole before cat starts, so cat finds nothing and "echo end" still runs.
        shell.SendEOF();
        std::string output(100, '\0');
        output.resize(shell.Read(std::as_writable_bytes(std::span(output))));
        EXPECT_EQ(output, "so far\nend\n");
    }
    client.Disconnect();
    EXPECT_EQ(events,
              (std::vector<std::string>{"opening", "connecting", "connected", "closed", "disconnecting", "disconnected"}));
}

TEST(SSHClient, ClosesForwardedPortsWithTheConnection) {
    SshPeer server({"late=5"});
    // Shorter than the delay of 5 given to the peer, so the request for the port runs out of time
    // before it is answered.
    server.Options.Timeout = 3;
    TQsSSHClient client(server.Options);
    TQsSSHForwarding settings;
    settings.DestHost = "127.0.0.1";
    settings.DestPort = server.Options.Port;
    // Tries again for up to 30 seconds, 600 times 50 ms, because the port may be closed a little
    // later than the call that asks for it.
    const auto refuses = [](int port) {
        for (int tries = 0; tries < 600; ++tries) {
            try {
                ConnectTo(port);
            } catch (const SocketException&) {
                return true;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return false;
    };
    // The server begins to listen when we have given up.
    settings.Kind = TQsSSHForwarding::Direction::Remote;
    // A port chosen beforehand, since the forwarding that fails could not tell which one the
    // server opened after all.
    settings.SourcePort = FreePort();
    EXPECT_EQ(CodeOf([&] { TQsSSHPortForwarding(client, settings); }), TQsErrorCode::seCannotListenPF);
    EXPECT_TRUE(client.Connection()->RequestRemoteForwarding("0.0.0.0", 0, "127.0.0.1", 1, 20000));  // answers come in order
    // The late success must have been answered by giving the port back, or it would stay open with
    // nobody behind it.
    EXPECT_TRUE(refuses(settings.SourcePort));

    settings.Kind = TQsSSHForwarding::Direction::Local;
    settings.SourcePort = 0;
    // Closing on request is no error, so a call of this handler fails the test.
    settings.OnError = [](const std::exception& error) { ADD_FAILURE() << error.what(); };
    const TQsSSHPortForwarding local(client, settings);
    client.Disconnect();
    EXPECT_TRUE(refuses(local.GetPort()));
}

// Nothing of ours may wait for it, whoever is in the middle of sending.
TEST(SSHClient, IsNotHeldByServersThatStopReading) {
    const SshServer server;
    // The program sits between client and server and gets 600,000 as its limit. The data of
    // 1,500,000 bytes below are more than that, so the writers get stuck.
    SupportProgram gateway("ssh_liar.py", {"stall", "600000", std::to_string(server.Port)});
    auto options = server.Options();
    options.Port = std::stoi(gateway.ReadLine());
    // A small buffer in the system makes the stall reach the client's own threads soon.
    options.SocketSendBufferSize = 8192;
    options.Timeout = 600;  // whoever waits for the server is late
    const Bytes data(1'500'000);
    const auto start = [&](TQsSSHShell& shell) {
        shell.TerminalInfo.TerminalType.clear();
        shell.SetTimeout(0);
        shell.StartCommand("cat >/dev/null");
        return std::async(std::launch::async, [&] { return shell.Write(data); });
    };
    const auto begun = std::chrono::steady_clock::now();
    {
        TQsSSHClient client(options);
        TQsSSHShell shell(client), other(client);
        const Peer sink({"recv:10000000"});
        TQsSSHForwarding settings;
        settings.DestHost = "127.0.0.1";
        settings.DestPort = sink.Port;
        // Held in an optional so that it can be destroyed before the shell and the client, while
        // writers are stuck.
        std::optional<TQsSSHPortForwarding> forwarding(std::in_place, client, settings);
        const auto socket = ConnectTo(forwarding->GetPort());
        auto written = start(shell), otherWritten = start(other);
        socket->SetSendTimeout(1);
        // The forwarding cannot pass anything on, so it stops reading. The visitor's write then
        // gives up after its send timeout and returns the smaller count.
        EXPECT_LT(socket->Write(Bytes(20'000'000)), 20'000'000u);
        // From the smallest to the largest: the forwarding, one shell, then the whole client. Each
        // has to let go although others are in the middle of sending, and a write that is cut off
        // returns how much it has sent.
        forwarding.reset();
        shell.Disconnect();
        EXPECT_LT(written.get(), data.size());
        client.Disconnect();
        EXPECT_LT(otherWritten.get(), data.size());
    }
    options.Parameters.ServerAliveInterval = 1;
    options.Parameters.ServerAliveCountMax = 1;
    TQsSSHClient client(options);
    TQsSSHShell shell(client);
    // Nobody disconnects this time. The unanswered question after one second has to make the
    // client end the connection itself, which releases the write.
    EXPECT_LT(start(shell).get(), data.size());
    EXPECT_FALSE(client.GetConnected());
    // An upper limit for the whole test also catches waits that do end, but far too late.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 4 * Patience);
}

TEST(SSHClient, EndsConnectionsThatAreFloodedWithQuestions) {
    SshPeer server({});
    server.Options.SocketSendBufferSize = 8192;
    TQsSSHClient client(server.Options);
    TQsSSHShell shell(client);
    // Questions ask for answers, which have little room in the small send buffer. The client has
    // to end the connection instead of collecting answers without limit.
    EXPECT_THROW(shell.ExecuteCommand("flood"), Exception);
    EXPECT_FALSE(client.GetConnected());
}

// Requests without which a session goes on. OpenSSH refuses both of these.
TEST(SSHClient, GoesOnAfterRefusedRequests) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    // Works on the connection below the shell classes, because the single requests can be sent
    // from there.
    const auto connection = client.Connection();
    const auto session = connection->OpenSession();
    session->WaitForOpen(Deadline(10000));
    session->SendExecRequest("cat");
    session->SendBreak(100);
    session->SendKeepAlive();
    const auto data = RandomBytes(10000);
    EXPECT_EQ(session->SendData(data), data.size());
    // cat runs until its input ends, so without this the wait for its exit would not finish.
    session->SendEOF();
    EXPECT_TRUE(session->WaitForExit());
    Bytes echo(data.size());
    // Read after the command has exited: the output is kept with the session until somebody takes
    // it.
    EXPECT_EQ(session->ReadData(echo), data.size());
    EXPECT_EQ(echo, data);

    session->CloseChannel();
    TQsSSHShell shell(client);
    for (int i = 0; i < 2; ++i) {
        // This shell keeps its terminal type and so gets a terminal, which turns the line end into
        // "\r\n".
        EXPECT_EQ(shell.ExecuteCommand("echo on"), "on\r\n");
        session->SendBreak(100);  // the server would end everything because of a channel that it does not know any more
    }
    EXPECT_FALSE(connection->IsClosed());
}

TEST(SSHClient, LeavesTheSessionToTheParentProcess) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    const auto connection = client.Connection();
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    shell.StartCommand("cat");
    // A thread of the parent is waiting for data at the moment of the fork, and must still get
    // them afterwards.
    auto answer = StartWaiting([&] { return shell.WaitForData(1, 60000) ? shell.ReadString() : ""; });
    const pid_t child = fork();
    if (child == 0) {
        // A child that hangs is killed by the alarm after 60 seconds. Its status is then not 0,
        // and the parent does not wait for ever.
        alarm(60);
        const bool isItsOwn = client.GetConnected() || shell.GetConnected();
        // Must not say anything over the socket, which the child shares with its parent. The
        // command below then needs a connection of the child's own.
        client.Disconnect();
        // The exit status carries the result, since failures noted in the child's copy of the test
        // would not reach the parent. _exit leaves without running destructors and exit handlers
        // that belong to the parent.
        _exit(!isItsOwn && shell.ExecuteCommand("echo child") == "child\n" ? 0 : 1);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    shell.WriteString("parent");
    EXPECT_EQ(answer.get(), "parent");
    EXPECT_FALSE(connection->IsClosed());
}

// As in some containers. Then those who wait receive, one at a time.
TEST(SSHClient, ServesManyThreadsWhereNoMoreCanBeMade) {
    const SshServer server;
    const auto options = server.Options();
    // The limit and the change of user hold for a whole process and could not be taken back, so a
    // child bears them.
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        TQsSSHClient client(options);
        // The three threads have to exist before the limit does, yet must not use the client until
        // it is in force. The latch holds them back until then.
        std::latch isLimited(1);
        std::atomic<int> complete = 0;
        std::vector<std::jthread> threads;
        for (int i = 0; i < 3; ++i) {
            threads.emplace_back([&] {
                isLimited.wait();
                complete += RunCommand(client, "head -c 3000000 /dev/zero").size() == 3'000'000;
            });
        }
        const rlimit one{1, 1};
        if (getuid() == 0 && setuid(54321) != 0) _exit(2);  // root may have any number
        // Tries to start a thread, to be sure that the limit works. The codes 2 and 3 tell a
        // failed preparation from a failure of the client, which gives 1.
        if (setrlimit(RLIMIT_NPROC, &one) != 0 || StartIfPossible([](const std::stop_token&) {})) _exit(3);
        isLimited.count_down();
        // Destroying the threads joins them, so the count is final when it is compared.
        threads.clear();
        _exit(complete == 3 ? 0 : 1);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

// Whatever the threads of the parent were doing, and had locked, at that moment.
TEST(SSHClient, AForkedChildLetsGoOfAPortInUse) {
    const SshServer server;
    TQsTCPServerThread target({.OnAccept = [](auto&&...) {}}, "127.0.0.1", 0, TIPVersion::ivIPv4);  // costs nobody much
    target.StartAccepting();
    // Held by pointers so that the child can destroy them itself, the port before the client that
    // it uses.
    auto client = std::make_unique<TQsSSHClient>(server.Options());
    auto port = std::make_unique<TQsSSHPortForwarding>(
        *client, TQsSSHForwarding{.DestHost = "127.0.0.1", .DestPort = target.Listener().GetLocalPort()});
    // Keeps connections coming, so that the threads of the parent are busy and hold locks when the
    // fork happens. The port number is copied, so this thread does not touch the object.
    const WorkerThread visits([number = port->GetPort()](std::stop_token stop) {
        while (!stop.stop_requested()) TVkVioTcp("127.0.0.1", number, TIPVersion::ivIPv4).Connect();
    });
    // Each fork meets the threads at another moment, and a lock held at just the wrong one is
    // rare.
    for (int i = 0; i < 100; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);
            // The child has none of the threads that could release a lock taken before the fork.
            // Waiting for one would last until the alarm, which shows as a status other than 0.
            port.reset();
            client.reset();
            _exit(0);
        }
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        ASSERT_EQ(status, 0) << i;
    }
}

TEST(SSHClient, TellsWhenDataArrive) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecDirectly}) {
        // Declared before the subsystem, because the handler may use it until the subsystem is
        // destroyed.
        std::promise<Bytes> answer;
        TQsSSHSubSystem sftp(client, "sftp");  // may tell of more until it goes
        sftp.EventsCallMode = mode;
        sftp.OnAsyncReceive = [&] {
            Bytes version(9);
            // The handler may be called when only part of the answer is there, so it looks at the
            // length first and leaves a shorter piece for the next call.
            if (sftp.InDataLength() >= version.size() && sftp.Read(version) == version.size()) answer.set_value(version);
        };
        sftp.Connect();
        // Four bytes of length with the value 5, one byte of type and four of version make 9. The
        // size is given because the text contains zeros, at the first of which it would otherwise
        // end.
        sftp.Write(AsBytes(std::string_view("\0\0\0\5\1\0\0\0\3", 9)));  // INIT of version 3
        auto answered = answer.get_future();
        ASSERT_EQ(answered.wait_for(Patience), std::future_status::ready);
        // Leaves out the first 8 digits, which are the 4 bytes of length, since that depends on
        // the extensions a server lists. Type 2 is the answer, followed by version 3.
        EXPECT_EQ(BytesToHex(answered.get()).substr(8), "0200000003");
    }

    // A handler may have heard enough.
    for (int i = 0; i < 20; ++i) {
        std::promise<void> closed;
        TQsSSHShell shell(client);
        shell.OnAsyncReceive = [&] {
            // Ends the shell from within its own handler. This must return and not wait for the
            // very handler that makes the call.
            shell.Disconnect();
            closed.set_value();
        };
        shell.StartCommand("echo hello; sleep 5");
        closed.get_future().wait();
    }

    TQsSSHSubSystem unknown(client, "no such thing");
    // Does not throw for the unknown name. The refusal shows as an end without data.
    unknown.Connect();
    EXPECT_TRUE(unknown.WaitForData(1, 10000));  // the end
    EXPECT_EQ(unknown.InDataLength(), 0u);
}

// Until it goes they may begin anew. Afterwards none runs.
TEST(SSHClient, WaitsForItsHandlers) {
    const SshServer server;
    const std::pair<const char*, void (*)(TQsSSHShell&)> actions[] = {
        {"starts a command", [](auto& shell) { shell.StartCommand("echo second"); }},
        {"runs a command", [](auto& shell) { shell.ExecuteCommand("echo second"); }},
        {"reads for ever",
         [](auto& shell) {
             std::byte data[1000];
             // The command sleeps for 100 seconds after its first line, so this loop ends in time
             // only if the shell's destruction makes ReadAvailable return 0.
             while (shell.ReadAvailable(data) > 0) {
             }
         }},
        {"disconnects", [](auto& shell) { shell.Disconnect(); }},
    };
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecDirectly}) {
        for (const auto& [name, action] : actions) {
            SCOPED_TRACE(name);
            TQsSSHClient client(server.Options());
            HandlerProbe handler;
            auto shell = std::make_unique<TQsSSHShell>(client);
            shell->EventsCallMode = mode;
            // Refers to the object and not to the pointer, because a unique_ptr that is being
            // reset is already empty while its object is still being destroyed.
            shell->OnAsyncReceive = handler.Watch([action, &used = *shell] { action(used); });
            // Connects again after each end. Destruction has to break this circle, or it would not
            // finish.
            shell->OnDisconnect = [&used = *shell] { used.Connect(); };
            shell->StartCommand("echo first; sleep 100");
            handler.DestroyDuring(shell);
        }
    }

    HandlerProbe handler;
    auto options = server.Options();
    TQsSSHClient* used = nullptr;
    // Captures the variable by reference, as the client whose address it will hold is made two
    // lines below.
    options.Parameters.OnDisconnected = handler.Watch([&used] { used->Connect(); });
    auto client = std::make_unique<TQsSSHClient>(options);
    used = client.get();
    // Ends the connection beneath the client, so that the event comes without a call of the
    // client's Disconnect.
    client->Connection()->Shutdown();
    handler.DestroyDuring(client);
}

// Another thread may notice it just as the shell goes.
TEST(SSHClient, TellsOfEveryEnd) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    for (int i = 0; i < 50; ++i) {
        std::atomic<int> told = 0;
        {
            TQsSSHShell shell(client);
            // The receiving thread or the shell's destructor may be first to notice the end.
            // Exactly one of them has to tell, so neither 0 nor 2 is right.
            shell.OnDisconnect = [&] { ++told; };
            shell.StartCommand("true");
            while (shell.GetConnected()) std::this_thread::yield();
        }
        EXPECT_EQ(told, 1);
    }
}

TEST(SSHClient, DisconnectsWhileAHandlerBeginsAnew) {
    const SshServer server;
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecDirectly}) {
        auto options = server.Options();
        TQsSSHShell* used = nullptr;
        // The client's Disconnect calls this first, so the shell is ended while its own handler is
        // about to start a command.
        options.BeforeDisconnect = [&used] { used->Disconnect(); };
        TQsSSHClient client(options);
        TQsSSHShell shell(client);
        used = &shell;
        std::atomic<bool> hasBegun = false;
        shell.EventsCallMode = mode;
        shell.OnAsyncReceive = [&] {
            // The new command brings events of its own, and these must not start yet another one.
            if (hasBegun.exchange(true)) return;
            // Leaves time for the Disconnect below to begin, so that StartCommand falls into the
            // middle of it.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            shell.StartCommand("sleep 100");
        };
        shell.StartCommand("echo first; sleep 100");
        while (!hasBegun) std::this_thread::yield();
        client.Disconnect();
        // The command started by the handler must not bring the connection back once Disconnect
        // has returned.
        EXPECT_FALSE(client.GetConnected());
    }
}

TEST(SSHClient, RunsACommandThoughAHandlerConnectsAgain) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    // Opens a plain shell as soon as a command ends, possibly just when ExecuteCommand wants to
    // open its own channel. The command must still get its own output.
    shell.OnDisconnect = [&] { shell.Connect(); };
    for (int i = 0; i < 50; ++i) {
        shell.StartCommand("echo " + std::to_string(i));  // which may end by itself before the next one, or not
        // Even rounds wait from 0 to 48 ms, odd ones not at all, so the first command ends
        // sometimes before and sometimes during the next call.
        if (i % 2 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(i));
        EXPECT_EQ(shell.ExecuteCommand("echo next"), "next\n");
    }
}

// They may be set while their object is connected; other options stay as they are.
TEST(SSHClient, CallsEventsThatAreSetLater) {
    const SshServer server;
    // Events arrive from other threads, so this looks again for up to 10 seconds, 200 times 50 ms.
    const auto reaches = [](std::atomic<int>& count, int least) {
        for (int tries = 0; tries < 200 && count < least; ++tries) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return count >= least;
    };
    std::atomic<int> heard = 0, ended = 0, before = 0;
    // Takes arguments of whatever number and type, so one counter fits events with an error and
    // events without.
    const auto raise = [](std::atomic<int>& count) { return [&count](auto&&...) { ++count; }; };
    for (const auto mode : {TQsEventCallMode::ecAsynchronous, TQsEventCallMode::ecDirectly}) {
        SCOPED_TRACE(static_cast<int>(mode));
        heard = ended = before = 0;
        TQsSSHClient client(server.Options());
        TQsSSHPortForwarding forwarding(client, {.DestHost = "127.0.0.1", .DestPort = server.Port});
        TQsSSHShell shell(client);
        shell.EventsCallMode = mode;
        shell.TerminalInfo.TerminalType.clear();
        shell.OnAsyncReceive = [&] { ++before; };
        shell.StartCommand("cat");
        shell.WriteString("one");
        EXPECT_TRUE(reaches(before, 1));
        shell.OnAsyncReceive = nullptr;
        // Read after the handler was removed, so that later data must leave the number as it is.
        const int last = before;
        shell.WriteString("two");
        // Nobody has read "one", so together with "two" there are 6 bytes.
        EXPECT_TRUE(shell.WaitForData(6, 10000));
        shell.OnAsyncReceive = [&] {
            ++heard;
            throw Exception("a handler's own trouble");
        };
        shell.OnAsyncError = raise(ended);
        shell.WriteString("three");
        EXPECT_TRUE(reaches(heard, 1));
        // The exception of the receiving handler does not vanish but goes to OnAsyncError, which
        // counts it.
        EXPECT_TRUE(reaches(ended, 1));
        EXPECT_EQ(before, last);
        // Data that were there before are told, too.
        before = 0;
        // Nothing is written for this handler. The unread data alone have to cause the call.
        shell.OnAsyncReceive = [&] { ++before; };
        EXPECT_TRUE(reaches(before, 1));
        // A handler may begin anew. What is set goes on with the next channel.
        heard = 98;
        // Counting starts at 98: the calls that find 98 and 99 start another command, the one that
        // finds 100 removes the handler and leaves 101. The handler thus replaces itself while it
        // is running.
        shell.OnAsyncReceive = [&] {
            if (heard++ < 100) return shell.StartCommand("echo again");
            shell.OnAsyncReceive = nullptr;
        };
        EXPECT_TRUE(reaches(heard, 101));

        auto options = client.Options();
        options.Parameters.OnDisconnected = raise(ended);
        options.BeforeDisconnect = raise(ended);
        // Besides events, this buffer size is accepted while connected and is applied to the open
        // socket, as getsockopt shows below.
        options.SocketReceiveBufferSize = 100'000;
        client.SetOptions(options);
        auto settings = forwarding.Options();
        settings.OnDisconnect = raise(ended);
        forwarding.SetOptions(settings);
        // Another port is no event and would need a new connection, so both objects must refuse
        // it.
        settings.DestPort = options.Port = 1;
        EXPECT_EQ(CodeOf([&] { client.SetOptions(options); }), TQsErrorCode::seClientOpened);
        EXPECT_EQ(CodeOf([&] { forwarding.SetOptions(settings); }), TQsErrorCode::seClientOpened);
        int size = 0;
        socklen_t length = sizeof size;
        getsockopt(client.Connection()->GetSocket()->Handle(), SOL_SOCKET, SO_RCVBUF, &size, &length);
        // Linux doubles the size it is given to make room for its own bookkeeping.
        EXPECT_EQ(size, 200'000);  // as Linux counts
        shell.StartCommand("cat");
        shell.OnDisconnect = raise(ended);
        ended = 0;
        client.Disconnect();
        // The four are the client's BeforeDisconnect and OnDisconnected, and OnDisconnect of the
        // forwarding and of the shell.
        EXPECT_TRUE(reaches(ended, 4));
        const int all = heard;
        shell.OnAsyncReceive = raise(heard);  // for the next channel
        // Old data or the past end must not call a handler that is set after the channel has
        // closed.
        EXPECT_EQ(heard, all);
    }
}

TEST(SSHClient, ChangesPasswords) {
    // sshd hands its terminals to the group "tty". Only root may do so where the system has not done it already.
    if (getuid() != 0 && std::system("script -eqc 'stat -c %G $(tty) | grep -qx tty' /dev/null") != 0) {
        GTEST_SKIP() << "sshd cannot open a terminal for this user";
    }
    const SshServer server({"PrintLastLog no"});
    // It takes its time, and drops what was typed before it is ready.
    std::ofstream(server.Folder + "/.profile") << R"(
        sleep 0.5; /usr/bin/python3 -c 'import termios; termios.tcflush(0, termios.TCIFLUSH)'
        passwd() {
            printf 'Current password: '; read old; sleep 0.3
            [ "$old" = secret ] || return
            printf '\nNew password: '; read new
            printf '\nRetype new password: '; read again
            [ "$new" = "$again" ] && [ "$new" != weak ] && echo 'passwd: password updated successfully'
        })";
    auto options = server.Options();
    // As long as "secret", so that the copy below replaces exactly these six bytes.
    options.Parameters.Password.assign(6, std::byte{'x'});
    TQsSSHClient client(options);
    // The script stops at a wrong current password and does not ask for a new one. That is an
    // exception, unlike a new password that is turned down.
    EXPECT_THROW(client.ChangePassword("new"), EQsError);
    // Needed before the options can be replaced, because a connected client refuses a changed
    // password.
    client.Disconnect();
    std::ranges::copy(AsBytes("secret"), options.Parameters.Password.begin());
    client.SetOptions(options);
    // The script asks all its questions but does not report success, so the answer is false. The
    // client stays usable for the next attempt.
    EXPECT_FALSE(client.ChangePassword("weak"));
    EXPECT_TRUE(client.ChangePassword("new"));
    options.Port = 1;
    EXPECT_EQ(CodeOf([&] { client.SetOptions(options); }), TQsErrorCode::seClientOpened);
}

TEST(SSHClient, ReadsSettings) {
    // A number without a unit counts kilobytes, so "100" is 100 * 1024 = 102400. 1.5 * 1048576
    // gives 1572864, and 2G no longer fits a signed 32-bit number.
    const std::pair<const char*, std::uint64_t> limits[] = {
        {"", 0}, {"100", 102400}, {"1K", 1024}, {" 1.5m ", 1572864}, {"2G", 2147483648}};
    for (const auto& [text, bytes] : limits) EXPECT_EQ(ParseRekeyLimit(text), bytes) << text;
    for (const char* text : {"abc", "G", "1T", "-1", "1e30"}) EXPECT_THROW(ParseRekeyLimit(text), EConvertError) << text;

    TQsSSHCiphers ciphers;
    // Blanks, empty entries and capitals are tolerated, and the list is written back in its plain
    // form.
    ciphers.SetAsString(" aes128-ctr ,, AES256-CTR");
    EXPECT_EQ(ciphers.GetAsString(), "aes128-ctr,aes256-ctr");
    EXPECT_THROW(ciphers.SetAsString("aes128-ctr,rot13"), EQsError);
    // The failed call has left the earlier list of two as it was, and not with half of the new
    // names.
    EXPECT_EQ(ciphers.size(), 2u);

    // Several names may stand for one algorithm.
    const TSshConnectionParameters defaults;
    TQsSSHKeyExchangeAlgorithms exchanges;
    // Writing the defaults as text and reading them back has to give the same list, without an
    // algorithm twice.
    exchanges.SetAsString(defaults.KeyExchangeAlgorithms.GetAsString());
    EXPECT_EQ(exchanges, defaults.KeyExchangeAlgorithms);
    TQsSSHHostKeyAlgorithms hostKeys;
    // Both RSA names become the one entry ssh-rsa, the name with the curve becomes ecdsa, and
    // ssh-ed25519 leaves no entry and raises no error.
    hostKeys.SetAsString("rsa-sha2-512,ssh-rsa,ssh-ed25519,ecdsa-sha2-nistp256");
    EXPECT_EQ(hostKeys.GetAsString(), "ssh-rsa,ecdsa");

    TQsSSHClientOptions options{.PrivateKeyName = "mine"};  // which is nowhere
    options.Parameters.User = "me";
    // The key is named, but there is no storage to look it up in, and the error has to say so.
    EXPECT_EQ(CodeOf([&] { TQsSSHClient(options).Connect(); }), TQsErrorCode::seStorageNoSet);
}

TEST(SSHClient, NoticesServersThatAreGone) {
    const SshServer server;
    auto options = server.Options();
    options.Parameters.ServerAliveInterval = 1;
    TQsSSHClient client(options);
    TQsSSHShell shell(client);
    // The parent is the process that serves this connection.
    EXPECT_THROW(shell.ExecuteCommand("echo half of it; kill -KILL $PPID"), SocketException);
    // A stopped process leaves its TCP connection open and just falls silent, so only the
    // unanswered questions of the client can reveal it.
    shell.StartCommand("kill -STOP $PPID; sleep 100");
    shell.SetTimeout(0);
    // True without data, because the end of the connection also ends the wait.
    EXPECT_TRUE(shell.WaitForData(1, 20000));
    EXPECT_FALSE(client.GetConnected());
    std::byte nothing[1];
    // A lost connection has to throw here. Returning 0 would look like the orderly end of a
    // command.
    EXPECT_THROW(shell.ReadNoWait(nothing), SocketException);
}
