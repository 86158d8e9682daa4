/*
 * Checks what becomes of rows that are read in blocks when something else happens before they are
 * at their end. The fixture opens a query that comes five rows at a time, a test reads a few and
 * then ends a transaction, changes the table, reconnects or sends another request. Reading on must
 * then either bring the exact number that is still due or fail with a definite message. The
 * session itself has to stay usable in both cases.
 */
#include "records/pg/ReadStream.h"

#include <chrono>
#include <thread>

#include "records/pg/Loader.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

constexpr const char* Busy = "The connection is busy with another request";

// Records that are read five at a time.
class BlocksTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        rows_.emplace(connection);
        rows_->FetchAll = false;
        rows_->FetchRows = 5;
    }

    // Closing first lets a test use the same record set again. This name hides the Open of the
    // base class, which is why tests write StatementTest::Open when they want to open a
    // connection.
    void Open(const char* sql = "SELECT i FROM generate_series(1, 100) i") {
        rows_->Close();
        rows_->GetCommand().SetSQL(sql);
        rows_->Open();
    }
    // How many there were, at most so many.
    int Read(int most = 1000) {
        // The limit is tested before a row is fetched, so Read(3) takes exactly three and loses
        // none. If fetching raises, the count of that call is lost, so callers that expect
        // refusals read one row at a time.
        int count = 0;
        while (count < most && rows_->GetNextRecord()) ++count;
        return count;
    }
    TPgSQLTransaction& Transaction() { return connection.GetInternalTransaction(); }

    std::optional<TPgSQLRecordSet> rows_;
};

TEST_F(BlocksTest, OutliveTheTransactionsOfOthers) {
    for (const int ahead : {0, -1, 12}) {
        rows_->ReadAheadCount = ahead;
        Open();
        int count = Read(3);
        // The rows were opened before this transaction and do not belong to it. Its failure may
        // hold them up, but after the rollback they must go on where they stopped: the refusals
        // cost no row, and the sum is 100.
        Transaction().StartTransaction();
        Failure("SELECT 1 / 0");
        for (int i = 0; i < 20; ++i) ErrorOf([&] { count += Read(1); });  // those that have come, and then refusals
        EXPECT_LT(count, 25);
        Transaction().Rollback();
        EXPECT_EQ(count + Read(), 100) << ahead;
    }
}

TEST_F(BlocksTest, EndWithTheirTransactionAndHarmNoOther) {
    Run("CREATE TEMP TABLE kept (i int)");
    for (const bool isPartial : {false, true}) {
        Transaction().StartTransaction();
        Run("SAVEPOINT before");
        Open();
        Read(5);
        // The rows were opened after the savepoint, so going back to it removes their cursor just
        // as the commit does. In both cases a transaction is open afterwards that must not suffer
        // from them.
        if (isPartial) {
            Run("ROLLBACK TO SAVEPOINT before");
        } else {
            Transaction().Commit();
            Transaction().StartTransaction();
        }
        Run("INSERT INTO kept VALUES (1)");
        EXPECT_EQ(Read(5), 5);  // had come before
        EXPECT_EQ(ErrorOf([&] { Read(); }), "The transaction of these rows is over");
        Transaction().Commit();
    }
    // One row for each pass. Had the refused read made the open transaction fail, its COMMIT would
    // have undone the insert.
    EXPECT_EQ(Run("SELECT count(*) FROM kept"), "2;");
}

TEST_F(BlocksTest, EndWithTheirSession) {
    int calls = 0;
    connection.OnError = [&](auto&&...) { ++calls; };
    for (const int ahead : {-1, 0}) {
        rows_->ReadAheadCount = ahead;
        // The fixture's connection borrows the session of this owner. Once the owner is gone it
        // gets a new session, and the old rows must notice that without reporting an error to it.
        std::optional<TPgSQLConnection> owner(std::in_place);
        StatementTest::Open(*owner);
        connection.AssignConnect(*owner);
        rows_->WithHold = true;  // otherwise they come on another session
        Open();
        EXPECT_EQ(Read(5), 5);
        owner.reset();
        connection.Disconnect();
        StatementTest::Open(connection);
        EXPECT_EQ(ErrorOf([&] { Read(); }), ahead < 0 ? "The session of these rows is over" : "The connection is lost");
        EXPECT_EQ(calls, 0) << "the present session is well";
        EXPECT_EQ(Run("SELECT 1"), "1;");
    }
}

// Without a transaction they come on another session, so that the server need not store them first.
TEST_F(BlocksTest, ComeOnAnotherSessionThatSeesTheSame) {
    Run("DROP TABLE IF EXISTS seen; CREATE TABLE seen AS SELECT i FROM generate_series(1, 100) i");
    // The rows come beside if this session holds no cursor for them and fewer than 100 have
    // arrived, which rules out that all came at once. For the temporary table of 50 rows below,
    // only a held cursor can make this false.
    const auto isBeside = [&](const char* sql) {
        Open(sql);
        const auto own = "SELECT count(*) = 0 FROM pg_cursors WHERE is_holdable";  // none is held here
        return Run(own) == "True;" && rows_->GetRecordCount() < 100;
    };
    Run("SET myapp.tenant = 'acme'; SET temp_file_limit = '10MB'");
    EXPECT_TRUE(isBeside("SELECT i FROM seen"));
    Open("SELECT i FROM seen");
    Run("INSERT INTO seen VALUES (0)");  // stored at once, and not among the rows
    EXPECT_EQ(Read(), 100);
    // The view depends on a setting made in this session, so its rows have to be read here. They
    // are 101, since the row 0 is in the table by now.
    Run("CREATE VIEW seen_by AS SELECT i FROM seen WHERE current_setting('myapp.tenant', true) = 'acme'");
    EXPECT_FALSE(isBeside("SELECT i FROM seen_by"));
    EXPECT_EQ(Read(), 101);
    Run("DROP VIEW seen_by; DELETE FROM seen WHERE i = 0");
    Run("CREATE TABLE clears AS SELECT 1 AS i; CREATE OR REPLACE FUNCTION clear() RETURNS trigger LANGUAGE plpgsql AS "
        "$$ BEGIN TRUNCATE seen; RETURN NEW; END $$; CREATE TRIGGER clears BEFORE INSERT ON clears FOR EACH ROW EXECUTE "
        "FUNCTION clear()");
    TPgSQLConnection guest;  // on the same session
    guest.AssignConnect(connection);
    // These changes need the table for themselves, and a reader on another session would block
    // them for as long as it is open. In the second the trigger does the TRUNCATE and in the third
    // a DO block hides the ALTER, so neither is a plain statement on "seen".
    for (const std::string change : {"TRUNCATE seen", "INSERT INTO clears VALUES (2)",
                                     "DO $$ BEGIN ALTER TABLE seen ADD note text; END $$", "DROP TABLE clears, seen"}) {
        for (auto* changer : {&connection, &guest}) {
            // Adding the column and dropping the tables cannot be done twice, so the guest leaves
            // them out.
            if (changer == &guest && change.starts_with("D")) continue;
            // Fills up to 100 rows: after a TRUNCATE it adds 100, and to a full table none, as
            // generate_series(1, 0) is empty.
            Run("INSERT INTO seen SELECT generate_series(1, 100 - count(*)) FROM seen");
            ASSERT_TRUE(isBeside("SELECT i FROM seen"));
            Run(*changer, change);  // does not wait for the reader, who loses nothing
            EXPECT_EQ(Read(), 100) << change;
        }
    }
    guest.Disconnect();
    // Another session cannot see a temporary table.
    Run("CREATE TEMP TABLE seen AS SELECT i FROM generate_series(1, 50) i");
    EXPECT_FALSE(isBeside("SELECT i FROM seen"));
    EXPECT_EQ(Read(), 50);
    connection.Disconnect();
    connection.Connect();
    Open();
    EXPECT_EQ(Read(5), 5);
    connection.Disconnect();
    connection.Connect();
    EXPECT_EQ(ErrorOf([&] { Read(); }), "The session of these rows is over");

    // What the user's next session begins with is no matter for this one.
    connection.Disconnect();
    connection.Connect();
    Run("CREATE TABLE seen AS SELECT i FROM generate_series(1, 60) i; CREATE SCHEMA elsewhere CREATE TABLE seen (i int)");
    // A session that logs in from now on would find the empty table in "elsewhere". The 60 rows
    // below show that the right one was read.
    Run("ALTER ROLE CURRENT_USER SET search_path = elsewhere");
    Open("SELECT i FROM seen");
    Run("ALTER ROLE CURRENT_USER RESET search_path; DROP SCHEMA elsewhere CASCADE");
    EXPECT_EQ(Read(), 60);
}

// What a login finds there may have changed since, and a transaction that waits for its program may have no long life.
TEST_F(BlocksTest, StayWhereAnotherSessionWouldDiffer) {
    const std::pair<const char*, const char*> settings[] = {
        {"SET lc_monetary = 'POSIX'", "RESET lc_monetary"},
        {"ALTER ROLE CURRENT_USER SET datestyle = 'German'", "ALTER ROLE CURRENT_USER RESET datestyle"},
        {"SET idle_in_transaction_session_timeout = '1h'", "RESET idle_in_transaction_session_timeout"},
    };
    for (const auto& [set, reset] : settings) {
        connection.Disconnect();  // and the other session with it
        connection.Connect();
        Run(set);
        Open("SELECT d::date::text FROM generate_series(timestamp '2024-01-01', '2024-04-01', '1 day') d");
        // One held cursor means that this session kept the rows itself. There are 92 days, far
        // more than a block of five.
        EXPECT_EQ(Run("SELECT count(*) FROM pg_cursors WHERE is_holdable"), "1;") << set;
        Run(reset);
        EXPECT_EQ(rows_->GetFieldAsVariant(rows_->Fields()[0], *rows_->GetNextRecord()).ToText(), "2024-01-01");
    }
}

TEST_F(BlocksTest, EndOnTheServerWhenTheyAreLate) {
    rows_->GetCommand().CommandTimeout = 1;
    EXPECT_NE(ErrorOf([&] { Open("SELECT count(*) FROM generate_series(1, 3000000000) late"); }).find("timed out"),
              std::string::npos);
    // The pattern matches a query that ends in ") late", which this one does not, so it never
    // counts itself. The server may need a while to stop, hence up to 300 looks, a tenth of a
    // second apart.
    const auto isThere = [&] {
        return Run("SELECT count(*) FROM pg_stat_activity WHERE query LIKE '%) late' AND state = 'active'");
    };
    for (int i = 0; i < 300 && isThere() != "0;"; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(isThere(), "0;");
}

TEST_F(BlocksTest, LeaveTheirTableToOthersWhenTheyAreClosed) {
    Run("CREATE TEMP TABLE items (i int)");
    // One row fits into the first block and 100 do not. The server refuses to TRUNCATE a table
    // that an open cursor of the same session still uses, so Close must give it up before the
    // transaction ends.
    for (const int count : {1, 100}) {
        Run("INSERT INTO items SELECT generate_series(1, " + std::to_string(count) + ")");
        Transaction().StartTransaction();
        Open("SELECT i FROM items");
        EXPECT_EQ(Read(), count);
        rows_->Close();
        Run("TRUNCATE items");
        Transaction().Commit();
    }
}

TEST_F(BlocksTest, CountWhatTheyHaveChanged) {
    Run("CREATE TEMP TABLE changed (i int)");
    for (const bool inTransaction : {false, true}) {
        if (inTransaction) Transaction().StartTransaction();
        Open("INSERT INTO changed SELECT generate_series(1, 12) RETURNING i");
        EXPECT_EQ(Read(), 12);
        // The rows come as 5, 5 and 2, and the number must be that of the whole statement, not of
        // the last block.
        EXPECT_EQ(rows_->GetRowsAffected(), 12) << inTransaction;
    }
    Transaction().Rollback();
}

// A session does one thing at a time. Whoever comes in the middle of it hears so, and neither of the two is disturbed.
TEST_F(BlocksTest, WaitForWhatRuns) {
    Run("LISTEN blocks; CREATE TEMP TABLE loaded (i int)");
    connection.GetProtocol().ImmediateNotices = true;
    TPgSQLConnection other;
    StatementTest::Open(other);
    for (const std::string from : {"OnCheckCancel", "OnNotice", "OnNotification", "a load"}) {
        SCOPED_TRACE(from);
        Open();
        int count = Read(2);
        std::string refused;
        const auto read = [&] {
            // The first tries may still get rows that have already come, and these are counted.
            // Only when the server is needed does the refusal appear.
            for (int i = 0; i < 100 && refused != Busy; ++i) refused = ErrorOf([&] { count += Read(1); });
            EXPECT_EQ(Failure("SELECT 1"), Busy);
        };
        TPgSQLRecordSet running(connection);
        running.GetCommand().SetSQL("SELECT pg_notify('blocks', 'x'), i FROM generate_series(1, 3000) i");
        // The comma runs the read and then returns false, so the statement is not cancelled.
        if (from == "OnCheckCancel") running.OnCheckCancel = [&] { return read(), false; };
        if (from == "OnNotification") connection.OnNotification = [&](auto&&...) { read(); };
        if (from == "OnNotice") {
            connection.OnNotice = [&](const TPgErrors&) { read(); };
            running.GetCommand().SetSQL("DO $$BEGIN RAISE NOTICE 'x'; END$$");
        }
        if (from == "a load") {
            TPgSQLLoader loader(connection);
            loader.TableName = "loaded";
            loader.Columns = {{"i"}};
            loader.Prepare();
            for (int row = 1; row <= 10; ++row) loader.PutColumnData(0, row, std::int64_t{row});
            read();
            loader.Finish();
            EXPECT_EQ(Run("SELECT count(*) FROM loaded"), "10;");
        } else {
            running.Execute();
            if (from != "OnNotice") {
                EXPECT_EQ(running.GetStorage()->Items.size(), 3000u);
            }
        }
        // Shows as well that the callback ran at all, since the text would otherwise be empty.
        EXPECT_EQ(refused, Busy);
        // The callbacks refer to variables of this pass and must be gone before those are.
        connection.OnNotice = nullptr;
        connection.OnNotification = nullptr;
        EXPECT_EQ(count + Read(), 100);
    }
}

// It is told, and the answer is read to its end all the same.
TEST_F(BlocksTest, AListenerThatRaisesCostsNoSession) {
    Run("LISTEN blocks");
    connection.OnNotification = [](auto&&...) { throw Exception("from the listener"); };
    EXPECT_EQ(Failure("NOTIFY blocks"), "from the listener");
    // A rest of the previous answer left unread would turn up here in place of the 1.
    EXPECT_EQ(Run("SELECT 1"), "1;");
}

}  // namespace
