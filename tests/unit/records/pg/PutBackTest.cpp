/*
 * Checks that values read into a record set reach the server again unchanged, under many options,
 * mapping rules, date styles and zones. The usual path is a select into TPgSQLRecordSet,
 * GetFieldAsVariant for what is shown, PutFieldAsVariant into a record, and GetFieldAsParam for
 * what a new statement sends; the result is then compared with what the server itself makes of the
 * value. Tests change connection.Settings and the session's settings in place, and set options
 * before they execute the query that should obey them. The fixture fixes the local zone, because
 * the way moments are shown depends on it.
 */
#include <cstdlib>
#include <optional>
#include <set>

#include "pg/values/Array.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"

namespace {

// One line of the table that Check works through. Values is a list of quoted constants, each of
// which becomes a row, and the members from Text on may be left out.
struct Column {
    std::string Type;
    std::string Values;               // constants of the type
    // The $ stands for the value with its cast, so a column of integer gives (v::integer)::text.
    // Text needs a $, for replace raises out_of_range when find returns npos.
    std::string Text = "$::text";     // of a value, for comparison
    std::optional<bool> WithObjects;  // only with the options that read values as objects, or only without them
    TDataType Rule = dtUnknown;       // a mapping rule that loses nothing of them
};

// Whatever a program reads from a field and puts back leaves the column as it was.
class PutBackTest : public StatementTest {
protected:
    void SetUp() override {
        // Read before anything can skip the test: TearDown runs after a skip too, and would take
        // an empty zone_ for a TZ that was not set.
        zone_ = ReadEnvironment("TZ");
        StatementTest::SetUp();
        if (IsSkipped()) return;
        setenv("TZ", "Europe/Berlin", 1);
        tzset();
        // This offset is set apart from TZ and has to match it: Berlin is 3600 seconds ahead of
        // UTC in winter.
        SetUtcOffsetSeconds(3600);
        // Types in pg_temp go away with the session, so nothing has to be dropped in TearDown.
        Run("CREATE TYPE pg_temp.visit AS (day date, moment timestamptz, price money, raw bytea, ok boolean, tags text[])");
        Run("CREATE DOMAIN pg_temp.amount AS numeric(10,2)");
    }
    void TearDown() override {
        zone_.empty() ? unsetenv("TZ") : setenv("TZ", zone_.c_str(), 1);
        tzset();
        // Asked for after tzset, when the restored zone counts again.
        SetUtcOffsetSeconds(GetUtcOffsetSecondsAt(DateOfDay(DayOf2000)));
    }

    // Selects the values of a column, sends what was read from each row into a table of the same
    // type, and compares the text that RETURNING gives with the text from the first query. Both
    // texts come from the server under the same settings, so neither the date style nor the
    // currency sign matters.
    void Check(const Column& column) {
        const auto textOf = [&](const std::string& value) {
            auto text = column.Text;
            return text.replace(text.find('$'), 1, "(" + value + "::" + column.Type + ")");
        };
        TPgSQLRecordSet rows(connection);
        // Both fields get the rule, so a value shown by one is put into another that is mapped in
        // the same way.
        for (const char* name : {"value", "other"}) {
            if (column.Rule != dtUnknown) rows.MapRules.AddRule({.FieldName = name, .FieldType = column.Rule});
        }
        // The array holds the values as texts, and the cast of v makes a typed row of each. The
        // typed NULL gives a second field of the same type that holds nothing yet.
        rows.GetCommand().SetSQL("SELECT v::" + column.Type + " AS value, NULL::" + column.Type + " AS other, " + textOf("v") +
                                 " AS text FROM unnest(ARRAY[" + column.Values + "]) v");
        rows.Execute();
        Run("CREATE TEMP TABLE stored (v " + column.Type + ")");
        const auto &field = rows.Fields()[0], &other = rows.Fields().FieldByName("other");
        while (rows.GetNextRecord()) {
            const auto& row = *rows.GetCurrentItem();
            const auto text = rows.GetFieldAsVariant(rows.Fields().FieldByName("text"), row).ToText();
            SCOPED_TRACE(column.Type + " " + text);
            const auto send = [&](const Variant& value) {
                return Run("INSERT INTO stored VALUES (:value) RETURNING " + textOf("v"), {value});
            };
            // Goes the whole way through a record: the variant is put into the field, the
            // parameter is taken from the field, and that is inserted. Run ends a row with a
            // semicolon, hence the one in the expected texts.
            const auto put = [&](const TFieldDesc& target, const Variant& value) {
                auto record = rows.GetRecord();
                rows.PutFieldAsVariant(target, record, value);
                return send(rows.GetFieldAsParam(target, record));
            };
            const auto putBack = [&](const Variant& value) { return put(field, value); };
            const auto shown = rows.GetFieldAsVariant(field, row);
            EXPECT_EQ(putBack(shown), text + ";") << "as it is shown";
            // other held NULL, so the shown value alone has to be enough here, while field had the
            // original value before the put.
            EXPECT_EQ(put(other, shown), text + ";") << "in another field";
            // A rule may change the type of what is shown, such as a boolean to an integer, and
            // then only the field knows the way back to the column's type.
            if (column.Rule == dtUnknown) {
                EXPECT_EQ(send(shown), text + ";") << "as a parameter";
            }
            // A field that yields no object has nothing more to check.
            if (const auto object = rows.GetFieldObject(field, row)) {
                EXPECT_EQ(putBack(object), text + ";") << "as an object";
            }
        }
        // The next column creates a table of this name again.
        Run("DROP TABLE stored");
    }

private:
    std::string zone_;
};

TEST_F(PutBackTest, LeavesValuesAsTheyWere) {
    // Each line has the type, the constants, the text for comparison, the rounds and the rule.
    // Plain numeric comes twice, because trailing zeros, as in 1.50, and long values are asked for
    // only where numbers are read as objects. Two of the moments on 2024-10-27 are both 02:30 in
    // Berlin: 00:30+00 is still in summer time, two hours ahead of UTC, and 01:30+00 is in winter
    // time, one hour ahead. Only something besides the clock time can tell them apart.
    const Column columns[] = {
        {"smallint", "'-32768'"},
        {"integer", "'2147483647'"},
        {"bigint", "'-9223372036854775808'"},
        {"oid", "'4294967295'"},
        {"real", "'1.1','1e-40','NaN'"},
        {"double precision", "'0.30000000000000004','-Infinity','1e308'"},
        {"numeric", "'1.5','NaN'", "$::text", false},
        {"numeric", "'1.50','NaN','12345678901234567890.123456789'", "$::text", true},
        {"numeric(10,2)", "'1.50'"},
        {"pg_temp.amount", "'1.50'"},
        {"money", "'-0.50','90071992547409.93'"},
        {"boolean", "'t','f'"},
        {"text", R"('','it''s','a\b',' é ')"},
        {"varchar(6)", "'😀😀😀😀😀😀'"},
        {"char(6)", "'é'"},
        {"\"char\"", R"('x','\377')"},
        {"name", "'n'"},
        {"json", "'{\"a\": 1}'"},
        {"jsonb", "'5'"},
        {"uuid", "'6f9619ff-8b86-d011-b42d-00c04fc964ff'"},
        {"bytea", R"('\x','\x00ff','abc','\x5c783431')"},
        {"bit(3)", "'101'"},
        {"date", "'2024-02-03','0044-03-15 BC','5874897-12-31','infinity'"},
        {"time", "'10:11:12.123456','24:00'"},
        {"timetz", "'10:11:12.5+00','10:11:12-05:30'", "($ AT TIME ZONE 'UTC')::text"},  // shown in the local zone
        {"timetz", "'24:00-05'"},
        {"timestamp", "'2024-07-29 10:11:12.123456'"},
        {"timestamptz", "'2024-01-29 10:11:12.5+00','2024-07-29 10:11:12.123456+00','2024-10-27 00:30+00','2024-10-27 01:30+00'"},
        {"timestamptz", "'infinity','0044-03-15 10:00+00 BC'", "$::text", true},
        {"interval", "'0','1 year -2 days 03:04:05.678901'"},
        {"point", "'(0.1,1e-300)'"},
        {"box", "'(3,4),(1,2)'"},
        {"path", "'[(1,2),(3,4)]','((1,2),(3,4))'"},
        {"circle", "'<(1,2),0.30000000000000004>'"},
        {"int[]", "'{1,NULL,3}','[0:1]={1,2}'"},
        {"text[]", R"('{"a b","NULL","it''s"}')"},
        {"pg_temp.visit", R"('(2024-02-03,"2024-07-29 10:00:00+00",$2.50,"\\x00ff",t,"{a,""b c""}")','(,,,,,)')"},
        {"integer", "'5'", "$::text", {}, dtString},
        {"integer", "'5'", "$::text", {}, dtFloat},
        {"money", "'90071992547409.93'", "$::text", {}, dtString},
        {"money", "'90071992547409.93'", "$::text", {}, dtFMTBCD},
        {"numeric", "'1.50','12345678901234567890.123456789'", "$::text", {}, dtString},
        {"numeric(10,2)", "'19.99'", "$::text", {}, dtFMTBCD},
        {"boolean", "'t','f'", "$::text", {}, dtInt32},
        {"bytea", R"('\x05000000')", "$::text", {}, dtInt32},
        {"varchar(20)", "'2.5'", "$::text", {}, dtFloat},
        {"date", "'2024-02-03'", "$::text", {}, dtSQLTimeStamp},
        {"timestamp", "'2024-07-29 10:11:12.123'", "$::text", {}, dtDateTime},
        {"timestamptz", "'2024-01-29 10:11:12.5+00','2024-07-29 10:11:12.123+00'", "$::text", {}, dtDateTime},
        {"timestamptz", "'2024-07-29 10:11:12.123456+00'", "$::text", {}, dtSQLTimeStamp},
        {"timestamptz", "'2024-07-29 10:11:12.123456+00'", "$::text", {}, dtString},
    };
    // The server's zone differs from the local one, Berlin, so a mix-up of the two would move the
    // times.
    Run("SET timezone = 'UTC'");
    // The style decides how the server writes dates: 2024-02-03 is 03/02/2024 under SQL, DMY and
    // 02-03-2024 under Postgres, MDY. What is read must not depend on it.
    for (const std::string style : {"ISO, MDY", "SQL, DMY", "German", "Postgres, MDY"}) {
        Run("SET datestyle = '" + style + "'");
        for (const bool objects : {false, true}) {
            SCOPED_TRACE(style + (objects ? ", with objects" : ""));
            auto& options = connection.Settings.TypeOptions;
            options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = objects;
            options.CompositeTypes = options.DomainTypes = objects;
            // Runs opposite to the other options, so UseUnicode is tried both on and off without
            // doubling the rounds.
            options.UseUnicode = !objects;
            for (const auto& column : columns) {
                // An empty WithObjects is replaced by objects itself and so fits both rounds;
                // false fits only the first, and true only the second.
                if (column.WithObjects.value_or(objects) == objects) Check(column);
            }
        }
    }
}

// Options and rules may show fewer digits of a number, or none. They are all there for statements, also when what was shown is
// put back.
TEST_F(PutBackTest, NumbersKeepTheDigitsThatAreNotShown) {
    // Some values have more digits than a double can hold, which is about 17. The largest money,
    // 92233720368547758.07, is the largest 64-bit integer counted in cents.
    const std::pair<std::string, std::string> columns[] = {
        {"numeric", "'12345678901234567890.123456789','1.50','0.0000001','NaN','Infinity','1e70','-1e400','0.00'"},
        {"numeric(20,5)", "'1.12345','-999999999999999.99999'"},
        {"money", "'90071992547409.93','-0.01','92233720368547758.07'"},
    };
    auto& options = connection.Settings.TypeOptions;
    // Each round starts from the default options and turns a single one on, so the ways of reading
    // numbers do not mix. UseUnicode gives the round in which no number option is turned on.
    for (bool PgTypeOptions::*option : {&PgTypeOptions::UseUnicode, &PgTypeOptions::EnableBCD, &PgTypeOptions::EnableFMTBCD,
                                        &PgTypeOptions::PgNumericObjects}) {
        options = {};
        options.*option = true;
        for (const auto rule : {dtUnknown, dtFloat, dtCurrency, dtBCD, dtFMTBCD, dtInt32, dtString}) {
            for (const auto& [type, values] : columns) {
                SCOPED_TRACE(type + " " + std::to_string(options.EnableBCD) + std::to_string(options.EnableFMTBCD) +
                             std::to_string(options.PgNumericObjects) + ", rule " + std::to_string(rule));
                TPgSQLRecordSet rows(connection);
                if (rule != dtUnknown) rows.MapRules.AddRule({.FieldName = "value", .FieldType = rule});
                rows.GetCommand().SetSQL("SELECT v AS value, v::text AS text FROM unnest(ARRAY[" + values + "]::" + type +
                                         "[]) v");
                rows.Execute();
                const auto& field = rows.Fields()[0];
                while (const auto* row = rows.GetNextRecord()) {
                    const auto text = rows.GetFieldAsVariant(rows.Fields().FieldByName("text"), *row).ToText() + ";";
                    // The parameter comes from the record and not from the shown value, so digits
                    // that the field does not show can still reach the server.
                    const auto send = [&](const Item& record) {
                        return Run("SELECT :value::" + type + "::text", {rows.GetFieldAsParam(field, record)});
                    };
                    EXPECT_EQ(send(*row), text);
                    auto record = rows.GetRecord();
                    // With a rule, a value may not fit the type it is shown in, such as 1e70 in a
                    // 32-bit integer. The record must then keep what it held, since the check
                    // after the catch runs in either case.
                    try {
                        rows.PutFieldAsVariant(field, record, rows.GetFieldAsVariant(field, *row));
                    } catch (const Exception& error) {
                        EXPECT_NE(rule, dtUnknown) << text << error.what();  // only what a rule makes of it may have no room
                    }
                    EXPECT_EQ(send(record), text) << "put back";
                }
            }
        }
    }
}

// Whatever the field shows of it. Some values cannot be shown.
TEST_F(PutBackTest, NoRuleChangesWhatIsPutBack) {
    const std::pair<std::string, std::string> values[] = {
        {"bigint", "-9223372036854775808"},
        {"real", "1e-40"},
        {"double precision", "0.30000000000000004"},
        {"numeric", "12345678901234567890.123456789"},
        {"money", "92233720368547758.07"},
        {"boolean", "t"},
        {"text", " é "},
        {"text", "12.50"},
        {"text", "2024-02-03 10:11:12.5+02"},
        {"varchar(36)", "01234567-89ab-cdef-0123-456789abcdef"},
        {"varchar(38)", "01234567-89ab-cdef-0123-456789abcdef"},
        {"jsonb", "5"},
        {"uuid", "6f9619ff-8b86-d011-b42d-00c04fc964ff"},
        {"bytea", "\\x00ff"},
        {"varbit", "101"},
        {"date", "infinity"},
        {"time", "24:00"},
        {"timetz", "10:11:12.123456-05:30"},
        {"timetz", "10:11:12+02:30:15"},
        {"timetz", "24:00-05"},
        {"timestamp", "0044-03-15 10:11:12.123456 BC"},
        {"timestamptz", "2024-07-29 10:11:12.123456+00"},
        {"interval", "1 year -2 days 03:04:05.678901"},
        {"circle", "<(1,2),0.30000000000000004>"},
        {"int[]", "[0:1]={1,NULL}"},
        {"int4range", "[1,5)"},
    };
    // Two statements grow side by side. sql selects the constants as c0, c1 and so on in a single
    // row, and same compares a parameter of each name with its constant. The second value adds
    // (:c1::real)::text = ('1e-40'::real)::text AS c1. Texts are stricter than the values
    // themselves, for the server takes 1.50 and 1.5 as equal numbers.
    std::string sql = "SELECT ", same = sql;
    for (std::size_t i = 0; i < std::size(values); ++i) {
        const auto& [type, value] = values[i];
        const auto name = "c" + std::to_string(i), constant = "'" + value + "'::" + type;
        const std::string mark = i > 0 ? ", " : "";
        sql += mark + constant + " AS " + name;
        same += mark + "(:" + name + "::" + type + ")::text = (" + constant + ")::text AS " + name;
    }
    // The codes from dtUnknown to dtPgArray are tried on each column, fitting or not, so a rule
    // may well be unable to show a value.
    std::vector<int> rules = {dtPgGeometry};
    for (int type = dtUnknown; type <= dtPgArray; ++type) rules.push_back(type);
    for (const bool objects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = objects;
        for (const int rule : rules) {
            TPgSQLRecordSet rows(connection), answer(connection);
            // The round of dtUnknown adds no rules and shows the fields as they are.
            for (std::size_t i = 0; rule != dtUnknown && i < std::size(values); ++i) {
                // The first round lets the rules raise their errors and the second ignores them,
                // so the record has to come through both.
                rows.MapRules.AddRule(
                    {.FieldName = "c" + std::to_string(i), .FieldType = TDataType(rule), .IgnoreErrors = objects});
            }
            rows.GetCommand().SetSQL(sql);
            rows.Execute();
            const auto& row = *rows.GetNextRecord();
            answer.GetCommand().SetSQL(same);
            for (const auto& field : rows.Fields()) {
                auto record = rows.GetRecord();
                // A value that cannot be shown or put back may raise one of these two, and the
                // record must then still hold what was read. It is sent in either case. Other
                // exceptions are not caught and fail the test.
                try {
                    rows.PutFieldAsVariant(*field, record, rows.GetFieldAsVariant(*field, row));
                } catch (const EConvertError&) {
                } catch (const EDataMappingError&) {
                }
                // FieldNo counts from 1 and Params from 0. The parameters stand in the order of
                // the columns, so the value of c0 goes to Params[0].
                answer.GetCommand().Params[field->FieldNo - 1].SetValue(rows.GetFieldAsParam(*field, record));
            }
            answer.Execute();
            const auto& same = *answer.GetNextRecord();
            for (const auto& field : answer.Fields()) {
                const auto& [type, value] = values[field->FieldNo - 1];
                EXPECT_TRUE(answer.GetFieldAsVariant(*field, same).ToBool()) << type << " " << value << ", rule " << rule;
            }
        }
    }
}

// The server tells 12:00+02 from 10:00+00, which are shown alike.
TEST_F(PutBackTest, TimesKeepTheirZones) {
    for (const bool objects : {false, true}) {
        connection.Settings.TypeOptions.PgDateTimeObjects = objects;
        for (const std::string time : {"12:00:00+02", "23:30:00.5-05:30", "11:00:00+01", "24:00:00-05", "10:00:00+02:30:15"}) {
            SCOPED_TRACE(time + (objects ? ", with objects" : ""));
            const auto send = [&](const Variant& value) { return Run("SELECT (:value::timetz)::text", {value}); };
            TPgSQLRecordSet rows(connection);
            // The second column is an empty field of the type, which gets the time as a text.
            rows.GetCommand().SetSQL("SELECT '" + time + "'::timetz, NULL::timetz");
            rows.Execute();
            const auto& row = *rows.GetNextRecord();
            auto record = rows.GetRecord();
            rows.PutFieldAsVariant(rows.Fields()[1], record, time);
            EXPECT_EQ(send(rows.GetFieldAsParam(rows.Fields()[0], row)), time + ";");
            EXPECT_EQ(send(rows.GetFieldAsParam(rows.Fields()[1], record)), time + ";") << "put as a text";
            const auto object = rows.GetFieldObject(rows.Fields()[0], row).As<TPgTime>();
            // The checks from here on need a TPgTime, and a round that yields none ends here.
            if (!object) continue;
            EXPECT_EQ(send(object), time + ";") << "as an object";
            // Ticks are microseconds and the offset is in seconds east of UTC, so 1,000,000 and
            // 3600 make 00:00:01+01. Nothing of the time and zone that were read may show through
            // once the object has been changed.
            object->Ticks = 1'000'000;
            object->TimeZoneOffset = 3600;
            EXPECT_EQ(send(object), "00:00:01+01;") << "after a change";
        }
    }
}

// As constants, parameters and fields, in whatever style. Older servers refuse infinity, and do not get 178956970 years for it.
TEST_F(PutBackTest, IntervalsAreInfiniteWhereTheServerHasThat) {
    const auto infinity = New<TPgInterval>();
    infinity->SetAsString("infinity");
    // Infinite intervals came with PostgreSQL 17. On older servers the refusal has to come as an
    // EPgError, instead of a huge finite value being accepted.
    if (!connection.VersionIsEqualOrHigher(17, 0)) {
        EXPECT_THROW(Run("SELECT :value::interval", {infinity}), EPgError);
        return;
    }
    for (const std::string style : {"postgres", "postgres_verbose", "sql_standard", "iso_8601"}) {
        Run("SET intervalstyle = " + style);
        for (const bool isText : {false, true}) {
            SCOPED_TRACE(style + (isText ? ", as texts" : ""));
            auto& options = connection.Settings.TypeOptions;
            options.IntervalAsString = isText;
            options.ArrayTypes = !isText;
            // Infinity has to be known inside an array and a row as well, not only as the value of
            // a field.
            EXPECT_EQ(Run("SELECT ARRAY[interval 'infinity'], ROW(interval '-infinity')"), "{infinity},(-infinity);");
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT v, NULL::interval FROM unnest('{infinity,-infinity}'::interval[]) v");
            // The later executions have to show the same as the first.
            for (int run = 0; run < 3; ++run) rows.Execute();
            // Show writes a NULL as -, so each row has one infinite value and one empty field.
            EXPECT_EQ(Show(rows), "infinity,-;-infinity,-;");
            while (const auto* row = rows.GetNextRecord()) {
                const auto shown = rows.GetFieldAsVariant(rows.Fields()[0], *row);
                auto record = rows.GetRecord();
                rows.PutFieldAsVariant(rows.Fields()[1], record, shown);
                // The value is sent in three ways: as it was shown, as the parameter of its own
                // field, and as the parameter of the empty field it was put into.
                for (const auto& value :
                     {shown, rows.GetFieldAsParam(rows.Fields()[0], *row), rows.GetFieldAsParam(rows.Fields()[1], record)}) {
                    EXPECT_EQ(Run("SELECT :value::interval = '" + shown.ToText() + "'", {value}), "True;");
                }
            }
            // The sorting and filtering below are done by the record set and need values that
            // compare as intervals, not as texts.
            if (isText) continue;
            // -infinity comes before all other intervals, so the index moves it from the second
            // place to the first. Record numbers count from 1.
            rows.SetIndexFieldNames("v");
            rows.SetRecordNo(1);
            EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[0], rows.GetRecord()).ToText(), "-infinity");
            // Each filter keeps infinity and drops -infinity, so a single record is left, with the
            // number 1.
            for (const std::string filter : {"v > '1 year'", "v = 'infinity'", "v <> '-infinity'"}) {
                rows.SetFilterText(filter);
                ASSERT_EQ(rows.GetRecordCount(), 1) << filter;
                rows.SetRecordNo(1);
                EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[0], rows.GetRecord()).ToText(), "infinity") << filter;
            }
        }
    }
    EXPECT_EQ(Run("SELECT :value = 'infinity'", {infinity}), "True;");
}

// Once, by the decimal text, halves away from zero.
TEST_F(PutBackTest, NumbersAreRoundedAsTheServerRounds) {
    auto& options = connection.Settings.TypeOptions;
    for (bool PgTypeOptions::*option : {&PgTypeOptions::UseUnicode, &PgTypeOptions::EnableBCD, &PgTypeOptions::EnableFMTBCD,
                                        &PgTypeOptions::PgNumericObjects}) {
        options = {};
        options.*option = true;
        for (const auto rule : {dtUnknown, dtFloat, dtBCD, dtFMTBCD, dtString}) {
            for (const std::string type :
                 {"numeric(10,2)", "numeric(20,5)", "numeric(10)", "numeric(6,-2)", "numeric", "money"}) {
                TPgSQLRecordSet rows(connection);
                if (rule != dtUnknown) rows.MapRules.AddRule({.FieldName = "value", .FieldType = rule});
                rows.GetCommand().SetSQL("SELECT NULL::" + type + " AS value");
                rows.Execute();
                rows.GetNextRecord();
                const auto& field = rows.Fields()[0];
                // Some of these sit on a half. 1.005 becomes 1.01 in numeric(10,2), though the
                // nearest double lies just below it and would give 1.00. 1249.5 becomes 1200 in
                // numeric(6,-2), which rounds to hundreds; rounded to 1250 first, it would end as
                // 1300. 1250 itself becomes 1300, and -50 becomes -100.
                for (const std::string text :
                     {"1.005", "-2.675", "0.285", "9999.995", "0.000005", "1249.5", "1250", "-50", "0.004"}) {
                    // The server's own rounding is the measure. money is cast to numeric first, as
                    // its text would carry a currency sign.
                    const auto expected = Run("SELECT '" + text + "'::" + type + (type == "money" ? "::numeric" : "") + "::text");
                    const double number = std::stod(text);
                    TBcd decimal;
                    ASSERT_TRUE(TryTextToBcd(text, decimal));
                    // The same number as a text, a double, a float, a decimal and an object. The
                    // float has to count by its short decimal form: widened to a double, 1.005
                    // would turn into about 1.004999995.
                    for (const Variant& value : {Variant(text), Variant(number), Variant(static_cast<float>(number)),
                                                 Variant(decimal), Variant(New<TPgNumeric>(text))}) {
                        auto record = rows.GetRecord();
                        rows.PutFieldAsVariant(field, record, value);
                        // The rounded value is read straight from the parameter, which has to hold
                        // a TPgNumeric whatever kind was put in. The semicolon added below matches
                        // the one that Run puts after a row.
                        const auto stored = rows.GetFieldAsParam(field, record).Get<Ref<TSharedObject>>()->As<TPgNumeric>();
                        EXPECT_EQ(stored->GetServerText() + ";", expected)
                            << text << " of kind " << static_cast<int>(value.Type()) << " in a " << type << ", rule " << rule;
                    }
                }
            }
        }
    }
}

// A value means the same in a field as in a parameter of the column's type, and where one refuses it, so does the other.
TEST_F(PutBackTest, FieldsTakeWhatColumnsTake) {
    const auto read = [](auto object, std::string_view text) {
        object->SetAsString(text);
        return Variant(object);
    };
    // The names serve the messages, and "an array" also decides a check below. Currency counts
    // ten-thousandths, so 25000 is 2.5. A time stamp with zeros for its date stands for a time of
    // day, and a numeric object that was given no value stands for a null.
    const std::pair<std::string, Variant> values[] = {
        {"7", std::int64_t{7}},
        {"1", std::int32_t{1}},
        {"2.5", 2.5},
        {"money 2.5", Currency{25000}},
        {"true", true},
        {"the text 1", "1"},
        {"the wide text 1", std::u16string(u"1")},
        {"the text 2024-07-03 10:00", "2024-07-03 10:00"},
        {"bytes", Bytes{std::byte{'1'}}},
        {"a day count", DateTime{45476.25}},
        {"a time stamp", TSQLTimeStamp{2024, 7, 3, 10, 11, 12, 500000}},
        {"a time stamp with a zone", TSQLTimeStampOffset{TSQLTimeStamp{2024, 7, 3, 10, 11, 12, 500000}, 5, 30}},
        {"a time of day", TSQLTimeStamp{0, 0, 0, 10, 11, 12}},
        {"a numeric", read(New<TPgNumeric>(), "2.5")},
        {"a date", read(New<TPgDate>(), "2024-07-03")},
        {"a time", read(New<TPgTime>(), "10:11:12")},
        {"a time stamp's object", read(New<TPgTimeStamp>(), "2024-07-03 10:11:12.5+00")},
        {"an interval", read(New<TPgInterval>(), "1 day 02:00")},
        {"a point", read(New<TPgPoint>(), "(1,2)")},
        {"a circle", read(New<TPgCircle>(), "<(1,2),3>")},
        {"an array", read(New<TPgArray>(), "{1,2}")},
        {"a null numeric", New<TPgNumeric>()},
        {"null", Variant::NullValue()},
    };
    // Server and program now have the same zone, so a time given without one means the same moment
    // whichever of them completes it.
    Run("SET timezone = 'Europe/Berlin'");
    for (const bool objects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = objects;
        options.CompositeTypes = objects;
        for (const std::string type : {"smallint",    "bigint",        "oid",    "real",      "double precision",
                                       "numeric",     "numeric(10,2)", "money",  "boolean",   "text",
                                       "varchar(40)", "json",          "jsonb",  "uuid",      "bytea",
                                       "date",        "time",          "timetz", "timestamp", "timestamptz",
                                       "interval",    "point",         "circle", "int[]",     "pg_temp.visit"}) {
            const auto text = type == "timetz" ? "(value AT TIME ZONE 'UTC')::text" : "value::text";  // shown in the local zone
            // Each type needs tables of its own under the same two names, so those of the type
            // before have to go first.
            Run("DROP TABLE IF EXISTS pg_temp.stored, pg_temp.listed");
            Run("CREATE TABLE pg_temp.stored (value " + type + ")");
            Run("CREATE TABLE pg_temp.listed (items " + type + "[])");
            // columns is pasted in after pg_temp. and ends with what RETURNING gives, which AS
            // then names value for the outer select. It may be "stored VALUES (:value) RETURNING
            // value" or the same for items[1] of listed. A refusal by the program and one by the
            // server give the same word, so results can be compared whoever refused.
            const auto store = [&](const std::string& columns, const Variant& value) {
                try {
                    return Run("WITH new AS (INSERT INTO pg_temp." + columns + " AS value) SELECT " + text + " FROM new",
                               {value});
                } catch (const Exception&) {
                    return std::string("refused");
                }
            };
            const auto send = [&](const Variant& value) { return store("stored VALUES (:value) RETURNING value", value); };
            // Sends the value as the only element of an array, numbered 1, and reads that element
            // back from a column of the array type.
            const auto sendElement = [&](const Variant& value) {
                const auto array = New<TPgArray>();
                array->SetCount(1);
                array->SetItem(1, value);
                return store("listed VALUES (:value) RETURNING items[1]", array);
            };
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT NULL::" + type);
            rows.Execute();
            rows.GetNextRecord();
            const auto& field = rows.Fields()[0];
            for (const auto& [name, value] : values) {
                auto record = rows.GetRecord();
                // Stays as it is if the field does not take the value or gives no parameter. If
                // the statement fails instead, send returns the same word.
                std::string put = "refused";
                try {
                    rows.PutFieldAsVariant(field, record, value);
                    put = send(rows.GetFieldAsParam(field, record));
                } catch (const Exception&) {
                }
                EXPECT_EQ(put, send(value)) << name << " in a " << type << (objects ? ", with objects" : "");
                // The server has no arrays of arrays: int[][] is the type int[] again, and an
                // array inside an array is one more dimension instead of an element.
                if (type != "int[]" && name != "an array") {
                    EXPECT_EQ(sendElement(value), send(value)) << name << " in a " << type << "[]";
                }
            }
        }
    }
}

// Whoever changes the TimeKind of an open connection moves nothing that was read before, or is read for the same records later.
TEST_F(PutBackTest, MomentsOutliveTheirTimeKind) {
    // hour is a single digit written after a 1, so moment(2) is 12:00 UTC, and only 0 to 9 can be
    // given.
    const auto moment = [](int hour) { return "2024-07-01 1" + std::to_string(hour) + ":00+00"; };
    for (const bool objects : {false, true}) {
        connection.Settings.TypeOptions.PgDateTimeObjects = objects;
        for (const auto& [before, after] :
             {std::pair(TTimeKind::tkLocal, TTimeKind::tkUTC), {TTimeKind::tkUTC, TTimeKind::tkLocal}}) {
            connection.Settings.TimeKind = before;
            TPgSQLRecordSet rows(connection);
            // Rows are fetched one at a time, so that records still arrive after TimeKind has
            // changed.
            rows.FetchAll = false;
            rows.FetchRows = 1;
            // Row i holds 10:00 UTC plus i hours, which is moment(i).
            rows.GetCommand().SetSQL(
                "SELECT i, '2024-07-01 10:00+00'::timestamptz + i * interval '1 hour' AS at, "
                "NULL::timestamptz AS other FROM generate_series(1, 3) i");
            rows.Open();
            rows.GetNextRecord();
            connection.Settings.TimeKind = after;
            const auto &at = rows.Fields().FieldByName("at"), &other = rows.Fields().FieldByName("other");
            // In July Berlin is two hours ahead of UTC, so a record read under one kind and
            // understood under the other would miss its moment.
            for (int hour = 1; hour <= 3; ++hour) {
                const auto same = "SELECT :value::timestamptz = '" + moment(hour) + "'";
                const auto& row = *rows.GetCurrentItem();
                EXPECT_EQ(Run(same, {rows.GetFieldAsParam(at, row)}), "True;") << "as a parameter";
                EXPECT_EQ(Run(same, {rows.GetFieldAsVariant(at, row)}), "True;") << "as it is shown";
                for (const Variant& value : {rows.GetFieldAsVariant(at, row), Variant(moment(hour))}) {
                    auto record = rows.GetRecord();
                    rows.PutFieldAsVariant(other, record, value);
                    EXPECT_EQ(Run(same, {rows.GetFieldAsParam(other, record)}), "True;") << "in another field";
                }
                rows.GetNextRecord();
            }
            // The filter has to compare moments as well: 12:00 and 13:00 UTC remain of the three.
            rows.SetFilterText("at >= '" + moment(2) + "'");
            EXPECT_EQ(rows.GetRecordCount(), 2);
        }
    }
}

// The server would take 3/2/2024 for another day by now, and -1 2:00 for another time.
TEST_F(PutBackTest, ServerTextsBelongToTheirStyles) {
    // Under SQL, DMY the server writes February 3 as 03/02/2024, which MDY reads as March 2. In
    // sql_standard, -1 2:00:00 is minus one day and minus two hours, as the sign covers both
    // parts, but the postgres style reads minus one day plus two hours. The constants here mean
    // the same in either style, so they can serve for comparison.
    const std::pair<std::string, std::string> values[] = {{"date[]", "{2024-02-03}"},
                                                          {"daterange", "[2024-02-03,)"},
                                                          {"interval[]", "{-1 day -02:00:00}"},
                                                          {"pg_temp.visit", "(2024-02-03,,,,,)"}};
    connection.Settings.TypeOptions.CompositeTypes = true;
    for (const auto& [type, value] : values) {
        SCOPED_TRACE(type);
        Run("SET datestyle = 'SQL, DMY'; SET intervalstyle = sql_standard");
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT '" + value + "'::" + type + " AS value");
        rows.Execute();
        const auto& row = *rows.GetNextRecord();
        // Takes the parameter anew at each call, so the second call meets a value read under the
        // old styles and a session that has the new ones.
        const auto send = [&] {
            return Run("SELECT :value::" + type + " = '" + value + "'::" + type, {rows.GetFieldAsParam(rows.Fields()[0], row)});
        };
        EXPECT_EQ(send(), "True;");
        Run("SET datestyle = 'SQL, MDY'; SET intervalstyle = postgres");
        // An error is wanted here, because a text read in the wrong style would give another date
        // or interval without notice.
        EXPECT_THROW(send(), Exception);
    }
}

TEST_F(PutBackTest, DatesAreTheSameInAllBlocks) {
    connection.Settings.TypeOptions.CompositeTypes = true;
    TPgSQLRecordSet rows(connection);
    // Records come in blocks while the loop below steps through them, and the style changes after
    // each 40. Four times 40 make 160, and SetToEnd brings the remaining 40.
    rows.FetchAll = false;
    rows.GetCommand().SetSQL(
        "SELECT DATE '2024-02-03', TIMESTAMPTZ '2024-07-04 10:00+00', '(2024-02-03,,,,,)'::pg_temp.visit"
        " FROM generate_series(1, 200)");
    Run("SET datestyle = 'SQL, DMY'");
    rows.Open();
    for (const std::string style : {"ISO", "German", "SQL, MDY", "Postgres"}) {
        for (int i = 0; i < 40; ++i) rows.GetNextRecord();
        Run("SET datestyle = '" + style + "'");
    }
    rows.SetToEnd();
    // Equal texts share one entry, so 200 equal rows leave a single one, and one misread date
    // would add another.
    std::set<std::string> days;
    for (const auto* row : rows.GetStorage()->Items) {
        std::string all;
        // The attributes of a composite column follow it as fields of their own. The visit is
        // field 2, so field 3 is its day.
        for (const int column : {0, 1, 3}) all += rows.GetFieldAsVariant(rows.Fields()[column], *row).ToText() + ' ';
        days.insert(all);
    }
    EXPECT_EQ(rows.GetRecordCount(), 200);
    // 10:00 UTC appears as 11:00 with +01, even in July, because SetUp fixed the offset at 3600
    // seconds.
    EXPECT_EQ(days, std::set<std::string>{"2024-02-03 2024-07-04 11:00:00+01 2024-02-03 "});
}

}  // namespace
