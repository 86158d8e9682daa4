/*
 * Checks values of composite types against a live PostgreSQL session. The setup turns on composite
 * and array types and creates a nested pair of types in pg_temp, on which most of the tests rely.
 * The first tests use the type description and the row value directly: server text is parsed into
 * a row, and the row goes back as a parameter for the server to compare. The later ones go through
 * a record set, where a column of a row type also brings fields for its members, and end with
 * types that another session alters between two executions.
 */
#include "records/pg/Row.h"

#include "pg/values/Array.h"
#include "pg/values/Numeric.h"
#include "records/pg/TypeDescriptor.h"
#include "unit/pg/StatementSession.h"

namespace {

class RowTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // Skipping in GTest only marks the test, so the setup has to leave by itself before it
        // uses the connection.
        if (IsSkipped()) return;
        connection.Settings.TypeOptions.CompositeTypes = true;
        connection.Settings.TypeOptions.ArrayTypes = true;
        // Nothing drops these types again, so a test has to start with a session whose pg_temp
        // does not hold them yet. city comes first because Address contains it.
        Run("CREATE TYPE pg_temp.city AS (name text, area numeric)");
        Run("CREATE TYPE pg_temp.\"Address\" AS (id int, city pg_temp.city, dropped int, tags text[], since date, raw bytea, ok "
            "bool,"
            " size float8)");
        // PostgreSQL does not reuse the number of a dropped attribute. The seven that remain are
        // numbered 1, 2 and 4 to 8, so from tags on the number of an attribute is not its
        // position.
        Run("ALTER TYPE pg_temp.\"Address\" DROP ATTRIBUTE dropped");
    }

    Ref<TPgType> Describe(std::string_view name) { return TPgType::DescribeByName(connection, name); }
};

TEST_F(RowTest, Describes) {
    const auto type = Describe("pg_temp.\"Address\"");
    ASSERT_TRUE(type);
    // Only the end is compared, since pg_temp stands for a schema whose real name differs between
    // sessions.
    EXPECT_TRUE(type->Name.ends_with(".\"Address\"")) << type->Name;
    EXPECT_EQ(type->Attributes.size(), 7U);
    // 25 is the OID of text. The path is found although its case differs from that of the
    // attributes.
    EXPECT_EQ(type->AttributeByName("City.Name").TypeOID, 25U);
    EXPECT_EQ(TPgType::DescribeByOID(connection, type->OID)->Name, type->Name);
    EXPECT_THROW(type->AttributeByName("id.name"), Exception);
    EXPECT_THROW(type->AttributeByName("dropped"), Exception);
    // An error of the server would abort this transaction, and the CREATE TYPE after the loop
    // would fail. So a name that cannot be resolved must give an empty result without such an
    // error.
    Run("BEGIN");
    for (const char* name : {"no_such_type", "no such type", "", "int4(", "a.b.c.d", "pg_temp.", "it's"})
        EXPECT_FALSE(Describe(name)) << name;
    Run("CREATE TYPE pg_temp.\"two words\" AS (id int)");
    for (const char* name :
         {"pg_temp.two words", "pg_temp.\"two words\"", "PG_TEMP.CITY", "INT4", "double precision", "integer[]"}) {
        EXPECT_TRUE(Describe(name)) << name;
    }
    Run("COMMIT");
    EXPECT_FALSE(TPgType::DescribeByOID(connection, 4'000'000'000));

    Run("CREATE DOMAIN pg_temp.positive AS int CHECK (VALUE > 0)");
    EXPECT_EQ(Describe("pg_temp.positive")->BaseTypeOID, 23U);
    Run("CREATE TYPE pg_temp.nothing AS ()");
    EXPECT_EQ(Describe("pg_temp.city")->DataType, dtObject);
    EXPECT_EQ(Describe("pg_temp.nothing")->DataType, dtUnknown);
}

// What the server writes is read, and what is written the server reads as the same value.
TEST_F(RowTest, RoundTrip) {
    const auto type = Describe("pg_temp.\"Address\"");
    // The rows hold quotes, commas, parentheses and backslashes inside a nested row, empty strings
    // beside nulls, a row of nulls, a line break and a date before Christ. 0.1 + 0.2 needs all its
    // 17 digits to come back as the same float8.
    constexpr std::string_view values[] = {
        R"(ROW(1,ROW('it''s "quoted", (here) \ there',12.50),ARRAY['a b','c'],'2024-02-29','\x00ff',true,0.1::float8 + 0.2))",
        "ROW(-5,ROW('',NULL),'{}','infinity','','f','NaN')",
        "ROW(NULL,NULL,NULL,NULL,NULL,NULL,NULL)",
        "ROW(NULL,ROW(E'two\\nlines',0),NULL,'0044-03-15 BC',NULL,NULL,'-Infinity')",
    };
    for (const std::string dateStyle : {"ISO, MDY", "German", "SQL, DMY", "Postgres, MDY"}) {
        Run("SET datestyle = '" + dateStyle + "'");
        for (const std::string_view value : values) {
            const std::string sql = std::string(value) + "::pg_temp.\"Address\"";
            // The settings are fetched after SET, not once before the loops, because the text of
            // since depends on the style: 2024-02-29 is 29.02.2024 in German.
            const auto row = New<TPgRow>(type, connection.GetCodecSettings());
            row->SetAsString(QueryValue(connection.GetProtocol(), "SELECT " + sql));
            // IS NOT DISTINCT FROM still gives true or false where rows contain nulls, for which
            // "=" could give null.
            EXPECT_EQ(Run("SELECT :p::pg_temp.\"Address\" IS NOT DISTINCT FROM " + sql, {row}), "True;") << row->GetAsString();
        }
    }
}

TEST_F(RowTest, Attributes) {
    TPgRow row(Describe("pg_temp.\"Address\""));
    EXPECT_TRUE(row.GetIsNull());
    EXPECT_EQ(row.GetAsString(), "(,,,,,,)");
    EXPECT_TRUE(row.GetAttributeValue("city.name").IsNull());

    row.SetAttributeValue("ID", "7");
    row.SetAttributeValue("city.name", "Bonn");
    row.SetAttributeValue("city.area", "141.06");
    row.SetAttributeValue("size", 2.5);
    EXPECT_EQ(row.GetAttributeValue("id"), Variant(std::int64_t{7}));
    EXPECT_TRUE(row.GetAttributeValue("city.area").Get<Ref<TSharedObject>>()->As<TPgNumeric>());
    EXPECT_EQ(row.GetAsString(), "(7,\"(Bonn,141.06)\",,,,,2.5)");
    row.SetAttributeValue("city.name", "Null");  // only arrays know that word
    EXPECT_EQ(row.GetAsString(), "(7,\"(Null,141.06)\",,,,,2.5)");

    // since is null and adds nothing, so the text is 141.06 followed directly by 2.5.
    EXPECT_EQ(row.GetAttributeAsString("city.area") + row.GetAttributeAsString("size") + row.GetAttributeAsString("since"),
              "141.062.5");

    // What a blob holds.
    const auto blob = New<TBlob>();
    blob->SetAsBytes(Bytes{std::byte{'a'}, std::byte{0}});
    row.SetAttributeValue("raw", Ref<TSharedObject>(blob));
    EXPECT_EQ(row.GetAttributeAsString("raw"), std::string("a\0", 2));
    // The blob that went into raw gets a new content here. raw is still \x6100 below, so the row
    // has taken the bytes and not a link to the blob.
    blob->SetAsString("x, y");
    row.SetAttributeValue("city.name", Ref<TSharedObject>(blob));
    const auto names = New<TPgArray>("{a}");
    names->SetItem(1, Ref<TSharedObject>(blob));
    row.SetAttributeValue("tags", names);
    EXPECT_EQ(row.GetAsString(), R"_((7,"(\"x, y\",141.06)","{\"x, y\"}",,"\\x6100",,2.5))_");

    // Money is written in other ways elsewhere.
    Run("CREATE TYPE pg_temp.price AS (amount money)");
    CodecSettings german;
    german.Money = {.Point = ',', .Separator = ".", .Symbol = "€"};
    TPgRow price(Describe("pg_temp.price"), german), copy(Describe("pg_temp.price"));
    price.SetAttributeValue("amount", "2,50 €");
    copy.Assign(price);
    // The comma makes the first amount need quotes. The copy has default settings and writes 2.50,
    // so Assign hands over the value and not its German text.
    EXPECT_EQ(price.GetAsString() + copy.GetAsString(), "(\"2,50\")(2.50)");

    row.SetAsString("(1)");  // the rest is null
    EXPECT_EQ(row.GetAsString(), "(1,,,,,,)");
    // An empty text, missing or open parentheses and quotes, text behind the end, eight members
    // for seven attributes, and an id that is no number.
    for (const std::string_view text : {"", "1,2", "(1", "(\"1)", "(1)x", "(1,,,,,,,)", "(x)"}) {
        EXPECT_THROW(row.SetAsString(text), Exception) << text;
    }
    // A text that is refused leaves the former value in place.
    EXPECT_EQ(row.GetAsString(), "(1,,,,,,)");
}

TEST_F(RowTest, ResultsBehindOneAnotherHaveTheirOwnColumns) {
    Run("CREATE TYPE pg_temp.mood AS ENUM ('sad')");
    Run("SELECT ROW('a', 1)::pg_temp.city");
    // Of the two types only the first one is known.
    EXPECT_EQ(Run("SELECT ROW('a', 1)::pg_temp.city; SELECT 'sad'::pg_temp.mood, 7, 8"), "sad,7,8;");
}

// The server writes and reads every style of texts, and so does the driver.
TEST_F(RowTest, IntervalsOfAllStyles) {
    for (const std::string style : {"postgres", "postgres_verbose", "sql_standard", "iso_8601"}) {
        Run("SET intervalstyle = " + style);
        for (const std::string value : {"0", "1 year 2 mons 3 days 04:05:06.5", "-1 year -2 mons +3 days -04:05:06.5", "-2 days",
                                        "-00:00:01.5", "-3 mons", "1 day -1 hour", "-1 day -1 hour", "-1 mon +5 days"}) {
            const auto sql = "SELECT '" + value + "'::interval";
            // Each interval is read behind another result and alone, and both ways have to give
            // the same text.
            EXPECT_EQ(Run("SELECT 1; " + sql), Run(sql)) << style << " " << value;
        }
    }
}

// A column of a row type brings fields for its members, which are read, filtered, sorted and written like others.
TEST_F(RowTest, ColumnsHaveMemberFields) {
    Run("CREATE TEMP TABLE people (id int, a pg_temp.\"Address\", name text)");
    Run(R"(INSERT INTO people VALUES
        (1, ROW(7, ROW('Köln, "Süd"', 405.02), '{x}', '2024-02-29', '\x00ff', true, 0.5), 'Ann'), (2, NULL, 'Bob'),
        (3, ROW(9, NULL, NULL, NULL, NULL, NULL, NULL), 'Cid'), (4, ROW(8, ROW('', 1000), NULL, NULL, NULL, false, 'NaN'), 'Dan'))");
    const std::string select = "SELECT a, id, a AS a, name FROM people ORDER BY id";
    TPgSQLRecordSet rows(connection);
    const auto read = [&](const char* name) {
        std::string values;
        rows.SetToBegin();
        while (const auto* record = rows.GetNextRecord()) {
            const auto value = rows.GetFieldAsVariant(rows.Fields().FieldByName(name), *record);
            values += value.IsNull() ? "-;" : value.ToText() + ";";
        }
        return values;
    };
    // The first time the type is new, and becomes known behind the rows.
    for (const std::string& sql : {select, select + "; " + select}) {
        // The second round sends the query twice in one text, and the fields and values have to be
        // the same as for one.
        rows.GetCommand().SetSQL(sql);
        rows.Execute();
        // Four columns, and a is selected twice. Each time it adds nine fields: its seven
        // attributes and the two of city.
        ASSERT_EQ(rows.Fields().Count(), 4 + 2 * 9);
        EXPECT_EQ(read("name"), "Ann;Bob;Cid;Dan;");
        EXPECT_EQ(read("id"), "1;2;3;4;");
        EXPECT_EQ(read("a.id"), "7;-;9;8;");
        EXPECT_EQ(read("a.city"), "(\"Köln, \"\"Süd\"\"\",405.02);-;-;(\"\",1000);");
        // Dan's city has an empty name, shown as nothing, while the missing names of Bob and Cid
        // are nulls, shown as "-".
        EXPECT_EQ(read("a.city.name"), "Köln, \"Süd\";-;-;;");
        EXPECT_EQ(read("area"), "405.02;-;-;1000;");
        EXPECT_EQ(read("a.ok"), "True;-;-;False;");
    }

    rows.SetFilterText("a.city.area > 500 OR a.id = 9");
    EXPECT_EQ(read("id"), "3;4;");
    rows.SetIndexFieldNames("a.city.name; a.id DESC");
    rows.SetFilterText("");
    // Dan's empty name sorts before Köln, and the nulls come last. Between those two DESC puts the
    // null a.id of Bob before the 9 of Cid.
    EXPECT_EQ(read("id"), "4;1;2;3;");

    const auto& a = rows.Fields().FieldByName("a");
    // In the sorted order the fourth record is Cid, whose a.id is 9.
    rows.SetRecordNo(4);
    const auto object = rows.GetFieldObject(a, *rows.GetCurrentItem());
    EXPECT_EQ(object.As<TPgRow>()->GetAttributeValue("id"), Variant(std::int64_t{9}));

    // A member writes its row, and a row its members.
    auto record = rows.GetRecord();
    rows.PutFieldAsVariant(rows.Fields().FieldByName("a.city.name"), record, "Bonn (am Rhein)");
    // The city of this row was null. Writing its name creates the inner row, whose area stays
    // null.
    EXPECT_EQ(rows.GetFieldAsVariant(a, record).ToText(), "(9,\"(\\\"Bonn (am Rhein)\\\",)\",,,,,)");
    rows.PutFieldAsVariant(a, record, "(5,\"(Ulm,1.50)\",,,,t,)");
    EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields().FieldByName("a.city.area"), record).ToText(), "1.5");
    EXPECT_EQ(Run("SELECT (:p::pg_temp.\"Address\").city.name", {rows.GetFieldAsParam(a, record)}), "Ulm;");
    rows.PutFieldAsVariant(a, record, Variant::NullValue());
    EXPECT_TRUE(rows.GetNull(rows.Fields().FieldByName("a.id"), record));
}

// What a program does not touch stays as the server has it, to the last digit.
TEST_F(RowTest, ChangesOneMemberOnly) {
    Run("CREATE TYPE pg_temp.exact AS (n numeric, t timetz, m money, i int)");
    Run("CREATE TYPE pg_temp.outside AS (inside pg_temp.exact, f float8, i int)");
    const std::string before = "ROW(ROW(12345678901234567890.1200, '10:11+03', 90071992547409.93, ",
                      after = "), 0.1, 5)::pg_temp.outside";
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT " + before + "1" + after + " AS v");
    rows.Execute();
    rows.SetToBegin();
    rows.GetNextRecord();
    auto record = rows.GetRecord();
    rows.PutFieldAsVariant(rows.Fields().FieldByName("v.inside.i"), record, 2);
    // Compared as text, because numerics are equal whatever their trailing zeros: 1.1200 = 1.12,
    // but their texts differ.
    EXPECT_EQ(Run("SELECT (:p::pg_temp.outside)::text = (" + before + "2" + after + ")::text",
                  {rows.GetFieldAsParam(rows.Fields()[0], record)}),
              "True;");
}

TEST_F(RowTest, RowsThatAreShownAsTextAreNoObjects) {
    for (const auto type : {dtString, dtWideString, dtBlob}) {
        TPgSQLRecordSet rows(connection);
        rows.MapRules.AddRule({.FieldName = "v", .FieldType = type});
        rows.GetCommand().SetSQL("SELECT ROW('Ulm', 1.50)::pg_temp.city AS v");
        rows.Execute();
        EXPECT_EQ(rows.GetFieldObject(rows.Fields()[0], *rows.GetNextRecord()), nullptr);
    }
}

TEST_F(RowTest, MembersAreThoseOfNow) {
    // Another session changes the types, so they cannot live in pg_temp, which belongs to one
    // session. The record set is not told of the changes.
    TPgSQLConnection other;
    Open(other);
    Run(other, "CREATE TYPE span AS (low int, high int); CREATE TYPE spans AS (first span)");
    const std::string select = "SELECT ROW(ROW(1, 2))::spans AS v";
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL(select);
    const auto read = [&](const char* name) {
        rows.Execute();
        return rows.GetFieldAsVariant(rows.Fields().FieldByName(name), *rows.GetNextRecord()).ToText();
    };
    EXPECT_EQ(read("v.first.low"), "1");
    Run(other, "ALTER TYPE span DROP ATTRIBUTE low; ALTER TYPE span ADD ATTRIBUTE middle int");
    // Without low the attributes are high and middle, so ROW(1, 2) now puts its 1 into high and
    // its 2 into middle.
    EXPECT_EQ(read("v.first.high"), "1");
    EXPECT_EQ(read("v.first.middle"), "2");
    Run(other, "ALTER TYPE span RENAME ATTRIBUTE middle TO top");
    EXPECT_EQ(read("v.first.top"), "2");
    Run(other, "DROP TYPE spans; DROP TYPE span");
}

}  // namespace
