/*
 * Checks the conversions between text and numbers: integers, floats, booleans, currency and packed
 * decimals (TBcd). The TryParse functions give an empty optional for text they refuse, while the
 * Parse functions throw. Floats are also written as text and read back, and the decimal tests go
 * through Packed to get their values from text.
 */
#include "runtime/Number.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>

using namespace std::literals;

TEST(Number, Integers) {
    // The prefixes 0x, $ and x mean hexadecimal, & octal and % binary. Sixteen hexadecimal digits
    // fill all 64 bits and are read as signed, so all F gives -1, while a seventeenth significant
    // digit is refused. The text with a zero byte needs its sv suffix: without it the view would
    // already end at that byte.
    const std::pair<std::string_view, std::optional<std::int64_t>> cases[] = {
        {" 42 ", 42},
        {"+7", 7},
        {"-0x1F", -31},
        {"$1f", 31},
        {"x10", 16},
        {"&17", 15},
        {"%101", 5},
        {"0012", 12},
        {"12\0xyz"sv, 12},
        {"9223372036854775807", INT64_MAX},
        {"9223372036854775808", {}},
        {"-9223372036854775808", INT64_MIN},
        {"-9223372036854775809", {}},
        {"$FFFFFFFFFFFFFFFF", -1},
        {"$1FFFFFFFFFFFFFFFF", {}},
        {"", {}},
        {"-", {}},
        {"0x", {}},
        {"--1", {}},
        {"- 1", {}},
        {"1.0", {}},
        {"&8", {}},
        {"\uFF11", {}},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(TryParseInt64(text), value) << text;

    // 255 characters are accepted and 256 are not, even if nearly all are leading zeros.
    EXPECT_EQ(TryParseInt64(std::string(254, '0') + "5"), 5);
    EXPECT_EQ(TryParseInt64(std::string(255, '0') + "5"), std::nullopt);
    EXPECT_EQ(TryParseUInt64("18446744073709551615"), UINT64_MAX);
    EXPECT_EQ(TryParseUInt64("18446744073709551616"), std::nullopt);
    EXPECT_EQ(TryParseUInt64("-5"), std::nullopt);
}

TEST(Number, Floats) {
    const double infinity = std::numeric_limits<double>::infinity();
    // A number too large becomes infinity and one too small becomes 0, even when the exponent
    // itself is huge. The words for infinity and NaN are refused all the same.
    const std::pair<std::string_view, std::optional<double>> cases[] = {
        {" -1.5e3 ", -1500},
        {".5", 0.5},
        {"5.", 5},
        {"+1E+2", 100},
        {"5e-324", 0x1p-1074},
        {"1e400", infinity},
        {"-1e400", -infinity},
        {"1e-400", 0},
        {"0e99999999999", 0},
        {"1e-99999999999", 0},
        {"1e99999999999", infinity},
        {"", {}},
        {".", {}},
        {"e5", {}},
        {"1e", {}},
        {"1,5", {}},
        {"1.2.3", {}},
        {"inf", {}},
        {"nan", {}},
        {"-Infinity", {}},
        {"0x10", {}},
        {"+-1", {}},
        {"1 2", {}},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(TryParseDouble(text), value) << text;
    EXPECT_EQ(TryParseFloat<float>("3.5e38"), std::numeric_limits<float>::infinity());
    // This is 2^64 - 1, which a double would round to 2^64, so the text must not pass through a
    // double.
    EXPECT_EQ(TryParseFloat<long double>("18446744073709551615"), 18446744073709551615.0L);
    // Many digits, but a value like any other.
    EXPECT_EQ(TryParseDouble("0." + std::string(240, '0') + "1e241"), 1);
    // Refused although the value, about 1.1e299, would fit into a double.
    EXPECT_EQ(TryParseDouble(std::string(300, '1')), std::nullopt);
}

TEST(Number, BooleansAndMessages) {
    // A number counts as true unless it is zero; abbreviations and "yes" are refused.
    const std::pair<std::string_view, std::optional<bool>> cases[] = {
        {"TRUE", true}, {" false ", false}, {"-2.5", true}, {"0.0", false}, {"yes", {}}, {"t", {}}, {"", {}},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(TryParseBool(text), value) << text;

    const auto messageOf = [](auto parse) -> std::string {
        try {
            parse("abc");
        } catch (const EConvertError& e) {
            return e.what();
        }
        return "no error";
    };
    EXPECT_EQ(messageOf(ParseInt32), "\"abc\" is an invalid integer");
    EXPECT_EQ(messageOf(ParseDouble), "\"abc\" is an invalid float");
    EXPECT_EQ(messageOf(ParseBool), "\"abc\" is not a valid boolean.");
    // The text is a well-formed integer, but above 2147483647, so the error is one of range.
    EXPECT_THROW(ParseInt32("5000000000"), ERangeError);
}

TEST(Number, ProtocolNumbersAreDigitsOnly) {
    EXPECT_EQ(TryParseDecimal<int>("-12"), -12);
    EXPECT_EQ(TryParseDecimal<std::uint8_t>("255"), 255);
    // Blanks, a plus sign and prefixes are refused here, though TryParseInt64 takes them.
    for (std::string_view text : {"", "256", "-1", "+1", " 1", "1 ", "0x1"})
        EXPECT_FALSE(TryParseDecimal<std::uint8_t>(text)) << text;
}

TEST(Number, FloatText) {
    // The exponent form begins at 1E15, and the choice is made after rounding: 999999999999999.9
    // becomes 1E15 with 15 digits but stays plain in its shortest form. 9007199254740993 is 2^53 +
    // 1, which a double cannot hold, so it already is ...992 before it is written.
    const struct {
        double Value;
        const char* Rounded;   // 15 digits
        const char* Shortest;  // as Python's repr() has the digits
    } cases[] = {
        {0, "0", "0"},
        {-2.5, "-2.5", "-2.5"},
        {0.1 + 0.2, "0.3", "0.30000000000000004"},
        {0.00001, "0.00001", "0.00001"},
        {0.0000015, "1.5E-6", "1.5E-6"},
        {1e14, "100000000000000", "100000000000000"},
        {1e15, "1E15", "1E15"},
        {999999999999999.9, "1E15", "999999999999999.9"},
        {9007199254740993.0, "9.00719925474099E15", "9.007199254740992E15"},
        {123456789012345.67, "123456789012346", "123456789012345.67"},
        {5e-324, "4.94065645841247E-324", "5E-324"},
        {-1.7976931348623157e308, "-1.79769313486232E308", "-1.7976931348623157E308"},
        {std::numeric_limits<double>::infinity(), "Infinity", "Infinity"},
        {-std::numeric_limits<double>::infinity(), "-Infinity", "-Infinity"},
        {std::nan(""), "NaN", "NaN"},
    };
    for (const auto& [value, rounded, shortest] : cases) {
        EXPECT_EQ(FloatToText(value), rounded);
        // 0 asks for as few digits as still read back to the same value.
        EXPECT_EQ(FloatToText(value, 0), shortest);
    }
    // Written by way of a double with 15 digits, this would be 0.100000001490116.
    EXPECT_EQ(FloatToText(0.1f), "0.1");
    EXPECT_EQ(FloatToText(16777216.0f), "16777216");
    const bool isQuadruple = std::numeric_limits<long double>::digits > 64;  // as on ARM
    EXPECT_EQ(FloatToText(1.0L / 3, 0), isQuadruple ? "0.3333333333333333333333333333333333" : "0.33333333333333333334");
}

TEST(Number, EveryFloatReadsBackEqual) {
    std::mt19937_64 random(1);
    // The seed is fixed, so each run tests the same values. Random bits reach all exponents, very
    // small numbers included; infinities and NaN are skipped, since NaN is not even equal to
    // itself.
    for (int i = 0; i < 100000; ++i) {
        const auto value = std::bit_cast<double>(random());
        if (!std::isfinite(value)) continue;
        ASSERT_EQ(TryParseDouble(FloatToText(value, 0)), value);
        const auto single = std::bit_cast<float>(static_cast<std::uint32_t>(random()));
        if (!std::isfinite(single)) continue;
        // No digit count is given: the default text of a float must already be exact, unlike that
        // of a double.
        ASSERT_EQ(TryParseFloat<float>(FloatToText(single)), single);
    }
}

TEST(Number, NarrowingAndRounding) {
    EXPECT_EQ(NarrowTo<std::int16_t>(-32768), -32768);
    EXPECT_THROW(NarrowTo<std::int16_t>(70000), ERangeError);
    // A plain cast would turn -1 into the largest unsigned value.
    EXPECT_THROW(NarrowTo<std::uint64_t>(-1), ERangeError);

    // Halves go to the even neighbour: 2.5 to 2 and -3.5 to -4.
    EXPECT_EQ(RoundToInt64(2.5), 2);
    EXPECT_EQ(RoundToInt64(-3.5), -4);
    EXPECT_EQ(RoundToInt64(-0x1p63L), INT64_MIN);
    EXPECT_EQ(RoundToInt64(9223372036854775807.0L), INT64_MAX);
    // 2^63 is the first value above the range, while -2^63 is still inside it.
    for (long double value : {0x1p63L, 1e300L, std::nanl("")}) EXPECT_THROW(RoundToInt64(value), ERangeError);
}

TEST(Number, CurrencyText) {
    // A unit is a ten-thousandth: 12345 units are 1.2345. Zeros at the end are dropped, so -5000
    // gives -0.5. INT64_MIN has no positive counterpart, so negating it for the sign would
    // overflow.
    const std::pair<std::int64_t, const char*> cases[] = {
        {0, "0"}, {12345, "1.2345"}, {-5000, "-0.5"}, {20000, "2"}, {7, "0.0007"}, {INT64_MIN, "-922337203685477.5808"},
    };
    for (const auto& [units, text] : cases) EXPECT_EQ(CurrencyToText({units}), text);
    EXPECT_EQ(ToCurrency(-922337203685477.5808L).Units, INT64_MIN);
    EXPECT_EQ(ToCurrency(0.1).Units, 1000);
    // 1e15 would need 1e19 units, more than the 9.2e18 that 64 bits hold.
    EXPECT_THROW(ToCurrency(1e15L), ERangeError);
}

namespace {

// A text that is refused fails the test but does not stop it.
TBcd Packed(std::string_view text) {
    TBcd value;
    EXPECT_TRUE(TryTextToBcd(text, value)) << text;
    return value;
}

}  // namespace

TEST(Bcd, FromText) {
    // Precision and Places count the digits as stored, Significant and Fraction leave out zeros
    // that do not matter. "-0012.50" is stored as 1250 with 2 places, so it has precision 4, but 3
    // significant digits and 1 in the fraction. Zero loses its sign.
    const struct {
        std::string Text, Back;
        int Precision, Places, Significant, Fraction;
    } cases[] = {
        {"0", "0", 1, 0, 0, 0},
        {"-0.00", "0", 2, 2, 0, 0},
        {" 1.230 ", "1.23", 4, 3, 3, 2},
        {"-0012.50", "-12.5", 4, 2, 3, 1},
        {"0.0012", "0.0012", 4, 4, 2, 4},
        {"1000", "1000", 4, 0, 1, 0},
        {"1.5e3", "1500", 4, 0, 2, 0},
        {"15E-4", "0.0015", 4, 4, 2, 4},
        {std::string(64, '9'), std::string(64, '9'), 64, 0, 64, 0},
        {"0." + std::string(62, '0') + "1", "0." + std::string(62, '0') + "1", 63, 63, 1, 63},
        {"1.5" + std::string(100, '0'), "1.5", 64, 63, 2, 1},
    };
    for (const auto& [text, back, precision, places, significant, fraction] : cases) {
        const TBcd value = Packed(text);
        EXPECT_EQ(BcdToText(value), back);
        EXPECT_EQ(value.Precision, precision) << text;
        // The number of places is in the low six bits, so it is 63 at most.
        EXPECT_EQ(value.SignSpecialPlaces & 63, places) << text;
        EXPECT_EQ(BcdSignificantDigits(value), significant) << text;
        EXPECT_EQ(BcdFractionDigits(value), fraction) << text;
        EXPECT_EQ(BcdIsInteger(value), fraction == 0) << text;
    }
    // Each byte holds two digits, the first in the high half; an odd last digit is followed by a
    // zero.
    EXPECT_EQ(Packed("12.3").Fraction[0], 0x12);
    EXPECT_EQ(Packed("12.3").Fraction[1], 0x30);

    TBcd value;
    // At most 64 digits fit, 63 of them after the point: 1e64 needs 65, and 1e-64 needs 64 places.
    // Surplus digits are refused when they are not zero, as in the last text, whereas 1.5 with a
    // hundred zeros is accepted above.
    const std::string refused[] = {"",
                                   ".",
                                   "abc",
                                   "1.2.3",
                                   "1e",
                                   "1e1.5",
                                   "--1",
                                   "NaN",
                                   "1e64",
                                   "1e-64",
                                   "1e70000",
                                   std::string(65, '9'),
                                   "0." + std::string(70, '3')};
    for (const std::string& text : refused) EXPECT_FALSE(TryTextToBcd(text, value)) << text;
}

TEST(Bcd, ComparesByValue) {
    const char* ascending[] = {"-100", "-1.5", "-1.25", "0", "0.001", "0.01", "1.2", "1.21", "9", "10"};
    for (std::size_t i = 0; i < std::size(ascending); ++i) {
        for (std::size_t j = 0; j < std::size(ascending); ++j) {
            // The expected sign comes from the positions: for i = 2 and j = 5 it is 0 - 1 = -1.
            EXPECT_EQ(CompareBcd(Packed(ascending[i]), Packed(ascending[j])), (i > j) - (i < j))
                << ascending[i] << " " << ascending[j];
        }
    }
    EXPECT_EQ(CompareBcd(Packed("1.20"), Packed("1.2")), 0);
    EXPECT_EQ(CompareBcd(Packed("-0.0"), TBcd()), 0);
}

TEST(Bcd, NormalizeCutsWithoutRounding) {
    // Places digits stay after the point and Precision - Places before it. -1234.5 with 3 and 1
    // keeps two digits before the point, so the leading 12 is lost and -34.5 remains. The function
    // returns false when a digit other than zero is cut, and 1.99 becomes 1, not 2.
    const struct {
        const char* Text;
        int Precision, Places;
        const char* Result;
        bool IsExact;
    } cases[] = {
        {"12.345", 4, 2, "12.34", false}, {"12.300", 4, 2, "12.3", true}, {"-1234.5", 3, 1, "-34.5", false},
        {"7", 64, 20, "7", true},         {"1.99", 1, 0, "1", false},     {"0.0012345", 3, 5, "0.00123", false},
    };
    for (const auto& [text, precision, places, expected, isExact] : cases) {
        TBcd result;
        EXPECT_EQ(NormalizeBcd(Packed(text), result, precision, places), isExact) << text;
        EXPECT_EQ(BcdToText(result), expected);
    }
    TBcd untouched = Packed("5");
    // A precision above 64 is refused before the result is written.
    EXPECT_FALSE(NormalizeBcd(Packed("1"), untouched, 65, 0));
    EXPECT_EQ(BcdToText(untouched), "5");
}

TEST(Bcd, BytesFromOutsideStayInBounds) {
    TBcd value;
    // A precision of 255 counts as 64, which with 63 places leaves one digit before the point.
    // Later, precision 2 is less than the places, so only two digits are read and both belong to
    // the fraction.
    value.Precision = 255;
    value.SignSpecialPlaces = 63;
    value.Fraction.fill(0x11);
    EXPECT_EQ(BcdToText(value), "1." + std::string(63, '1'));
    value.Precision = 2;
    EXPECT_EQ(BcdToText(value), "0.11");
    EXPECT_EQ(BcdSignificantDigits(value), 2);
}
