/*
 * Checks how fetched columns become the types that mapping rules ask for. Cast sends an SQL
 * expression to the server as column c, sets up a rule for that name, reads the cell through
 * TypeCast and has Show print it, so a case is just an expression, a type and a text. Conversion
 * errors come back as text too and are compared in the same way. Two further tests look at which
 * of several rules wins and, without a server, at the converters themselves in both directions.
 */
#include "pg/format/TypeCast.h"

#include "pg/format/Converters.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "unit/pg/StatementSession.h"

namespace {

constexpr TDataType castToInt = dtInt64, castToFloat = dtFloat, castToStr = dtString, castToBytes = dtBytes,
                    castToBool = dtBoolean, castToDate = dtDate, castToTime = dtPythonTime, castToDateTime = dtSQLTimeStamp;

// The settings and rules of a Python program's connections.
class TypeCastTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        auto& options = connection.Settings.TypeOptions;
        // Set on the open connection, but before a test opens its first record set, so that the
        // columns are described under these options.
        options.PgDateTimeObjects = options.GeometricObjects = options.PgNumericObjects = true;
    }

    // The type decides which member of the cell is read, so it must be the type after the cast,
    // not that of the fetched column. A type without a branch shows as "type N" and so fails the
    // comparison instead of going unnoticed.
    static std::string Show(const TDataType type, const Cell& cell) {
        switch (std::uint16_t{type}) {
            case dtInt16:
            case dtInt32:
            case dtInt64:
                return std::to_string(cell.Integer);
            case dtFloat:
            case dtCurrency:
                return FloatToText(cell.Number, 0);
            case dtBoolean:
                return cell.Integer != 0 ? "True" : "False";
            case dtPgDate:
                return FormatDateTime("yyyy-mm-dd", DateOfDay(static_cast<std::int32_t>(cell.Integer)));
            case dtPgTime:
                // Counted from midnight: 10:00 is 10 * 3600 * 1000000, shown as 36000000000us.
                return std::to_string(cell.Integer) + "us";
            case dtSQLTimeStamp:
                // The cell holds the moment packed into an integer, which has to be unpacked and
                // split into fields first. Six digits are printed, so .5 shows as .500000.
                return FormatDateTime("yyyy-mm-dd hh:nn:ss.zzzzzz", FieldsOf(UnpackTimeStamp(cell.Integer)));
            case dtBytes:
                return "x" + BytesToHex(AsBytes(cell.Text()));
            case dtString:
                return std::string(cell.Text());
            default:
                return "type " + std::to_string(type);
        }
    }

    // The column as the cast gives it, or the error's text.
    std::string Cast(const std::string& expression, TDataType type, int length = -1) {
        TVkMapRules own(PgDBTypeInfos);
        // The name matches the alias in the SELECT below. IgnoreErrors is set, and still the tests
        // expect conversion errors to reach the catch.
        own.AddRule({.FieldName = "c", .FieldType = type, .FieldLength = length, .IgnoreErrors = true});
        TPgSQLRecordSet rows(connection);
        rows.FieldOptions.OidAsInteger = rows.FieldOptions.CursorAsString = true;
        rows.GetCommand().SetSQL("SELECT " + expression + " AS c");
        rows.Execute();
        TypeCast column(static_cast<const TPgSQLFieldDesc&>(rows.Fields()[0]), own, connection.MapRules);
        const auto* cell = &rows.GetStorage()->Items.at(0)->Cells()[0];
        try {
            // When the TypeCast tests as false, the cell is shown as fetched, with the type of its
            // field. Read returns a reference, so column is declared outside the try block and is
            // still there for Show.
            if (column) cell = &column.Read(*cell);
        } catch (const EDataMappingError& error) {
            return error.what();
        }
        return Show(column ? column.DataType() : rows.Fields()[0].DataType, *cell);
    }
};

// Numbers, dates and texts become the text that the server itself makes of them.
TEST_F(TypeCastTest, TextIsThatOfTheServer) {
    // The parentheses around -32768 are needed: a cast binds tighter than the minus sign, and
    // 32768 alone does not fit an int2.
    for (const std::string expression : {"(-32768)::int2",
                                         "2147483647",
                                         "(-9223372036854775808)::int8",
                                         "4294967295::oid",
                                         "1.1::float4",
                                         "0.1::float8 + 0.2",
                                         "'NaN'::float8",
                                         "1.50::numeric(10,2)",
                                         "0::numeric(5,3)",
                                         "-0.001",
                                         "12345678901234567890123456789.123456789",
                                         "1e30::numeric",
                                         "'NaN'::numeric",
                                         "'Infinity'::numeric",
                                         "date '2024-02-29'",
                                         "date 'infinity'",
                                         "date '0044-03-15 BC'",
                                         "time '10:11:12.5'",
                                         "time '24:00'",
                                         "timestamp '2024-02-29 12:34:56.789012'",
                                         "timestamp '2024-02-29 12:34:56.5'",
                                         "timestamp '1970-01-01'",
                                         "timestamp '-infinity'",
                                         "interval '0'",
                                         "interval '1 year 3 days 04:05:06.7'",
                                         "point '(1.5,-2)'",
                                         "box '(3,4),(1,2)'",
                                         "lseg '[(1,2),(3,4)]'",
                                         "path '[(1,2),(3,4)]'",
                                         "path '((1,2),(3,4))'",
                                         "polygon '((1,2),(3,4),(5,6))'",
                                         "circle '<(1,2),0.1>'",
                                         "line '{1,2,3}'",
                                         "repeat('é€😀', 100)",
                                         "'ab'::varchar(200)",
                                         "jsonb '{\"a\": [1, 2]}'",
                                         "array[1,2]",
                                         "''::text"}) {
        // Both sides use the same session and hence the same date style. The parentheses make the
        // cast cover the whole expression; without them only the 0.2 of 0.1::float8 + 0.2 would
        // become text.
        EXPECT_EQ(Cast(expression, castToStr), QueryValue(connection.GetProtocol(), "SELECT (" + expression + ")::text"))
            << expression;
    }
}

// A fraction is cut towards zero, -12.9 to -12, but a value out of range is an error:
// 9223372036854775807.5 fits an int64 after the cut, 9223372036854775808 does not.
// 9007199254740993 is 2^53 + 1, which a double cannot hold, so it shows a detour through one. The
// text %s%d has to appear in the message as it is, not as a format.
TEST_F(TypeCastTest, ValuesArriveWholeOrNotAtAll) {
    const std::string longText(1000, 'x');
    // Integers lie in bytes from the lowest up: 7::int4 gives x07000000, and eight bytes of bytea
    // give 7 back, whereas a single byte is refused. The timestamp of 1969 checks that moments
    // before 1970 still have a time of day counted up from midnight.
    const struct {
        std::string Expression;
        TDataType Type;
        std::string Expected;  // of an error its second line
    } cases[] = {
        {"7::int2", castToFloat, "7"},
        {"7::int4", castToBytes, "x07000000"},
        {"0", castToBool, "False"},
        {"12.9::float8", castToInt, "12"},
        {"-12.9::float8", castToInt, "-12"},
        {"1e19::float8", castToInt, "Value is out of range: 1E19"},
        {"'NaN'::float8", castToInt, "Value is out of range: NaN"},
        {"true", castToInt, "1"},
        {"true", castToStr, "True"},
        {"12.34::money", castToStr, "12.34"},
        {"12.34::money", castToInt, "12"},
        {"9223372036854775807.5::numeric", castToInt, "9223372036854775807"},
        {"9223372036854775808::numeric", castToInt, "Value is out of range: 9223372036854775808"},
        {"1.1::numeric(10,2)", castToFloat, "1.1"},
        {"1e400::numeric", castToBool, "True"},
        {"' 42 '::varchar(20)", castToInt, "42"},
        {"'9007199254740993'::text", castToInt, "9007199254740993"},
        {"'9223372036854775808'::text", castToInt, "Value is out of range: 9223372036854775808"},
        {"'12.9'::text", castToInt, "12"},
        {"'4x'::text", castToInt, "4x is an invalid integer value"},
        {"''::text", castToInt, " is an invalid integer value"},
        {"'0.1'::text", castToFloat, "0.1"},
        {"'1e400'::text", castToFloat, "Value is out of range: 1e400"},
        {"'%s%d'::text", castToFloat, "%s%d is an invalid numeric value"},
        {"'true'::char(10)", castToBool, "True"},
        {"'maybe'::text", castToBool, "maybe is an invalid boolean value"},
        {"'2024-02-29'::text", castToDate, "2024-02-29"},
        {"'2024-02-29 12:34:56'::text", castToDate, "2024-02-29"},
        {"'2023-02-29'::text", castToDate, "2023-02-29 is an invalid date or time value"},
        {"'12:34'::text", castToDate, "12:34 is an invalid date or time value"},
        {"'2024-02-29 12:34:56.789012'::varchar(40)", castToDateTime, "2024-02-29 12:34:56.789012"},
        {"'2024-02-29T12:34:56.5'::text", castToDateTime, "2024-02-29 12:34:56.500000"},
        {"'2024-02-29'::text", castToDateTime, "2024-02-29 00:00:00.000000"},
        {"'00:00:01.5'::text", castToTime, "1500000us"},
        {"'17'::text", castToTime, "17 is an invalid date or time value"},
        {"'2024-02-29'::text", castToTime, "2024-02-29 is an invalid date or time value"},
        {"'é'::text", castToBytes, "xc3a9"},
        {"'\\xc3a9'::bytea", castToStr, "é"},
        {"'\\xc3a9'::bytea", castToBytes, "xc3a9"},
        {"'\\x0700000000000000'::bytea", castToInt, "7"},
        {"'\\x07'::bytea", castToInt, "Invalid blob value: \\x07"},
        {"''::bytea", castToInt, "Invalid blob value: \\x"},
        {"'00112233-4455-6677-8899-aabbccddeeff'::uuid", castToBytes, "x00112233445566778899aabbccddeeff"},
        {"'00112233-4455-6677-8899-aabbccddeeff'::uuid", castToInt,
         "Value can't be converted: {00112233-4455-6677-8899-aabbccddeeff}"},
        {"date '2024-02-29'", castToDate, "2024-02-29"},
        {"date '2024-02-29'", castToDateTime, "2024-02-29 00:00:00.000000"},
        {"date 'infinity'", castToDateTime, "Value is out of range: infinity"},
        {"date '2024-02-29'", castToInt, "Value can't be converted: 2024-02-29"},
        {"time '00:00:01'", castToTime, "1000000us"},
        {"time '00:00:01'", castToDateTime, "Value can't be converted: 00:00:01"},
        {"timestamp '2024-02-29 23:59:59.999999'", castToDate, "2024-02-29"},
        {"timestamp '1969-12-31 00:00:00.000001'", castToTime, "1us"},
        {"timestamp '0044-03-15 01:02:03.5 BC'", castToStr, "0044-03-15 01:02:03.5 BC"},
        {"timestamp '20000-01-01'", castToStr, "20000-01-01 00:00:00"},
        {"timestamp 'infinity'", castToDate, "Value is out of range: infinity"},
        {"repeat('x', 1000)", castToStr, longText},
        {"repeat('x', 1000)::varchar(2000)", castToStr, longText},
        {"convert_to(repeat('x', 1000), 'UTF8')", castToStr, longText},
    };
    for (const auto& [expression, type, expected] : cases) {
        const auto result = Cast(expression, type);
        // A value is the bare text; an error has a line with the field's name before it.
        EXPECT_TRUE(result == expected || result == "Field: c\r\n" + expected) << expression << " as " << type << ": " << result;
    }
}

TEST_F(TypeCastTest, OnlyTheRulesLengthCutsText) {
    // The length counts characters, neither bytes nor UTF-16 units: these five take 14 bytes in
    // UTF-8 and 6 units in UTF-16.
    EXPECT_EQ(Cast("repeat('é€😀', 100)", castToStr, 5), "é€😀é€");
    EXPECT_EQ(Cast("'ab'::varchar(10)", castToStr, 5), "ab");
    // A uuid is cut like text, and its brace counts: with eight digits it makes nine.
    EXPECT_EQ(Cast("'00112233-4455-6677-8899-aabbccddeeff'::uuid", castToStr, 9), "{00112233");
    EXPECT_EQ(Cast("12345", castToStr, 5), "12345");
    // A number or a date cut short would be another value, so it is refused; above, five digits
    // just fit a length of 5.
    EXPECT_EQ(Cast("12345", castToStr, 3), "Field: c\r\nValue is too long: 12345");
    EXPECT_EQ(Cast("date '2024-02-29'", castToStr, 4), "Field: c\r\nValue is too long: 2024-02-29");
}

TEST_F(TypeCastTest, ReadsColumnsOfUtf16Text) {
    // Set before Cast opens its record set. The results must match those without it: still five
    // characters, although the emoji takes two units, and bytes in UTF-8.
    connection.Settings.TypeOptions.UseUnicode = true;
    EXPECT_EQ(Cast("repeat('é€😀', 100)", castToStr, 5), "é€😀é€");
    EXPECT_EQ(Cast("'é'::varchar(5)", castToStr), "é");
    EXPECT_EQ(Cast("'é'::text", castToBytes), "xc3a9");
    EXPECT_EQ(Cast("'42'::varchar(50)", castToInt), "42");
    EXPECT_EQ(Cast("'é'::text", castToInt), "Field: c\r\né is an invalid integer value");
    EXPECT_EQ(Cast("'10:00'::text", castToTime), "36000000000us");
}

TEST_F(TypeCastTest, TheNearestRuleCounts) {
    TVkMapRules own(PgDBTypeInfos), shared(PgDBTypeInfos);
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 1 AS a, 1::numeric(5,2) AS b");
    rows.Execute();
    // Builds a new TypeCast on each call and so sees the rules as they are at that moment.
    const auto typeOf = [&](int index) {
        return TypeCast(static_cast<const TPgSQLFieldDesc&>(rows.Fields()[index]), own, shared).DataType();
    };
    EXPECT_EQ(typeOf(0), dtInt32);
    shared.AddRule({.DBType = 511, .FieldType = dtString});
    EXPECT_EQ(typeOf(0), dtString);
    // With a rule for the same type in both sets, the own one wins.
    own.AddRule({.DBType = 511, .FieldType = dtFloat});
    EXPECT_EQ(typeOf(0), dtFloat);
    // A rule by field name beats one by type, even from the shared set, and "A" finds column a
    // whatever the case.
    shared.AddRule({.FieldName = "A", .FieldType = dtBoolean});
    EXPECT_EQ(typeOf(0), dtBoolean);
    // Turning off the own rules turns off the shared ones as well: the column returns to its
    // fetched type, not to dtBoolean.
    own.Enabled = false;
    EXPECT_EQ(typeOf(0), dtInt32);

    own.Enabled = true;
    // A numeric(5,2) has length 5, below this minimum, so the column keeps its type.
    own.AddRule({.DBType = 513, .Range = {.LengthMin = 6}, .FieldType = dtString});
    EXPECT_EQ(typeOf(1), dtPgNumeric);
    // The limits are inclusive: length 5 and scale 2 just match.
    own.AddRule({.DBType = 513, .Range = {.LengthMin = 5, .ScaleMax = 2}, .FieldType = dtFloat});
    EXPECT_EQ(typeOf(1), dtFloat);
}

TEST(PgConverters, AddThoseOfTheServersTypes) {
    const auto& manager = GetPgConverters();
    EXPECT_TRUE(manager.GetOnDemandConverter(dtInt8, dtBoolean));
    // The declared digits choose the integer that is fetched: four, at most 9999, fit 16 bits, and
    // twelve need 64. With a scale of 2 there is no such converter.
    EXPECT_EQ(manager.GetFetchConverter(dbNumeric, 4, 0, dtInt32)->InternalDataType, dtInt16);
    EXPECT_EQ(manager.GetFetchConverter(dbNumeric, 12, 0, dtInt32)->InternalDataType, dtInt64);
    EXPECT_EQ(manager.GetFetchConverter(dbNumeric, 12, 2, dtInt32), nullptr);
    EXPECT_EQ(manager.GetFetchConverter(dbCharacterVarying, 0, -1, dtString)->InternalDataType, dtMemo);

    // Declared outside the loop, so it outlives slice, which may point into it.
    Arena memory;
    for (const auto& [type, to, text] : {std::tuple{dtPgNumeric, dtWideString, "-12.50"},
                                         {dtPgTimeStamp, dtString, "2024-07-04 10:11:12.5"},
                                         {dtPgGeometry, dtHeapString, "SRID=4326;POINT(1 2)"},
                                         {dtPgGeometry, dtBytes, "POINT(1 2)"},
                                         {dtPgGeometry, dtWideMemo, "POINT(1 2)"}}) {
        const auto* pair = manager.GetOnDemandConverter(type, to);
        const Ref<TVkSharedObject> object = TextToObject(text, type);
        std::string_view slice;
        char place[100] = {};
        // These types are written into the caller's buffer; for the others Dest receives a
        // string_view.
        const bool isInPlace = to == dtWideString || to == dtString || to == dtBytes;
        void* const written = isInPlace ? static_cast<void*>(place) : &slice;
        // DestLen is the room on the way in and the length of the result afterwards, which the way
        // back takes as SourceLen.
        TValueConvertInfo info{.Memory = &memory, .Source = &object, .Dest = written, .DestLen = 40};
        EXPECT_EQ(pair->Converter(info), TConvertStatus::csSuccess);
        Ref<TVkSharedObject> back;
        info = {.Source = written, .SourceLen = info.DestLen, .Dest = &back};
        EXPECT_EQ(pair->BackConverter(info), TConvertStatus::csSuccess);
        EXPECT_EQ(back->GetServerText(), object->GetServerText()) << text;
        // The shortest text, -12.50, has six characters, so room for five must fail each time
        // instead of cutting the value.
        info = {.Memory = &memory, .Source = &object, .Dest = written, .DestLen = 5};
        EXPECT_NE(pair->Converter(info), TConvertStatus::csSuccess) << text;
    }
}

}  // namespace
