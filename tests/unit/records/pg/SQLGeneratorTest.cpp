/*
 * Runs the statements that a generator derives from a query against a live PostgreSQL server and
 * looks at what they did. A test opens a query in a record set, changes, appends or deletes
 * records there, and an event of the set asks the generator for the statement and executes it. One
 * helper keeps just the result of that statement as text; another also puts the returned values
 * into the record, which the tests with keys made by the server depend on. Updates are written at
 * once or cached, applied, rolled back and applied again. What the table holds in the end is
 * mostly read by a query of its own.
 */
#include "records/pg/SqlGenerator.h"

#include "records/FieldEncryption.h"
#include "unit/pg/StatementSession.h"

using enum TUpdateRecKind;

namespace {

class SQLGeneratorTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // Many tests begin with DROP ... IF EXISTS, which sends a notice when there is nothing to
        // drop. From this level on such notices are not sent. A skipped test has no session to set
        // this in.
        if (!IsSkipped()) Run("SET client_min_messages = error");
    }

    // Runs a generated statement and returns its rows, or how many it has touched.
    std::string Run(const TGeneratedSql& sql) {
        TPgSQLRecordSet rows(connection);
        sql.SetTo(rows.GetCommand());
        rows.GetCommand().Prepare();
        rows.Execute();
        // Rows come back as text with commas between values and ";" behind each row, such as
        // "2,7;". A statement without rows gives its count, such as "1". Tests compare with both
        // forms, so the difference between "1" and "1;" matters.
        return rows.ReturnsRows() ? Show(rows) : std::to_string(rows.GetRowsAffected());
    }
    using StatementTest::Run;

    // Opens a query whose changes are written to its table.
    void Edit(TPgSQLRecordSet& records, TSQLGenerator& generator, std::string_view sql, const Values& values = {}) {
        records.GetCommand().SetSQL(sql);
        SetValues(records.GetCommand(), values);
        // The statement runs in the change event, so a raised error reaches the caller of the
        // change and the test can expect it.
        records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
            // An empty set has no current record. The new record then also serves as the old one,
            // so that the reference is valid.
            const auto* old = records.GetCurrentItem();
            const auto statement = generator.GenerateSQL({kind, record, old ? *old : record, true});
            // An empty text means that there is nothing to write. touched then keeps its former
            // value, which is why tests set it to "none" before a change that may need no
            // statement.
            if (!statement.Text.empty()) touched = Run(statement);
        };
        records.Open();
    }

    static void Put(TPgSQLRecordSet& records, RecBuf& record, std::string_view field, const Variant& value) {
        // Fields are found by the name they have in the query, which need not be that of the
        // column.
        records.PutFieldAsVariant(records.Fields().FieldByName(field), record, value);
    }

    // The record takes the values of the first one that a statement returns.
    void Take(TPgSQLRecordSet& records, RecBuf& record, TPgSQLRecordSet& answer) {
        const auto* row = answer.GetNextRecord();
        // Without a returned row the record stays as it is. Values are matched by name and not by
        // position, so a statement may return some of the fields in an order of its own.
        for (int i = 0; row && i < answer.Fields().Count(); ++i) {
            Put(records, record, answer.Fields()[i].Name, answer.GetFieldAsParam(answer.Fields()[i], *row));
        }
    }

    TUpdateRecAction Write(TPgSQLRecordSet& records, TSQLGenerator& generator, const TRecordUpdate& update,
                           bool takesValues = true) {
        const auto sql = generator.GenerateSQL(update);
        // Nothing to write counts as success. Otherwise cached updates would keep such a record as
        // a failed one.
        if (sql.Text.empty()) return TUpdateRecAction::urApplied;
        TPgSQLRecordSet answer(connection);
        sql.SetTo(answer.GetCommand());
        answer.Execute();
        // The values are taken before the count is checked, into the record that the caller goes
        // on with.
        if (takesValues) Take(records, update.NewRecord, answer);
        // Exactly one row has to be touched. None means that the record was not found, and more
        // than one that its key was not unique; both are failures.
        return answer.GetRowsAffected() == 1 ? TUpdateRecAction::urApplied : TUpdateRecAction::urFail;
    }

    void Change(TPgSQLRecordSet& records, std::string_view field, const Variant& value) {
        // The field is changed in a record of its own. The current one keeps its former values
        // until UpdateRecord, so the event can tell old from new.
        auto record = records.GetRecord();
        Put(records, record, field, value);
        records.UpdateRecord(record);
    }

    // Result of the last statement that Edit's event has run, as text. It stays from change to
    // change unless a test resets it.
    std::string touched;
};

TEST_F(SQLGeneratorTest, WritesChangesOfNastyNamesAndValues) {
    Run("CREATE SCHEMA IF NOT EXISTS \"up date\"");
    // With "off" a backslash in an ordinary literal starts an escape, with "on" it is a plain
    // character. The values below contain both backslashes and quotes, so they must arrive
    // unchanged in either mode.
    for (const char* conforming : {"on", "off"}) {
        Run(std::string("SET standard_conforming_strings = ") + conforming);
        Run("DROP TABLE IF EXISTS \"up date\".\"a\"\"b.c\"");
        // The names hold a quote, a percent sign, a colon, a question mark and a letter beyond
        // ASCII. Old_order and order_2 are columns beside order, so a name made from order with a
        // prefix or a number must not be mistaken for them.
        Run("CREATE TABLE \"up date\".\"a\"\"b.c\" (\"order\" text PRIMARY KEY, \"x\"\"y\" text, \"Élan\" int DEFAULT 7, "
            "\"50%s:a\" text, "
            "\"q?\" text, \"Old_order\" text, \"order_2\" text)");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        Edit(records, generator, "SELECT * FROM \"up date\".\"a\"\"b.c\"");
        std::string expected;
        // "a" and "A" differ in case alone, and "" is a key like the others. Some values look like
        // parameter markers or like the end of a literal, which would change the statement if they
        // were pasted into it unescaped.
        const std::vector<std::string> values = {"a",  "A",      "",  "it's", "\\", "\\'", "a\\' OR 1=1 --",
                                                 "$1", ":order", "?", "\"",   "é\n"};
        for (const auto& value : values) {
            auto record = records.InitRecord();
            for (const char* field : {"order", "x\"y", "50%s:a", "q?"}) Put(records, record, field, value);
            records.AppendRecord(record);
            EXPECT_EQ(touched, "1");
        }
        // Élan was not put into the records, so the 7 shows that its default was left to the
        // server. All twelve rows must have the same text in the key and in "q?".
        EXPECT_EQ(Run("SELECT count(*) FROM \"up date\".\"a\"\"b.c\" WHERE \"Élan\" = 7 AND \"order\" = \"q?\""),
                  std::to_string(values.size()) + ";");

        // Each change reaches its own row alone, also that of the key.
        records.SetToBegin();
        for (std::size_t i = 0; records.GetNextRecord(); ++i) {
            for (const char* field : {"x\"y", "50%s:a", "Old_order", "order_2"}) Change(records, field, values[i] + "!");
            EXPECT_EQ(touched, "1");
            touched = "none";
            // The value is already there, so no statement may run and touched has to stay "none".
            Change(records, "x\"y", values[i] + "!");
            EXPECT_EQ(touched, "none");
            // Here the key itself changes. The row can be found only by its old value, while the
            // new one is written.
            Change(records, "order", values[i] + "*");
            EXPECT_EQ(touched, "1");
        }
        // "q?" was never changed and still holds the original value. The others are checked
        // against it: it's became it's! in three columns and it's* in the key.
        EXPECT_EQ(Run("SELECT count(*) FROM \"up date\".\"a\"\"b.c\" WHERE \"x\"\"y\" = \"q?\" || '!' AND \"order\" = \"q?\" || "
                      "'*' AND "
                      "\"Old_order\" = \"x\"\"y\" AND order_2 = \"x\"\"y\""),
                  std::to_string(values.size()) + ";");

        // Deletes from the front until one record is left, which is the last value with its
        // changed key.
        while (records.GetRecordCount() > 1) {
            records.SetRecordNo(1);
            records.DeleteRecord();
            EXPECT_EQ(touched, "1");
        }
        EXPECT_EQ(Run("SELECT \"order\" FROM \"up date\".\"a\"\"b.c\""), "é\n*;");
        // Switched on after the generator has already written statements, and the next one has to
        // work as well.
        generator.QuoteNames = true;
        Change(records, "order", "last");
        EXPECT_EQ(Run("SELECT \"order\" FROM \"up date\".\"a\"\"b.c\""), "last;");
    }
    // The schema is a lasting one, unlike the temporary tables elsewhere, so it has to be removed.
    Run("DROP SCHEMA \"up date\" CASCADE");
}

// The second field of each query shows the same column.
TEST_F(SQLGeneratorTest, NamesMayBeWordsOfTheLanguage) {
    // Words of the language stand here as names of tables, columns and aliases, also without AS:
    // in "values or" the column values is shown as or. The last query joins the table to itself,
    // and its changes must go to the alias insert.
    const char* const queries[] = {
        "SELECT id, values FROM update WHERE (values > 0) AND between > 0 ORDER BY id",
        "SELECT id, values or, between and FROM update ORDER BY id",
        "SELECT id, values is, between AS where FROM update AS set WHERE set.cube > 0 ORDER BY id",
        "SELECT id, values, cube FROM update GROUP BY cube, id, values ORDER BY id",
        "SELECT insert.id, insert.values case, by.values FROM update insert LEFT JOIN update by ON by.id = insert.cube ORDER BY "
        "1",
    };
    for (const std::string query : queries) {
        SCOPED_TRACE(query);
        Run("CREATE TEMP TABLE update (id int, values int, between int DEFAULT 1, cube int DEFAULT 1)");
        Run("INSERT INTO update VALUES (1, 1), (2, 2), (3, 3)");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        Edit(records, generator, query);
        // The second field is called values, or, is, values and case in turn, so its name is taken
        // from the open query.
        const std::string field = records.Fields()[1].Name;
        records.SetRecordNo(2);
        Change(records, field, 7);
        // The queries differ in the number of their columns. The first three characters, the id
        // and the new value, are common to them.
        EXPECT_EQ(Run(generator.GenerateRefreshSQL(records.GetRecord())).substr(0, 3), "2,7");
        records.SetRecordNo(1);
        records.DeleteRecord();
        auto record = records.InitRecord();
        Put(records, record, "id", 4);
        Put(records, record, field, 5);
        records.AppendRecord(record);
        // Record 2 got the 7, record 1 was deleted and 4 was added with 5, whatever the column was
        // called in the query.
        EXPECT_EQ(Run("SELECT id, values FROM update ORDER BY id"), "2,7;3,3;4,5;");
        Run("DROP TABLE update");
    }
}

// A value of any type finds its row again, however the column is stored.
TEST_F(SQLGeneratorTest, FindsRecordsByKeysOfAllTypes) {
    // The values lie at the edges of their types. 16777217 is one more than float4 can hold
    // exactly and is stored rounded; 0.1 in float4 is not the 0.1 of float8. "a " and "a" are
    // different keys in varchar, while char(5) pads its values. 24:00, infinity and years before
    // Christ have no place in many date types of programs.
    const std::pair<const char*, const char*> cases[] = {
        {"int2", "-32768, 0, 32767"},
        {"int8", "-9223372036854775808, 9223372036854775807"},
        {"numeric(10, 3)", "0.1, 0.101, -1234567.891"},
        {"float4", "1.1, 1e30, 'NaN', '-Infinity', 16777217"},
        {"float8", "0.1, 0.30000000000000004, 1.7976931348623157e308, 5e-324, 'Infinity'"},
        {"money", "0.01, -1234567.89"},
        {"bool", "true, false"},
        {"text", "'', 'é', E'\\\\', 'null'"},
        {"varchar(40)", "'a ', 'a'"},
        {"char(5)", "'a', 'ab'"},
        {"\"char\"", "'a', '\\377'"},
        {"name", "'x'"},
        {"bytea", "'\\x00ff', '\\x', 'a'"},
        {"uuid", "'00112233-4455-6677-8899-aabbccddeeff'"},
        {"jsonb", "'{\"a\": [1, null]}', '\"x\"', '1'"},
        {"date", "'2024-02-29', 'infinity', '-infinity', '0044-03-15 BC', '5874897-12-31'"},
        {"time", "'00:00', '12:34:56.789012', '24:00'"},
        {"timetz", "'12:00+02', '10:00+00', '10:00+02:30:15', '24:00-05'"},
        {"timestamp",
         "'2024-07-01 12:34:56.789012', 'infinity', '0044-03-15 01:02 BC', '20000-01-01', '1999-12-31 23:59:59.999999'"},
        {"timestamptz", "'2024-07-01 12:34:56.789012+00', '2024-01-01 00:00+14', '-infinity'"},
        {"interval", "'1 year 2 days -3.000001 seconds', '-1 day'"},
        {"int4[]", "'{1,2}', '{}', '{{1},{null}}'"},
        {"text[]", "'{\"a,b\",\"\\\"\"}'"},
        {"varbit", "'101', ''"},
        {"inet", "'10.0.0.1/8'"},
        {"oid", "4294967295"},
        {"int4range", "'[1,5)', 'empty'"},
    };
    // The offset is not part of the connection and would stay set for later tests, so it is kept
    // here and put back at the end.
    const int offsetBefore = GetUtcOffsetSeconds();
    // One and a half hours behind UTC. A time that is shifted by the local zone on its way to the
    // server or back would then miss its row.
    SetUtcOffsetSeconds(-5400);
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        // The same keys are sent once as plain values and once as the driver's own objects for
        // dates and numerics.
        options.PgDateTimeObjects = options.PgNumericObjects = asObjects;
        for (const auto& [type, values] : cases) {
            Run("DROP TABLE IF EXISTS pg_temp.keyed");
            // k is the key that is searched, v holds the same value for comparison, and n records
            // which change has reached the row.
            Run(std::string("CREATE TEMP TABLE keyed (k ") + type + " PRIMARY KEY, v " + type + ", n int)");
            // The list becomes an array that is unnested to rows. For array types it is cast to
            // text[] first and each element to the type afterwards, since unnest would take an
            // array of arrays apart down to its single elements.
            Run(std::string("INSERT INTO keyed SELECT v, v FROM unnest(ARRAY[") + values + "]::" +
                (std::string_view(type).ends_with("[]") ? "text[]) t, LATERAL (SELECT t::"
                                                        : std::string(type) + "[]) t, LATERAL (SELECT t::") +
                type + " AS v) x");
            TPgSQLRecordSet records(connection);
            TCustomPgSQLGenerator generator(records);
            Edit(records, generator, "SELECT * FROM keyed");
            for (int i = 0; records.GetNextRecord(); ++i) {
                const auto context = std::string(type) + " " + std::to_string(i) + (asObjects ? " as object" : "");
                touched = "none";
                Change(records, "n", i);
                EXPECT_EQ(touched, "1") << context;
                // The value itself arrives unchanged, too.
                const auto again = generator.GenerateUpdateSQL(*records.GetCurrentItem(), *records.GetCurrentItem(), false);
                EXPECT_EQ(Run(again), "1") << context;
            }
            // The difference is 0 when each row has a number of its own and none is null, so no
            // change went to the wrong row. k = v also holds for NaN, which PostgreSQL treats as
            // equal to itself.
            EXPECT_EQ(Run("SELECT count(*) - count(DISTINCT n), bool_and(k = v) FROM keyed"), "0,True;") << type;
        }
    }
    SetUtcOffsetSeconds(offsetBefore);
}

// What is put into a field is what the server gets, in whatever form the field keeps it.
TEST_F(SQLGeneratorTest, StoresNewValuesOfAllTypes) {
    // Each value is put as text, whether the field keeps a number, a date, an object or bytes. The
    // expected value is made by the server from the same text.
    const std::pair<const char*, const char*> cases[] = {
        {"numeric", "-12345.678"},      {"date", "2024-02-29"},
        {"time", "12:34:56"},           {"timestamp", "2024-07-01 12:34:56"},
        {"interval", "1 year -2 days"}, {"uuid", "00112233-4455-6677-8899-aabbccddeeff"},
        {"jsonb", "{\"a\": 1}"},        {"int4[]", "{1,2}"},
        {"point", "(1.5,-2)"},          {"polygon", "((0,0),(1,1),(2,0))"},
        {"oid", "4294967295"},          {"float4", "1.1"},
        {"inet", "10.0.0.1"},           {"bytea", "bytes"},
    };
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        // Geometric values and arrays are switched to objects as well, unlike in the test of the
        // keys.
        options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = asObjects;
        for (const auto& [type, value] : cases) {
            Run("DROP TABLE IF EXISTS pg_temp.put");
            Run(std::string("CREATE TEMP TABLE put (k int PRIMARY KEY, v ") + type + ")");
            Run("INSERT INTO put VALUES (1)");
            TPgSQLRecordSet records(connection);
            TCustomPgSQLGenerator generator(records);
            Edit(records, generator, "SELECT * FROM put");
            records.GetNextRecord();
            Change(records, "v", value);
            // Compared as text because point has no "=" operator. The server formats both sides,
            // so -12345.678 or (1.5,-2) look alike if they are the same value.
            EXPECT_EQ(Run(std::string("SELECT v::text = '") + value + "'::" + type + "::text FROM put"), "True;")
                << type << asObjects;
        }
    }
}

// A table without a key leaves the shown values as the way to a row. A statement may then run only
// if they single out one record.
TEST_F(SQLGeneratorTest, WithoutKeyEveryFieldCounts) {
    Run("CREATE TEMP TABLE log (a int, note text, shape point)");
    // The first three rows differ in note alone, and one of them has a null there, which "=" would
    // not find.
    Run("INSERT INTO log VALUES (1, 'x', '(1,2)'), (1, 'y', '(1,2)'), (1, null, '(1,2)'), (2, null, '(3,4)')");
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    Edit(records, generator, "SELECT a, note FROM log");
    while (records.GetNextRecord()) {
        Change(records, "a", 5);
        EXPECT_EQ(touched, "1");
    }
    EXPECT_EQ(Run("SELECT count(*) FROM log WHERE a = 5"), "4;");

    // Two records are alike but for the shape. Where the query does not show it, nothing is changed.
    for (const bool showsShape : {false, true}) {
        records.Close();
        records.GetCommand().SetSQL(std::string("SELECT a, note") + (showsShape ? ", shape" : "") +
                                    " FROM log WHERE note IS NULL");
        records.Open();
        records.GetNextRecord();
        touched = "none";
        if (showsShape) {
            Change(records, "a", 6);
        } else {
            // The refusal has to come before the table is touched, so touched stays "none" and no
            // row has the 6.
            EXPECT_THROW(Change(records, "a", 6), Exception);
        }
        EXPECT_EQ(touched, showsShape ? "1" : "none");
        EXPECT_EQ(Run("SELECT count(*) FROM log WHERE a = 6"), showsShape ? "1;" : "0;");
    }

    // These spans are equal, but not the same.
    Run("CREATE TEMP TABLE spans (span interval, name text); INSERT INTO spans VALUES ('1 month', 'Ann'), ('30 days', 'Ann')");
    records.Close();
    records.GetCommand().SetSQL("SELECT * FROM spans");
    records.Open();
    records.GetNextRecord();
    Change(records, "name", "Bob");
    EXPECT_EQ(Run("SELECT span::text FROM spans WHERE name = 'Bob'"), "1 mon;");

    // The table has a key, but the query does not show it: there may be others of that name.
    Run("CREATE TEMP TABLE people (id serial PRIMARY KEY, name text); INSERT INTO people (name) VALUES ('Ann'), ('Ann')");
    generator.SetOptions({});
    records.Close();
    records.GetCommand().SetSQL("SELECT name FROM people");
    records.Open();
    records.GetNextRecord();
    // Both rows are called Ann and id is not in the query. The change is refused, as it could not
    // be limited to one of them.
    EXPECT_THROW(Change(records, "name", "Bob"), Exception);
}

// Whatever a query looks like: a change is seen where it was made, or it changes nothing.
TEST_F(SQLGeneratorTest, ChangesReachWhatIsShown) {
    const std::string bosses = "SELECT id AS boss_id, name AS boss_name FROM staff";
    // Each source is a WITH part and a FROM part. They join staff to itself directly, through
    // subqueries, LATERAL, renamed columns and a WITH query. In the last one the name staff means
    // the WITH query and not the table.
    const std::pair<std::string, std::string> sources[] = {
        {"", "staff e"},
        {"", "staff e JOIN staff b ON b.id = e.boss"},
        {"", "staff e JOIN (" + bosses + ") b ON boss_id = boss"},
        {"", "staff e, LATERAL (SELECT name, id FROM staff WHERE id = e.boss) b"},
        {"", "staff e JOIN (TABLE staff) b (boss_id, boss_name, top) ON boss_id = boss"},
        {"WITH b AS (" + bosses + ") ", "b JOIN staff e ON boss_id = boss"},
        {"WITH staff AS (SELECT e.id, b.name, b.boss FROM staff e JOIN staff b ON b.id = e.boss) ", "staff e"},
    };
    // Some lists give a column the name of another one, such as boss_id AS id. A generator that
    // trusted the shown names would then write to the wrong record.
    const char* lists[] = {"*",
                           "id, name",
                           "e.*",
                           "b.*, e.id",
                           "e.id, b.*",
                           "e.id, boss_name, e.name",
                           "boss_id, name",
                           "boss_id AS id, name AS boss_name",
                           "e.*, b.*",
                           "(e).*, boss_name",
                           "e.id, (e.name), b.id AS boss"};
    int changes = 0;
    for (const auto& [with, from] : sources) {
        for (const std::string list : lists) {
            const auto sql = with + "SELECT " + list + " FROM " + from;
            for (int place = 0;; ++place) {  // each value, and behind the last one of a row its deletion
                // The table is made anew for each single change, so one that went wrong cannot
                // influence the next.
                Run("DROP TABLE IF EXISTS staff; CREATE TEMP TABLE staff (id int PRIMARY KEY, name text, boss int)");
                Run("INSERT INTO staff VALUES (1, 'Ann', NULL), (2, 'Bob', 1), (3, 'Cid', 2), (4, 'Dan', 2)");
                // Not each list fits each source: b.* means nothing where there is no b.
                // Combinations that the server rejects are left out.
                if (Failure(sql).find("no error: ") != 0) break;
                TPgSQLRecordSet records(connection);
                TCustomPgSQLGenerator generator(records);
                Edit(records, generator, sql);
                // A row has one place per field and one more for its deletion. With two fields
                // width is 3, so place 4 is row 1, column 1, and place 5 deletes row 1.
                const int width = records.Fields().Count() + 1, row = place / width, column = place % width;
                // The number of rows differs with the source, so the loop ends when the place lies
                // behind the last one.
                if (row == records.GetRecordCount()) break;
                records.SetRecordNo(row + 1);
                std::string shown;
                // Builds the row in the form in which Run shows rows, "-" for a null and ";" at
                // the end, so that it can be searched for after a deletion.
                for (const auto& field : records.Fields()) {
                    const auto value = records.GetFieldAsVariant(*field, *records.GetCurrentItem());
                    shown += (value.IsNull() ? "-" : value.ToText()) + (field->FieldNo == width - 1 ? ";" : ",");
                }
                touched.clear();
                try {
                    if (column == width - 1) {
                        // Only fields of type dtMemo are changed, which the text columns have
                        // here. For other columns touched stays empty and the place is passed
                        // over.
                        records.DeleteRecord();
                    } else if (const auto& field = records.Fields()[column]; field.DataType == dtMemo) {
                        Change(records, field.Name, "Zoe");
                    }
                } catch (const EPgError& error) {
                    ADD_FAILURE() << error.what() << sql;
                } catch (const Exception&) {
                    // It says why there is no way to the table.
                }
                if (touched.empty()) continue;
                ++changes;
                // A statement that did run must have touched exactly one row.
                EXPECT_EQ(touched, "1") << sql;
                if (column == width - 1) {
                    // The leading ";" on both sides ties the match to the start of a row.
                    // Otherwise "1,Ann;" would also be found within "11,Ann;".
                    EXPECT_EQ((";" + Run(sql)).find(";" + shown), std::string::npos) << sql << " " << shown;
                } else {
                    // The query is opened again, so the new name is looked for in what the server
                    // returns and not in the record that was changed.
                    records.Close();
                    records.Open();
                    int found = 0;
                    while (const auto* record = records.GetNextRecord()) {
                        found += records.GetFieldAsVariant(records.Fields()[column], *record).ToText() == "Zoe";
                    }
                    EXPECT_GT(found, 0) << sql << " " << shown << " column " << column;
                }
            }
        }
    }
    // Refusals are allowed above, so a generator that refused everything would pass without this
    // lower bound.
    EXPECT_GT(changes, 100);
}

// "Copy this order", and then change or delete the copy. The server gives it a key of its own. Whoever takes what the statements
// return can go on with it; whoever does not is refused, and in no case is it the original that changes.
TEST_F(SQLGeneratorTest, CopiesHaveKeysOfTheirOwn) {
    Run("CREATE SCHEMA copies; SET search_path = copies; CREATE SEQUENCE numbers START 2");
    // The default belongs to the type and not to the column, so the column itself shows none.
    Run("CREATE DOMAIN number AS int DEFAULT nextval('numbers')");
    Run("CREATE FUNCTION give_number() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN NEW.id := nextval(''copies.numbers'');"
        " RETURN NEW; END'");
    // Turns the sign of the key with each update. A program that does not take the returned values
    // loses its record after the first change.
    Run("CREATE FUNCTION move_number() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN NEW.id := -NEW.id; RETURN NEW; END'");
    Run("CREATE FUNCTION store() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN NEW.id := nextval(''copies.numbers'');"
        " INSERT INTO copies.stored VALUES (NEW.*); RETURN NEW; END'");
    const std::string numbered = "CREATE TRIGGER number BEFORE INSERT ON ", eachRow = " FOR EACH ROW EXECUTE FUNCTION ";
    const std::string orders = "CREATE TABLE orders (customer int, what text, id ";
    // One way in which the server or the generator can supply the key. Tables is the text that
    // creates what the way needs, and the flags say how the test has to deal with it.
    struct Way {
        const char* Name;
        std::string Tables;
        bool HasKeyField = true;  // else the program names it
        bool HasDefault = false;  // whoever puts each field leaves the key out
        // The rule's INSERT returns nothing, so the key of the copy stays unknown even to a
        // program that takes the returned values.
        bool TellsNothing = false;
    };
    // The sequences and identities start at 2 because the original has the 1. A row with id 1 is
    // therefore the original, and others are copies.
    const Way ways[] = {
        {"identity", orders + "int GENERATED ALWAYS AS IDENTITY (START 2) PRIMARY KEY)"},
        {"identity by default", orders + "int GENERATED BY DEFAULT AS IDENTITY (START 2) PRIMARY KEY)", true, true},
        {"default", orders + "int DEFAULT nextval('numbers') PRIMARY KEY)", true, true},
        {"default of a domain", orders + "number PRIMARY KEY)", true, true},
        {"KeySequence", orders + "int PRIMARY KEY)"},
        {"trigger", orders + "int PRIMARY KEY); " + numbered + "orders" + eachRow + "give_number()"},
        {"key of two", orders + "int, PRIMARY KEY (customer, id)); " + numbered + "orders" + eachRow + "give_number()"},
        {"trigger of a partition",
         orders + "int PRIMARY KEY) PARTITION BY RANGE (id); CREATE TABLE all_orders PARTITION OF orders DEFAULT; " + numbered +
             "all_orders" + eachRow + "give_number()"},
        {"trigger that moves records", orders + "int PRIMARY KEY); " + numbered + "orders" + eachRow +
                                           "give_number(); CREATE TRIGGER move BEFORE UPDATE ON orders" + eachRow +
                                           "move_number()"},
        {"identity without a key", orders + "int GENERATED ALWAYS AS IDENTITY (START 2))"},
        {"trigger without a key", orders + "int); " + numbered + "orders" + eachRow + "give_number()"},
        {"default without a key", orders + "int DEFAULT nextval('numbers'))", true, true},
        {"view",
         "CREATE TABLE stored (customer int, what text, id int PRIMARY KEY); CREATE VIEW orders AS SELECT * FROM stored; "
         "CREATE TRIGGER store INSTEAD OF INSERT ON orders" +
             eachRow + "store()",
         false},
        {"rule",
         "CREATE TABLE stored (customer int, what text, id int DEFAULT nextval('numbers') PRIMARY KEY); "
         "CREATE VIEW orders AS SELECT * FROM stored; CREATE RULE store AS ON INSERT TO orders DO INSTEAD "
         "INSERT INTO stored (customer, what) VALUES (NEW.customer, NEW.what)",
         false, false, true},
    };
    // One habit of a program per flag. The test goes through their 32 combinations, taking each
    // flag from one bit of a counter.
    struct Program {
        bool IsCached, TakesValues, ReturnsAll, Deletes, PutsEachField;
    };
    for (const auto& way : ways) {
        for (unsigned bits = 0; bits < 32; ++bits) {
            // Reads one bit: 5 is 00101, so bits 0 and 2 are set and the program caches its
            // updates and has all values returned.
            const auto is = [bits](int bit) { return (bits >> bit & 1) != 0; };
            const Program program{is(0), is(1), is(2), is(3), is(4)};
            SCOPED_TRACE(testing::Message() << way.Name << (program.IsCached ? ", cached" : "")
                                            << (program.TakesValues ? ", takes values" : "")
                                            << (program.ReturnsAll ? ", all" : "") << (program.Deletes ? ", deletes" : "")
                                            << (program.PutsEachField ? ", puts each" : ""));
            Run("DROP TABLE IF EXISTS stored CASCADE; DROP TABLE IF EXISTS orders");
            // The sequence outlives the tables, so it is set back for each run.
            Run("ALTER SEQUENCE numbers RESTART 2; " + way.Tables);
            // In the replica role ordinary triggers do not fire, and OVERRIDING SYSTEM VALUE
            // admits a value for an identity column. Together they let the original have the id 1
            // in each of the ways. For a view it goes into the table behind it.
            Run(std::string("SET session_replication_role = replica; INSERT INTO ") + (way.HasKeyField ? "orders" : "stored") +
                " (customer, what, id) OVERRIDING SYSTEM VALUE VALUES (7, 'original', 1); RESET session_replication_role");

            TPgSQLRecordSet records(connection), others(connection);
            TCustomPgSQLGenerator generator(records);
            generator.ReturnFieldValues = program.ReturnsAll;
            if (way.Name == std::string("KeySequence")) generator.KeySequence = "numbers";
            // A view has no primary key that could be found, so the program has to name the field.
            if (!way.HasKeyField) generator.SetOptions({.KeyFields = "id"});
            const auto write = [&](const TRecordUpdate& update) {
                return Write(records, generator, update, program.TakesValues);
            };
            // Both events lead to the same function, so cached and direct programs differ in when
            // a record is written and not in how.
            records.OnApplyRecord = write;
            records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
                const auto* old = records.GetCurrentItem();
                // In the direct case a failed write has to become an exception, or the change
                // would count as done.
                if (write({kind, record, old ? *old : record, true}) == TUpdateRecAction::urFail)
                    throw Exception("There is no such record");
            };
            records.GetCommand().SetSQL("SELECT * FROM orders");
            records.Open();
            records.SetCachedUpdates(program.IsCached);
            const auto commit = [&] {
                if (!program.IsCached) return;
                records.ApplyUpdates();
                // Records that could not be applied stay behind as updates, so what is left after
                // ApplyUpdates is a refusal.
                if (records.HasUpdates()) throw Exception("There is no such record");
                records.CommitUpdates();
            };

            std::string changed = "nothing";
            try {
                records.SetRecordNo(1);
                // Either the whole record is copied, with the id of the original in it, or a new
                // one is filled field by field. Both are common ways to copy, and both can carry
                // the foreign key along.
                auto copy = program.PutsEachField ? records.InitRecord() : records.GetRecord();
                for (const auto& field : records.Fields()) {
                    const bool isMade = way.HasDefault && field->Name == "id";
                    // Where the column has a default the second kind of program leaves the id out.
                    // In the other ways it puts the 1 of the original there too.
                    if (!program.PutsEachField || isMade) continue;
                    Put(records, copy, field->Name, records.GetFieldAsVariant(*field, *records.GetCurrentItem()));
                }
                records.AppendRecord(copy);
                commit();
                records.SetRecordNo(2);
                // Changes the copy twice, since the record must also be found after its first
                // change, which may have moved its key.
                for (const char* what : {"copy", "changed copy"}) {
                    if (program.Deletes) continue;
                    Change(records, "what", what);
                    commit();
                }
                if (program.Deletes) records.DeleteRecord();
                commit();
                // Reached only if no step above was refused.
                changed = "the copy";
            } catch (const Exception& error) {
                // A record whose key is not known cannot be changed.
            }
            // Checked for each program, also for one that was refused: the original must keep its
            // text.
            EXPECT_EQ(Run("SELECT DISTINCT what FROM orders WHERE id = 1"), "original;");
            if (changed == "the copy") {
                EXPECT_EQ(Run("SELECT what FROM orders WHERE id <> 1"), program.Deletes ? "" : "changed copy;");
            }
            // Programs that take the values must succeed with each way but the rule. For those
            // that do not, a refusal is as good as a success.
            if (program.TakesValues) {
                EXPECT_EQ(changed, way.TellsNothing ? "nothing" : "the copy");
            }
        }
    }
    Run("DROP SCHEMA copies CASCADE; RESET search_path");
}

// Programs go on with the text of an INSERT, or write one of their own.
TEST_F(SQLGeneratorTest, CopiesAreKnownByWhatComesBack) {
    // Each way is a text put behind the generated INSERT, with the rows expected at the end. In
    // the first one the code b is already stored, so the conflict leads to record 2 and the later
    // change goes there. In the next two the new record gets the id 3.
    const std::pair<const char*, const char*> ways[] = {
        {" ON CONFLICT (code) DO UPDATE SET what = 'stored'", "1,a,original;2,b,copy;"},
        {" RETURNING id, what", "1,a,original;2,b,stored;3,c,copy;"},
        {" ON CONFLICT (code) DO NOTHING RETURNING id", "1,a,original;2,b,stored;3,c,copy;"},
        {"own", "1,a,original;2,b,stored;3,c,copied;"},
    };
    for (const auto& [way, expected] : ways) {
        SCOPED_TRACE(way);
        const bool isOwn = std::string_view(way) == "own", isUpdate = std::string_view(way).ends_with("'stored'");
        Run("DROP TABLE IF EXISTS orders; CREATE TEMP TABLE orders (id serial PRIMARY KEY, code text UNIQUE, what text)");
        Run("INSERT INTO orders (code, what) VALUES ('a', 'original'), ('b', 'stored')");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        records.GetCommand().SetSQL("SELECT * FROM orders WHERE id = 1");
        records.Open();
        records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
            const auto* old = records.GetCurrentItem();
            TPgSQLRecordSet answer(connection);
            if (kind == ukInsert && isOwn) {
                // The program's own statement returns nothing, so the record cannot learn its key.
                answer.GetCommand().SetSQL("INSERT INTO orders (code, what) VALUES ('c', 'copied')");
            } else {
                auto sql = generator.GenerateSQL({kind, record, old ? *old : record, true});
                if (kind == ukInsert) sql.Text += way;
                sql.SetTo(answer.GetCommand());
            }
            answer.Execute();
            Take(records, record, answer);
        };
        records.SetRecordNo(1);
        // With its own INSERT the program appends a copy that still carries the id 1. A later
        // change must not take that for the key of the new record.
        auto copy = isOwn ? records.GetRecord() : records.InitRecord();
        if (!isOwn) Put(records, copy, "code", isUpdate ? "b" : "c");
        records.AppendRecord(copy);
        if (isOwn) {
            // Both are refused, so the table keeps "copied" in row 3 and the original in row 1.
            EXPECT_THROW(Change(records, "what", "copy"), Exception);
            EXPECT_THROW(records.DeleteRecord(), Exception);
        } else {
            Change(records, "what", "copy");
        }
        EXPECT_EQ(Run("SELECT * FROM orders ORDER BY id"), expected);
    }
}

// Orders are shown with the names of their customers, and read again after each change. Neither those names nor what the server
// has made of an order count as typed by the program, also when a transaction is undone and the changes are made once more.
TEST_F(SQLGeneratorTest, WritesOnlyWhatWasTyped) {
    for (const bool isCached : {false, true}) {
        SCOPED_TRACE(isCached ? "cached" : "at once");
        Run("DROP TABLE IF EXISTS orders, customers; CREATE TEMP TABLE customers (number int PRIMARY KEY, name text)");
        Run("CREATE TEMP TABLE orders (id serial PRIMARY KEY, customer int, pieces int DEFAULT 7, note text,"
            " twice int GENERATED ALWAYS AS (pieces * 2) STORED)");
        Run("INSERT INTO customers VALUES (1, 'Ann'), (2, 'Bob'); INSERT INTO orders (customer, note) VALUES (1, 'old')");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        generator.ReturnFieldValues = true;
        generator.SetOptions({.KeyFields = "id"});
        const auto write = [&](const TRecordUpdate& update) {
            const auto result = Write(records, generator, update);
            // A deleted record cannot be read again.
            if (update.Kind == ukDelete) return result;
            TPgSQLRecordSet answer(connection);
            // The second reading brings what RETURNING of one table cannot: the name from the
            // joined customers.
            generator.GenerateRefreshQuickSQL(update.NewRecord).SetTo(answer.GetCommand());
            answer.Execute();
            Take(records, update.NewRecord, answer);
            return result;
        };
        records.OnApplyRecord = write;
        records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
            const auto* old = records.GetCurrentItem();
            write({kind, record, old ? *old : record, true});
        };
        records.GetCommand().SetSQL("SELECT o.*, name FROM orders o JOIN customers ON number = customer ORDER BY id");
        records.Open();
        records.SetCachedUpdates(isCached);
        // Takes the record by value and returns it, so the caller's record stays as it was.
        const auto put = [&](RecBuf record, std::string_view field, const Variant& value) {
            Put(records, record, field, value);
            return record;
        };
        auto& transaction = connection.GetInternalTransaction();

        records.SetRecordNo(1);
        Change(records, "customer", 2);
        auto record = put(records.InitRecord(), "customer", 1);
        for (int i = 0; i < 2; ++i) records.AppendRecord(record);  // the key of the first one is not that of the second
        if (isCached) {
            transaction.StartTransaction();
            // Changes the note behind the program's back within the transaction. It must be shown
            // after the update, and must not be written back later as if it had been typed.
            Run("UPDATE orders SET note = 'seen'");
            records.ApplyUpdates();
            // Order 1 shows Bob, the customer that was typed, and the note of the server. The two
            // new orders have their keys 2 and 3, the default of 7 pieces and twice as 14.
            EXPECT_EQ(Show(records), "1,2,7,seen,14,Bob;2,1,7,-,14,Ann;3,1,7,-,14,Ann;");
            transaction.Rollback();
            records.RestoreUpdates();
            // After the rollback the typed customer 2 is still there, while name and note are the
            // old ones again. The new records keep their keys but lose the 7 and 14 that the
            // server had filled in.
            EXPECT_EQ(Show(records), "1,2,7,old,14,Ann;2,1,-,-,-,-;3,1,-,-,-,-;");
            // A note from outside again. It survives the commit below only if the statement writes
            // the customer and leaves the note out.
            Run("UPDATE orders SET note = 'new'");
            records.CommitUpdates();
        } else {
            Run("UPDATE orders SET note = 'new' WHERE id = 1");
        }
        EXPECT_EQ(Run("SELECT customer, pieces, note, twice FROM orders ORDER BY id"), "2,7,new,14;1,7,-,14;1,7,-,14;");

        // Read again, with the name of its customer.
        records.SetRecordNo(2);
        record = put(records.GetRecord(), "name", "Ann");
        records.LocalUpdate = true;
        records.UpdateRecord(record);
        records.LocalUpdate = false;
        // The set has three records, so the first copy becomes number 4. It was made from order 1
        // with customer 2, and its own copy gets id 14 and customer 2 as well.
        for (const int number : {1, 2, 4}) {  // the last one is a copy itself
            records.SetRecordNo(number);
            record = put(records.GetRecord(), "id", 10 + number);
            records.AppendRecord(record);
            records.CommitUpdates();
        }
        EXPECT_EQ(Run("SELECT id, customer FROM orders WHERE id > 10 ORDER BY id"), "11,2;12,1;14,2;");
        // But what somebody has typed there is not lost silently.
        const auto typeName = [&] {
            Change(records, "name", "Zoe");
            records.CommitUpdates();
        };
        // name belongs to customers and cannot be stored with the order. The error comes from the
        // change itself or, with cached updates, from the commit, so both steps are in one
        // function.
        EXPECT_THROW(typeName(), Exception);
    }
}

// A copy gets a key of its own, within its shop, and other numbers and codes as well. A record that is deleted and put back, or
// undone and applied again, keeps the ones that others refer to. Both keep their nulls. What is read again beside an edit is
// not written.
TEST_F(SQLGeneratorTest, KeysStayWithTheirRecords) {
    Run("CREATE FUNCTION pg_temp.new_key(size int) RETURNS text LANGUAGE sql AS 'SELECT left(md5(random()::text), size)'");
    // coalesce keeps a key that is sent along and makes one where it is null. So a record that is
    // put back can keep its key, while a copy must arrive without one.
    Run("CREATE FUNCTION pg_temp.fill_key() RETURNS trigger LANGUAGE plpgsql AS"
        " 'BEGIN NEW.id := coalesce(NEW.id, pg_temp.new_key(10)); RETURN NEW; END'");
    // Numbers, uuids and texts as keys, alone or together with the shop. The last one has no
    // default, so the column does not tell that the server fills it; a trigger does so.
    const char* keys[] = {"id serial PRIMARY KEY",
                          "id int GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY",
                          "id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY",
                          "id uuid DEFAULT md5(random()::text)::uuid PRIMARY KEY",
                          "id text DEFAULT pg_temp.new_key(10) PRIMARY KEY",
                          "id bigserial, PRIMARY KEY (shop, id)",
                          "id text DEFAULT pg_temp.new_key(10), PRIMARY KEY (shop, id)",
                          "id text PRIMARY KEY"};
    for (const char* key : keys) {
        for (const bool isCached : {false, true}) {
            SCOPED_TRACE(std::string(key) + (isCached ? ", cached" : ""));
            Run("DROP TABLE IF EXISTS orders, customers; CREATE TEMP TABLE customers (number int, name text)");
            // The columns differ in what a copy may take over. no, code and spare are unique and
            // must be made anew, made has a default but may repeat, and due has a default although
            // the first order holds a null.
            Run("CREATE TEMP TABLE orders (customer int, pieces int, twice int GENERATED ALWAYS AS (pieces * 2) STORED,"
                " shop int DEFAULT 5, price numeric(10,2) DEFAULT 1.5, no serial, UNIQUE (shop, no), due date DEFAULT now(),"
                " code text UNIQUE DEFAULT pg_temp.new_key(10), made text DEFAULT pg_temp.new_key(10),"
                " spare text UNIQUE DEFAULT pg_temp.new_key(10), " +
                std::string(key) + ")");
            if (key == std::string_view("id text PRIMARY KEY")) {
                Run("CREATE TRIGGER fill BEFORE INSERT ON orders FOR EACH ROW EXECUTE FUNCTION pg_temp.fill_key()");
            }
            Run("INSERT INTO customers VALUES (1, 'Ann'), (2, 'Bob'); INSERT INTO orders (customer, pieces, shop, due)"
                " VALUES (1, 5, 7, NULL)");
            TPgSQLRecordSet records(connection);
            TCustomPgSQLGenerator generator(records);
            const auto readAgain = [&](RecBuf& record) {
                TPgSQLRecordSet answer(connection);
                generator.GenerateRefreshQuickSQL(record).SetTo(answer.GetCommand());
                answer.Execute();
                Take(records, record, answer);
            };
            const auto write = [&](const TRecordUpdate& update) {
                const auto result = Write(records, generator, update);
                if (update.Kind != ukDelete) readAgain(update.NewRecord);
                return result;
            };
            records.OnApplyRecord = write;
            bool isRefused = false;
            records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
                const auto* old = records.GetCurrentItem();
                const TRecordUpdate update{kind, record, old ? *old : record, true};
                // Raises after the statement has been generated but before it runs, as a refusing
                // server would. The generator has then seen the record once without its being
                // stored.
                if (isRefused) throw Exception(generator.GenerateSQL(update).Text);
                if (!records.LocalUpdate) write(update);
            };
            // id and pieces are shown twice. A change or a returned value of one field has to
            // reach the other, which getKey checks for the id.
            records.GetCommand().SetSQL(
                "SELECT o.*, name, id AS again, pieces AS size FROM orders o JOIN customers ON number = customer");
            records.Open();
            records.SetCachedUpdates(isCached);
            const auto getKey = [&](int number) {
                records.SetRecordNo(number);
                const auto get = [&](std::string_view field) {
                    return records.GetFieldAsVariant(records.Fields().FieldByName(field), *records.GetCurrentItem()).ToText();
                };
                EXPECT_EQ(get("again"), get("id"));
                return get("id");
            };

            const auto first = getKey(1);
            auto record = records.GetRecord();
            // Typed into the second field of the column pieces, so this must be the value that is
            // stored.
            Put(records, record, "size", 6);
            Put(records, record, "spare", Variant::NullValue());
            records.AppendRecord(record);
            records.CommitUpdates();
            const auto second = getKey(2);
            EXPECT_NE(second, first);
            records.SetRecordNo(1);
            record = records.GetRecord();
            // Both records are taken before the deletion and still carry the key of the first
            // order.
            auto other = records.GetRecord();
            records.DeleteRecord();
            isRefused = !isCached;
            if (isRefused) {
                // Without cached updates the first attempt to put the record back is refused. The
                // second one must still send the old key.
                EXPECT_THROW(records.AppendRecord(record), Exception);
            }
            isRefused = false;
            records.AppendRecord(record);
            // The deletion moved the copy to place 1, so the record that was put back is number 2
            // and has its former key.
            EXPECT_EQ(getKey(2), first);
            if (isCached) {
                auto& copy = std::string_view(key).starts_with("id text") ? other : record;  // by now
                // With a null in the key the record is a new one, although it was taken from an
                // order that had a key.
                Put(records, copy, "id", Variant::NullValue());
                records.AppendRecord(copy);
                auto& transaction = connection.GetInternalTransaction();
                transaction.StartTransaction();
                records.ApplyUpdates();
                const auto undone = getKey(3);
                record = records.GetRecord();
                records.DeleteRecord();
                // Deleted and put back within the transaction, so the rollback undoes more than
                // one step for this record.
                records.AppendRecord(record);
                transaction.Rollback();
                records.RestoreUpdates();
                records.CommitUpdates();
                // The key was given out in a transaction that was undone. It stays with the
                // record, since others may have noted it by then.
                EXPECT_EQ(getKey(3), undone);
                EXPECT_NE(undone, first);
                records.DeleteRecord();
                records.CommitUpdates();
            }

            records.SetRecordNo(1);
            // Two edits that wait if updates are cached. What is read from the server next must
            // not replace them.
            Change(records, "pieces", 7);
            Change(records, "price", 2);
            // Makes the server differ from the record in a field that nobody has typed into. It is
            // set back before the commit, so a 2 in the result would mean that the value read was
            // written.
            Run("UPDATE orders SET customer = 2");
            record = records.GetRecord();
            readAgain(record);  // with the values that the edits have replaced, unless they are written
            if (isCached) Put(records, record, "price", 1.5);  // as it is shown
            records.LocalUpdate = true;
            records.UpdateRecord(record);
            records.LocalUpdate = false;
            Run("UPDATE orders SET customer = 1");
            records.CommitUpdates();
            auto stored = Run("SELECT customer, pieces, twice, price, shop, no, id::text FROM orders ORDER BY pieces");
            // The braces around a key such as the uuid are a matter of display, so both sides are
            // compared without them.
            std::erase_if(stored, [](char c) { return c == '{' || c == '}'; });
            const auto plain = [](std::string text) { return text.starts_with('{') ? text.substr(1, text.size() - 2) : text; };
            // The order that was put back kept its number 1 and its key. The copy has the typed 7
            // and 2, twice as 14 and the next number in shop 7.
            EXPECT_EQ(stored, "1,5,10,1.5,7,1," + plain(first) + ";1,7,14,2,7,2," + plain(second) + ";");
            // Two orders with two codes, but one value of made, which was copied. One spare is
            // null because it was put so, and both due are null, so the default has not replaced
            // the copied null.
            EXPECT_EQ(Run("SELECT count(DISTINCT code), count(DISTINCT made), count(spare), count(due) FROM orders"), "2,1,1,0;");
        }
    }
}

// The copy has what was typed into its original, in whichever field. And a record that comes again when the changes are cancelled
// is there, whoever had put it back. What was typed last counts, also after a rollback or a refusal.
TEST_F(SQLGeneratorTest, CopiesOfWaitingChangesAreStored) {
    // The trigger changes nothing. What differs between the two rounds is that the table has one
    // that fires before an INSERT.
    Run("CREATE FUNCTION pg_temp.keep() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END'");
    // what and shown are the same column. The edits go to either field, and the later one has to
    // win, whichever it is.
    for (const std::string field : {"what", "shown"}) {
        for (const bool isReadAgain : {false, true}) {
            SCOPED_TRACE(field + (isReadAgain ? ", read again" : ""));
            const std::string other = field == "what" ? "shown" : "what";
            Run("DROP TABLE IF EXISTS orders; CREATE TEMP TABLE orders (id serial PRIMARY KEY, what text)");
            Run("INSERT INTO orders (what) VALUES ('paper')");
            if (isReadAgain) Run("CREATE TRIGGER keep BEFORE INSERT ON orders FOR EACH ROW EXECUTE FUNCTION pg_temp.keep()");
            TPgSQLRecordSet records(connection);
            TCustomPgSQLGenerator generator(records);
            bool isRefused = false;
            records.OnApplyRecord = [&](const TRecordUpdate& update) {
                if (!isRefused) return Write(records, generator, update);
                // The statement is generated but not run, so the generator has seen an edit that
                // did not reach the table.
                generator.GenerateSQL(update);
                return TUpdateRecAction::urFail;
            };
            records.GetCommand().SetSQL("SELECT id, what, what AS shown FROM orders");
            records.Open();
            records.SetCachedUpdates(true);
            records.SetRecordNo(1);
            auto record = records.GetRecord();
            records.DeleteRecord();
            records.AppendRecord(record);
            if (isReadAgain) record = records.GetRecord();
            // Cancelling brings back the deleted record and drops the one that was appended. The
            // same buffer is appended afterwards and must be a new record now, with the id 2.
            records.CancelUpdates();
            records.AppendRecord(record);
            records.SetRecordNo(1);
            Change(records, field, "ink");
            record = records.GetRecord();
            records.AppendRecord(record);
            // The copy already holds "ink" from the first field. "pen" in the second field is the
            // later value and is stored with id 4.
            Put(records, record, other, "pen");
            records.AppendRecord(record);
            records.CommitUpdates();
            EXPECT_EQ(Run("SELECT * FROM orders ORDER BY id"), "1,ink;2,paper;3,ink;4,pen;");

            auto& transaction = connection.GetInternalTransaction();
            transaction.StartTransaction();
            // Record 4 is current. "pad" is applied and undone, "glue" is typed after it into the
            // other field, so "glue" is what the commit has to store.
            Change(records, field, "pad");
            records.ApplyUpdates();
            Change(records, other, "glue");
            transaction.Rollback();
            records.RestoreUpdates();
            records.SetRecordNo(1);
            isRefused = true;
            // The refused "lost" must not come back either. "ink" is typed last and equals what
            // the table holds.
            Change(records, field, "lost");
            records.ApplyUpdates();
            isRefused = false;
            Change(records, field, "ink");
            records.CommitUpdates();
            EXPECT_EQ(Show(records), "1,ink,ink;2,paper,paper;3,ink,ink;4,glue,glue;");
            EXPECT_EQ(Run("SELECT * FROM orders ORDER BY id"), "1,ink;2,paper;3,ink;4,glue;");

            // Each copy gets a key of its own, whatever was put there for the first record.
            for (const auto& key : {Variant(Variant::NullValue()), Variant(50)}) {
                record = records.InitRecord();
                Put(records, record, "id", key);
                Put(records, record, "what", "new");
                records.AppendRecord(record);
                // The first attempt is refused and the second one succeeds, so the record is
                // generated twice before its copies are made.
                for (const bool refuses : {true, false}) {
                    isRefused = refuses;
                    records.ApplyUpdates();
                }
                const auto* first = records.GetCurrentItem();
                record = records.GetRecord();
                for (int i = 0; i < 2; ++i) {
                    records.AppendRecord(record);
                    records.CommitUpdates();
                }
                // A copy of the first record itself, made after the others, while the current one
                // is already a copy.
                RecBuf copy(records.GetStorage(), *first);
                records.AppendRecord(copy);
                records.CommitUpdates();
            }
            // Two keys with one record, two copies and one more make 8. The highest id is the 50
            // that was put there once; the copies took their numbers from the sequence, which is
            // still below it.
            EXPECT_EQ(Run("SELECT count(*), max(id) FROM orders WHERE what = 'new'"), "8,50;");
        }
    }
}

// What a program cannot read is no reason to refuse a change that the server has stored.
TEST_F(SQLGeneratorTest, TakesBackWhatCannotBeShown) {
    for (const bool isCached : {false, true}) {
        // dtUnknown stands for no rule here. With dtDateTime the column valid_to is mapped to that
        // type by a rule.
        for (const auto rule : {dtUnknown, dtDateTime}) {
            SCOPED_TRACE(std::to_string(rule) + (isCached ? ", cached" : ""));
            // A year before Christ and infinity come from the defaults, so the program meets them
            // first in the values that the INSERT returns.
            Run("DROP TABLE IF EXISTS prices; CREATE TEMP TABLE prices (id serial PRIMARY KEY, price int,"
                " valid_from timestamp DEFAULT '0044-03-15 10:11:12 BC', valid_to timestamptz DEFAULT 'infinity')");
            Run("INSERT INTO prices (price) VALUES (1)");
            TPgSQLRecordSet records(connection);
            if (rule != dtUnknown) records.MapRules.AddRule({.FieldName = "valid_to", .FieldType = rule});
            TCustomPgSQLGenerator generator(records);
            // Without this the two dates might not come back, and there would be nothing
            // unreadable to take.
            generator.ReturnFieldValues = true;
            records.OnApplyRecord = [&](const TRecordUpdate& update) { return Write(records, generator, update); };
            records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
                const auto* old = records.GetCurrentItem();
                Write(records, generator, {kind, record, old ? *old : record, true});
            };
            records.GetCommand().SetSQL("SELECT * FROM prices");
            records.Open();
            records.SetCachedUpdates(isCached);
            auto record = records.InitRecord();
            Put(records, record, "price", 2);
            records.AppendRecord(record);
            records.CommitUpdates();
            Change(records, "price", 3);
            record = records.GetRecord();
            records.AppendRecord(record);
            records.CommitUpdates();
            for (const std::string field : {"valid_from", "valid_to"}) {
                // Reading the field raises, but the insert, the update and the copy above had to
                // pass with the same value in the record.
                EXPECT_THROW(records.GetFieldAsVariant(records.Fields().FieldByName(field), *records.GetCurrentItem()),
                             Exception);
            }
            // Record 2 was changed from 2 to 3 and then copied. The copy has both dates of its
            // original, although the program could not read them.
            EXPECT_EQ(Run("SELECT price, valid_from::text, valid_to::text FROM prices ORDER BY id"),
                      "1,0044-03-15 10:11:12 BC,infinity;3,0044-03-15 10:11:12 BC,infinity;3,0044-03-15 10:11:12 BC,infinity;");
        }
    }
}

// A trigger adds the tax to each price that it gets. What has been undone and is applied once more has the same result, whether
// the price was typed or copied.
TEST_F(SQLGeneratorTest, SendsTheSameAgainAfterARollback) {
    Run("CREATE TEMP TABLE goods (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, price int, note text)");
    // The price is doubled with each INSERT and UPDATE, so sending a returned price instead of the
    // typed one shows at once: 10 becomes 20 the first time, and would become 40 the next.
    Run("CREATE FUNCTION pg_temp.add_tax() RETURNS trigger LANGUAGE plpgsql AS "
        "'BEGIN NEW.price := NEW.price * 2; RETURN NEW; END'");
    Run("CREATE TRIGGER tax BEFORE INSERT OR UPDATE ON goods FOR EACH ROW EXECUTE FUNCTION pg_temp.add_tax()");
    // The number of rollbacks before the changes are committed.
    for (const int undone : {0, 1, 2}) {
        SCOPED_TRACE(undone);
        // The trigger also doubles the first prices, so the table starts with 2, 4 and 6.
        Run("TRUNCATE goods RESTART IDENTITY; INSERT INTO goods (price) VALUES (1), (2), (3)");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        generator.ReturnFieldValues = true;
        records.OnApplyRecord = [&](const TRecordUpdate& update) { return Write(records, generator, update); };
        records.GetCommand().SetSQL("SELECT * FROM goods ORDER BY id");
        records.Open();
        records.SetCachedUpdates(true);
        records.SetRecordNo(1);
        Change(records, "price", 10);
        records.SetRecordNo(2);
        Change(records, "note", "changed");
        records.SetRecordNo(3);
        auto copy = records.GetRecord(), typed = records.InitRecord();
        records.AppendRecord(copy);
        Put(records, typed, "price", 100);
        records.AppendRecord(typed);
        auto& transaction = connection.GetInternalTransaction();
        for (int i = 0; i <= undone; ++i) {
            transaction.StartTransaction();
            records.ApplyUpdates();
            // Record 2 has 8 because the trigger doubles its 4 although just the note was changed.
            // The copy of the 6 becomes 12, and the typed 100 becomes 200. The ids 4 and 5 are the
            // same in each round, although a rollback does not turn back the identity.
            EXPECT_EQ(Show(records), "1,20,-;2,8,changed;3,6,-;4,12,-;5,200,-;");
            if (i == undone) break;
            records.SetRecordNo(5);
            Change(records, "note", "seen");  // of a record that the server has by now
            records.ApplyUpdates();
            // Typed after the second apply, so the note is null again before the rollback and
            // "seen" must not appear in the next round.
            Change(records, "note", Variant::NullValue());
            transaction.Rollback();
            records.RestoreUpdates();
            // The typed and the copied values are back: 10 and 100 as typed, 4 and 6 as they were
            // read before.
            EXPECT_EQ(Show(records), "1,10,-;2,4,changed;3,6,-;4,6,-;5,100,-;");
        }
        transaction.Commit();
        records.CommitUpdates();
        // As after a single apply, however often the changes were undone.
        EXPECT_EQ(Run("SELECT price, note FROM goods ORDER BY id"), "20,-;8,changed;6,-;12,-;200,-;");
    }
}

// The defaults have not come back. A null that is put over one of them is stored, and the other one stays.
TEST_F(SQLGeneratorTest, PutsNullsOverDefaults) {
    Run("CREATE TEMP TABLE people (id serial PRIMARY KEY, name text, status text DEFAULT 'new', age int DEFAULT 7)");
    for (const std::string way : {"plain", "new record", "undone", "read again", "all fields"}) {
        SCOPED_TRACE(way);
        Run("TRUNCATE people");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        records.OnApplyRecord = [&](const TRecordUpdate& update) { return Write(records, generator, update); };
        records.GetCommand().SetSQL("SELECT * FROM people");
        records.Open();
        records.SetCachedUpdates(true);
        // The generator is not asked to return field values, so status and age are null in the
        // record while the server has "new" and 7.
        auto record = records.InitRecord();
        Put(records, record, "name", "Ann");
        records.AppendRecord(record);
        auto& transaction = connection.GetInternalTransaction();
        if (way == "undone") transaction.StartTransaction();
        records.ApplyUpdates();
        if (way != "new record") record = records.GetRecord();  // else the program goes on with what it has inserted
        // The record already shows a null here. That it was put must still be remembered, or there
        // would be no change to write.
        Put(records, record, "status", Variant::NullValue());
        records.UpdateRecord(record);
        if (way == "undone") {
            transaction.Rollback();
            records.RestoreUpdates();
        } else if (way == "read again") {
            TPgSQLRecordSet answer(connection);
            // Brings the stored "new" into the record after the null was typed. The null has to
            // win in the commit.
            generator.GenerateRefreshSQL(*records.GetCurrentItem()).SetTo(answer.GetCommand());
            answer.Execute();
            record = records.GetRecord();
            Take(records, record, answer);
            records.LocalUpdate = true;
            records.UpdateRecord(record);
        } else if (way == "all fields") {
            // Writes the record with false, which also covers unchanged fields. age must not be
            // overwritten with the null that the record shows for it.
            Run(generator.GenerateUpdateSQL(*records.GetCurrentItem(), *records.GetOldRecord(), false));
        }
        records.CommitUpdates();
        // status is the null that was put, and age keeps the default that nobody has touched.
        EXPECT_EQ(Run("SELECT name, status, age FROM people"), "Ann,-,7;");
    }
}

// An edit of Ann's record is written to it, and to no other one, or raises. It never counts as done without a statement.
TEST_F(SQLGeneratorTest, LosesNoEdit) {
    // Query, field to edit, and the names afterwards or "refused". The fields are repeated
    // columns, expressions, a generated column, a field of a joined record, a row that the outer
    // join left empty and a union. The last query inserts a second Ann with the number 9, and the
    // edit belongs to her.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SELECT name AS title, * FROM staff ORDER BY id", "title", "Zoe,Bob,Eve"},
        {"SELECT name AS title, * FROM staff ORDER BY id", "name", "Zoe,Bob,Eve"},
        {"SELECT *, name AS title, name AS again FROM staff ORDER BY id", "title", "Zoe,Bob,Eve"},
        {"SELECT id, upper(name) AS loud, name FROM staff ORDER BY id", "loud", "refused"},
        {"SELECT id, loud FROM staff ORDER BY id", "loud", "refused"},
        {"SELECT s.id, s.name, b.name AS boss FROM staff s LEFT JOIN staff b ON b.id = s.boss ORDER BY 1", "boss", "refused"},
        {"SELECT b.id, b.name FROM generate_series(1, 1) n LEFT JOIN staff b ON b.id = n + 7", "name", "refused"},
        {"SELECT * FROM ONLY staff ORDER BY id", "name", "Zoe,Bob,Eve"},
        {"(SELECT * FROM \"staff\" ORDER BY name)", "name", "Zoe,Bob,Eve"},
        {"SELECT id FROM staff UNION SELECT id FROM staff", "id", "refused"},
        {"WITH q AS (SELECT 9, 'Ann') INSERT INTO staff (id, name) SELECT * FROM q RETURNING id, name", "name",
         "Ann,Bob,Zoe,Eve"},
    };
    for (const auto& [sql, field, expected] : cases) {
        // Eve has left. Her number is also that of Ann.
        Run("DROP TABLE IF EXISTS staff CASCADE; CREATE TEMP TABLE staff (id int PRIMARY KEY, name text, boss int, "
            "loud text GENERATED ALWAYS AS (upper(name)) STORED); CREATE TEMP TABLE old_staff () INHERITS (staff)");
        // A primary key does not cover inheriting tables, so Ann and Eve can both have the id 1.
        // An UPDATE of staff by the id alone would reach both.
        Run("INSERT INTO staff VALUES (1, 'Ann', 2), (2, 'Bob', NULL); INSERT INTO old_staff VALUES (1, 'Eve', NULL)");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        Edit(records, generator, sql);
        records.GetNextRecord();
        std::string result;
        try {
            Change(records, field, std::string_view(field) == "id" ? Variant(5) : Variant("Zoe"));
            // Ordered by table first, so Eve comes last in the list. pop_back then removes the ";"
            // that ends the row.
            result = Run("SELECT string_agg(name, ',' ORDER BY tableoid, id) FROM staff");
            result.pop_back();
            for (const auto& shown : records.Fields()) {
                // The other fields that show the same column must follow the edit, or the record
                // would show both names.
                EXPECT_NE(records.GetFieldAsVariant(*shown, *records.GetCurrentItem()).ToText(), "Ann")
                    << sql << " " << shown->Name;
            }
        } catch (const Exception&) {
            result = "refused";
        }
        EXPECT_EQ(result, expected) << sql << " " << field;
    }

    // Not even when an event has opened the set anew before it asks for the statement.
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    Edit(records, generator, "SELECT id FROM staff");
    records.SetRecordNo(1);
    // The record was made for a set with one field and is handed over after the set has been
    // opened with four. It has to be refused rather than read with the new fields.
    auto record = records.GetRecord();
    records.Close();
    records.GetCommand().SetSQL("SELECT * FROM staff");
    records.Open();
    EXPECT_THROW(generator.GenerateSQL({ukUpdate, record, record, true}), Exception);
}

// Some servers do not say which table a column comes from. The text does, or the records cannot be written.
TEST_F(SQLGeneratorTest, FindsTablesThatTheServerDoesNotName) {
    Run("CREATE TEMP TABLE staff (id int PRIMARY KEY, name text); CREATE TEMP TABLE old_staff (id int PRIMARY KEY, name text)");
    // Aliases that are words of the language, a postfix operator, joins and unions in parentheses,
    // from which the table has to be found by reading the text.
    const char* queries[] = {
        "SELECT id, name AS title, upper(name) FROM staff",
        "SELECT id and, name or, name ISNULL FROM staff",
        "SELECT o.*, s.name FROM staff s JOIN old_staff o ON o.id = s.id",
        "(SELECT id, name FROM staff ORDER BY name) LIMIT 5",
        "SELECT * FROM staff UNION ALL SELECT * FROM old_staff",
        "((SELECT id, name FROM staff) EXCEPT (SELECT id, name FROM old_staff)) LIMIT 5",
    };
    for (const char* sql : queries) {
        std::string tables[2];
        for (const bool isNamed : {false, true}) {
            // The wire compatible mode goes together with the rounds in which the server's answer
            // is taken away.
            connection.Settings.TypeOptions.WireCompatibleMode = !isNamed;
            TPgSQLRecordSet records(connection);
            if (!isNamed) {
                records.OnFieldDescsCreated = [](TFieldDescs& fields) {
                    // Clears the table of each field before the generator sees it, as a server
                    // would leave it that does not tell.
                    for (const auto& field : fields) static_cast<TPgSQLFieldDesc&>(*field).TableOID = 0;
                };
            }
            records.GetCommand().SetSQL(sql);
            records.Open();
            // Kept as a copy, since the generator exists just for this statement.
            const auto table = TCustomPgSQLGenerator(records).GetUpdatingTable();
            tables[isNamed] = table.Name;
            for (const auto* field : table.Fields) tables[isNamed] += " " + field->Name + "=" + field->ActualName;
        }
        // The text alone has to lead to the same table, fields and column names as the answer of
        // the server.
        EXPECT_EQ(tables[0], tables[1]) << sql;
    }
}

TEST_F(SQLGeneratorTest, KnowsWhatTheServerFillsIn) {
    Run("CREATE TEMP TABLE filled (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, s serial, d text DEFAULT 'd', "
        "g int GENERATED ALWAYS AS (s * 2) STORED, r int NOT NULL)");
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    generator.ReturnFieldValues = true;
    Edit(records, generator, "SELECT r AS \"Given\", id, s, d, g, ctid FROM filled");
    auto record = records.InitRecord();
    Put(records, record, "Given", 3);
    records.AppendRecord(record);
    // The given 3, the id 1, s as 1 and g as twice s come back. d and ctid are not among the
    // returned values.
    EXPECT_EQ(touched, "3,1,1,2;");
    EXPECT_EQ(Run("SELECT * FROM filled"), "1,1,d,2,3;");

    // The default of d is "d". A null that is put there must be sent, or the server would fill in
    // the default.
    Put(records, record, "d", Variant::NullValue());
    records.AppendRecord(record);
    EXPECT_EQ(Run("SELECT d FROM filled WHERE id = 2"), "-;");

    const auto attributes = [&](std::string_view name) {
        const auto& field = records.Fields().FieldByName(name);
        return field.ActualName + (field.ReadOnly ? " read-only" : "") + (field.AutoIncrement ? " counts" : "") +
               (field.Required ? " required" : "");
    };
    // r is NOT NULL and has no default, so the program must give a value. s is NOT NULL too, but
    // the server fills it and it is not required.
    EXPECT_EQ(attributes("Given"), "r required");
    EXPECT_EQ(attributes("id"), "id read-only counts");
    EXPECT_EQ(attributes("s"), "s counts");
    EXPECT_EQ(attributes("g"), "g read-only");

    Run("CREATE TEMP SEQUENCE \"It's\" START 70; CREATE TEMP TABLE numbered (n int PRIMARY KEY, t text); "
        "CREATE TEMP TABLE coded (code text PRIMARY KEY DEFAULT 'made here', t text DEFAULT 'long', no serial UNIQUE)");
    const auto append = [&](const char* sql) {
        records.Close();
        records.GetCommand().SetSQL(sql);
        records.Open();
        // An empty record, so the whole row comes from the server, and the result is what the
        // INSERT returned.
        auto added = records.InitRecord();
        records.AppendRecord(added);
        return touched;
    };
    generator.ReturnFieldValues = false;
    // The key and the unique number come back although the return of values is off. The default of
    // t does not.
    EXPECT_EQ(append("SELECT * FROM coded"), "made here,1;");
    generator.KeySequence = "\"It's\"";
    // The table has no default for n. The number is the first one of the sequence, whose name
    // needs quotes and contains one.
    EXPECT_EQ(append("SELECT * FROM numbered"), "70;");
}

// Each of the two generators of a join marks the fields for its own table, and writes them whatever the other one has marked.
TEST_F(SQLGeneratorTest, TellsWhichFieldsCanBeWritten) {
    Run("CREATE TEMP TABLE a (id int PRIMARY KEY, n text NOT NULL); CREATE TEMP TABLE b (a_id int PRIMARY KEY, m text NOT NULL, "
        "twice int GENERATED ALWAYS AS (a_id * 2) STORED); INSERT INTO a VALUES (1, 'x'); INSERT INTO b VALUES (1, 'y')");
    TPgSQLRecordSet records(connection);
    records.GetCommand().SetSQL("SELECT a.*, b.*, 5 AS five FROM a JOIN b ON a_id = id");
    // Shows the data fields of the chosen table, then one character per field of the query: "r"
    // for read-only, "!" for required and "-" for neither.
    const auto mark = [&](const char* name) {
        TCustomPgSQLGenerator generator(records);
        generator.SetOptions({.UpdatingTable = name});
        std::string text;
        for (const auto* field : generator.GetUpdatingTable().DataFields) text += field->Name + " ";
        for (const auto& field : records.Fields()) text += field->ReadOnly ? "r" : field->Required ? "!" : "-";
        return text;
    };
    records.Open();
    // id and n belong to a and are NOT NULL. a_id, m and five belong elsewhere but stay writable
    // in the set; twice is generated and read-only in any case.
    EXPECT_EQ(mark("a"), "id n !!--r-");
    // Now the fields of the other table and the expression are marked read-only as well.
    records.ReadOnlyFields = true;
    EXPECT_EQ(mark("a"), "id n !!rrrr");
    // The generator for a has just marked a_id and m read-only. The one for b must clear these
    // marks and still list them as its data fields.
    EXPECT_EQ(mark("b"), "a_id m rr!!rr");
    records.ReadOnlyFields = false;
    EXPECT_EQ(mark("b"), "a_id m --!!r-");
}

// What the program calculates for an expression needs no statement. What somebody types there cannot be written.
TEST_F(SQLGeneratorTest, LeavesOutWhatIsCalculated) {
    Run("CREATE TEMP TABLE sums (id int PRIMARY KEY, n int); INSERT INTO sums VALUES (1, 5)");
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    // Calculates the third field from the second for each record, so its value differs from the 0
    // that the query returns.
    records.OnCalcFields = [&](RecBuf& record) {
        records.PutFieldAsVariant(records.Fields()[2], record,
                                  records.GetFieldAsVariant(records.Fields()[1], record).ToInt64() * 2);
    };
    Edit(records, generator, "SELECT id, n, 0 AS twice FROM sums");
    records.GetNextRecord();
    auto record = records.GetRecord();
    Put(records, record, "n", 6);
    records.UpdateRecord(record);
    auto added = records.InitRecord();
    Put(records, added, "id", 2);
    Put(records, added, "n", 7);
    records.AppendRecord(added);
    EXPECT_EQ(Run("SELECT * FROM sums ORDER BY id"), "1,6;2,7;");
    Put(records, added, "twice", 1);
    // 1 is not the 14 that the calculation gives for n = 7. It was typed, and the table has no
    // column for it.
    EXPECT_THROW(generator.GenerateInsertSQL(added), Exception);
}

TEST_F(SQLGeneratorTest, ChoosesTheTable) {
    Run("CREATE TEMP TABLE one (id int PRIMARY KEY, name text); CREATE TEMP TABLE two (a int, b int, one_id int, name text, "
        "PRIMARY KEY (a, b))");
    Run("INSERT INTO one VALUES (1, 'first'), (2, 'second')");
    Run("INSERT INTO two VALUES (1, 1, 1, 'x'), (1, 2, 1, 'y'), (2, 1, 2, 'z')");
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    // Gives the name of the table, then its data fields, its key fields and the key fields of the
    // query, separated by "|". An empty part means that there are none, so "|||" is no table at
    // all.
    const auto describe = [&](std::string_view sql, TUpdatingTableOptions options = {}) {
        records.Close();
        records.GetCommand().SetSQL(sql);
        records.Open();
        generator.SetOptions(std::move(options));
        const auto& table = generator.GetUpdatingTable();
        std::string text = table.Name;
        for (const auto* list : {&table.DataFields, &table.KeyFields, &table.QueryKeyFields}) {
            text += "|";
            for (const auto* field : *list) text += field->Name + " ";
        }
        return text;
    };
    const std::string join = "SELECT o.name, t.* FROM one o JOIN two t ON t.one_id = o.id";
    // The first table is taken unless the options name one. Its key is not shown, so the key parts
    // are empty.
    EXPECT_EQ(describe(join), "one|name ||");
    // The alias is found in any case. name_1 is the field of two, since the query already has a
    // name.
    EXPECT_EQ(describe(join, {.UpdatingTable = "T"}), "two|a b one_id name_1 |a b |");
    // The key of the table is id alone, but a row of the query is known by id together with a and
    // b.
    EXPECT_EQ(describe("SELECT * FROM one, pg_temp.two"), "one|id name |id |id a b ");
    EXPECT_EQ(describe("SELECT a, name FROM two"), "two|a name ||");  // half a key is none
    EXPECT_EQ(describe("SELECT x.id, y.name, y.id AS other FROM one x, one y", {.UpdatingTable = "y"}),
              "one|name other |other |id other ");
    EXPECT_EQ(describe("SELECT * FROM one x, one y"), "one|id name |id |id id_1 ");
    EXPECT_EQ(describe("SELECT id, x.name FROM one x JOIN one y USING (id)"), "one|name ||");  // whose number is it?
    // What a subquery brings of the same table belongs to other records of it.
    const std::string inner = " FROM one JOIN (SELECT id AS first_id, name AS first FROM one WHERE id = 1) q ON true";
    EXPECT_EQ(describe("SELECT id, first" + inner), "one|id |id |");
    EXPECT_EQ(describe("SELECT first_id, name" + inner), "one|name ||");
    EXPECT_EQ(describe("SELECT first, one.*, first_id" + inner), "one|id name |id |");
    EXPECT_EQ(describe("SELECT *" + inner), "one|id name |id |");
    EXPECT_EQ(describe("WITH q AS (SELECT id AS first_id, name AS first FROM one) SELECT first_id, name FROM one, q"),
              "one|name ||");
    // The WITH query hides the table of the same name and mixes two records of it, so its rows
    // belong to none.
    EXPECT_EQ(describe("WITH one AS (SELECT x.id, y.name FROM one x, one y) SELECT one.id, name FROM one"), "|||");
    EXPECT_EQ(describe("WITH q AS (SELECT id, name FROM one) SELECT q.* FROM q"), "one|id name |id |");
    // name comes from q and id from the table itself. Written together they would join two
    // records, so only id remains.
    EXPECT_EQ(describe("WITH q AS (SELECT id, name FROM one) SELECT q.name, one.id FROM q, one"), "one|id |id |");
    EXPECT_EQ(describe("WITH q AS (SELECT id, name FROM one) SELECT q.id, r.name FROM q, q r"), "|||");
    EXPECT_EQ(describe("SELECT id, name FROM one, generate_series(1, 2)"), "one|id name |id |");
    // again is the same column and counts for the key of the query, but not as a second data
    // field. The expression is in none of the lists.
    EXPECT_EQ(describe("SELECT id, id AS again, id + 1 AS more FROM one"), "one|id |id |id again ");
    // The columns are constants, so the table and its keys come from the options alone. Names in
    // the list may have spaces around them, another case and a last semicolon.
    EXPECT_EQ(describe("SELECT 1 AS id, 'q' AS name", {.UpdatingTable = "One", .KeyFields = " id ; NAME;"}),
              "one|id name |id name |id name ");
    // The program can tell the origin itself. The new table is added at the end, so its index is
    // the size less one, and the fields are pointed to it.
    records.OnDescribeFields = [](TFieldOrigins& origins) {
        origins.Tables.push_back({{.TableName = "one", .Name = "one"}});
        for (auto& field : origins.Fields) field.Table = static_cast<int>(origins.Tables.size()) - 1;
        origins.Fields[0].IsKey = true;
    };
    EXPECT_EQ(describe("SELECT * FROM json_to_recordset('[]') AS r (id int, name text)"), "one|id name |id |");
    records.OnDescribeFields = nullptr;
    EXPECT_EQ(describe("SELECT 1"), "|||");
    // Without a table an insert has nothing to write and gives an empty text, while a delete
    // cannot be meant as nothing and raises.
    EXPECT_EQ(generator.GenerateInsertSQL(records.InitRecord()).Text, "");
    EXPECT_THROW(generator.GenerateDeleteSQL(*records.GetNextRecord()), Exception);
    try {
        describe("SELECT * FROM one", {.UpdatingTable = "Three"});
        ADD_FAILURE();
    } catch (const Exception& error) {
        // The message shows the name in lower case, as an unquoted name is read by the server.
        EXPECT_STREQ(error.what(), "Wrong UpdatingTable value - table three is unknown");
    }
    EXPECT_THROW(describe("SELECT * FROM one", {.KeyFields = "id;missing"}), Exception);

    // The catalog can be asked ahead. It then knows nothing of temporary tables, which does no harm.
    records.Close();
    records.GetCommand().SetSQL("SELECT oid, relname FROM pg_class, one LIMIT 1");
    records.Open();
    records.StartExtFieldsInfo();
    generator.SetOptions({});
    EXPECT_EQ(generator.GetUpdatingTable().KeyFields.size(), 1u);
    EXPECT_FALSE(generator.GetUpdatingTable().Name.empty());
    // Set at the end of the test, because the flag of the protocol changes how the session is
    // treated from here on.
    connection.GetProtocol().IsRedshift = true;
    EXPECT_EQ(describe("SELECT * FROM two"), "two|a b one_id name |a b |a b ");
}

TEST_F(SQLGeneratorTest, ReadsRecordsAgain) {
    Run("CREATE TEMP TABLE items (id int PRIMARY KEY, grp int, name text)");
    Run("INSERT INTO items SELECT i, i % 3, 'n' || i FROM generate_series(1, 20) i");
    // Conditions for one record cannot simply be added to these texts. LIMIT and OFFSET would cut
    // the result again, row_number() would count one row, a comment at the end would swallow what
    // follows, and the id of a join occurs twice.
    const char* queries[] = {
        "SELECT * FROM items WHERE grp = :g ORDER BY name DESC LIMIT 4 OFFSET 1;",
        "SELECT id, row_number() OVER (ORDER BY id DESC) AS \"No\", count(*) OVER () FROM items WHERE grp = :g OR grp = 9",
        "SELECT a.id, b.id, b.name FROM items a JOIN items b ON a.id = b.id + 3 AND a.grp = :g -- the end",
        "WITH w AS (SELECT * FROM items WHERE grp = :g) SELECT id, name FROM items WHERE id IN (SELECT id FROM w) FOR UPDATE",
    };
    for (const char* query : queries) {
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        Edit(records, generator, query, {2});
        // Guards against a comparison of empty texts. The first query finds seven items of group 2
        // and shows four of them.
        ASSERT_GT(records.GetRecordCount(), 2);
        const auto all = Show(records);
        std::string again;
        while (const auto* item = records.GetNextRecord()) again += Run(generator.GenerateRefreshQuickSQL(*item));
        // Reading the records one by one must give the same rows in the same form as the query
        // did, with the row numbers and counts of the whole result.
        EXPECT_EQ(again, all) << query;
        // Each row ends with ";", so the count of these is that of the rows, one per record.
        EXPECT_EQ(std::ranges::count(Run(generator.GenerateRefreshCheckDeletedSQL()), ';'), records.GetRecordCount()) << query;
        EXPECT_EQ(Run(generator.GenerateRecCountSQL()), std::to_string(records.GetRecordCount()) + ";") << query;
    }

    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    Edit(records, generator, "SELECT name AS n, id, 1 FROM items ORDER BY id");
    const auto* item = records.GetNextRecord();
    Run("UPDATE items SET name = 'new' WHERE id = 1");
    // The refresh brings the fields of the table under the names of the query. The constant 1 is
    // not read again.
    EXPECT_EQ(Run(generator.GenerateRefreshSQL(*item)), "new,1;");

    // Without a key all values must be those of the record, and some have no "=".
    Run("CREATE TYPE pg_temp.marked AS (place point, day date)");
    connection.Settings.TypeOptions.CompositeTypes = connection.Settings.TypeOptions.ArrayTypes = true;
    // json and point have no "=" in PostgreSQL, and neither do arrays or rows that contain them.
    // With no key and no way to compare, the record cannot be found again.
    for (const char* value :
         {"'{}'::json", "ARRAY['{}'::json]", "ARRAY[point(1, 2)]", "ROW(point(1, 2), NULL)::pg_temp.marked"}) {
        TPgSQLRecordSet values(connection);
        TCustomPgSQLGenerator reader(values);
        Edit(values, reader, std::string("SELECT ") + value + " AS v");
        EXPECT_THROW(reader.GenerateRefreshQuickSQL(*values.GetNextRecord()), Exception) << value;
    }

    // Markers of one name may have values of their own.
    TPgSQLRecordSet range(connection);
    TCustomPgSQLGenerator generatorOfRange(range);
    // With merging off the two markers :x are separate parameters, 2 and 6, which leaves the ids
    // 3, 4 and 5. The generated statements must keep them apart as well.
    range.GetCommand().MergeParamsByName = false;
    Edit(range, generatorOfRange, "SELECT id FROM items WHERE id > :x AND id < :x ORDER BY id", {2, 6});
    EXPECT_EQ(Run(generatorOfRange.GenerateRecCountSQL()), "3;");
    EXPECT_EQ(Run(generatorOfRange.GenerateRefreshQuickSQL(*range.GetNextRecord())), "3;");

    // A locked record is not waited for.
    Run("CREATE TABLE IF NOT EXISTS lock_test (id int PRIMARY KEY)");
    Run("INSERT INTO lock_test VALUES (1) ON CONFLICT DO NOTHING");
    records.Close();
    records.GetCommand().SetSQL("SELECT * FROM lock_test");
    records.Open();
    const auto lock = generator.GenerateLockSQL(*records.GetNextRecord());
    // There is no open transaction here, so the lock ends with the statement and the other session
    // can take it next.
    EXPECT_EQ(Run(lock), "1;");
    TPgSQLConnection other;
    Open(other);
    other.GetInternalTransaction().StartTransaction();
    Run(other, "SELECT * FROM lock_test FOR UPDATE");
    // Both sessions are served by this one thread. A statement that waited for the lock would hang
    // here for good, so it has to raise at once.
    EXPECT_THROW(Run(lock), EPgError);
    // The lock must be gone before the table is dropped, or DROP TABLE would wait for it.
    other.GetInternalTransaction().Rollback();
    Run("DROP TABLE lock_test");
}

// An order is changed and read again, beside what others do. The row shows it with what belongs to it now, and never becomes that
// of another line.
TEST_F(SQLGeneratorTest, ReadsRowsOfJoinsAgain) {
    const std::string ofCustomer = " FROM orders o JOIN customers c ON c.id = customer";
    // The table lines takes part without its key, so one of several lines of an order is known by
    // its shown values alone. The next query shows l.id and can follow a line that has changed.
    const std::string lines =
        "SELECT o.*, what, l.pieces, name" + ofCustomer + " JOIN lines l ON number = o.id ORDER BY o.id, what";
    const std::string keyedLines =
        "SELECT o.*, l.id, c.id, name" + ofCustomer + " JOIN lines l ON number = o.id ORDER BY o.id, what";
    const std::string withoutKey = "SELECT o.*, name FROM slips o JOIN customers c ON c.id = customer ORDER BY place";
    // Joins orders to itself through the number of the customer. With customer 2 order 1 shows the
    // note of order 2.
    const std::string former = "SELECT o.*, f.note AS former FROM orders o JOIN orders f ON f.id = o.customer ORDER BY o.id";
    struct Case {
        std::string Query;
        int Row;
        const char *Field, *Others, *Expected;
    };
    // An empty result means that the row is not there any more. If the nut has become "new nut"
    // and no key of the line is shown, the answer must be empty and not the bolt of the same
    // order. With l.id the changed line is found again. A new line beside it does not disturb.
    const Case cases[] = {
        {"SELECT o.*, name" + ofCustomer + " ORDER BY o.id", 1, "customer", "", "1,2,a,Bob;"},
        {"SELECT o.*, c.*" + ofCustomer + " ORDER BY o.id", 1, "customer", "", "1,2,a,2,Bob;"},
        {"SELECT o.*, upper(name)" + ofCustomer + " ORDER BY o.id", 2, "customer", "", "2,2,b,BOB;"},
        {former, 1, "customer", "", "1,2,a,b;"},
        {withoutKey, 1, "customer", "", "1,2,{},Bob;"},
        {withoutKey, 2, "place", "", "2,1,{},Ann;"},
        {lines, 2, "customer", "", "1,2,a,nut,6,Bob;"},
        {lines, 2, "note", "", "1,1,2,nut,6,Ann;"},
        {lines, 2, "note", "UPDATE lines SET what = 'new nut', pieces = 7 WHERE what = 'nut'", ""},
        {lines, 2, "note", "DELETE FROM lines WHERE what = 'nut'", ""},
        {lines, 3, "note", "INSERT INTO lines VALUES (4, 2, 'nut', 6)", "2,1,2,bolt,6,Ann;"},
        {keyedLines, 2, "customer", "UPDATE lines SET what = 'new nut' WHERE what = 'nut'", "1,2,a,2,2,Bob;"},
        {keyedLines, 2, "customer", "DELETE FROM lines WHERE what = 'nut'", ""},
    };
    for (const auto& [query, row, field, others, expected] : cases) {
        SCOPED_TRACE(query + ", " + field + " " + others);
        Run("DROP TABLE IF EXISTS customers, orders, lines, slips; CREATE TEMP TABLE customers (id int PRIMARY KEY, name text)");
        Run("CREATE TEMP TABLE orders (id int PRIMARY KEY, customer int, note text)");
        Run("CREATE TEMP TABLE lines (id int PRIMARY KEY, number int, what text, pieces int)");
        Run("INSERT INTO customers VALUES (1, 'Ann'), (2, 'Bob'); INSERT INTO orders VALUES (1, 1, 'a'), (2, 1, 'b')");
        Run("INSERT INTO lines VALUES (1, 1, 'bolt', 6), (2, 1, 'nut', 6), (3, 2, 'bolt', 6)");
        Run("CREATE TEMP TABLE slips (place int, customer int, marks json); INSERT INTO slips VALUES (1, 1, '{}'), (3, 1, '{}')");
        TPgSQLRecordSet records(connection);
        TCustomPgSQLGenerator generator(records);
        // Changes go to the orders or slips, which both have the alias o, and not to the tables
        // joined to them.
        generator.SetOptions({.UpdatingTable = "o"});
        std::string shown;
        records.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
            EXPECT_EQ(Run(generator.GenerateSQL({kind, record, *records.GetCurrentItem(), true})), "1");
            // Read after the update, so a new customer already brings the new name, although the
            // record still holds the old one.
            shown = Run(generator.GenerateRefreshQuickSQL(record));
        };
        records.GetCommand().SetSQL(query);
        records.Open();
        // The others act after the query was opened, so the record set does not know of it.
        if (*others) Run(others);
        records.SetRecordNo(row);
        Change(records, field, 2);
        EXPECT_EQ(shown, expected);
    }

    // Neither a copy that waits nor the deleted record that was put back is another line of the order.
    TPgSQLRecordSet records(connection);
    TCustomPgSQLGenerator generator(records);
    Run("UPDATE orders SET customer = 1");
    records.GetCommand().SetSQL(cases[0].Query);
    records.Open();
    records.SetCachedUpdates(true);
    // The set was opened with customer 1, and the server now has 2. The refresh has to bring Bob
    // for the record that still shows Ann.
    Run("UPDATE orders SET customer = 2");
    for (const bool isDeleted : {false, true}) {
        records.SetRecordNo(1);
        auto record = records.GetRecord();
        // The waiting copy has the key of the order but no name. It must not make the generator
        // take the name for something that tells one row of the order from another.
        Put(records, record, "name", Variant::NullValue());
        if (isDeleted) records.DeleteRecord();
        records.AppendRecord(record);
        if (!isDeleted) records.SetRecordNo(1);
        EXPECT_EQ(Run(generator.GenerateRefreshQuickSQL(*records.GetCurrentItem())), "1,2,a,Bob;") << isDeleted;
    }
}

TEST_F(SQLGeneratorTest, CountsTheRowsOfAnyQuery) {
    // Counting needs the query as a subquery or without its last clauses. FOR is an alias and part
    // of substring in one text and a lock in others. WITH TIES needs its ORDER BY and returns 2
    // rows for FETCH FIRST 1, and two columns share the name x.
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT i FROM generate_series(1, 5) i ORDER BY i", "5;"},
        {"SELECT i FROM generate_series(1, 5) i ORDER BY i DESC LIMIT 3; ", "3;"},
        {"SELECT 1 AS for, substring('abc' FROM 2 FOR 1)", "1;"},
        {"SELECT relname FROM pg_class ORDER BY 1 LIMIT 7 FOR SHARE", "7;"},
        {"SELECT relname FROM pg_class FOR UPDATE OF pg_class NOWAIT LIMIT 2", "2;"},
        {"SELECT x FROM (VALUES (1), (1), (2)) v(x) ORDER BY x FETCH FIRST 1 ROW WITH TIES", "2;"},
        {"(SELECT 1) UNION ALL SELECT 2 ORDER BY 1", "2;"},
        {"SELECT 1 -- one", "1;"},
        {"SELECT DISTINCT x, x FROM (VALUES (1), (1)) v(x)", "1;"},
        {"-- two\nVALUES (1), (2) ORDER BY 1", "2;"},
        {"TABLE pg_am LIMIT 1", "1;"},
    };
    for (const auto& [sql, expected] : cases) {
        TPgSQLRecordSet records(connection);
        records.GetCommand().SetSQL(sql);
        // The set was not opened, so the statement comes from the text of the command alone.
        const auto count = TCustomPgSQLGenerator(records).GenerateRecCountSQL();
        try {
            EXPECT_EQ(Run(count), expected) << count.Text;
        } catch (const Exception& error) {
            ADD_FAILURE() << error.what() << count.Text;
        }
    }
    TPgSQLRecordSet records(connection);
    records.GetCommand().SetSQL("DELETE FROM pg_class");
    TCustomPgSQLGenerator generator(records);
    EXPECT_THROW(generator.GenerateRecCountSQL(), Exception);

    Run("CREATE TEMP TABLE \"Some\" AS SELECT i FROM generate_series(1, 9) i");
    // The numbers from 9 downwards, three passed over and two taken: 9, 8 and 7 are left out, 6
    // and 5 are shown.
    EXPECT_EQ(Run(generator.GenerateTableSQL("\"Some\"", "i DESC", 2, 3)), "6;5;");
    Run(generator.GenerateEmptyTableSQL("pg_temp.\"Some\""));
    EXPECT_EQ(Run("SELECT count(*) FROM \"Some\""), "0;");
}

TEST_F(SQLGeneratorTest, EncryptsFields) {
    Run("CREATE TEMP TABLE safe (id int PRIMARY KEY, secret text, raw bytea)");
    Run("INSERT INTO safe VALUES (1, 'still plain', 'plain')");
    TVkEncryptor encryptor;
    encryptor.SetPassword("p");
    TPgSQLRecordSet records(connection);
    // The fields are given by the names of columns, one in another case and one in quotes.
    records.FieldEncryption = std::make_shared<TFieldEncryption>(encryptor, std::vector<std::string>{"Secret", "\"raw\""});
    TCustomPgSQLGenerator generator(records);
    Edit(records, generator, "SELECT * FROM safe ORDER BY id");
    auto record = records.InitRecord();
    Put(records, record, "id", 2);
    Put(records, record, "secret", "hidden é");
    Put(records, record, "raw", "bytes");
    records.AppendRecord(record);
    // Row 1 was stored before and must stay as it is. Row 2 begins with the same two bytes in both
    // columns, written as hexadecimal digits in the text column and as bytes in bytea.
    EXPECT_EQ(Run("SELECT secret LIKE 'C544E5292C9C42A5B94FE27912702901%', substr(raw, 1, 2) = '\\xc544' FROM safe"),
              "False,False;True,True;");

    // Rows are fetched in parts below. What PostgreSQL keeps open between two fetches normally
    // ends with its transaction, so one is started here.
    connection.GetInternalTransaction().StartTransaction();
    for (const bool fetchAll : {true, false}) {
        records.Close();
        records.FetchAll = fetchAll;
        // One row at a time, so that with FetchAll off the second record arrives by a later fetch
        // and has to be decrypted there.
        records.FetchRows = 1;
        records.Open();
        std::string text;
        while (const auto* item = records.GetNextRecord())
            text += records.GetFieldAsVariant(records.Fields()[1], *item).ToText() + ";";
        // The first value was never encrypted and is shown as it is stored, so old rows remain
        // readable.
        EXPECT_EQ(text, "still plain;hidden é;");
    }
    // The column counts, whatever the query calls it, and whoever shares the records.
    TPgSQLRecordSet others(connection);
    TCustomPgSQLGenerator generatorOfOthers(others);
    records.Close();
    records.GetCommand().SetSQL("SELECT id, secret AS word FROM safe ORDER BY id");
    records.Open();
    // others gets no encryption of its own. It reads the decrypted text through the data it shares
    // with records.
    others.ShareData(records);
    others.SetRecordNo(2);
    EXPECT_EQ(others.GetFieldAsVariant(others.Fields()[1], *others.GetCurrentItem()).ToText(), "hidden é");
    EXPECT_TRUE(records.GetDecrypted(others.Fields()[1], *others.GetCurrentItem()));
    others.OnChangeRecord = [&](TUpdateRecKind kind, RecBuf& record) {
        Run(generatorOfOthers.GenerateSQL({kind, record, *others.GetCurrentItem(), true}));
    };
    // The generator belongs to the second set and knows the column as word. The new value must
    // still be stored encrypted, which the next check sees by the start of the text.
    Change(others, "word", "changed");
    EXPECT_EQ(Run("SELECT secret LIKE 'C544E5292C9C42A5B94FE27912702901%' FROM safe ORDER BY id"), "False;True;");

    // id is an integer column, which cannot take an encrypted value, so opening the query again
    // has to raise.
    records.FieldEncryption = std::make_shared<TFieldEncryption>(encryptor, std::vector<std::string>{"id"});
    EXPECT_THROW(records.Reopen(), Exception);
}

}  // namespace
