/*
 * Runs record sets against a live PostgreSQL server and compares what they hand out with the
 * server's own answers, usually as text. A command gets its SQL and values, Execute or Open sends
 * it, a RowReader turns the incoming rows into a RecordStorage, and GetNextRecord walks through
 * that storage and fetches further blocks when FetchAll is off. Options of the set and the
 * connection are put in place before the run they are meant for. Many tests end with a plain
 * SELECT 1 on the same connection, because a failed, canceled or half read result must not leave
 * the session unusable. One test needs no server and feeds damaged rows straight to the RowReader.
 */
#include <future>
#include <random>
#include <thread>

#include "pg/statement/LargeObject.h"
#include "pg/statement/RowReader.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "records/filter/Condition.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// Gives these tests a suite of their own and adds nothing to the base. The expected strings rely
// on one text form: columns are separated by a comma, a row ends with a semicolon and NULL is a
// dash, so two rows may read "1,-;2,x;". When a text holds several statements, Run shows the rows
// of the last one.
class RecordSetTest : public StatementTest {};

// Integers are taken at the ends of their ranges, where a wrong width or sign shows at once. The
// text case mixes characters of one, two, three and four UTF-8 bytes.
TEST_F(RecordSetTest, ReadsEveryBuiltInType) {
    // Written by the server, read by the driver, and compared with the server's own text.
    const std::pair<const char*, const char*> cases[] = {
        {"(-32768)::int2", "-32768"},
        {"2147483647::int4", "2147483647"},
        {"(-9223372036854775808)::int8", "-9223372036854775808"},
        {"1.1::float4", "1.1"},
        {"0.1::float8", "0.1"},
        {"true", "True"},
        {"12.34::money", "12.34"},
        {"'é€😀'::text", "é€😀"},
        {"'ab'::varchar(5)", "ab"},
        {"'ab'::char(5)", "ab"},
        {"'{\"a\": 1}'::jsonb", "{\"a\": 1}"},
        {"'a'::\"char\"", "a"},
        {"'00112233-4455-6677-8899-aabbccddeeff'::uuid", "{00112233-4455-6677-8899-aabbccddeeff}"},
        {"timestamp '2024-02-29 12:34:56.789012'", "2024-02-29 12:34:56.789012"},
        {"array[1,2]", "{1,2}"},
        {"4294967295::oid", "4294967295"},
        {"null::int", "-"},
    };
    // Every statement runs twice with the same text. The second time the connection has met it
    // before, and that path must give the same value as the first.
    for (const auto& [sql, expected] : cases) {
        EXPECT_EQ(Run("SELECT " + std::string(sql)), std::string(expected) + ";") << sql;
        EXPECT_EQ(Run("SELECT " + std::string(sql)), std::string(expected) + ";") << sql << ", known";
    }
    // The plain date type has no place for infinity or for years before Christ. Such a value must
    // raise an error here and not turn into some other date. With date objects switched on,
    // further down, infinity is read.
    EXPECT_THROW(Run("SELECT timestamp 'infinity'"), EConvertError);
    EXPECT_THROW(Run("SELECT timestamp '0044-03-15 BC'"), EConvertError);

    TPgSQLRecordSet rows(connection);
    // An oid is unsigned. 4294967295 is the highest 32-bit number, so a reader that took it for a
    // signed int4 would show -1.
    rows.FieldOptions.OidAsInteger = true;
    rows.GetCommand().SetSQL("SELECT 4294967295::oid");
    rows.Execute();
    EXPECT_EQ(Show(rows), "4294967295;");

    // The types with objects of their own, in both formats: several statements bring texts.
    auto& options = connection.Settings.TypeOptions;
    // From here on these types arrive as objects, which can hold what the plain types cannot, such
    // as NaN and infinity. The setting belongs to the connection and so applies to the statements
    // that follow.
    options.PgDateTimeObjects = options.GeometricObjects = options.PgNumericObjects = true;
    const std::pair<const char*, const char*> objects[] = {
        {"-12345.678::numeric", "-12345.678"},
        {"'NaN'::numeric", "NaN"},
        {"date '1999-12-31'", "1999-12-31"},
        {"date 'infinity'", "infinity"},
        {"time '23:59:59.5'", "23:59:59.500000"},
        {"interval '1 year 2 days -3 seconds'", "1 year 2 days -00:00:03"},
        {"timestamptz '1999-12-31 23:59:59+00' AT TIME ZONE 'UTC'", "1999-12-31 23:59:59"},
        {"point(1.5,-2)", "(1.5,-2)"},
        {"path '[(0,0),(1,1)]'", "[(0,0),(1,1)]"},
        {"circle '<(1,2),3>'", "<(1,2),3>"},
    };
    for (const auto& [sql, expected] : objects) {
        EXPECT_EQ(Run("SELECT " + std::string(sql)), std::string(expected) + ";") << sql;
        EXPECT_EQ(Run("SELECT 1; SELECT " + std::string(sql)), std::string(expected) + ";") << sql << ", text";
    }
}

// However the rows come, they are the same. NULL is in every column once in a while.
TEST_F(RecordSetTest, AllWaysOfReadingGiveTheSameRows) {
    // Inside a transaction a result can stay open on the server between two fetches, which reading
    // in blocks depends on.
    connection.GetInternalTransaction().StartTransaction();
    // The counts surround the block size of 25: nothing, less than a block, exactly one, one row
    // more, exactly two, and many. A full last block is the delicate case, since its size does not
    // tell that the rows have ended.
    for (const int count : {0, 1, 24, 25, 26, 50, 3000}) {
        // NULL moves through the columns at different rates: the first is NULL for i = 3, 10, 17
        // and the second for i = 5, 10, 15, so row 10 has both. The text grows to 89 two-byte
        // characters and then starts again, which varies the row length. Quarters are exact in
        // binary, so the third column has no rounding to argue about.
        const auto sql =
            "SELECT nullif(i % 7, 3), CASE WHEN i % 5 > 0 THEN repeat('é', i % 90) END, i / 4.0::float8 FROM "
            "generate_series(1, " +
            std::to_string(count) + ") i";
        const auto expected = Run(sql);
        // No value contains a semicolon, so counting them counts the rows.
        EXPECT_EQ(std::ranges::count(expected, ';'), count);
        for (const bool uniDirectional : {false, true}) {
            TPgSQLRecordSet rows(connection);
            rows.FetchAll = false;
            rows.UniDirectional = uniDirectional;
            rows.GetCommand().SetSQL(sql);
            rows.Open();
            // Right after Open at most the first block may be there. If all 3000 rows had been
            // read, the loop below would prove nothing about blocks.
            EXPECT_LE(rows.GetRecordCount(), 25);
            std::string text;
            while (const auto* item = rows.GetNextRecord()) {
                for (const auto& field : rows.Fields()) {
                    const auto value = rows.GetFieldAsVariant(*field, *item);
                    // Builds the same text form that Run gives, with a comma before each field but
                    // the first, so that both strings can be compared directly.
                    text += (field->FieldNo > 1 ? "," : "") + (value.IsNull() ? "-" : value.ToText());
                }
                text += ';';
            }
            EXPECT_EQ(text, expected) << count << " rows" << (uniDirectional ? ", one way" : "");
            EXPECT_TRUE(rows.GetEof());
            EXPECT_EQ(Run("SELECT 1"), "1;");
        }
    }
}

// Sixty rows make blocks of 25, 25 and 10. The count query runs on the same connection after every
// row, so it also falls between two fetches of the open result and must not end or disturb it.
TEST_F(RecordSetTest, OtherStatementsRunBetweenBlocks) {
    connection.GetInternalTransaction().StartTransaction();
    Run("CREATE TEMP TABLE numbers AS SELECT i FROM generate_series(1, 60) i");
    TPgSQLRecordSet rows(connection);
    rows.FetchAll = false;
    rows.GetCommand().SetSQL("SELECT i FROM numbers ORDER BY i");
    rows.Open();
    int count = 0;
    while (rows.GetNextRecord()) {
        ++count;
        EXPECT_EQ(Run("SELECT count(*) FROM numbers"), "60;");
    }
    EXPECT_EQ(count, 60);

    // A portal that was left half read does not stand in the way of its table.
    rows.Close();
    // Opens the set again and reads nothing beyond what Open brings. PostgreSQL refuses ALTER
    // TABLE while a query of the same session still has the table in use, so the statement below
    // succeeds only if Close has ended the portal on the server.
    rows.Open();
    rows.Close();
    EXPECT_EQ(Failure("ALTER TABLE numbers ADD b int"), "no error: 0");
}

// Combines read-ahead counts below, at and above the block size with totals that end on a block
// border (25, 50) or just past one (26, 203 = 8 * 25 + 3). The rows must come complete and in
// order in all combinations.
TEST_F(RecordSetTest, ReadsAheadAnyNumberOfRows) {
    Run("BEGIN");
    for (const int ahead : {-1, 0, 1, 10, 25, 40, 1000}) {
        for (const int total : {25, 26, 50, 203}) {
            TPgSQLRecordSet rows(connection);
            rows.FetchAll = false;
            rows.UniDirectional = true;
            rows.ReadAheadCount = ahead;
            // Row i carries 700 * i characters, so row 203 has 142,100. Blocks of equal row count
            // thus differ widely in bytes, and the length also tells whether a text belongs to its
            // number.
            rows.GetCommand().SetSQL("SELECT i, repeat('x', i * 700) FROM generate_series(1, :total) i");
            SetValues(rows.GetCommand(), {total});
            rows.Execute();
            int number = 0;
            while (const auto* record = rows.GetNextRecord()) {
                ++number;
                // A one-way set keeps a single block. Rows read ahead must not show up in the
                // storage before their turn, even with a count of 1000.
                EXPECT_LE(rows.GetStorage()->Items.size(), 25u);
                EXPECT_EQ(record->Cells()[0].Integer, number);
                EXPECT_EQ(record->Cells()[1].Length, static_cast<std::uint32_t>(number) * 700);
            }
            EXPECT_EQ(number, total) << ahead;
        }
    }
    Run("ROLLBACK");
}

// Proves from outside when the server works. A second connection holds an advisory lock that rows
// 2 and 3 need but row 1 does not. If the set reads ahead, the server is already stuck on the lock
// after Execute. If it does not, the server waits for the client to ask.
TEST_F(RecordSetTest, TheServerWorksOnTheNextRowsMeanwhile) {
    TPgSQLConnection other;
    Open(other);
    const auto state =
        "SELECT coalesce(wait_event_type, '') FROM pg_stat_activity WHERE pid = " + std::to_string(connection.GetProcessID());
    for (const bool readsAhead : {true, false}) {
        Run("BEGIN");
        // This lock belongs to the session and not to a transaction, so it stays until it is
        // unlocked explicitly below.
        Run(other, "SELECT pg_advisory_lock(1)");
        TPgSQLRecordSet rows(connection);
        rows.FetchAll = false;
        rows.FetchRows = 1;
        // Zero still reads ahead here, while -1 turns it off.
        rows.ReadAheadCount = readsAhead ? 0 : -1;
        // The rows take the lock for their transaction. The ROLLBACK at the end of the round gives
        // it back, and without that the other connection would wait for it without end in the next
        // round.
        rows.GetCommand().SetSQL("SELECT CASE WHEN i > 1 THEN pg_advisory_xact_lock(1)::text END FROM generate_series(1, 3) i");
        rows.Execute();
        const std::string expected = readsAhead ? "Lock;" : "Client;";  // what the server waits for
        // The server needs a moment to reach the state, so it is asked up to 3000 times with 10 ms
        // between, about half a minute. The check after the loop decides, whether the state was
        // reached or the time ran out.
        for (int i = 0; i < 3000 && Run(other, state) != expected; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(Run(other, state), expected);
        // Has to come before the remaining rows are read, or the loop below would wait for a lock
        // that this same thread holds through the other connection.
        Run(other, "SELECT pg_advisory_unlock(1)");
        int count = 0;
        while (rows.GetNextRecord()) ++count;
        EXPECT_EQ(count, 3);
        Run("ROLLBACK");
    }
}

// An error in a block that was requested early must wait until the caller gets there. It may not
// spoil the rows before it, and it may not get lost.
TEST_F(RecordSetTest, ErrorInRowsReadAheadIsRaisedThere) {
    connection.GetInternalTransaction().StartTransaction();
    TPgSQLRecordSet rows(connection);
    rows.FetchAll = false;
    // Row 30 divides by 30 - 30 = 0. That is in the second block, so the first 25 rows are good.
    rows.GetCommand().SetSQL("SELECT 1 / (30 - i) FROM generate_series(1, 100) i");
    rows.Execute();
    for (int i = 0; i < 25; ++i) ASSERT_TRUE(rows.GetNextRecord());
    // The transaction has failed already, and nobody may think that it was committed.
    EXPECT_THROW(connection.GetInternalTransaction().Commit(), EPgError);
    // The failed Commit does not use up the error. Whoever asks for row 26 still gets the server's
    // own message, and the count stays at the 25 rows that really came.
    try {
        rows.GetNextRecord();
        ADD_FAILURE() << "no error";
    } catch (const EPgError& error) {
        EXPECT_STREQ(error.what(), "division by zero");
    }
    EXPECT_EQ(rows.GetRecordCount(), 25);
    EXPECT_EQ(Run("SELECT 1"), "1;");
}

// The first block is in memory and outlives the reconnect. Row 26 would have to come from a result
// that ended with the old session. Asking for it must raise an error, and the new session must not
// be left with an answer that nobody expects.
TEST_F(RecordSetTest, RowsReadAheadBelongToTheirSession) {
    TPgSQLConnection session;
    Open(session);
    TPgSQLRecordSet rows(session);
    rows.FetchAll = false;
    rows.GetCommand().SetSQL("SELECT i FROM generate_series(1, 100) i");
    Run(session, "BEGIN");
    rows.Execute();
    session.Disconnect();
    session.Connect();
    for (int i = 0; i < 25; ++i) ASSERT_TRUE(rows.GetNextRecord());
    EXPECT_THROW(rows.GetNextRecord(), EPgError);
    EXPECT_EQ(Run(session, "SELECT 1"), "1;");
}

// The server sends the first half of these rows and then thinks.
constexpr auto RowsWithPause =
    "SELECT i FROM generate_series(1, 4000) i UNION ALL SELECT 0 FROM pg_sleep(0.3) "
    "UNION ALL SELECT i FROM generate_series(1, 4000) i";

// Uses a RowReader without a record set. The query gives 4000 + 1 + 4000 = 8001 rows, and the
// pause in the middle gives the reader a reason to report rows before the result is complete.
TEST_F(RecordSetTest, HandsOutEarlyRowsInOrder) {
    auto rows = std::make_shared<RecordStorage>();
    RowReader reader(connection, {}, rows);
    std::size_t told = 0;
    std::int64_t sum = 0;
    // The reader reports a half-open range of indexes into the storage. Each range must begin
    // where the last one ended and hold at least 1000 rows, so a consumer can go on from its own
    // position without gaps or repeats. The rows are read inside the callback, so they must be
    // finished by then.
    reader.OnRowsReady = [&](std::size_t first, std::size_t last) {
        EXPECT_EQ(first, told);
        EXPECT_GE(last, first + 1000);
        for (; told < last; ++told) sum += rows->Items[told]->Cells()[0].Integer;
    };
    TPgSQLCommand command(connection);
    command.SetSQL(RowsWithPause);
    command.Execute(reader);
    EXPECT_GT(told, 0u);
    ASSERT_EQ(rows->Items.size(), 8001u);
    // What came after the last report is not announced. A consumer has to take that rest from the
    // storage when Execute returns.
    for (; told < rows->Items.size(); ++told) sum += rows->Items[told]->Cells()[0].Integer;
    // Both halves add up to 4000 * 4001 / 2 and the row in the middle adds 0, so together they
    // make 4000 * 4001 = 16,004,000.
    EXPECT_EQ(sum, 4000 * 4001);
}

TEST_F(RecordSetTest, ReadingCanBeBrokenOff) {
    TPgSQLRecordSet rows(connection);
    // The handler returns false, which by itself means to go on. The end therefore comes from
    // BreakFetch alone, called in the middle of reading. Unlike a handler that returns true, it
    // raises an error and leaves no rows.
    rows.OnCheckCancel = [&] {
        rows.BreakFetch();
        return false;
    };
    rows.GetCommand().SetSQL(RowsWithPause);
    try {
        rows.Execute();
        ADD_FAILURE() << "all rows were read";
    } catch (const Exception& error) {
        EXPECT_STREQ(error.what(), "Query opening was canceled during data fetching");
    }
    EXPECT_EQ(rows.GetRecordCount(), 0);
    EXPECT_EQ(Run("SELECT 1"), "1;");

    rows.GetCommand().SetSQL("SELECT pg_sleep(20)");
    // The process number is read while the lambda is created, in this thread. Read inside the
    // task, it would touch the connection while Execute is using it.
    auto canceled = std::async(std::launch::async, [&, process = connection.GetProcessID()] {
        WaitForSleep(process);
        rows.GetCommand().BreakExec();
    });
    EXPECT_THROW(rows.Execute(), EPgError);
    // Waits for the task before the session is used again, so that a late BreakExec cannot hit the
    // next statement. An exception from the task would come out here too.
    canceled.get();
    EXPECT_EQ(Run("SELECT 1"), "1;");
}

// The division fails at row 20,000, when the server has already had 19,999 good rows to send.
// Failure must report the error all the same, and the rest of the answer must be consumed so that
// SELECT 1 gets its own result. The repetition covers a text that has failed before.
TEST_F(RecordSetTest, ErrorAmongTheRowsLeavesTheSessionReady) {
    const auto sql = "SELECT 1 / (20000 - i) FROM generate_series(1, 30000) i";
    for (int attempt = 0; attempt < 3; ++attempt) {
        EXPECT_EQ(Failure(sql), "division by zero");
        EXPECT_EQ(Failure("SELECT 1"), "no error: 1;");
    }
}

// The storage is shared, and whoever holds it keeps its rows. Neither running the set again,
// closing it nor destroying it may change or free them.
TEST_F(RecordSetTest, RowsOutliveTheirRecordSet) {
    std::shared_ptr<RecordStorage> kept;
    {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT repeat('long text ', 1000) || i FROM generate_series(1, 500) i");
        rows.Execute();
        kept = rows.GetStorage();
        // The second run must fill a storage of its own instead of clearing the one that was
        // handed out.
        rows.Execute();
        rows.Close();
    }
    // Brings as much different text of about the same size. If the kept rows pointed into memory
    // that had been given back, it would probably be overwritten now.
    Run("SELECT repeat('something else ', 1000) || i FROM generate_series(1, 500) i");
    EXPECT_TRUE(kept->Items.at(499)->Cells()[0].Text().ends_with("long text 500"));
}

// Types of the user's own are looked up when they are met first, however the rows come.
TEST_F(RecordSetTest, ReadsTypesThatAppearedMeanwhile) {
    // Has to be set before the types are met, so that arrays and domains are read by their own
    // rules.
    connection.Settings.TypeOptions.VectorTypes = connection.Settings.TypeOptions.DomainTypes = true;
    connection.GetInternalTransaction().StartTransaction();
    Run("CREATE TYPE mood AS ENUM ('sad', 'glad'); CREATE DOMAIN age AS int4 CHECK (value > 0)");
    const auto values = "'glad'::mood, 7::age, array['sad'::mood], row(1, 'x')";
    // The first run gets the values from a text with two statements and the second from a single
    // one. The new types must be recognized both ways.
    EXPECT_EQ(Run("SELECT 1; SELECT " + std::string(values)), "glad,7,{sad},(1,x);");
    EXPECT_EQ(Run("SELECT " + std::string(values)), "glad,7,{sad},(1,x);");
    EXPECT_EQ(Run("SELECT :m::mood = 'sad'", {"sad"}), "True;");

    Run("CREATE TABLE pg_temp.people(m mood)");
    Run("INSERT INTO people VALUES ('sad')");
    // Two runs make this a statement that the connection knows before the column changes its type.
    Run("SELECT * FROM people");
    Run("SELECT * FROM people");
    Run("CREATE TYPE mood2 AS ENUM ('angry')");
    Run("ALTER TABLE people ALTER m TYPE mood2 USING 'angry'");
    // PostgreSQL refuses a prepared statement whose result type has changed, and inside a
    // transaction such an error would spoil everything after it. The new type must be shown
    // nevertheless.
    EXPECT_EQ(Run("SELECT * FROM people"), "angry;");
    connection.GetInternalTransaction().Rollback();
}

TEST_F(RecordSetTest, DescribesColumns) {
    TPgSQLRecordSet rows(connection);
    // Names must be unique without regard to case, so "A" and the second "a" get the numbers 1 and
    // 2 behind them. LIMIT 0 shows that the description does not depend on any row.
    rows.GetCommand().SetSQL(
        "SELECT 1 AS a, 'x'::varchar(20) AS \"A\", tableoid AS a, oid, ''::varchar(300) FROM pg_class LIMIT 0");
    rows.Prepare();
    ASSERT_EQ(rows.Fields().Count(), 5);
    EXPECT_EQ(rows.Fields()[1].Name, "A_1");
    // The length counts bytes: 20 characters with up to four bytes each.
    EXPECT_EQ(rows.Fields()[1].Length, 80);
    EXPECT_EQ(rows.Fields()[2].Name, "a_2");
    // An oid column is taken for a large object as long as OidAsInteger is not set.
    EXPECT_EQ(rows.Fields()[3].DataType, dtPgLargeObject);
    EXPECT_EQ(rows.Fields()[4].DataType, dtString);  // not a memo
    rows.Open();
    // An empty result is at its beginning and its end at once.
    EXPECT_TRUE(rows.GetEof());
    EXPECT_TRUE(rows.GetBof());
    rows.Close();
    // The fields were made by Prepare, so Close does not take them away.
    EXPECT_EQ(rows.Fields().Count(), 5);

    rows.GetCommand().SetSQL("SET application_name = 'x'");
    // SET brings no columns, so there is nothing to open.
    EXPECT_THROW(rows.Open(), Exception);
}

// A kept plan may change tables as long as the columns are called the same.
TEST_F(RecordSetTest, ColumnsComeFromThePresentTable) {
    const auto make = "CREATE TABLE swapped (a int PRIMARY KEY, b int)";
    TPgSQLConnection other;
    Open(other);
    Run(other, make);
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT a, b FROM swapped");
    // Repeats the statement so that its plan is kept before the table is replaced.
    for (int i = 0; i < 4; ++i) rows.Execute();
    Run(other, "DROP TABLE swapped");
    // The new table has the same name and columns but another number in the catalog. Anything
    // remembered under the old number would find no table any more.
    Run(other, make);
    rows.Execute();
    EXPECT_TRUE(rows.DescribeFieldOrigins("SELECT a, b FROM swapped").Fields.at(0).IsKey);

    // Nor does an answer from before the last run count, which nobody has taken.
    rows.StartExtFieldsInfo();
    // Counts the sessions that have finished the query for field details. The session that asks
    // has the same word in its own text, but it is active while it runs this and so does not count
    // itself.
    const auto answered = "SELECT count(*) FROM pg_stat_activity WHERE state = 'idle' AND query LIKE '%attidentity%'";
    for (int i = 0; i < 1000 && Run(other, answered) != "2;"; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // Swaps the two names by way of c. The field a now comes from the second column of the table.
    // The answer fetched before would still call that column b, so ActualName tells which answer
    // was used.
    Run(other, "ALTER TABLE swapped RENAME a TO c; ALTER TABLE swapped RENAME b TO a; ALTER TABLE swapped RENAME c TO b");
    rows.Execute();
    rows.DescribeFieldOrigins("SELECT a, b FROM swapped");
    EXPECT_EQ(rows.Fields()[0].ActualName, "a");
    Run(other, "DROP TABLE swapped");
}

// The numbers of tables and large objects mean others elsewhere.
TEST_F(RecordSetTest, RecordsBelongToTheirDatabase) {
    TPgSQLConnection shop;
    shop.Settings = connection.Settings;
    // Moves the shop connection to another database. shop2 is copied from shop1, so its tables and
    // large objects carry the same numbers. A lookup in the wrong database would therefore find
    // something plausible instead of failing, which is why the set itself has to notice.
    const auto open = [&](const std::string& database) {
        shop.Disconnect();
        if (database == "shop2") Run("CREATE DATABASE shop2 TEMPLATE shop1");  // refused while somebody is in shop1
        shop.Settings.Database = database;
        shop.Connect();
    };
    // Lists the key columns by name with a space after each, for example "item country ". It asks
    // the server afresh, so it only works in the database that the rows came from.
    const auto findKeys = [](TPgSQLRecordSet& rows) {
        std::string keys;
        rows.StartExtFieldsInfo();
        const auto& origins = rows.DescribeFieldOrigins();
        for (const auto& field : rows.Fields()) {
            if (origins[*field].IsKey) keys += field->Name + ' ';
        }
        return keys;
    };
    Run("CREATE DATABASE shop1");
    open("shop1");
    Run(shop, "CREATE TABLE prices (item int PRIMARY KEY, country int, label oid)");
    Run(shop, "INSERT INTO prices VALUES (1, 1, lo_from_bytea(0, 'one'))");
    TPgSQLRecordSet rows(shop), others(shop), blocks(shop);
    for (auto* set : {&rows, &others}) {
        set->GetCommand().SetSQL("SELECT * FROM prices");
        set->Open();
    }
    // The lookup must go to the database that the session is connected to and not to the name that
    // now stands in the settings.
    shop.Settings.Database = "nowhere";  // counts from the next Connect on
    EXPECT_EQ(findKeys(rows), "item ");

    // This set stays half read when the shop moves on. Its session in shop1 has to end with
    // Disconnect, or the copy to shop2 would be refused.
    blocks.FetchAll = false;  // on another session
    blocks.GetCommand().SetSQL("SELECT relname FROM pg_class");
    blocks.Open();
    // Only the reference is taken here. The content is asked for after the move, when the same
    // number means the copy in shop2.
    const auto label = rows.GetBlob(rows.Fields()[2], *rows.GetNextRecord());
    open("shop2");
    EXPECT_EQ(ErrorOf([&] { label.As<TPgSQLLargeObject>()->ReadBlob(); }), "The large object is in another database");
    // Makes the key differ between the databases. Had the old rows asked shop2, they would now
    // answer "item country " instead of raising the error.
    Run(shop, "ALTER TABLE prices DROP CONSTRAINT prices_pkey, ADD PRIMARY KEY (item, country)");
    const std::string refusal = "The records were read from another database";
    for (auto* set : {&rows, &others}) EXPECT_EQ(ErrorOf([&] { findKeys(*set); }), refusal);
    EXPECT_EQ(ErrorOf([&] { others.GetBlob(others.Fields()[2], *others.GetNextRecord()); }), refusal);
    // Reopening reads the rows from shop2, and from then on they belong there.
    rows.Close();
    rows.Open();
    EXPECT_EQ(findKeys(rows), "item country ");
    shop.Disconnect();
    // The name may well lead to the same server, but that cannot be told from the settings, so
    // rows from the former host are refused.
    shop.Settings.Host = "localhost";  // who knows which server that is
    shop.Connect();
    EXPECT_EQ(ErrorOf([&] { findKeys(rows); }), refusal);
    // PostgreSQL does not drop a database while somebody is connected to it.
    shop.Disconnect();
    Run("DROP DATABASE shop1");
    Run("DROP DATABASE shop2");
}

// LATIN1 has é, ü and ö but no euro sign. The conversion has to work for the statement, the
// parameter and the column name. A character without a counterpart is an error and not a question
// mark, and the session stays usable after it.
TEST_F(RecordSetTest, SpeaksOtherEncodings) {
    connection.SetCharset("LATIN1");
    EXPECT_EQ(Run("SELECT 'é' || :x AS \"ö\"", {"ü"}), "éü;");
    EXPECT_EQ(Run("SELECT 'é' || :x AS \"ö\"", {"ü"}), "éü;");
    EXPECT_THROW(Run("SELECT :x::text", {"€"}), EConvertError);
    EXPECT_EQ(Run("SELECT 1"), "1;");
}

// Whatever a server sends, a row is read or refused, and no byte outside it is touched. Needs the address sanitizer to see that.
TEST(RowReaderTest, SurvivesDamagedRows) {
    // Is never connected and only supplies the settings that the reader looks at.
    TPgSQLConnection connection;
    auto& options = connection.Settings.TypeOptions;
    options.PgDateTimeObjects = options.GeometricObjects = options.PgNumericObjects = true;
    // The lengths are given explicitly because a string made from a literal alone would end at its
    // first zero byte.
    const std::pair<std::uint32_t, std::string> values[] = {
        {oidInt4, std::string("\0\0\0\5", 4)},
        {oidText, "some text"},
        {oidNumeric, std::string("\0\2\0\0\0\0\0\2\0\1\0\2", 12)},
        {oidTimeStampTZ, std::string(8, '\1')},
        {oidPolygon, std::string("\0\0\0\1", 4) + std::string(16, '\2')},
        {oidPath, std::string("\1\0\0\0\1", 5) + std::string(16, '\2')},
        {oidInterval, std::string(16, '\0')},
        {oidUuid, std::string(16, '\7')},
        {oidJsonb, "\1{}"},
        {oidTimeTZ, std::string(12, '\0')},
    };
    TPgSQLItemDescs columns;
    ByteBuffer row;
    // Builds a DataRow message of the PostgreSQL protocol: the letter D, the length, the number of
    // columns, and then a length and the bytes for each value, with numbers in big-endian order.
    row.AppendBE<char>('D');
    row.AppendBE<std::int32_t>(0);
    row.AppendBE<std::int16_t>(static_cast<std::int16_t>(std::size(values)));
    for (const auto& [oid, value] : values) {
        columns.push_back({.Name = "c", .TypeOID = oid, .TypeModifier = -1, .FormatCode = BinaryFormat});
        row.AppendBE<std::int32_t>(static_cast<std::int32_t>(value.size()));
        row.Append(value);
    }
    // Fills in the length that was left at 0 above, now that the size is known. It counts itself
    // but not the letter in front, hence the 1 in both places.
    StoreBE<std::int32_t>(row.Data().data() + 1, static_cast<std::int32_t>(row.Size() - 1));

    auto storage = std::make_shared<RecordStorage>();
    RowReader reader(connection, {}, storage);
    // The fixed seed damages the same bytes in every run, so a failure can be repeated.
    std::mt19937 random(1);
    int refused = 0;
    for (int attempt = 0; attempt < 5000; ++attempt) {
        // Memory of just that size.
        std::vector<std::byte> damaged(row.Data().begin(), row.Data().end());
        // Replaces up to three bytes and leaves every fourth row whole. The first five bytes, the
        // letter and the length of the message, stay as they are, so the damage lies in the column
        // count, the value lengths and the values.
        for (int i = 0; i < attempt % 4; ++i) damaged[5 + random() % (damaged.size() - 5)] = static_cast<std::byte>(random());
        // Starts the reader anew for each row, since the one before may have ended in an exception
        // halfway.
        reader.Describe(columns);
        try {
            RowBatch batch(damaged);
            reader.OnRows(batch);
        } catch (const Exception&) {
            ++refused;
        }
        // The very first row is undamaged and must be accepted. Otherwise the test would only
        // count refusals of a row that was built wrongly.
        EXPECT_TRUE(attempt > 0 || refused == 0);
    }
    // Damage to a length or to the count must be noticed often enough. As 1250 of the 5000 rows
    // are whole, no more than 3750 can be refused for a reason, and the upper limit catches a
    // reader that refuses good rows as well.
    EXPECT_GT(refused, 250);
    EXPECT_LT(refused, 4000);
}

// The set sorts in memory and must arrive at the order of ORDER BY. The values are chosen to sit
// close together: 9007199254740993 and 9007199254740992 become equal as doubles, and a month
// counts as 30 days, between 29 and 31.
TEST_F(RecordSetTest, SortsLikeTheServer) {
    const std::pair<const char*, const char*> cases[] = {
        {"numeric", "'10','9','-1.5','-1.50001','NaN','1e30','0','12345678901234567890.1','12345678901234567890.2'"},
        {"money", "'90071992547409.94','90071992547409.93','9','-10'"},
        {"int8", "'9007199254740993','9007199254740992','-1'"},
        {"float8", "'NaN','-Infinity','1.5','-2'"},
        {"date", "'2021-03-04','infinity','1850-01-01','0044-03-15 BC'"},
        {"time", "'23:59','00:00:00.000001','24:00'"},
        {"timestamp",
         "'2021-03-04 01:02','infinity','20000-01-01','0044-03-15 BC','0045-03-15 BC','200000-01-01','-infinity','1850-01-01 "
         "06:00','1850-01-01 18:00'"},
        {"timestamptz", "'2021-03-04 01:02+03','2021-03-04 01:02','1999-01-01 00:00-05'"},
        {"interval",
         "'1 month','29 days','31 days','1 day -1 hour','23:30','300000 years','-1 day','2562047788:00:54.775807','1 day 0.1 "
         "s','24:00:00.2'"},
        {"uuid", "'00112233-4455-6677-8899-aabbccddeeff','ffffffff-4455-6677-8899-aabbccddeeff'"},
        {"bytea", "'\\x00ff','\\x00','\\xff'"},
        {"boolean", "true,false"},
        {"text", "'b','B','a','é'"},
    };
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.GeometricObjects = options.PgNumericObjects = asObjects;
        for (const auto& [type, values] : cases) {
            // Numbers the values by their place in the array and adds a NULL, which PostgreSQL
            // puts first in descending order.
            const std::string source =
                " FROM unnest(array[" + std::string(values) + ",null]::" + type + "[]) WITH ORDINALITY AS t (v, number)";
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT number, v" + source);
            rows.SetIndexFieldNames("v BIN DESC");
            rows.Execute();
            std::string order;
            while (const auto* record = rows.GetNextRecord()) {
                // Only the number is read, not the value. Infinity and dates before Christ cannot
                // be converted without objects, yet they still have to sort correctly.
                order += rows.GetFieldAsVariant(rows.Fields()[0], *record).ToText() + ';';
            }
            // BIN compares texts by their bytes. The server does so only with the C collation and
            // would otherwise follow the language of the database.
            const char* collation = std::string_view(type) == "text" ? " COLLATE \"C\"" : "";
            EXPECT_EQ(order, Run("SELECT number" + source + " ORDER BY v" + collation + " DESC")) << type << asObjects;
        }
    }

    Run("CREATE TYPE pg_temp.place AS (floor int, door text)");
    connection.Settings.TypeOptions.CompositeTypes = true;
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT v::pg_temp.place FROM (VALUES ('(1,b)'), ('(2,a)'), (NULL), ('(1,a)')) t (v)");
    rows.Open();
    // Here the order is set after Open, so rows that are already loaded must be sorted again.
    rows.SetIndexFieldNames("v DESC");
    std::string order;
    while (const auto* record = rows.GetNextRecord()) order += rows.GetFieldAsVariant(rows.Fields()[0], *record).ToText() + ";";
    // Members are compared from left to right: the floor decides first and the door only between
    // equal floors. NULL comes first and gives an empty text, since ToText is used here without
    // the dash.
    EXPECT_EQ(order, ";(2,a);(1,b);(1,a);");
}

// A text of a program means the same beside a field as it would in a statement.
TEST_F(RecordSetTest, ComparesValuesWithTexts) {
    auto& options = connection.Settings.TypeOptions;
    options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = true;
    // Each case has a type, a text for the value itself, often in another spelling than the
    // server's, and a text for a different value.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"uuid", "00112233-4455-6677-8899-AABBCCDDEEFF", "00112233-4455-6677-8899-aabbccddeefe"},
        {"numeric", "9.50", "10"},
        {"date", "2024-02-29", "10000-01-01"},
        {"time", "09:30", "10:00"},
        {"timestamptz", "2024-01-02 03:04:05", "2024-01-02 10:00"},
        {"interval", "30 days", "31 days"},
        {"point", "( 1, 2 )", "(3,4)"},
        {"int4[]", "{1, 2}", "{3}"},
        {"oid", "4294967294", "4294967295"},
    };
    for (const auto& [type, text, other] : cases) {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL(std::string("SELECT '") + text + "'::" + type);
        rows.Open();
        const auto& field = rows.Fields()[0];
        const auto& value = rows.GetCell(field, *rows.GetNextRecord());
        const auto compare = [&](const char* key) {
            Cell cell;
            cell.SetSlice(key);
            const int order = rows.InternalCompareFieldValue(cell, dtString, value, field.DataType, {});
            // With the sides exchanged the result must be the exact opposite, or sorting and
            // searching would depend on which side the text stands.
            EXPECT_EQ(rows.InternalCompareFieldValue(value, field.DataType, cell, dtString, {}), -order) << type;
            return order;
        };
        EXPECT_EQ(compare(text), 0) << type;
        // The other value is greater, except for the uuid, which ends in fe instead of ff.
        // Compared as mere texts, "10" would come before "9.50" and the year 10000 before 2024, so
        // the text has to be converted to the type of the field first.
        EXPECT_EQ(compare(other), std::string_view(type) == "uuid" ? -1 : 1) << type;
    }
}

TEST_F(RecordSetTest, FiltersLikeTheServer) {
    // All columns follow from i, so each condition can be worked out by hand: n * 8 = 33 finds row
    // 33, and big = 9000000000 finds row 3 and does not fit into 32 bits.
    Run("CREATE TEMP TABLE items AS SELECT i, i::numeric / 8 AS n, i * 0.5::float8 AS f, 'name ' || i AS t, "
        "date '2020-01-01' + i AS d, timestamp '2020-01-01 12:00:00.5' + i * interval '7 hours' AS ts, i % 2 = 0 AS b, "
        "lpad(to_hex(i), 32, '0')::uuid AS u, i * 3000000000 AS big FROM generate_series(1, 100) i");
    // Row 101 is NULL in every column but i. A comparison with NULL is not true, so among the
    // conditions on the other columns only t IS NULL may find this row.
    Run("INSERT INTO items (i) VALUES (101)");
    // Each text has to be valid both as a filter of the set and as a WHERE clause, because it is
    // used unchanged in both places.
    const char* filters[] = {"i > 50 AND i <= 60",
                             "i NOT BETWEEN 5 AND 95",
                             "n > 10.5",
                             "n * 8 = 33",
                             "f >= 12.5 OR f < 1",
                             "t LIKE '%_5'",
                             "t IS NULL",
                             "UPPER(t) = 'NAME 8'",
                             "d > '2020-03-01' AND d < '2020-03-05'",
                             "d IN ('2020-02-01', '2020-02-03')",
                             "ts = '2020-01-01 19:00:00.5'",
                             "b AND i < 10",
                             "u = '00000000-0000-0000-0000-00000000000A'",
                             "u IN ('{00000000-0000-0000-0000-00000000000a}', '00000000-0000-0000-0000-00000000000B')",
                             "big = 9000000000"};
    for (const bool asObjects : {false, true}) {
        connection.Settings.TypeOptions.PgDateTimeObjects = connection.Settings.TypeOptions.PgNumericObjects = asObjects;
        for (const std::string filter : filters) {
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT * FROM items ORDER BY i");
            rows.SetFilterText(filter, {.ExactMatch = true});
            rows.Open();
            std::string numbers;
            while (const auto* record = rows.GetNextRecord()) numbers += std::to_string(record->Cells()[0].Integer) + ";";
            // Both sides are ordered by i, so the comparison shows missing and surplus rows alike.
            EXPECT_EQ(numbers, Run("SELECT i FROM items WHERE " + filter + " ORDER BY i")) << filter << asObjects;
        }
    }
}

// The filter passes nothing in the first four blocks. GetNextRecord therefore has to go on
// fetching until a row fits and must not take a block without matches for the end.
TEST_F(RecordSetTest, FiltersAndSortsBlocks) {
    Run("BEGIN");
    TPgSQLRecordSet rows(connection);
    rows.FetchAll = false;
    rows.UniDirectional = true;
    rows.GetCommand().SetSQL("SELECT i, i::numeric / 4 AS n, date '2021-01-01' + i AS d FROM generate_series(1, 200) AS i");
    rows.SetFilterText("n > 25 AND d < '2021-05-01'");
    rows.Execute();
    int count = 0;
    while (rows.GetNextRecord()) ++count;
    // n > 25 needs i > 100, and 2021-01-01 plus 120 days is already 2021-05-01, so i = 119 is the
    // last.
    EXPECT_EQ(count, 19);  // 101 to 119
    // A one-way set keeps one block at a time, and no order can be made from that.
    EXPECT_THROW(rows.SetIndexFieldNames("i DESC"), Exception);
    rows.UniDirectional = false;
    rows.SetIndexFieldNames("i DESC");
    rows.Execute();
    // The greatest number comes late in the result. For it to be first, everything has to be read
    // and sorted before a row is handed out, although FetchAll is off.
    EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetNextRecord()).ToInt64(), 119);
    EXPECT_EQ(rows.GetRecordCount(), 19);
    Run("ROLLBACK");
}

// Without a transaction, and across its end, the rows still come block by block.
TEST_F(RecordSetTest, ReadsBlocksThatOutlastTheTransaction) {
    Run("CREATE TEMP TABLE locked AS SELECT 1 AS i");
    // The first round has no transaction at all. The second begins one and commits it in the
    // middle, which an ordinary cursor would not survive, so WithHold is set for it.
    for (const bool inTransaction : {false, true}) {
        if (inTransaction) connection.GetInternalTransaction().StartTransaction();
        TPgSQLRecordSet rows(connection);
        rows.FetchAll = false;
        rows.FetchRows = 1000;
        rows.WithHold = inTransaction;
        rows.GetCommand().SetSQL("SELECT i, i / 4.0 AS q, :t || i AS t FROM generate_series(1, :n::int) AS i");
        // The quote in the value would break a statement that pasted it in carelessly. The total
        // gives 100 full blocks of 1000 and a last one of 500.
        SetValues(rows.GetCommand(), {"a'", 100'500});
        rows.Open();
        std::int64_t sum = 0;
        for (int count = 1; const auto* record = rows.GetNextRecord(); ++count) {
            sum += rows.GetFieldAsVariant(rows.Fields()[0], *record).ToInt64();
            // The count covers complete blocks: 1000 at row 1, 2000 at row 1001, and 100,500 from
            // row 100,001 on. Any other remainder would mean that a block was cut short or read
            // twice.
            EXPECT_EQ(rows.GetRecordCount() % 1000, count > 100'000 ? 500 : 0);
            // Row 1500 lies inside the second block, so the transaction ends with rows in hand and
            // many still on the server.
            if (count == 1500 && inTransaction) connection.GetInternalTransaction().Commit();
            if (count == 3500) Run("SELECT 1");  // others use the session meanwhile
        }
        EXPECT_EQ(sum, 100'500LL * 100'501 / 2);
        EXPECT_EQ(rows.GetRecordCount(), 100'500);
        // The rows already passed are kept, so the set can jump back to the seventh. Its text also
        // shows that the quote arrived unchanged.
        rows.SetRecordNo(7);
        EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[2], *rows.GetCurrentItem()).ToText(), "a'7");
        rows.Close();
        // Close must not leave a named cursor behind in this session. The condition leaves out the
        // unnamed portal, which this very query may use.
        EXPECT_EQ(Run("SELECT count(*) FROM pg_cursors WHERE name <> ''"), "0;");
    }
    // What cannot be a cursor is read as a whole, and an error is the server's own.
    TPgSQLRecordSet rows(connection);
    rows.FetchAll = false;
    for (const char* sql : {"SELECT i FROM locked FOR UPDATE", "SHOW server_version", "UPDATE locked SET i = 2 RETURNING i"}) {
        rows.GetCommand().SetSQL(sql);
        rows.Execute();
        EXPECT_EQ(rows.GetRecordCount(), 1) << sql;
    }
    // The third row divides by zero within the first block, so Execute itself raises the error.
    rows.GetCommand().SetSQL("SELECT 1 / (3 - i) FROM generate_series(1, 5) AS i");
    EXPECT_THROW(rows.Execute(), EPgError);
    EXPECT_EQ(Run("SELECT 1"), "1;");
}

// Records the callbacks in the order they come. A failed run also reports all three stages, so
// that a program which began something in one can finish it in another.
TEST_F(RecordSetTest, TellsWhatHappens) {
    std::string events;
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().OnExecuted = [&](bool succeeded) { events += succeeded ? "run " : "not run "; };
    rows.OnAfterFetch = [&] { events += "fetched "; };
    rows.OnAfterOpen = [&](bool succeeded) { events += succeeded ? "open " : "not open "; };
    rows.GetCommand().SetSQL("SELECT 1 / i FROM generate_series(:low::int, 60) AS i");
    // Starting at 0 makes the very first row divide by zero.
    SetValues(rows.GetCommand(), {0});
    EXPECT_THROW(rows.Execute(), EPgError);
    // Taking the text out also empties it, so each check sees just the events since the last one.
    EXPECT_EQ(std::exchange(events, ""), "not run fetched not open ");
    SetValues(rows.GetCommand(), {1});
    rows.FetchAll = false;
    rows.Execute();
    EXPECT_EQ(std::exchange(events, ""), "run fetched open ");
    rows.SetToEnd();
    // Of the 60 rows 25 came with Execute, and the remaining 25 and 10 make two more fetches.
    EXPECT_EQ(std::exchange(events, ""), "fetched fetched ");

    // Canceled: what is there stays, and the session goes on.
    for (const bool fetchAll : {false, true}) {
        int asked = 0;
        // Says yes exactly once, at the third question. SetToEnd must respect that and not take up
        // the reading again, since the handler would let it run through all 100,000 rows.
        rows.OnCheckCancel = [&] { return ++asked == 3; };
        rows.FetchAll = fetchAll;
        rows.GetCommand().SetSQL("SELECT repeat('x', 1000) FROM generate_series(1, 100000)");
        rows.Execute();
        rows.SetToEnd();
        EXPECT_GT(rows.GetRecordCount(), 0);
        // Far fewer rows than the query has prove that reading really stopped early.
        EXPECT_LT(rows.GetRecordCount(), 10'000);
        EXPECT_EQ(Run("SELECT 1"), "1;");
    }
}

// Whatever is told or asked, the program may do there what it may do elsewhere. Afterwards the set works as before.
TEST_F(RecordSetTest, AllowsAnythingInTheMiddle) {
    using Event = std::function<void(TPgSQLRecordSet&, const std::function<void()>&)>;
    // Each entry puts the given action into one callback of the set. The handlers otherwise answer
    // neutrally: the filter accepts every row and the cancel question gets a no.
    const std::pair<const char*, Event> events[] = {
        {"executed", [](auto& rows, const auto& close) { rows.GetCommand().OnExecuted = [=](bool) { close(); }; }},
        {"after open", [](auto& rows, const auto& close) { rows.OnAfterOpen = [=](bool) { close(); }; }},
        {"after fetch", [](auto& rows, const auto& close) { rows.OnAfterFetch = close; }},
        {"fields", [](auto& rows, const auto& close) { rows.OnFieldsChanged = close; }},
        {"described", [](auto& rows, const auto& close) { rows.OnFieldDescsCreated = [=](TFieldDescs&) { close(); }; }},
        {"asked", [](auto& rows, const auto& close) { rows.OnCheckCancel = [=] { return close(), false; }; }},
        {"calculate", [](auto& rows, const auto& close) { rows.OnCalcFields = [=](RecBuf&) { close(); }; }},
        {"filter",
         [](auto& rows, const auto& close) {
             rows.SetOnFilterRecord([=](const Item&) {
                 close();
                 return true;
             });
         }},
    };
    TPgSQLRecordSet other(connection);
    other.GetCommand().SetSQL("SELECT 1");
    other.Open();
    const std::string sql = "SELECT i FROM generate_series(1, 60) i";
    // The first action closes the set and is used with different moments, the others reopen it,
    // show the rows of another set or change the text. The added blank makes a different statement
    // with the same 60 rows.
    const std::function<void(TPgSQLRecordSet&)> actions[] = {
        [](auto& rows) { rows.Close(); },
        [](auto& rows) { rows.Reopen(); },
        [&](auto& rows) { rows.ShareData(other); },
        [&](auto& rows) { rows.GetCommand().SetSQL(sql + " "); },
    };
    for (const auto& [name, set] : events) {
        // 1, 2 and 30 close the set at that call of the event. 31, 32 and 33 choose the other
        // three actions, at the first call: 32 gives actions[2] and when = 1.
        for (const int test : {1, 2, 30, 31, 32, 33}) {
            const auto& action = actions[test > 30 ? test - 30 : 0];
            const int when = test > 30 ? 1 : test;
            TPgSQLRecordSet rows(connection);
            rows.FetchAll = false;
            rows.GetCommand().SetSQL(sql);
            int calls = 0;
            set(rows, [&] {
                // Counting comes before acting, and the test is for equality. An action that sets
                // off the same event again, as Reopen does, therefore does not repeat itself
                // endlessly.
                if (++calls == when) action(rows);
            });
            try {
                rows.Open();
                while (rows.GetNextRecord()) {
                }
            } catch (const Exception&) {
                // It may say so.
            }
            if (test <= 30) {
                // Closing must have taken effect if the event came often enough, and the set must
                // still be open if it did not.
                EXPECT_EQ(rows.GetActive(), calls < when) << name << when;
            }
            // Puts the counter past every moment that is used. The handlers stay installed but do
            // nothing more, so the set has to work normally.
            calls = 1000;
            rows.Close();
            rows.Open();
            rows.SetToEnd();
            EXPECT_EQ(rows.GetRecordCount(), 60) << name << test;
        }
    }
}

// A prepared set has its fields until UnPrepare, with what the program has set in them, whatever it shows meanwhile.
TEST_F(RecordSetTest, KeepsPreparedFields) {
    TPgSQLRecordSet rows(connection), other(connection);
    rows.GetCommand().SetSQL("SELECT 5 AS n, 'x' AS t");
    rows.Prepare();
    // Keeps a reference to the field. The address checks below show that the same object returns
    // and not a new one with the same name.
    TFieldDesc& number = rows.Fields().FieldByName("n");
    number.Hidden = true;
    other.GetCommand().SetSQL("SELECT i FROM generate_series(1, 3) i");
    other.Open();
    for (int i = 0; i < 2; ++i) {
        rows.Open();
        EXPECT_EQ(&rows.Fields()[0], &number);
        EXPECT_EQ(rows.GetFieldAsVariant(number, *rows.GetNextRecord()).ToInt64(), 5);
        rows.Close();
        // While the set shows the rows of the other one, it uses other fields. Closing it brings
        // its own prepared ones back.
        rows.ShareData(other);
        EXPECT_EQ(rows.GetRecordCount(), 3);
        rows.Close();
        EXPECT_EQ(&rows.Fields()[0], &number);
    }
    EXPECT_TRUE(number.Hidden);
    // Preparing a set that is already open must not cost it its rows.
    other.Prepare();
    EXPECT_EQ(other.GetRecordCount(), 3);
    // The fields are gone after this, so the reference number must not be used any more.
    rows.UnPrepare();
    EXPECT_EQ(rows.Fields().Count(), 0);

    // A field of the program's own stands behind those of the result.
    rows.OnFieldDescsCreated = [](TFieldDescs& fields) {
        auto field = std::make_unique<TFieldDesc>();
        field->Name = "twice";
        field->DataType = dtInt64;
        fields.Add(std::move(field));
    };
    rows.OnCalcFields = [&](RecBuf& record) {
        rows.PutFieldAsVariant(rows.Fields()[2], record, rows.GetFieldAsVariant(rows.Fields()[0], record).ToInt64() * 2);
    };
    for (const bool isPrepared : {false, true}) {
        if (isPrepared) rows.Prepare();
        rows.Open();
        EXPECT_EQ(Show(rows), "5,x,10;") << isPrepared;
        // The filter uses the calculated field, so the calculation has to come before the
        // filtering.
        rows.SetFilterText("twice = 10");
        EXPECT_EQ(rows.GetRecordCount(), 1);
        rows.SetFilterText("");
        rows.Close();
    }
    // The fields are no longer adapted to the result. A different column must then raise an error
    // instead of being read into fields that were made for n and t.
    rows.AutoDescribeFields = false;
    rows.GetCommand().SetSQL("SELECT 'another column'");
    EXPECT_THROW(rows.Open(), Exception);

    // The program may prepare another text while the fields are described.
    TPgSQLRecordSet changed(connection);
    changed.GetCommand().SetSQL("SELECT 1");
    bool isFirst = true;
    changed.OnFieldDescsCreated = [&](TFieldDescs&) {
        // Changes the statement at the first call only. The inner Prepare sets off this handler
        // again and would otherwise call itself without end.
        if (!std::exchange(isFirst, false)) return;
        changed.GetCommand().SetSQL("SELECT 1, 2, 3, 4");
        changed.Prepare();
    };
    changed.Prepare();
    changed.Open();
    // The inner Prepare counts. The outer one, which began with a single column, must not put its
    // fields over the four new ones.
    EXPECT_EQ(Show(changed), "1,2,3,4;");
}

// A composite value is shown as a whole and also by its members, so three columns give five
// fields: n, home, town, zip and t.
TEST_F(RecordSetTest, KeepsPreparedMembersOfRows) {
    connection.Settings.TypeOptions.CompositeTypes = true;
    Run("CREATE TYPE pg_temp.place AS (town text, zip int)");
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 5 AS n, row('Bonn', 53111)::pg_temp.place AS home, 'x' AS t");
    rows.Prepare();
    for (const auto& field : rows.Fields()) field->Hidden = true;
    const std::vector fields(rows.Fields().begin(), rows.Fields().end());
    ASSERT_EQ(fields.size(), 5);
    for (int i = 0; i < 3; ++i) {
        rows.Open();
        // Compares the field pointers, so the members too must be the same objects after each Open
        // and not new ones built alike.
        EXPECT_TRUE(std::ranges::equal(rows.Fields(), fields));
        EXPECT_EQ(Show(rows), "5,(Bonn,53111),Bonn,53111,x;");
        rows.Close();
        // The members are numbered as well, which puts t at 5 although it is the third column.
        EXPECT_EQ(fields[4]->FieldNo, 5);
    }
    for (const auto& field : fields) EXPECT_TRUE(field->Hidden);
    Run("ALTER TYPE pg_temp.place ADD ATTRIBUTE street text");
    rows.GetCommand().SetSQL("SELECT 5 AS n, row('Bonn', 53111, 'Am Hof')::pg_temp.place AS home, 'x' AS t");
    rows.Open();
    // The type has a third member now, so the fields must be made anew. PostgreSQL puts quotes
    // around Am Hof within the whole value because of the blank, while the member alone has none.
    EXPECT_EQ(Show(rows), "5,(Bonn,53111,\"Am Hof\"),Bonn,53111,Am Hof,x;");
}

// A constraint is asked about the value that would be stored. What cannot be stored as it is stays refused all the same.
TEST_F(RecordSetTest, ConstrainsWhatIsStored) {
    // Result is the text of the stored value or the message of the error. The value is converted
    // before the constraint sees it: 0.4 becomes 0 in an integer and fails VALUE > 0. 2.7 would
    // round to an allowed 3, but is still refused as an integer. As a text "9:5" is greater than
    // "11:00", as a time it is not. NULL in an IN list is neither true nor false and passes.
    const struct {
        const char *Column, *Constraint;
        Variant Value;
        std::string Result;
        TDataType Shown = dtUnknown;  // by a mapping rule
    } cases[] = {
        {"3", "VALUE > 0", 0.4, "refused"},
        {"3", "VALUE > 0", "0.4", "refused"},
        {"3::oid", "VALUE > 0", 0.4, "refused"},
        {"3::text", "VALUE > 0", 0.4, "refused", dtInt32},
        {"3::smallint", "VALUE > 0", Ref<TSharedObject>(New<TPgNumeric>("0.4")), "refused"},
        {"3", "VALUE > 0", "four", "\"four\" is an invalid integer"},
        {"3::bigint", "VALUE > 0", Currency{4000}, "refused"},
        {"3", "VALUE > 0", 2.7, "\"2.7\" is an invalid integer"},
        {"3", "VALUE > 0", 2.0, "2"},
        {"3.5::numeric(5,1)", "VALUE > 0", "0.04", "refused"},
        {"date '2024-05-05'", "VALUE >= '2024-02-01'", "2024-1-15", "refused"},
        {"time '12:00'", "VALUE > '11:00'", "9:5", "refused"},
        {"3", "VALUE IN (1, 2, 3)", Variant::NullValue(), ""},
        {"3", "VALUE IS NOT NULL", Variant::NullValue(), "refused"},
    };
    for (const auto& [column, constraint, value, result, shown] : cases) {
        TPgSQLRecordSet rows(connection);
        // The rule turns a text column into an integer field, so the value has to be rounded by
        // the type shown and not by that of the column.
        if (shown != dtUnknown) rows.MapRules.AddRule({.FieldName = "v", .FieldType = shown});
        rows.GetCommand().SetSQL("SELECT " + std::string(column) + " AS v");
        rows.Open();
        TFieldDesc& field = rows.Fields()[0];
        const auto condition = std::make_shared<TFieldConstraint>(constraint, "refused", field);
        // The condition has to be parsed against the fields before it is attached, since it can
        // only be evaluated afterwards.
        condition->Parse(rows.Fields());
        field.Constraint = condition;
        RecBuf record(rows.GetStorage(), *rows.GetNextRecord());
        const auto before = rows.GetFieldAsVariant(field, record);
        try {
            rows.PutFieldAsVariant(field, record, value);
            EXPECT_EQ(rows.GetFieldAsVariant(field, record).ToText(), result) << column;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), result) << column;
            // A refused value must leave the old one in the record.
            EXPECT_EQ(rows.GetFieldAsVariant(field, record), before) << column;
        }
    }
}

// Without FetchAll being touched, a one-way set still holds no more than one block, with and
// without a filter. The record number and count go on over all blocks.
TEST_F(RecordSetTest, ReadsOneWay) {
    for (const char* filter : {"", "i > 0"}) {
        TPgSQLRecordSet rows(connection);
        rows.UniDirectional = true;
        rows.SetFilterText(filter);
        rows.GetCommand().SetSQL("SELECT i FROM generate_series(1, 60) i");
        rows.Open();
        for (int i = 1; i <= 60; ++i) {
            const auto* record = rows.GetNextRecord();
            ASSERT_NE(record, nullptr);
            EXPECT_EQ(rows.GetRecordNo(), i);
            EXPECT_EQ(record->Cells()[0].Integer, i);
            EXPECT_LE(rows.GetStorage()->Items.size(), 25u);
            // Every tenth row tries to go back. That gives nothing and reports the beginning, and
            // the next call must still bring the following row without skipping or repeating any.
            if (i % 10 != 0) continue;
            EXPECT_EQ(rows.GetPriorRecord(), nullptr);  // there is no way back
            EXPECT_TRUE(rows.GetBof());
        }
        EXPECT_EQ(rows.GetNextRecord(), nullptr);
        EXPECT_EQ(rows.GetRecordCount(), 60);

        // When it cannot be opened, nothing of it is left.
        rows.Close();
        rows.SetIndexFieldNames("i");
        // The one-way set cannot follow an index, so Open fails. Rows of the earlier run must not
        // be visible after that.
        EXPECT_THROW(rows.Open(), Exception);
        EXPECT_EQ(rows.GetNextRecord(), nullptr);
    }
}

TEST_F(RecordSetTest, ReadsLargeObjectsWithTheirRows) {
    // Run ends the row with a semicolon, which is cut off wherever the number is put into a
    // statement.
    const auto oid = Run("SELECT lo_from_bytea(0, 'content')");
    TPgSQLRecordSet rows(connection);
    rows.FetchLargeObjects = true;
    rows.GetCommand().SetSQL("SELECT " + oid.substr(0, oid.size() - 1) + "::oid AS document");
    rows.Open();
    // Deletes the object on the server before its content is asked for. The text can then only
    // come from what Open has read along with the row.
    Run("SELECT lo_unlink(" + oid.substr(0, oid.size() - 1) + ")");
    EXPECT_EQ(rows.GetBlob(rows.Fields()[0], *rows.GetNextRecord())->GetAsString(), "content");
}

TEST_F(RecordSetTest, OpensNothingThatOnlyChanges) {
    Run("CREATE TEMPORARY TABLE t AS SELECT 1 AS n");
    TPgSQLRecordSet rows(connection);
    // These statements bring no rows, and Open has to find that out before anything is changed. An
    // error after the fact would leave the data altered.
    for (const std::string sql : {"INSERT INTO t VALUES (2)", "UPDATE t SET n = 3", "DELETE FROM t", "DROP TABLE t",
                                  "WITH w AS (SELECT 2) INSERT INTO t SELECT * FROM w", "SELECT 1 INTO TEMPORARY u"}) {
        rows.GetCommand().SetSQL(sql);
        EXPECT_THROW(rows.Open(), Exception) << sql;
    }
    // One row with n = 1 shows that nothing was inserted, updated, deleted or dropped. The dash is
    // the NULL that to_regclass gives for a table that does not exist.
    EXPECT_EQ(Run("SELECT n, to_regclass('u') FROM t"), "1,-;");
    // With RETURNING a change does have rows to show and can be opened.
    rows.GetCommand().SetSQL("INSERT INTO t VALUES (2) RETURNING n");
    rows.Open();
    EXPECT_EQ(Show(rows), "2;");
}

// A statement that looks for the value must find it.
TEST_F(RecordSetTest, TidiesTextsForTheProgramAlone) {
    connection.Settings.LineBreakConversion = true;
    TPgSQLRecordSet rows(connection);
    rows.TrimVarChar = true;
    rows.GetCommand().SetSQL("SELECT E'a\\nb  '::varchar(9)");
    rows.Execute();
    EXPECT_EQ(Show(rows), "a\r\nb;");
    // As a parameter the value keeps its line feed and its trailing blanks, just as the server
    // stores it. The tidied text would not match the column in a WHERE clause.
    EXPECT_EQ(rows.GetFieldAsParam(rows.Fields()[0], *rows.GetNextRecord()).ToText(), "a\nb  ");
}

TEST_F(RecordSetTest, TrimsAndDeclares) {
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 'ab'::char(4)");
    // The server pads char(4) to "ab" and two blanks. Trimming must follow the option even when
    // the fields come as text.
    for (const bool isText : {true, false}) {
        rows.FieldOptions.AllFieldsAsText = isText;
        for (const bool trims : {true, false}) {
            rows.TrimFixedChar = trims;
            rows.Execute();
            EXPECT_EQ(Show(rows), trims ? "ab;" : "ab  ;") << isText;
        }
    }
    // Lets the server itself say which type it was told for the parameter.
    rows.GetCommand().SetSQL("SELECT pg_typeof(:p)");
    // Goes back to true at the end, because a statement prepared for one type must not be reused
    // for the other. The value is the text "2.5" each time, so only the declaration makes the
    // difference.
    for (const bool declares : {true, false, true}) {
        rows.GetCommand().DescribeParamTypes = declares;
        rows.GetCommand().Params[0].DataType = dtFloat;
        SetValues(rows.GetCommand(), {"2.5"});
        rows.Execute();
        EXPECT_EQ(Show(rows), declares ? "double precision;" : "text;");
    }
}

}  // namespace
