/*
 * Checks TPgArray against a live server and on its own. The server test reads an array from a
 * result cell, compares its items, writes them back and sends the array as a parameter, so one
 * pass covers reading, SetItem and the text that is sent. The other tests need no session and look
 * at the text made by GetAsString and ValueToText and at input that must be refused.
 */
#include "pg/values/Array.h"

#include "pg/format/Encoders.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"

namespace {

std::string ShowItems(const TPgArray& array) {
    std::string text;
    for (int i = 1; i <= array.GetCount(); ++i) text += "<" + array.GetItem(i).ToText() + ">";
    return text;
}

class ArrayServerTest : public StatementTest {};

// The elements as the server itself unnests them, and the same value back.
TEST_F(ArrayServerTest, RoundTrip) {
    connection.Settings.TypeOptions.ArrayTypes = true;
    struct Case {
        std::string Sql, Items;
    };
    // Items keep the quotes they need. Boxes contain commas, so a semicolon divides them. In
    // [0:1]={5,6} the items still count from 1, as 5 and 6.
    for (const auto& [sql, items] : {
             Case{"'{1,NULL,3}'::int[]", "<1><NULL><3>"},
             Case{"'{}'::int[]", ""},
             Case{"'{01}'::text[]", "<01>"},
             Case{"'{{1,2},{3,4}}'::int[]", "<{1,2}><{3,4}>"},
             Case{"'[0:1]={5,6}'::int[]", "<5><6>"},
             Case{"ARRAY['(a)','(b','3)']", "<(a)><(b><3)>"},
             Case{"'{(3,4),(1,2);(1,1),(0,0)}'::box[]", "<(3,4),(1,2)><(1,1),(0,0)>"},
             Case{"'{NULL;(3,4),(1,2);NULL}'::box[]", "<NULL><(3,4),(1,2)><NULL>"},
             Case{"'{NULL;NULL}'::box[]", "<NULL><NULL>"},
             Case{"ARRAY['D41D8CD98F00B204E9800998:x','y']", "<D41D8CD98F00B204E9800998:x><y>"},
             Case{"ARRAY[E'\\x01a',E'b\\x02',E'\\x7f',E'\\u00a0']",
                  "<\x01"
                  "a><b\x02><\x7f><\u00a0>"},
             Case{"'{{6f9619ff-8b86-d011-b42d-00c04fc964ff}}'::uuid[]", "<{6f9619ff-8b86-d011-b42d-00c04fc964ff}>"},
             Case{"ARRAY['a b','it''s','x,y','{}','','NULL','q\"\\','  ']",
                  R"(<"a b"><it's><"x,y"><"{}"><""><"NULL"><"q\"\\"><"  ">)"},
         }) {
        TPgSQLRecordSet rows(connection);
        rows.GetCommand().SetSQL("SELECT " + sql);
        rows.Execute();
        const auto array = CellToObject(rows.GetStorage()->Items[0]->Cells()[0], dtPgArray, 0).As<TPgArray>();
        ASSERT_TRUE(array) << sql;
        EXPECT_EQ(ShowItems(*array), items);
        // Storing an item over itself must change nothing, so GetItem and SetItem have to agree on
        // quotes.
        for (int i = 1; i <= array->GetCount(); ++i) array->SetItem(i, array->GetItem(i));
        // Beside the second argument of coalesce the server gives :p that array's type. Comparing
        // texts also compares the bounds.
        EXPECT_EQ(Run("SELECT coalesce(:p, " + sql + ")::text = (" + sql + ")::text", {array}), "True;") << array->GetAsString();
    }
}

TEST(Array, MadeByTheProgram) {
    TPgArray array;
    EXPECT_TRUE(array.GetIsNull());
    array.SetCount(4);
    array.SetItem(1, std::int32_t{5});
    // The sum needs 17 digits to be read back as the same double. Item 3 is not set yet and stays
    // NULL.
    array.SetItem(2, 0.1 + 0.2);
    array.SetItem(4, "\"a b\"");
    EXPECT_EQ(array.GetAsString(), "{5,0.30000000000000004,NULL,\"a b\"}");
    array.SetItem(3, "{6f9619ff-8b86-d011-b42d-00c04fc964ff}");
    EXPECT_EQ(array.GetAsString(), R"({5,0.30000000000000004,"{6f9619ff-8b86-d011-b42d-00c04fc964ff}","a b"})");
    EXPECT_THROW(array.SetItem(4, " "), Exception);
    EXPECT_THROW(array.GetItem(0), Exception);
    EXPECT_THROW(array.GetItem(5), Exception);
}

// In an array of geometries, these would have colons between them.
TEST(Array, StaysAsItIsInAText) {
    constexpr std::string_view text = R"_({"POINT(1 2)","POINT(3 4)"})_";
    EXPECT_EQ(ValueToText(New<TPgArray>(text), oidText), text);
}

// A server in such a country reads 2.50 as 250.
TEST(Array, NumbersForMoneyHaveThePointOfTheSession) {
    CodecSettings settings;
    settings.Money = {.Point = ',', .Separator = ".", .Symbol = "€"};
    const auto inner = New<TPgArray>("{1}"), array = New<TPgArray>("{1,2,3,4}");
    inner->SetItem(1, 1234.5);
    array->SetItem(1, 2.5);
    // Currency counts ten-thousandths, so 25000 is 2.5.
    array->SetItem(2, Currency{25000});
    array->SetItem(3, std::int32_t{2});
    array->SetItem(4, inner);
    constexpr std::uint32_t moneyArray = 791, numericArray = 1231;
    // Money gets two decimals and the session's comma, hence the quotes, down to the nested array.
    // For numeric the same items keep a point.
    EXPECT_EQ(ValueToText(array, moneyArray, settings), R"({"2,50","2,50","2,00",{"1234,50"}})");
    EXPECT_EQ(ValueToText(array, numericArray, settings), "{2.5,2.5,2,{1234.5}}");
    EXPECT_TRUE(SpellsMoney(array, moneyArray));
    EXPECT_FALSE(SpellsMoney(array, numericArray));
}

TEST(Array, Errors) {
    TPgArray array("{1}");
    const std::string manyCommas(2000, ',');
    std::string many = "{1";
    for (int i = 0; i < 2000; ++i) many += ",1";
    for (const std::string& text :
         {std::string(), std::string("1,2"), std::string("{1,2"), std::string("{1,,3}"), std::string("{1,}"), std::string("{1}x"),
          std::string("{\"a}"), std::string("{a\\"), many + "}"}) {
        EXPECT_THROW(array.SetAsString(text), Exception) << text;
    }
    // A refused text leaves the former value in place.
    EXPECT_EQ(array.GetAsString(), "{1}");
    // The 2001 items that SetAsString has just refused are accepted here.
    array.ReadText(many + "}");  // the server has no such limit
    EXPECT_EQ(array.GetCount(), 2001);
}

}  // namespace
