/*
 * Checks the ways to prove a password: the SCRAM client and crypt by themselves, then whole logins
 * on a real server. The SCRAM tests play the server's part with made-up messages, in the order
 * that ScramClient needs: ClientFinal before CheckServerFinal. The login tests use one protocol
 * object for several attempts, as it must recover from a failed one.
 */
#include "pg/protocol/Scram.h"
#include "pg/protocol/UnixCrypt.h"
#include "runtime/TimeLimit.h"
#include "unit/pg/ServerSession.h"

namespace {

constexpr std::string_view Salt = "W22ZaJ0SNY7soEsUEjb6gQ==";

TEST(Scram, RefusesServerThatDoesNotPlayByTheRules) {
    const std::string nonce = "0123456789ABCDEF01234567";
    const auto message = [&](std::string_view serverNonce, std::string_view salt, std::string_view rest) {
        // The text is appended up to its terminating zero, so rest has to be a string literal and
        // not a part of a longer string.
        return "r=" + std::string(serverNonce) + ",s=" + std::string(salt) + rest.data();
    };
    // In turn: a nonce that does not begin with the client's, an empty salt, a count of 0, a count
    // that is no number, no count, an unknown field before the count, and no message.
    for (const auto& serverFirst : {message(nonce.substr(1) + "xyz", Salt, ",i=4096"), message(nonce, "", ",i=4096"),
                                    message(nonce + "x", Salt, ",i=0"), message(nonce + "x", Salt, ",i=many"),
                                    message(nonce + "x", Salt, ""), message(nonce + "x", Salt, ",x=1,i=4096"), std::string()}) {
        EXPECT_THROW(ScramClient("secret", nonce).ClientFinal(serverFirst), Exception) << serverFirst;
    }
    ScramClient client("secret", nonce);
    EXPECT_THROW(client.CheckServerFinal(""), Exception) << "without an exchange";
    client.ClientFinal(message(nonce + "x", Salt, ",i=4096"));
    // The message has the right form, but its signature does not fit this exchange. Accepting it
    // would let a server pass that does not know the password.
    EXPECT_THROW(client.CheckServerFinal("v=rmF9pqV8S7suAoZWja4dJRkFsKQ="), Exception);
}

TEST(Scram, TakesNoLongerThanItMay) {
    ScramClient client("secret", "nonce");
    const TimeLimit limit(Deadline(100));
    // The count is the largest unsigned 32-bit number, so the limit has to be looked at within the
    // rounds and not just before them.
    EXPECT_THROW(client.ClientFinal("r=nonce,s=" + std::string(Salt) + ",i=4294967295"), Exception);
}

TEST(UnixCrypt, AgreesWithTheSystem) {
    // Made with crypt(3).
    const std::array<std::string_view, 3> cases[]{
        {"ab", "secretpw", "abLZt3uEKpz7w"},
        {"abcd", "secretpw and more", "abLZt3uEKpz7w"},
        {"./", "", "./Una9Fi.seRo"},
        {"zZ", "p\x7f~1", "zZ7/ob3hxT0D2"},
    };
    for (const auto& [salt, password, expected] : cases) {
        EXPECT_EQ(TUnixCrypt::Crypt(AsBytes(salt), AsBytes(password)), expected);
    }
}

using LoginTest = ServerTest;

// The test server has a role for each way to log in.
TEST_F(LoginTest, PasswordMethods) {
    const auto admin = Connect();
    for (const std::string method : {"password", "md5", "scram"}) {
        const auto user = "login_" + method;
        const std::string encryption = method == "md5" ? "md5" : "scram-sha-256";
        QueryText(*admin, "SET password_encryption = '" + encryption + "'");
        // The letters outside ASCII and the space at the end must reach the server unchanged; the
        // first wrong password below lacks just that space.
        QueryText(*admin, "ALTER ROLE " + user + " PASSWORD 'pässwörd '");

        auto login = Login();
        login.Username = user;
        login.Password = "pässwörd ";
        TPgSQLProtocol protocol;
        protocol.Connect(Plan(), login);
        EXPECT_EQ(QueryValue(protocol, "SELECT current_user"), user);

        for (const std::string wrong : {"pässwörd", ""}) {
            login.Password = wrong;
            EXPECT_THROW(protocol.Connect(Plan(), login), Exception) << user;
            EXPECT_TRUE(protocol.IsBroken());
        }
        login.Password = "pässwörd ";
        protocol.Connect(Plan(), login);
        EXPECT_EQ(QueryValue(protocol, "SELECT 42"), "42") << "after failed logins";
        protocol.Terminate();
        // Leaves the role with a fixed password in place of the one set for the test.
        QueryText(*admin, "ALTER ROLE " + user + " PASSWORD 'login password'");
    }
}

TEST_F(LoginTest, ErrorsBeforeTheSessionExists) {
    auto login = Login();
    login.Database = "no such database";
    TPgSQLProtocol protocol;
    try {
        protocol.Connect(Plan(), login);
        FAIL();
    } catch (const EPgError& error) {
        // The SQLSTATE for a database that does not exist. It comes during the login, when there
        // is no session yet.
        EXPECT_EQ(error.ErrorCode, "3D000");
        EXPECT_TRUE(error.IsFatal());
    }

    login = Login();
    login.SSLMode = TSSLMode::smDisable;
    // The length of 9 keeps the zero byte inside the name. Names end at a zero in the login
    // message, so the server would read "post".
    login.Username = std::string("post\0gres", 9);
    EXPECT_THROW(protocol.Connect(Plan(), login), ArgumentException);

    auto plan = Plan();
    plan->Port = 1;
    EXPECT_THROW(protocol.Connect(plan, Login()), EPgError);
    EXPECT_THROW(QueryText(protocol, "SELECT 42"), EPgError);
}

}  // namespace
