/*
 * Checks that texts typed by people are read on the client as the server would read them. The
 * first test needs a server: for each date style it has the server cast a text, has ReadText read
 * the same text, sends that value back as a parameter and compares the two results. Its expected
 * values are therefore asked for, not written down. The second test works without a server and
 * takes ReadText and ValueToText through the money forms of several countries.
 */
#include "pg/format/TextReader.h"

#include <cstdlib>

#include "pg/format/Encoders.h"
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"

namespace {

// Type names the cast in SQL and Oid the type for ReadText, so both must mean the same one. The
// values go into a quoted constant as they are and therefore must not contain a single quote.
struct Texts {
    std::string Type;
    std::uint32_t Oid;
    std::vector<std::string> Values;
};

// Texts mean what they would mean as constants in the session, and what the server refuses is refused.
TEST_F(StatementTest, PeoplesTextsAreReadLikeConstants) {
    // Gives this process the zone that the session gets below; tzset makes the C library take
    // notice of the changed variable.
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    // The lists mix good texts with near misses. "of" can only mean off, whereas "o" might be on
    // or off; 1e400 is beyond a float8, while 0e-400 is just zero.
    const Texts types[] = {
        {"boolean", oidBool, {"true", "T", " yes ", "1", "on", "f", "No", "0", "OFF", "of", "o", "2", "", "truth"}},
        {"int", oidInt4, {" 12 ", "+5", "-7", "12x", "$10", "1.5", "", "3000000000"}},
        {"float8",
         oidFloat8,
         {"1e3", "nan", "-inf", "Infinity", ".5", "1e400", "1e-400", "0e-400", "+inf", "-nan", "--inf", "x", "0x1.8p3", "0x-1",
          ""}},
        {"numeric", oidNumeric, {" 1.50 ", "1.5e2", "nan", "+infinity", "-.5", "1,5", "x", ""}},
        {"money",
         oidMoney,
         {"$12.50", "-$1,234.56", "($2.5)", "12", "2.125", "1,234", "$90,071,992,547,409.93", "-0.50", "1,2,3", "12.345,67",
          "2024-07-03", "x"}},
        {"oid", oidOid, {"4294967295", "-1", "-2147483648", "-2147483649"}},
        {"point", oidPoint, {"(1,2)", " 1 , 2 ", "(1,2", "((1,2))", "(1,2)x", "(1 2)"}},
        {"box", oidBox, {"(3,4),(1,2)", "((3,4),(1,2))", "3,4,1,2", "(3,4)(1,2)", "((3,4),(1,2)", "((3,4),(1,2,5))"}},
        {"path", oidPath, {"[(1,2),(3,4)]", "((1,2),(3,4))", "(1,2)", "1,2,3", "[(1,2),(3,4)", "[(1,2)},(3,4)]"}},
        {"circle", oidCircle, {"<(1,2),3>", "((1,2),3)", "(1,2),3", "1,2,3", "(1,2,3)", "<(1,2),-3>", "<(1,2),3"}},
        {"line", oidLine, {"{1,2,3}", "[(1,2),(3,4)]", "((1,2),(1,4))", "1,2,3,2", "[(1,2),(1,2)]", "{0,0,1}"}},
        {"interval",
         oidInterval,
         {"1 day 2:03", "-1 month", "3 weeks ago", "1.5 years", "-1.3 months", "1.5 w 1 d", "1y2mon3d4h5m6s",
          "5 ms",       "7 usecs",  "-3 4:05:06",  "20:30.5",   "10 ago",      "P1Y2M",     "P0001-02-03T04:05:06",
          "PT040506",   "PT1.5H",   "1 mi",        "1-12",      "1 day 1 day", "1:60",      "P1Y 2M",
          "8 8 hours",  "8 8 min",  "1 y 2-3",     "8:00 5 ms", "1.5-2",       "P+1Y",      "x"}},
        {"date",
         oidDate,
         {"2024-02-03",
          "3/2/2024",
          "03.02.24",
          "3-Feb-2024",
          "Feb 3, 2024",
          "3 February 2024",
          "20240203",
          "240203",
          "infinity",
          "0044-03-15 BC",
          "2024-02-03 10:00",
          "Sat Feb 03 10:00:00 2024",
          "2024-02-30",
          "2024-13-01",
          "10:00",
          "x",
          "",
          "now",
          "today",
          "Tomorrow",
          "yesterday 10:00",
          "epoch",
          "allballs",
          "2024-02-03 24:00",
          "J2460344",
          "2024-034",
          "2023-366",
          "2024-02-03+05",
          "Sept 3, 2024",
          "Febr 3, 2024",
          "0000-02-03",
          "2024-02-03 today",
          "today today",
          "y2024m02d03",
          "J2460344.5",
          "J2147483647",
          "24-034",
          "2024 034",
          "3.2/2024",
          "03 Feb 24",
          "Sat 2024-02-03"}},
        {"time",
         oidTime,
         {"10:00",
          "10:11:12.5",
          "10:00 PM",
          "24:00",
          "25:00",
          "1000",
          "1",
          "10 PM",
          "10:00:00.1234567",
          "10:00:00.1267885",
          "10:00:00.9999995",
          "2024-02-03 10:00",
          "x",
          "",
          "allballs",
          "today",
          "epoch",
          "23:59:60",
          "23:59:61",
          "0:30 AM",
          "101112.5",
          "10:11.5",
          "10:00 EST",
          "10:00 Europe/Paris",
          "2024-07-03 1000",
          "10:11:60.5"}},
        {"timetz", oidTimeTZ, {"10:00+02", "10:00 -05:30", "10:00Z", "24:00-05", "2024-07-03 10:00", "allballs", "040506-08"}},
        {"timestamp",
         oidTimeStamp,
         {"2024-02-03",
          "2024-02-03T10:00:00",
          "20240203T101112",
          "2024-02-03 10:00:00+05",
          "3/2/2024 10:00 PM",
          "-infinity",
          "294276-12-31 23:59",
          "294277-01-01",
          "2024-02-03 24:00",
          "2024-02-03 10:00 XYZ",
          "2024-02-03 10:00 America",
          "10:00",
          "epoch",
          "today 10:00",
          "10:00 tomorrow",
          "20240203T101112.5",
          "120240203T101112",
          "Sat 31 Dec 23:59 294275",
          "yesterday allballs",
          "now 10:00",
          "10:00 2024-02-03",
          "10:00 3 Feb 2024",
          "2024-02-03 PM",
          "J2460344.25",
          "2024-034 1011"}},
        {"timestamptz",
         oidTimeStampTZ,
         {"2024-07-03 10:00",
          "2024-01-03 10:00",
          "2024-07-03T10:00Z",
          "2024-07-03 10:00 PST",
          "2024-07-03 10:00 America/New_York",
          "2024-01-03 10:00 America/New_York",
          "2060-07-03 10:00 Europe/Berlin",
          "Wed Jul 03 10:00:00.5 2024 CEST",
          "0044-03-15 10:00:00+01 BC",
          "epoch",
          "today",
          "tomorrow 10:00+05",
          "today allballs",
          "2024-07-03 EST",
          "2024-07-03 europe/paris",
          "2024-02-03 10:00 EST5EDT",
          "2024-02-03 10:00 IST",
          "2024-07-03 10:00 MESZ",
          "2024-07-03 10:00 CLT",
          "2024-07-03 10:00 GMT+2",
          "2105-03-29 10:00 America/New_York",
          "9999-07-03 10:00 America/New_York",
          "20240203 1011+02"}},
    };
    Run("SET timezone = 'Europe/Berlin'");
    // The style decides what 3/2/2024 means: 3 February with DMY, 2 March with MDY.
    for (const std::string style : {"ISO, DMY", "ISO, MDY", "SQL, DMY", "German", "Postgres, MDY"}) {
        Run("SET datestyle = '" + style + "'");
        // Fetched after the SET, because ReadText has to work with the style just chosen.
        const auto settings = connection.GetCodecSettings();
        for (const auto& [type, oid, values] : types) {
            for (const auto& text : values) {
                // Both start as "refused", so two refusals compare equal, and a refusal on one
                // side alone fails the test.
                std::string expected = "refused", read = "refused";
                try {
                    // Asks the server through the protocol with the text as a constant, so
                    // ReadText has no part in the expected result.
                    expected = QueryValue(connection.GetProtocol(), "SELECT ('" + text + "'::" + type + ")::text");
                } catch (const EPgError&) {
                }
                try {
                    const auto value = ReadText(text, FindBuiltInType(oid)->DataType, settings);
                    // The value travels as a parameter and the server turns it into text, so both
                    // sides are printed by the server in the same style. An error of the server
                    // counts as a refusal here, just like one of ReadText.
                    read = Run("SELECT (:value::" + type + ")::text", {value});
                    // Drops the ";" with which Show ends the row.
                    read.pop_back();
                } catch (const Exception&) {
                }
                EXPECT_EQ(read, expected) << type << " \"" << text << "\" with " << style;
            }
        }
    }
    for (const auto& [type, oid] : {std::pair{"timestamptz", oidTimeStampTZ}, std::pair{"timestamp", oidTimeStamp}}) {
        // The client's now and the server's are some time apart, hence the tolerance of a minute
        // instead of an equal text. A mistaken zone still shows: Berlin taken for UTC would be
        // 3600 or 7200 seconds off.
        const auto now = ReadText("now", FindBuiltInType(oid)->DataType, connection.GetCodecSettings());
        EXPECT_EQ(Run("SELECT abs(extract(epoch from now()::" + std::string(type) + " - :value)) < 60", {now}), "True;") << type;
    }
    // Later tests in this process shall not inherit the zone of Berlin.
    unsetenv("TZ");
    tzset();
}

// Texts of money follow the country of the session: a program that reads 2,50 € and writes 2.50 back has written 250 €.
TEST(TextReader, MoneyHasThePointOfTheSession) {
    const struct {
        // In this order: the units in a whole, the decimal point, the group separator and the
        // symbol. With 100 units there are two decimals, with 1000 three and with 1 none.
        MoneyForm Form;
        // The sign may stand before the symbol or after it, and a symbol may hold points of its
        // own, which must not be taken for the decimal point.
        std::string Text;
        // The session's decimal point stays, while group separators and symbol are gone.
        std::string Written;
    } cases[] = {
        {{100, '.', ",", "$"}, "-$1,234.50", "-1234.50"},
        {{100, ',', ".", "\u00A0€"}, "-1.234,50\u00A0€", "-1234,50"},
        {{100, ',', "\u202F", "\u00A0€"}, "1\u202F234,50", "1234,50"},
        {{100, '.', "’", "CHF"}, "CHF- 1’234.50", "-1234.50"},
        {{1000, '.', ",", "د.ت."}, "د.ت. 1,234.500", "1234.500"},
        {{1, '.', ",", "￥"}, "￥-1,234", "-1234"},
    };
    for (const auto& [form, text, written] : cases) {
        CodecSettings settings;
        settings.Money = form;
        EXPECT_EQ(ValueToText(ReadText(text, dtCurrency, settings), oidMoney, settings), written) << text;
    }
}

}  // namespace
