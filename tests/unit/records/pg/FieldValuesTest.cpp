/*
 * Checks that a value keeps its meaning between the server, a record and a field shown as another
 * type. The tests open a TPgSQLRecordSet, put values into a record with PutFieldAsVariant or a
 * blob, and read them back or let the server judge them through Run. Edits of stored rows go
 * through Change into cached updates, which Apply then turns into statements, so the record set
 * must be open with cached updates before that. Options of the connection are set before a record
 * set is opened, since they decide what its fields hold.
 */
#include <functional>
#include <limits>
#include <sstream>

#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "records/pg/SqlGenerator.h"
#include "unit/pg/StatementSession.h"

namespace {

class FieldValuesTest : public StatementTest {
protected:
    void Put(TPgSQLRecordSet& rows, std::string_view field, const Variant& value) {
        Change(rows, [&](RecBuf& record) { rows.PutFieldAsVariant(rows.Fields().FieldByName(field), record, value); });
    }
    // Only the first record is edited, so the tests keep their row there. The edited RecBuf has to
    // be handed back with UpdateRecord to become a change of the row.
    static void Change(TPgSQLRecordSet& rows, const std::function<void(RecBuf&)>& change) {
        rows.SetRecordNo(1);
        RecBuf record = rows.GetRecord();
        change(record);
        rows.UpdateRecord(record);
    }
    // Sends the cached changes by hand: for each update the generator writes the SQL, a command
    // takes it over and runs it at once. An error of the server leaves through Execute, so
    // urApplied is not returned for such a row.
    void Apply(TPgSQLRecordSet& rows) {
        TCustomPgSQLGenerator generator(rows);
        rows.OnApplyRecord = [&](const TRecordUpdate& update) {
            const auto sql = generator.GenerateSQL(update);
            TPgSQLCommand command(connection);
            sql.SetTo(command);
            command.Execute();
            return TUpdateRecAction::urApplied;
        };
        rows.ApplyUpdates();
        rows.CommitUpdates();
    }
};

// A program's own field has no column that could say what it holds.
TEST_F(FieldValuesTest, CalculatedFieldsHoldWhatTheirTypesHold) {
    // Each text is both what is put and what must be read, so it has to be in the form that the
    // type itself spells: a time with six decimals, an interval with a blank at its end, a guid in
    // braces, a numeric that keeps its second decimal.
    const std::pair<TDataType, std::string> cases[] = {
        {dtString, "a text"},
        {dtWideString, "a text"},
        {dtMemo, "a text"},
        {dtWideMemo, "a text"},
        {dtInt32, "5"},
        {dtFloat, "2.5"},
        {dtBoolean, "True"},
        {dtDate, "2024-02-03"},
        {dtPgNumeric, "2.50"},
        {dtPgDate, "2024-02-03"},
        {dtPgTime, "10:11:12.000000"},
        {dtPgInterval, "1 day "},
        {dtPgPoint, "(1,2)"},
        {dtPgArray, "{1,2}"},
        {dtGuid, "{00112233-4455-6677-8899-aabbccddeeff}"},
    };
    for (const auto& [type, text] : cases) {
        SCOPED_TRACE(type);
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT 1 AS id");
        rows.OnFieldDescsCreated = [&](TFieldDescs& fields) {
            auto field = std::make_shared<TFieldDesc>();
            field->Name = "own";
            field->DataType = type;
            field->Length = type <= dtFixedWideChar ? 10 : 0;
            field->Kind = TFieldDescKind::fdkCalculated;
            fields.Add(field);
        };
        const Variant value = type == dtBoolean ? Variant(true) : Variant(text);
        rows.OnCalcFields = [&](RecBuf& record) { rows.PutFieldAsVariant(rows.Fields()[1], record, value); };
        // The second turn opens the same record set after Close, so the field must be usable again
        // and not only when it is first made.
        for (int i = 0; i < 2; ++i) {
            rows.Open();
            EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields()[1], *rows.GetNextRecord()).ToText(), text);
            rows.Close();
        }
    }
}

// Whichever way a member is changed, the row has it, and so have all fields that show the same column.
TEST_F(FieldValuesTest, RowsAndMembersSayTheSame) {
    connection.Settings.TypeOptions.CompositeTypes = true;
    Run("CREATE TYPE pg_temp.page AS (title text, number int)");
    Run("CREATE TABLE pg_temp.pages (id int PRIMARY KEY, page pg_temp.page)");
    const std::string longText(300, 'x');
    // A null text clears the blob, which must make the member NULL and not empty: the server then
    // writes (,5), where an empty text would be ("",5).
    const auto setBlob = [](TPgSQLRecordSet& rows, const char* text) {
        Change(rows, [&](RecBuf& record) {
            const auto& title = rows.Fields().FieldByName("page.title");
            const auto blob = rows.GetBlob(title, record);
            text ? blob->SetAsString(text) : blob->Clear();
            rows.SetBlob(title, record, *blob);
        });
    };
    // What the server must hold in the end, beside the change that leads there from (old,5). The
    // last one writes the blob twice and another member in between, so the second text has to
    // replace the first and the 6 has to stay.
    const std::pair<std::string, std::function<void(TPgSQLRecordSet&)>> cases[] = {
        {"(new,5)", [&](auto& rows) { Put(rows, "page.title", "new"); }},
        {"(new,5)", [&](auto& rows) { Put(rows, "page", "(new,5)"); }},
        {"(new,5)", [&](auto& rows) { setBlob(rows, "new"); }},
        {"(,5)", [&](auto& rows) { setBlob(rows, nullptr); }},
        {"(" + longText + ",6)",
         [&](auto& rows) {
             setBlob(rows, "first");
             Put(rows, "page.number", 6);
             setBlob(rows, longText.c_str());
         }},
    };
    for (const auto& [expected, change] : cases) {
        Run("TRUNCATE pg_temp.pages");
        Run("INSERT INTO pg_temp.pages VALUES (1, ROW('old', 5))");
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT id, page, page AS copy FROM pg_temp.pages");
        rows.SetCachedUpdates(true);
        rows.Open();
        change(rows);
        Apply(rows);
        EXPECT_EQ(Run("SELECT page::text FROM pg_temp.pages"), expected + ";");
        const auto& record = *rows.GetCurrentItem();
        const auto read = [&](std::string_view name) {
            const auto value = rows.GetFieldAsVariant(rows.Fields().FieldByName(name), record);
            return value.IsNull() ? "" : value.ToText();
        };
        // The test does not open the rows again after Apply, so the change of page has to reach
        // copy within the record set.
        for (const std::string row : {"page", "copy"}) {
            EXPECT_EQ(read(row), expected);
            EXPECT_EQ("(" + read(row + ".title") + "," + read(row + ".number") + ")", expected) << row;
        }
    }
}

TEST_F(FieldValuesTest, TheServerRefusesLongTexts) {
    for (const bool isWide : {false, true}) {
        connection.Settings.TypeOptions.UseUnicode = isWide;
        for (const std::string type : {"varchar(3)", "char(3)"}) {
            Run("CREATE TEMP TABLE codes (id int PRIMARY KEY, code " + type + ")");
            Run("INSERT INTO codes VALUES (1, 'x')");
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT * FROM codes");
            rows.SetCachedUpdates(true);
            rows.Open();
            // Six characters for a column of three must leave the client uncut, for a shortened
            // "abc" would be stored without an error.
            Put(rows, "code", "abcdef");
            EXPECT_THROW(Apply(rows), EPgError) << type;
            EXPECT_EQ(Run("SELECT rtrim(code) FROM codes"), "x;");
            Run("DROP TABLE codes");
        }
    }
}

// A filter takes the text that a cell shows, and any other one that could be put there.
TEST_F(FieldValuesTest, FiltersReadTimeZones) {
    // Apart from their zones, these all say the time of the first row: 09:08:09+02 is 07:08:09
    // UTC, and so is that hour in Berlin, which has summer time in May.
    const std::pair<std::string, std::string> cases[] = {
        {"timestamptz", "2024-05-06 09:08:09+02"},
        {"timestamptz", "2024-05-06 07:08:09 UTC"},
        {"timestamptz", "2024-05-06 09:08:09 Europe/Berlin"},
        {"timetz", "09:08:09+02"},
        {"timestamp", "2024-05-06T07:08:09"},
    };
    for (const bool asObjects : {false, true}) {
        connection.Settings.TypeOptions.PgDateTimeObjects = asObjects;
        for (const auto& [type, text] : cases) {
            SCOPED_TRACE(type + " = " + text);
            TPgSQLRecordSet rows(connection);
            // Only the types with a zone get one in the literal, so that their first row is
            // 07:08:09 UTC whatever the zone of the session is.
            const std::string zone = type.ends_with("tz") ? "+00" : "";
            rows.GetCommand().SetSQL("SELECT '2024-05-06 07:08:09" + zone + "'::" + type +
                                     " AS v UNION ALL SELECT '2024-05-07 10:08:09'");
            rows.Open();
            rows.SetRecordNo(1);
            const auto shown = rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetCurrentItem()).ToText();
            for (const auto& filter : {text, shown}) {
                rows.SetFilterText("v = '" + filter + "'");
                EXPECT_EQ(rows.GetRecordCount(), 1) << filter;
                // One of the two rows is equal, so the opposite condition must leave exactly the
                // other one. A filter that found nothing, or everything, would fail one of the two
                // counts.
                rows.SetFilterText("v <> '" + filter + "'");
                EXPECT_EQ(rows.GetRecordCount(), 1) << filter;
                rows.SetFilterText("");
            }
        }
    }
}

// What IST and EST are, a setting of the server says, in fields as in statements.
TEST_F(FieldValuesTest, AbbreviationsAreThoseOfTheSession) {
    // Default comes again at the end, so what was learned from an earlier setting must not outlive
    // it. With Default, IST is two hours ahead of UTC and 12:00 is 10:00 UTC; with India it is
    // five and a half, and 12:00 is 06:30 UTC. EST moves likewise, from five hours behind to ten
    // ahead with Australia.
    for (const std::string names : {"Default", "India", "Australia", "Default"}) {
        Run("SET timezone_abbreviations = '" + names + "'");
        for (const std::string text :
             {"2024-01-01 12:00 IST", "2024-01-01 12:00 EST", "2024-07-01 12:00 MSK", "2024-01-01 12:00 CLT"}) {
            TPgSQLRecordSet rows(connection);
            rows.GetCommand().SetSQL("SELECT now() AS moment");
            rows.Open();
            rows.GetNextRecord();
            auto record = rows.GetRecord();
            rows.PutFieldAsVariant(rows.Fields()[0], record, text);
            // One side went through the field of the record, the other is a plain text that the
            // server casts by itself. Both must be the same moment.
            EXPECT_EQ(Run("SELECT :moment = :text::timestamptz", {rows.GetFieldAsParam(rows.Fields()[0], record), text}), "True;")
                << text << " with the abbreviations of " << names;
        }
    }
}

// A text that says a value of the type.
std::string TextFor(int type) {
    // The default serves numbers, texts and booleans alike, for which 1 is a value. It also
    // answers the codes that have no case here, because the caller counts through all numbers.
    switch (type) {
        case dtDate:
        case dtPgDate:
            return "2024-02-03";
        case dtTime:
        case dtPgTime:
            return "10:11:12";
        case dtPgTimeTZ:
            return "10:11:12+00";
        case dtDateTime:
        case dtSQLTimeStamp:
        case dtPgTimeStamp:
            return "2024-02-03 10:11:12";
        case dtSQLTimeStampOffset:
        case dtPgTimeStampTZ:
            return "2024-02-03 10:11:12+00";
        case dtGuid:
            return "00112233-4455-6677-8899-aabbccddeeff";
        case dtPgInterval:
            return "1 day";
        case dtPgPoint:
            return "(1,2)";
        case dtPgLSeg:
            return "[(1,2),(3,4)]";
        case dtPgBox:
            return "(3,4),(1,2)";
        case dtPgPath:
        case dtPgPolygon:
            return "((1,2),(3,4),(5,6))";
        case dtPgCircle:
            return "<(1,2),3>";
        case dtPgLine:
        case dtPgArray:
            return "{1,2,3}";
        case dtVector:
        case dtHalfVector:
            return "[1,2]";
        case dtSparseVector:
            return "{1:1}/2";
        case dtPgGeometry:
            return "POINT(1 2)";
        default:
            return "1";
    }
}

// All types that a rule may ask for, beside all that columns have. Whatever can be shown can be put into another record, and says
// the same there; and what cannot be shown is refused at once.
TEST_F(FieldValuesTest, EachPairOfTypesWorksBothWaysOrNone) {
    // Codes and ranges of codes, parted by blanks. The blanks at both ends matter, since the lists
    // are joined with +: without them 105 and 21 would become 10521.
    const std::string texts = " 1-6 27-33 ", numbers = " 1-20 26-33 105 ", shapes = " 115-120 125 ";
    const std::string all = numbers + "21-25 39 43 44 51 109-114 126 200" + shapes;
    const struct {
        std::string Type, Value;  // without a value, a text that says one of the wanted type
        std::string Rules;        // the codes of what such a column can be shown as
    } columns[] = {
        {"boolean", "t", " 1-20 26-33 "},
        {"smallint", "1", numbers},
        {"integer", "1", numbers},
        {"bigint", "1", numbers},
        {"oid", "1", numbers + "108 "},
        {"real", "1", numbers},
        {"double precision", "1", numbers},
        {"numeric", "1", numbers},
        {"numeric(10,2)", "1", numbers},
        {"numeric(5,0)", "1", numbers},
        {"money", "1", numbers},
        {"text", "", all},
        {"varchar", "", all},
        {"varchar(40)", "", all},
        {"char(40)", "", all},
        {"bytea", "", " 1-7 11 27-33 43 44 51 105 112 126 200" + shapes},  // numbers and dates are images there
        {"bytea", "\\x00112233445566778899aabbccddeeff", " 1-2 5 27-32 39 "},
        {"\"char\"", "x", texts},
        {"name", "ab", texts},
        {"json", "\"ab\"", texts},
        {"jsonb", "\"ab\"", texts},
        {"xml", "<a/>", texts},
        {"cidr", "10.0.0.0/8", texts},
        {"bit(1)", "1", texts + "7-20 26 105 "},
        {"int4range", "empty", texts},
        {"int4[]", "{1,2}", texts + "126 "},
        {"uuid", "00112233-4455-6677-8899-aabbccddeeff", texts + "39 126 "},
        {"date", "2024-02-03", texts + "21 23-25 109 111 113 "},
        {"time", "10:11:12", texts + "22-25 110 112 114 "},
        {"timetz", "10:11:12+00", texts + "22-25 110 114 "},
        {"timestamp", "2024-02-03 10:11:12", texts + "23-25 111 113 "},
        {"timestamptz", "2024-02-03 10:11:12+00", texts + "23-25 111 113 "},
        {"interval", "1 day", texts + "112 "},
        {"point", "(1,2)", texts + "115 "},
        {"lseg", "[(1,2),(3,4)]", texts + "116 "},
        {"box", "(3,4),(1,2)", texts + "117 "},
        {"path", "((1,2),(3,4))", texts + "118 "},
        {"polygon", "((1,2),(3,4),(5,6))", texts + "119 "},
        {"circle", "<(1,2),3>", texts + "120 "},
        {"line", "{1,2,3}", texts + "125 126 "},
    };
    // A part without a dash is a range of one: find gives npos, adding 1 wraps to 0, and substr(0)
    // is the whole part, so "105" has 105 as first and last. For "27-33" stoi stops at the dash
    // and gives 27, and the rest gives 33.
    const auto isListed = [](const std::string& rules, int type) {
        std::istringstream parts(rules);
        for (std::string part; parts >> part;) {
            const int first = std::stoi(part), last = std::stoi(part.substr(part.find('-') + 1));
            if (type >= first && type <= last) return true;
        }
        return false;
    };
    for (const bool asObjects : {false, true}) {
        auto& options = connection.Settings.TypeOptions;
        options.PgDateTimeObjects = options.PgNumericObjects = options.GeometricObjects = options.ArrayTypes = asObjects;
        for (const auto& [type, value, rules] : columns) {
            // Each number is tried, not only those in some list, so a type that becomes showable
            // without being listed fails the test.
            for (int rule = 1; rule <= dtPgGeometry; ++rule) {
                SCOPED_TRACE(type + " '" + value + "' as " + std::to_string(rule) + (asObjects ? ", with objects" : ""));
                // Opens a row whose c comes from the source, a literal or a parameter, beside a
                // NULL of the same type and the server's own text of c. Both c and other get the
                // rule, so that what is read from one can be put into the other.
                const auto open = [&](TPgSQLRecordSet& rows, const std::string& source, const Variant& sent) {
                    for (const char* name : {"c", "other"}) {
                        rows.MapRules.AddRule({.FieldName = name, .FieldType = TDataType(rule)});
                    }
                    rows.GetCommand().SetSQL("SELECT c, NULL::" + type + " AS other, c::text AS text FROM (SELECT " + source +
                                             "::" + type + " AS c) AS one");
                    if (!sent.IsNull()) rows.GetCommand().Params[0].SetValue(sent);
                    rows.Open();
                    return rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetNextRecord());
                };
                const bool isBytes = rule >= dtBytes && rule <= dtBlob;
                if (isBytes && type.starts_with("numeric")) continue;  // options say which number's bytes these are
                // On ARM it has 16 bytes as well, and more digits than are shown.
                if (type == "bytea" && rule == dtExtended && std::numeric_limits<long double>::digits > 64) continue;
                TPgSQLRecordSet rows(connection), again(connection);
                std::string shown, back;
                try {
                    const auto read = open(rows, "'" + (value.empty() ? TextFor(rule) : value) + "'", Variant::NullValue());
                    if (&rows.Fields()[0].Stored() == &rows.Fields()[0]) continue;  // no rule, or the column's own type
                    shown = SpellValue(read);
                    auto record = rows.GetRecord();
                    rows.PutFieldAsVariant(rows.Fields()[1], record, read);
                    back = SpellValue(open(again, ":v", rows.GetFieldAsParam(rows.Fields()[1], record)));
                } catch (const std::exception& error) {
                    // An error is right only for a code that the column does not list, and only
                    // before the value was read: shown is declared outside the try and is still
                    // empty then.
                    EXPECT_FALSE(isListed(rules, rule)) << error.what();
                    EXPECT_EQ(shown, "") << "it is shown, but cannot be put: " << error.what();
                    continue;
                }
                EXPECT_TRUE(isListed(rules, rule)) << shown;
                EXPECT_EQ(back, shown);
                const auto text = [](TPgSQLRecordSet& set) {
                    return set.GetFieldAsVariant(set.Fields().FieldByName("text"), *set.GetCurrentItem()).ToText();
                };
                // Where the text was made by TextFor, only the shown values must agree. A fixed
                // value must also reach the server again in the same spelling.
                if (!value.empty()) {
                    EXPECT_EQ(text(again), text(rows));
                }
            }
        }
    }
}

}  // namespace
