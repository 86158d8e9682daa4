/*
 * Checks what users of a TPgConnectionPoolManager may rely on: which parameters share a pool, how
 * many sessions are open, and that nothing of the last user remains. The key tests compare
 * parameter objects without a server. The others take a lease with GetConnection, change or use
 * the session, call GiveBack and take a lease again, then compare what the server or the
 * connection object says. GiveBack returns true if the session was kept and false if it was not.
 */
#include "pg/session/ConnectionPool.h"

#include <atomic>
#include <thread>

#include "net/IOHandler.h"
#include "records/pg/Loader.h"
#include "records/pg/RecordSet.h"
#include "unit/pg/ServerSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

using Parameters = TPgConnectionParameters;

// Each call makes a new object, so a test can change its parameters without touching those of
// another pool. The host, user and database come from the environment, and the port falls back to
// 5432.
std::shared_ptr<Parameters> NewParameters() {
    auto parameters = std::make_shared<Parameters>();
    PgSettings& settings = parameters->Settings;
    settings.Host = ReadEnvironment("PGHOST");
    settings.Port = std::stoi(ReadEnvironment("PGPORT", "5432"));
    settings.Username = ReadEnvironment("PGUSER");
    settings.Password = ReadEnvironment("PGPASSWORD");
    settings.Database = ReadEnvironment("PGDATABASE");
    // The thread test counts sessions by this name on the server, so its query must use the same
    // one.
    settings.ApplicationName = "pool test";
    return parameters;
}

// Two functions of one signature, to be told apart by address. Their bodies differ, so a linker
// that folds identical functions cannot give them the same one.
std::unique_ptr<TVkIOHandle> OpenNothing(const TransportPlan&, std::stop_token) { return nullptr; }
std::unique_ptr<TVkIOHandle> OpenNothingElse(const TransportPlan&, std::stop_token) { throw Exception("nothing"); }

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
        {"error handler", [](Parameters& p) { p.OnError = [](const std::exception&, ErrorReaction&) {}; }, true},
        {"plain function", [](Parameters& p) { p.Handlers.Tls = &OpenNothing; }, true},
        {"another plain function", [](Parameters& p) { p.Handlers.Tls = &OpenNothingElse; }, false},
        {"function with a state", [](Parameters& p) { p.Handlers.Tls = [p](auto&, auto) { return nullptr; }; }, false},
    };
    // Both sides start out equal, and each case changes one thing in the second. The error handler
    // is not part of the comparison, but the function that opens TLS is.
    for (const auto& [name, change, isSame] : cases) {
        Parameters one, other;
        one.Settings.Username = other.Settings.Username = "Alice";
        one.Settings.Password = other.Settings.Password = "Secret";
        one.Handlers.Tls = other.Handlers.Tls = &OpenNothing;
        change(other);
        EXPECT_EQ(one.Equals(other), isSame) << name;
        // A copy must equal its source in every case, even where the handler is a lambda with a
        // state, or a pool could not be found again by a copy of its key.
        EXPECT_TRUE(Parameters(other).Equals(other)) << name;
    }
}

TEST(ConnectionPoolKeyTest, ShowsNoSecrets) {
    Parameters parameters;
    parameters.Settings.Password = "secret";
    parameters.Settings.Host = "here";
    parameters.Validate = true;
    // The whole text is compared, so a further field in it would also be noticed here, not just
    // the password.
    EXPECT_EQ(parameters.AsString(),
              "Username=\rServer=here\rPort=0\rDatabase=\rPoolId=0\rMinPoolSize=0\rMaxPoolSize=100\rConnectionLifeTime=0\r"
              "Validate=True\r");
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
    // Eight threads compete for three sessions, so some have to wait, and waiting must not end in
    // an error. Each tenth round counts the sessions on the server, which makes 800 counts in 8000
    // leases.
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                auto lease = pools.GetConnection(parameters);
                if (round % 10 == 0) {
                    const int open = std::stoi(
                        Ask(*lease.Connection, "SELECT count(*) FROM pg_stat_activity WHERE application_name = 'pool test'"));
                    // Raises the maximum without a lock. If most is 1, open is 3 and another
                    // thread stores 2 first, the exchange fails, seen becomes 2 and the loop tries
                    // again; if the other stored 3, it ends.
                    for (int seen = most; seen < open && !most.compare_exchange_weak(seen, open);) {
                    }
                }
                EXPECT_TRUE(lease.GiveBack());
            }
        });
    }
    // Joins the threads, so that the maximum is final when it is read.
    threads.clear();
    EXPECT_LE(most, limit);
    // A count of 0 would satisfy the limit too, but would mean that the query had found none of
    // these sessions.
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
        // Kept beyond the lease, to prove below that the same session came back and was put in
        // order, not replaced by a new one.
        const auto session = lease.Connection;
        const std::string answer = Ask(*session, question);
        session->SetSchema("information_schema");
        session->SetCharset("WIN1252");
        // Makes sure that the changes took effect; otherwise the equal answer after the return
        // would prove nothing.
        EXPECT_NE(Ask(*session, question), answer);
        EXPECT_TRUE(lease.GiveBack());

        lease = pools.GetConnection(parameters);
        EXPECT_EQ(lease.Connection, session);
        EXPECT_EQ(Ask(*session, question), answer);
    }
    const auto other = NewParameters();
    other->Settings.Database = "Postgres";
    EXPECT_THROW(pools.GetConnection(other), EPgError);  // not the session of the database postgres
}

// Be it that the program has changed its parameters, or that the last user has opened the session anew in his own way.
TEST_F(ConnectionPoolTest, WhoGetsASessionWouldHaveOpenedIt) {
    // Reports user, database, address and program in one text, and each change below alters one of
    // them. The server must therefore also listen on ::1 and admit login_trust.
    const std::string_view question =
        "SELECT concat_ws(' ', session_user, current_database(), inet_server_addr(), current_setting('application_name'))";
    const std::pair<const char*, void (*)(PgSettings&)> changes[] = {
        {"address",
         [](auto& s) {
             s.Host = "::1";
             s.IPVersion = TIPVersion::ivIPv6;
         }},
        {"user", [](auto& s) { s.Username = "login_trust"; }},
        {"database", [](auto& s) { s.Database = "template1"; }},
        {"program", [](auto& s) { s.ApplicationName = "another"; }},
    };
    for (const bool overflow : {false, true}) {
        for (const auto& [name, change] : changes) {
            const auto parameters = NewParameters();
            parameters->Overflow = overflow;
            TPgConnectionPoolManager pools;
            auto lease = pools.GetConnection(parameters);
            const auto answer = Ask(*lease.Connection, question);
            // The user opens the session anew with settings of his own. The next lease must
            // nevertheless answer as the first one did.
            lease.Connection->Disconnect();
            change(lease.Connection->Settings);
            lease.Connection->Connect();
            EXPECT_NE(Ask(*lease.Connection, question), answer) << name;
            lease.GiveBack();
            lease = pools.GetConnection(parameters);
            EXPECT_EQ(Ask(*lease.Connection, question), answer) << name;
            lease.GiveBack();

            // Now the parameters themselves change while the pool holds a session opened with the
            // old ones. A connection made without the pool shows what the right answer is.
            change(parameters->Settings);
            TPgSQLConnection fresh;
            fresh.Settings = parameters->Settings;
            fresh.Connect();
            lease = pools.GetConnection(parameters);
            EXPECT_EQ(Ask(*lease.Connection, question), Ask(fresh, question)) << name;
        }
    }
    const auto parameters = NewParameters();
    TPgConnectionPoolManager pools;
    // Leaves an idle session that was opened with the right password. The wrong one must not get
    // it, which presumes a server that asks for passwords.
    pools.GetConnection(parameters).GiveBack();
    parameters->Settings.Password = "wrong";
    EXPECT_THROW(pools.GetConnection(parameters), EPgError);
}

TEST_F(ConnectionPoolTest, NothingStaysOfWhatAUserHasSet) {
    const auto parameters = NewParameters();
    TPgConnectionPoolManager pools;
    auto lease = pools.GetConnection(parameters);
    // Refers to the pooled object itself, so after the second GetConnection it shows what the pool
    // has reset. The comparison of addresses confirms that it is the same connection.
    auto& connection = *lease.Connection;
    connection.Settings = PgSettings();
    connection.Handlers.Tls = &OpenNothing;
    // These live outside Settings, in the connection, its protocol and its transaction, so
    // restoring the settings alone would not be enough.
    connection.MapRules.IgnoreInvalidRules = true;
    connection.MapRules.Enabled = connection.AutoCommit = false;
    connection.GetProtocol().ImmediateNotices = true;
    connection.GetInternalTransaction().ReadOnly = true;
    connection.OnNotice = [](auto&) {};
    EXPECT_TRUE(lease.GiveBack());

    lease = pools.GetConnection(parameters);
    EXPECT_EQ(lease.Connection.get(), &connection);
    EXPECT_EQ(connection.Settings, parameters->Settings);
    EXPECT_EQ(connection.Handlers, parameters->Handlers);
    EXPECT_FALSE(connection.MapRules.IgnoreInvalidRules);
    EXPECT_TRUE(connection.MapRules.Enabled && connection.AutoCommit);
    EXPECT_FALSE(connection.GetProtocol().ImmediateNotices);
    EXPECT_FALSE(connection.GetInternalTransaction().ReadOnly);
    EXPECT_FALSE(connection.OnNotice);
}

// Whatever the last one has left behind, and whoever still holds something of it.
TEST_F(ConnectionPoolTest, EveryUserBeginsAnew) {
    TPgConnectionPoolManager pools;
    const auto parameters = NewParameters();
    // With room for one session, the guest and the next user below compete for the same one. The
    // loop has parameters of its own under the same name.
    parameters->MaxPoolSize = 1;
    const std::pair<const char*, void (*)(Parameters&)> kinds[] = {
        {"plain", [](auto&) {}},
        {"RedshiftMode", [](auto& p) { p.Settings.RedshiftMode = true; }},
        {"WireCompatibleMode", [](auto& p) { p.Settings.TypeOptions.WireCompatibleMode = true; }}};
    for (const auto& [name, change] : kinds) {
        const auto parameters = NewParameters();
        change(*parameters);
        auto lease = pools.GetConnection(parameters);
        // Leaves three things behind at once: a temporary table, another role and an open
        // transaction.
        Ask(*lease.Connection, "CREATE TEMP TABLE secrets (word text); SET ROLE login_trust; BEGIN");
        lease.GiveBack();
        lease = pools.GetConnection(parameters);
        // to_regclass gives NULL for a missing table where a plain query would fail, so one value
        // covers both the role and the table.
        EXPECT_EQ(Ask(*lease.Connection, "SELECT current_user = session_user AND to_regclass('secrets') IS NULL"), "t") << name;
    }

    TPgSQLConnection guest;
    {
        auto lease = pools.GetConnection(parameters);
        // The guest shares the session without a lease. Once it is given back, the guest must be
        // cut off from it: a temporary table is visible only in its own session, so reading the
        // next user's table has to fail.
        guest.AssignConnect(*lease.Connection);
        lease.GiveBack();
    }
    auto next = pools.GetConnection(parameters);
    Ask(*next.Connection, "CREATE TEMP TABLE secrets (word text)");
    EXPECT_THROW(Ask(guest, "SELECT * FROM secrets"), EPgError);
}

// Its rows were read in blocks, and it ends after the connection was given back.
TEST_F(ConnectionPoolTest, RecordSetsMayOutliveTheirUse) {
    for (const int lifeTime : {0, 1}) {  // kept or closed
        const auto parameters = NewParameters();
        parameters->ConnectionLifeTime = lifeTime;
        TPgConnectionPoolManager pools;
        auto lease = pools.GetConnection(parameters);
        auto rows = std::make_unique<TPgSQLRecordSet>(*lease.Connection);
        // With 1000 rows and only one fetched, the result is still open when the connection goes
        // back.
        rows->FetchAll = false;
        rows->GetCommand().SetSQL("SELECT * FROM generate_series(1, 1000)");
        rows->Open();
        rows->GetNextRecord();
        // Outlasts a life time of 1, so that GiveBack closes the session; 0 sets no limit.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(lease.GiveBack(), lifeTime == 0);
        auto next = pools.GetConnection(parameters);
        // The record set ends while the next user holds a connection, and its cleanup must not
        // disturb the query that follows.
        rows.reset();
        EXPECT_EQ(Ask(*next.Connection, "SELECT 42"), "42");
    }
}

// A load that was not finished costs the connection, which is gone when the loader ends.
TEST_F(ConnectionPoolTest, LoadersMayOutliveTheirUse) {
    const auto parameters = NewParameters();
    TPgConnectionPoolManager pools;
    for (const bool isFinished : {false, true}) {
        auto lease = pools.GetConnection(parameters);
        // The same name works in both rounds only because the second gets a session without the
        // first one's table.
        Ask(*lease.Connection, "CREATE TEMP TABLE loaded (id int)");
        TPgSQLLoader loader(*lease.Connection);
        loader.TableName = "loaded";
        loader.Columns = {{.Name = "id"}};
        loader.Prepare();
        loader.PutColumnData(0, 1, std::int32_t{1});
        loader.FlushRow();
        EXPECT_FALSE(lease.GiveBack());
        // In the first round the loader is destroyed unfinished, in the second it is asked to
        // finish after the return. Finish must then report the end of the COPY rather than send
        // anything more.
        if (!isFinished) continue;
        EXPECT_EQ(ErrorOf([&] { loader.Finish(); }), "The COPY has ended");
    }
}

TEST_F(ConnectionPoolTest, HandlersHearOfTheFirstFailure) {
    const auto parameters = NewParameters();
    parameters->Settings.Port = 1;
    int calls = 0;
    // Set on the parameters, because an attempt that fails leaves the caller no connection to
    // attach a handler to. One failure must be told once, though it passes through both pool and
    // connection.
    parameters->OnError = [&](const std::exception&, ErrorReaction&) { ++calls; };
    TPgConnectionPoolManager pools;
    EXPECT_THROW(pools.GetConnection(parameters), EPgError);
    EXPECT_EQ(calls, 1);
}

}  // namespace
