/*
 * Compares the filters of a record set with WHERE clauses of the server. The same condition goes
 * to both, and the ids that remain must agree, over rows with fractions, infinities, dates before
 * Christ and nulls. The second test takes a filter and an index through a statement that no longer
 * has their column.
 */
#include "unit/pg/StatementSession.h"

namespace {

class FilterTest : public StatementTest {};

TEST_F(FilterTest, FindsWhatTheServerFinds) {
    Run("CREATE TEMP TABLE sales (id int, price numeric(10, 2), rate float8, small real, code text, at timestamp, until "
        "timestamptz, opens timetz, closes time, day date)");
    // In row 1 the two timestamps differ by 800 microseconds: cut to milliseconds they would be
    // equal, and "at <> until" would miss the row. Row 5 has nulls, which only IS NULL may find.
    Run("INSERT INTO sales VALUES "
        "(1, 19.99, 0.1, 0.1, '0.1', '2024-01-01 10:00:00.0001', '2024-01-01 10:00:00.0009', '10:00', '18:00', '2024-02-29'), "
        "(2, 20, 0.3, 0.3, '10', 'infinity', 'infinity', '23:30', '23:30:00.5', 'infinity'), "
        "(3, -1.5, 1e300, 2, '7', '-infinity', '2023-12-31 23:59:59.999999', '00:00', '00:00', '-infinity'), "
        "(4, 0, 0, 0, '0', '20000-01-01', '0044-03-15 BC', '10:00:00.0001', '10:00', '1850-06-01'), "
        "(5, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL)");
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT * FROM sales ORDER BY id");
    for (const bool hasDecimals : {false, true}) {
        rows.FieldOptions.EnableFMTBCD = hasDecimals;
        rows.Execute();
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
             }) {
            rows.SetFilterText(condition);
            std::string ids;
            // The ids are joined as Run() joins rows, "1;3;" for two of them, so both texts
            // compare directly.
            while (const auto* record = rows.GetNextRecord())
                ids += rows.GetFieldAsVariant(rows.Fields()[0], *record).ToText() + ";";
            EXPECT_EQ(ids, Run(std::string("SELECT id FROM sales WHERE ") + condition + " ORDER BY id")) << condition;
            // The loop above has run to the end; the next condition has to start from the first
            // record.
            rows.SetToBegin();
        }
    }
}

TEST_F(FilterTest, CanBeClearedWhenTheFieldIsGone) {
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT i AS id, -i AS n FROM generate_series(1, 3) i");
    rows.Execute();
    rows.SetFilterText("n < -1");
    rows.SetIndexFieldNames("n");
    EXPECT_EQ(rows.GetRecordCount(), 2);
    // A filter on an unknown column is refused and the one before it stays, so -2 and -3 still
    // pass.
    EXPECT_THROW(rows.SetFilterText("m > 1"), Exception);
    EXPECT_EQ(rows.GetRecordCount(), 2);

    rows.GetCommand().SetSQL("SELECT i AS id FROM generate_series(1, 3) i");
    rows.Execute();
    // Executing succeeds without n; the filter that needs it fails at the first read.
    EXPECT_THROW(rows.GetNextRecord(), Exception);
    rows.SetFilterText("");
    // The index still names n, so clearing the filter alone is not enough.
    EXPECT_THROW(rows.GetNextRecord(), Exception);
    rows.SetIndexFieldNames("");
    EXPECT_EQ(rows.GetRecordCount(), 3);
}

}  // namespace
