/*
 * Tests the converters between data types: which pairs exist, what they store and which status
 * they report. Find looks a converter up, and the helper class Converter runs it on a marked
 * destination and turns the stored value into text, so that one Outcome shows both the status and
 * whether anything was written. The tests run many cases twice over, strict and lenient: a strict
 * conversion that fails usually leaves the destination alone, a lenient one stores the nearest
 * value it can. Some tests fill TValueConvertInfo themselves to check shared memory, offsets or
 * raw integers.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <map>
#include <set>

#include "data/RecordStorage.h"
#include "data/convert/DataConverters.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"
#include "runtime/Variant.h"

using enum TConvertStatus;

namespace {

// Takes plain numbers so that the table of pairs can be written with them. The manager is built at
// the first call and then shared; the result is null for a pair without a converter.
const TOnDemandConverter* Find(int from, int to) {
    static const TConverterManager manager;
    return manager.GetOnDemandConverter(TDataType(from), TDataType(to));
}

// What became of a value: the status, and the value when one was stored.
struct Outcome {
    TConvertStatus Status;
    std::string Value;
    bool operator==(const Outcome&) const = default;
};
// Lets the test library print an Outcome when a comparison fails.
std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
    return out << "status " << static_cast<int>(outcome.Status) << ", " << outcome.Value;
}

// Names for the two values of IgnoreConvertErrors. With "12.7" to an integer, strict stores
// nothing and lenient stores 12, and both report csFractionTruncated.
constexpr bool strict = false, lenient = true;
// Stands for a destination the converter has not written to.
const std::string untouched = "-";

// Tests often fill these by position, as in {lenient, 10, 1} for the mode, length and scale, so
// the order of the fields matters.
struct Options {
    bool Ignore = strict;
    int Length = 0;  // 0: plenty for texts and bytes, no precision for decimals
    int Scale = 0;
    int SourceScale = 0;
    std::string_view Format = "";
    int SourceOffset = 0;
    int DestOffset = 0;
};

// Runs one conversion and describes its result. An object may serve many conversions, as each sets
// up its own info and destination.
class Converter {
public:
    // `value` is what Source points at; texts and bytes come as string_view.
    template <class T> Outcome Run(TDataType from, const T& value, TDataType to, const Options& options = {}) {
        constexpr bool isSlice = std::is_same_v<T, std::string_view>;
        TValueConvertInfo info;
        info.Memory = &memory_;
        info.Source = &value;
        // For these three types Source points at the characters themselves. For the other types
        // given as string_view, such as memos and heap strings, it points at the string_view,
        // which refers to the characters.
        if constexpr (isSlice) {
            if (from == dtString || from == dtBytes || from == dtGuid) info.Source = value.data();
            info.SourceLen = static_cast<int>(value.size());
        }
        info.SourceScale = options.SourceScale;
        info.SourceOffset = options.SourceOffset;
        info.DestOffset = options.DestOffset;
        info.IgnoreConvertErrors = options.Ignore;
        info.Format = options.Format;
        // A length of 0 means no limit on precision for a decimal, so it must pass unchanged;
        // other types get 100 instead.
        const bool isDecimal = to == dtBCD || to == dtFMTBCD;
        info.DestLen = options.Length != 0 || isDecimal ? options.Length : 100;
        info.DestScale = options.Scale;

        // 200 bytes hold the default of 100 UTF-16 units. The pattern 0x55 shows later whether the
        // converter has written here.
        char buffer[200];
        std::memset(buffer, 0x55, sizeof buffer);
        // The same mark for types whose value lies elsewhere: the converter replaces this
        // string_view by one that refers to the stored bytes.
        std::string_view slice("\x55");
        Variant variant;
        const bool isHeap = to == dtHeapString || to == dtHeapVarBytes || to == dtMemo || to == dtWideMemo || to == dtBlob;
        // A Variant and a heap value need a real object to be assigned to, whereas the remaining
        // types are written as raw bytes into the buffer.
        info.Dest = to == dtVariant ? static_cast<void*>(&variant) : isHeap ? static_cast<void*>(&slice) : buffer;

        const auto* converter = Find(from, to);
        // This text equals no expected value, so a missing pair fails its test instead of calling
        // through a null pointer.
        if (!converter) return {csSuccess, "no converter"};
        const auto status = converter->Converter(info);
        if (to == dtVariant) return {status, variant.ToText()};
        if (isHeap) return {status, slice == "\x55" ? untouched : std::string(slice)};
        // Two bytes are checked because a lenient conversion may write only part of a value:
        // 55000001 has the mark in its last byte but not in its first. An expected value with 0x55
        // in both places would look untouched. Show gets the length the converter has put into
        // DestLen, not the one asked for.
        return {status,
                static_cast<unsigned char>(buffer[3]) == 0x55 && buffer[0] == 0x55 ? untouched : Show(to, buffer, info.DestLen)};
    }

private:
    // Copies the bytes because the buffer need not be aligned for T.
    template <class T> static T Load(const char* from) {
        T value;
        std::memcpy(static_cast<void*>(&value), from, sizeof value);
        return value;
    }
    // Turns the raw bytes into text by type, so that expected values can be written as strings.
    static std::string Show(TDataType type, const char* value, int length) {
        switch (type) {
            case dtInt32:
            case dtDate:
            case dtTime:
                return std::to_string(Load<std::int32_t>(value));
            case dtInt64:
                return std::to_string(Load<std::int64_t>(value));
            case dtFloat:
            case dtDateTime:
                return FloatToText(Load<double>(value), 0);
            case dtBCD:
                // Units are ten-thousandths, so 1.5 is shown as 15000.
                return std::to_string(Load<Currency>(value).Units);
            case dtFMTBCD:
                return BcdToText(Load<TBcd>(value));
            case dtSQLTimeStamp:
            case dtSQLTimeStampOffset:
                // A stamp with an offset begins with a plain one, and only that part is read here,
                // so its zone does not appear in the result.
                return FormatDateTime("yyyy-mm-dd hh:nn:ss.zzzzzz", FieldsOf(Load<TSQLTimeStamp>(value)));
            case dtString:
            case dtGuid:
                return {value, static_cast<std::size_t>(length)};
            case dtWideString: {
                // The length of a wide string counts UTF-16 units, which is why the copy takes
                // twice as many bytes.
                std::u16string text(static_cast<std::size_t>(length), u'\0');
                std::memcpy(text.data(), value, text.size() * 2);
                return EncodeUtf8(text);
            }
            case dtBytes:
                return BytesToHex(AsBytes({value, static_cast<std::size_t>(length)}));
            case dtVarBytes:
                // The first two bytes hold the length and the data follows them.
                return BytesToHex(AsBytes({value + 2, Load<std::uint16_t>(value)}));
            default:
                return "?";
        }
    }
    // Holds the bytes of heap values, which therefore stay valid as long as this object. Run
    // copies them into the Outcome anyway.
    Arena memory_;
};

// "Z", "S", "G": the size converters for length (and, in the decimals, scale).
const std::pair<int, const char*> table[] = {
    {26, "7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {7, "26 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {11, "26 7 8 12 9 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {8, "26 7 11 9 12 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {12, "26 7 11 8 9 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {9, "26 7 11 8 12 13 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {13, "26 7 11 8 12 9 10 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {10, "26 7 11 8 12 9 13 14 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {14, "26 7 11 8 12 9 13 10 15 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {15, "26 7 11 8 12 9 13 10 14 16 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {16, "26 7 11 8 12 9 13 10 14 15 18 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {18, "26 7 11 8 12 9 13 10 14 15 16 17 19Z 20Z 1 2 3 4 27 28 30 34"},
    {17, "26 7 11 8 12 9 13 10 14 15 16 18 19Z 20Z 1 2 3 4 27 28 30 34"},
    {19, "26 7 11 8 12 9 13 10 14 15 16 18 17 19S 20S 1 2 3 4 27 28 30 34"},
    {20, "26 7 11 8 12 9 13 10 14 15 16 18 17 19S 20S 1 2 3 4 27 28 30 34"},
    {21, "23 24 25 1 2 3 4 27 28 30 34"},
    {22, "23 24 25 1 2 3 4 27 28 30 34"},
    {23, "21 22 24 25 1 2 3 4 27 28 30 34"},
    {24, "21 22 23 25 1 2 3 4 27 28 30"},
    {25, "21 22 23 24 1 2 3 4 27 28 30"},
    {1, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3S 4S 32 33 27S 28S 30S 34 39G"},
    {3, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3S 4S 32 33 27D 28D 30D 34 39G"},
    {2, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3S 4S 32 33 27S 28S 30S 34 39G"},
    {4, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3S 4S 32 33 27D 28D 30D 34 39G"},
    {32, "26 7 11 8 12 9 13 10 14 15 16 18 17 19 20 21 22 23 24 25 1 2 3 4 33 27 28 29 30"},
    {33, "26 7 11 8 12 9 13 10 14 15 16 18 17 19 20 21 22 23 24 25 1 2 3 4 32 27 28 29 30"},
    {31, "26 7 11 8 12 9 13 10 14 15 16 18 17 19 20 21 22 23 24 25 1 2 3 4 32 33 27 28 30 34"},
    {27, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3H 4H 27S 28S 29S 30S 34 31 39G"},
    {28, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3H 4H 27S 28S 29S 30S 34 31 39G"},
    {29, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3H 4H 27S 28S 29S 30S 34 31 39G"},
    {30, "26 7 11 8 12 9 13 10 14 15 16 18 17 19Z 20Z 21 22 23 24 25 1S 2S 3H 4H 27S 28S 29S 30S 34 31 39G"},
    {34, "26 7 11 8 12 9 13 10 14 15 16 18 17 19 20 21 22 23 1 2 3 4 27 28 30"},
    {39, "1G 2G 3G 4G 27G 28G 30G"},
};

// Goes through the table and checks that each pair has a converter, the right length and scale
// functions and the right way back. Comparing the number of pairs at the end also catches a
// registered converter that the table does not name.
TEST(Converters, CoverEveryPairOnce) {
    // What each letter makes of a length of 10: S keeps it, D doubles it, H halves it and Z gives
    // no fixed length. G is always 38, a GUID as text: 32 digits, 4 hyphens and 2 braces.
    const std::map<char, int> lengths = {{'S', 10}, {'Z', 0}, {'G', 38}, {'D', 20}, {'H', 5}};  // of a length of 10
    std::set<std::pair<int, int>> expected;
    for (const auto& [from, targets] : table) {
        for (const auto target : SplitText(targets, " ")) {
            // atoi stops at the first character that is no digit, so "19Z" gives 19.
            const int to = std::atoi(target.data());
            expected.emplace(from, to);
            const auto* converter = Find(from, to);
            ASSERT_TRUE(converter) << from << " to " << to;
            // For an entry without a letter the last character is a digit, which is not among the
            // keys, so no length converter is expected.
            const auto length = lengths.find(target.back());
            ASSERT_EQ(converter->LengthConverter != nullptr, length != lengths.end()) << from << " to " << to;
            if (length != lengths.end()) {
                EXPECT_EQ(converter->LengthConverter(10), length->second) << from << " to " << to;
            }
            // Only the decimals, 19 and 20, have a scale, and only where the pair has a length
            // converter at all.
            EXPECT_EQ(converter->ScaleConverter != nullptr, length != lengths.end() && (to == 19 || to == 20));
            if (const auto* back = Find(to, from)) {
                // BackConverter has to be the function registered for the opposite direction. The
                // way back from a currency amount to a decimal is the exception: it names the
                // plain float conversion, not the one that forgives small errors.
                const auto* given = from == dtBCD && to == dtCurrency ? Find(dtFloat, dtBCD) : back;  // has no noise to lose
                EXPECT_EQ(given->Converter, converter->BackConverter);
            }
        }
    }
    // The set holds each pair once, so equal sizes mean that the registered list has neither a
    // pair the table lacks nor a duplicate.
    EXPECT_EQ(expected.size(), GetDataConverters().size());
}

// Every integer type to every other, at the limits of all of them, against 128-bit arithmetic.
template <class From, class To> void TestIntegers(TDataType from, TDataType to) {
    Converter converter;
    std::vector<__int128> values = {0, 1, -1};
    // Takes plus and minus each power of two and both neighbours: for 7 bits 127, 128 and 129 as
    // well as -129, -128 and -127. The values around 2^64 fit no 64-bit type, hence the wider
    // arithmetic.
    for (const int bits : {7, 8, 15, 16, 31, 32, 63, 64}) {
        for (const int step : {-1, 0, 1}) {
            values.push_back((__int128{1} << bits) + step);
            values.push_back(-(__int128{1} << bits) + step);
        }
    }
    const __int128 low = std::numeric_limits<To>::min(), high = std::numeric_limits<To>::max();
    for (const auto value : values) {
        // A value the source type cannot hold would change in the cast below and test something
        // else.
        if (value < std::numeric_limits<From>::min() || value > std::numeric_limits<From>::max()) continue;
        for (const bool ignore : {strict, lenient}) {
            const auto source = static_cast<From>(value);
            // 42 marks a destination that was not written; the check below expects it after a
            // strict failure.
            auto dest = To{42};
            TValueConvertInfo info{.Source = &source, .Dest = &dest, .IgnoreConvertErrors = ignore};
            const auto status = Find(from, to)->Converter(info);
            const bool fits = value >= low && value <= high;
            // The status is the same in both modes; only what is stored differs. The plus sign
            // turns 8-bit types into int, which would otherwise be printed as characters.
            EXPECT_EQ(status, fits ? csSuccess : csValueOutOfRange) << from << " to " << to << ": " << +source;
            // A lenient conversion stores the limit that is nearer: 300 to an unsigned byte gives
            // 255 and -1 gives 0.
            const __int128 expected = fits ? value : !ignore ? 42 : value < low ? low : high;
            EXPECT_TRUE(dest == expected) << from << " to " << to << ": " << +source << " gave " << +dest;
        }
    }
}

// Leaves out the type itself, because there is no converter from an integer type to the same type
// and Find would return null.
template <class From> void TestIntegersFrom(TDataType from) {
    if (from != dtInt8) TestIntegers<From, std::int8_t>(from, dtInt8);
    if (from != dtUInt8) TestIntegers<From, std::uint8_t>(from, dtUInt8);
    if (from != dtInt16) TestIntegers<From, std::int16_t>(from, dtInt16);
    if (from != dtUInt16) TestIntegers<From, std::uint16_t>(from, dtUInt16);
    if (from != dtInt32) TestIntegers<From, std::int32_t>(from, dtInt32);
    if (from != dtUInt32) TestIntegers<From, std::uint32_t>(from, dtUInt32);
    if (from != dtInt64) TestIntegers<From, std::int64_t>(from, dtInt64);
    if (from != dtUInt64) TestIntegers<From, std::uint64_t>(from, dtUInt64);
}

TEST(Converters, NeverCutIntegers) {
    TestIntegersFrom<std::int8_t>(dtInt8);
    TestIntegersFrom<std::uint8_t>(dtUInt8);
    TestIntegersFrom<std::int16_t>(dtInt16);
    TestIntegersFrom<std::uint16_t>(dtUInt16);
    TestIntegersFrom<std::int32_t>(dtInt32);
    TestIntegersFrom<std::uint32_t>(dtUInt32);
    TestIntegersFrom<std::int64_t>(dtInt64);
    TestIntegersFrom<std::uint64_t>(dtUInt64);
}

TEST(Converters, TurnTextsAndFloatsIntoNumbers) {
    using namespace std::string_view_literals;
    // Lenient texts beyond the range usually give the nearest limit, but 1e30 gives 0. With a
    // precision of 4 and a scale of 2, 123.456 has too many whole digits and becomes 99.99, the
    // largest number of that shape; with 5 and 2 it is only cut to 123.45. Too many decimal places
    // for the scale are csInvalidValueScale, too many for the fixed four of dtBCD are
    // csFractionTruncated.
    const struct {
        std::string_view Text;
        TDataType To;
        Options With;
        Outcome Expected;
    } texts[] = {
        {" 42 ", dtInt32, {}, {csSuccess, "42"}},
        {"0x1F", dtInt32, {}, {csSuccess, "31"}},
        {"1e3", dtInt32, {}, {csSuccess, "1000"}},
        {"12.7", dtInt32, {}, {csFractionTruncated, untouched}},
        {"12.7", dtInt32, {lenient}, {csFractionTruncated, "12"}},
        {"-3e9", dtInt32, {lenient}, {csValueOutOfRange, "-2147483648"}},
        {"-3000000000.5", dtInt32, {lenient}, {csValueOutOfRange, "-2147483648"}},
        {"1e30", dtInt32, {lenient}, {csValueOutOfRange, "0"}},
        {"9223372036854775807", dtInt64, {}, {csSuccess, "9223372036854775807"}},
        {"9223372036854775808", dtInt64, {}, {csValueOutOfRange, untouched}},
        {"abc", dtInt32, {lenient}, {csInvalidIntegerValue, "0"}},
        {"1,5", dtFloat, {}, {csInvalidNumericValue, untouched}},
        {"1.5", dtBCD, {}, {csSuccess, "15000"}},
        {"1.23456", dtBCD, {}, {csFractionTruncated, untouched}},
        {"-1.23456", dtBCD, {lenient}, {csFractionTruncated, "-12345"}},
        {"12.34", dtBCD, {.Length = 10, .Scale = 1}, {csInvalidValueScale, untouched}},
        {"-12.34", dtBCD, {lenient, 10, 1}, {csInvalidValueScale, "-123000"}},
        {"12345678901234567890", dtBCD, {lenient}, {csValueOutOfRange, "9223372036854775807"}},
        {"123.456", dtFMTBCD, {lenient, 5, 2}, {csInvalidValueScale, "123.45"}},
        {"123.456", dtFMTBCD, {lenient, 4, 2}, {csValueOutOfRange, "99.99"}},
        {"-123", dtFMTBCD, {lenient, 2, 0}, {csValueOutOfRange, "-99"}},
        {"1000", dtFMTBCD, {.Length = 1}, {csSuccess, "1000"}},
    };
    Converter converter;
    for (const auto& [text, to, with, expected] : texts) {
        EXPECT_EQ(converter.Run(dtString, text, to, with), expected) << text << " to " << to;
        // The same text as a memo must give the same result, although its source is passed in
        // another way.
        EXPECT_EQ(converter.Run(dtMemo, text, to, with), expected) << text << " to " << to;
    }

    // 2^63 is one above the largest 64-bit integer, while -2^63 is the smallest and fits. As text,
    // 1234.5 needs six characters: with room for five only the fraction is lost, with room for
    // three the whole part does not fit either, which is csValueOverflow. For 1e15 the decimal
    // gets the whole part of its limit, 922337203685477, where a text gets the limit to the last
    // digit. Unlike a text, -3e9 - 0.5 reports its fraction and not the range.
    const struct {
        double Number;
        TDataType To;
        Options With;
        Outcome Expected;
    } numbers[] = {
        {-12.9, dtInt32, {lenient}, {csFractionTruncated, "-12"}},
        {-3e9 - 0.5, dtInt32, {lenient}, {csFractionTruncated, "-2147483648"}},
        {0x1p63, dtInt64, {}, {csValueOutOfRange, untouched}},
        {-0x1p63, dtInt64, {}, {csSuccess, "-9223372036854775808"}},
        {std::nan(""), dtInt64, {lenient}, {csFractionTruncated, "0"}},
        {19.99, dtFMTBCD, {}, {csSuccess, "19.99"}},
        {0.1, dtBCD, {}, {csSuccess, "1000"}},
        {-1.23456, dtBCD, {lenient}, {csFractionTruncated, "-12345"}},
        {1e15, dtBCD, {lenient}, {csValueOutOfRange, "9223372036854770000"}},
        {0.1 + 0.2, dtString, {}, {csSuccess, "0.30000000000000004"}},
        {1234.5, dtString, {.Length = 5}, {csFractionTruncated, untouched}},
        {1234.5, dtString, {.Length = 3}, {csValueOverflow, untouched}},
        {1.5, dtBytes, {}, {csSuccess, "000000000000f83f"}},
        {1.5, dtVariant, {}, {csSuccess, "1.5"}},
        {std::numeric_limits<double>::infinity(), dtFMTBCD, {}, {csValueOutOfRange, untouched}},
    };
    for (const auto& [number, to, with, expected] : numbers) {
        EXPECT_EQ(converter.Run(dtFloat, number, to, with), expected) << number << " to " << to;
    }

    // A decimal of 25 digits is too large for a 64-bit integer, and this converter raises an
    // exception instead of returning a status.
    TBcd huge;
    TryTextToBcd("1234567890123456789012345", huge);
    EXPECT_THROW(converter.Run(dtFMTBCD, huge, dtInt64), EConvertError);
}

// Digits behind the fourth place come from the binary form of an amount, but belong to any other number.
TEST(Converters, TakeAmountsWithoutTheirBinaryNoise) {
    // 1.23450005 is off by a small part of a ten-thousandth and is taken as 1.2345. In 1.23455
    // half a ten-thousandth is left over, which counts as a real fraction. The same small excess
    // in a plain float is reported.
    EXPECT_EQ(Converter().Run(dtCurrency, 1.23450005, dtBCD), (Outcome{csSuccess, "12345"}));
    EXPECT_EQ(Converter().Run(dtCurrency, 1.23455, dtBCD), (Outcome{csFractionTruncated, untouched}));
    EXPECT_EQ(Converter().Run(dtFloat, 1.23450005, dtBCD), (Outcome{csFractionTruncated, untouched}));
}

TEST(Converters, KeepDatesAndTheirMicroseconds) {
    Converter converter;
    // The last field counts microseconds. Fields that are not given are zero, so the second stamp
    // is the start of its day.
    const TSQLTimeStamp stamp{2024, 3, 5, 10, 20, 30, 123456}, midnight{2024, 3, 5};
    const std::string text = "2024-03-05 10:20:30";
    // The scale of the source sets how many decimals of a second the text shows.
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, stamp, dtString, {.SourceScale = 6}), (Outcome{csSuccess, text + ".123456"}));
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, midnight, dtString), (Outcome{csSuccess, "2024-03-05 00:00:00"}));
    // A stamp with a time of day loses it as a date, so strict refuses while lenient keeps the
    // day.
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, stamp, dtDate), (Outcome{csDataTruncated, untouched}));
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, stamp, dtDate, {lenient}), (Outcome{csDataTruncated, "738950"}));  // toordinal()
    // 10:20:30.123 is 37,230 seconds and 123 milliseconds. The remaining 456 microseconds have no
    // place in a time, hence the status.
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, stamp, dtTime, {lenient}), (Outcome{csDataTruncated, "37230123"}));
    // 2023 was no leap year, so this day does not exist.
    EXPECT_EQ(converter.Run(dtSQLTimeStamp, TSQLTimeStamp{2023, 2, 29}, dtDate),
              (Outcome{csInvalidSQLTimeStampValue, untouched}));
    // Dates count days with 1 for 0001-01-01, so 0 is invalid; 693594 is the day on which a
    // DateTime of 0 falls.
    EXPECT_EQ(converter.Run(dtDate, std::int32_t{693594}, dtString), (Outcome{csSuccess, "1899-12-30"}));
    EXPECT_EQ(converter.Run(dtDate, std::int32_t{0}, dtDateTime), (Outcome{csInvalidDateTimeValue, untouched}));
    // A dtDateTime counts milliseconds from day 0, so 5000 is five seconds into that day: a valid
    // time, but no date for a stamp.
    EXPECT_EQ(converter.Run(dtDateTime, 5000.0, dtTime), (Outcome{csSuccess, "5000"}));  // a day count has a day 0
    EXPECT_EQ(converter.Run(dtDateTime, 5000.0, dtSQLTimeStamp), (Outcome{csInvalidDateTimeValue, untouched}));
    // Unlike the stamp above, a text with a time of day stores its date even in strict mode and
    // only reports the loss.
    EXPECT_EQ(converter.Run(dtHeapString, std::string_view("2024-03-05 10:20"), dtDate), (Outcome{csDataTruncated, "738950"}));

    // A time longer than a day goes on to the next, and a text that is a time alone is one on 1899-12-30.
    EXPECT_EQ(converter.Run(dtTime, std::int32_t{90000000}, dtSQLTimeStamp), (Outcome{csSuccess, "1899-12-31 01:00:00.000000"}));
    // So many days lie beyond the last year that a stamp can express.
    EXPECT_EQ(converter.Run(dtDate, std::numeric_limits<std::int32_t>::max(), dtSQLTimeStamp),
              (Outcome{csInvalidDateTimeValue, untouched}));
    EXPECT_EQ(converter.Run(dtString, std::string_view("10:20"), dtSQLTimeStamp),
              (Outcome{csSuccess, "1899-12-30 10:20:00.000000"}));
    // A text with only a date has the time 0.
    EXPECT_EQ(converter.Run(dtString, std::string_view("2024-03-05"), dtTime), (Outcome{csSuccess, "0"}));

    // Reads a text with the given format; an empty one stands for year, month and day as in the
    // cases below.
    const auto parse = [&](std::string_view source, std::string_view format) {
        return converter.Run(dtHeapString, source, dtSQLTimeStamp, {.Format = format});
    };
    // The fraction is read although the format names none, and .5 means 500,000 microseconds.
    EXPECT_EQ(parse("05.03.2024 10:20:30.5", "dd.mm.yyyy hh:nn:ss"), (Outcome{csSuccess, text + ".500000"}));
    EXPECT_EQ(parse("2024-03-05 10:20:30.000001", ""), (Outcome{csSuccess, text + ".000001"}));
    // Anything left over behind a valid stamp makes the whole text invalid.
    EXPECT_EQ(parse("2024-03-05 10:20:30 x", ""), (Outcome{csInvalidDateTimeValue, untouched}));

    // 10:00 in a zone two hours east of UTC is 09:30 half an hour west of there.
    const int offset = GetUtcOffsetSeconds();
    // This offset holds for the whole process, so the old one is put back at the end. EXPECT goes
    // on after a failure, so a failed check in between does not prevent that.
    SetUtcOffsetSeconds(90 * 60);
    const TSQLTimeStampOffset zoned{{2024, 3, 1, 0, 10, 0, 5}, 2, 0};
    // 00:10 at two hours east is 22:10 UTC on the day before, and 90 minutes more give 23:40. The
    // date goes back over the end of February in a leap year.
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, zoned, dtSQLTimeStamp), (Outcome{csSuccess, "2024-02-29 23:40:00.000005"}));
    // As text the stamp keeps its own zone and is not moved to the local one.
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, zoned, dtString), (Outcome{csSuccess, "2024-03-01 00:10:00 +02:00"}));
    // A stamp without a date is a time alone, and its zone is taken into account all the same.
    const TSQLTimeStampOffset time{{0, 0, 0, 10}, 2, 0};
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, time, dtTime), (Outcome{csSuccess, "34200000"}));  // 9:30
    // An offset of -15 hours is accepted: 00:10 becomes 15:10 UTC and 16:40 here. 75 minutes are
    // not valid, and the lenient result is the same as with 2 hours and no minutes.
    const TSQLTimeStampOffset farWest{{2024, 3, 1, 0, 10}, -15, 0}, odd{{2024, 3, 1, 0, 10}, 2, 75};
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, farWest, dtSQLTimeStamp), (Outcome{csSuccess, "2024-03-01 16:40:00.000000"}));
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, odd, dtSQLTimeStamp), (Outcome{csInvalidSQLTimeStampValue, untouched}));
    EXPECT_EQ(converter.Run(dtSQLTimeStampOffset, odd, dtSQLTimeStamp, {lenient}),
              (Outcome{csInvalidSQLTimeStampValue, "2024-02-29 23:40:00.000000"}));
    // The bytes of the structure serve as a blob. Lenient stores the stamp although its offset is
    // invalid, and reports the error.
    const std::string_view image(reinterpret_cast<const char*>(&odd), sizeof odd);
    EXPECT_EQ(converter.Run(dtBlob, image, dtSQLTimeStampOffset, {lenient}),
              (Outcome{csInvalidSQLTimeStampValue, "2024-03-01 00:10:00.000000"}));
    SetUtcOffsetSeconds(offset);
}

TEST(Converters, CutTextsAndBytesOnlyWhenErrorsAreIgnored) {
    Converter converter;
    // The text has 1 + 2 + 3 + 4 = 10 bytes in UTF-8 and 1 + 1 + 1 + 2 = 5 units in UTF-16. The
    // lengths below are chosen to fall inside a character.
    const std::string_view text = "aé€😀", guid = "{00112233-4455-6677-8899-aabbccddeeff}";
    EXPECT_EQ(converter.Run(dtString, text, dtString, {.Length = 5}), (Outcome{csStringTruncated, untouched}));
    // Five bytes would end within the third character, so the cut moves back to the three bytes
    // before it.
    EXPECT_EQ(converter.Run(dtString, text, dtHeapString, {lenient, 5}), (Outcome{csStringTruncated, "aé"}));
    // Four units would split the surrogate pair of the last character, so only three are kept;
    // five hold the whole text.
    EXPECT_EQ(converter.Run(dtString, text, dtWideString, {lenient, 4}), (Outcome{csStringTruncated, "aé€"}));
    EXPECT_EQ(converter.Run(dtString, text, dtWideString, {.Length = 5}), (Outcome{csSuccess, std::string(text)}));
    // A length of -1 sets no limit.
    EXPECT_EQ(converter.Run(dtString, text, dtMemo, {.Length = -1}), (Outcome{csSuccess, std::string(text)}));
    // Bytes have no characters to protect, so the cut may fall in the middle of one.
    EXPECT_EQ(converter.Run(dtMemo, text, dtBytes, {lenient, 2}), (Outcome{csBinaryTruncated, "61c3"}));
    // Zeros at the end of the bytes do not become part of the text.
    EXPECT_EQ(converter.Run(dtBytes, std::string_view("AB\0\0", 4), dtString), (Outcome{csSuccess, "AB"}));
    EXPECT_EQ(converter.Run(dtBytes, std::string_view("\1\0\0\0", 4), dtInt32), (Outcome{csSuccess, "1"}));
    EXPECT_EQ(converter.Run(dtBytes, std::string_view("\1\0\0", 3), dtInt32), (Outcome{csInvalidBinaryValue, untouched}));
    // Only the three given bytes are copied over the marked destination, which explains the 0x55
    // on top.
    EXPECT_EQ(converter.Run(dtBytes, std::string_view("\1\0\0", 3), dtInt32, {lenient}),
              (Outcome{csInvalidBinaryValue, std::to_string(0x55000001)}));  // the last byte stays
    // Here a blob that is too short is not copied in part; the date of day 0 of DateTime is
    // stored: 693594 days of 86,400,000 milliseconds.
    EXPECT_EQ(converter.Run(dtBlob, std::string_view("\1\0\0", 3), dtDateTime, {lenient}),
              (Outcome{csInvalidBlobValue, "59926521600000"}));  // 1899-12-30
    EXPECT_EQ(converter.Run(dtGuid, guid, dtVarBytes), (Outcome{csSuccess, "00112233445566778899aabbccddeeff"}));
    // The braces may be missing in the text, but the stored GUID has them.
    EXPECT_EQ(converter.Run(dtString, guid.substr(1, 36), dtGuid), (Outcome{csSuccess, std::string(guid)}));
    EXPECT_EQ(converter.Run(dtString, std::string_view("123"), dtGuid), (Outcome{csInvalidGUIDValue, untouched}));
    EXPECT_EQ(converter.Run(dtGuid, guid, dtBytes, {.Length = 8}), (Outcome{csBinaryTruncated, untouched}));
    // Half a GUID would be meaningless, so the eight bytes are filled with zeros instead of its
    // beginning.
    EXPECT_EQ(converter.Run(dtGuid, guid, dtBytes, {lenient, 8}), (Outcome{csBinaryTruncated, "0000000000000000"}));
}

TEST(Converters, ReadVariantsWithoutRaising) {
    Converter converter;
    EXPECT_EQ(converter.Run(dtVariant, Variant("12"), dtInt32), (Outcome{csSuccess, "12"}));
    EXPECT_EQ(converter.Run(dtVariant, Variant("x"), dtInt32), (Outcome{csInvalidIntegerValue, untouched}));
    // Five billion is too large for 32 bits.
    EXPECT_EQ(converter.Run(dtVariant, Variant(5'000'000'000), dtInt32), (Outcome{csValueOutOfRange, untouched}));
    // Null is no integer, but as a text it is simply empty.
    EXPECT_EQ(converter.Run(dtVariant, Variant(Variant::NullValue()), dtInt32), (Outcome{csInvalidIntegerValue, untouched}));
    EXPECT_EQ(converter.Run(dtVariant, Variant(Variant::NullValue()), dtHeapString), (Outcome{csSuccess, ""}));
    EXPECT_EQ(converter.Run(dtVariant, Variant(1.25), dtBCD), (Outcome{csSuccess, "12500"}));
    // A day and a half after 1899-12-30 is noon of the next day; the date keeps the day and the
    // status reports the lost hours.
    EXPECT_EQ(converter.Run(dtVariant, Variant(DateTime{1.5}), dtDate, {lenient}), (Outcome{csDataTruncated, "693595"}));
    // 258 is 0x0102, stored with the lowest byte first.
    EXPECT_EQ(converter.Run(dtVariant, Variant(std::int32_t{258}), dtBytes), (Outcome{csSuccess, "02010000"}));
}

TEST(Converters, TakeOnlyTheWholePartOfADecimalForABoolean) {
    // The units are ten-thousandths: 5000 is 0.5, whose whole part 0 is false, and 15000 is 1.5,
    // which is true. True is stored as -1, and a lost fraction is reported in both cases.
    for (const auto& [units, status, expected] : {std::tuple{5000, csFractionTruncated, 0},
                                                  {15000, csFractionTruncated, -1},
                                                  {-10000, csSuccess, -1},
                                                  {0, csSuccess, 0}}) {
        const Currency value{units};
        std::int16_t flag = 42;
        TValueConvertInfo info{.Source = &value, .Dest = &flag, .IgnoreConvertErrors = true};
        EXPECT_EQ(Find(dtBCD, dtBoolean)->Converter(info), status) << units;
        EXPECT_EQ(flag, expected) << units;
    }
}

// A length of -1 goes up to the closing zero, where the text keeps its width.
TEST(Converters, FindTheEndOfATextThatHasNoLength) {
    Arena memory;
    for (const auto& [from, to, expected] :
         {std::tuple{dtString, dtHeapString, "abc"}, {dtGuid, dtHeapString, "abc"}, {dtString, dtHeapWideString, ""}}) {
        std::string_view stored;
        // The text behind the zero would appear in the result if the converter read too far. When
        // the width changes, a length of -1 yields nothing, as the last case expects.
        TValueConvertInfo info{.Memory = &memory, .Source = "abc\0what follows", .SourceLen = -1, .Dest = &stored, .DestLen = 20};
        EXPECT_EQ(Find(from, to)->Converter(info), csSuccess);
        EXPECT_EQ(stored, expected) << from << " to " << to;
    }
}

// At an offset, texts end with what is written, and blobs keep the rest.
TEST(Converters, WriteAtAnOffset) {
    Arena memory;
    const struct {
        TDataType From, To;
        int Offset;
        const char* Expected;
        // The value expected in DestLen afterwards: the position behind what was written, not the
        // size of the whole. With two bytes written at 2 it is 4, even if "ef" still follows. An
        // offset of 9 in six bytes is moved to the end, so the text grows to 8; an offset of 0
        // replaces everything.
        int End;
    } cases[] = {{dtString, dtMemo, 2, "abXYef", 4},     {dtBytes, dtBlob, 2, "abXYef", 4},
                 {dtString, dtHeapString, 2, "abXY", 4}, {dtString, dtMemo, 5, "abcdeXY", 7},
                 {dtString, dtMemo, 9, "abcdefXY", 8},   {dtString, dtMemo, 0, "XY", 2}};
    for (const auto& test : cases) {
        std::string_view stored = "abcdef";
        // The heap string needs a limit to fit into, whereas 0 leaves a memo or blob without one.
        const int room = test.To == dtHeapString ? 20 : 0;
        TValueConvertInfo info{
            .Memory = &memory, .Source = "XY", .SourceLen = 2, .Dest = &stored, .DestOffset = test.Offset, .DestLen = room};
        EXPECT_EQ(Find(test.From, test.To)->Converter(info), csSuccess);
        EXPECT_EQ(stored, test.Expected) << test.To << " at " << test.Offset;
        // DestLen goes in as the room and comes out as the end of the written part.
        EXPECT_EQ(info.DestLen, test.End);
    }
}

// The source's offset counts what is written, but a memo is read from there. Other values have no parts.
TEST(Converters, ReadFromAnOffset) {
    using namespace std::string_view_literals;
    Converter converter;
    const Options second{.SourceOffset = 1};
    // The offset counts units of the destination: one UTF-16 unit skips the first character, which
    // has two bytes in the source.
    EXPECT_EQ(converter.Run(dtString, "é€a"sv, dtWideString, second), (Outcome{csSuccess, "€a"}));
    // Counted in bytes here, so reading starts with the upper half of the first character.
    EXPECT_EQ(converter.Run(dtWideMemo, "a\0b\0"sv, dtBytes, second), (Outcome{csSuccess, "006200"}));
    EXPECT_EQ(converter.Run(dtMemo, "x42"sv, dtInt32, second), (Outcome{csSuccess, "42"}));
    // A plain string is converted whole: had the offset been used, the result would be 2.
    EXPECT_EQ(converter.Run(dtString, "42"sv, dtInt32, second), (Outcome{csSuccess, "42"}));
    EXPECT_EQ(converter.Run(dtBytes, "\7\0\0\0"sv, dtInt32, second), (Outcome{csSuccess, "7"}));
    EXPECT_EQ(converter.Run(dtInt32, std::int32_t{42}, dtString, second), (Outcome{csSuccess, "42"}));
    // Neither offset applies to an integer, which is always written as its four bytes.
    EXPECT_EQ(converter.Run(dtInt32, std::int32_t{7}, dtBytes, {.SourceOffset = 1, .DestOffset = 1}),
              (Outcome{csSuccess, "07000000"}));
}

// Parameter values are converted where they lie.
TEST(Converters, ReadTheWholeSourceBeforeTheyWrite) {
    // Source and destination are the same place, aligned because an 8-byte integer is stored in
    // it.
    alignas(8) char place[32] = "1234567890";
    TValueConvertInfo info{.Source = place, .SourceLen = 10, .Dest = place, .DestLen = 30};
    // The eight bytes of the result overwrite most of the ten digits, so the number must be
    // complete before anything is stored.
    EXPECT_EQ(Find(dtString, dtInt64)->Converter(info), csSuccess);
    EXPECT_EQ(LoadLE<std::int64_t>(place), 1234567890);
    // The value moves up by two bytes to make room for its length. Writing that length first would
    // destroy the lowest bytes of the number, which still lie there.
    EXPECT_EQ(Find(dtInt64, dtVarBytes)->Converter(info), csSuccess);
    EXPECT_EQ(LoadLE<std::int64_t>(place + 2), 1234567890);
}

}  // namespace
