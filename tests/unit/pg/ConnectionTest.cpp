/*
 * Drives TPgSQLConnection against a live PostgreSQL server and checks settings, transactions, lost
 * sessions, reconnecting, cancelling, forking and shared sessions. Two sessions usually play
 * together: connection is the one under test, while other creates the table and looks on from
 * outside, so it sees only committed rows. Statements go out through Run, which takes a pending
 * BEGIN along, or through Ask, which is handed just the protocol and returns one value as text. To
 * lose a session, other ends the server process behind connection, and the client object finds out
 * at its next use.
 */
#include "pg/session/Connection.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "pg/session/ConnectionKeys.h"
#include "pg/statement/LargeObject.h"
#include "records/pg/Loader.h"
#include "records/pg/MetaData.h"
#include "records/pg/RecordSet.h"
#include "records/pg/TypeDescriptor.h"
#include "unit/pg/ServerSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

class ConnectionTest : public ServerTest {
protected:
    // Values in keys win: the environment only fills in names that are not there yet, compared
    // without regard to case. "User=login_trust;Password=" therefore keeps its empty password,
    // because the pair exists and PGPASSWORD is not added.
    static void Configure(TPgSQLConnection& connection, std::string_view keys = {}) {
        ConnectionPairs pairs = ParseConnectionString(keys);
        const auto add = [&](const char* name, const char* variable) {
            const auto isName = [name](const auto& pair) { return EqualsNoCase(pair.first, name); };
            if (std::ranges::none_of(pairs, isName)) pairs.emplace_back(name, ReadEnvironment(variable));
        };
        add("Host", "PGHOST");
        add("Port", "PGPORT");
        add("User", "PGUSER");
        add("Password", "PGPASSWORD");
        add("Database", "PGDATABASE");
        connection.Settings = TConnectionStringBuilder({PgConnectionKeys}).Read<PgSettings>("", pairs);
    }

    static std::string Ask(TPgSQLConnection& connection, std::string_view sql) {
        return QueryValue(connection.GetProtocol(), sql);
    }

    // Runs a statement as commands do.
    static void Run(TPgSQLConnection& connection, std::string_view sql) {
        // AddBegin has to come before Parse, so that a BEGIN left pending by StartWithNextRequest
        // reaches the server ahead of the statement in the same request.
        PgRequest request(connection.GetProtocol());
        connection.GetInternalTransaction().AddBegin(request);
        request.Parse("", sql);
        request.Bind();
        request.Execute("");
        request.Run();
    }

    void SetUp() override {
        ServerTest::SetUp();
        // A skip inside the base SetUp only returns from that function, so without this check the
        // code below would go on to connect.
        if (IsSkipped()) return;
        Configure(other);
        other.Connect();
        Run(other, "DROP TABLE IF EXISTS connection_test");
        // The deferred constraint lets a duplicate id pass the INSERT and fail at COMMIT.
        // FailedCommitEndsTheTransaction depends on this to get a commit that fails.
        Run(other, "CREATE TABLE connection_test (id int UNIQUE DEFERRABLE INITIALLY DEFERRED)");
        Configure(connection);
        connection.Connect();
    }

    std::string CountSeenByOther() { return Ask(other, "SELECT count(*) FROM connection_test"); }
    // The second argument makes the server wait up to 5000 ms for the process to end, so the next
    // use of connection meets a session that is gone and not one still shutting down. Nothing is
    // called on connection that would tell it about the loss.
    void EndSession() {
        const auto id = std::to_string(connection.GetProcessID());
        Ask(other, "SELECT pg_terminate_backend(" + id + ", 5000)");
    }

    TPgSQLConnection connection;
    TPgSQLConnection other;
};

TEST_F(ConnectionTest, SettingsReachTheServer) {
    Run(other, "DROP DATABASE IF EXISTS connection_test_latin1");
    // Only template0 may be copied with an encoding that differs from its own, and the C locale
    // goes with every encoding.
    Run(other, "CREATE DATABASE connection_test_latin1 ENCODING 'LATIN1' TEMPLATE template0 LC_COLLATE 'C' LC_CTYPE 'C'");
    const struct {
        const char* Keys;
        const char* Question;
        const char* Answer;
    } cases[] = {
        {"", "SHOW client_encoding", "UTF8"},
        {"Character Set=LATIN1", "SHOW client_encoding", "LATIN1"},
        {"Character Set=LATIN10", "SHOW client_encoding", "UTF8"},  // the server knows it, this driver does not
        {"Character Set=\"x'; SELECT 1; --\"", "SHOW client_encoding", "UTF8"},
        {"Database=connection_test_latin1", "SHOW client_encoding", "UTF8"},
        {"Database=connection_test_latin1;Schema=Größe", "SHOW search_path", "\"größe\""},
        {"", "SHOW search_path", "\"$user\", public"},
        {"Schema=a, \"B's \\ c\", Pg_Temp", "SHOW search_path", "a,\"B's \\ c\",pg_temp"},
        {"Host=::1;IP Version=ivIPv6", "SELECT family(inet_client_addr())", "6"},
        {"Host=localhost", "SELECT family(inet_client_addr())", "4"},
        {"User=login_trust;Password=", "SELECT current_user", "login_trust"},
    };
    for (const auto& [keys, question, answer] : cases) {
        // A new object for each pass also means that none still holds the LATIN1 database when it
        // is dropped below; the server refuses to drop a database in use.
        TPgSQLConnection one;
        Configure(one, keys);
        one.Connect();
        EXPECT_EQ(Ask(one, question), answer) << keys;
    }
    Run(other, "DROP DATABASE connection_test_latin1");
}

TEST_F(ConnectionTest, NothingIsAskedOfAnOrdinaryServer) {
    // pg_stat_activity shows the latest query text of a session. It is empty as long as none was
    // sent, so the first check proves that Connect ran no query, and the second that the view
    // would have shown one.
    const auto last = "SELECT query FROM pg_stat_activity WHERE pid = " + std::to_string(connection.GetProcessID());
    EXPECT_EQ(Ask(other, last), "");
    Run(connection, "SELECT 1");
    EXPECT_EQ(Ask(other, last), "SELECT 1");
}

TEST_F(ConnectionTest, SettingsChangeAnOpenSession) {
    const auto process = connection.GetProcessID();
    connection.SetSchema("pg_catalog");
    EXPECT_EQ(connection.GetCurrentSchema(), "pg_catalog");
    connection.SetSchema("");
    // An empty schema brings back the server's default path, "$user", public, which resolves to
    // public here.
    EXPECT_EQ(connection.GetCurrentSchema(), "public");
    connection.SetCharset("WIN1252");
    // Checks that the text is converted as well as announced. In WIN1252 the euro sign is one byte
    // and has length 1; its three UTF-8 bytes, sent under that encoding, would count as 3
    // characters.
    EXPECT_EQ(Ask(connection, "SELECT '€' || length('€')"), "€1");
    for (int i = 0; i < 2; ++i) {  // the first time a rollback undoes it
        if (i == 0) connection.GetInternalTransaction().StartTransaction();
        // The rollback of the first pass takes search_path back on the server. The second pass
        // sets the same name again and must really send it, so SetSchema cannot skip a value
        // merely because it was set before.
        connection.SetSchema("pg_catalog");
        if (i == 0) connection.GetInternalTransaction().Rollback();
    }
    EXPECT_EQ(connection.GetCurrentSchema(), "pg_catalog");
    // The same process ID means that none of these changes was made by reconnecting.
    EXPECT_EQ(connection.GetProcessID(), process);

    connection.SetProtocolVersion(TProtocolVersion::pvAuto);
    EXPECT_TRUE(connection.GetConnected());
    connection.SetProtocolVersion(TProtocolVersion::pv30);
    // Unlike pvAuto, asking for pv30 closes the session, so the next Connect is needed before
    // anything else can run.
    EXPECT_FALSE(connection.GetConnected());

    connection.Settings.ApplicationName = "naïve name";
    connection.Connect();
    // WIN1252 was set on the earlier session. Finding it here shows that SetCharset also keeps the
    // value for sessions opened later.
    EXPECT_EQ(Ask(connection, "SHOW client_encoding"), "WIN1252");
    EXPECT_EQ(connection.GetServerVersionFull().substr(0, 10), "PostgreSQL");
    // Position 11 is just behind "PostgreSQL" and its blank, where the short version number
    // starts.
    EXPECT_EQ(connection.GetServerVersionFull().substr(11, connection.GetServerVersion().size()), connection.GetServerVersion());
}

TEST_F(ConnectionTest, CodecSettingsFollowTheSession) {
    // A null ClientEncoding stands for the UTF8 that the session starts with.
    EXPECT_EQ(connection.GetCodecSettings().ClientEncoding, nullptr);
    Run(connection, "SET client_encoding TO 'LATIN1'");
    // The encoding was changed by plain SQL and not by SetCharset, so the connection must follow
    // what the server reports. The pointers are compared, which requires GetEncoding to return the
    // same object for the same code page.
    EXPECT_EQ(connection.GetCodecSettings().ClientEncoding, &Encoding::GetEncoding(28591));

    using enum TDateOrder;
    // The order tells how dates are written in the output, not what DateStyle says literally. ISO
    // is year first even with MDY, and the SQL style knows only day first or month first, so "SQL,
    // YMD" gives doMDY.
    const struct {
        const char* Value;
        TDateStyle Style;
        TDateOrder Order;
    } styles[] = {
        {"ISO, MDY", TDateStyle::dsISO, doYMD},       {"SQL, DMY", TDateStyle::dsSQL, doDMY},
        {"SQL, YMD", TDateStyle::dsSQL, doMDY},       {"Postgres, MDY", TDateStyle::dsPostgres, doMDY},
        {"German, DMY", TDateStyle::dsGerman, doDMY},
    };
    for (const auto& [value, style, order] : styles) {
        Run(connection, std::string("SET DateStyle TO ") + value);
        EXPECT_EQ(connection.GetCodecSettings().DateStyle, style) << value;
        EXPECT_EQ(connection.GetCodecSettings().DateOrder, order) << value;
    }
}

// Nothing that was asked to be encrypted may go out in the clear.
TEST_F(ConnectionTest, MissingTransportsFail) {
    // Even smPrefer is refused, although by its name a plain connection might do. Falling back
    // would send data unencrypted without a word to the caller.
    for (const auto* keys : {"Use SSL=True", "SSL Mode=smRequire", "SSL Mode=smVerifyFull", "SSL Mode=smPrefer", "Use SSH=True",
                             "Use Http=True", "Use SSL=True;Use Http=True"}) {
        TPgSQLConnection one;
        Configure(one, keys);
        EXPECT_THROW(one.Connect(), NotSupportedException) << keys;
        EXPECT_FALSE(one.GetConnected());
        // Ping does not try to connect by itself; after the failed Connect it reports a closed
        // connection.
        EXPECT_EQ(ErrorOf([&] { one.Ping(); }), "Operation is not allowed when the connection is closed");
    }
}

TEST_F(ConnectionTest, BeginTravelsWithTheNextStatement) {
    auto& transaction = connection.GetInternalTransaction();
    transaction.StartWithNextRequest();
    EXPECT_TRUE(transaction.GetInTransaction());
    // 'I' is the server's status for idle: the transaction exists only in the client until a
    // statement carries BEGIN along.
    EXPECT_EQ(connection.GetProtocol().TransactionStatus(), 'I');
    transaction.Rollback();  // of nothing
    EXPECT_FALSE(transaction.GetInTransaction());

    transaction.StartWithNextRequest();
    Run(connection, "INSERT INTO connection_test VALUES (1)");
    // With a transaction already open, this call joins it and does not fail, unlike
    // StartTransaction further down. Both rows stay invisible until the one Commit, so the count
    // goes from 0 to 2.
    transaction.StartWithNextRequest();
    Run(connection, "INSERT INTO connection_test VALUES (2)");
    EXPECT_EQ(CountSeenByOther(), "0");
    transaction.Commit();
    EXPECT_EQ(CountSeenByOther(), "2");
    EXPECT_FALSE(transaction.GetInTransaction());

    transaction.StartTransaction();
    Run(connection, "DELETE FROM connection_test");
    EXPECT_THROW(transaction.StartTransaction(), Exception);
    connection.Disconnect();
    EXPECT_FALSE(transaction.GetInTransaction());
    // Disconnecting gave up the open transaction, so the DELETE was undone and both rows are still
    // there.
    EXPECT_EQ(CountSeenByOther(), "2");
}

TEST_F(ConnectionTest, TransactionsHaveTheirLevelAndAccess) {
    using enum TVkIsolationLevel;
    // Answer lists the isolation level, read only and deferrable, in that order. ilIsolated and
    // ilSnapshot both become serializable, and only the deferrable flag tells them apart.
    const struct {
        TVkIsolationLevel Level;
        bool ReadOnly;
        const char* Answer;
    } cases[] = {
        {ilReadCommitted, false, "read committed off off"}, {ilReadUnCommitted, false, "read uncommitted off off"},
        {ilRepeatableRead, true, "repeatable read on off"}, {ilIsolated, true, "serializable on on"},
        {ilSnapshot, true, "serializable on off"},
    };
    auto& transaction = connection.GetInternalTransaction();
    for (const auto& [level, readOnly, answer] : cases) {
        transaction.IsolationLevel = level;
        transaction.ReadOnly = readOnly;
        transaction.StartTransaction();
        EXPECT_EQ(Ask(connection,
                      "SELECT concat_ws(' ', current_setting('transaction_isolation'), "
                      "current_setting('transaction_read_only'), current_setting('transaction_deferrable'))"),
                  answer);
        // The next pass needs this, since StartTransaction throws while a transaction is open.
        transaction.Rollback();
    }
    transaction.IsolationLevel = ilCustom;
    EXPECT_EQ(ErrorOf([&] { transaction.StartTransaction(); }), "Unsupported transaction isolation level");
    // The unsupported level is refused without leaving the object in a transaction.
    EXPECT_FALSE(transaction.GetInTransaction());
}

TEST_F(ConnectionTest, FailedCommitEndsTheTransaction) {
    auto& transaction = connection.GetInternalTransaction();
    transaction.StartTransaction();
    // The two equal ids are accepted here because the unique check is deferred; the error comes
    // from Commit. The server has then rolled back, so the object must forget the transaction
    // although Commit threw.
    Run(connection, "INSERT INTO connection_test VALUES (1), (1)");
    EXPECT_THROW(transaction.Commit(), EPgError);
    EXPECT_FALSE(transaction.GetInTransaction());

    transaction.StartWithNextRequest();
    Run(connection, "INSERT INTO connection_test VALUES (1)");
    // The row would count as 1 if the failed commit had left the object unable to begin or roll
    // back a new transaction.
    transaction.Rollback();
    EXPECT_EQ(CountSeenByOther(), "0");
}

TEST_F(ConnectionTest, CommitOfAFailedTransactionIsNoSuccess) {
    auto& transaction = connection.GetInternalTransaction();
    transaction.StartTransaction();
    Run(connection, "INSERT INTO connection_test VALUES (1)");
    // The division by zero puts the transaction into the failed state. The server answers a COMMIT
    // in that state with a successful ROLLBACK, so Commit must notice this and throw, or the
    // caller would believe that the row was stored.
    EXPECT_THROW(Run(connection, "SELECT 1 / 0"), EPgError);
    // A failed transaction refuses ordinary queries, yet the session itself is alive and must be
    // reported as such.
    EXPECT_TRUE(connection.CheckIsValid());
    EXPECT_THROW(transaction.Commit(), EPgError);
    EXPECT_FALSE(transaction.GetInTransaction());
    EXPECT_EQ(CountSeenByOther(), "0");
}

TEST_F(ConnectionTest, Savepoints) {
    auto& transaction = connection.GetInternalTransaction();
    EXPECT_EQ(ErrorOf([&] { transaction.Savepoint("a"); }), "Can't perform operation on inactive transaction");
    transaction.StartWithNextRequest();
    // The names need quoting of different kinds: a blank, a name already in quotes, one that would
    // end the statement and commit, and a reserved word. The first Savepoint also has to bring the
    // pending BEGIN, as the server accepts savepoints only within a transaction.
    for (const std::string name : {"Plain", "two words", "\"quoted\"\"\"", "a\"; COMMIT; --", "select"}) {
        transaction.Savepoint(name);
        Run(connection, "INSERT INTO connection_test VALUES (1)");
        transaction.RollbackToSavepoint(name);
        // Rolling back to a savepoint undoes the row but keeps the savepoint, so it can still be
        // released.
        transaction.ReleaseSavepoint(name);
    }
    transaction.Savepoint("Plain");
    // The server folds the unquoted name to plain. This succeeds only if Savepoint("Plain") folded
    // its name in the same way and did not quote it as it stood.
    Run(connection, "RELEASE SAVEPOINT plain");
    transaction.Commit();
    EXPECT_EQ(CountSeenByOther(), "0");
}

TEST_F(ConnectionTest, LostSessionIsReportedUntilTheNextConnect) {
    auto& transaction = connection.GetInternalTransaction();
    transaction.StartTransaction();
    Run(connection, "INSERT INTO connection_test VALUES (1)");
    EndSession();
    EXPECT_THROW(transaction.Commit(), EPgError);
    // Repeating the call must not turn the loss into success: the insert is gone, and the caller
    // has not reconnected yet.
    EXPECT_THROW(transaction.Commit(), EPgError);
    EXPECT_THROW(connection.Ping(), EPgError);
    // CheckIsValid answers false where Ping throws.
    EXPECT_FALSE(connection.CheckIsValid());

    connection.Connect();
    EXPECT_TRUE(connection.CheckIsValid());
    EXPECT_FALSE(transaction.GetInTransaction());

    // The answer to the statement that would have begun a transaction never came.
    transaction.StartWithNextRequest();
    // The session ends while BEGIN is still pending, so the server never sees it. Commit must fail
    // all the same, because the program believes that it is in a transaction.
    EndSession();
    EXPECT_THROW(Run(connection, "INSERT INTO connection_test VALUES (1)"), EPgError);
    EXPECT_THROW(transaction.Commit(), EPgError);
    EXPECT_EQ(CountSeenByOther(), "0");
}

TEST_F(ConnectionTest, ErrorHandlerReconnects) {
    std::vector<int> attempts;
    // The handler answers through reaction. The first call has Attempt 0 and sets port 1, so
    // reconnecting fails and the handler is called again with Attempt 1; that call restores PGPORT
    // and the session opens. FailOver then makes the outcome an EFailOver, and attempts holds 0
    // and 1.
    connection.OnError = [&](const std::exception&, ErrorReaction& reaction) {
        attempts.push_back(reaction.Attempt);
        // The first attempt to connect fails.
        connection.Settings.Port = attempts.size() == 1 ? 1 : std::stoi(ReadEnvironment("PGPORT"));
        reaction.Retry = reaction.FailOver = reaction.AllowRetry = true;
    };
    EndSession();
    try {
        try {
            connection.Ping();
            FAIL();
        } catch (const EPgError& error) {
            connection.ProcessPgError(error);
        }
    } catch (const EFailOver& failOver) {
        EXPECT_TRUE(failOver.AllowRetry);
    }
    EXPECT_EQ(attempts, (std::vector{0, 1}));
    EXPECT_TRUE(connection.CheckIsValid());

    int lost = 0;
    connection.OnConnectionLost = [&] { ++lost; };
    connection.OnError = [&](const std::exception&, ErrorReaction& reaction) {
        connection.Settings.Port = 1;
        // Port 1 never answers, so the tries end when Attempt reaches 2. OnConnectionLost has to
        // be called once, after giving up, and not for each failed try.
        reaction.Retry = reaction.Attempt < 2;
    };
    connection.Disconnect();
    connection.Settings.Port = 1;
    EXPECT_THROW(connection.Connect(), EPgError);
    EXPECT_EQ(lost, 1);
}

// What is repeated in the new session would be stored without the rest, however late that session comes.
TEST_F(ConnectionTest, NoPartOfATransactionIsSaidToBeRepeatable) {
    using Action = void (*)(TPgSQLConnection&);
    const Action none = [](auto&) {}, insert = [](auto&c) { c.ExecSQL("INSERT INTO connection_test VALUES (1)"); };
    const Action start = [](auto& c) { c.GetInternalTransaction().StartTransaction(); };
    // Before runs in the live session and Lost is what discovers its end. The handler sets
    // AllowRetry to true in every case, so a false MayRepeat means that the connection overrules
    // it. In "the second one" the first insert was still uncommitted and went down with the
    // session; repeating only the second would store one row of two. A BEGIN sent as text counts
    // just like StartTransaction.
    const struct {
        const char* Name;
        bool AutoCommit;
        Action Before, Lost;
        bool MayRepeat;
    } cases[] = {
        {"a statement alone", true, none, insert, true},
        {"the first statement", false, none, insert, true},
        {"the first query", false, none, [](auto& c) { c.OpenSQL("SELECT 1"); }, true},
        {"the second one", false, insert, insert, false},
        {"in a transaction", true, start, insert, false},
        {"after BEGIN", true, [](auto& c) { c.ExecSQL("BEGIN"); }, insert, false},
        {"after a commit", false, [](auto& c) { c.ExecSQL("SELECT 1"), c.GetInternalTransaction().Commit(); }, insert, true},
        {"after an error", true, [](auto& c) { c.ExecSQL("BEGIN"), ErrorOf([&] { c.ExecSQL("x"); }); }, insert, false},
        {"the start", true, none, start, true},
        {"a savepoint", true, start, [](auto& c) { c.GetInternalTransaction().Savepoint("s"); }, false},
        {"the commit", true, start, [](auto& c) { c.GetInternalTransaction().Commit(); }, false},
        {"COMMIT", false, insert, [](auto& c) { c.ExecSQL("COMMIT"); }, false},
        {"PREPARE TRANSACTION", false, insert, [](auto& c) { c.ExecSQL("PREPARE TRANSACTION 'x'"); }, false},
        {"a test of the session", false, insert, [](auto& c) { c.Ping(); }, false},
    };
    // Saved because the handler below overwrites Settings.Port.
    const int port = connection.Settings.Port;
    // With 2 failures, attempts 0 and 1 go to port 1 and attempt 2 gets through. The verdict on
    // repeating must be the same as when the first attempt succeeds.
    for (const int failures : {0, 2}) {  // to connect
        for (const auto& [name, autoCommit, before, lost, mayRepeat] : cases) {
            SCOPED_TRACE(std::string(name) + ", " + std::to_string(failures));
            // The handler of the previous pass must not take part in the preparation of this one.
            connection.OnError = nullptr;
            connection.AutoCommit = autoCommit;
            connection.Disconnect();
            connection.Connect();
            before(connection);
            EndSession();
            connection.OnError = [&](const std::exception&, ErrorReaction& reaction) {
                connection.Settings.Port = reaction.Attempt < failures ? 1 : port;
                reaction.Retry = reaction.FailOver = reaction.AllowRetry = true;
            };
            try {
                lost(connection);
                ADD_FAILURE();
            } catch (const EFailOver& error) {
                EXPECT_EQ(error.AllowRetry, mayRepeat);
            }
            EXPECT_FALSE(connection.GetInternalTransaction().GetInTransaction());
        }
    }
}

// The rows that were read are no whole result, and of a session that its owner has left nobody knows what it did.
TEST_F(ConnectionTest, NeitherRowsNorSharedSessionsGoOn) {
    const auto mayRepeat = [](auto action) {
        try {
            action();
        } catch (const EFailOver& error) {
            return error.AllowRetry;
        }
        ADD_FAILURE() << "no error";
        // Returning true makes the caller's EXPECT_FALSE fail too when the action ends without an
        // EFailOver.
        return true;
    };
    const auto reconnect = [](const std::exception&, ErrorReaction& reaction) {
        reaction.Retry = reaction.FailOver = reaction.AllowRetry = true;
    };
    connection.OnError = reconnect;
    // The first pass reads within a transaction, as AutoCommit is off; the second uses a held
    // cursor, which outlives its transaction. Neither may be repeated, since the rows already
    // handed out would come again.
    for (const bool isHeld : {false, true}) {
        TPgSQLRecordSet rows(connection);
        // Rows then arrive in portions, and 100000 are enough that reading must go back to the
        // server after the session has ended.
        rows.FetchAll = false;
        rows.WithHold = isHeld;
        rows.GetCommand().SetSQL("SELECT n FROM generate_series(1, 100000) n");
        connection.AutoCommit = isHeld;
        rows.Open();
        EndSession();
        EXPECT_FALSE(mayRepeat([&] {
            while (rows.GetNextRecord()) {
            }
        })) << isHeld;
    }
    connection.AutoCommit = true;
    connection.GetInternalTransaction().StartTransaction();
    TPgSQLConnection sharing;
    sharing.AssignConnect(connection);
    sharing.OnError = reconnect;
    EndSession();
    EXPECT_FALSE(mayRepeat([&] { connection.ExecSQL("SELECT 1"); }));
    // By now connection has moved to a new session and left the shared one. What happened there is
    // unknown to sharing, so it may not repeat its statement either.
    EXPECT_FALSE(mayRepeat([&] { sharing.ExecSQL("SELECT 1"); }));
    EXPECT_EQ(CountSeenByOther(), "0");
}

// Once for each call, also when that asks the server several times.
TEST_F(ConnectionTest, WhateverFindsTheSessionLostTellsTheHandler) {
    const std::pair<const char*, void (*)(TPgSQLConnection&)> actions[] = {
        {"Ping", [](auto& c) { c.Ping(); }},
        {"StartTransaction", [](auto& c) { c.GetInternalTransaction().StartTransaction(); }},
        {"Commit", [](auto& c) { c.GetInternalTransaction().Commit(); }},
        {"Rollback", [](auto& c) { c.GetInternalTransaction().Rollback(); }},
        {"Savepoint", [](auto& c) { c.GetInternalTransaction().Savepoint("s"); }},
        {"SetSchema", [](auto& c) { c.SetSchema("public"); }},
        {"GetCurrentSchema", [](auto& c) { c.GetCurrentSchema(); }},
        {"GetServerVersionFull", [](auto& c) { c.GetServerVersionFull(); }},
        {"CreateProcCall", [](auto& c) { TPgSQLCommand(c).CreateProcCall("pg_catalog.now"); }},
        {"Prepare",
         [](auto& c) {
             TPgSQLCommand command(c);
             command.SetSQL("SELECT 1");
             command.Prepare();
         }},
        {"DescribeByName", [](auto& c) { TPgType::DescribeByName(c, "int4"); }},
        {"ReadBlob", [](auto& c) { TPgSQLLargeObject(c, 1).ReadBlob(); }},
    };
    for (const auto& [name, action] : actions) {
        connection.Connect();
        // StartTransaction is the exception because it would throw in an open transaction before
        // meeting the lost session. Savepoint, on the other hand, needs one.
        if (std::string_view(name) != "StartTransaction") connection.GetInternalTransaction().StartTransaction();
        EndSession();
        int calls = 0;
        connection.OnError = [&](const std::exception&, ErrorReaction&) { ++calls; };
        EXPECT_THROW(action(connection), EPgError) << name;
        EXPECT_EQ(calls, 1) << name;
        // The handler refers to calls, which ends with this pass, so it must not stay for the next
        // Connect.
        connection.OnError = nullptr;
    }
}

TEST_F(ConnectionTest, TheHandlerHearsNothingOfASessionThatTheProgramHasLeft) {
    int calls = 0;
    connection.OnError = [&](auto&&...) { ++calls; };
    // The notice arrives before the error of the same statement, so the handler swaps the session
    // while Execute is still reading from the old one. The error must still reach the caller, but
    // it says nothing about the new session, so OnError stays silent.
    connection.OnNotice = [&](const TPgErrors&) {
        connection.Disconnect();
        connection.Connect();
    };
    TPgSQLCommand command(connection);
    command.SetSQL("DO $$BEGIN RAISE NOTICE 'x'; PERFORM 1 / 0; END$$");
    EXPECT_EQ(ErrorOf([&] { command.Execute(); }), "division by zero");
    EXPECT_EQ(calls, 0);
}

// Neither the statement that found the session lost nor the program, which rolls back after an error, undoes it.
TEST_F(ConnectionTest, WhatIsSetUpAfterReconnectingStays) {
    connection.AutoCommit = false;
    // Retry without FailOver reconnects, yet the statement still ends with its EPgError.
    connection.OnError = [](const std::exception&, ErrorReaction& reaction) { reaction.Retry = reaction.Attempt == 0; };
    // With AutoCommit off, this command could leave a transaction open, and a SET is undone when
    // its transaction rolls back. The search path survives the Rollback below only if the
    // connection has completed this work beforehand.
    connection.OnReconnected = [&] {
        TPgSQLCommand command(connection);
        command.SetSQL("SET search_path = pg_catalog");
        command.Execute();
    };
    EndSession();
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 1");
    EXPECT_THROW(rows.Execute(), EPgError);
    auto& transaction = connection.GetInternalTransaction();
    if (transaction.GetInTransaction()) transaction.Rollback();
    EXPECT_EQ(connection.GetCurrentSchema(), "pg_catalog");
}

TEST_F(ConnectionTest, CancelFromAnotherThread) {
    std::jthread canceller([&] {
        WaitForSleep(connection.GetProcessID());
        connection.CancelQuery();
    });
    // Both locks are held while the statement runs, as a busy thread would hold them. CancelQuery
    // must do without them, or it would wait until the 20 seconds are over.
    const std::lock_guard guard(connection.Mutex);
    const auto lock = connection.GetProtocol().Lock();
    try {
        Run(connection, "SELECT pg_sleep(20)");
        FAIL();
    } catch (const EPgError& error) {
        // 57014 is the SQLSTATE for a cancelled query.
        EXPECT_EQ(error.ErrorCode, "57014");
    }
    canceller.join();  // the server signals its process twice, and CancelQuery waits for that
    EXPECT_EQ(Ask(connection, "SELECT 42"), "42");
}

TEST_F(ConnectionTest, ForkedChildLeavesTheSessionAlone) {
    // The child gets a copy of the object and shares the parent's socket. Anything it wrote there,
    // even the goodbye of Disconnect, would disturb or end the parent's session.
    const pid_t child = fork();
    if (child == 0) {
        const bool refused = connection.IsInherited() && !connection.CheckIsValid() &&
                             ErrorOf([&] { connection.Ping(); }) == "The connection belongs to the parent process";
        // CancelQuery and Disconnect must leave the parent's session untouched; Connect then opens
        // one for the child alone.
        connection.CancelQuery();
        connection.Disconnect();
        connection.Connect();
        const bool works = Ask(connection, "SELECT 42") == "42";
        // _exit runs no destructors or exit handlers, so the child does not close inherited
        // objects such as other on its way out.
        _exit(refused && works ? 0 : 1);
    }
    // If fork or waitpid fails, status stays -1 and the check below fails.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Ask(connection, "SELECT 42"), "42");
}

TEST_F(ConnectionTest, ServesProgramsForAnyProvider) {
    TVkConnection& any = connection;
    any.ExecSQL("CREATE TEMP TABLE numbers (n int)");
    // OpenSQL returns null when the result has no rows.
    EXPECT_EQ(any.OpenSQL("SELECT * FROM numbers"), nullptr);
    const auto loader = any.NewLoader();
    loader->TableName = "numbers";
    loader->CreateColumnsFromTable();
    loader->Prepare();
    for (int row = 1; row < 4; ++row) loader->PutColumnData(0, row, row);
    loader->Finish();
    const auto command = any.NewCommand();
    command->SetSQL("UPDATE numbers SET n = 10 * n WHERE n = :n");
    auto& number = command->Params[0];
    // Items count from 0, so index 1 is the last of two and index 2 is out of range. Item 0 is
    // left unset and matches no row. Item 1 turns 3 into 30, so the sum is 1 + 2 + 30 = 33.
    number.SetArraySize(2);
    number.SetItemValue(1, 3);
    EXPECT_THROW(number.SetItemValue(2, 3), ERangeError);
    command->ExecuteBatch(2);
    const auto rows = any.OpenSQL("SELECT sum(n) FROM numbers");
    EXPECT_EQ(rows->GetFieldAsVariant(rows->Fields()[0], *rows->GetNextRecord()).ToText(), "33");
    EXPECT_GT(any.NewMetaData()->GetMetaDataKindsList().size(), 0U);
    EXPECT_FALSE(any.GetClientVersion().empty());
}

TEST_F(ConnectionTest, CopyOfSettingsOpensASessionOfItsOwn) {
    connection.SetSchema("pg_catalog");
    TPgSQLConnection copy;
    // TakeSettings copies how to connect, including the schema set on the open session, but not
    // the session itself, as the different process IDs show. AssignConnect does the opposite and
    // shares the session.
    copy.TakeSettings(connection);
    copy.Connect();
    EXPECT_EQ(copy.GetCurrentSchema(), "pg_catalog");
    EXPECT_NE(copy.GetProcessID(), connection.GetProcessID());
}

TEST_F(ConnectionTest, ConnectionsCanShareASession) {
    TPgSQLConnection guest;
    connection.GetInternalTransaction().StartTransaction();
    Run(connection, "INSERT INTO connection_test VALUES (1)");
    guest.AssignConnect(connection);
    EXPECT_EQ(guest.GetProcessID(), connection.GetProcessID());
    EXPECT_EQ(Ask(guest, "SELECT count(*) FROM connection_test"), "1");

    // Who comes later takes part in the transaction, and leaves its end to the others.
    guest.GetInternalTransaction().Rollback();
    guest.GetInternalTransaction().Commit();
    // 0 shows that the guest's Commit stored nothing; the 1 after the next Commit shows that its
    // Rollback undid nothing.
    EXPECT_EQ(CountSeenByOther(), "0");
    connection.GetInternalTransaction().Commit();
    EXPECT_EQ(CountSeenByOther(), "1");
    guest.Disconnect();
    EXPECT_EQ(Ask(connection, "SELECT 42"), "42");

    // Any other one may be ended by either of them, however it began.
    guest.AssignConnect(connection);
    // One row is committed already. Each of the eight passes adds the next number, so count is
    // both the new id and the expected number of rows.
    int count = 1;
    for (const bool asText : {false, true}) {
        for (auto* beginner : {&connection, &guest}) {
            for (auto* ender : {&connection, &guest}) {
                asText ? Run(*beginner, "BEGIN") : beginner->GetInternalTransaction().StartTransaction();
                Run(connection, "INSERT INTO connection_test VALUES (" + std::to_string(++count) + ")");
                ender->GetInternalTransaction().Commit();
                EXPECT_EQ(CountSeenByOther(), std::to_string(count));
                EXPECT_FALSE(beginner->GetInternalTransaction().GetInTransaction());

                // This transaction is ended by a textual COMMIT and a new one is begun, perhaps by
                // the other connection. The beginner's Rollback must act on what the session is in
                // now and not on its memory of the first, so the DELETE is undone and the count
                // stays.
                beginner->GetInternalTransaction().StartTransaction();
                Run(*beginner, "COMMIT");
                Run(*ender, "BEGIN");
                Run(connection, "DELETE FROM connection_test");
                beginner->GetInternalTransaction().Rollback();
                EXPECT_EQ(CountSeenByOther(), std::to_string(count));
            }
        }
    }

    // The session belongs to connection: the guest could leave without harm, but when the owner
    // leaves, the guest has lost it. The owner's new session is not passed on to the guest.
    connection.Disconnect();
    EXPECT_EQ(ErrorOf([&] { guest.Ping(); }), "The connection is lost");
    connection.Connect();  // to a session of its own
    EXPECT_EQ(ErrorOf([&] { guest.Ping(); }), "The connection is lost");
    connection.Disconnect();
    // Configure was never called for guest, so what it needs to connect must have come with
    // AssignConnect.
    guest.Connect();
    EXPECT_EQ(Ask(guest, "SELECT 42"), "42");
    EXPECT_FALSE(connection.GetConnected());
}

}  // namespace
