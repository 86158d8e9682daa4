/*
 * Checks the driver's codecs against a live server, whose own text or bytes are the measure in
 * most tests here. A query goes through the fixture's Run, which sends one extended request and
 * hands back the first row as raw bytes. Reading tests give those bytes to the decoder that the
 * type registry leads to and compare the cell with the server's text or with the other format;
 * writing tests bind or spell a value and ask the server what it understood. The codec settings
 * have to match the session, so whatever changes the zone or date style with SET must take care of
 * settings_ too.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "pg/format/Decoders.h"
#include "pg/format/Encoders.h"
#include "pg/format/TypeRegistry.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"
#include "unit/pg/ServerSession.h"

namespace {

constexpr std::int32_t ZoneOffset = 5400;  // of the session, and of the process
// In a POSIX zone text the number counts westwards, so -1:30 lies 90 minutes east of UTC, which is
// ZoneOffset: 3600 + 1800 = 5400. The part in angle brackets is only the abbreviation. The zone
// has no summer time, so expected texts end in +01:30 on any date, and the half hour shows when
// minutes get lost.
constexpr std::string_view SetZone = "SET timezone = '<+0130>-1:30'";

// What the Python layer switches on.
constexpr PgTypeOptions PythonOptions{
    .VectorTypes = true, .PgDateTimeObjects = true, .IntervalAsString = true, .GeometricObjects = true, .PgNumericObjects = true};
// OidAsInteger makes an oid column a number; without it the registry takes the column for a large
// object, which CellToText has no branch for.
constexpr PgFieldOptions CursorOptions{.LongStrings = true, .OidAsInteger = true, .CursorAsString = true};

// Keeps the first row of a result, decoded.
class FirstRow : public ResultHandler {
public:
    void OnFields(const TPgSQLItemDescs& fields) override { Fields = fields; }
    // Reads one row per call and appends its columns, which suits the queries here: each of them
    // gives a single row.
    void OnRows(RowBatch& rows) override {
        std::span<const std::byte> row;
        // Without a row Values stays empty, and a caller's Values.at(0) throws instead of
        // comparing nothing with something.
        if (!rows.Next(row)) return;
        // A row starts with its 16-bit column count. The second reader is set anew by ReadValue
        // for each column and then covers just the bytes of that column.
        WireReader reader(row), value;
        for (int count = reader.ReadInt16(); count > 0; --count) {
            const bool hasValue = reader.ReadValue(value);
            // NULL becomes nullopt and an empty value an empty string, so the two stay apart. Own
            // strings keep the bytes usable after Run has returned and the request is gone.
            Values.push_back(hasValue ? std::optional<std::string>(AsText(value.Rest())) : std::nullopt);
        }
    }

    TPgSQLItemDescs Fields;
    std::vector<std::optional<std::string>> Values;
};

// gtest builds a new fixture object for each test, so settings_ starts from its defaults plus what
// SetUp puts in, whatever style or zone the test before had chosen.
class ValueFormats : public ServerTest {
protected:
    void SetUp() override {
        ServerTest::SetUp();
        // A skip inside the base SetUp only returns from that function, so without this check the
        // code below would still go on to Connect.
        if (IsSkipped()) return;
        // One offset goes to three places: the process, which supplies it for local times that
        // carry none, the codec settings, and the session. If one of them differed, a bound clock
        // of 10:30 could not come back as 10:30:00+01:30.
        SetUtcOffsetSeconds(ZoneOffset);
        settings_.ShownZoneOffset = ZoneOffset;
        protocol_ = Connect();
        QueryText(*protocol_, SetZone);
    }

    // Format 0 is text and 1 is binary, for the result as for the parameter. A null pointer means
    // a statement without parameters; a pointer to an empty Variant binds an SQL NULL. The type
    // goes to the server only together with a value.
    FirstRow Run(const std::string& sql, std::int16_t resultFormat, const Variant* value = nullptr, std::uint32_t type = 0,
                 bool binary = false) {
        FirstRow handler;
        PgRequest request(*protocol_, handler);
        const std::array types{type};
        // A format list with a single entry holds for all parameters or all columns, so queries
        // with two columns need no second entry.
        const std::int16_t parameterFormat[]{binary}, resultFormats[]{resultFormat};
        request.Parse("", sql, std::span(types).first(value ? 1 : 0));
        // BeginBind returns the buffer that the parameter is written into, so WriteParam has its
        // place between BeginBind and EndBind.
        auto& values = request.BeginBind("", "", parameterFormat, value ? 1 : 0);
        if (value) WriteParam(values, *value, type, binary, settings_);
        request.EndBind(resultFormats);
        request.DescribePortal("");
        request.Execute("");
        request.Run();
        return handler;
    }

    // The server's own text of a bound value.
    std::string Bound(const Variant& value, std::uint32_t type, std::string_view typeName, bool binary) {
        // The value is cast to its type first and to text second, both on the server, so the
        // result follows the server's output rules and the session's zone. NULL is turned into the
        // word, which lets the callers compare plain strings.
        const auto row = Run("SELECT $1::" + std::string(typeName) + "::text", 0, &value, type, binary);
        return row.Values.at(0).value_or("NULL");
    }

    CodecSettings settings_;
    std::unique_ptr<TPgSQLProtocol> protocol_;
    Arena memory_;
};

// Each # in the form takes the next eight bytes as a big-endian double; other characters are
// copied. The form alone decides how much is read, so the wire has to hold 8 bytes for each #.
// With "(#,#)" and the 16 bytes of 1.5 and -2e-300 the result is "(1.5,-2E-300)".
std::string ShapeToText(std::string_view wire, std::string_view form) {
    std::string text;
    for (char c : form) {
        if (c == '#') {
            text += FloatToText(LoadBE<double>(wire.data()), 0);
            wire.remove_prefix(8);
        } else {
            text += c;
        }
    }
    return text;
}

// Builds a form for as many points as the leading 32-bit count says and lets ShapeToText fill it
// from the bytes behind the count. Two points with brackets give "[(#,#),(#,#)]".
std::string PointsToText(std::string_view wire, char open, char close) {
    std::string form(1, open);
    // Counting down tells whether another pair follows, so the last one gets no comma.
    for (std::uint32_t count = LoadBE<std::uint32_t>(wire.data()); count > 0; --count) form += count > 1 ? "(#,#)," : "(#,#)";
    return ShapeToText(wire.substr(4), form + close);
}

// The text that the server would write for a cell.
std::string CellToText(const PgFieldType& field, const Cell& cell) {
    // For times and timestamps Length carries the zone offset in seconds. For the other types it
    // is computed here all the same, but no branch uses it.
    const auto zone = static_cast<std::int32_t>(cell.Length);
    // Ticks are microseconds since 2000-01-01. With a zone they are moved to local time first and
    // then split into a day number and a time of day.
    const auto stamp = [&](std::int64_t ticks, std::optional<int> zoneSeconds) {
        // The infinities are marker values, so they leave before the offset is added; a shifted
        // marker would no longer be recognised.
        if (ticks == PgInfinity || ticks == PgMinusInfinity) return FormatTimeStamp(0, ticks, {}, "");
        ticks += zoneSeconds.value_or(0) * 1'000'000LL;
        // The remainder in C++ takes the sign of the dividend, so one more day is added and the
        // remainder taken again. For -1 tick the time becomes 23:59:59.999999 and the day (-1 -
        // time) / PgDayTicks = -1, the last moment of 1999.
        const std::int64_t time = (ticks % PgDayTicks + PgDayTicks) % PgDayTicks;
        const char* pattern = time % 1'000'000 ? "yyyy-mm-dd hh:nn:ss.zzzzzz" : "yyyy-mm-dd hh:nn:ss";
        return FormatTimeStamp(static_cast<std::int32_t>((ticks - time) / PgDayTicks), time, zoneSeconds, pattern);
    };
    switch (std::uint16_t{field.DataType}) {
        case dtInt16:
        case dtInt32:
        case dtInt64:
            return std::to_string(cell.Integer);
        case dtBoolean:
            return cell.Integer ? "true" : "false";
        case dtFloat:
            return FloatToText(cell.Number, 0);
        case dtCurrency:
            // MoneyToFloat gives the bare amount, without currency sign and thousands separators,
            // so the money cases need an expected text of their own.
            return FloatToText(MoneyToFloat(cell), 0);
        case dtPgNumeric: {
            TPgNumeric numeric;
            // The cell holds the wire layout whichever format it was decoded from, so one reader
            // serves both. GetAsString drops zeros at the end: -1.50 comes out as -1.5.
            numeric.ReadWire(cell.Text());
            return numeric.GetAsString();
        }
        case dtPgDate:
            if (cell.Integer == PgInfinity) return "infinity";
            if (cell.Integer == PgMinusInfinity) return "-infinity";
            // The cell counts days so that 0001-01-01 is day 1, while the formatter counts from
            // 2000-01-01; the difference is DayOf2000. The infinities are tested before, because
            // they are no day numbers.
            return FormatDate(static_cast<std::int32_t>(cell.Integer - DayOf2000), "yyyy-mm-dd");
        case dtPgTime:
            // The pattern writes six digits as soon as there is a fraction, where the server drops
            // the zeros at the end. That is why the case with .5 expects .500000. Only timetz has
            // an offset to show.
            return FormatTime(cell.Integer, field.SubDataType == dtPgTimeTZ ? std::optional<int>(zone) : std::nullopt,
                              cell.Integer % 1'000'000 ? "hh:nn:ss.zzzzzz" : "hh:nn:ss");
        case dtPgTimeStamp:
            // Under the options used here a plain timestamp becomes dtSQLTimeStamp, so what
            // arrives in this branch is a timestamptz: ticks in UTC, with the offset to show them
            // in.
            return stamp(cell.Integer, zone);
        case dtSQLTimeStamp: {
            const TSQLTimeStamp value = UnpackTimeStamp(cell.Integer);
            return FormatDateTime(value.Fractions ? "yyyy-mm-dd hh:nn:ss.zzzzzz" : "yyyy-mm-dd hh:nn:ss", FieldsOf(value));
        }
        case dtPgPoint:
            return ShapeToText(cell.Text(), "(#,#)");
        case dtPgLSeg:
            return ShapeToText(cell.Text(), "[(#,#),(#,#)]");
        case dtPgBox:
            return ShapeToText(cell.Text(), "(#,#),(#,#)");
        case dtPgCircle:
            return ShapeToText(cell.Text(), "<(#,#),#>");
        case dtPgLine:
            return ShapeToText(cell.Text(), "{#,#,#}");
        case dtPgPolygon:
            return PointsToText(cell.Text(), '(', ')');
        case dtPgPath:
            // The first byte tells whether the path is closed: nonzero gives parentheses, zero
            // gives brackets. The point count starts behind it.
            return cell.Bytes[0] ? PointsToText(cell.Text().substr(1), '(', ')') : PointsToText(cell.Text().substr(1), '[', ']');
        default:
            return std::string(cell.Text());
    }
}

// Every value comes out of both formats as the server's own text says, unless another text is given.
TEST_F(ValueFormats, ReadsWhatTheServerWrites) {
    // Expected is filled where the driver's notation differs from the server's cast to text: E for
    // exponents, a uuid in braces, raw bytes for bytea. For inet the cast appends /32, which the
    // plain output leaves out.
    struct Case {
        std::string Sql;
        std::optional<std::string> Expected = {};
    };
    // Many cases sit on the limits of their type: numeric has at most 131072 digits before the
    // point and 16383 behind it, dates run from 4714-11-24 BC to 5874897-12-31. A timetz moves to
    // the shown zone and wraps within a day: 00:30+14 is 10:30 in UTC, hence 12:00+01:30.
    const std::vector<Case> cases = {
        {"'-32768'::int2"},
        {"2147483647::int4"},
        {"'-9223372036854775808'::int8"},
        {"4294967295::oid"},
        {"true"},
        {"false"},
        {"0::float8"},
        {"0.1::float8 + 0.2::float8"},
        {"'1.7976931348623157e308'::float8", "1.7976931348623157E308"},
        {"'5e-324'::float8", "5E-324"},
        {"'NaN'::float8"},
        {"'-Infinity'::float8"},
        {"1.1::float4"},
        {"16777216::float4", "16777216"},
        {"'3.4028235e38'::float4", "3.4028235E38"},
        {"'1e-45'::float4", "1E-45"},
        {"'Infinity'::float4"},
        {"'1234.5'::money", "1234.5"},
        {"'-0.07'::money", "-0.07"},
        {"'-1.50'::numeric", "-1.5"},
        {"0::numeric"},
        {"0.0001::numeric"},
        {"10000::numeric"},
        {"'NaN'::numeric"},
        {"'-Infinity'::numeric"},
        {"(repeat('9', 131072) || '.' || repeat('3', 16383))::numeric"},
        {"''::text"},
        {"'é€😀'::text"},
        {"repeat('x', 70000)"},
        {"'ab'::char(5)", "ab"},
        {"'ab  '::varchar(5)"},
        {"'\\377'::\"char\""},
        {"''::\"char\""},
        {"'name'::name"},
        {"'[1, 2]'::json"},
        {"'{\"a\": [1, \"é\"]}'::jsonb"},
        {"'5'::jsonb"},
        {"'<a/>'::xml"},
        {"b'10110011101'"},
        {"b''"},
        {"b'1'::varbit"},
        {"'6F9619FF-8b86-d011-b42d-00c04fc964ff'::uuid", "{6f9619ff-8b86-d011-b42d-00c04fc964ff}"},
        {"'\\x00415cff27'::bytea", std::string("\0A\\\xFF'", 5)},
        {"''::bytea", ""},
        {"'2000-01-01'::date"},
        {"'4714-11-24 BC'::date"},
        {"'5874897-12-31'::date"},
        {"'infinity'::date"},
        {"'-infinity'::date"},
        {"'00:00'::time"},
        {"'23:59:59.999999'::time"},
        {"'24:00'::time"},
        {"'10:00:00.5+05:30'::timetz", "06:00:00.500000+01:30"},
        {"'00:30+14'::timetz", "12:00:00+01:30"},
        {"'2020-02-29 13:05:09.000001'::timestamp"},
        {"'0001-01-01'::timestamp"},
        {"'1899-12-30 00:00:01'::timestamp"},
        {"'9999-12-31 23:59:59.999999'::timestamp"},
        {"'2020-06-01 10:00:00+05'::timestamptz"},
        {"'0044-03-15 12:00:00 BC'::timestamptz"},
        {"'294276-12-31 00:00:00+00'::timestamptz"},
        {"'infinity'::timestamptz"},
        {"'-infinity'::timestamptz"},
        {"'1 year -2 days 03:04:05.6'::interval"},
        {"'(1.5,-2e-300)'::point", "(1.5,-2E-300)"},
        {"'[(1,2),(3,4)]'::lseg"},
        {"'(3,4),(1,2)'::box"},
        {"'<(1,2),3>'::circle"},
        {"'{1,2,3}'::line"},
        {"'((1,2),(3,4),(5,6))'::polygon"},
        {"'((1,2),(3,4))'::path"},
        {"'[(1,2),(3,4)]'::path"},
        {"'{1,2}'::int[]"},
        {"'10.0.0.1'::inet", "10.0.0.1"},
        {"'mycursor'::refcursor"},
    };
    const TPgSQLTypes types(PythonOptions);
    const DecodeContext context{settings_, memory_};
    for (const auto& [sql, expected] : cases) {
        SCOPED_TRACE(sql.substr(0, 60));
        const std::string text = Run("SELECT (" + sql + ")::text", 0).Values.at(0).value();
        for (const bool binary : {false, true}) {
            // The column description supplies the type and its modifier, so the storage type is
            // chosen as for a real column; char(5) and varchar(5) have a modifier that counts.
            const auto type = Run("SELECT " + sql, 0).Fields.at(0);
            const PgFieldType field = types.GetFieldType(type.TypeOID, type.TypeModifier, CursorOptions);
            const Decoder decode = FindDecoder(field.DataType, field.WireType, binary);
            // The registry's flag and the decoder table must agree. A column marked binary without
            // a decoder would arrive in a form that nothing can read.
            EXPECT_EQ(field.Binary, FindDecoder(field.DataType, field.WireType, true) != nullptr);
            // Only the binary decoder may be missing. Text has to work for each case, since it is
            // what remains for such a type.
            if (!decode) {
                EXPECT_TRUE(binary);
                continue;
            }
            const auto row = Run("SELECT " + sql, binary);
            Cell cell;
            decode(*row.Values.at(0), cell, context);
            EXPECT_EQ(CellToText(field, cell), expected.value_or(text)) << (binary ? "binary" : "text");
        }
    }
}

// Binary values do not depend on the date style, so they are the measure for the text of the same
// query. Six zones, six styles and thirteen values make 468 pairs, each decoded from both formats.
TEST_F(ValueFormats, ReadsEveryDateStyle) {
    struct Style {
        std::string_view Name;
        TDateStyle Style;
        TDateOrder Order;
    };
    constexpr Style styles[] = {{"ISO", TDateStyle::dsISO, TDateOrder::doYMD},
                                {"SQL, MDY", TDateStyle::dsSQL, TDateOrder::doMDY},
                                {"SQL, DMY", TDateStyle::dsSQL, TDateOrder::doDMY},
                                {"Postgres, MDY", TDateStyle::dsPostgres, TDateOrder::doMDY},
                                {"Postgres, DMY", TDateStyle::dsPostgres, TDateOrder::doDMY},
                                {"German", TDateStyle::dsGerman, TDateOrder::doDMY}};
    // Day and month in 2020-03-04 are both below 13, so a mixed-up order yields another date, 3
    // April, and not merely an error. The year 1916 reaches old zone rules, and 2060 lies beyond
    // 2037, where zone files commonly leave only a rule.
    constexpr std::string_view values[] = {"'2020-03-04'::date",
                                           "'0044-03-15 BC'::date",
                                           "'infinity'::date",
                                           "'2020-03-04 05:06'::timestamp",
                                           "'0044-03-15 05:06 BC'::timestamp",
                                           "'-infinity'::timestamp",
                                           "'2020-03-04 05:06:07.25+00'::timestamptz",
                                           "'0044-03-15 05:06+00 BC'::timestamptz",
                                           "'1916-07-01 12:00+00'::timestamptz",
                                           "'2060-07-01 12:00+00'::timestamptz",
                                           "'05:06:07.5'::time",
                                           "'24:00'::time",
                                           "'05:06+03'::timetz"};
    const TPgSQLTypes types(PythonOptions);
    // Styles other than ISO name the zone by its abbreviation, which means little by itself: CST
    // is used in China and in America, IST in Ireland, India and Israel. XST and XDT exist only in
    // the POSIX text, and -3.5 has no name at all.
    for (const auto zone : {SetZone, std::string_view("SET timezone = 'Asia/Shanghai'"),
                            std::string_view("SET timezone = 'Europe/Dublin'"), std::string_view("SET timezone = 'EST5EDT'"),
                            std::string_view("SET timezone = 'XST-3:30XDT'"), std::string_view("SET timezone = '-3.5'")}) {
        QueryText(*protocol_, zone);
        for (const Style& style : styles) {
            QueryText(*protocol_, "SET datestyle = " + std::string(style.Name));
            // Style, order and zone have to follow the SET commands before the context is used, or
            // the decoder would read the text by the rules of the previous round. The zone is
            // taken as the server reports it, not as the command spelled it.
            settings_.DateStyle = style.Style;
            settings_.DateOrder = style.Order;
            settings_.TimeZone = protocol_->GetParameterStatus("TimeZone");
            const DecodeContext context{settings_, memory_};
            for (std::string_view value : values) {
                const std::string sql = "SELECT " + std::string(value);
                const auto binary = Run(sql, 1), text = Run(sql, 0);
                const PgFieldType field = types.GetFieldType(binary.Fields.at(0).TypeOID, -1, CursorOptions);
                Cell expected, cell;
                FindDecoder(field.DataType, field.WireType, true)(*binary.Values.at(0), expected, context);
                FindDecoder(field.DataType, field.WireType, false)(*text.Values.at(0), cell, context);
                // ShownZoneOffset stays at ZoneOffset while the session's zone moves, so the texts
                // differ from zone to zone but the moment must equal the binary one.
                EXPECT_EQ(cell.Integer, expected.Integer) << *text.Values[0] << " in style " << style.Name;
                EXPECT_EQ(cell.Length, expected.Length) << *text.Values[0];
            }
        }
    }
}

// Packs 500,001 floats into one row: a bytea with four bytes for each and a text with the numbers
// in the same order. The exponent runs from -37 to below 38 and the factor is at most 0.5, so the
// cast to float4 cannot overflow. The seed is set in the first subquery so that the numbers repeat
// from run to run.
TEST_F(ValueFormats, FloatsPrintLikeTheServers) {
    // Of all sizes, and whole thousandths.
    const auto row =
        Run("SELECT string_agg(float4send(f), ''), string_agg(f::text, ' ') FROM (SELECT setseed(0.7)) s, "
            "LATERAL (SELECT ((random() - 0.5) * 10 ^ (random() * 75 - 37))::float4 FROM generate_series(1, 300000) "
            "UNION ALL SELECT (i / 1000.0)::float4 FROM generate_series(-100000, 100000) i) floats(f)",
            1);
    std::string_view wire = *row.Values.at(0), texts = *row.Values.at(1);
    const DecodeContext context{settings_, memory_};
    const Decoder decode = FindDecoder(dtFloat, oidFloat4, true);
    for (; !wire.empty(); wire.remove_prefix(4)) {
        // FetchToken shortens texts by one number while the loop drops four bytes, so the two
        // views move in step.
        const std::string text(FetchToken(texts, " "));
        Cell cell;
        decode(wire.substr(0, 4), cell, context);
        // A float4 must become the double nearest to its shortest text, not the widened bits: 1.1
        // has to be 1.1 and not 1.10000002384. The assertion ends the test at the first difference
        // instead of reporting up to half a million.
        ASSERT_EQ(cell.Number, std::strtod(text.c_str(), nullptr)) << text;
    }
}

TEST_F(ValueFormats, WritesExactValues) {
    const auto stamp = [](int year, int month, int day, int hour, int minute, int second, int fraction) {
        return ToSQLTimeStamp({year, month, day, hour, minute, second, fraction});
    };
    // A minus on the hours counts for the minutes too: (-3, 30) is -03:30 and not -02:30.
    const auto zoned = [&](TSQLTimeStamp value, int hours, int minutes) {
        return TSQLTimeStampOffset{value, static_cast<std::int16_t>(hours), static_cast<std::int16_t>(minutes)};
    };
    // The clock has year, month and day zero, which marks a time without a date. It can be bound
    // as time or timetz, and as text it shows no date.
    const TSQLTimeStamp noon = stamp(2020, 6, 1, 12, 0, 0, 250000), clock = stamp(0, 0, 0, 10, 30, 0, 0);
    const auto text = [](std::string_view value) { return Variant(std::string(value)); };
    const Bytes bytes{std::byte{0}, std::byte{'\\'}, std::byte{0xFF}};
    const auto infinite = New<TPgTimeStamp>();
    infinite->SetAsString("infinity");

    struct Case {
        std::uint32_t Type;
        std::string_view Name;
        Variant Value;
        std::string Expected;
        bool AlsoBinary = true;  // the driver can write this value in binary too
    };
    // A timestamp ignores the offset of the value, a timestamptz uses it: noon at +05:45 is 06:15
    // in UTC and 07:45 at +01:30. The groups {1, 2300} with weight 0 stand for 1 + 2300 / 10000 =
    // 1.23, and the scale of 0 must not cut them off.
    const std::vector<Case> cases = {
        {oidInt2, "int2", std::int64_t{-32768}, "-32768"},
        {oidInt4, "int4", true, "1"},
        {oidInt8, "int8", 1e15, "1000000000000000"},
        {oidInt8, "int8", text("9223372036854775807"), "9223372036854775807"},
        {oidInt4, "int4", New<TPgNumeric>("42.0"), "42"},
        {oidOid, "oid", std::int64_t{4294967295}, "4294967295"},
        {oidFloat8, "float8", 0.1 + 0.2, "0.30000000000000004"},
        {oidFloat8, "float8", std::int64_t{5}, "5"},
        {oidFloat8, "float8", text("-Infinity"), "-Infinity"},
        {oidFloat8, "float8", NAN, "NaN"},
        {oidFloat4, "float4", 1.1, "1.1"},
        {oidNumeric, "numeric", 0.1 + 0.2, "0.30000000000000004"},
        {oidNumeric, "numeric", std::int64_t{-9223372036854775807 - 1}, "-9223372036854775808"},
        {oidNumeric, "numeric", text("  1.50e3 "), "1500"},
        {oidNumeric, "numeric", New<TPgNumeric>("0.000123"), "0.000123"},
        {oidNumeric, "numeric", New<TPgNumeric>(0, 0, 0, std::vector<std::uint16_t>{1, 2300}), "1.23"},
        {oidNumeric, "numeric", New<TPgNumeric>("-Infinity"), "-Infinity"},
        {oidBool, "bool", true, "true"},
        {oidBool, "bool", std::int64_t{0}, "false"},
        {oidBool, "bool", text("t"), "true"},
        {oidMoney, "money", 1234.5, "$1,234.50"},
        {oidMoney, "money", std::int64_t{-3}, "-$3.00"},
        {oidText, "text", text("é'\\$"), "é'\\$"},
        {oidText, "text", std::u16string(u"é"), "é"},
        {oidText, "text", std::int64_t{5}, "5"},
        {oidText, "text", 0.1 + 0.2, "0.30000000000000004"},
        {oidText, "text", noon, "2020-06-01 12:00:00.250000"},
        {oidText, "text", clock, "10:30:00"},
        {oidText, "text", zoned(noon, -3, 30), "2020-06-01 12:00:00.250000-03:30"},
        {oidText, "text", EncodeDateTime({2020, 6, 1}), "2020-06-01"},
        {oidBytea, "bytea", bytes, "\\x005cff"},
        {oidBytea, "bytea", text("a\\b"), "\\x615c62"},
        {oidJson, "json", text("{\"a\": 1}"), "{\"a\": 1}"},
        {oidJson, "json", true, "true"},
        {oidJsonb, "jsonb", text(" [1,2]"), "[1, 2]"},
        {oidJsonb, "jsonb", text("\"x\""), "\"x\""},
        {oidJsonb, "jsonb", std::int64_t{5}, "5"},
        {oidUuid, "uuid", text("{6F9619FF-8b86-d011-b42d-00c04fc964ff}"), "6f9619ff-8b86-d011-b42d-00c04fc964ff"},
        {oidVarBit, "varbit", text("101100111"), "101100111"},
        {oidDate, "date", noon, "2020-06-01"},
        {oidDate, "date", EncodeDateTime({1, 1, 1}), "0001-01-01"},
        {oidDate, "date", text("2020-01-31"), "2020-01-31"},
        {oidTime, "time", clock, "10:30:00"},
        {oidTime, "time", zoned(clock, 5, 0), "10:30:00"},
        {oidTimeTZ, "timetz", clock, "10:30:00+01:30"},
        {oidTimeTZ, "timetz", zoned(clock, -5, 30), "10:30:00-05:30"},
        {oidTimeStamp, "timestamp", noon, "2020-06-01 12:00:00.25"},
        {oidTimeStamp, "timestamp", zoned(noon, 5, 0), "2020-06-01 12:00:00.25"},
        {oidTimeStampTZ, "timestamptz", zoned(noon, 5, 45), "2020-06-01 07:45:00.25+01:30"},
        {oidTimeStampTZ, "timestamptz", zoned(noon, 0, 30), "2020-06-01 13:00:00.25+01:30"},
        {oidTimeStampTZ, "timestamptz", Ref<TSharedObject>(infinite), "infinity"},
        {oidTimeStampTZ, "timestamptz", text("2020-06-01 10:00+00"), "2020-06-01 11:30:00+01:30"},
        {oidInterval, "interval", New<TPgInterval>(14, -3, 3723.5), "1 year 2 mons -3 days +01:02:03.5"},
        {oidInterval, "interval", New<TPgInterval>(0, 0, 0.0), "00:00:00"},
        {oidInterval, "interval", text("1 day 2 hours"), "1 day 02:00:00"},
        {oidPoint, "point", text("(1,2)"), "(1,2)", false},
        {1007, "int[]", text("{1,2}"), "{1,2}", false},
    };
    for (const auto& [type, name, value, expected, alsoBinary] : cases) {
        SCOPED_TRACE(std::string(name) + " " + expected);
        // The first call takes the format that CanWriteBinary picks, the others force text and,
        // where the case allows, binary. CanWriteBinary is not compared with AlsoBinary; its
        // answer only has to lead to the right value.
        EXPECT_EQ(Bound(value, type, name, CanWriteBinary(type, value)), expected);
        EXPECT_EQ(Bound(value, type, name, false), expected);
        if (alsoBinary) {
            EXPECT_EQ(Bound(value, type, name, true), expected);
        }
    }
    EXPECT_EQ(Bound(Variant(), oidInt4, "int4", true), "NULL");
}

TEST_F(ValueFormats, NumericsHaveTheServersBytes) {
    std::mt19937_64 random(3);
    // The generator has a fixed seed and a sequence laid down by the C++ standard, so a failing
    // text comes again in the next run.
    for (int i = 0; i < 300; ++i) {
        std::string text = random() % 2 ? "-" : "";
        // Gives one to twelve pieces of up to four digits, a third of them forced to zero, so that
        // empty groups turn up at the start, in the middle and at the end.
        for (int count = static_cast<int>(random() % 12); count >= 0; --count)
            text += std::to_string(random() % 3 ? random() % 10000 : 0);
        // The position is behind at least one digit: "-12345" has size 6 and becomes "-123.45",
        // while "5" becomes "5.".
        if (random() % 3) text.insert(text.size() / 2 + 1, ".");
        if (random() % 4 == 0) text += "e" + std::to_string(static_cast<int>(random() % 60) - 30);
        // A text column has the same bytes in binary as in text format, so the float can travel in
        // the same binary row.
        const auto row = Run("SELECT '" + text + "'::numeric, ('" + text + "'::numeric)::float8::text", 1);
        ByteBuffer wire;
        const TPgNumeric numeric(text);
        numeric.WriteWire(wire);

        // Zeros in front are the one liberty.
        TPgNumeric expected;
        expected.ReadWire(*row.Values[0]);
        // Values are compared, not bytes, because the driver may keep a zero group in front: 0.5
        // is {0, 5000} with weight 0 here and {5000} with weight -1 on the server. Scale and text
        // have no such freedom.
        EXPECT_EQ(Compare(numeric, expected), std::partial_ordering::equivalent) << text;
        EXPECT_EQ(numeric.Scale, expected.Scale) << text;
        EXPECT_EQ(numeric.GetAsString(), expected.GetAsString()) << text;
        EXPECT_EQ(numeric.GetAsFloat(), std::strtod(row.Values[1]->c_str(), nullptr)) << text;
        const Variant value = New<TPgNumeric>(text);
        // Sent as a binary parameter and cast, the number comes back in the server's own layout,
        // so here the bytes themselves must be equal to those of the literal.
        EXPECT_EQ(Run("SELECT $1::numeric", 1, &value, oidNumeric, true).Values[0], row.Values[0]) << text;
    }
}

TEST_F(ValueFormats, LiteralsAreTheirValues) {
    // Each piece ends or alters some form of quoting: the quote a string, $$ a function body, the
    // backslash an escape, -- the rest of a line.
    const std::string hostile = "$$; DROP TABLE x; -- ' \\ $tag$ E'";
    struct Case {
        Variant Value;
        std::string Type, Expected;
    };
    for (const auto& [value, type, expected] :
         {Case{std::int64_t{-5}, "int", "-5"}, Case{-0.5, "float8", "-0.5"}, Case{NAN, "float8", "NaN"},
          Case{-0.0, "float8", "-0"}, Case{true, "bool", "true"}, Case{hostile, "text", hostile},
          Case{Bytes(2), "bytea", "\\x0000"}}) {
        // Two minus signs in a row start a comment, so "0-" followed by a bare -1 would lose the
        // number. The literal has to keep its sign apart, as in 0-(-1), which is 1.
        EXPECT_EQ(QueryValue(*protocol_, "SELECT (0-" + ValueToLiteral(Variant(std::int64_t{-1}), false) + ")::text"), "1");
        EXPECT_EQ(QueryValue(*protocol_, "SELECT (" + ValueToLiteral(value, false) + "::" + type + ")::text"), expected);
        // Inside a block the literal is code, which runs.
        QueryText(*protocol_, "CREATE OR REPLACE FUNCTION pg_temp.f() RETURNS text LANGUAGE plpgsql AS $$ BEGIN RETURN " +
                                  ValueToLiteral(value, true) + "::" + type + "; END $$");
        // The function is replaced in each round, so this call sees the current literal. That
        // literal was read twice, first as part of the $$ body and then as code, and must still
        // give the same value.
        EXPECT_EQ(QueryValue(*protocol_, "SELECT pg_temp.f()"), expected);
    }
    EXPECT_EQ(ValueToLiteral(Variant(), true), "null");
    EXPECT_EQ(ValueToLiteral(New<TPgNumeric>("-1234.50"), true), "(-1234.50)");  // money would read the text as 123.450,00 €
}

TEST_F(ValueFormats, LearnsUserTypes) {
    QueryText(*protocol_,
              "CREATE TYPE pg_temp.mood AS ENUM ('sad', 'ok'); CREATE DOMAIN pg_temp.d1 AS int; CREATE DOMAIN pg_temp.d2 AS "
              "pg_temp.d1; CREATE DOMAIN pg_temp.d3 AS pg_temp.mood; CREATE TYPE pg_temp.pair AS (a int, b text)");
    // The server assigns the numbers of new types when they are created, so they are asked for by
    // name.
    const auto oidOf = [&](const std::string& name) {
        return static_cast<std::uint32_t>(std::stoul(QueryValue(*protocol_, "SELECT 'pg_temp." + name + "'::regtype::oid")));
    };
    const std::uint32_t mood = oidOf("mood"), d2 = oidOf("d2"), d3 = oidOf("d3"), pair = oidOf("pair");
    int queries = 0;
    // Stands in for the driver's catalog access and counts its calls. Rows are the outer vector,
    // although GetValue takes the column first.
    const TPgSQLTypes::CatalogQuery query = [&](const std::string& sql, int) {
        ++queries;
        const auto result = QueryText(*protocol_, sql);
        std::vector<std::vector<std::string>> rows(static_cast<std::size_t>(result.RowCount()));
        for (int row = 0; row < result.RowCount(); ++row) {
            for (int column = 0; column < result.FieldCount(); ++column) rows[row].push_back(result.GetValue(column, row));
        }
        return rows;
    };

    // The registry looks at this object again later: options changed further down alter its
    // answers, so they have to live as long as types does.
    auto options = PythonOptions;
    TPgSQLTypes types(options);
    const std::uint32_t all[]{oidInt4, mood, d2, d3, pair, 99999999, 1007};
    types.LookUp(all, query);
    types.LookUp(all, query);
    // The second LookUp must find everything remembered, including the number 99999999, which
    // belongs to no type. If unknown types were not kept, they would cost a query each time.
    EXPECT_EQ(queries, 1);
    EXPECT_EQ(types.GetWireType(mood), oidText);
    // d2 is a domain over d1, which is a domain over int, so the chain is followed to its end; d3
    // ends at an enum, whose wire form is its label as text.
    EXPECT_EQ(types.GetWireType(d2), oidInt4);
    EXPECT_EQ(types.GetWireType(d3), oidText);
    EXPECT_TRUE(types.GetFieldType(mood, -1, CursorOptions).Binary);
    EXPECT_FALSE(types.GetFieldType(pair, -1, CursorOptions).Binary);
    EXPECT_EQ(types.GetInternalType(d2), dtUnknown);
    options.DomainTypes = options.CompositeTypes = true;
    // The base type was learned before, so switching the option on changes the answer from
    // dtUnknown to dtInt32 without another LookUp.
    EXPECT_EQ(types.GetInternalType(d2), dtInt32);
    EXPECT_EQ(types.GetInternalType(pair), dtObject);
}

}  // namespace
