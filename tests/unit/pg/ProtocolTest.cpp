/*
 * Runs the protocol layer against a live server and checks both the answers and the state in which
 * the session is left. A request is built step by step on a PgRequest, goes out with Run, and its
 * answers come back as callbacks on a ResultHandler, which Recorder condenses into a short event
 * string for comparison. Tests that provoke a failure mostly follow it with a trivial query on the
 * same session, because an answer left unread would surface there. Fixture tests share one
 * session, opened anew for each test; only the parsing of command tags needs no server.
 */
#include "pg/protocol/Protocol.h"

#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "pg/protocol/EncodingNames.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/protocol/Trial.h"
#include "records/pg/Copy.h"
#include "runtime/Encoding.h"
#include "runtime/TimeLimit.h"
#include "unit/pg/ServerSession.h"

namespace {

// INSERT is the tag with two numbers: "INSERT 77 1" is OID 77 and one row, whereas the single
// number in "COPY 3" is a row count. Without a number the count is absent rather than zero, and
// "CREATE TABLE" keeps its first word only. The MERGE count does not fit into 32 bits.
TEST(CommandTags, NamesAndCounts) {
    struct Case {
        std::string_view Tag, Name;
        std::int64_t Oid;
        std::optional<std::int64_t> Rows;
    };
    for (const auto& [tag, name, oid, rows] : {Case{"INSERT 0 5", "INSERT", 0, 5}, Case{"INSERT 77 1", "INSERT", 77, 1},
                                               Case{"MERGE 5000000000", "MERGE", 0, 5000000000}, Case{"COPY 3", "COPY", 0, 3},
                                               Case{"CREATE TABLE", "CREATE", 0, {}}, Case{"BEGIN", "BEGIN", 0, {}}}) {
        const auto parsed = ParseCommandTag(tag);
        EXPECT_EQ(parsed.CommandName, name);
        EXPECT_EQ(parsed.LastInsertOID, oid) << tag;
        EXPECT_EQ(parsed.RowsAffected, rows) << tag;
    }
}

// Everything that a request may answer, in the order in which it came.
class Recorder : public ResultHandler {
public:
    // A small t with a number stands for the parameters, a capital T with a number for the result
    // fields. A completed command adds its name and a suspended portal adds an s, each followed by
    // a space, so "t1 T1 s SELECT " reads as a timeline.
    void OnParameters(std::vector<std::uint32_t> types) override { Events += "t" + std::to_string(types.size()) + " "; }
    void OnFields(const TPgSQLItemDescs& fields) override {
        Events += "T" + std::to_string(fields.size()) + " ";
        Fields = std::move(fields);
    }
    // Rows leave no mark in Events, so the expected strings do not depend on how many batches the
    // rows arrive in.
    void OnRows(RowBatch& rows) override {
        for (std::span<const std::byte> row; rows.Next(row);) {
            WireReader reader(row), value;
            // A row starts with its 16-bit column count, which has to be consumed before the first
            // value can be read.
            reader.ReadInt16();
            reader.ReadValue(value);
            FirstColumn.emplace_back(AsText(value.Rest()));
            Size += row.size();
        }
    }
    void OnCopyData(std::span<const std::byte> piece) override { Copied += AsText(piece); }
    void OnComplete(const CommandTag& tag) override {
        Events += tag.CommandName + " ";
        // Adds up over all commands of a request; a tag without a count adds nothing.
        Affected += tag.RowsAffected.value_or(0);
    }
    void OnSuspended() override { Events += "s "; }

    std::string Events;
    TPgSQLItemDescs Fields;
    std::vector<std::string> FirstColumn;
    std::string Copied;
    std::size_t Size = 0;
    std::int64_t Affected = 0;
};

// The value has to be appended between BeginBind and EndBind. A single format code applies to all
// parameters or all result columns, so the result comes back as text however many columns it has.
void BindText(PgRequest& request, std::string_view portal, std::string_view statement, std::string_view value) {
    AppendValue(request.BeginBind(portal, statement, {&TextFormat, 1}, 1), value);
    request.EndBind({&TextFormat, 1});
}

// Parse, Bind and Execute in one go, with one text parameter.
void Execute(TPgSQLProtocol& protocol, ResultHandler& handler, std::string_view sql, const std::string& value,
             std::string_view prelude = {}) {
    // Describing the portal instead of the statement reports the fields but no parameter types, so
    // Events starts with T, not t. The prelude has to be added before Parse to run ahead of the
    // statement.
    PgRequest request(protocol, handler);
    if (!prelude.empty()) request.Prelude(prelude);
    request.Parse("", sql);
    BindText(request, "", "", value);
    request.DescribePortal("");
    request.Execute("");
    request.Run();
}

class ProtocolTest : public ServerTest {
protected:
    // The base class may skip the test, for which no connection is attempted. Tests then do not
    // run, so their bodies may use protocol_ unchecked.
    void SetUp() override {
        ServerTest::SetUp();
        if (!IsSkipped()) protocol_ = Connect();
    }
    std::string Value(std::string_view sql) { return QueryValue(*protocol_, sql); }

    std::unique_ptr<TPgSQLProtocol> protocol_;
};

TEST_F(ProtocolTest, KnowsTheServer) {
    // Has to come before MajorVersion and MinorVersion are compared. The server's number packs
    // both: 160004 would be major 16 and minor 4.
    protocol_->ReadServerVersion();
    const int version = std::stoi(Value("SHOW server_version_num"));
    EXPECT_EQ(protocol_->MajorVersion, version / 10000);
    EXPECT_EQ(protocol_->MinorVersion, version % 10000);
    // The server reports this parameter as DateStyle, so the lookup must ignore case.
    EXPECT_EQ(protocol_->GetParameterStatus("DATESTYLE"), Value("SHOW datestyle"));
    EXPECT_EQ(std::to_string(protocol_->GetProcessID()), Value("SELECT pg_backend_pid()"));
    EXPECT_EQ(Value("SELECT application_name FROM pg_stat_activity WHERE pid = pg_backend_pid()"), "unit tests");
}

TEST_F(ProtocolTest, ExtendedQuery) {
    Recorder recorder;
    Execute(*protocol_, recorder, "SELECT $1::text || n AS name FROM generate_series(1, 100000) n", "row ", "BEGIN");
    // BEGIN ran first but has no entry here: answers to a prelude are kept from the handler.
    EXPECT_EQ(recorder.Events, "T1 SELECT ");
    EXPECT_EQ(recorder.Fields.at(0).Name, "name");
    ASSERT_EQ(recorder.FirstColumn.size(), 100000u);
    EXPECT_EQ(recorder.FirstColumn.front(), "row 1");
    EXPECT_EQ(recorder.FirstColumn.back(), "row 100000");
    // The open transaction is also needed below, since a portal does not outlive its transaction.
    EXPECT_EQ(protocol_->TransactionStatus(), 'T');

    // A described statement, read in blocks while the transaction keeps the portal.
    Recorder blocks;
    {
        PgRequest request(*protocol_, blocks);
        request.Parse("s", "SELECT * FROM generate_series(1, $1)");
        request.DescribeStatement("s");
        request.Run();
    }
    {
        PgRequest request(*protocol_, blocks);
        BindText(request, "p", "s", "3");
        // Asks for at most 2 of the 3 rows. The portal is suspended after 1 and 2, and the next
        // Execute continues with 3 and completes, which gives "s SELECT " at the end of the
        // events.
        request.Execute("p", 2);
        request.Run();
    }
    {
        PgRequest request(*protocol_, blocks);
        request.Execute("p", 2);
        request.Run();
    }
    EXPECT_EQ(blocks.Events, "t1 T1 s SELECT ");
    EXPECT_EQ(blocks.FirstColumn, (std::vector<std::string>{"1", "2", "3"}));

    // Nothing has to be sent at this point. The following query must still find the statement
    // gone, so the close has to go out ahead of it.
    protocol_->CloseStatementLater("s");
    EXPECT_EQ(Value("SELECT count(*) FROM pg_prepared_statements"), "0");
}

// Who has read enough of a portal lets go of its snapshot at once. The answer waits for whatever the session does next.
TEST_F(ProtocolTest, ClosedPortalsHoldNothing) {
    // A second session has to look, because asking through protocol_ would itself be the next step
    // and would collect the outstanding answers.
    const auto witness = Connect();
    const auto holds = [&] {
        return QueryValue(*witness, "SELECT backend_xmin IS NOT NULL FROM pg_stat_activity WHERE pid = " +
                                        std::to_string(protocol_->GetProcessID())) == "t";
    };
    Recorder recorder;
    // Each step is a different first use of the session while answers to the two closes are still
    // unread. Every one of them has to cope with these answers, even the request that is destroyed
    // without Run.
    const std::pair<std::string_view, std::function<void()>> nextSteps[]{
        {"a text", [&] { EXPECT_EQ(Value("SELECT 5"), "5"); }},
        {"a statement", [&] { Execute(*protocol_, recorder, "SELECT $1", "x"); }},
        {"a request that is given up", [&] { PgRequest(*protocol_, recorder).Parse("", "SELECT 1"); }},
        {"listening", [&] { EXPECT_FALSE(protocol_->Listen(0)); }},
        {"a new start", [&] { protocol_->StartAnew(); }},
    };
    for (const auto& [name, step] : nextSteps) {
        SCOPED_TRACE(name);
        QueryText(*protocol_, "BEGIN");
        for (const auto* portal : {"p", "q"}) {
            PgRequest request(*protocol_, recorder);
            request.Parse("", "SELECT relname FROM pg_class");
            request.Bind(portal);
            // Fetching only 2 rows leaves the portal suspended with its snapshot. With two
            // portals, closing just one would not be enough.
            request.Execute(portal, 2);
            request.Run();
        }
        EXPECT_TRUE(holds());
        protocol_->ClosePortalLater("p");
        protocol_->ClosePortalLater("q");
        // The loop leaves protocol_ alone on purpose: the closes must reach the server without any
        // further call on it.
        const Deadline deadline(20'000);
        while (holds() && deadline.Left() > 0) std::this_thread::yield();
        EXPECT_FALSE(holds());
        step();
        EXPECT_EQ(protocol_->TransactionStatus(), 'T');
        // The unnamed portal is left out, as the counting query may run in it.
        EXPECT_EQ(Value("SELECT count(*) FROM pg_cursors WHERE name <> ''"), "0");
        QueryText(*protocol_, "ROLLBACK");
    }
}

TEST_F(ProtocolTest, ValuesOfAnySize) {
    // A row message with one column has 11 bytes before the value: type, length, column count and
    // value length. Sizes 65520 to 65531 therefore make messages of 65531 to 65542 bytes, on both
    // sides of 65536. Three rows show that reading also resumes at the right byte after such a
    // value.
    for (const int size : {0, 1, 65520, 65521, 65522, 65529, 65530, 65531, 200000, 30000000}) {
        Recorder recorder;
        const std::string value(static_cast<std::size_t>(size), 'v');
        Execute(*protocol_, recorder, "SELECT $1::text FROM generate_series(1, 3)", value);
        EXPECT_EQ(recorder.FirstColumn, std::vector<std::string>(3, value)) << size;
    }
}

// Values that the server refuses cost nothing but the round trip, though it runs the statement in the same one when they are
// right. A text that it refuses ends the transaction.
TEST_F(ProtocolTest, ValuesAreTriedInsideATransaction) {
    // The cases build on each other. Rows 1, 2 and 3 are inserted on the way, so the SELECT finds
    // 2 and the last INSERT violates UNIQUE. Going back to savepoint start would drop these rows
    // but keep the table and the transaction.
    QueryText(*protocol_, "BEGIN; CREATE TEMP TABLE tried (id int UNIQUE); SAVEPOINT start");
    struct Case {
        std::string_view Sql, Value, Events;
        std::size_t Bound;
        bool Fails;
    };
    const std::string_view insert = "INSERT INTO tried VALUES ($1) RETURNING id";
    // Leading blanks are allowed in an integer, so this is a valid 3 in a very long parameter.
    const std::string longValue = std::string(200000, ' ') + "3";
    for (const auto& [sql, value, events, bound, fails] :
         {Case{"INSERT INTO missing VALUES ($1)", "1", "", 0, true}, Case{insert, "1", "t1 T1 INSERT ", 1, false},
          Case{insert, "x", "t1 T1 ", 0, true}, Case{"INSERT INTO tried VALUES ($1)", "x", "t1 ", 0, true},
          Case{insert, "2", "t1 T1 INSERT ", 1, false}, Case{insert, longValue, "t1 T1 INSERT ", 1, false},
          Case{"SELECT id FROM tried WHERE id = $1", "2", "t1 T1 SELECT ", 1, false}, Case{insert, "2", "t1 T1 ", 1, true}}) {
        SCOPED_TRACE(std::string(sql) + " " + std::string(value.substr(0, 9)));
        const auto changes = protocol_->CountChanges();
        Recorder recorder;
        PgRequest request(*protocol_, recorder);
        request.Parse("q", sql);
        request.DescribeStatement("q");
        // Savepoint s exists exactly while the values are bound. A refused value fails between the
        // two preludes and leaves s to return to; an error in Execute comes after s has been
        // released.
        request.Prelude("SAVEPOINT s");
        BindText(request, "p", "q", value);
        request.Prelude("RELEASE SAVEPOINT s");
        request.Execute("p");
        bool hasFailed = false;
        try {
            request.Run();
        } catch (const EPgError&) {
            hasFailed = true;
        }
        EXPECT_EQ(hasFailed, fails);
        EXPECT_EQ(recorder.Events, events);
        EXPECT_EQ(request.Bound(), bound);
        // A refusal means that the statement was parsed and described but its value was not bound.
        // A missing table gives no events, and the duplicate 2 was bound, so neither of them
        // counts.
        EXPECT_EQ(request.RefusedValues(), fails && bound == 0 && !events.empty());
        EXPECT_EQ(protocol_->TransactionStatus(), hasFailed ? 'E' : 'T');
        EXPECT_EQ(protocol_->CountChanges(), changes);
        // The next case uses the names q and p again. Closing a name that was never created, as
        // after the missing table, is no error in the protocol.
        protocol_->CloseStatementLater("q");
        protocol_->ClosePortalLater("p");
        // After a refused value s is still there and earlier rows survive. After other errors s is
        // missing or already released, so only start is left to go back to.
        if (hasFailed) QueryText(*protocol_, request.RefusedValues() ? "ROLLBACK TO SAVEPOINT s" : "ROLLBACK TO SAVEPOINT start");
    }
}

// Each of these fails in its own way, and the next statement must not notice.
TEST_F(ProtocolTest, ReadyAgainAfterEveryFailure) {
    class Failing : public Recorder {
        // Throws from inside the callback while most of the 200000 rows are still to come; they
        // have to be read and dropped before the session can be used again.
        void OnRows(RowBatch&) override { throw EConvertError("no such value"); }
    } failing;
    Recorder recorder;
    const auto simple = [&](std::string_view sql) { return [this, sql] { QueryText(*protocol_, sql); }; };
    struct Provoker {
        std::function<void()> Run;
        std::string_view Message;
    };
    // The failures differ in when they strike: before any row, after thousands of rows (n reaches
    // 50000), after a finished COPY, in the client's own callback, or while a request is still
    // being built.
    const Provoker provokers[]{
        {simple("SELEC 1"), "syntax error at or near \"SELEC\""},
        {simple(""), "No SQL statement provided"},
        {simple("SELECT 1 / (50000 - n), repeat('x', 100) FROM generate_series(1, 100000) n"), "division by zero"},
        {simple("COPY (SELECT 1) TO STDOUT; SELECT 1/0"), "division by zero"},
        {simple("CREATE TEMP TABLE copied (a int); COPY copied FROM STDIN"), NoDataToCopy},
        {simple("COPY pg_tables FROM STDIN"), NoDataToCopy},  // the server refuses by itself meanwhile
        {simple("DO $$ BEGIN FOR i IN 1..2000 LOOP RAISE NOTICE '%', repeat('n', 500); END LOOP; RAISE 'the end'; END $$"),
         "the end"},
        {[&] { Execute(*protocol_, failing, "SELECT $1::text FROM generate_series(1, 200000)", "x"); }, "no such value"},
        {[&] { Execute(*protocol_, recorder, "SELECT $1::int", "x"); }, "invalid input syntax for type integer: \"x\""},
        {[&] {
             // The request is abandoned inside a Bind, with one of two values appended and no
             // EndBind. Its destructor has to deal with that half-written message.
             PgRequest request(*protocol_, recorder);
             request.Parse("", "SELECT $1::text, $2::text");
             AppendValue(request.BeginBind("", "", {}, 2), "x");
             throw EConvertError("bad");
         },
         "bad"},
        {[&] {
             // The target and the process number are fetched here, before the query occupies the
             // session, so the other thread need not touch protocol_.
             const auto target = protocol_->GetCancelTarget();
             auto canceller = std::async(std::launch::async, [&, process = protocol_->GetProcessID()] {
                 // A cancel request that arrives while nothing is running has no effect, hence the
                 // wait. If the query throws, the future's destructor joins the thread before
                 // target goes away.
                 WaitForSleep(process);
                 target->SendCancelRequest();
             });
             QueryText(*protocol_, "SELECT pg_sleep(30)");
         },
         "canceling statement due to user request"},
    };
    int notices = 0;
    protocol_->OnNotice = [&](const TPgErrors& list) { notices += static_cast<int>(list.size()); };
    for (const auto& [run, message] : provokers) {
        try {
            run();
            ADD_FAILURE() << "no error: " << message;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), message);
        }
        EXPECT_EQ(Value("SELECT 42"), "42") << message;
    }
    // All of them come from the loop in the DO block. A smaller number would mean that notices
    // were lost while the error was being handled.
    EXPECT_EQ(notices, 2000);
}

TEST_F(ProtocolTest, RefusedQuestionsLeaveTheTransactionAsItWas) {
    struct final : ResultHandler {
    } nobody;
    // The states are idle, in a transaction, and in a failed transaction. TryRunning must report
    // the error as false, without throwing, and must neither open, end nor fail a transaction.
    for (const char status : {'I', 'T', 'E'}) {
        if (status != 'I') QueryText(*protocol_, "BEGIN");
        if (status == 'E') {
            EXPECT_THROW(QueryText(*protocol_, "SELECT 1 / 0"), EPgError);
        }
        EXPECT_FALSE(TryRunning(*protocol_, "SELECT 1 / 0", nobody));
        EXPECT_EQ(protocol_->TransactionStatus(), status);
        if (status != 'I') QueryText(*protocol_, "ROLLBACK");
    }
}

// The server passes over the end of such a request, and would wait for data for ever.
TEST_F(ProtocolTest, CopyWithoutDataNeverHangs) {
    Recorder recorder;
    PgRequest request(*protocol_, recorder);
    request.Prelude("CREATE TEMP TABLE copied (a int)");
    request.Parse("", "COPY copied FROM STDIN");
    request.Bind();
    // While a COPY waits for data the server ignores the Sync that ends an extended request. A
    // plain query has no such end to lose, which is why the COPY cases above leave a usable
    // session.
    request.Execute("");
    try {
        request.Run();
        FAIL();
    } catch (const EPgError& error) {
        EXPECT_STREQ(error.what(), NoDataToCopy);
    }
    // The session is given up here, not brought back into step.
    EXPECT_TRUE(protocol_->IsBroken());
}

TEST_F(ProtocolTest, LostSessionNeverReportsSuccess) {
    const auto killer = Connect();
    const auto pid = std::to_string(protocol_->GetProcessID());
    // Waits up to 5 seconds until the process has ended, so the query below meets a session that
    // is already gone.
    QueryText(*killer, "SELECT pg_terminate_backend(" + pid + ", 5000)");
    try {
        QueryText(*protocol_, "SELECT 42");
        FAIL();
    } catch (const EPgError& error) {
        // The first query still gets the server's own reason. Later ones only learn that the
        // connection is lost, and the second round shows that this state lasts.
        EXPECT_EQ(error.ErrorCode, "57P01") << error.what();
    }
    for (int i = 0; i < 2; ++i) {
        try {
            QueryText(*protocol_, "SELECT 42");
            FAIL();
        } catch (const EPgError& error) {
            EXPECT_STREQ(error.what(), "The connection is lost");
            EXPECT_TRUE(error.IsFatal());
        }
    }
    // The same object can be connected again after a loss.
    protocol_->Connect(Plan(), Login());
    EXPECT_EQ(Value("SELECT 42"), "42");
}

TEST_F(ProtocolTest, ForkedChildLeavesTheSessionAlone) {
    // Parent and child share one socket. Anything the child sent, even a farewell from the
    // destructor, would disturb or end the parent's session.
    const pid_t child = fork();
    if (child == 0) {
        bool refused = false;
        try {
            QueryText(*protocol_, "SELECT 42");
        } catch (const EPgError&) {
            refused = true;
        }
        protocol_.reset();
        // Leaves without exit handlers or the fixture's teardown, which belong to the parent. The
        // exit code is the only way to report the result.
        _exit(refused ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    // Stays -1 if waitpid fails, and is not 0 either if the child is killed by a signal.
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Value("SELECT 42"), "42");
}

TEST_F(ProtocolTest, TimeoutEndsTheSession) {
    // The limit is not passed to the queries; it applies for as long as this object lives.
    const TimeLimit limit(Deadline(1000));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(QueryText(*protocol_, "SELECT pg_sleep(60)"), EPgError);
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
    // Needs hardly any time by itself and must fail all the same.
    EXPECT_THROW(QueryText(*protocol_, "SELECT 42"), EPgError);
}

class ManyRowsTest : public ProtocolTest {
protected:
    // Inserts rows 1 to count; `value` may raise.
    void Insert(ResultHandler& handler, int count, const std::function<std::string(int)>& value) {
        // All rows go through the unnamed statement, parsed once, and each Bind replaces the
        // unnamed portal. The single Run makes them one implicit transaction: all rows stay or
        // none.
        PgRequest request(*protocol_, handler);
        request.Parse("", "INSERT INTO many (id, filler) VALUES ($1, repeat('f', 1000)) RETURNING id, filler");
        for (int i = 1; i <= count; ++i) {
            BindText(request, "", "", value(i));
            request.Execute("");
        }
        request.Run();
    }
    void SetUp() override {
        ProtocolTest::SetUp();
        if (!IsSkipped()) QueryText(*protocol_, "CREATE TEMP TABLE many (id int, filler text)");
    }
};

TEST_F(ManyRowsTest, AnswersAreReadAlongTheWay) {
    Recorder recorder;
    // Each row returns about 1000 bytes, some 50 MB in total. If the client only sent and did not
    // read meanwhile, both sides would end up waiting on full buffers.
    Insert(recorder, 50000, [](int i) { return std::to_string(i); });
    EXPECT_EQ(recorder.Affected, 50000);
    ASSERT_EQ(recorder.FirstColumn.size(), 50000u);
    for (int i = 0; i < 50000; ++i) ASSERT_EQ(recorder.FirstColumn[static_cast<std::size_t>(i)], std::to_string(i + 1));
}

TEST_F(ManyRowsTest, NothingIsLeftOfARequestThatFails) {
    Recorder recorder;
    // 9999 good rows precede the bad one, and the server has to undo them.
    EXPECT_THROW(Insert(recorder, 20000, [](int i) { return i == 10000 ? "x" : "1"; }), EPgError) << "refused by the server";
    EXPECT_EQ(Value("SELECT count(*) FROM many"), "0");
    const auto failing = [](int i) { return i == 10000 ? throw EConvertError("bad") : "1"; };
    // Here the exception comes from the client, before Run. Rows that may already be on their way
    // must not be committed when the request is destroyed.
    EXPECT_THROW(Insert(recorder, 20000, failing), EConvertError);
    EXPECT_EQ(Value("SELECT count(*) FROM many"), "0");
}

TEST_F(ProtocolTest, Copy) {
    QueryText(*protocol_, "CREATE TEMP TABLE loaded (a int, b text)");
    std::string data;
    for (int i = 0; i < 100000; ++i) data += std::to_string(i) + "\tsome text\n";
    {
        // The block ends the copy before the session is used for anything else.
        TPgSQLCopyIn copy(*protocol_, "COPY loaded FROM STDIN");
        copy.Write(AsBytes(data));
        EXPECT_EQ(copy.Finish().RowsAffected, 100000);
    }
    Recorder recorder;
    PgRequest request(*protocol_, recorder);
    request.Query("COPY loaded TO STDOUT");
    request.Run();
    EXPECT_EQ(recorder.Copied, data);

    { TPgSQLCopyIn(*protocol_, "COPY loaded FROM STDIN").Write(AsBytes(data)); }  // given up
    // The first line is no integer, so the server rejects the whole copy. The error may surface in
    // Write or in Finish, so both are inside the block.
    EXPECT_THROW(
        {
            TPgSQLCopyIn copy(*protocol_, "COPY loaded FROM STDIN");
            copy.Write(AsBytes("no number\n" + data));
            copy.Finish();
        },
        EPgError);
    // The constructor itself raises when the statement does not start a copy, either because it is
    // another command or because the table is missing.
    EXPECT_THROW(TPgSQLCopyIn(*protocol_, "SELECT 1"), EPgError);
    EXPECT_THROW(TPgSQLCopyIn(*protocol_, "COPY nowhere FROM STDIN"), EPgError);
    // Neither the copy destroyed without Finish nor the refused one has left a row.
    EXPECT_EQ(Value("SELECT count(*) FROM loaded"), "100000");
}

TEST_F(ProtocolTest, LargeObjects) {
    // Descriptors of large objects are only valid within a transaction.
    QueryText(*protocol_, "BEGIN");
    TPgSQLLargeObjectsAPI api(*protocol_);
    const auto id = api.LOCreate(0x60000);
    const auto descriptor = api.LOOpen(id, 0x60000);
    std::string data(100000, 'd');
    EXPECT_EQ(api.LOWrite(descriptor, AsBytes(data)), 100000);
    EXPECT_EQ(api.LOTruncate(descriptor, 70000), 0);
    EXPECT_EQ(api.LOSeek(descriptor, 10, 0), 10);
    Bytes read(80000);
    // From position 10 to the truncated end at 70000 there are 69990 bytes, although 80000 were
    // asked for. The position is then 70000.
    EXPECT_EQ(api.LORead(descriptor, read), 69990u);
    EXPECT_EQ(api.LOTell(descriptor), 70000);
    EXPECT_EQ(api.LOClose(descriptor), 0);
    EXPECT_EQ(api.LOUnlink(id), 1);
    // A missing object is reported as -1 instead of an exception.
    EXPECT_EQ(api.LOOpen(id, 0x20000), -1);
    EXPECT_EQ(api.LOUnlink(id), -1);
    QueryText(*protocol_, "ROLLBACK");
    EXPECT_EQ(Value("SELECT 42"), "42");
}

TEST_F(ProtocolTest, EncodingFollowsTheSession) {
    // Six characters but eight bytes in UTF-8, so the length shows that the server took the text
    // for characters.
    EXPECT_EQ(Value("SELECT length('größer')"), "6");
    // The encoding is changed by plain SQL, so the client has to pick it up from the server's
    // report. Callers go on using UTF-8.
    QueryText(*protocol_, "SET client_encoding = 'LATIN1'");
    EXPECT_EQ(Value("SELECT 'größer' || length('größer')"), "größer6");
    // LATIN1 lacks this character, so the conversion fails. The next query shows that the session
    // is none the worse.
    EXPECT_THROW(Value("SELECT '漢'"), EConvertError);
    EXPECT_EQ(Value("SELECT 42"), "42");
    QueryText(*protocol_, "RESET client_encoding");
    EXPECT_EQ(Value("SELECT '漢'"), "漢");
}

// What the server reads must be what was written, not something that looks like it.
TEST_F(ProtocolTest, ClientEncodingsCarryTheSameCharacters) {
    // Gives an empty string for bytes that are invalid in the encoding, so one bad sample does not
    // abort the whole comparison.
    QueryText(*protocol_, R"(CREATE FUNCTION pg_temp.meaning(hex text, encoding name) RETURNS text LANGUAGE plpgsql AS $$
        BEGIN RETURN convert_from(decode(hex, 'hex'), encoding); EXCEPTION WHEN OTHERS THEN RETURN ''; END $$)");
    std::u16string samples = u"漢字한글";
    // The ranges leave out surrogates, as each code unit is encoded alone. They also start above
    // ASCII, so no sample can be a quote or the blank that separates the list items.
    for (const auto& [first, last] : {std::pair(0x80, 0x6FF), {0x1E00, 0x1EFF}, {0x2000, 0x30FF}, {0xFB00, 0xFFFF}}) {
        for (int code = first; code <= last; ++code) samples += static_cast<char16_t>(code);
    }
    for (int number = 0; number < 45; ++number) {
        const auto name = Value("SELECT coalesce(pg_encoding_to_char(" + std::to_string(number) + "), '')");
        const auto* encoding = FindClientEncoding(name);
        // Skips numbers without an encoding, encodings that the client does not know, and
        // SQL_ASCII, which defines no characters beyond ASCII.
        if (!encoding || name == "SQL_ASCII") continue;
        std::string hex, characters;
        for (const char16_t code : samples) {
            const std::string character = EncodeUtf8({&code, 1});
            try {
                // Encode throws before anything is appended, so a character missing from the
                // encoding is left out of both lists and they stay in step.
                hex += BytesToHex(AsBytes(encoding->Encode(character))) + " ";
                characters += character + " ";
            } catch (const EConvertError&) {
            }
        }
        // Pairs each character with what the server made of its bytes and lists only the
        // differences, so a failure names the characters concerned.
        EXPECT_EQ(Value("SELECT coalesce(string_agg(c || ' is ' || m, ', '), '') FROM (SELECT c, pg_temp.meaning(h, '" + name +
                        "') AS m FROM unnest(string_to_array('" + hex + "', ' '), string_to_array('" + characters +
                        "', ' ')) AS u (h, c)) AS all_of_them WHERE m NOT IN (c, '')"),
                  "")
            << name;
    }
}

TEST_F(ProtocolTest, Notifications) {
    std::string received;
    protocol_->OnNotification = [&](const std::string& channel, std::int32_t, const std::string& payload) {
        received += channel + ":" + payload;
    };
    QueryText(*protocol_, "LISTEN news");
    // Nothing has been sent yet, so this has to return false after 10 ms instead of waiting on.
    EXPECT_FALSE(protocol_->Listen(10));
    // Comes from another session, which is closed again at the end of this line.
    QueryText(*Connect(), "NOTIFY news, 'from afar'");
    EXPECT_TRUE(protocol_->Listen(5000));
    EXPECT_EQ(received, "news:from afar");
}

}  // namespace
