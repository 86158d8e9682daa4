/*
 * Logs in with a known password, to a PostgreSQL server and then to an SSH gateway, and counts the
 * copies of its tail in memory. The count is taken twice: while the connection stands it must find
 * something, and after the objects that held the password are gone it must be zero. The search
 * text is kept masked, since a plain one would itself be a copy.
 */
#include "pg/session/Connection.h"
#include "pg/session/ConnectionKeys.h"
#include "tunnel/SSHIOHandler.h"
#include "tunnel/SSLIOHandler.h"
#include "unit/pg/ServerSession.h"
#include "unit/pki/MemorySearch.h"
#include "unit/ssh/SshServer.h"

namespace {

constexpr std::string_view Password =
    "Winterkrähe; im \"Schnee\", und weit hinter den stillen Bergen ein Licht, das keiner mehr löscht";
// What the server keeps of it: the password itself never goes into a statement.
constexpr std::string_view ScramVerifier =
    "SCRAM-SHA-256$4096:MDEyMzQ1Njc4OWFiY2RlZg==$QKdaoIQqgmsnm5LGNzSOBVCvM5DG1sVH7Ygh3LDmtqQ=:"
    "+jISMfmgJrQWkLibwUeuuBc9cI3c7vBDC6+1atOFwSw=";
// PostgreSQL mixes the role name into an md5 verifier, so this one fits login_md5 alone, while the
// SCRAM verifier serves both other roles.
constexpr std::string_view Md5Verifier = "md51fa59be8d6ae1007a23fb55a62317ecb";

// The end of it: memory that is given back is soon overwritten at its start.
std::string MaskedPassword() {
    // In UTF-8 the last 24 bytes are " das keiner mehr löscht", with two for the ö. They hold no
    // quote or semicolon that quoting might change. Password is a view, so substr copies nothing,
    // and each character is masked before it is stored.
    std::string masked;
    for (const char c : Password.substr(Password.size() - 24)) masked += static_cast<char>(c ^ SearchMask);
    return masked;
}

using PasswordMemory = ServerTest;

TEST_F(PasswordMemory, NothingIsLeftAfterTheConnection) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer has too much memory of its own";
#endif
    const std::string masked = MaskedPassword();
    const auto admin = Connect();
    const auto setPassword = [&](std::string_view user, std::string_view text) {
        QueryText(*admin, "ALTER ROLE " + std::string(user) + " PASSWORD '" + std::string(text) + "'");
    };

    for (const std::string_view user : {"login_password", "login_md5", "login_scram"}) {
        setPassword(user, user == "login_md5" ? Md5Verifier : ScramVerifier);
        for (const std::string_view mode : {"smDisable", "smRequire"}) {
            {
                // The text, the pairs and the connection live in this inner block, so that they
                // are destroyed before the second count.
                SecretText text = "Password=";
                text.Append(QuoteText(Password));
                ConnectionPairs pairs{{"Host", ReadEnvironment("PGHOST")},
                                      {"Port", ReadEnvironment("PGPORT")},
                                      {"Database", ReadEnvironment("PGDATABASE", "postgres")},
                                      {"User", user},
                                      {"SSL Mode", mode},
                                      {"Use SSH", "False"},
                                      {"Use Http", "False"},
                                      {"SSL CA Cert", ReadEnvironment("PGSSLROOTCERT")}};
                // These settings get the same password although SSH and HTTP are switched off, so
                // a copy left behind by reading them would be found too.
                for (const char* name :
                     {"SSL Key Password", "SSH Password", "SSH Client Key Password", "Http Password", "Proxy Password"}) {
                    pairs.emplace_back(name, Password);
                }
                TPgSQLConnection connection;
                connection.Settings = TConnectionStringBuilder({PgConnectionKeys}).Read<PgSettings>(text, pairs);
                connection.Handlers.Tls = TSSLIOHandler::Connect;
                connection.Connect();
                EXPECT_EQ(QueryValue(connection.GetProtocol(), "SELECT current_user"), user);
                // Without this a search that finds nothing would pass the zero check below for the
                // wrong reason.
                EXPECT_GE(CountCopies(masked), 1u) << "the search does not work";
                connection.Disconnect();
            }
            EXPECT_EQ(CountCopies(masked), 0u) << user << ", SSL mode " << mode;
        }
        setPassword(user, "login password");
    }
}

TEST(GatewayPasswordMemory, NothingIsLeftAfterTheConnection) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer has too much memory of its own";
#endif
    const std::string masked = MaskedPassword();
    // mkdtemp writes the real name over the six X in the string itself, so folder holds the final
    // path afterwards.
    std::string folder = std::filesystem::temp_directory_path() / "gateway_XXXXXX";
    mkdtemp(folder.data());
    for (const std::string login : {"password", "keyboard-interactive"}) {
        // The password travels as hex, so the argument list adds no plain copy to this process.
        SupportProgram gateway("ssh_peer.py", {"login=" + login, "password=" + BytesToHex(AsBytes(Password))});
        {
            TransportPlan plan;
            plan.Host = "127.0.0.1";
            plan.Port = plan.SSHOptions.Port = std::stoi(gateway.ReadLine());
            plan.SSHOptions.Hostname = plan.Host;
            plan.SSHOptions.Username = "me";
            plan.SSHOptions.Password = Password;
            plan.SSHOptions.Path = folder;
            // In the first round the folder is there already, which is no error; in the second it
            // has to be made again, as the round before removed it.
            std::filesystem::create_directory(folder);
            // Declared after the plan, the tunnel is destroyed before it, and both are gone when
            // the copies are counted again.
            const auto tunnel = TSSHIOHandler::Connect(plan, {});
            EXPECT_GE(CountCopies(masked), 1u) << "the search does not work";
        }
        EXPECT_EQ(CountCopies(masked), 0u) << login;
        std::filesystem::remove_all(folder);  // the next gateway has another key, perhaps on the same port
    }
}

}  // namespace
