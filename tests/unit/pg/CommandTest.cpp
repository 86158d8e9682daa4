/*
 * Runs statements through TPgSQLCommand and TPgSQLRecordSet against a live server and compares
 * what comes back as text, with commas between columns and a semicolon after each row. The session
 * under test is `connection`; `other` prepares tables and changes them behind its back, and Truth
 * asks a fresh session what is really stored. Many tests run a text more than once, because a text
 * the session knows takes another path than a new one. Tables shared between sessions are real
 * ones that are dropped before or after use, while the rest are temporary.
 */
#include "net/Tcp.h"
#include "pg/catalog/RoutineCall.h"
#include "pg/statement/StatementRun.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

class CommandTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // A skip in the base's SetUp ends only that function, so this one has to return by itself
        // before it opens a session.
        if (IsSkipped()) return;
        Open(other);
        // Otherwise each DROP ... IF EXISTS without a target would send a notice.
        Run(other, "SET client_min_messages = warning");
    }

    // Fresh from the server's own text form, by a session that knows nothing yet.
    std::string Truth(std::string_view sql) { return QueryTextOf(sql); }

    // Opens a session for each call, so it sees only what has been committed. A test has to end
    // its transaction before it asks. One row with two columns gives "1,x;", and no rows give an
    // empty string.
    static std::string QueryTextOf(std::string_view sql) {
        const auto protocol = Connect();
        const auto result = QueryText(*protocol, sql);
        std::string text;
        for (int row = 0; row < result.RowCount(); ++row) {
            for (int column = 0; column < result.FieldCount(); ++column) {
                if (column > 0) text += ',';
                text += result.GetValue(column, row);
            }
            text += ';';
        }
        return text;
    }

    // The second session. What it changes is unknown to `connection`, which may still hold what it
    // learned about a text or a type.
    TPgSQLConnection other;
};

// Tables that change under a text that is known.

struct Change {
    const char* Sql;
    // Becomes part of the test's name, where GoogleTest takes no blanks or punctuation.
    const char* Name;
};

// The parameters are the change, whether the session under test makes it itself, and whether that
// session has a transaction open meanwhile.
class ChangedTableTest : public CommandTest, public testing::WithParamInterface<std::tuple<Change, bool, bool>> {
protected:
    void SetUp() override {
        CommandTest::SetUp();
        if (IsSkipped()) return;
        Run(other, "DROP TABLE IF EXISTS changing");
        // Made by `other`, so `connection` first hears of the table when the test runs its own
        // statements.
        Run(other, "CREATE TABLE changing(id int8, n int8, t text)");
    }
};

TEST_P(ChangedTableTest, NothingWrongIsReadOrStored) {
    const auto [change, sameSession, inTransaction] = GetParam();
    const auto insert = "INSERT INTO changing(id, n) VALUES (:id, :n)";
    const auto select = "SELECT * FROM changing ORDER BY id";
    const Values values = {std::int64_t{1}, std::int64_t{5}};
    // Both texts run twice, so that they are known to the session when the table changes.
    Run(insert, values);
    Run(insert, values);
    Run(select);
    Run(select);

    // Nothing has run in this transaction yet, so it holds no lock on the table. Were a SELECT to
    // come before the change, an ALTER TABLE from `other` would wait for that lock, and with one
    // thread the test would never go on.
    if (inTransaction) connection.GetInternalTransaction().StartTransaction();
    Run(sameSession ? connection : other, change.Sql);

    // The comment at the end makes this a text the session has never seen, so it is read without
    // earlier knowledge. The known text must give the same rows.
    EXPECT_EQ(Failure(select), "no error: " + Run(std::string(select) + " -- unknown"));
    // This insert may fail, for instance when the column has become a timestamp. The outcome is
    // kept and judged below against what is stored.
    const auto stored = Failure(insert, {std::int64_t{2}, std::int64_t{7}});
    if (inTransaction) {
        auto& transaction = connection.GetInternalTransaction();
        // After an error the server reports 'E' and accepts nothing but the end of the
        // transaction. Either way it has to end here, because Truth reads from another session.
        connection.GetProtocol().TransactionStatus() == 'E' ? transaction.Rollback() : transaction.Commit();
    }

    // The column now holds 7 in its own type, or nothing was stored.
    const bool isStored = stored.starts_with("no error");
    const auto found = Truth("SELECT count(*) FROM changing WHERE id::text = '2'");
    EXPECT_EQ(found, isStored ? "1;" : "0;") << stored;
    const auto hasNumber = Truth("SELECT count(*) FROM pg_attribute WHERE attrelid = 'changing'::regclass AND attname = 'n'");
    if (isStored && hasNumber == "1;") {
        // The spellings cover the new types: 7 for integers, floats and text, 7.00 for
        // numeric(10,2) and {7} for the array. A timestamp has none of them, so a number stored
        // there as some moment would fail here.
        EXPECT_EQ(Truth("SELECT count(*) FROM changing WHERE id::text = '2' AND n::text IN ('7', '7.0', '{7}', '7.00')"), "1;")
            << Truth("SELECT n FROM changing WHERE id::text = '2'");
    }
    // Whatever happened to the insert, the session must answer again, and so must the known
    // SELECT.
    EXPECT_EQ(Failure("SELECT 1"), "no error: 1;");
    const auto after = Failure(select);
    EXPECT_TRUE(after.starts_with("no error")) << after;
}

// A column added by the same session within a transaction gives "AddColumnSameInTransaction".
std::string NameOf(const testing::TestParamInfo<ChangedTableTest::ParamType>& info) {
    const auto& [change, sameSession, inTransaction] = info.param;
    return std::string(change.Name) + (sameSession ? "Same" : "Other") + (inTransaction ? "InTransaction" : "Alone");
}

// Nine changes, two sessions and two transaction states make 36 tests.
INSTANTIATE_TEST_SUITE_P(
    Changes, ChangedTableTest,
    testing::Combine(testing::Values(Change{"ALTER TABLE changing ADD extra int DEFAULT 3", "AddColumn"},
                                     Change{"ALTER TABLE changing ADD extra int[] DEFAULT '{1,2}'", "AddArray"},
                                     Change{"ALTER TABLE changing DROP t", "DropColumn"},
                                     Change{"ALTER TABLE changing ALTER n TYPE float8", "ToFloat"},
                                     Change{"ALTER TABLE changing ALTER n TYPE numeric(10,2)", "ToNumeric"},
                                     Change{"ALTER TABLE changing ALTER n TYPE text", "ToText"},
                                     Change{"ALTER TABLE changing ALTER n TYPE int2", "ToSmaller"},
                                     Change{"ALTER TABLE changing ALTER n TYPE int8[] USING array[n]", "ToArray"},
                                     Change{"ALTER TABLE changing ALTER n TYPE timestamp USING now()", "ToTimeStamp"}),
                     testing::Bool(), testing::Bool()),
    NameOf);

TEST_F(CommandTest, FollowsATypeThatWasReplaced) {
    const auto create =
        "DROP TYPE IF EXISTS replaced CASCADE; CREATE TYPE replaced AS ENUM ('old', 'new'); "
        "DROP TABLE IF EXISTS changing; CREATE TABLE changing AS SELECT 'new'::replaced AS kind";
    const auto select = "SELECT count(*) FROM changing WHERE kind = :kind";
    Run(other, create);
    // Three runs make the session familiar with the text and with the type of its parameter.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Run(select, {"new"}), "1;");
    // The names are the same again, but the server gives the new enum another oid. What was
    // learned about the old one no longer fits, and the known text must find its row all the same.
    Run(other, create);
    EXPECT_EQ(Failure(select, {"new"}), "no error: 1;");
    Run(other, "DROP TYPE replaced CASCADE");
}

// Batches

TEST_F(CommandTest, BatchDoesWhatSingleRunsDo) {
    using Table = std::vector<Values>;
    // The numbers repeat after seven rows: row 8 is {1, "text 8"}, like row 1 in its first column.
    const auto numbers = [](int count) {
        Table table;
        for (std::int64_t i = 0; i < count; ++i) table.push_back({i % 7, "text " + std::to_string(i)});
        return table;
    };
    // These hold quotes, dollar signs and a backslash, characters of two, three and four bytes in
    // UTF-8, a NULL in each column, and the number 1 twice.
    const Table nasty = {{std::int64_t{-5}, "it's $$; DROP TABLE batch; --"},
                         {std::int64_t{2}, "back\\slash \" 'quote'"},
                         {Variant::NullValue(), "é€😀"},
                         {std::int64_t{1}, Variant::NullValue()},
                         {std::int64_t{1}, "the same key"}};
    // Several texts give another result if the rows are merged carelessly. With (SELECT count(*)
    // FROM batch) + :a each run has to count the rows of the runs before it: starting from three
    // rows, five runs store 3, 5, 7, 9 and 11, whereas one statement for all five would store 3,
    // 4, 5, 6 and 7.
    const std::pair<const char*, Table> cases[] = {
        {"INSERT INTO batch(a, b) VALUES (:a, :b)", nasty},
        {"INSERT INTO batch(a, b) VALUES (:a, :b)", numbers(99)},
        {"INSERT INTO batch(a, b) VALUES (:a, :b)", numbers(100)},
        {"INSERT INTO batch(a, b) VALUES (:a, :b);", numbers(101)},
        {"INSERT INTO batch(b, a) VALUES (:a::text || 'x', length(:b))", numbers(3)},
        {"INSERT INTO batch(a, b) VALUES (:a, :b) RETURNING coalesce(a, 0), b", nasty},
        {"INSERT INTO batch(a, b) VALUES (:a, :b), (:a::int8 + 1, :b)", numbers(3)},
        {"INSERT INTO batch(a, b) VALUES (:a, :b) ON CONFLICT (key) DO UPDATE SET b = :b", nasty},
        {"INSERT INTO batch(a, b) VALUES ((SELECT count(*) FROM batch) + :a, :b)", numbers(5)},
        {"INSERT INTO batch(a, b) SELECT :a::int8, :b WHERE :a::int8 > 1", numbers(9)},
        {"INSERT INTO batch(a, b, c) VALUES (:a, :b, DEFAULT)", numbers(205)},
        {"UPDATE batch SET c = c - :a, b = :b WHERE a = 1 -- note", nasty},
        {"UPDATE batch SET a = :a, b = b || :b WHERE a < 2 RETURNING key, b", numbers(4)},
        {"DELETE FROM batch WHERE a = :a AND :b <> ''", numbers(2)},
    };
    // Dropping the table also resets its serial, so keys begin at 1 in both passes and can be
    // compared. The three rows take the keys 1 to 3.
    const auto prepare = [this] {
        Run(other, "DROP TABLE IF EXISTS batch");
        Run(other, "CREATE TABLE batch(key serial PRIMARY KEY, a int8, b text, c float8 DEFAULT 0.1)");
        Run(other, "INSERT INTO batch(a, b) VALUES (0, 'zero'), (1, 'one'), (2, 'two')");
    };
    const auto contents = "SELECT key, a, b, c FROM batch ORDER BY key";
    for (const auto& [sql, table] : cases) {
        prepare();
        std::string expected;
        std::int64_t count = 0;
        // With RETURNING a run yields its rows as text, and the texts are strung together. Without
        // it a run yields the number of rows affected, and the numbers are added up.
        const bool hasRows = std::string_view(sql).find("RETURNING") != std::string_view::npos;
        for (const auto& row : table) {
            const auto result = Run(other, sql, row);
            if (hasRows) {
                expected += result;
            } else {
                count += std::stoll(result);
            }
        }
        if (!hasRows) expected = std::to_string(count);
        // Has to be read before the next prepare, which drops the table with the result of the
        // single runs.
        const auto expectedContents = Truth(contents);

        prepare();
        EXPECT_EQ(RunMany(sql, table), expected) << sql << ", " << table.size() << " rows";
        EXPECT_EQ(Truth(contents), expectedContents) << sql << ", " << table.size() << " rows";
    }

    // Also without a row, when the driver has to ask what functions have changed.
    Run("CREATE FUNCTION pg_temp.one() RETURNS int LANGUAGE plpgsql AS 'BEGIN RETURN 1; END'");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(RunMany("INSERT INTO batch(a) VALUES (:a)", {}), "0");
}

TEST_F(CommandTest, WideBatchStaysWithinTheParameterLimit) {
    std::string columns, markers;
    // 150 rows of 700 values make 105000 parameters, while the protocol counts them in 16 bits. At
    // most 93 rows, or 65100 values, fit into one statement, so the batch has to be divided.
    std::vector<Values> table(150);
    for (std::int64_t i = 0; i < 700; ++i) {
        columns += (i == 0 ? "c" : ", c") + std::to_string(i) + " int8";
        markers += (i == 0 ? ":c" : ", :c") + std::to_string(i);
        for (auto& row : table) row.push_back(i);
    }
    Run("CREATE TEMP TABLE wide(" + columns + ")");
    EXPECT_EQ(RunMany("INSERT INTO wide VALUES (" + markers + ")", table), "150");
    // Each row holds 0 to 699, so c0 + c699 is 699, and 150 times that is 104850.
    EXPECT_EQ(Run("SELECT count(*), sum(c0 + c699), max(c350) FROM wide"), "150,104850,350;");
}

// One statement takes 65535 parameters, which is 21845 runs of three markers or 300 runs of 218.
// Longer batches are cut: 100000 runs into eight parts of 12500, 1000 runs of 218 markers into
// four of 250. For 1009 runs the full 300 is used and the last part is shorter. Every marker
// counts, although they share one name.
TEST_F(CommandTest, LongBatchesAreCutIntoEqualParts) {
    const struct {
        int Markers, Runs, Expected;
    } cases[] = {{3, 10, 10},      {3, 21845, 21845}, {3, 100000, 12500}, {3, 21846, 21845}, {1, 70000, 35000},
                 {218, 1000, 250}, {218, 1009, 300},  {218, 1650, 300},   {0, 65536, 32768}};
    for (const auto& [markers, runs, expected] : cases) {
        std::string sql = "DELETE FROM a WHERE b IN (0";
        for (int i = 0; i < markers; ++i) sql += ", :same";
        TPgSQLCommand command(connection);
        command.SetSQL(sql + ")");
        EXPECT_EQ(command.GetBatchIterationsLimit(runs), expected) << markers << " markers, " << runs << " runs";
    }
}

// The numbers 0 to 29999 fit an int2 and are unique, so only the last row can spoil the batch: 5
// is there already, 100000 is out of range, and "word" is no number. The count of 0 shows that the
// parts sent before it were undone too.
TEST_F(CommandTest, FailedBatchStoresNothing) {
    Run("CREATE TEMP TABLE numbers(n int2 UNIQUE)");
    std::vector<Values> table;
    for (std::int64_t i = 0; i < 30000; ++i) table.push_back({i});
    const auto runFails = [&](Variant last) {
        table.back() = {last};
        EXPECT_THROW(RunMany("INSERT INTO numbers VALUES (:n)", table), Exception);
        EXPECT_EQ(Run("SELECT count(*) FROM numbers"), "0;");
    };
    runFails(std::int64_t{5});       // refused by the server
    runFails(std::int64_t{100000});  // refused by the driver, when most rows have been sent
    runFails("word");
}

// Values and texts

TEST_F(CommandTest, ValuesCannotEndDollarBlocks) {
    Run(other, "DROP TABLE IF EXISTS victim");
    Run(other, "CREATE TABLE victim(a int)");
    // Put into the block as it stands, this value would end the dollar quotes, and the rest would
    // run as a statement.
    const auto attack = "$$; DROP TABLE victim; --";
    // The server knows no parameters between dollar quotes, so the driver has to write the value
    // into the text. Only the 13 characters before the value are compared, since its spelling
    // there is not the point.
    EXPECT_EQ(Run("SELECT :a || $$ note :x $$", {"outside", attack}).substr(0, 13), "outside note ");
    // Whether this statement succeeds is not asked; the last line of the test checks that the
    // table is still there.
    Failure("DO $$ BEGIN PERFORM :x; END $$", {attack});
    Failure("CREATE OR REPLACE FUNCTION pg_temp.f() RETURNS text LANGUAGE sql AS $$ SELECT :x $$", {attack});
    // The function returns the value unchanged, so whatever was done to protect it in the body is
    // no part of it.
    EXPECT_EQ(Failure("SELECT pg_temp.f()"), "no error: " + std::string(attack) + ";");
    EXPECT_EQ(Failure("SELECT * FROM victim"), "no error: ");
}

// What the value is for the server, the type of its parameter says, there as elsewhere.
TEST_F(CommandTest, ValuesInDollarBlocksHaveTheirTypes) {
    // As bytes, \101 is the four characters 5c 31 30 31 and not an octal escape for one letter.
    // The parameter's DataType decides this, not the look of the value.
    const struct {
        std::string Column;
        TDataType Type;
        Variant Value;
        std::string Stored;
    } cases[] = {
        {"bytea", dtBytes, R"(\101)", R"(\x5c313031)"},
        {"bytea", dtBlob, "$$ é", R"(\x242420c3a9)"},
        {"bytea", dtUnknown, Bytes{std::byte{0}}, R"(\x00)"},
        {"bool", dtBoolean, 1, "true"},
        {"bool", dtBoolean, "no", "false"},
        {"int", dtInt32, -1, "-1"},
        {"text", dtString, R"(\101)", R"(\101)"},
    };
    // The first text sends a real parameter, and in the second the value is written into the
    // block. Both must store the same.
    for (const std::string sql : {"INSERT INTO t VALUES (:v)", "DO $$ BEGIN INSERT INTO t VALUES (:v); END $$"}) {
        for (const auto& [column, type, value, stored] : cases) {
            Run("CREATE TEMP TABLE t (v " + column + ")");
            TPgSQLCommand command(connection);
            command.SetSQL(sql);
            command.Params[0].DataType = type;
            command.Params[0].SetValue(value);
            command.Execute();
            EXPECT_EQ(Run("SELECT v::text FROM t"), stored + ";") << sql << ' ' << column;
            Run("DROP TABLE t");
        }
    }
}

TEST_F(CommandTest, SeveralStatementsEndWithTheLastRows) {
    // The rows of SELECT 7 are passed over, because only the last statement's rows are shown.
    EXPECT_EQ(Run("CREATE TEMP TABLE s(a int); INSERT INTO s VALUES (1), (2); SELECT 7; SELECT a, 'x' FROM s ORDER BY a"),
              "1,x;2,x;");
    // A semicolon at the end does not count as one more, empty statement that would leave no rows.
    EXPECT_EQ(Run("SELECT 1; SELECT 2;"), "2;");
}

// Whatever the server says meanwhile, the time does not begin anew.
TEST_F(CommandTest, TimeoutIsADeadline) {
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().CommandTimeout = 1;
    // A notice arrives every quarter of a second for a minute. If each message started the time
    // anew, the limit of one second would never be reached.
    rows.GetCommand().SetSQL("DO $$ BEGIN FOR i IN 1..240 LOOP RAISE NOTICE '%', i; PERFORM pg_sleep(0.25); END LOOP; END $$");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(rows.Execute(), EPgError);
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
}

// Who runs it once more must not have it twice.
TEST_F(CommandTest, WhatTakesTooLongIsNotStoredLater) {
    TPgSQLConnection other;
    Open(other);
    // A temporary table would not be visible to the session under test, so this one is real and is
    // dropped at the end.
    Run(other, "CREATE TABLE late (i int)");
    TPgSQLCommand command(connection);
    command.CommandTimeout = 1;
    // The sleep comes before the row, so the limit of one second strikes while nothing is stored
    // yet.
    command.SetSQL("INSERT INTO late SELECT 1 FROM pg_sleep(30)");
    // Needed after the failure, to look for the server process in pg_stat_activity. The loop below
    // waits until that process is gone, for until then the insert could still finish and a count
    // of 0 would prove nothing.
    const auto process = connection.GetProcessID();
    EXPECT_THROW(command.Execute(), EPgError);
    while (Run(other, "SELECT count(*) FROM pg_stat_activity WHERE pid = :p", {process}) != "0;") usleep(20000);
    EXPECT_EQ(Run(other, "SELECT count(*) FROM late"), "0;");
    Run(other, "DROP TABLE late");
}

TEST_F(CommandTest, SaysWhatIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"  ", "No SQL statement provided"},
        {"SELECT $1::int", "Invalid parameters specified"},
        {"SELEC 1", "syntax error at or near \"SELEC\""},
        {"SELECT 1/0", "division by zero"},
        {"COPY pg_class FROM STDIN", "COPY FROM STDIN finds no data here. Use executemany, or in C++ a loader"},
    };
    for (const auto& [sql, message] : cases) {
        EXPECT_EQ(Failure(sql), message) << sql;
        // Each error must leave the session usable. That matters most for COPY, where the server
        // waits for data until it is told that none will come.
        EXPECT_EQ(Failure("SELECT 1"), "no error: 1;") << sql;
    }
}

// A known text is sent again after a failure, but never when it may have run.
TEST_F(CommandTest, NothingRunsTwice) {
    Run(other, "DROP SEQUENCE IF EXISTS calls");
    Run(other, "CREATE SEQUENCE calls");
    // The sequence counts the runs, because nextval is not undone when a statement fails.
    const auto sql = "SELECT 100 / (:n - nextval('calls'))";
    Run(sql, {std::int64_t{100}});
    Run(sql, {std::int64_t{100}});
    // The third run draws 3, and 3 - 3 gives the division by zero. A second try would draw 4,
    // return -100 and leave last_value at 4.
    EXPECT_EQ(Failure(sql, {std::int64_t{3}}), "division by zero");
    EXPECT_EQ(Run("SELECT last_value FROM calls"), "3;");
}

TEST_F(CommandTest, AutoCommitOffBeginsWithEveryFirstStatement) {
    Run(other, "DROP TABLE IF EXISTS undone");
    Run(other, "CREATE TABLE undone(a int)");
    // From here on the first statement after each Commit or Rollback has to begin a transaction,
    // whether its text is new, known, a SELECT or a batch.
    connection.AutoCommit = false;
    auto& transaction = connection.GetInternalTransaction();
    const auto insert = "INSERT INTO undone VALUES (:a)";
    Run(insert, {std::int64_t{1}});
    transaction.Commit();
    Run(insert, {std::int64_t{2}});  // known by now
    transaction.Rollback();
    Run("SELECT * FROM undone");
    // Reading alone is enough to begin one.
    EXPECT_TRUE(transaction.GetInTransaction());
    transaction.Rollback();
    RunMany(insert, {{std::int64_t{3}}, {std::int64_t{4}}});
    transaction.Rollback();
    // Only the first insert was committed. A 2, 3 or 4 here would mean that a statement had run
    // outside its transaction.
    EXPECT_EQ(Truth("SELECT * FROM undone"), "1;");

    // What a statement has begun ends with its failure; what was open before does not.
    EXPECT_EQ(Failure("SELECT 1 / 0"), "division by zero");
    EXPECT_FALSE(transaction.GetInTransaction());
    // The same failure through a command of its own, which is used once without and once within an
    // open transaction.
    TPgSQLCommand command(connection);
    command.SetSQL("SELECT 1 / 0");
    EXPECT_THROW(command.Execute(), EPgError);
    EXPECT_FALSE(transaction.GetInTransaction());
    // This insert opens the transaction, so the failure that follows must not close it.
    Run(insert, {std::int64_t{5}});
    EXPECT_THROW(command.Execute(), EPgError);
    EXPECT_TRUE(transaction.GetInTransaction());
}

// Batches

TEST_F(CommandTest, BatchesOfEveryKindAreWhole) {
    Run("CREATE TEMP TABLE batch(a int)");
    TPgSQLCommand command(connection);
    command.SetSQL("INSERT INTO batch(a) VALUES (:a)");
    command.DescribeParamTypes = true;
    command.Params[0].DataType = dtInt32;
    // One value for each run; ExecuteBatch is then told how many of them to use.
    command.Params[0].SetValueArray({std::int64_t{1}, std::int64_t{2}, std::int64_t{3}});
    command.ExecuteBatch(3);
    EXPECT_EQ(command.GetRowsAffected(), 3);
    EXPECT_EQ(Run("SELECT string_agg(a::text, ' ') FROM batch"), "1 2 3;");

    // The first pass meets a new text and the second a known one. In both, the rows of the two
    // runs appear one after the other.
    for (int run = 0; run < 2; ++run) {
        TPgSQLRecordSet rows(connection);
        rows.FieldOptions.AllFieldsAsText = true;
        rows.GetCommand().SetSQL("INSERT INTO batch VALUES (:a) RETURNING a");
        rows.GetCommand().Params[0].SetValueArray({std::int64_t{4}, std::int64_t{5}});
        rows.Execute(2);
        EXPECT_EQ(Show(rows), "4;5;");
    }
}

TEST_F(CommandTest, MarkersOfOneNameMayHaveParametersOfTheirOwn) {
    TPgSQLCommand command(connection);
    command.SetSQL("SELECT :a, :A");
    // Names are compared without regard to case, so merging leaves one parameter and otherwise
    // there are two. The list has to follow the switch at once, in both directions, without
    // another SetSQL.
    for (const int count : {1, 2, 1}) {
        command.MergeParamsByName = count == 1;
        EXPECT_EQ(command.Params.Count(), count);
    }
}

TEST_F(CommandTest, BatchesWithoutMarkersRunForEachItem) {
    Run("CREATE TEMP TABLE batch(n int, name text)");
    TPgSQLCommand command(connection);
    // Two texts insert three rows each. The update then runs three times over six rows, which
    // makes 18, and leaves n at 3 and the name at newxxx. A SELECT affects no rows.
    const std::pair<const char*, std::int64_t> cases[] = {{"INSERT INTO batch VALUES (0, 'new')", 3},
                                                          {"INSERT INTO batch VALUES (0, $$new$$)", 3},
                                                          {"UPDATE batch SET n = n + 1, name = name || $$x$$", 18},
                                                          {"SELECT abs(1)", 0}};
    for (const auto& [sql, count] : cases) {
        command.SetSQL(sql);
        command.ExecuteBatch(3);
        EXPECT_EQ(command.GetRowsAffected(), count) << sql;
    }
    EXPECT_EQ(Run("SELECT DISTINCT * FROM batch"), "3,newxxx;");

    const auto blob = New<TBlob>();
    blob->SetAsString("long");
    // Short texts, a blob and a NULL share one column, so the batch cannot rely on the kind of its
    // first value.
    EXPECT_EQ(RunMany("INSERT INTO batch VALUES (:n, :name)", {{1, "short"}, {2, blob}, {3, Variant()}, {4, "short"}}), "4");
    // The NULL fails the NOT LIKE condition and drops out, as do the rows named newxxx.
    EXPECT_EQ(Run("SELECT string_agg(name, ' ' ORDER BY n) FROM batch WHERE name NOT LIKE 'new%'"), "short long short;");
}

// In whatever encoding the session speaks.
TEST_F(CommandTest, BlobsAreBytesForByteaAndElseTexts) {
    // In Latin-1 é is the single byte E9, in UTF-8 it is C3 A9. As text the blob must arrive as
    // the character, and as bytea with its bytes unchanged. The list shows that a blob can also
    // spell an array, blanks included.
    connection.SetCharset("LATIN1");
    const auto blob = New<TBlob>(), list = New<TBlob>();
    blob->SetAsString("é\\");
    list->SetAsString(" {1,2} ");
    EXPECT_EQ(Run("SELECT :t::text = U&'\\00E9\\005C', :b::bytea = '\\xc3a95c', (:i::int[])[2]", {blob, blob, list}),
              "True,True,2;");

    // Between dollar quotes only the program knows the type.
    Run("CREATE TEMP TABLE noted (t text, b bytea)");
    TPgSQLCommand command(connection);
    command.SetSQL("DO $$ BEGIN INSERT INTO noted VALUES (:t, :b); END $$");
    // Marks the first blob as text. The second has no type set and is stored as bytes, though both
    // hold the same content.
    command.Params[0].DataType = dtMemo;
    SetValues(command, {blob, blob});
    command.Execute();
    EXPECT_EQ(Run("SELECT t = U&'\\00E9\\005C', b = '\\xc3a95c' FROM noted"), "True,True;");
}

// Scripts and the bodies of functions have ":" and "?" of their own.
TEST_F(CommandTest, TakesTextsAsTheyAre) {
    Run("CREATE TEMP TABLE notes (note text, tags jsonb)");
    for (const bool isLate : {false, true}) {  // when the text is there already
        const auto run = [&](const char* sql, const Values& values = {}) {
            TPgSQLCommand command(connection);
            // In the late pass the text is first parsed for markers and only then declared to be
            // taken as it is.
            command.SkipParamParsing = !isLate;
            command.SetSQL(sql);
            // For a text parsed before, this has to discard the parameters made for its "?" and
            // ":", or the values added next would land behind them.
            command.SkipParamParsing = true;
            for (const auto& value : values) command.Params.Add(std::make_unique<TParamDesc>("p")).SetValue(value);
            command.Execute();
        };
        run("CREATE OR REPLACE FUNCTION pg_temp.has(j jsonb) RETURNS boolean LANGUAGE sql AS $$ SELECT j ? 'a' $$");
        run("INSERT INTO notes VALUES ($$Ready? Call :office$$, '{\"a\": 1}')");
        // The numbers decide, not the order in the text: $1 is "{}" for the tags and $2 is ":x"
        // for the note.
        run("INSERT INTO notes VALUES ($2, $1)", {std::string("{}"), std::string(":x")});
        // Here "?" is the jsonb operator for the presence of a key. The first row has the key and
        // the second has the note :x, so neither is deleted.
        run("DELETE FROM notes WHERE NOT tags ? 'a' AND note <> $1", {std::string(":x")});
        EXPECT_EQ(Run("SELECT note, pg_temp.has(tags) FROM notes"), "Ready? Call :office,True;:x,False;");
        EXPECT_THROW(run("SELECT cardinality($1)", Values(100, std::string("{}"))), Exception);  // more values than markers
        run("TRUNCATE notes");
    }
    // Only $1 has a cast. Both texts give 4 and 5, fetched at once or in blocks.
    for (const char* sql : {"VALUES ($1::int), ($2)", "SELECT n FROM generate_series($1::int, $2) n"}) {
        for (const bool fetchAll : {true, false}) {
            TPgSQLRecordSet rows(connection);
            rows.FetchAll = fetchAll;
            rows.GetCommand().SkipParamParsing = true;
            rows.GetCommand().SetSQL(sql);
            for (const int value : {4, 5}) rows.GetCommand().Params.Add(std::make_unique<TParamDesc>("p")).SetValue(value);
            rows.Open();
            EXPECT_EQ(Show(rows), "4;5;") << sql;
        }
    }
}

// They have the types of moments as fields have them.
TEST_F(CommandTest, DescribesItsParameters) {
    // For each type a value is read from a field and stored through a parameter that copies the
    // field's DataType and SubDataType. The server then compares the column with the literal it
    // all began with.
    for (const std::string type : {"date", "time", "timetz", "timestamp", "timestamptz"}) {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT '2024-02-29 10:00+00'::" + type);
        rows.Open();
        const auto& field = rows.Fields()[0];
        TPgSQLCommand command(connection);
        command.DescribeParamTypes = true;
        command.SetSQL("CREATE TEMP TABLE IF NOT EXISTS at_" + type + " (at " + type + ")");
        command.Execute();
        command.SetSQL("INSERT INTO at_" + type + " VALUES (:at)");
        command.Params[0].DataType = field.DataType;
        command.Params[0].SubDataType = field.SubDataType;
        command.Params[0].SetValue(rows.GetFieldAsParam(field, *rows.GetNextRecord()));
        command.Execute();
        EXPECT_EQ(Run("SELECT at = '2024-02-29 10:00+00' FROM at_" + type), "True;") << type;
    }
    // pg_typeof tells which type the parameter was declared with; no value is set. The range of an
    // unsigned 64-bit number goes beyond int8, hence numeric.
    const std::pair<TDataType, const char*> types[] = {{dtSingle, "real"},
                                                       {dtExtended, "double precision"},
                                                       {dtUInt64, "numeric"},
                                                       {dtBytes, "bytea"},
                                                       {dtVarBytes, "bytea"},
                                                       {dtHeapVarBytes, "bytea"},
                                                       {dtWideString, "character varying"}};
    for (const auto& [type, name] : types) {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().DescribeParamTypes = true;
        rows.GetCommand().SetSQL("SELECT pg_typeof(:v)::text");
        rows.GetCommand().Params[0].DataType = type;
        rows.Open();
        EXPECT_EQ(Show(rows), std::string(name) + ";") << type;
    }
}

// Output parameters

class OutputTest : public CommandTest {
protected:
    // Appends the parameter. Result columns go to output parameters in order, so the order of the
    // calls has to match the columns.
    static TParamDesc& AddOutput(TPgSQLCommand& command, const char* name, TDataType type) {
        auto& param = command.Params.Add(std::make_unique<TParamDesc>(name));
        param.Direction = TParamDirection::pdOutput;
        param.DataType = type;
        return param;
    }

    // An array parameter holds one item for each run or row. A NULL is shown as "-", so 90, NULL
    // and 290 read "90,-,290".
    static std::string ValuesOf(const TParamDesc& param) {
        std::string text;
        for (int i = 0; i < param.GetArraySize(); ++i) {
            const auto& value = param.GetItemValue(i);
            text += (i > 0 ? "," : "") + (value.IsNull() ? "-" : value.ToText());
        }
        return text;
    }
};

TEST_F(OutputTest, EachRunOfABatchHasItsOwn) {
    Run("CREATE TEMP TABLE accounts (id int, balance int)");
    Run("INSERT INTO accounts VALUES (1, 100), (3, 300), (3, 301)");
    TPgSQLCommand command(connection);
    command.SetSQL("UPDATE accounts SET balance = balance - 10 WHERE id = :id RETURNING balance");
    // The batch below makes four runs and skips the first item, so 9 is never used. Id 1 gives 90,
    // id 2 finds no row, id 3 finds two and gives the first, 290, and id 1 once more gives 80.
    command.Params[0].SetValueArray({9, 1, 2, 3, 1});
    auto& balance = AddOutput(command, "balance", dtInt32);
    // Stands in the place before the first run and must survive the batch.
    balance.SetValue(5);
    command.ExecuteBatch(4, 1);
    EXPECT_EQ(ValuesOf(balance), "5,90,-,290,80");
    // A count of zero or less runs nothing and leaves the outputs as they were, but resets the
    // number of rows affected.
    for (const int none : {0, -1}) {
        command.ExecuteBatch(none, 1);
        EXPECT_EQ(ValuesOf(balance), "5,90,-,290,80");
        EXPECT_EQ(command.GetRowsAffected(), 0);
    }
    command.Params[0].SetValue(2);
    // A single run replaces the whole array of results. Without a row for id 2, one NULL is left.
    command.Execute();
    EXPECT_EQ(ValuesOf(balance), "-");

    // Lists of rows
    std::vector<Variant> ids;
    std::string expected;
    for (int i = 0; i < 1050; ++i) {
        ids.emplace_back(i);
        expected += (i > 0 ? "," : "") + std::to_string(-i);
    }
    command.SetSQL("INSERT INTO accounts VALUES (:id, 0) RETURNING -id");
    command.Params[0].SetValueArray(ids);
    auto& negative = AddOutput(command, "negative", dtInt32);
    // Run i returns -i, so any row credited to the wrong run would show in the list.
    command.ExecuteBatch(1050);
    EXPECT_EQ(ValuesOf(negative), expected);

    Run("CREATE OR REPLACE PROCEDURE add_to(a int, INOUT s int) LANGUAGE plpgsql AS 'BEGIN s := s + a; END'");
    command.CreateProcCall("add_to");
    command.Params[0].SetValueArray({1, 2});
    command.Params[1].SetValueArray({10, 20});
    // The second parameter goes in and comes out: 10 + 1 and 20 + 2 replace the 10 and 20 it held.
    command.ExecuteBatch(2);
    EXPECT_EQ(ValuesOf(command.Params[1]), "11,22");
}

// Whoever runs the statement, and whatever the columns are.
TEST_F(OutputTest, ColumnsGoToTheNextParameter) {
    connection.Settings.TypeOptions.CompositeTypes = true;
    Run("CREATE TYPE pg_temp.place AS (town text, zip int)");
    // One row with a composite, an integer, a NULL, a numeric and an oid, to be spread over five
    // parameters in this order.
    const auto sql = "SELECT ROW('Bonn', 53111)::pg_temp.place, 7, NULL::text, 4.5::numeric(5, 2), 26::oid";
    for (const bool hasRecordSet : {false, true}) {
        TPgSQLRecordSet rows(connection);
        rows.FieldOptions.OidAsInteger = true;
        TPgSQLCommand alone(connection);
        // The same statement runs once through a record set's command and once through a command
        // without one.
        auto& command = hasRecordSet ? rows.GetCommand() : alone;
        command.SetSQL(sql);
        const auto &home = AddOutput(command, "home", dtObject), &number = AddOutput(command, "number", dtInt32),
                   &text = AddOutput(command, "text", dtString), &price = AddOutput(command, "price", dtFloat),
                   &oid = AddOutput(command, "oid", dtPgLargeObject);
        hasRecordSet ? rows.Execute() : command.Execute();
        EXPECT_EQ(ValuesOf(home) + ValuesOf(number) + ValuesOf(text) + ValuesOf(price) + ValuesOf(oid), "(Bonn,53111)7-4.526");
    }
}

// However the set shows its fields and reads its rows.
TEST_F(OutputTest, HaveTheTypesOfTheirParameters) {
    // Block reading and text fields are choices of the record set. The parameters must get their
    // own types in all four combinations.
    for (const bool inBlocks : {false, true}) {
        for (const bool asText : {false, true}) {
            TPgSQLRecordSet rows(connection);
            rows.FetchAll = !inBlocks;
            rows.FieldOptions.AllFieldsAsText = asText;
            auto& command = rows.GetCommand();
            command.SetSQL("SELECT i, i > 60, 'é'::bytea, 'é'::text FROM generate_series(1, 100) i");
            const auto &number = AddOutput(command, "number", dtInt32), &flag = AddOutput(command, "flag", dtBoolean),
                       &text = AddOutput(command, "text", dtWideString), &bytes = AddOutput(command, "bytes", dtBytes);
            // In block mode not all rows are there after Execute, so the loop below reads to the
            // end before the items are counted.
            rows.Execute();
            while (rows.GetNextRecord()) continue;
            ASSERT_EQ(number.GetArraySize(), 100);
            EXPECT_EQ(number.GetItemValue(61).ToInt64(), 62);
            // Items count from 0: item 61 is row 62, which is above 60, and item 59 is row 60,
            // which is not. As text, both flags would first have to be understood as booleans.
            EXPECT_TRUE(flag.GetItemValue(61).ToBool() && !flag.GetItemValue(59).ToBool());
            EXPECT_EQ(text.GetItemValue(99), Variant(std::u16string(u"é")));
            EXPECT_EQ(bytes.GetItemValue(99), Variant(ToBytes(AsBytes(std::string_view("é")))));
        }
    }
}

// A sum of integers is a numeric, which is shown as a float unless the options say otherwise.
TEST_F(OutputTest, HoldAllDigitsOfNumbers) {
    // 9007199254740993 is 2^53 + 1, the first whole number a double cannot hold; on the way
    // through one it would end in 2.
    const std::string sql =
        "SELECT 9007199254740993::numeric, 9007199254740993::numeric, 12345678901234567890.50::numeric(30, 2), 1.5::numeric,"
        " 90071992547409.93::money, 'NaN'::numeric";
    for (const bool asText : {false, true}) {
        TPgSQLRecordSet rows(connection);
        rows.FieldOptions.AllFieldsAsText = asText;
        auto& command = rows.GetCommand();
        command.SetSQL(sql);
        std::string values;
        // All six have the same name, as only their positions matter. The fourth is declared an
        // integer but gets 1.5, which must be kept and not rounded.
        for (const auto type : {dtInt64, dtString, dtFMTBCD, dtInt64, dtBCD, dtFMTBCD}) AddOutput(command, "n", type);
        rows.Execute();
        for (const auto& param : command.Params) values += ValuesOf(*param) + " ";
        EXPECT_EQ(values, "9007199254740993 9007199254740993 12345678901234567890.5 1.5 90071992547409.93 NaN ");
        EXPECT_EQ(command.Params[0].GetItemValue().Type(), VarType::Int64);
    }
}

TEST_F(CommandTest, RoutinesGetWholeValues) {
    Run("CREATE FUNCTION pg_temp.number(a numeric) RETURNS text LANGUAGE sql AS 'SELECT a::text';"
        "CREATE FUNCTION pg_temp.moment(a timestamp) RETURNS text LANGUAGE sql AS 'SELECT a::text'");
    TBcd bcd;
    TryTextToBcd("1.5", bcd);
    // Currency 25000 is 2.5, and the unsigned number is the largest of its kind, beyond int8. A
    // DateTime counts days, so 45000.5 is noon; 45000 is midnight and must still reach the routine
    // as a timestamp, not as a mere date.
    const struct {
        const char* Routine;
        Variant Value;
        const char* Text;
    } cases[] = {
        {"number", bcd, "1.5;"},
        {"number", Currency{25000}, "2.5;"},
        {"number", std::uint64_t{18446744073709551615U}, "18446744073709551615;"},
        {"moment", DateTime{45000.5}, "2023-03-15 12:00:00;"},
        {"moment", DateTime{45000}, "2023-03-15 00:00:00;"},
    };
    for (const auto& [routine, value, text] : cases) {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().CreateProcCall(std::string("pg_temp.") + routine, std::vector<PgArgument>{{"", value}});
        rows.Execute();
        EXPECT_EQ(Show(rows), text);
    }
}

// A part of it has been sent when the value turns up.
TEST_F(CommandTest, AValueThatEndsALongBatchIsNamed) {
    Run("CREATE TEMP TABLE batch(a int, b text)");
    const auto runBatch = [&](const Variant& last) {
        TPgSQLCommand command(connection);
        command.SetSQL("UPDATE batch SET a = :a, b = :b");
        std::vector<Variant> numbers(60, std::int64_t{1});
        // Only the last of 60 rows differs. The texts of 3000 characters add up to 180000 bytes.
        numbers.back() = last;
        command.Params[0].SetValueArray(numbers);
        command.Params[1].SetValueArray(std::vector<Variant>(60, std::string(3000, 'x')));
        command.ExecuteBatch(60);
    };
    // Shows that the batch itself is sound before the same one is run with a value the column
    // cannot take.
    runBatch(std::int64_t{1});
    Run("BEGIN");
    try {
        // The column is an int, so 2.5 cannot be sent without loss.
        runBatch(2.5);
        ADD_FAILURE();
    } catch (const std::exception& error) {
        // Rows are counted from 1 over the whole batch, not within the part that was being sent.
        EXPECT_TRUE(std::string_view(error.what()).starts_with("Parameter \"a\" in row 60")) << error.what();
    }
    Run("ROLLBACK");
}

TEST_F(CommandTest, PreparesAfterARun) {
    TPgSQLCommand command(connection);
    command.SetSQL("SELECT 1 AS a");
    command.Execute();
    // The command has run without being prepared, and Prepare must still find the description of
    // its single column.
    command.Prepare();
    EXPECT_EQ(command.GetColumns().size(), 1u);
}

TEST_F(CommandTest, ANoticeHandlerMayRunStatements) {
    Run("CREATE FUNCTION pg_temp.tell() RETURNS int LANGUAGE plpgsql AS 'BEGIN RAISE NOTICE ''x''; RETURN 1; END'");
    int runs = 0;
    // In the first two calls the handler does nothing. In the third, when the text is known, it
    // runs 1098 other statements from inside the notice, and the call that raised it must still
    // return 1. Its counter also ends the loop outside.
    connection.OnNotice = [&](const TPgErrors&) {
        // More than are remembered at a time.
        for (; runs > 1 && runs < 1100; ++runs) Run("SELECT " + std::to_string(runs));
    };
    for (; runs < 3; ++runs) EXPECT_EQ(Run("SELECT pg_temp.tell()"), "1;");
    // The handler refers to a local variable, so it has to be removed before the test returns.
    connection.OnNotice = nullptr;
}

// What runs is not pulled from under the driver's feet.
TEST_F(CommandTest, HandlersLeaveTheStatementThatRuns) {
    Run("CREATE FUNCTION pg_temp.tell(i int) RETURNS int LANGUAGE plpgsql AS 'BEGIN RAISE NOTICE ''x''; RETURN i; END'");
    TPgSQLRecordSet rows(connection);
    rows.FetchAll = false;
    rows.GetCommand().SetSQL("SELECT pg_temp.tell(:i)");
    rows.GetCommand().Params[0].SetValue(5);
    // Both actions are tried from within the notice, while Open is still waiting for the
    // function's row.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { rows.GetCommand().SetSQL("SELECT 1"); }, "The command is running"},
        {[&] { rows.Close(), rows.Open(); }, "The records are being opened"}};
    for (const auto& [action, error] : cases) {
        connection.OnNotice = [&](const TPgErrors&) { action(); };
        // The refusal raised inside the handler has to come out of the outer Open.
        EXPECT_EQ(ErrorOf([&] { rows.Open(); }), error);
        connection.OnNotice = nullptr;
        // The same set opens again with its old text and value, so the refused action has changed
        // nothing.
        rows.Open();
        EXPECT_EQ(Show(rows), "5;");
        rows.Close();
    }

    // Its values are its own.
    rows.GetCommand().SetSQL("SELECT pg_temp.tell(:i), :b::text");
    rows.GetCommand().Params[0].SetValue(5);
    const auto blob = New<TBlob>();
    blob->SetAsString("long");
    rows.GetCommand().Params[1].SetValue(blob);
    // Removes the parameters while the statement that uses them is running. The run must keep what
    // it needs until its rows are there.
    connection.OnNotice = [&](const TPgErrors&) { rows.GetCommand().Params.Clear(); };
    rows.Open();
    EXPECT_EQ(Show(rows), "5,long;");
    connection.OnNotice = nullptr;
    rows.Close();
    rows.GetCommand().SetSQL("SELECT 5");

    // The rows that were about to be read have gone with the session.
    rows.OnCheckCancel = [&] { return connection.Disconnect(), connection.Connect(), false; };
    // The handler does not ask to cancel, but it replaces the session during Open. Reading on
    // would mean waiting in the new session for rows of the old one, so Open has to fail.
    EXPECT_THROW(rows.Open(), Exception);
    EXPECT_EQ(Run("SELECT 42"), "42;");
}

TEST_F(CommandTest, CountsTheRowsOfATableBehindAQuery) {
    TPgSQLCommand command(connection);
    command.SetSQL("SELECT 1; CREATE TEMP TABLE five AS SELECT generate_series(1, 5)");
    command.Execute();
    // The last statement counts. The SELECT before it would give 1.
    EXPECT_EQ(command.GetRowsAffected(), 5);
}

// Requests

class CountingVio final : public TVkVioTcp {
public:
    CountingVio(const TransportPlan& plan, int& writes) : TVkVioTcp(plan.Host, plan.Port, plan.IPVersion), writes_(writes) {}

    // Counts calls, not bytes: whatever the driver hands over in one call is one request.
    std::size_t Write(std::span<const std::byte> from) override {
        ++writes_;
        return TVkVioTcp::Write(from);
    }

private:
    // Belongs to the test, which must keep it alive as long as the connection.
    int& writes_;
};

TEST_F(CommandTest, StatementsCostOneRoundTrip) {
    // Declared before the connection and so destroyed after it; closing the connection may still
    // write.
    int writes = 0;
    TPgSQLConnection counted;
    // With this option the connection gets its transport from the handler below, which returns
    // plain TCP with a counter.
    counted.Settings.HttpOptions.Enabled = true;
    counted.Handlers.HttpTunnel = [&](const TransportPlan& plan) { return std::make_unique<CountingVio>(plan, writes); };
    const auto count = [&](const std::function<void()>& run) {
        writes = 0;
        run();
        return writes;
    };
    EXPECT_EQ(count([&] { Open(counted); }), 3);  // a name and a password
    const auto select = [&] { Run(counted, "SELECT :a::int8, 'x'", {std::int64_t{1}}); };
    const auto insert = [&] { Run(counted, "INSERT INTO counted VALUES (:a)", {std::int64_t{1}}); };
    int texts = 0;
    // The cast to float8 adds a column of another type, which must not cost a further request even
    // when the text is new.
    const auto readFloats = [&](const std::string& sql) { return [=, &counted] { Run(counted, sql + ", 1.5::float8"); }; };
    EXPECT_EQ(count([&] { Run(counted, "CREATE TEMP TABLE counted(a int8)"); }), 1);
    // With AutoCommit off the first statement also has to begin a transaction, and that must
    // travel in the same write.
    for (const bool autoCommit : {true, false}) {
        counted.AutoCommit = autoCommit;
        for (int run = 0; run < 2; ++run) {
            EXPECT_EQ(count(select), 1);
            EXPECT_EQ(count(insert), 1);
            // The growing number makes each of these texts new, while the others repeat.
            EXPECT_EQ(count(readFloats("SELECT " + std::to_string(++texts))), 1);
            EXPECT_EQ(count(readFloats("INSERT INTO counted VALUES (1) RETURNING ARRAY[a]")), 1);
        }
    }
    // Shows that the second half of the loop did open a transaction, so its counts include the
    // beginning of one.
    EXPECT_EQ(counted.GetProtocol().TransactionStatus(), 'T');
}

// With AutoCreateParams off, a new text can use the parameters that are there.
TEST_F(CommandTest, MarkersTakeParametersByName) {
    TPgSQLRecordSet rows(connection);
    auto& command = rows.GetCommand();
    command.SetSQL("SELECT :first::text, :second::text");
    SetValues(command, {"1st", "2nd"});
    command.AutoCreateParams = false;
    // Names match whatever their case. A plain "?" has no name and takes the parameter at its own
    // position, here the second.
    for (const auto& [text, expected] :
         {std::pair("SELECT :second::text, :FIRST::text", "2nd,1st;"), std::pair("SELECT :second::text, ?::text", "2nd,2nd;")}) {
        command.SetSQL(text);
        rows.Execute();
        EXPECT_EQ(Show(rows), expected) << text;
    }
    command.SetSQL("SELECT :third::text, :First::text, :third::text");
    // There is no parameter named third, and with AutoCreateParams off none is made.
    EXPECT_THROW(rows.Execute(), Exception);
    // They may also be made behind it, in any order.
    for (const char* name : {"third", "first"}) {
        command.Params.Clear();
        command.Params.Add(std::make_unique<TParamDesc>("unused"));
        command.Params.Add(std::make_unique<TParamDesc>(name)).SetValue(name);
        command.Params.Add(std::make_unique<TParamDesc>(*name == 't' ? "first" : "third"))
            .SetValue(*name == 't' ? "first" : "third");
        rows.Execute();
        EXPECT_EQ(Show(rows), "third,first,third;");
    }
    command.SetSQL("SELECT :third::text");

    // Switched on, it reads the present text.
    command.AutoCreateParams = true;
    ASSERT_EQ(command.Params.Count(), 1);
    command.Params[0].SetValue("3rd");
    // Setting the option again when it is already on must not build the list anew, or the value
    // just given would be lost.
    command.AutoCreateParams = true;
    rows.Execute();
    EXPECT_EQ(Show(rows), "3rd;");
}

}  // namespace
