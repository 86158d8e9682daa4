/*
 * Tests composite values against types created in the server for each test. A TPgType describes
 * the attributes, and a TPgRow built on it converts between attribute values and the server's text
 * form. The types nest and one has a dropped attribute, so lookups by path and by position are
 * both put to the test.
 */
#include "pg/Row.h"

#include "pg/catalog/TypeDescriptor.h"
#include "pg/values/Numeric.h"
#include "unit/pg/StatementSession.h"

namespace {

class RowTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        connection.Settings.TypeOptions.CompositeTypes = true;
        connection.Settings.TypeOptions.ArrayTypes = true;
        Run("CREATE TYPE pg_temp.city AS (name text, area numeric)");
        Run("CREATE TYPE pg_temp.\"Address\" AS (id int, city pg_temp.city, dropped int, tags text[], since date, raw bytea, ok "
            "bool,"
            " size float8)");
        // A dropped attribute leaves a gap in the server's numbering. Of eight declared attributes
        // seven remain, and none of them may shift.
        Run("ALTER TYPE pg_temp.\"Address\" DROP ATTRIBUTE dropped");
    }

    Ref<TPgType> Describe(std::string_view name) { return TPgType::DescribeByName(connection, name); }
};

TEST_F(RowTest, Describes) {
    const auto type = Describe("pg_temp.\"Address\"");
    ASSERT_TRUE(type);
    EXPECT_TRUE(type->Name.ends_with(".\"Address\"")) << type->Name;
    EXPECT_EQ(type->Attributes.size(), 7U);
    // A dot leads into the nested type, and case does not matter. A path through id fails below
    // because an int has no attributes.
    EXPECT_EQ(type->AttributeByName("City.Name").TypeOID, 25U);
    EXPECT_EQ(TPgType::DescribeByOID(connection, type->OID)->Name, type->Name);
    EXPECT_THROW(type->AttributeByName("id.name"), Exception);
    EXPECT_THROW(type->AttributeByName("dropped"), Exception);
    EXPECT_FALSE(Describe("no_such_type"));
    EXPECT_FALSE(TPgType::DescribeByOID(connection, 4'000'000'000));

    Run("CREATE DOMAIN pg_temp.positive AS int CHECK (VALUE > 0)");
    EXPECT_EQ(Describe("pg_temp.positive")->BaseTypeOID, 23U);
}

// What the server writes is read, and what is written the server reads as the same value.
TEST_F(RowTest, RoundTrip) {
    const auto type = Describe("pg_temp.\"Address\"");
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
            // The codec settings are fetched after SET, since the text of a date can only be read
            // with the style in force.
            const auto row = New<TPgRow>(type, connection.GetCodecSettings());
            row->SetAsString(QueryValue(connection.GetProtocol(), "SELECT " + sql));
            // Unlike =, this comparison gives true for rows that contain nulls.
            EXPECT_EQ(Run("SELECT :p::pg_temp.\"Address\" IS NOT DISTINCT FROM " + sql, {row}), "True;") << row->GetAsString();
        }
    }
}

TEST_F(RowTest, Attributes) {
    TPgRow row(Describe("pg_temp.\"Address\""));
    EXPECT_TRUE(row.GetIsNull());
    // Six commas separate seven null attributes.
    EXPECT_EQ(row.GetAsString(), "(,,,,,,)");
    EXPECT_TRUE(row.GetAttributeValue("city.name").IsNull());

    row.SetAttributeValue("ID", "7");
    row.SetAttributeValue("city.name", "Bonn");
    row.SetAttributeValue("city.area", "141.06");
    row.SetAttributeValue("size", 2.5);
    EXPECT_EQ(row.GetAttributeValue("id"), Variant(std::int64_t{7}));
    EXPECT_TRUE(row.GetAttributeValue("city.area").Get<Ref<TSharedObject>>()->As<TPgNumeric>());
    // The inner row is quoted because it contains a comma.
    EXPECT_EQ(row.GetAsString(), "(7,\"(Bonn,141.06)\",,,,,2.5)");

    row.SetAsString("(1)");  // the rest is null
    EXPECT_EQ(row.GetAsString(), "(1,,,,,,)");
    // The text with seven commas has eight attributes, one too many.
    for (const std::string_view text : {"", "1,2", "(1", "(\"1)", "(1)x", "(1,,,,,,,)", "(x)"}) {
        EXPECT_THROW(row.SetAsString(text), Exception) << text;
    }
    // The failed attempts have left the previous value untouched.
    EXPECT_EQ(row.GetAsString(), "(1,,,,,,)");
}

}  // namespace
