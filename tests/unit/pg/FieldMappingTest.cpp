/*
 * Checks what mapping rules make of a column's value on reading, and what they send back on
 * writing. The long test walks a table of cases: each selects one expression under a rule and
 * compares the text or error shown; where a case has a value to write, it is put into the record,
 * sent as a parameter and read back from the server. The passes with and without objects for dates
 * and numbers expect the same results. The second test sets rules of the connection against those
 * of the record set.
 */
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"

namespace {

// A case whose Written stays null is checked for reading only.
struct MappingCase {
    const char* Expression;
    TVkMapRule Rule;
    const char* Shown;            // or the start of the error's last line
    Variant Written = Variant();  // through the rule
    const char* Stored = "";      // as the server then has it
};

class FieldMappingTest : public StatementTest {
protected:
    // Only the last line of an error is compared. Without a line break rfind() gives npos, npos +
    // 1 is 0, and the whole text is returned.
    static std::string LastLine(const std::exception& error) {
        const std::string text = error.what();
        return text.substr(text.rfind('\n') + 1);
    }

    // Brings a value and a mapping error into the same form, so that a case can expect either as
    // text. Other exceptions pass through. The record set must stand on a record, as the current
    // item is dereferenced.
    std::string Read(const TPgSQLRecordSet& rows) {
        try {
            return rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetCurrentItem()).ToText();
        } catch (const EDataMappingError& error) {
            return LastLine(error);
        }
    }
};

TEST_F(FieldMappingTest, ShowsAndTakesTheWantedType) {
    const MappingCase cases[] = {
        // Texts of dates and times follow the rule's pattern, both ways.
        {"time '13:05:37.25'", {.FieldType = dtString, .Format = "nn:ss"}, "05:37"},
        {"time '13:05:37.25'", {.FieldType = dtString, .Format = "hh:nn"}, "13:05", "07:45", "07:45:00"},
        {"time '13:05:37.250001'", {.FieldType = dtString}, "13:05:37.250001", "01:02:03.000004", "01:02:03.000004"},
        {"date '2024-02-29'", {.FieldType = dtMemo, .Format = "dd.mm.yyyy"}, "29.02.2024", "01.03.2025", "2025-03-01"},
        {"timestamp '2024-02-29 13:05:07.5'",
         {.FieldType = dtString, .Format = "yyyy.mm.dd hh:nn"},
         "2024.02.29 13:05",
         "1999.12.31 23:59",
         "1999-12-31 23:59:00"},
        {"timestamp '2024-02-29 13:05:07'", {.FieldType = dtDate}, "Date or time value was truncated"},
        {"timestamp '2024-02-29 13:05:07'", {.FieldType = dtTime, .IgnoreErrors = true}, "1899-12-30 13:05:07"},
        {"date '2024-02-29'", {.FieldType = dtTime}, "Value can't be converted"},
        {"timestamp 'infinity'", {.FieldType = dtString}, "Value is out of range"},
        // Numbers
        {"12.345::float8", {.FieldType = dtBCD, .FieldScale = 2}, "12.345 has invalid scale"},
        {"12.345::float8", {.FieldType = dtBCD, .FieldScale = 2, .IgnoreErrors = true}, "12.34"},
        {"12.345::float8", {.FieldType = dtBCD}, "12.345", 7.25, "7.25"},
        {"12.345::money", {.FieldType = dtBCD}, "12.35", 3.5, "$3.50"},
        {"12.5::numeric(5,2)", {.FieldType = dtFMTBCD}, "12.5", "1.25", "1.25"},
        {"300", {.FieldType = dtInt8}, "Value is out of range: 300"},
        {"7", {.FieldType = dtUInt16}, "7", 9, "9"},
        {"7", {.FieldType = dtString}, "7", "12", "12"},
        {"7", {.FieldType = dtString}, "7", "x", "x is an invalid integer value"},
        {"1", {.FieldType = dtBoolean}, "True", false, "0"},
        {"'42'::text", {.FieldType = dtInt32}, "42", 43, "43"},
        {"'z42'::text", {.FieldType = dtInt32}, "z42 is an invalid integer value"},
        // Texts and bytes
        {"'\u00e4\u00f6\u00fc'::text", {.FieldType = dtWideString, .FieldLength = 2, .IgnoreErrors = true}, "\u00e4\u00f6"},
        {"'\u00e4\u00f6\u00fc'::varchar(9)", {.FieldType = dtString, .FieldLength = 2}, "String value is too long"},
        {"'\\x6162'::bytea", {.FieldType = dtMemo}, "ab", "cd", "\\x6364"},
        {"'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'::uuid",
         {.FieldType = dtString},
         "{a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}",
         "{b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}",
         "b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11"},
    };
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = asObjects;
        for (const auto& test : cases) {
            SCOPED_TRACE(std::string(test.Expression) + " as " + std::to_string(test.Rule.FieldType) + " " + test.Rule.Format);
            TPgSQLRecordSet rows(connection);
            auto rule = test.Rule;
            rule.FieldName = "c";
            rows.MapRules.AddRule(rule);
            rows.GetCommand().SetSQL("SELECT " + std::string(test.Expression) + " AS c");
            rows.Execute();
            rows.GetNextRecord();
            const auto shown = Read(rows);
            // Only the beginning is compared, so a case can give the start of a long error. An
            // empty Shown would match anything.
            EXPECT_EQ(shown.substr(0, std::string_view(test.Shown).size()), test.Shown) << shown;
            if (test.Written.IsNull()) continue;

            auto record = rows.GetRecord();
            std::string stored;
            try {
                rows.PutFieldAsVariant(rows.Fields()[0], record, test.Written);
                // Run() ends a row with a semicolon: "integer;" has to lose its last character
                // before it can serve as a cast.
                const std::string type(Run("SELECT pg_typeof(" + std::string(test.Expression) + ")"));
                // The cast to the column's own type makes the server parse what was sent, so
                // "07:45" written through "hh:nn" comes back as "07:45:00".
                stored = Run("SELECT :p::" + type.substr(0, type.size() - 1) + "::text",
                             {rows.GetFieldAsParam(rows.Fields()[0], record)});
                stored.pop_back();
            } catch (const EDataMappingError& error) {
                // A value that the type can't take, such as "x" for an integer, ends here; Stored
                // then holds the error.
                stored = LastLine(error);
            }
            EXPECT_EQ(stored, test.Stored);
        }
    }
}

TEST_F(FieldMappingTest, RulesOfTheConnectionCountToo) {
    // The rule names no field, so it takes both integer columns.
    connection.MapRules.AddRule({.DBType = 511, .FieldType = dtString});
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 5 AS c, 6 AS d");
    const auto types = [&] {
        rows.Execute();
        rows.GetNextRecord();
        std::string text;
        for (const auto& field : rows.Fields()) {
            text += rows.GetFieldAsVariant(*field, *rows.GetCurrentItem()).IsText() ? "text " : "number ";
        }
        return text;
    };
    EXPECT_EQ(types(), "text text ");
    // Field names match without regard to case. For d the record set's rule wins over the
    // connection's, which still holds for c.
    rows.MapRules.AddRule({.FieldName = "D", .FieldType = dtInt64});
    EXPECT_EQ(types(), "text number ");
    rows.SetFilterText("c = '5'");
    EXPECT_EQ(rows.GetRecordCount(), 1);
    // For this record set, that switches off the connection's rule as well. The filter on c stays
    // set and must still let the row through, or types() would have no current item.
    rows.MapRules.Enabled = false;
    EXPECT_EQ(types(), "number number ");
}

}  // namespace
