#include "pg/session/ConnectionPool.h"

#include <atomic>
#include <thread>

#include "ServerSession.h"

namespace {

using Parameters = TPgConnectionParameters;

std::shared_ptr<Parameters> NewParameters() {
    auto parameters = std::make_shared<Parameters>();
    PgSettings& settings = parameters->Settings;
    settings.Host = ReadEnvironment("PGHOST");
    settings.Port = std::stoi(ReadEnvironment("PGPORT", "5432"));
    settings.Username = ReadEnvironment("PGUSER");
    settings.Password = ReadEnvironment("PGPASSWORD");
    settings.Database = ReadEnvironment("PGDATABASE");
    settings.ApplicationName = "pool test";
    return parameters;
}

TEST(ConnectionPoolKeyTest, WhichSettingsShareAPool) {
    const struct {
        const char* Name;
        void (*Change)(Parameters&);
        bool IsSame;
    } cases[] = {
        {"nothing", [](Parameters&) {}, true},
        {"user in other case", [](Parameters& p) { p.Settings.Username = "ALICE"; }, true},
        {"another user", [](Parameters& p) { p.Settings.Username = "bob"; }, false},
        {"password in other case", [](Parameters& p) { p.Settings.Password = "SECRET"; }, false},
        {"port", [](Parameters& p) { p.Settings.Port = 5433; }, false},
        {"encryption", [](Parameters& p) { p.Settings.SSLMode = TSSLMode::smRequire; }, false},
        {"authority", [](Parameters& p) { p.Settings.SSLOptions.CA = "other.pem"; }, false},
        {"certificate not checked", [](Parameters& p) { p.Settings.SSLOptions.TrustServerCertificate = true; }, false},
        {"SSH tunnel", [](Parameters& p) { p.Settings.SSHOptions.Enabled = true; }, false},
        {"web tunnel", [](Parameters& p) { p.Settings.HttpOptions.Enabled = true; }, false},
        {"schema", [](Parameters& p) { p.Settings.Schema = "other"; }, false},
        {"pool", [](Parameters& p) { p.PoolId = 1; }, false},
        {"size", [](Parameters& p) { p.MaxPoolSize = 1; }, false},
        {"connection string", [](Parameters& p) { p.ConnectionString = "Autocommit=False"; }, false},
    };
    for (const auto& [name, change, isSame] : cases) {
        Parameters one, other;
        one.Settings.Username = other.Settings.Username = "Alice";
        one.Settings.Password = other.Settings.Password = "Secret";
        change(other);
        EXPECT_EQ(one.Equals(other), isSame) << name;
    }
}

class ConnectionPoolTest : public ServerTest {
protected:
    static std::string Ask(TPgSQLConnection& connection, std::string_view sql) {
        return QueryValue(connection.GetProtocol(), sql);
    }
};

TEST_F(ConnectionPoolTest, ThreadsStayWithinTheLimit) {
    constexpr int limit = 3;
    const auto parameters = NewParameters();
    parameters->MinPoolSize = parameters->MaxPoolSize = limit;  // a closed session would still be listed for a moment
    TPgConnectionPoolManager pools(std::chrono::milliseconds(5));

    std::atomic<int> most = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                auto lease = pools.GetConnection(parameters);
                if (round % 10 == 0) {
                    const int open = std::stoi(
                        Ask(*lease.Connection, "SELECT count(*) FROM pg_stat_activity WHERE application_name = 'pool test'"));
                    for (int seen = most; seen < open && !most.compare_exchange_weak(seen, open);) {
                    }
                }
                EXPECT_TRUE(lease.GiveBack());
            }
        });
    }
    threads.clear();
    EXPECT_LE(most, limit);
    EXPECT_GE(most, 1);
}

TEST_F(ConnectionPoolTest, TheSettingsHoldForEveryUser) {
    const auto plain = NewParameters(), special = NewParameters();
    special->Settings.Schema = "pg_catalog";
    special->Settings.Charset = "LATIN1";
    TPgConnectionPoolManager pools;
    for (const auto& parameters : {plain, special}) {
        const std::string_view question = "SELECT current_setting('client_encoding') || current_setting('search_path')";
        auto lease = pools.GetConnection(parameters);
        const auto session = lease.Connection;
        const std::string answer = Ask(*session, question);
        session->SetSchema("information_schema");
        session->SetCharset("WIN1252");
        EXPECT_NE(Ask(*session, question), answer);
        EXPECT_TRUE(lease.GiveBack());

        lease = pools.GetConnection(parameters);
        EXPECT_EQ(lease.Connection, session);
        EXPECT_EQ(Ask(*session, question), answer);
    }
}

}  // namespace
