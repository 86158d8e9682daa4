/*
 * Selects literals from a PostgreSQL server through record sets whose mapping rules give column c
 * another type, and checks what a program then reads, writes, sorts and filters. A written value
 * is judged by the server: it leaves the record as a parameter and comes back as text. Rules take
 * effect when a query runs, so the tests add them before Execute. Several tests repeat their work
 * with connection options switched, which must not change the outcome, or with IgnoreErrors off
 * and on, which must.
 */
#include "records/pg/MappedColumn.h"

#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"

namespace {

// How C++ programs see mapped fields, and change them.

struct MappingCase {
    // A literal with its type, used twice: selected as column c, and given to pg_typeof to learn
    // the type a written value is cast to.
    const char* Expression;
    // Leaves the field name out; the test fills it in on a copy.
    TVkMapRule Rule;
    const char* Shown;            // the start of the value or of the error's last line, or with ";" the whole of it
    // Null, the default, makes the case read-only, and Stored is then not looked at. The type
    // given here matters as well: "1.25" and 7.25 enter the column by different conversions.
    Variant Written = Variant();  // through the rule
    // Compared as a whole, unlike Shown. If the write is refused, this is the last line of the
    // error, such as "1x is an invalid integer value".
    const char* Stored = "";      // as the server then has it
};

class MappedFieldTest : public StatementTest {
protected:
    // Without a line break rfind gives npos, and npos + 1 wraps to 0, so a message of one line
    // comes back whole.
    static std::string LastLine(const std::exception& error) {
        const std::string text = error.what();
        return text.substr(text.rfind('\n') + 1);
    }

    // Works on the current record, so one must have been fetched before. Only mapping errors
    // become text. Another exception passes through and fails the test, so a broken query can't be
    // taken for an expected message.
    std::string Read(const TPgSQLRecordSet& rows) {
        try {
            return rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetCurrentItem()).ToText();
        } catch (const EDataMappingError& error) {
            return LastLine(error);
        }
    }
};

// Reads through the rule first and then, where a case has something to write, writes through the
// same rule. What reads well need not be writable: with the pattern yyyy a date shows as 2024, but
// "2025" names no day and is refused.
TEST_F(MappedFieldTest, ShowsAndTakesTheWantedType) {
    // Where a conversion loses something, a case without IgnoreErrors expects the error and its
    // twin with it a substitute: 'z42' as dtPgNumeric raises or shows 0. The long numbers sit at
    // limits. 1234567890123456.7891 has 20 digits, more than a double keeps, so a detour over
    // double would show. 922337203685477.5807 is the largest signed 64-bit integer counted in
    // ten-thousandths, and 92233720368547758.07 the same integer counted in hundredths, which is
    // the upper end of money.
    const MappingCase cases[] = {
        // Texts of dates and times follow the rule's pattern, both ways.
        {"time '13:05:37.25'", {.FieldType = dtString, .Format = "nn:ss"}, "05:37"},
        {"time '13:05:37.25'", {.FieldType = dtString, .Format = "hh:nn"}, "13:05", "07:45", "07:45:00"},
        {"time '13:05:37.25'", {.FieldType = dtString, .Format = "dd.mm.yyyy hh:nn"}, "30.12.1899 13:05"},
        {"date '2024-02-29'",
         {.FieldType = dtString, .Format = "yyyy"},
         "2024;",
         "2025",
         "2025 is an invalid date or time value"},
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
        {"time '13:05'", {.FieldType = dtDateTime}, "1899-12-30 13:05", DateTime{0.25}, "06:00:00"},
        {"time '13:05'",
         {.FieldType = dtDateTime},
         "1899-12-30 13:05",
         DateTime{45476.25},
         "Date or time value was truncated: 2024-07-03 06:00:00"},
        {"time '13:05'", {.FieldType = dtDateTime, .IgnoreErrors = true}, "1899", DateTime{45476.25}, "06:00:00"},
        {"timestamp 'infinity'", {.FieldType = dtString}, "infinity"},
        {"timestamp 'infinity'", {.FieldType = dtPgDate}, "infinity"},
        {"timestamp 'infinity'", {.FieldType = dtPgTime, .IgnoreErrors = true}, "00:00:00"},
        {"timestamp 'infinity'", {.FieldType = dtDate}, "Value is out of range"},
        {"timestamp '2024-02-29 00:00'", {.FieldType = dtString, .Format = "dd.mm.yyyy"}, "29.02.2024;"},
        {"date '2024-02-29'", {.FieldType = dtString}, "2024-02-29;"},
        {"time '00:00'", {.FieldType = dtString, .Format = "hh:nn"}, "00:00;"},
        {"'\\x6162'::bytea", {.FieldType = dtPgDate}, "Value can't be converted: \\x6162"},
        {"'\\x6162'::bytea", {.FieldType = dtPgDate, .IgnoreErrors = true}, "1899-12-30"},
        // Numbers
        {"12.345::float8", {.FieldType = dtBCD, .FieldScale = 2}, "12.345 has invalid scale"},
        {"12.345::float8", {.FieldType = dtBCD, .FieldScale = 2, .IgnoreErrors = true}, "12.34"},
        {"12.345::float8", {.FieldType = dtBCD}, "12.345", 7.25, "7.25"},
        {"12.345::money", {.FieldType = dtBCD}, "12.35", 3.5, "$3.50"},
        {"12.5::numeric(5,2)", {.FieldType = dtFMTBCD}, "12.5", "1.25", "1.25"},
        {"1234567890123456.7891::numeric(20,4)",
         {.FieldType = dtString},
         "1234567890123456.7891;",
         "9876543210987654.3210",
         "9876543210987654.3210"},
        {"1234567890123456.7891::numeric(20,4)",
         {.FieldType = dtFMTBCD},
         "1234567890123456.7891;",
         "9876543210987654.3211",
         "9876543210987654.3211"},
        {"922337203685477.5807::numeric(20,4)", {.FieldType = dtBCD}, "922337203685477.5807;"},
        {"12.75::numeric(5,2)", {.FieldType = dtFloat}, "12.75;", 1.5, "1.50"},
        {"12.75::numeric(5,2)", {.FieldType = dtVariant}, "12.75;", 1.5, "1.50"},
        {"12::numeric(5,2)", {.FieldType = dtInt32}, "12;", "1x", "1x is an invalid integer value"},
        {"92233720368547758.07::money", {.FieldType = dtString}, "92233720368547758.07;"},
        {"7", {.FieldType = dtVariant}, "7;", 8, "8"},
        {"7::numeric(30,3)",
         {.FieldType = dtString},
         "7",
         New<TPgNumeric>("12345678901234567890.125"),
         "12345678901234567890.125"},
        {"300", {.FieldType = dtInt8}, "Value is out of range: 300"},
        {"7", {.FieldType = dtUInt16}, "7", 9, "9"},
        {"7", {.FieldType = dtString}, "7", "12", "12"},
        {"7", {.FieldType = dtString}, "7", "x", "x is an invalid integer value"},
        {"1", {.FieldType = dtBoolean}, "True", false, "0"},
        {"'42'::text", {.FieldType = dtInt32}, "42", 43, "43"},
        {"'z42'::text", {.FieldType = dtInt32}, "z42 is an invalid integer value"},
        {"'z42'::text", {.FieldType = dtPgNumeric}, "z42 is an invalid numeric value"},
        {"'z42'::text", {.FieldType = dtPgNumeric, .IgnoreErrors = true}, "0;"},
        {"'z42'::text", {.FieldType = dtPgInterval}, "z42 is an invalid Interval value"},
        {"7", {.FieldLength = 3}, "7;"},  // to no type
        {"1.5::numeric", {.FieldType = dtString}, "1.5", "x", "x is an invalid numeric value"},
        {"1.5::numeric", {.FieldType = dtString, .IgnoreErrors = true}, "1.5", "x", "0"},
        {"date '2024-02-29'", {.FieldType = dtString}, "2024", "x", "Value can't be converted: x"},
        {"date '2024-02-29'", {.FieldType = dtString, .IgnoreErrors = true}, "2024", "x", "1899-12-30"},
        {"17691923604690.59::money",
         {.FieldType = dtFMTBCD},
         "17691923604690.59;",
         "27691923604690.59",
         "$27,691,923,604,690.59"},
        {"0.30000000000000004::float8", {.FieldType = dtFMTBCD}, "0.30000000000000004;"},
        // Texts and bytes
        {"'2024-02-03 10:11'::text", {.FieldType = dtTime}, "Date or time value was truncated"},
        {"'01234567-89ab-cdef-0123-456789abcdef'::varchar(36)",
         {.FieldType = dtGuid},
         "{01234567-89ab-cdef-0123-456789abcdef};",
         "fedcba98-7654-3210-fedc-ba9876543210",
         "fedcba98-7654-3210-fedc-ba9876543210"},
        {"'01234567-89ab-cdef-0123-456789abcdef'::text", {.FieldType = dtGuid}, "{", "x", "x is an invalid GUID value"},
        {"'\\x0123456789abcdef0123456789abcdef'::bytea", {.FieldType = dtGuid}, "{", "x", "x is an invalid GUID value"},
        {"'01234567-89ab-cdef-0123-456789abcdef'::varchar(37)",
         {.FieldType = dtGuid},
         "{01234567",
         "{fedcba98-7654-3210-fedc-ba9876543210}",
         "fedcba98-7654-3210-fedc-ba9876543210"},
        {"'\u00e4\u00f6\u00fc'::text", {.FieldType = dtWideString, .FieldLength = 2, .IgnoreErrors = true}, "\u00e4\u00f6"},
        {"'\u00e4\u00f6\u00fc'::varchar(9)", {.FieldType = dtString, .FieldLength = 2}, "String value is too long"},
        {"'\\x6162'::bytea", {.FieldType = dtMemo}, "ab", "cd", "\\x6364"},
        {"'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'::uuid",
         {.FieldType = dtString},
         "{a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}",
         "{b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}",
         "b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11"},
    };
    // The options decide whether dates, times and numerics arrive as objects. The expected texts
    // are the same in both rounds, so a mapped field must not let the setting show through.
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = asObjects;
        for (const auto& test : cases) {
            // Names the case in a failure, as the loop goes on after one and the line alone
            // wouldn't tell them apart.
            SCOPED_TRACE(std::string(test.Expression) + " as " + std::to_string(test.Rule.FieldType) + " " + test.Rule.Format);
            TPgSQLRecordSet rows(connection);
            // The table is const and its rules name no field, so a copy gets the name. It has to
            // be the alias that the query below gives the expression.
            auto rule = test.Rule;
            rule.FieldName = "c";
            rows.MapRules.AddRule(rule);
            rows.GetCommand().SetSQL("SELECT " + std::string(test.Expression) + " AS c");
            rows.Execute();
            // Moves to the only row. Read and GetRecord below depend on it.
            rows.GetNextRecord();
            // The semicolon marks the end of the value, which lets Shown ask for a prefix or for
            // the whole. "2024;" rejects "2024-02-29;" at the fifth character, while "2024"
            // accepts it.
            const auto shown = Read(rows) + ';';
            EXPECT_EQ(shown.substr(0, std::string_view(test.Shown).size()), test.Shown) << shown;
            if (test.Written.IsNull()) continue;

            // No table is updated. The write changes this record in the program, and the server
            // meets the value only as parameter p below.
            auto record = rows.GetRecord();
            std::string stored;
            try {
                // Inside the try block because for the refused writes the error is the expected
                // result.
                rows.PutFieldAsVariant(rows.Fields()[0], record, test.Written);
                // pg_typeof leaves out length and scale: for 12.75::numeric(5,2) it says numeric.
                // The cast below therefore adds no digits, and the "1.50" expected after writing
                // 1.5 has to be in the parameter already.
                const std::string type(Run("SELECT pg_typeof(" + std::string(test.Expression) + ")"));
                // Run ends a row with ";", so the last character of the type name is cut off. The
                // cast to text brings the value into the server's own spelling, such as "$3.50"
                // for 3.5 in a money column.
                stored = Run("SELECT :p::" + type.substr(0, type.size() - 1) + "::text",
                             {rows.GetFieldAsParam(rows.Fields()[0], record)});
                // Without its ";" the answer can be compared with Stored from start to end.
                stored.pop_back();
            } catch (const EDataMappingError& error) {
                stored = LastLine(error);
            }
            EXPECT_EQ(stored, test.Stored);
        }
    }
}

// What a field shows can be put into the field of another record, and says all of the value there.
TEST_F(MappedFieldTest, CarriesWholeValues) {
    // Types that hold 2147483647, the int4 value they are used with. Types of 8 and 16 bits are
    // too small for it, and dtSingle is left out because 24 significant bits would round it to
    // 2147483648.
    const std::vector<int> numbers = {dtInt32,  dtInt64, dtUInt32, dtFloat,      dtExtended,   dtCurrency, dtBCD,
                                      dtFMTBCD, dtBytes, dtString, dtWideString, dtHeapString, dtVarBytes, dtHeapVarBytes};
    // Used among others with a text of three characters that take 1, 2 and 3 bytes in UTF-8, so a
    // length counted in bytes (6) where characters (3) are meant would be noticed.
    const std::vector<int> texts = {dtString, dtHeapString, dtWideString, dtHeapWideString, dtMemo, dtWideMemo, dtBytes};
    // Value becomes the first row and Other the second, which Value then overwrites. Other must be
    // valid for Type and differ from Value, or a write that does nothing would pass. Rules lists
    // types that carry Value without loss, so a type that can't is left out, as dtSingle is for
    // 0.30000000000000004.
    const struct {
        const char *Type, *Value, *Other;
        std::vector<int> Rules;
    } cases[] = {
        {"int2", "-7", "1", {dtInt8, dtInt16, dtInt32, dtInt64, dtSingle, dtFloat, dtBCD, dtFMTBCD, dtString, dtBytes}},
        {"int4", "2147483647", "1", numbers},
        {"int8", "-9223372036854775808", "1", {dtPgNumeric}},
        {"int8", "9223372036854775807", "1", {dtUInt64, dtFMTBCD, dtString, dtWideString, dtBytes, dtHeapVarBytes}},
        {"oid", "4000000000", "1", {dtInt32, dtInt64, dtUInt32, dtFloat, dtString}},
        {"bool", "true", "false", {dtInt32, dtFloat, dtBCD, dtFMTBCD, dtString, dtWideString, dtBytes}},
        {"float4", "1.1", "1", {dtSingle, dtFloat, dtExtended, dtFMTBCD, dtString, dtBytes}},
        {"float8", "0.30000000000000004", "1", {dtFloat, dtExtended, dtString, dtWideString, dtBytes, dtPgNumeric}},
        {"float8", "-Infinity", "1", {dtFloat, dtString, dtWideMemo, dtPgNumeric}},
        {"float4", "NaN", "1", {dtSingle, dtFloat, dtString}},
        {"float4", "3.4028235e38", "1", {dtSingle}},
        {"money", "90071992547409.93", "1", {dtPgNumeric, dtString}},
        {"numeric(5,2)", "1.1", "1", {dtSingle}},
        {"money", "1234.56", "1", {dtFloat, dtCurrency, dtBCD, dtFMTBCD, dtString}},
        {"numeric(10,2)", "12345678.90", "1", {dtFloat, dtCurrency, dtBCD, dtFMTBCD, dtPgNumeric, dtString, dtWideString}},
        {"numeric(12,0)", "123456789012", "1", {dtInt64, dtUInt64, dtFloat, dtBCD, dtString}},
        {"text", "a\u00e9\u20ac", "x", texts},
        {"varchar(40)", "a\u00e9\u20ac", "x", texts},
        {"char(5)", "ab", "x", texts},
        {"bytea", "ab", "x", texts},
        {"bytea", "\\x05000000", "x", {dtInt32, dtUInt32, dtSingle, dtBytes, dtVarBytes}},
        {"bytea", "\\x000000000000f03f", "x", {dtFloat, dtInt64, dtBCD, dtCurrency}},
        {"bytea", "\\x86460b00", "x", {dtDate, dtTime}},
        {"bytea", "\\xe8070700040000000000000000000000", "x", {dtSQLTimeStamp}},
        {"bytea", "\\xe807070004000a000b000c000000000005001e00", "x", {dtSQLTimeStampOffset}},  // at +05:30
        {"uuid",
         "00112233-4455-6677-8899-aabbccddeeff",
         "{10112233-4455-6677-8899-aabbccddeeff}",
         {dtString, dtWideString, dtBytes, dtVarBytes, dtHeapVarBytes, dtGuid}},
        {"date",
         "1821-03-04",
         "2000-01-01",
         {dtDate, dtDateTime, dtSQLTimeStamp, dtPgDate, dtString, dtWideString, dtMemo, dtBytes}},
        {"time",
         "10:11:12.345678",
         "00:00",
         {dtTime, dtDateTime, dtSQLTimeStamp, dtPgTime, dtPgTimeTZ, dtPgInterval, dtString, dtWideString, dtMemo}},
        {"timetz", "10:11:12.345678+00", "00:00+00", {dtPgTime, dtPgTimeTZ, dtSQLTimeStamp, dtString}},
        {"timestamp", "2024-07-04 10:11:12.345678", "2000-01-01", {dtDateTime, dtSQLTimeStamp, dtString, dtMemo, dtBytes}},
        {"timestamptz",
         "2024-07-04 10:11:12.345678+00",
         "2000-01-01",
         {dtDateTime, dtSQLTimeStamp, dtSQLTimeStampOffset, dtString, dtMemo, dtBytes}},
        // The text of an object is for people, without a fraction.
        {"timestamp", "2024-07-04 10:11:12", "2000-01-01", {dtPgTimeStamp, dtPgTimeStampTZ}},
        {"timestamptz", "2024-07-04 10:11:12+00", "2000-01-01", {dtPgTimeStamp, dtPgTimeStampTZ}},
        {"text", "2024-07-04", "x", {dtDate}},
        {"text", "10:11:12.345678", "x", {dtTime}},
        {"text", "2024-07-04", "x", {dtDateTime}},
        {"text", "2024-07-04 10:11:12.5+00", "x", {dtSQLTimeStampOffset}},
        {"text", "2024-07-04 10:11:12.345678", "x", {dtDateTime, dtSQLTimeStamp}},
        {"text", "12.5", "x", {dtFloat, dtBCD, dtFMTBCD, dtSingle}},
        {"interval", "1 year 2 days 03:04:05.6", "0", {dtString, dtWideString, dtMemo, dtPgInterval}},
        {"point", "(1.5,2)", "(0,0)", {dtString, dtPgPoint}},
        {"int4[]", "{1,NULL,3}", "{}", {dtString, dtMemo, dtPgArray}},
        {"jsonb", "{\"a\": [1, 2]}", "1", {dtString, dtWideMemo}},
    };
    // ArrayTypes is switched along with the other two for the sake of the int4[] case.
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = options.ArrayTypes = asObjects;
        for (const auto& test : cases) {
            const std::string type = test.Type;
            for (const int rule : test.Rules) {
                SCOPED_TRACE(type + " " + test.Value + " as " + std::to_string(rule) + (asObjects ? ", objects" : ""));
                // A new record set for each rule, so that no rule of an earlier round still
                // counts.
                TPgSQLRecordSet rows(connection);
                // Meant for the oid case, which is to travel as a number. 4000000000 is beyond
                // 2147483647 but fits into 32 bits, so even dtInt32 has to bring it there and
                // back.
                rows.FieldOptions.OidAsInteger = true;
                rows.MapRules.AddRule({.FieldName = "c", .FieldType = TDataType(rule)});
                // The rows are told apart by their position alone: the first is read, the second
                // written to.
                rows.GetCommand().SetSQL("SELECT c::" + type + " AS c FROM (VALUES ('" + test.Value + "'), ('" + test.Other +
                                         "')) AS v(c)");
                try {
                    rows.Execute();
                    const auto& field = rows.Fields()[0];
                    // Taken before the record set moves on, and it has to stay usable after that.
                    const auto value = rows.GetFieldAsVariant(field, *rows.GetNextRecord());
                    rows.GetNextRecord();
                    auto record = rows.GetRecord();
                    // The value now passes the rule the other way, from the mapped type back to
                    // the stored one.
                    rows.PutFieldAsVariant(field, record, value);
                    // The server casts both sides to the same type and then to text, so only the
                    // value counts and not its spelling, such as braces around a uuid. Here the
                    // cast includes length and scale.
                    EXPECT_EQ(Run("SELECT (:p::" + type + ")::text", {rows.GetFieldAsParam(field, record)}),
                              Run("SELECT ('" + std::string(test.Value) + "'::" + type + ")::text"));
                } catch (const std::exception& error) {
                    // Reports the error and goes on, so that one failing rule doesn't hide the
                    // others.
                    ADD_FAILURE() << error.what();
                }
            }
        }
    }
}

// Part of a number would be another one.
TEST_F(MappedFieldTest, KeepsToTheLengthOfItsColumn) {
    // 123456 has six digits and the column takes four characters. Without IgnoreErrors the write
    // must raise. With it the text is cut, and 1234 is read back. UseUnicode must make no
    // difference to either.
    for (const bool wide : {false, true}) {
        connection.Settings.TypeOptions.UseUnicode = wide;
        for (const bool ignores : {false, true}) {
            TPgSQLRecordSet rows(connection);
            rows.MapRules.AddRule({.FieldName = "c", .FieldType = dtInt32, .IgnoreErrors = ignores});
            rows.GetCommand().SetSQL("SELECT '12'::varchar(4) AS c");
            rows.Execute();
            rows.GetNextRecord();
            auto record = rows.GetRecord();
            // The value goes in as a number, but the column stores text, so it is the number of
            // digits that meets the limit.
            const auto put = [&] { rows.PutFieldAsVariant(rows.Fields()[0], record, 123456); };
            if (!ignores) {
                EXPECT_THROW(put(), EDataMappingError);
                continue;
            }
            put();
            EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[0], record).ToText(), "1234");
        }
    }
}

TEST_F(MappedFieldTest, SortsAndFiltersWhatItShows) {
    // Joins the first field of the records in their present order, leaving out those that the
    // filter hides.
    const auto show = [](TPgSQLRecordSet& set) {
        std::string text;
        // A former pass ends behind the last record, so without this a second call would find
        // nothing.
        set.SetToBegin();
        while (const auto* record = set.GetNextRecord()) text += set.GetFieldAsVariant(set.Fields()[0], *record).ToText() + ';';
        return text;
    };
    // The values are 2^64-1, 1 and 2^63. As signed integers the two large ones would be negative
    // and come before 1. As texts, 18446744073709551615 would come before 9223372036854775808. The
    // expected order needs a comparison of the unsigned values.
    for (const std::string type : {"text", "numeric"}) {
        TPgSQLRecordSet large(connection);
        large.MapRules.AddRule({.FieldName = "c", .FieldType = dtUInt64});
        large.GetCommand().SetSQL("SELECT c::" + type +
                                  " AS c FROM (VALUES (18446744073709551615), (1), (9223372036854775808)) v(c)");
        large.Execute();
        large.SetIndexFieldNames("c");
        EXPECT_EQ(show(large), "1;9223372036854775808;18446744073709551615;") << type;
    }
    TPgSQLRecordSet rows(connection), other(connection);
    rows.MapRules.AddRule({.FieldName = "c", .FieldType = dtInt32});
    rows.GetCommand().SetSQL("SELECT c FROM (VALUES ('10'), ('9'), ('100')) AS v(c)");
    rows.Execute();
    // The rules have done their work in Execute. Clearing them leaves the fields as they are,
    // dtInt32 to the program and dtMemo underneath.
    rows.MapRules.Clear();
    EXPECT_EQ(rows.Fields()[0].DataType, dtInt32);
    EXPECT_EQ(rows.Fields()[0].Stored().DataType, dtMemo);
    // Compared as the stored texts, the order would be 10, 100, 9.
    rows.SetIndexFieldNames("c");
    EXPECT_EQ(show(rows), "9;10;100;");
    // As texts, both "10" and "100" come before "9", and no record would pass.
    rows.SetFilterText("c > 9");
    EXPECT_EQ(show(rows), "10;100;");
    // This record set has no rule and no query of its own, so the mapping has to come with the
    // shared data. The expected rows are in the same order with or without an index, so this
    // checks the filter only.
    other.ShareData(rows);
    other.SetFilterText("c > 9");
    EXPECT_EQ(show(other), "10;100;");
}

TEST_F(MappedFieldTest, BytesThatAreNoTextRaise) {
    // The byte ff doesn't occur in UTF-8. Without IgnoreErrors the message shows the bytes in
    // hexadecimal; with it the readable letter stays and a question mark stands for the other
    // byte.
    for (const bool ignores : {false, true}) {
        TPgSQLRecordSet rows(connection);
        rows.MapRules.AddRule({.FieldName = "c", .FieldType = dtWideMemo, .IgnoreErrors = ignores});
        rows.GetCommand().SetSQL("SELECT '\\x61ff'::bytea AS c");
        rows.Execute();
        rows.GetNextRecord();
        EXPECT_EQ(Read(rows), ignores ? "a?" : "Value can't be converted: \\x61ff");
    }
}

TEST_F(MappedFieldTest, RulesOfTheConnectionCountToo) {
    // Names no field, so it applies by DBType and catches both integer columns.
    connection.MapRules.AddRule({.DBType = 511, .FieldType = dtString});
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 5 AS c, 6 AS d");
    // Executes anew on each call, because changed rules show only then, and says for each field
    // whether its value is text.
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
    // The rule finds column d although it says "D", and it goes before the rule of the connection.
    // Column c still follows the latter.
    rows.MapRules.AddRule({.FieldName = "D", .FieldType = dtInt64});
    EXPECT_EQ(types(), "text number ");
    // Column c is text at this point, hence the quotes around 5.
    rows.SetFilterText("c = '5'");
    EXPECT_EQ(rows.GetRecordCount(), 1);
    // Switched off for the record set, the rules of the connection no longer count for it either,
    // and both columns are numbers again.
    rows.MapRules.Enabled = false;
    EXPECT_EQ(types(), "number number ");
}

}  // namespace
