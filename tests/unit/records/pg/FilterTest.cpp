/*
 * Runs a filter condition twice, in the client over the records of a record set and in the server
 * as a WHERE clause, and wants the same ids from both. Compare does this, so its conditions must
 * be valid on both sides and its rows ordered by id. What only the client knows is checked by the
 * number of records left. Several tests repeat their conditions with other options, because the
 * fields then hold other types.
 */
#include "unit/pg/StatementSession.h"

namespace {

class FilterTest : public StatementTest {
protected:
    // The first column of the records that are left, and of those that the server leaves.
    void Compare(TPgSQLRecordSet& rows, const std::string& table, const std::string& condition) {
        // The record set must stand at its start and have id as its first column. Each id gets a
        // semicolon, like a row from Run, so that ids 1 and 3 are "1;3;" on both sides.
        rows.SetFilterText(condition);
        std::string ids;
        while (const auto* record = rows.GetNextRecord()) ids += rows.GetFieldAsVariant(rows.Fields()[0], *record).ToText() + ";";
        EXPECT_EQ(ids, Run("SELECT id FROM " + table + " WHERE " + condition + " ORDER BY id")) << condition;
        // The loop has read to the end, and the next condition needs the start again.
        rows.SetToBegin();
    }
};

TEST_F(FilterTest, FindsWhatTheServerFinds) {
    Run("CREATE TEMP TABLE sales (id int, price numeric(10, 2), rate float8, small real, code text, at timestamp, until "
        "timestamptz, opens timetz, closes time, day date, span interval)");
    // Rows chosen for their edges: fractions below a millisecond, infinities, years far away, and
    // a row of NULLs that only IS NULL may find. The interval 9 days 24:00 equals 10 days, so span
    // = '10 days' finds 1 and 2.
    Run("INSERT INTO sales VALUES "
        "(1, 19.99, 0.1, 0.1, '0.1', '2024-01-01 10:00:00.0001', '2024-01-01 10:00:00.0009', '10:00', '18:00', '2024-02-29', "
        "'10 days'), "
        "(2, 20, 0.3, 0.3, '10', 'infinity', 'infinity', '23:30', '23:30:00.5', 'infinity', '9 days 24:00'), "
        "(3, -1.5, 1e300, 2, '7', '-infinity', '2023-12-31 23:59:59.999999', '00:00', '00:00', '-infinity', '-1 hour'), "
        "(4, 0, 0, 0, '0', '20000-01-01', '0044-03-15 BC', '10:00:00.0001', '10:00', '1850-06-01', '0'), "
        "(5, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL)");
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT * FROM sales ORDER BY id");
    for (const char* form : {"floats", "decimals", "objects"}) {
        // The options change before Execute, so that the rows are read anew in that form.
        rows.FieldOptions.EnableFMTBCD = form == std::string_view("decimals");
        connection.Settings.TypeOptions.PgNumericObjects = form == std::string_view("objects");
        connection.Settings.TypeOptions.PgDateTimeObjects = connection.Settings.TypeOptions.PgNumericObjects;
        rows.Execute();
        SCOPED_TRACE(form);
        // small holds 0.1 as a real, which is not the double 0.1, so the text has to be read in
        // the type of the field. price <> '20.000' must leave out the 20.00 of row 2, for zeros at
        // the end do not count.
        for (const char* condition : {
                 "price = '19.99'",
                 "price = 19.99",
                 "price < '19.99'",
                 "rate = '0.1'",
                 "rate BETWEEN 0.1 AND 0.3",
                 "small = '0.1'",
                 "at IS NULL",
                 "at > '2023-01-01'",
                 "at = '2024-01-01 10:00:00.0001'",
                 "at < '2024-01-01 10:00:00.0002'",
                 "at <> until",
                 "at < until",
                 "at = 'infinity'",
                 "at IN ('2024-01-01 10:00:00.0001', '-infinity')",
                 "until < '2024-01-01'",
                 "opens = '10:00'",
                 "opens > '23:00'",
                 "opens <= '10:00'",
                 "closes > '23:00'",
                 "closes = '10:00'",
                 "day < 'infinity'",
                 "day IN ('2024-02-29', 'infinity')",
                 "day > '2024-2-3'",
                 "span < '2 days'",
                 "span = '10 days'",
                 "span <> '240 hours' AND id < 5",
                 "span IN ('1 month', '-60 minutes')",
                 "span > '1 day' AND span BETWEEN '-1 day' AND '1 month'",
                 "span IS NULL",
                 "price <> '20.000' AND id < 5",
                 "price + id > 21",
                 "rate < 'infinity'",
             }) {
            Compare(rows, "sales", condition);
        }
    }
}

TEST_F(FilterTest, ComparesNumericsOfAnySize) {
    // Values that a double cannot hold: rows 5 and 6 differ only in the twenty-first digit, and
    // 1e400 is beyond its range. The server sorts NaN above all other numbers and equal to itself,
    // so mass > '12345678901234567890.5' finds 1, 2, 4, 6 and 9.
    Run("CREATE TEMP TABLE stars AS SELECT * FROM (VALUES (1, 'NaN'::numeric), (2, 'Infinity'), (3, '-Infinity'), (4, '1e100'), "
        "(5, '12345678901234567890.5'), (6, '12345678901234567890.6'), (7, '9'), (8, '10'), (9, '1e400'), (10, '-1e400'), "
        "(11, '1e-300')) AS t (id, mass)");
    connection.Settings.TypeOptions.PgNumericObjects = true;
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT * FROM stars ORDER BY id");
    rows.Execute();
    for (const char* condition :
         {"mass = '12345678901234567890.5'", "mass > '12345678901234567890.5'", "mass < 10", "mass = 12345678901234567890.5",
          "mass IN (12345678901234567890.6, 9)", "mass = 'NaN'", "mass < 'infinity'", "mass IN ('10.0', '1e100')",
          "mass + mass = 20", "mass = '1e400' AND id > 2", "mass > '1e399' AND id > 2", "mass = 0", "mass > 0", "mass + 1 > 2"}) {
        Compare(rows, "stars", condition);
    }
}

// A text means what the server reads from it, whatever the field shows.
TEST_F(FilterTest, ReadsTextsOfNumbers) {
    Run("CREATE TEMP TABLE wages AS SELECT id, v AS number, v::money AS cash, v::numeric(9,2) AS fixed "
        "FROM (VALUES (1, 7.05), (2, 2000), (3, 9), (4, 70), (5, -3)) t (id, v)");
    // This lies between 7.05 and 9, so < finds 1 and 5, > finds 2, 3 and 4, and = finds none.
    // Compared as texts, 70 would come before it.
    const std::string digits = "8." + std::string(300, '3');
    for (const bool objects : {false, true}) {
        connection.Settings.TypeOptions.PgNumericObjects = objects;
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT * FROM wages ORDER BY id");
        rows.Execute();
        for (const std::string condition :
             {"cash > '$1,000.00'", "cash = '$7.05'", "cash IN ('$9', '-$3.00')", "'$10.00' < cash", "cash <> '$2,000.00'"}) {
            Compare(rows, "wages", condition);
        }
        for (const char* field : {"number", "fixed"}) {
            for (const char* order : {" < '", " > '", " = '"}) Compare(rows, "wages", field + (order + digits) + "'");
        }
    }
}

// Some fields hold times as parts of a day.
TEST_F(FilterTest, ComparesTimesToTheMicrosecond) {
    // As a part of a day, the last microsecond is only about 1.16e-11 below 1, and 24:00 is 1
    // itself, so rows 1 and 3 must still be told apart.
    Run("CREATE TEMP TABLE shifts AS SELECT * FROM (VALUES (1, TIME '23:59:59.999999'), (2, '10:11:12.123999'), (3, '24:00')) "
        "AS t (id, until)");
    for (const bool objects : {false, true}) {
        connection.Settings.TypeOptions.PgDateTimeObjects = objects;
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT * FROM shifts ORDER BY id");
        rows.Execute();
        for (const char* condition :
             {"until = '23:59:59.999999'", "until IN ('10:11:12.123999', '24:00')", "until < '10:12'", "until = '24:00'"}) {
            Compare(rows, "shifts", condition);
        }
        // Counted instead of compared, for the server has no such function; 10:11 is the one time
        // with minute 11.
        rows.SetFilterText("MINUTE(until) = 11");
        EXPECT_EQ(rows.GetRecordCount(), 1);
    }
}

TEST_F(FilterTest, CanBeClearedWhenTheFieldIsGone) {
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT i AS id, -i AS n FROM generate_series(1, 3) i");
    rows.Execute();
    rows.SetFilterText("n < -1");
    rows.SetIndexFieldNames("n");
    EXPECT_EQ(rows.GetRecordCount(), 2);
    EXPECT_THROW(rows.SetFilterText("m > 1"), Exception);
    EXPECT_EQ(rows.GetRecordCount(), 2);

    rows.GetCommand().SetSQL("SELECT i AS id FROM generate_series(1, 3) i");
    rows.Execute();
    // Execute itself succeeds, and reading fails while something still names n. Clearing the
    // filter must not throw though its field is gone, and the order by n keeps failing until it is
    // cleared too.
    EXPECT_THROW(rows.GetNextRecord(), Exception);
    rows.SetFilterText("");
    EXPECT_THROW(rows.GetNextRecord(), Exception);
    rows.SetIndexFieldNames("");
    EXPECT_EQ(rows.GetRecordCount(), 3);
}

}  // namespace
