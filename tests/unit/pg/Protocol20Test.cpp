/*
 * Checks the client's side of the protocol 2.0, first against the script old_server.py, which
 * mostly answers a query with its own text, then through a bridge to a real server. The protocol
 * has no parameters, portals or transaction status, so the tests look at what the client does in
 * their place: it writes values into the SQL text and follows the transaction by itself. Fixtures
 * start the script first, read its port from the first line it prints and then connect.
 */
#include "pg/protocol/Protocol20.h"

#include <future>

#include "pg/protocol/FunctionCall.h"
#include "pg/session/Connection.h"
#include "records/pg/Copy.h"
#include "records/pg/RecordSet.h"
#include "runtime/Encoding.h"
#include "unit/net/Peer.h"
#include "unit/pg/ServerSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

class Protocol20Test : public testing::Test {
protected:
    void Connect(TPgSQLProtocol& session, const std::string& user, const std::string& password = "secretpw") const {
        auto plan = std::make_shared<TransportPlan>();
        plan->Host = "127.0.0.1";
        plan->Port = port_;
        plan->Timeout = 10;
        PgSettings login;
        login.Username = user;
        login.Password = password;
        login.Database = std::string(70, 'd');  // longer than its field
        login.ApplicationName = "has no place in this protocol";
        login.ProtocolVersion = TProtocolVersion::pv20;
        session.Connect(plan, login);
    }

    // The script answers with the text of the query, so the result shows what has arrived there
    // and come back.
    static std::string Ask(TPgSQLProtocol& session, std::string_view sql) { return QueryText(session, sql).GetValue(0, 0); }

    SupportProgram server_{"old_server.py"};
    // Members are initialised in the order of their declaration, so the script has to stand before
    // the port that is read from it.
    const int port_ = std::stoi(server_.ReadLine());
    TPgSQLProtocol session_;
};

TEST_F(Protocol20Test, LogsIn) {
    for (const std::string user : {"trust", "password", "crypt", "md5"}) {
        Connect(session_, user);
        EXPECT_EQ(Ask(session_, "SELECT 1"), "SELECT 1") << user;
        EXPECT_EQ(session_.GetProcessID(), 4711);
        // This user is not asked for a password, so a wrong one would do no harm.
        if (user == "trust") continue;
        EXPECT_EQ(ErrorOf([&] { Connect(session_, user, "wrong"); }), "password authentication failed") << user;
    }
}

TEST_F(Protocol20Test, KnowsWhatAServerOfTodayWouldTell) {
    Connect(session_, "trust");
    EXPECT_EQ(session_.MajorVersion, 8);
    EXPECT_EQ(session_.GetParameterStatus("datestyle"), "ISO, MDY");
    // Code page 28591 is ISO 8859-1. The é goes through it, but the euro sign below is not part of
    // it and needs the change to UTF8, which the client has to notice by itself.
    EXPECT_EQ(&session_.TextEncoding(), &Encoding::GetEncoding(28591));
    EXPECT_EQ(Ask(session_, "SELECT 'é'"), "SELECT 'é'");
    QueryText(session_, "SET client_encoding TO UTF8");
    EXPECT_TRUE(session_.TextEncoding().IsUtf8());
    EXPECT_EQ(Ask(session_, "SELECT 'é€'"), "SELECT 'é€'");
}

TEST_F(Protocol20Test, RowsWithNulls) {
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            for (std::span<const std::byte> row; rows.Next(row);) {
                // A row begins with a 16-bit count of values. ReadValue gives false for null,
                // shown as "-", so that an empty value, shown as nothing, can be told from it.
                WireReader reader(row), value;
                for (int count = reader.ReadInt16(); count > 0; --count) {
                    Text += reader.ReadValue(value) ? std::string(AsText(value.Rest())) + "," : "-,";
                }
                Text += ';';
            }
        }
        std::string Text;
    } rows;
    Connect(session_, "trust");
    PgRequest request(session_, rows);
    request.Query("nulls");
    request.Run();
    // Nine columns are one more than a byte has bits. The protocol marks nulls with one bit for a
    // column, so this needs a second byte.
    EXPECT_EQ(rows.Text, "1,-,,-,-,-,-,8,9,;-,-,-,-,-,-,-,-,-,;");

    const std::string large(3'000'000, 'x');
    EXPECT_EQ(Ask(session_, large).size(), large.size());
}

TEST_F(Protocol20Test, ErrorsAndTransactions) {
    Connect(session_, "trust");
    std::vector<std::string> notices;
    session_.OnNotice = [&](const TPgErrors& all) { notices.push_back(all.at(0).what()); };
    const auto status = [&](std::string_view sql) {
        // The error is dropped on purpose, as the status after it is what counts.
        ErrorOf([&] { QueryText(session_, sql); });
        return session_.TransactionStatus();
    };
    EXPECT_EQ(ErrorOf([&] { QueryText(session_, "fail"); }), "it failed: as told");
    EXPECT_EQ(notices, std::vector<std::string>{"it will fail: now"});
    EXPECT_EQ(ErrorOf([&] { QueryText(session_, ""); }), "No SQL statement provided");
    // The end of a query in this protocol does not tell the status, so these letters come from
    // what the client has seen: BEGIN gives T, an error within the transaction E, and going back
    // to a savepoint T again.
    EXPECT_EQ(status("SELECT 1"), 'I');
    EXPECT_EQ(status("BEGIN"), 'T');
    EXPECT_EQ(status("fail"), 'E');
    EXPECT_EQ(status("ROLLBACK TO SAVEPOINT s"), 'T');
    EXPECT_EQ(status("ROLLBACK"), 'I');
}

TEST_F(Protocol20Test, Cancels) {
    Connect(session_, "trust");
    // Taken before the query starts, because the session is busy in the other thread after that.
    const auto target = session_.GetCancelTarget();
    auto waiting = std::async(std::launch::async, [&] { return ErrorOf([&] { QueryText(session_, "sleep"); }); });
    // Running into the time limit is what is expected here: the query must still be waiting when
    // the request to cancel it is sent.
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    target->SendCancelRequest();
    EXPECT_EQ(waiting.get(), "canceling statement due to user request");
    EXPECT_EQ(Ask(session_, "SELECT 1"), "SELECT 1");
}

// The server sees texts only. Markers in literals and comments are none.
TEST_F(Protocol20Test, StatementsWithValues) {
    struct final : ResultHandler {
        void OnParameters(std::vector<std::uint32_t> types) override { Parameters = static_cast<int>(types.size()); }
        void OnRows(RowBatch& rows) override {
            // Skips the 2 bytes of the count and the 4 of the length, which leaves the text of the
            // single value.
            for (std::span<const std::byte> row; rows.Next(row);) Texts.emplace_back(AsText(row.subspan(6)));
        }
        int Parameters = -1;
        std::vector<std::string> Texts;
    } answers;
    Connect(session_, "trust");
    // Just $2, $1, the second $2 and the last $3 are markers; those in the literal, the comment
    // and the quoted name must stay as they are. That makes 3 parameters.
    const auto sql = "SELECT '$1', $2::text || $1 /* $3 */, \"$4\", $2, $3";
    {
        PgRequest request(session_, answers);
        request.Parse("", sql);
        request.DescribeStatement("");
        request.Run();
    }
    EXPECT_EQ(answers.Parameters, 3);

    const std::string values[]{"5", "it's a \\ é", "\1\2"};
    const std::int16_t formats[]{TextFormat, TextFormat, BinaryFormat};
    PgRequest request(session_, answers);
    request.Prelude("BEGIN");
    request.Parse("", sql);
    auto& out = request.BeginBind("", "", formats, 3);
    // The comparison of addresses picks out the second value, the one with an é, which has to be
    // in the encoding of the session. The others go in as they are.
    for (const auto& value : values) AppendValue(out, &value == &values[1] ? session_.TextEncoding().Encode(value) : value);
    request.EndBind();
    request.Execute("");
    request.BeginBind("", "", {}, 3);
    // A length of -1 stands for null and has no bytes behind it. It has to become the word NULL
    // without quotes.
    for (int i = 0; i < 3; ++i) out.AppendBE<std::int32_t>(-1);
    request.EndBind();
    request.Execute("");
    request.Run();
    ASSERT_EQ(answers.Texts.size(), 2u);
    // The quote and the backslash are doubled for the E'' form. The binary value becomes a bytea
    // literal with octal escapes, whose backslashes are doubled as well.
    EXPECT_EQ(
        session_.Decode(answers.Texts[0]),
        "SELECT '$1', E'it''s a \\\\ é'::text || '5' /* $3 */, \"$4\", E'it''s a \\\\ é', E'\\\\001\\\\002'::pg_catalog.bytea");
    EXPECT_EQ(answers.Texts[1], "SELECT '$1', NULL::text || NULL /* $3 */, \"$4\", NULL, NULL");
    EXPECT_EQ(session_.TransactionStatus(), 'T');
}

TEST_F(Protocol20Test, Copies) {
    struct final : ResultHandler {
        void OnCopyData(std::span<const std::byte> piece) override { Lines.emplace_back(AsText(piece)); }
        std::vector<std::string> Lines;
    } copied;
    Connect(session_, "trust");
    {
        TPgSQLCopyIn copy(session_, "COPY t FROM STDIN");
        copy.Write(AsBytes("1\tone\n2\ttwo\n"));
        copy.Finish();
    }
    {
        PgRequest request(session_, copied);
        request.Query("COPY t TO STDOUT");
        request.Run();
    }
    EXPECT_EQ(copied.Lines, (std::vector<std::string>{"1\tone\n", "2\ttwo\n"}));

    // Nobody has data for it.
    EXPECT_EQ(ErrorOf([&] { QueryText(session_, "COPY t FROM STDIN"); }),
              "COPY FROM STDIN finds no data here. Use executemany, or in C++ a loader");
    EXPECT_EQ(Ask(session_, "SELECT 1"), "SELECT 1");

    // What was sent cannot be taken back, so the session has to end.
    {
        TPgSQLCopyIn copy(session_, "COPY t FROM STDIN");
        // There is no Finish, so the copy is given up when it goes out of scope, with data already
        // on their way.
        copy.Write(std::vector<std::byte>(100000, std::byte{'\n'}));
    }
    EXPECT_EQ(ErrorOf([&] { Ask(session_, "SELECT 1"); }), ConnectionIsLost);
}

TEST_F(Protocol20Test, FunctionsAndNotifications) {
    Connect(session_, "trust");
    EXPECT_EQ(CallIntFunction(session_, 1, std::vector{-5, 6}), -5);
    // A null result of a function is not 0 but no value.
    EXPECT_EQ(CallFunction(session_, 2, {}), std::nullopt);
    std::string heard;
    session_.OnNotification = [&](const std::string& channel, std::int32_t process, const std::string& payload) {
        heard = channel + std::to_string(process) + payload;
    };
    QueryText(session_, "listen");
    // The notification has the process 99 and an empty payload, which adds nothing to the text.
    EXPECT_EQ(heard, "channel99");
}

// What the old protocol lacks, on a real server.
class Protocol20Bridge : public ServerTest {
protected:
    void SetUp() override {
        ServerTest::SetUp();
        if (IsSkipped()) return;
        // A test may call SetUp again: emplace then ends the old bridge and starts another, with a
        // port of its own, and the session is connected anew.
        bridge_.emplace("protocol20_bridge.py");
        auto plan = Plan();
        plan->Host = "127.0.0.1";
        plan->Port = port_ = std::stoi(bridge_->ReadLine());
        auto login = Login();
        login.Username = "login_trust";
        login.ProtocolVersion = TProtocolVersion::pv20;
        session_.Connect(plan, login);
        QueryText(session_, "CREATE TEMP TABLE t (a text)");
    }
    std::string Count() { return QueryValue(session_, "SELECT count(*) FROM t"); }

    // Writes down what happens in its order: r for a row, a dot for a portal that has more to
    // give, and the name of the command at its end.
    struct Counter final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            for (std::span<const std::byte> row; rows.Next(row);) Events += 'r';
        }
        void OnComplete(const CommandTag& tag) override { Events += tag.CommandName; }
        void OnSuspended() override { Events += '.'; }
        std::string Events;
    } counter_;
    std::optional<SupportProgram> bridge_;
    int port_ = 0;
    TPgSQLProtocol session_;
};

// The server would take what stands behind the end mark for a query.
TEST_F(Protocol20Bridge, DataAreNeverCommands) {
    QueryText(session_, "BEGIN");
    {
        TPgSQLCopyIn copy(session_, "COPY t FROM STDIN");
        // The second line has two backslashes before the dot, which is an escaped backslash and no
        // end mark. The last backslash and the dot of the next piece do form one, so it must be
        // found across the two calls.
        copy.Write(AsBytes("one\nC:\\\\.\ntwo\n\\"));
        copy.Write(AsBytes(".\n"));  // at the end it stands in many files
        copy.Finish();
    }
    EXPECT_EQ(Count(), "3");
    for (const std::string_view mark : {"\\.\n", "x\\.\n", "\\.\r"}) {
        // The copy before this has failed and may have ended the session, so each mark gets a new
        // one.
        SetUp();
        // If the mark ended the copy on the server, what follows it would be a complete query
        // message: the letter Q, the text and a zero.
        const auto data = "one\n" + std::string(mark) + "QSELECT lo_create(4711)" + std::string(1, '\0');
        EXPECT_NE(ErrorOf([&] {
                      TPgSQLCopyIn copy(session_, "COPY t FROM STDIN");
                      copy.Write(AsBytes(data));
                      copy.Finish();
                  }),
                  "");
        // Asked on another connection, as the bridged one may be lost. An object with this number
        // would mean that the data had been run as a query.
        EXPECT_EQ(QueryValue(*ServerTest::Connect(), "SELECT count(*) FROM pg_largeobject_metadata WHERE oid = 4711"), "0");
    }
}

TEST_F(Protocol20Bridge, PortalsAreReadInBlocks) {
    PgRequest request(session_, counter_);
    request.Prelude("BEGIN");
    request.Parse("", "SELECT * FROM generate_series(1, 5)");
    request.Bind("p");
    // Five rows in blocks of two: two rows and a stop, two rows and a stop, then one row and the
    // end.
    for (int i = 0; i < 3; ++i) request.Execute("p", 2);
    request.Run();
    EXPECT_EQ(counter_.Events, "rr.rr.rSELECT");
}

TEST_F(Protocol20Bridge, WhatIsGivenUpHasNoEffect) {
    for (const bool inTransaction : {false, true}) {
        if (inTransaction) QueryText(session_, "BEGIN");
        {
            // The request goes out of scope without Run. So many executions may already have been
            // sent in part, and their rows must not stay.
            PgRequest request(session_, counter_);
            request.Parse("", "INSERT INTO t VALUES (repeat('x', 100))");
            for (int i = 0; i < 5000; ++i) {
                request.Bind();
                request.Execute("");
            }
        }
        // Within a transaction of the caller the loss has to show, so it counts as failed and
        // needs the ROLLBACK. Outside of one nothing is left open.
        EXPECT_EQ(session_.TransactionStatus(), inTransaction ? 'E' : 'I');
        if (inTransaction) QueryText(session_, "ROLLBACK");
        EXPECT_EQ(Count(), "0");
    }
}

TEST_F(Protocol20Bridge, StatementsAreDescribedAndReadInBlocks) {
    TPgSQLConnection connection;
    connection.Settings.Host = "127.0.0.1";
    connection.Settings.Port = port_;
    connection.Settings.Username = "login_trust";
    connection.Settings.Database = Login().Database;
    connection.Settings.ProtocolVersion = TProtocolVersion::pv20;
    connection.Connect();
    const auto run = [&](const char* sql) {
        TPgSQLCommand command(connection);
        command.SetSQL(sql);
        command.Execute();
    };
    run("CREATE TEMP TABLE own AS SELECT i, 'x'::text AS t FROM generate_series(1, 9) i");

    TPgSQLCommand command(connection);
    // Ends in a comment, which would swallow anything put behind it on the same line.
    command.SetSQL("SELECT t, i FROM own WHERE i > :least -- in order");
    command.Prepare();
    ASSERT_EQ(command.GetColumns().size(), 2u);
    EXPECT_EQ(command.GetColumns()[1].Name, "i");

    // The last statement deletes the rows that the others read, so it has to stay last. PostgreSQL
    // accepts no such WITH in a cursor, so its rows have to be read in another way.
    for (const char* sql :
         {"SELECT * FROM own", "SELECT * FROM own FOR UPDATE", "WITH gone AS (DELETE FROM own RETURNING i) SELECT * FROM gone"}) {
        TPgSQLRecordSet rows(connection);
        rows.FetchAll = false;
        rows.FetchRows = 2;
        rows.GetCommand().SetSQL(sql);
        rows.Open();
        int count = 0;
        while (rows.GetNextRecord()) ++count;
        EXPECT_EQ(count, 9) << sql;
    }
}

// A server of today does not know the protocol any more, and its answer must be understood.
TEST(Protocol20, RefusedByTheServer) {
    if (ReadEnvironment("PGHOST").empty()) GTEST_SKIP() << "PGHOST is not set";
    auto plan = std::make_shared<TransportPlan>();
    plan->Host = ReadEnvironment("PGHOST");
    plan->Port = std::stoi(ReadEnvironment("PGPORT"));
    plan->Timeout = 10;
    PgSettings login;
    login.ProtocolVersion = TProtocolVersion::pv20;
    TPgSQLProtocol session;
    try {
        session.Connect(plan, login);
        FAIL();
    } catch (const EPgError& error) {
        // Compares the first 34 characters, up to the colon; what follows depends on the version
        // of the server.
        EXPECT_EQ(std::string_view(error.what()).substr(0, 34), "unsupported frontend protocol 2.0:");
    }
}

}  // namespace
