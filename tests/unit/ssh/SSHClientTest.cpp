#include "ssh/SSHClient.h"

#include <gtest/gtest.h>

#include "SshServer.h"
#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"
#include "ssh/SSHShell.h"

namespace {

Bytes RandomBytes(std::size_t size) {
    Bytes bytes(size);
    DefaultRandom().Random(bytes);
    return bytes;
}

// Sends everything through a command that returns it, while another thread reads.
Bytes Echo(TQsSSHClient& client, std::span<const std::byte> data) {
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    shell.StartCommand("cat");
    Bytes echo(data.size());
    const WorkerThread writer([&](std::stop_token) { shell.Write(data); });
    std::size_t count = 0;
    while (count < echo.size()) {
        const std::size_t read = shell.ReadNoWait(std::span(echo).subspan(count));
        if (read == 0) break;
        count += read;
    }
    echo.resize(count);
    return echo;
}

}  // namespace

// Each algorithm beside the usual ones of the other kinds.
TEST(SSHClient, SpeaksEveryAlgorithmOfOpenSSH) {
    const SshServer server({"Ciphers +aes128-cbc,aes192-cbc,aes256-cbc,3des-cbc", "MACs +hmac-md5",
                            "KexAlgorithms +diffie-hellman-group1-sha1,diffie-hellman-group14-sha1,"
                            "diffie-hellman-group-exchange-sha1"});
    const auto data = RandomBytes(100000);
    const auto check = [&](const char* what, auto change) {
        SCOPED_TRACE(what);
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

TEST(SSHClient, RunsCommands) {
    const SshServer server;
    TQsSSHClient client(server.Options());
    TQsSSHShell shell(client);
    shell.TerminalInfo.TerminalType.clear();
    EXPECT_EQ(shell.ExecuteCommand("echo hello; exit 3"), "hello\n");
    EXPECT_EQ(shell.GetExitStatus(), 3u);
    // More errors than the window holds.
    EXPECT_EQ(shell.ExecuteCommand("head -c 3000000 /dev/zero >&2; echo done"), "done\n");
    EXPECT_EQ(shell.GetExitStatus(), 0u);
}
