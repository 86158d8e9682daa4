/*
 * Tests how geometries are read from text and hex, written back, edited and exchanged with a
 * server that has PostGIS. A small set of templates is expanded into all dimensions, with and
 * without an SRID, and the server's own hex and text are the measure for each. The tests named Gis
 * need no server: they fix spellings, exact error messages, the handling of damaged or oversized
 * input, and what an editor may change. They rely on ErrorOf(), which gives the message of what
 * was thrown, or "no error".
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "pg/gis/Ewkb.h"
#include "pg/gis/GeometryEditor.h"
#include "pg/gis/GeometryValue.h"
#include "pg/gis/Wkt.h"
#include "pg/values/Array.h"
#include "runtime/Error.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// Each "@" is a point; its X and Y follow.
constexpr std::string_view Shapes[] = {
    "POINT?(@1 2)",
    "LINESTRING?(@0 0,@1.5 -2)",
    "CIRCULARSTRING?(@0 0,@1 1,@2 0)",
    "POLYGON?((@0 0,@9 0,@9 9,@0 0),(@1 1,@2 1,@2 2,@1 1))",
    "TRIANGLE?((@0 0,@1 0,@1 1,@0 0))",
    "MULTIPOINT?(@1 2,@3 4)",
    "MULTIPOINT?(EMPTY,@3 4)",
    "MULTILINESTRING?((@0 0,@1 1),EMPTY,(@2 2,@3 3))",
    "MULTIPOLYGON?(((@0 0,@1 0,@1 1,@0 0)),EMPTY)",
    "GEOMETRYCOLLECTION?(POINT?(@1 2),LINESTRING?(@0 0,@1 1),GEOMETRYCOLLECTION?(POINT?(@5 6)))",
    "GEOMETRYCOLLECTION?(POINT? EMPTY,MULTIPOLYGON? EMPTY,GEOMETRYCOLLECTION? EMPTY)",
    "TIN?(((@0 0,@1 0,@1 1,@0 0)),((@0 0,@1 1,@0 1,@0 0)))",
    "POLYHEDRALSURFACE?(((@0 0,@1 0,@1 1,@0 0)),((@0 0,@1 1,@0 1,@0 0)))",
    "COMPOUNDCURVE?((@0 0,@1 1),CIRCULARSTRING?(@1 1,@2 2,@3 1),(@3 1,@4 4))",
    "CURVEPOLYGON?((@0 0,@9 0,@9 9,@0 0),CIRCULARSTRING?(@1 1,@2 2,@1 1))",
    "CURVEPOLYGON?(COMPOUNDCURVE?(CIRCULARSTRING?(@0 0,@1 1,@2 0),(@2 0,@0 0)))",
    "MULTICURVE?((@0 0,@1 1),CIRCULARSTRING?(@0 0,@1 1,@2 0),COMPOUNDCURVE?((@0 0,@1 1)))",
    "MULTISURFACE?(((@0 0,@1 0,@1 1,@0 0)),CURVEPOLYGON?(CIRCULARSTRING?(@1 1,@2 2,@1 1)))",
};

// Suffix replaces each "?" of a template, and More goes behind the X and Y of each point.
struct Dimension {
    std::string_view Suffix, More;
};
constexpr Dimension Dimensions[] = {{"", ""}, {"Z", " 7"}, {"M", " 7"}, {"ZM", " 7 8"}};

// Turns a template into the text of one dimension: "POINT?(@1 2)" becomes "POINTZM(1 2 7 8)" for
// the last of the dimensions. Characters other than "?" and "@" are copied as they are.
std::string Expand(std::string_view shape, const Dimension& dimension) {
    std::string text;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (shape[i] == '?') {
            text += dimension.Suffix;
        } else if (shape[i] == '@') {
            // A point ends at the next comma or bracket. Each "@" needs one behind it, or end
            // would be npos.
            const std::size_t end = shape.find_first_of(",)", i);
            text.append(shape, i + 1, end - i - 1).append(dimension.More);
            // The loop's increment then lands on the comma or bracket itself, which is copied like
            // any other character.
            i = end - 1;
        } else {
            text += shape[i];
        }
    }
    return text;
}

// Every kind, as a value and empty, in all dimensions, with and without an SRID.
std::vector<std::string> AllGeometries() {
    std::vector<std::string> texts;
    for (const std::string_view srid : {"", "SRID=4326;"}) {
        for (const auto& dimension : Dimensions) {
            for (const std::string_view shape : Shapes) {
                texts.push_back(std::string(srid) + Expand(shape, dimension));
                // Cuts the template behind its first "?", which leaves just the outer kind:
                // "POLYGON?((..." gives "POLYGONM EMPTY".
                texts.push_back(std::string(srid) + Expand(shape.substr(0, shape.find('?') + 1), dimension) + " EMPTY");
            }
        }
    }
    return texts;
}

class GisServerTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // A skip in the base's SetUp() only returns from that function, so it has to be asked for
        // here before the connection is used.
        if (IsSkipped()) return;
        if (Run("SELECT count(*) FROM pg_available_extensions WHERE name = 'postgis'") == "0;") GTEST_SKIP() << "No PostGIS";
        // Otherwise the server sends a notice whenever the extension already exists.
        Run("SET client_min_messages = error");
        Run("CREATE EXTENSION IF NOT EXISTS postgis");
    }
    // Gives the bare value, without the semicolon that Run() puts behind a row, so it can be
    // compared with hex or put into a constructor.
    std::string Ask(const std::string& sql) { return QueryValue(connection.GetProtocol(), sql); }
};

TEST_F(GisServerTest, AgreesWithTheServer) {
    for (const std::string& text : AllGeometries()) {
        SCOPED_TRACE(text);
        // The server's text form of a geometry is its hex, while ST_AsEWKT gives the readable one.
        // Both serve as input and as expected output below.
        const std::string hex = Ask("SELECT '" + text + "'::geometry::text");
        const std::string serverText = Ask("SELECT ST_AsEWKT('" + text + "'::geometry)");

        // Three ways to the same geometry: the server's hex, the text of the test, and the
        // server's spelling of it.
        const TPgGisGeometry fromHex(hex), fromText(text), fromServerText(serverText);
        EXPECT_EQ(fromHex.GetAsHex(), hex);
        EXPECT_EQ(WriteServerWkt(fromHex.Geometry()), serverText);
        EXPECT_EQ(fromText.GetAsHex(), hex);
        // Writing and reading again must change nothing, even where the server's text has lost the
        // dimension.
        EXPECT_EQ(WriteWkt(fromServerText.Geometry()), WriteWkt(ReadWkt(fromServerText.GetAsString())));
        // The other direction: the server must understand the text written here and arrive at the
        // same bytes.
        EXPECT_EQ(Ask("SELECT '" + fromHex.GetAsString() + "'::geometry::text"), hex);
        // The server's text does not tell the dimension of what is empty.
        if (text.find("EMPTY") != std::string::npos) continue;
        EXPECT_EQ(fromServerText.GetAsHex(), hex);
    }
}

// They have colons between them.
TEST_F(GisServerTest, Arrays) {
    connection.Settings.TypeOptions.EnablePgGIS = connection.Settings.TypeOptions.ArrayTypes = true;
    const std::string points = "ARRAY['POINT(1 2)', NULL, 'SRID=4326;LINESTRING(1 2,3 4)']::geometry[]";
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT " + points);
    rows.Execute();
    const auto read = rows.GetFieldObject(rows.Fields()[0], *rows.GetNextRecord()).As<TPgArray>();
    ASSERT_EQ(read->GetCount(), 3);
    // Arrays can be filled with geometry objects or with plain texts; both must reach the server
    // as the array that was read from it. Items count from 1, and item 2 is left unset to stand
    // for the NULL.
    const auto objects = New<TPgArray>(), texts = New<TPgArray>();
    for (const auto& array : {objects, texts}) array->SetCount(3);
    objects->SetItem(1, New<TPgGisGeometry>("POINT(1 2)"));
    objects->SetItem(3, New<TPgGisGeometry>("SRID=4326;LINESTRING(1 2,3 4)"));
    texts->SetItem(1, "POINT(1 2)");
    // The quotes are part of the item's text.
    texts->SetItem(3, "\"SRID=4326;LINESTRING(1 2,3 4)\"");
    for (const auto& array : {read, objects, texts}) {
        // As text, the arrays show the hex of their items, so the comparison covers SRID and
        // ordinates bit by bit.
        EXPECT_EQ(Run("SELECT (:a::geometry[])::text = (" + points + ")::text", {array}), "True;") << array->GetAsString();
    }
}

TEST_F(GisServerTest, ColumnsAndParameters) {
    connection.Settings.TypeOptions.EnablePgGIS = true;
    // The expected text shows the forms that differ from the input: the Z of the polygon is left
    // out, the geography gets SRID 4326 without having named one, and NULL becomes "-".
    const std::string select =
        "SELECT 'SRID=4326;POLYGON Z((0 0 1,1 0 2,1 1 3,0 0 4))'::geometry, 'POINT(0.1 2)'::geography, "
        "'POINT(NaN 1)'::geometry, NULL::geometry";
    const std::string expected = "SRID=4326;POLYGON((0 0 1,1 0 2,1 1 3,0 0 4)),SRID=4326;POINT(0.1 2),POINT(NaN 1),-;";
    EXPECT_EQ(Run(select), expected);
    EXPECT_EQ(Run(select), expected);  // now in one round trip

    // The text of a third has 15 digits; the server gets all of them.
    TPgGisBaseGeom point{.Kind = GeometryKind::Point, .Ordinates = {1.0 / 3, 1e-300}};
    const auto value = New<TPgGisGeometry>();
    value->SetGeometry(point);
    // Both comparisons are exact: a third sent as 0.333333333333333 would give False.
    EXPECT_EQ(Run("SELECT ST_X(:p) = 1::float8 / 3 AND ST_Y(:p) = 1e-300", {value}), "True;");
}

TEST(Gis, Texts) {
    struct Case {
        std::string_view Text, Back;
    };
    // Reading is lenient about case, blanks and optional brackets, and writing uses one spelling.
    // A Z that was given is kept, but three ordinates without it stay without it. Numbers are cut
    // to 15 digits, and large or small ones get an exponent. Hex is accepted in place of text.
    for (const auto& [text, back] : {
             Case{" srid = 4326 ; point ( 1   2 ) ", "SRID=4326;POINT(1 2)"},
             Case{"POINT Z (1 2 3)", "POINTZ(1 2 3)"},
             Case{"POINT(1 2 3)", "POINT(1 2 3)"},
             Case{"LINESTRING M (1 2 3,4 5 6)", "LINESTRINGM(1 2 3,4 5 6)"},
             Case{"MULTIPOINT(1 2,(3 4))", "MULTIPOINT((1 2),(3 4))"},
             Case{"TINZ(((0 0 0,1 0 0,0 1 0,0 0 0)))", "TINZ(((0 0 0,1 0 0,0 1 0,0 0 0)))"},
             Case{"POINT(0.1 -0.333333333333333333)", "POINT(0.1 -0.333333333333333)"},
             Case{"POINT(1e20 0.000001)", "POINT(1E20 1E-6)"},
             Case{"0101000020E6100000000000000000F03F0000000000000040", "SRID=4326;POINT(1 2)"},
             Case{"0101000000000000000000F87F000000000000F87F", "POINT EMPTY"},
         }) {
        EXPECT_EQ(TPgGisGeometry(text).GetAsString(), back);
    }
    // A value that was never set is null, which is not the same as an empty geometry.
    EXPECT_EQ(TPgGisGeometry().GetAsString(), "[null]");
}

TEST(Gis, Errors) {
    struct Case {
        std::string_view Text, Error;
    };
    // Whole messages are compared, so their quoted part counts too. Some cases fix which check
    // comes first: a triangle of three points fails by its count, and only one of four points gets
    // as far as the comparison of its ends.
    for (const auto& [text, error] : {
             Case{"  ", "Invalid value length:   "},
             Case{"SRID=1234567;POINT(1 2)", "Invalid value length: 1234567"},
             Case{"SRID:1;POINT(1 2)", "Invalid variable value: SRID:1;POINT(1 2)"},
             Case{"CIRCLE(1 2)", "Invalid variable value: CIRCLE(1 2)"},
             Case{"POINTS(1 2)", "Invalid command format: POINTS"},
             Case{"POINT(1)", "Invalid command format: POINT"},
             Case{"POINT(1 x)", "\"x\" is an invalid float"},
             Case{"POINT((1 2)", "Invalid count of bracket"},
             Case{"LINESTRING(1 2,3 4", "Invalid count of bracket"},
             Case{"LINESTRING(1 2)(3 4)", "Invalid count of bracket"},
             Case{"LINESTRING(1 2,3 4 5)", "Invalid type of variable"},
             Case{"POLYGON((0 0,1 0,1 1,0 0),)", "Invalid count of commas"},
             Case{"POLYGON((0 0,1 0,1 1))", "The first and last points must be equal"},
             Case{"TRIANGLE((0 0,1 0,0 1))", "Index out of range"},
             Case{"TRIANGLE((0 0,1 0,0 1,1 1))", "The first and last points must be equal"},
             Case{"CIRCULARSTRING(0 0,1 1)", "There must be an odd number of points greater than one"},
             Case{"COMPOUNDCURVE((0 0,1 1),(1 2,2 2))",
                  "The last point of the previos line must be equal to the first point of the next line"},
             Case{"MULTICURVE(POINT(1 2))", "Invalid variable value: MULTICURVE(POINT(1 2))"},
             Case{"00", "Invalid variable value: 00"},
             Case{"01", "Invalid value length: 01"},
             Case{"0101", "Invalid value length: 0101"},
             Case{"010x", "Invalid variable value: 010x"},
             Case{"0101000000000000000000F03F000000000000004000",
                  "Invalid value length: 0101000000000000000000F03F000000000000004000"},
             Case{"010D00000000000000", "Invalid variable value: 010D00000000000000"},
         }) {
        // The braces matter: with round brackets the statement would declare a variable named text
        // instead of making a geometry from it.
        EXPECT_EQ(ErrorOf([&] { TPgGisGeometry{text}; }), error) << text;
    }
}

// Made to exhaust the stack or the memory: each must fail at once.
TEST(Gis, HostileValues) {
    std::string nestedText, nestedHex;
    for (int i = 0; i < 100'000; ++i) {
        nestedText += "GEOMETRYCOLLECTION(";
        // Each round opens one more collection inside the last, and none is ever closed or filled.
        nestedHex += "010700000001000000";
    }
    EXPECT_TRUE(ErrorOf([&] { ReadWkt(nestedText); }).starts_with("Invalid variable value: GEOMETRYCOLLECTION("));
    EXPECT_TRUE(ErrorOf([&] { ReadHexEwkb(nestedHex); }).starts_with("Invalid variable value: 0107"));
    // The text has 1,900,000 characters, 19 for each level, so the message may quote only a part
    // of it.
    EXPECT_LT(ErrorOf([&] { ReadWkt(nestedText); }).size(), 300U);
    // Each of these kinds announces 4294967295 items with just 32 bytes behind the count. The
    // refusal has to come from comparing the count with the length, before memory is reserved for
    // it.
    for (const std::string type : {"02", "03", "04", "07", "0F", "11"}) {
        EXPECT_TRUE(ErrorOf([&] {
                        ReadHexEwkb("01" + type + "000000FFFFFFFF" + std::string(64, '0'));
                    }).starts_with("Invalid value length"))
            << type;
    }

    // Every cut of a good value, and every change of one of its bytes, is read or refused.
    const std::string good = TPgGisGeometry("SRID=1;GEOMETRYCOLLECTION(POLYGON((0 0,1 0,1 1,0 0)),MULTIPOINT((1 2)))").GetAsHex();
    // Two hex digits make one byte, and the buffer has its full size before DecodeHex() fills it.
    Bytes bytes(good.size() / 2);
    DecodeHex(good, bytes);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        // Takes the first i bytes, from none up to all but the last; none of these may pass as a
        // geometry.
        EXPECT_NE(ErrorOf([&] { ReadEwkb(std::span(bytes).first(i)); }), "no error");
        for (int value = 0; value < 256; ++value) {
            // Keeps the old byte, which is put back below, so that never more than one byte
            // differs from the good value.
            const std::byte before = std::exchange(bytes[i], std::byte(value));
            // The outcome is ignored, since some changes give another valid geometry. What is
            // accepted is also written, so a geometry that reads but can't be written would show
            // up as well.
            ErrorOf([&] { WriteWkt(ReadEwkb(bytes)); });
            bytes[i] = before;
        }
    }
}

// What each kind allows, and what it becomes.
TEST(Gis, Editing) {
    using Edit = void (*)(TPgGisEditor&);
    // The lambdas capture nothing, so they convert to the plain function pointer Edit. Before must
    // be in the spelling of WriteWkt(), because it is compared with the written geometry after a
    // failed edit.
    const struct {
        const char *Before, *After;  // or the error, which changes nothing
        Edit Change;
    } cases[] = {
        {"LINESTRING(0 0,1 1)", "LINESTRING(0 0,5 6,1 1,7 8)",
         [](auto& e) {
             // Append comes first and makes the points 0 0, 1 1, 7 8; the insertion at 1 then
             // moves the last two back.
             e.Append(MakePoint({7, 8})), e.Insert(1, MakePoint({5, 6}));
         }},
        {"LINESTRING(0 0,1 1,2 2)", "LINESTRING(0 0,9 9)",
         [](auto& e) {
             // After the deletion item 1 is the former item 2, so 2 2 is what gets replaced.
             e.Delete(1), e.SetItem(1, MakePoint({9, 9}));
         }},
        {"LINESTRING(0 0,1 1)", "Index out of range",
         [](auto& e) {
             // Two points have the indexes 0 and 1. Insert() does not take the index behind the
             // last one; adding there is left to Append().
             e.Insert(2, MakePoint({7, 8}));
         }},
        {"LINESTRING(0 0,1 1)", "Invalid type of variable",
         [](auto& e) {
             // A point must have the dimension of the line it joins.
             e.Append(MakePoint({7, 8, 9}, DimensionKind::XYZ));
         }},
        {"CIRCULARSTRING(0 0,1 1,2 0)", "Operation not supported",
         [](auto& e) {
             // Arcs need an odd number of points, and a fourth would make it even.
             e.Append(MakePoint({7, 8}));
         }},
        {"CIRCULARSTRING(0 0,1 1,2 0)", "CIRCULARSTRING(0 0,1 5,2 0)",
         [](auto& e) {
             // Replacing keeps the number of points, so it is allowed where adding is not.
             e.SetItem(1, MakePoint({1, 5}));
         }},
        {"TRIANGLE((0 0,1 0,0 1,0 0))", "TRIANGLE((4 4,1 0,0 1,4 4))",
         [](auto& e) {
             // Item 3 closes the triangle. Setting it sets item 0 as well, which keeps the ends
             // equal.
             e.SetItem(3, MakePoint({4, 4}));
         }},
        {"TRIANGLE((0 0,1 0,0 1,0 0))", "Operation not supported", [](auto& e) { e.Delete(1); }},
        {"POLYGON((0 0,1 0,1 1,0 0))", "POLYGON((3 3,1 0,1 1,3 3))",
         [](auto& e) {
             // The same from the other end: setting the first point of a ring moves its last one
             // too.
             e.GetRing(0).SetItem(0, MakePoint({3, 3}));
         }},
        {"POLYGON((0 0,1 0,1 1,0 0))", "You cannot work with last and first element", [](auto& e) { e.GetRing(0).Delete(3); }},
        {"POLYGON((0 0,1 0,1 1,0 0))", "Operation not supported",
         [](auto& e) {
             e.GetRing(0).Append(MakePoint({3, 3}));
         }},
        {"POLYGON((0 0,1 0,1 1,0 0))", "The first and last points must be equal",
         [](auto& e) { e.Append(ReadWkt("LINESTRING(0 0,1 1)")); }},
        {"POLYGON((0 0,1 0,1 1,0 0))", "Invalid type of variable", [](auto& e) { e.Append(ReadWkt("POINT(0 0)")); }},
        {"MULTIPOINT((1 2),(3 4))", "MULTIPOINT((3 4))", [](auto& e) { e.Delete(0); }},
        {"COMPOUNDCURVE((0 0,1 1),(1 1,2 2),(2 2,3 3))",
         "The last point of the previos line must be equal to the first point of the next line", [](auto& e) { e.Delete(1); }},
        {"COMPOUNDCURVE((0 0,1 1),(1 1,2 2))", "COMPOUNDCURVE((0 0,1 1))", [](auto& e) { e.Delete(1); }},
        {"GEOMETRYCOLLECTION(POINT(1 2))", "GEOMETRYCOLLECTION(POINT(1 2),POINT(1 2))", [](auto& e) { e.Append(e.GetItem(0)); }},
    };
    for (const auto& test : cases) {
        auto geometry = ReadWkt(test.Before);
        // The editor works on this geometry in place, so writing it afterwards shows the result of
        // the edit.
        TPgGisEditor editor(geometry);
        const auto error = ErrorOf([&] { test.Change(editor); });
        EXPECT_EQ(error == "no error" ? WriteWkt(geometry) : error, test.After) << test.Before;
        // A refused edit must leave nothing half done.
        EXPECT_TRUE(error == "no error" || WriteWkt(geometry) == test.Before) << test.Before;
    }
}

TEST(Gis, TypedAccess) {
    TPgGisGeometry value;
    // Typed access distinguishes null from a wrong kind: a value never set gives the first error,
    // a point asked for as a line the second.
    EXPECT_EQ(ErrorOf([&] { value.GetAs(GeometryKind::Point); }), "Variable not allow the null value");
    EXPECT_EQ(ErrorOf([&] { value.SetGeometry(TPgGisGeometry().Geometry()); }), "Variable not allow the null value");
    value.SetAsString("POINTM(1 2 3)");
    EXPECT_EQ(ErrorOf([&] { value.GetAs(GeometryKind::LineString); }), "Invalid type of variable");
    const auto& point = value.GetAs(GeometryKind::Point);
    // X, Y and M each get a decimal place of their own, 1 + 20 + 300, so that swapped ordinates
    // would give another number.
    EXPECT_EQ(point.GetX() + 10 * point.GetY() + 100 * point.GetM(), 321);
    // The third ordinate is M here and must not be handed out as Z.
    EXPECT_EQ(ErrorOf([&] { point.GetZ(); }), "Invalid type of variable");
    // An empty point has no X, and asking for it is an error rather than some number.
    EXPECT_EQ(ErrorOf([&] { ReadWkt("POINT EMPTY").GetX(); }), "Variable not allow the null value");
}

}  // namespace
